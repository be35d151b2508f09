import { CLOUD_TASKS_ENABLED } from "../cloud/switch";
import { selectSchedulerDirectory } from "../runtime/wrappers/metadataScheduler";
import { startAutoTitles } from "./navigation/autoTitles";
import { startCloudEvents } from "./navigation/cloudEvents";
import { createLocalCommands, type LocalCommands } from "./navigation/localCommands";
import { startNavigationEvents } from "./navigation/navigationEvents";
import { createQuickFork, type QuickFork } from "./navigation/quickFork";
import { createScratchSend } from "./navigation/scratchPrompt";
import { createShellRoads, type ShellRoads, type ShellRoadsParts } from "./navigation/shellRoads";
import { startKnowledgeEvents } from "./overlays/knowledgeEntries";
import { createOverlays, isOverlayOpen, type Overlays } from "./overlays/overlays";
import { createFilePreviews, type FilePreviews } from "./workbench/filePreviews";
import { startPaneEvents } from "./workbench/paneEvents";
import { createWorkbench, type Workbench } from "./workbench/workbench";
import { startWorkflowAutoOpen } from "./workbench/workflowAutoOpen";

/** One workspace on show, with all that its views can do. The parts are made once and handed down. */
export interface Shell extends ShellRoads {
  readonly workbench: Workbench;
  readonly previews: FilePreviews;
  readonly overlays: Overlays;
  readonly commands: LocalCommands;
  readonly forkSession: QuickFork;
  /** Sends a first prompt from the home view; the conversation opens. */
  scratchSend(text: string): Promise<void>;
}

export interface ShellParts extends Omit<ShellRoadsParts, "window" | "askForPath" | "closeWorkbench"> {
  readonly bootId: number;
  readonly preloadWorkbench: () => Promise<unknown>;
}

export function createShell(parts: ShellParts): Shell {
  const overlays = createOverlays();
  const roads = createShellRoads({
    ...parts,
    window,
    askForPath: overlays.askForPath,
    closeWorkbench: () => workbench.closeRight(),
  });
  const { context, navigation, tabs } = roads;
  const workbench = createWorkbench(context, navigation);
  const previews = createFilePreviews(context, navigation, workbench, parts.bootId);
  const forkSession = createQuickFork(context, navigation, {
    showError: (forkError) => overlays.patch({ forkError }),
  });
  return {
    ...roads,
    workbench,
    previews,
    overlays,
    commands: createLocalCommands(context, { overlays, fork: forkSession }),
    forkSession,
    scratchSend: createScratchSend(context, navigation),
    start() {
      const { directory, state } = context;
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
        state.subscribe(load),
        roads.start(),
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
      };
    },
  };
}
