import { type ComponentType, lazy } from "react";

/** Code that is loaded when its view is first needed. A failure shows in that view, not here. */
function preloadable<P>(load: () => Promise<ComponentType<P>>) {
  return {
    View: lazy(async () => ({ default: await load() })),
    load,
  };
}

const thread = preloadable(async () => (await import("../transcript/view/ThreadView")).ThreadView);
const contextPanel = preloadable(async () => (await import("../context-panel/panel/ContextPanel")).ContextPanel);

export const ThreadView = thread.View;
/** Where it fails, the view itself says so later. */
export function preloadConversation(): void {
  thread.load().catch(() => {});
  import("../markdown/html/mathRenderer").then(
    ({ preloadMarkdownPresentation }) => preloadMarkdownPresentation().catch(() => {}),
    () => {},
  );
}
export const ContextPanel = contextPanel.View;
export const preloadWorkbench = contextPanel.load;

export const HomeView = preloadable(async () => (await import("../home/HomeView")).HomeView).View;
export const ProjectRail = preloadable(async () => (await import("../navigation/rail/ProjectRail")).ProjectRail).View;
export const Composer = preloadable(async () => (await import("../composer/Composer")).Composer).View;
export const LoginPanel = preloadable(async () => (await import("./login/LoginPanel")).LoginPanel).View;
export const WindowsTitleBar = preloadable(async () => (await import("./rails/WindowsTitleBar")).WindowsTitleBar).View;
export const EngineUnavailableDialog = preloadable(
  async () => (await import("../navigation/side/EngineUnavailableDialog")).EngineUnavailableDialog,
).View;
export const WorkspacePathDialog = preloadable(
  async () => (await import("../navigation/side/WorkspacePathDialog")).WorkspacePathDialog,
).View;
export const WorkspaceContextMenu = preloadable(
  async () => (await import("../navigation/side/WorkspaceContextMenu")).WorkspaceContextMenu,
).View;
export const ConversationFind = preloadable(
  async () => (await import("./workbench/ConversationFind")).ConversationFind,
).View;
export const SessionRenameDialog = preloadable(
  async () => (await import("../navigation/find/SessionRenameDialog")).SessionRenameDialog,
).View;
export const SettingsPanel = preloadable(
  async () => (await import("../account/settings/SettingsPanel")).SettingsPanel,
).View;
export const Palette = preloadable(async () => (await import("../navigation/find/Palette")).Palette).View;
export const SessionFilterDialog = preloadable(
  async () => (await import("../navigation/find/SessionFilterDialog")).SessionFilterDialog,
).View;
export const SessionSearchDialog = preloadable(
  async () => (await import("../navigation/find/SessionSearchDialog")).SessionSearchDialog,
).View;
export const ShortcutHelp = preloadable(
  async () => (await import("../navigation/find/ShortcutHelp")).ShortcutHelp,
).View;
export const GalaxyManager = preloadable(
  async () => (await import("../home/galaxy/view/GalaxyManager")).GalaxyManager,
).View;
export const PeerDialog = preloadable(async () => (await import("../activity/peers/PeerDialog")).PeerDialog).View;
export const OutputPopover = preloadable(
  async () => (await import("../navigation/outputs/OutputPopover")).OutputPopover,
).View;
export const SessionTimelineDialog = preloadable(
  async () => (await import("../navigation/timeline/SessionTimelineDialog")).SessionTimelineDialog,
).View;
export const CompactDialog = preloadable(
  async () => (await import("../navigation/side/CompactDialog")).CompactDialog,
).View;
export const BtwWindow = preloadable(async () => (await import("../navigation/side/BtwWindow")).BtwWindow).View;
