import type { UltraModeStore } from "../session-clients/ultraStore";
import type { EngineState, StoreActions } from "../store/engineStore";
import type { ObservableState } from "../store/observableState";
import type { EngineClient } from "../wire/engineClient";
import type { EngineStreamState } from "../wire/eventStream";
import type { EngineTransport } from "../wire/transport";
import type { WorkflowController } from "./workflowStates";

/** What views and other modules may do. Each operation keeps the store in step with the engine. */
export interface EngineActions extends StoreActions {
  /** Loads the large records that were left out of these visible messages. */
  hydrateVisibleHistory(directory: string, sessionID: string, messageIDs: readonly string[]): Promise<void>;
  /** The session whose messages are loaded first, and which is never dropped from memory. */
  selectSessionHistory(directory: string, sessionID: string): void;
  cancelSessionHistory(directory: string, sessionID: string): void;
  loadOlderSessionMessages(directory: string, sessionID: string): Promise<void>;
  loadAllSessionMessages(directory: string, sessionID: string): Promise<void>;
  /** Reads again what the page holds of a workspace: after events may have been lost. */
  resync(directory: string): Promise<void>;
  resyncAll(): Promise<void>;
  /** Asks the engine whether the session still runs. */
  refreshSessionDiagnostic(directory: string, sessionID: string): Promise<void>;
}

/** One for each window: the connection to the engine and all that is known through it. */
export interface EngineRuntime {
  readonly transport: EngineTransport;
  readonly api: EngineClient;
  readonly ultra: UltraModeStore;
  readonly workflows: WorkflowController;
  readonly store: ObservableState<EngineState>;
  readonly sseState: ObservableState<{ state: EngineStreamState }>;
  readonly actions: EngineActions;
  dispose(): void;
}
