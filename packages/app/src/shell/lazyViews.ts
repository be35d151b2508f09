/** The large views, each with code of its own that is loaded when it is first needed. */
import { type LazyView, lazyView } from "../ui/lazyView";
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

const preloadAll = (...views: readonly Pick<LazyView<never>, "preload">[]) =>
  Promise.allSettled(views.map((view) => view.preload()));

const preloadConversationViews = () => preloadAll(ThreadView, ProjectRail, Composer, OutputPopover);

/** Loads the dialogs that open by key: the first letters that the user types into them would be lost otherwise. */
export function preloadKeyedDialogs(): void {
  void preloadAll(
    Palette,
    ConversationFind,
    SessionSearchDialog,
    SessionFilterDialog,
    ShortcutHelp,
    SessionRenameDialog,
    SessionTimelineDialog,
  );
}

export function preloadConversation(): void {
  void preloadConversationViews();
  import("../markdown/html/mathRenderer")
    .then(({ preloadMarkdownPresentation }) => preloadMarkdownPresentation())
    .catch(() => {}); // the answer that needs it tries again
}

/**
 * Loads the views that a window with this route shows first; a failure shows in the view. The start waits for them: one
 * that came a moment late would keep its placeholder up for 300 ms.
 */
export async function preloadFirstViews(hash: string): Promise<void> {
  const isHome = (routeViewOf(hash) ?? "home") === "home";
  // Nearly every way from the home view leads to a conversation.
  await Promise.all([isHome && preloadAll(HomeView), preloadConversationViews()]);
}
