import { DEFAULT_SESSION_FILTER, type SessionFilter } from "../../session/lists/catalogue";
import type { WorkspaceMode } from "../../state/activeSession";
import { createStore, type WritableStore, withFields } from "../../util/store";
import { createNavigationIntents, type NavigationIntents, type SessionNavigationRecord } from "./intents";
import { createShellMemory, type ShellMemory } from "./shellMemory";

/** Preferences of the sidebar that outlive a shell. */
interface ShellFrame {
  readonly leftOpen: boolean;
  /** The sidebar lists the recent sessions of all workspaces. */
  readonly recentCatalogOpen: boolean;
  readonly sessionFilter: SessionFilter;
  readonly quickForkInFlight: boolean;
}

/** What one shell may ask of the shell that is on show. */
interface MountedShell {
  navigateToSession(directory: string, sessionID: string, generation?: number, mode?: WorkspaceMode): Promise<boolean>;
  follow(navigation: SessionNavigationRecord): void;
}

/** What is known of a fork that was asked for: the engine may have made it without our hearing of it. */
export interface ForkReceipt {
  createdSessionID?: string;
  uncertain: boolean;
}

/** What a window keeps while one shell follows the other. */
export interface ShellPage extends NavigationIntents {
  readonly memory: ShellMemory;
  readonly frame: WritableStore<ShellFrame>;
  patchFrame(change: Partial<ShellFrame>): void;
  /** By session: whether its workflow pane was opened by itself, is about to be, or mustn't be. */
  readonly workflowAutoOpenLedger: Map<string, "pending" | "consumed" | "suppressed">;
  /** By session and turn: forks that didn't end well, for as long as the window lives. */
  readonly forkReceipts: Map<string, ForkReceipt>;
  /** False while a fork runs: there is one at a time. */
  beginQuickFork(): boolean;
  endQuickFork(): void;
  shell: MountedShell | undefined;
}

export function createShellPage(): ShellPage {
  const frame = createStore<ShellFrame>({
    leftOpen: true,
    recentCatalogOpen: true,
    sessionFilter: DEFAULT_SESSION_FILTER,
    quickForkInFlight: false,
  });
  const patchFrame = (change: Partial<ShellFrame>) => frame.update(withFields(change));
  return {
    ...createNavigationIntents(),
    memory: createShellMemory(),
    frame,
    patchFrame,
    workflowAutoOpenLedger: new Map(),
    forkReceipts: new Map(),
    beginQuickFork() {
      if (frame.getSnapshot().quickForkInFlight) return false;
      patchFrame({ quickForkInFlight: true });
      return true;
    },
    endQuickFork: () => patchFrame({ quickForkInFlight: false }),
    shell: undefined,
  };
}
