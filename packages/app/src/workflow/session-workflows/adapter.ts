import {
  type WorkflowArtifact,
  WorkflowClientError,
  type WorkflowCommand,
  type WorkflowRun,
  type WorkflowSnapshotEvent,
} from "@ostrel/protocol/workflow";
import type { WorkflowCommandCapture, WorkflowController } from "../../runtime/core/workflowStates";
import type { Store } from "../../util/store";
import { refreshSessionOnNewerActivity } from "./newerActivity";
import { sameWorkflowCommand } from "./sameCommand";
import { createSessionSnapshotReader, EMPTY_SESSION_SNAPSHOT, type SessionWorkflowSnapshot } from "./snapshot";

interface WorkflowHistoryEvent extends Omit<WorkflowSnapshotEvent, "snapshot"> {
  readonly nodeTitle?: string;
}

export interface SessionWorkflowActions {
  refresh(): Promise<void>;
  /** Resolves with the run after the command. */
  command(runID: string, command: WorkflowCommand): Promise<WorkflowRun>;
  /** Sends the command whose outcome is unknown once more; the engine carries it out once at most. */
  retryCommand(runID: string): Promise<WorkflowRun>;
  readArtifact(runID: string, artifactID: string, signal?: AbortSignal): Promise<WorkflowArtifact>;
  /** The events after a revision. */
  readHistory(runID: string, after?: number, signal?: AbortSignal): Promise<readonly WorkflowHistoryEvent[]>;
}

export interface SessionWorkflowAdapter extends Store<SessionWorkflowSnapshot>, SessionWorkflowActions {
  /** Works only while it is held; what was begun before ends with the last release. */
  acquire(): () => void;
}

type RunIDs = readonly [directory: string, sessionID: string, runID: string];

const MAX_ATTEMPTS = 4;

const inactiveError = () => new DOMException("Workflow view is no longer active", "AbortError");

/** The workflow runs of one session for its views. Without a session there are none. */
export function createSessionWorkflowAdapter(
  controller: WorkflowController,
  directory: string,
  sessionID: string | undefined,
): SessionWorkflowAdapter {
  const getSnapshot =
    sessionID === undefined
      ? () => EMPTY_SESSION_SNAPSHOT
      : createSessionSnapshotReader(controller, directory, sessionID);
  const runHolds = new Set<() => void>();
  let holders = 0;
  /** Aborted when the last holder lets go of the adapter. */
  let held = new AbortController();
  held.abort();

  /** What belongs to the current hold. */
  function enter(runID?: string) {
    const { signal } = held;
    if (sessionID === undefined || signal.aborted) throw inactiveError();
    if (
      runID !== undefined &&
      !controller.getSessionSnapshot(directory, sessionID).runs.some(({ id }) => id === runID)
    ) {
      throw Object.assign(new Error("Workflow is no longer available"), { status: 404 });
    }
    const checkActive = () => {
      if (signal.aborted) throw inactiveError();
    };
    return { sessionID, signal, checkActive };
  }

  /** Pausing and stopping don't depend on the step that a run is at: one that ends meanwhile doesn't refuse them. */
  async function execute(ids: RunIDs, first: WorkflowCommandCapture): Promise<WorkflowRun> {
    const { type } = first.command;
    const statusBefore = controller.getRunSnapshot(...ids).snapshot?.status;
    let capture = first;
    for (let attempt = 1; ; attempt++) {
      try {
        return await controller.executeCommand(capture);
      } catch (error) {
        const { command, snapshot } = controller.getRunSnapshot(...ids);
        const hasOnlyMovedOn = command.status === "conflict" && snapshot?.status === statusBefore;
        if ((type !== "pause" && type !== "cancel") || !hasOnlyMovedOn || attempt === MAX_ATTEMPTS) throw error;
        capture = controller.captureCommand(...ids, { type });
      }
    }
  }

  async function send(runID: string, wanted?: WorkflowCommand): Promise<WorkflowRun> {
    const { sessionID: session, checkActive } = enter(runID);
    const ids = [directory, session, runID] as const;
    const release = controller.acquireRun(...ids);
    runHolds.add(release);
    try {
      const { status, target } = controller.getRunSnapshot(...ids).command;
      const unconfirmed = status === "unknown" ? target : undefined;
      if (unconfirmed && wanted && !sameWorkflowCommand(unconfirmed.command, wanted)) {
        throw new Error("Confirm or retry the previous Workflow command before sending another command");
      }
      const capture = unconfirmed ?? (wanted && controller.captureCommand(...ids, wanted));
      if (!capture) throw new Error("There is no unconfirmed Workflow command to retry");
      const run = await execute(ids, capture);
      checkActive();
      await controller.refreshSession(directory, session);
      checkActive();
      return run;
    } catch (error) {
      const isUnknown = controller.getRunSnapshot(...ids).command.status === "unknown";
      const shown = toWorkflowViewError(error);
      throw isUnknown && shown instanceof Error ? Object.assign(shown, { commandUnknown: true }) : shown;
    } finally {
      runHolds.delete(release);
      release();
    }
  }

  async function read<T>(
    runID: string,
    callerSignal: AbortSignal | undefined,
    load: (ids: RunIDs, signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const { sessionID: session, signal, checkActive } = enter(runID);
    try {
      const result = await load(
        [directory, session, runID],
        callerSignal ? AbortSignal.any([signal, callerSignal]) : signal,
      );
      checkActive();
      return result;
    } catch (error) {
      throw toWorkflowViewError(error);
    }
  }

  return {
    getSnapshot,
    subscribe: controller.subscribe,
    acquire() {
      if (sessionID === undefined) return () => {};
      holders += 1;
      if (holders === 1) held = new AbortController();
      const releaseSession = controller.acquireSession(directory, sessionID);
      const releaseWatcher = refreshSessionOnNewerActivity(controller, directory, sessionID);
      let isReleased = false;
      return () => {
        if (isReleased) return;
        isReleased = true;
        releaseWatcher();
        holders -= 1;
        if (holders === 0) {
          held.abort(inactiveError());
          for (const release of runHolds) release();
          runHolds.clear();
        }
        releaseSession();
      };
    },
    async refresh() {
      const { sessionID: session } = enter();
      await controller.refreshSession(directory, session);
    },
    command: send,
    retryCommand: (runID) => send(runID),
    readArtifact: (runID, artifactID, callerSignal) =>
      read(runID, callerSignal, (ids, signal) => controller.loadArtifact(...ids, artifactID, { signal })),
    readHistory: (runID, after = 0, callerSignal) =>
      read(runID, callerSignal, async (ids, signal) =>
        (await controller.loadHistory(...ids, { after, signal })).map(withNodeTitle),
      ),
  };
}

function withNodeTitle({ snapshot, ...event }: WorkflowSnapshotEvent): WorkflowHistoryEvent {
  const nodeTitle = snapshot.nodes.find(({ id }) => id === event.nodeID)?.spec.title;
  return { ...event, ...(nodeTitle !== undefined && { nodeTitle }) };
}

/** An error of the client as a plain one, with what a view decides by. */
function toWorkflowViewError(error: unknown): unknown {
  if (!(error instanceof WorkflowClientError)) return error;
  const { message, status, kind } = error.detail;
  return Object.assign(new Error(message, { cause: error }), { status, kind });
}
