import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { finalReplyOfLatestTurn } from "./latestTurn";
import { deriveSessionState, isDormant } from "./state";
import { partitionSessionWork, type SessionContext } from "./workPartition";

/** How a session's work ended, named so that the same end has the same name in every window. */
export interface SessionOutcome {
  readonly directory: string;
  readonly sessionID: string;
  readonly running: boolean;
  /** Its messages are loaded: only then is the outcome certain. */
  readonly ready: boolean;
  readonly outcomeID?: string;
  /** Failures from before the user's latest prompt: they count as read. */
  readonly retiredOutcomeIDs: readonly string[];
}

export function deriveSessionOutcome(context: SessionContext): SessionOutcome {
  const { instance, session, queueFailed, queueFailures } = context;
  const sessionID = session?.id ?? "";
  const directory = context.directory ?? session?.directory ?? "";
  const ready = instance?.hydration === "ready" && instance.hydrated[sessionID] === true;
  if (isDormant(context)) {
    return { directory, sessionID, running: false, ready, retiredOutcomeIDs: [] };
  }
  const { lifecycle, hasActiveWork, foregroundFailureID } = deriveSessionState(context);
  const { runs, tasks, historicalRuns, historicalTasks } = partitionSessionWork(context);
  const runID = (run: WorkflowRun) => `run:${workflowRunAttemptFingerprint(run)}`;
  const ended = (status: "failed" | "succeeded") => runs.filter((run) => run.status === status).map(runID);
  const endedTasks = (status: "failed" | "completed") =>
    tasks.filter((task) => task.status === status).map((task) => `task:${task.taskId}`);

  const unsent = queueFailed ? queueFailures.map((id) => `queue:${id}`) : [];
  const foreground = foregroundFailureID === undefined ? [] : [foregroundFailureID];
  // Only the messages tell which of the other failures still count, and what they are called.
  const failures = ready ? [...foreground, ...ended("failed"), ...endedTasks("failed"), ...unsent].sort() : unsent;
  const successes = [...ended("succeeded"), ...endedTasks("completed")].sort();

  function nameOutcome(): string | undefined {
    if (lifecycle === "error") return failures.length > 0 ? JSON.stringify(["error", failures]) : undefined;
    if (lifecycle === "cancelled") return ready ? JSON.stringify(["cancelled"]) : undefined;
    const reply = lifecycle === "done" ? finalReplyOfLatestTurn(instance, session) : undefined;
    return reply && JSON.stringify(["done", reply.id, successes]);
  }
  const outcomeID = nameOutcome();
  const retired = [
    ...historicalRuns.filter((run) => run.status === "failed").map(runID),
    ...historicalTasks.filter((task) => task.status === "failed").map((task) => `task:${task.taskId}`),
  ];
  return {
    directory,
    sessionID,
    running: hasActiveWork,
    ready,
    ...(outcomeID !== undefined && { outcomeID }),
    retiredOutcomeIDs: ready ? retired.map((id) => JSON.stringify(["error", [id]])) : [],
  };
}

/** Differs with each new plan and attempt. */
function workflowRunAttemptFingerprint({ id, planVersion, nodes }: WorkflowRun): string {
  return JSON.stringify([id, planVersion, nodes.flatMap(({ attempts }) => attempts.map((each) => each.id)).sort()]);
}
