/** The large views, each with code of its own that is loaded when it is first needed. */
import { lazyView } from "../ui/lazyView";
import { routeViewOf } from "../util/route";

export const LoginGate = lazyView(async () => (await import("./login/LoginGate")).LoginGate);
export const ThreadView = lazyView(async () => (await import("../transcript/view/ThreadView")).ThreadView);
export const ContextPanel = lazyView(async () => (await import("../context-panel/panel/ContextPanel")).ContextPanel);
export const HomeView = lazyView(async () => (await import("../home/HomeView")).HomeView);
export const ProjectRail = lazyView(async () => (await import("../navigation/rail/ProjectRail")).ProjectRail);
export const Composer = lazyView(async () => (await import("../knowledge/link/LinkedComposer")).LinkedComposer);
export const LoginPanel = lazyView(async () => (await import("./login/LoginPanel")).LoginPanel);
export const WindowsTitleBar = lazyView(async () => (await import("./rails/WindowsTitleBar")).WindowsTitleBar);
export const EngineUnavailableDialog = lazyView(
  async () => (await import("../navigation/side/EngineUnavailableDialog")).EngineUnavailableDialog,
);
export const WorkspacePathDialog = lazyView(
  async () => (await import("../navigation/side/WorkspacePathDialog")).WorkspacePathDialog,
);
export const WorkspaceContextMenu = lazyView(
  async () => (await import("../navigation/side/WorkspaceContextMenu")).WorkspaceContextMenu,
);
export const ConversationFind = lazyView(async () => (await import("./workbench/ConversationFind")).ConversationFind);
export const SessionRenameDialog = lazyView(
  async () => (await import("../navigation/find/SessionRenameDialog")).SessionRenameDialog,
);
export const SettingsPanel = lazyView(async () => (await import("../account/settings/SettingsPanel")).SettingsPanel);
export const Palette = lazyView(async () => (await import("../navigation/find/Palette")).Palette);
export const SessionFilterDialog = lazyView(
  async () => (await import("../navigation/find/SessionFilterDialog")).SessionFilterDialog,
);
export const SessionSearchDialog = lazyView(
  async () => (await import("../navigation/find/SessionSearchDialog")).SessionSearchDialog,
);
export const ShortcutHelp = lazyView(async () => (await import("../navigation/find/ShortcutHelp")).ShortcutHelp);
export const GalaxyManager = lazyView(async () => (await import("../home/galaxy/view/GalaxyManager")).GalaxyManager);
export const PeerDialog = lazyView(async () => (await import("../activity/peers/PeerDialog")).PeerDialog);
export const OutputPopover = lazyView(async () => (await import("../navigation/outputs/OutputPopover")).OutputPopover);
export const SessionTimelineDialog = lazyView(
  async () => (await import("../navigation/timeline/SessionTimelineDialog")).SessionTimelineDialog,
);
export const CompactDialog = lazyView(async () => (await import("../navigation/side/CompactDialog")).CompactDialog);
export const BtwWindow = lazyView(async () => (await import("../navigation/side/BtwWindow")).BtwWindow);
export const Marketplace = lazyView(async () => (await import("../knowledge/market/Marketplace")).Marketplace);
export const MemoryBoard = lazyView(async () => (await import("../knowledge/memory/MemoryBoard")).MemoryBoard);
export const WorkspaceKnowledgeDialog = lazyView(
  async () => (await import("../knowledge/link/WorkspaceKnowledgeDialog")).WorkspaceKnowledgeDialog,
);
export const BriefView = lazyView(async () => (await import("../knowledge/brief/BriefView")).BriefView);

export function preloadConversation(): void {
  for (const view of [ThreadView, ProjectRail, Composer]) void view.preload();
  import("../markdown/html/mathRenderer")
    .then(({ preloadMarkdownPresentation }) => preloadMarkdownPresentation())
    .catch(() => {}); // the answer that needs it tries again
}

/** While the engine starts the page has nothing to do: it gets the views that its route will show. */
export function preloadFirstViews(hash: string): void {
  void LoginGate.preload();
  const view = routeViewOf(hash) ?? "home";
  if (view === "home") void HomeView.preload();
  else preloadConversation();
}
