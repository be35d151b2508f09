import { CLOUD_TASKS_ENABLED } from "../cloud/switch";
import { selectSchedulerDirectory } from "../runtime/wrappers/metadataScheduler";
import { startAutoTitles } from "./navigation/autoTitles";
import { startCloudEvents } from "./navigation/cloudEvents";
import { createLocalCommands, type LocalCommands } from "./navigation/localCommands";
import { startNavigationEvents } from "./navigation/navigationEvents";
import { createQuickFork } from "./navigation/quickFork";
import { startRouteSync } from "./navigation/routeSync";
import { createScratchSend } from "./navigation/scratchPrompt";
import { createSessionActions, type SessionActions } from "./navigation/sessionActions";
import { startSessionKeeper } from "./navigation/sessionKeeper";
import {
  createSessionNavigation,
  type SessionNavigation,
  type SessionNavigationParts,
} from "./navigation/sessionNavigation";
import { createShellContext, type ShellContext, type ShellContextParts } from "./navigation/shellContext";
import { createWorkspaceTabs, type WorkspaceTabs } from "./navigation/workspaceTabs";
import { startKnowledgeEvents } from "./overlays/knowledgeEntries";
import { createOverlays, isOverlayOpen, type Overlays } from "./overlays/overlays";
import { createFilePreviews, type FilePreviews } from "./workbench/filePreviews";
import { startPaneEvents } from "./workbench/paneEvents";
import { createWorkbench, type Workbench } from "./workbench/workbench";
import { startWorkflowAutoOpen } from "./workbench/workflowAutoOpen";

/** All that views can ask of the shell. One record for each shell, made once and handed down. */
export interface ShellOperations
  extends Omit<SessionNavigation, "follow" | "moveTo" | "stayHere" | "directory">,
    Omit<WorkspaceTabs, "start">,
    Omit<Workbench, "start" | "state" | "patch" | "replay">,
    Omit<FilePreviews, "start">,
    SessionActions,
    LocalCommands {
  /**
   * Copies a conversation, whole or up to a turn, and shows the copy. Rejects when that fails; the reason has then been
   * shown in an alert, or where the caller has a better place for it.
   */
  forkSession(
    directory: string,
    sessionID: string,
    messageID?: string,
    showError?: (text: string | undefined) => void,
  ): Promise<void>;
  /** Sends a first prompt from the home view; the conversation opens. */
  scratchSend(text: string): Promise<void>;
}

export interface Shell {
  readonly context: ShellContext;
  readonly navigation: SessionNavigation;
  readonly workbench: Workbench;
  readonly previews: FilePreviews;
  readonly overlays: Overlays;
  readonly operations: ShellOperations;
  /** Works until the returned function is called; it can start again. */
  start(): () => void;
}

export interface ShellParts extends ShellContextParts, SessionNavigationParts {
  readonly bootId: number;
  readonly preloadWorkbench: () => Promise<unknown>;
}

export function createShell(parts: ShellParts): Shell {
  const context = createShellContext({ ...parts, hash: window.location.hash });
  const navigation = createSessionNavigation(context, parts);
  const workbench = createWorkbench(context, navigation, {
    // It shows by itself why it can't be loaded.
    preload: () => void parts.preloadWorkbench().catch(() => {}),
  });
  const previews = createFilePreviews(context, navigation, workbench, parts.bootId);
  const overlays = createOverlays();
  const tabs = createWorkspaceTabs(context, navigation, {
    askForPath: overlays.askForPath,
    closeWorkbench: workbench.closeRight,
  });
  const actions = createSessionActions(context, navigation);
  const forkSession = createQuickFork(context, navigation, {
    showError: (forkError) => overlays.patch({ forkError }),
  });
  const commands = createLocalCommands(context, { overlays, fork: forkSession });
  const scratchSend = createScratchSend(context, navigation);
  return {
    context,
    navigation,
    workbench,
    previews,
    overlays,
    operations: {
      ...navigation,
      ...tabs,
      ...workbench,
      ...previews,
      ...actions,
      ...commands,
      forkSession,
      scratchSend,
    },
    start() {
      const { page, directory, state } = context;
      page.shell = navigation;
      page.memory.clearPendingView();
      page.memory.rememberView(directory, state.getSnapshot().view);
      const stopTabs = tabs.start(window.location.hash);
      let isLoaded = false;
      const load = () => {
        if (isLoaded || !state.getSnapshot().workspaceAvailable) return;
        isLoaded = true;
        selectSchedulerDirectory(context.runtime, directory);
        // The store keeps the failure, and views show it.
        context.runtime.actions.hydrateInstance(directory).catch(() => {});
      };
      load();
      const stops = [
        stopTabs,
        state.subscribe(load),
        startRouteSync(context, navigation, window),
        startSessionKeeper(context, navigation),
        workbench.start(),
        previews.start(),
        startAutoTitles(context),
        startNavigationEvents(context, navigation, tabs),
        ...(CLOUD_TASKS_ENABLED ? [startCloudEvents(context, navigation)] : []),
        startPaneEvents(context, workbench, overlays),
        startKnowledgeEvents({ context, navigation, overlays }),
        startWorkflowAutoOpen(context, workbench, {
          isBlocked: () => workbench.isOutputVisible() || isOverlayOpen(overlays.getSnapshot()),
          preload: parts.preloadWorkbench,
        }),
      ];
      return () => {
        for (const stop of stops) stop();
        if (page.shell === navigation) page.shell = undefined;
      };
    },
  };
}
