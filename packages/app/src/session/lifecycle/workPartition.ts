import type { SessionInfo, ShellRecord } from "@ostrel/protocol/engine";
import type { WorkflowRun } from "@ostrel/protocol/workflow";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { type BackgroundTaskRecord, isTerminalTaskStatus } from "../../thread/models/tasks/taskRecord";
import { lastUserInputTime } from "./latestTurn";
import type { SessionWorkflowState } from "./workflowState";

export type UnreadOutcome = "done" | "error";

/** What is known of a session without its messages. */
export interface SessionWorkSnapshot {
  readonly backgroundTasks: readonly BackgroundTaskRecord[];
  readonly workflowRunIDs: readonly string[];
  readonly workflows: readonly WorkflowRun[];
  readonly workflow: SessionWorkflowState | undefined;
  readonly queueCount: number;
  readonly queuePaused: boolean;
  readonly queueFailed: boolean;
  /** Names each failed prompt, so that a new failure has a new name. */
  readonly queueFailures: readonly string[];
  /** How its last turn ended, until the user has looked at it. */
  readonly unreadOutcome?: UnreadOutcome | undefined;
}

export const NO_SESSION_WORK: SessionWorkSnapshot = Object.freeze({
  backgroundTasks: Object.freeze([]),
  workflowRunIDs: Object.freeze([]),
  workflows: Object.freeze([]),
  workflow: undefined,
  queueCount: 0,
  queuePaused: false,
  queueFailed: false,
  queueFailures: Object.freeze([]),
});

/** All from which a session's state is derived. */
export interface SessionContext extends SessionWorkSnapshot {
  readonly instance: EngineInstance | undefined;
  /** Missing for a session that doesn't exist yet. */
  readonly session: SessionInfo | undefined;
  /** By default the session's own. */
  readonly directory?: string | undefined;
  readonly creating?: boolean | undefined;
}

/** The session's work: what ended before the user's last input is history and counts no more. */
export interface SessionWorkPartition {
  readonly ownedRuns: readonly WorkflowRun[];
  readonly historicalRuns: readonly WorkflowRun[];
  readonly runs: readonly WorkflowRun[];
  readonly historicalTasks: readonly BackgroundTaskRecord[];
  /** Without the tasks of the session's workflows. */
  readonly tasks: readonly BackgroundTaskRecord[];
  readonly ownedShells: readonly ShellRecord[];
  readonly shells: readonly ShellRecord[];
}

export function partitionSessionWork(context: SessionContext): SessionWorkPartition {
  const { instance, session, workflows, backgroundTasks, workflowRunIDs } = context;
  const directory = context.directory ?? session?.directory;
  const sessionID = session?.id;
  const input = lastUserInputTime(instance, session);
  const ownedRuns = workflows.filter((run) => run.directory === directory && run.sessionID === sessionID);
  const isHistoricalRun = ({ status, createdAt, updatedAt }: WorkflowRun) =>
    ENDED_RUNS.has(status) && isBefore(input, createdAt, updatedAt);
  // The agent knows how this task ended, since it has waited for it or got a message that it failed: what comes of a
  // failure is the agent's own matter.
  const isHandedBack = ({ status, delivery }: BackgroundTaskRecord) =>
    delivery === "tool" ? isTerminalTaskStatus(status) : delivery === "reminder" && status === "failed";
  const ownedTasks = backgroundTasks.filter(
    (task) => task.directory === directory && task.parentSessionId === sessionID && !isHandedBack(task),
  );
  const isHistoricalTask = ({ status, completedAt }: BackgroundTaskRecord) =>
    isTerminalTaskStatus(status) && isBefore(input, completedAt);
  const runIDs = new Set([...workflowRunIDs, ...ownedRuns.map(({ id }) => id)]);
  const ownedShells = (instance?.shells ?? []).filter((shell) => shell.sessionID === sessionID);
  const isHistoricalShell = ({ status, startedAt, exitedAt }: ShellRecord) =>
    status !== "running" && isBefore(input, startedAt, exitedAt);
  return {
    ownedRuns,
    historicalRuns: ownedRuns.filter(isHistoricalRun),
    runs: ownedRuns.filter((run) => !isHistoricalRun(run)),
    historicalTasks: ownedTasks.filter(isHistoricalTask),
    tasks: ownedTasks.filter((task) => !isHistoricalTask(task) && !runIDs.has(task.workflow?.runID ?? "")),
    ownedShells,
    shells: ownedShells.filter((shell) => !isHistoricalShell(shell)),
  };
}

const ENDED_RUNS: ReadonlySet<string> = new Set(["succeeded", "failed", "cancelled", "interrupted"]);

/** All times are known, in order, and lie before the input. */
function isBefore(input: number | undefined, ...times: readonly (number | undefined)[]): boolean {
  if (input === undefined) return false;
  let last = 0;
  for (const time of times) {
    if (time === undefined || !(time >= last)) return false;
    last = time;
  }
  return last < input;
}
