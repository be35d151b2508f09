import type { EngineEvent } from "@ostrel/protocol/engine";
import type {
  WorkflowActivityEvent,
  WorkflowArtifact,
  WorkflowClientErrorDetail,
  WorkflowCommand,
  WorkflowRun,
  WorkflowRunSummary,
  WorkflowSnapshotEvent,
  WorkflowWireCommand,
} from "@ostrel/protocol/workflow";
import type { EngineStreamState } from "../wire/eventStream";

/** The runs that the engine reports for one workspace. Frozen, and replaced on every change. */
export interface WorkspaceWorkflowActivity {
  readonly status: "idle" | "loading" | "ready" | "error" | "unsupported";
  readonly runs: readonly WorkflowRunSummary[];
  readonly truncated: boolean;
  readonly error?: WorkflowClientErrorDetail;
}

/** The runs of one session: the live ones first, each group newest first. */
export interface WorkflowSessionState {
  readonly status: "idle" | "loading" | "ready" | "error" | "incompatible" | "unsupported";
  readonly runs: readonly WorkflowRun[];
  /** Number of ended runs left out. */
  readonly truncated: number;
  readonly error?: WorkflowClientErrorDetail;
}

export interface WorkflowRunState {
  readonly status: "idle" | "loading" | "ready" | "error" | "incompatible";
  readonly revision: number;
  readonly headRevision: number;
  readonly connection:
    | "idle"
    | "connecting"
    | "catching-up"
    | "synced"
    | "disconnected"
    | "sync-failed"
    | "incompatible";
  readonly snapshot?: WorkflowRun;
  /** By node. */
  readonly activities: ReadonlyMap<string, WorkflowActivityEvent>;
  readonly command: WorkflowCommandState;
  readonly error?: WorkflowClientErrorDetail;
}

export interface WorkflowCommandState {
  readonly status: "idle" | "pending" | "succeeded" | "conflict" | "unknown" | "error";
  readonly target?: WorkflowCommandCapture;
  readonly error?: WorkflowClientErrorDetail;
}

/** A command bound to the run as the user saw it. Sent again, it counts once. */
export interface WorkflowCommandCapture {
  readonly directory: string;
  readonly sessionID: string;
  readonly runID: string;
  readonly command: WorkflowWireCommand;
}

/** The page's one source of workflow state. The getters never start work; `acquire…` returns its release. */
export interface WorkflowController {
  getWorkspaceSnapshot(directory: string): WorkspaceWorkflowActivity;
  acquireWorkspace(directory: string): () => void;
  refreshWorkspace(directory: string): Promise<void>;
  subscribeActivity(listener: () => void): () => void;
  getSessionSnapshot(directory: string, sessionID: string): WorkflowSessionState;
  getRunSnapshot(directory: string, sessionID: string, runID: string): WorkflowRunState;
  subscribe(listener: () => void): () => void;
  acquireSession(directory: string, sessionID: string): () => void;
  acquireRun(directory: string, sessionID: string, runID: string): () => void;
  refreshSession(directory: string, sessionID: string): Promise<void>;
  refreshRun(directory: string, sessionID: string, runID: string): Promise<void>;
  loadHistory(
    directory: string,
    sessionID: string,
    runID: string,
    options?: { readonly after?: number; readonly signal?: AbortSignal },
  ): Promise<readonly WorkflowSnapshotEvent[]>;
  loadArtifact(
    directory: string,
    sessionID: string,
    runID: string,
    artifactID: string,
    options?: { readonly signal?: AbortSignal },
  ): Promise<WorkflowArtifact>;
  captureCommand(directory: string, sessionID: string, runID: string, command: WorkflowCommand): WorkflowCommandCapture;
  executeCommand(capture: WorkflowCommandCapture): Promise<WorkflowRun>;
  retryCommand(capture: WorkflowCommandCapture): Promise<WorkflowRun>;
  onEvent(event: EngineEvent): void;
  onConnectionState(state: EngineStreamState): void;
  dispose(): void;
}

export const EMPTY_SESSION_WORKFLOWS: WorkflowSessionState = Object.freeze({
  status: "idle",
  runs: Object.freeze([]),
  truncated: 0,
});

export const EMPTY_RUN_STATE: WorkflowRunState = Object.freeze({
  status: "idle",
  revision: 0,
  headRevision: 0,
  connection: "idle",
  activities: new Map(),
  command: Object.freeze({ status: "idle" }),
});
