import { isBackgroundTaskWithdrawn, type PresentationMarker } from "../../session/lifecycle/withdrawnTasks";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import { backgroundTaskDisplayStatus, type TaskDisplayStatus } from "../../thread/models/tasks/reminders";
import { type BackgroundTaskRecord, isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";
import {
  mergeWorkflowRunEvidence,
  type RunningNode,
  type RunSources,
  type WorkflowRunEvidence,
  workflowRunActivityState,
} from "./evidence";
import {
  ACTIVE_BACKGROUND_STATES,
  type BackgroundActivityState,
  isPendingBackgroundState,
  orderBackgroundActivityStates,
} from "./states";
import { type BackgroundTurnContext, backgroundTasksOfSession } from "./turnContext";

/** All work outside the visible turn, as the conversation tells it. */
export interface BackgroundActivity {
  /** The most important one; nothing when nothing goes on. */
  readonly state: BackgroundActivityState | undefined;
  readonly states: readonly BackgroundActivityState[];
  readonly runs: readonly WorkflowRunEvidence[];
  readonly runCount: number;
  readonly runningRunCount: number;
  readonly taskIDs: readonly string[];
  readonly taskCount: number;
  readonly runningTaskCount: number;
  readonly runningNodes: readonly (RunningNode & { readonly runID: string })[];
  readonly nodesSyncing: boolean;
  /** The page doesn't know all runs. */
  readonly snapshotUnknown: boolean;
  /** Work of an earlier request still goes on. */
  readonly otherIntentRunning: boolean;
  /** The run that a click opens. */
  readonly openRunID: string | undefined;
  readonly turnOutcomes: ReadonlyMap<string, TurnBackgroundOutcome>;
}

export interface TurnBackgroundOutcome {
  readonly state: BackgroundActivityState;
  /** The turn still waits for something. */
  readonly pending: boolean;
  readonly failed: boolean;
  readonly cancelled: boolean;
}

export interface BackgroundActivityInput extends RunSources {
  /** False: the history isn't loaded yet. */
  readonly transcriptReady: boolean;
  readonly tasks: readonly BackgroundTaskRecord[];
  readonly context: BackgroundTurnContext;
  readonly ownership: Pick<TurnOwnership, "workflowOwnerByRunID" | "backgroundOwnerByTaskID">;
  readonly parentBusy: boolean;
  /** A permission or a question waits. */
  readonly needsUserAction: boolean;
  /** Tasks of withdrawn messages. */
  readonly withdrawnTaskMarkers: readonly PresentationMarker[];
}

interface RunItem {
  readonly run: WorkflowRunEvidence;
  readonly owner: string | undefined;
  readonly state: BackgroundActivityState | undefined;
}

interface TaskItem {
  readonly task: BackgroundTaskRecord;
  readonly owner: string | undefined;
  readonly state: TaskDisplayStatus | undefined;
}

export function buildBackgroundActivity(input: BackgroundActivityInput): BackgroundActivity {
  const { directory, sessionID, context, ownership, parentBusy, transcriptReady } = input;
  const { intentID, taskContinuations, workflowContinuations, workflowContinuation } = context;
  const ownTasks = backgroundTasksOfSession(input.tasks, directory, sessionID);
  const isWithdrawn = (task: BackgroundTaskRecord) => isBackgroundTaskWithdrawn(task, input.withdrawnTaskMarkers);
  const allRuns = mergeWorkflowRunEvidence(input).map((run) => ({
    run,
    owner: ownership.workflowOwnerByRunID.get(run.id) ?? run.originMessageID,
    state: workflowRunActivityState(run),
  }));
  const allTasks = ownTasks
    .filter((task) => !isWithdrawn(task))
    .map((task) => ({
      task,
      owner: ownership.backgroundOwnerByTaskID.get(task.taskId),
      state: backgroundTaskDisplayStatus(task, context, parentBusy),
    }));

  const isCurrent = (owner: string | undefined) => intentID === undefined || owner === intentID;
  // Without the history it isn't known whether the user has already seen a failure.
  const isColdStart = !transcriptReady && intentID === undefined;
  const isKept = ({ state }: RunItem | TaskItem) => !isColdStart || (state !== "failed" && state !== "cancelled");
  const runs = allRuns.filter((item) => isKept(item) && (isCurrent(item.owner) || isLive(item.state)));
  const tasks = allTasks.filter((item) => isKept(item) && isConsideredTask(item, context));

  const isResultProcessed =
    parentBusy &&
    ((workflowContinuation && runs.length > 0) || tasks.some(({ task }) => taskContinuations.has(task.taskId)));
  const hasOtherResults =
    runs.some(({ run }) => run.pendingDelivery === true && !workflowContinuations.has(run.id)) ||
    tasks.some(({ task, state }) => state === "waiting-result" && !taskContinuations.has(task.taskId));

  const snapshotUnknown = isSnapshotUnknown(input);
  const missing = findMissingRecords(input, allRuns);
  const hasWork = runs.length + tasks.length > 0;
  const isUnknown =
    (snapshotUnknown && (hasWork || missing.run || missing.task)) ||
    missing.task ||
    (missing.run && input.workflows.supported !== false);

  const found = new Set<string | undefined>([...runs.flatMap(statesOfRun), ...tasks.map(({ state }) => state)]);
  if (isResultProcessed) {
    found.add("processing-result");
    if (!hasOtherResults) found.delete("waiting-result");
  }
  if (isUnknown) found.add("unknown");
  if (input.needsUserAction && hasWork) found.add("needs-action");
  const states = orderBackgroundActivityStates(withoutNothing(found));
  const isOtherIntent = ({ owner, state }: RunItem | TaskItem) =>
    owner !== undefined && owner !== intentID && state !== undefined && ACTIVE_STATES.has(state);

  return {
    state: states[0],
    states,
    runs: runs.map(({ run }) => run),
    runCount: runs.length,
    runningRunCount: runs.filter(({ run }) => run.status === "running").length,
    taskIDs: tasks.map(({ task }) => task.taskId),
    taskCount: tasks.length,
    runningTaskCount: tasks.filter(({ state }) => state === "running").length,
    runningNodes: runs.flatMap(({ run }) => run.runningNodes.map((node) => ({ ...node, runID: run.id }))),
    nodesSyncing: runs.some(({ run }) => run.nodesSyncing),
    snapshotUnknown,
    otherIntentRunning: intentID !== undefined && [...runs, ...tasks].some(isOtherIntent),
    openRunID: findMostImportantRun(runs),
    turnOutcomes: collectTurnOutcomes(input, allRuns, allTasks, {
      snapshotUnknown,
      bringsRuns: parentBusy && workflowContinuation && runs.length > 0,
      isWithdrawn: (taskID) => ownTasks.some((task) => task.taskId === taskID && isWithdrawn(task)),
    }),
  };
}

const ACTIVE_STATES: ReadonlySet<string> = ACTIVE_BACKGROUND_STATES;

function withoutNothing(values: Iterable<string | undefined>): readonly string[] {
  return [...values].filter((value) => value !== undefined);
}

function isLive(state: BackgroundActivityState | undefined): boolean {
  return state !== undefined && state !== "failed" && state !== "cancelled" && state !== "waiting-result";
}

function statesOfRun({ run, state }: RunItem): readonly (string | undefined)[] {
  return run.pendingDelivery ? [state, "waiting-result"] : [state];
}

function isSnapshotUnknown({ workflows, workspace }: RunSources): boolean {
  const { supported, loading, truncated, connection } = workflows;
  const isListIncomplete =
    workspace !== undefined &&
    ((workspace.status !== "ready" && workspace.status !== "unsupported") || workspace.truncated);
  const isConnectionSure = connection === "synced" || connection === "unsupported";
  const isFirstLoad = loading && supported === null;
  return isListIncomplete || (supported !== false && (isFirstLoad || truncated > 0 || !isConnectionSure));
}

function isConsideredTask({ task, owner, state }: TaskItem, context: BackgroundTurnContext): boolean {
  const { intentID, intentCreatedAt } = context;
  if (owner === undefined && isOldNews(task, intentCreatedAt)) return false;
  if (owner !== undefined && (intentID === undefined || owner === intentID)) return true;
  if (task.status !== "completed" && isLive(state)) return true;
  return owner === undefined && state !== undefined && isPendingBackgroundState(state);
}

/** The task's result had arrived before the user's last request. */
function isOldNews(task: BackgroundTaskRecord, intentCreatedAt: number | undefined): boolean {
  const { status, delivery, parentMessageID, startedAt = Number.NaN, completedAt = Number.NaN } = task;
  return (
    status === "completed" &&
    (delivery === "reminder" || delivery === "tool") &&
    parentMessageID !== undefined &&
    startedAt >= 0 &&
    Number.isFinite(completedAt) &&
    completedAt >= startedAt &&
    intentCreatedAt !== undefined &&
    completedAt < intentCreatedAt
  );
}

/** The conversation names work of the current request that no source knows. */
function findMissingRecords({ ownership, context, tasks }: BackgroundActivityInput, runs: readonly RunItem[]) {
  const { intentID, settledWorkIDs } = context;
  const known = new Set([...runs.map(({ run }) => run.id), ...tasks.map(({ taskId }) => taskId), ...settledWorkIDs]);
  const isMissing = ([id, owner]: readonly [string, string]) =>
    (intentID === undefined || owner === intentID) && !known.has(id);
  return {
    run: [...ownership.workflowOwnerByRunID].some(isMissing),
    task: [...ownership.backgroundOwnerByTaskID].some(isMissing),
  };
}

function findMostImportantRun(runs: readonly RunItem[]): string | undefined {
  const [first] = orderBackgroundActivityStates(withoutNothing(runs.map(({ state }) => state)));
  // Runs come in the order of their ids.
  return runs.find(({ state }) => state === first)?.run.id;
}

interface OutcomeFacts {
  readonly snapshotUnknown: boolean;
  /** The conversation works on results of workflows. */
  readonly bringsRuns: boolean;
  readonly isWithdrawn: (taskID: string) => boolean;
}

function collectTurnOutcomes(
  { ownership, context, parentBusy, workflows, tasks }: BackgroundActivityInput,
  allRuns: readonly RunItem[],
  allTasks: readonly TaskItem[],
  { snapshotUnknown, bringsRuns, isWithdrawn }: OutcomeFacts,
): ReadonlyMap<string, TurnBackgroundOutcome> {
  const { continuationTurnID, workflowContinuations, taskContinuations, settledWorkIDs } = context;
  const found = new Map<string, Set<string>>();
  const record = (turnID: string, ...states: readonly (string | false | undefined)[]) => {
    const known = found.get(turnID) ?? new Set();
    for (const state of states) if (state) found.set(turnID, known.add(state));
  };
  for (const [runID, turnID] of ownership.workflowOwnerByRunID) {
    const item = allRuns.find(({ run }) => run.id === runID);
    if (!item) {
      record(turnID, workflows.supported !== false && !settledWorkIDs.has(runID) && "unknown");
      continue;
    }
    const isNamed = workflowContinuations.size === 0 || workflowContinuations.has(runID);
    const isProcessed = bringsRuns && turnID === continuationTurnID && isNamed;
    record(turnID, ...statesOfRun(item), snapshotUnknown && "unknown", isProcessed && "processing-result");
  }
  for (const [taskID, turnID] of ownership.backgroundOwnerByTaskID) {
    const item = allTasks.find(({ task }) => task.taskId === taskID);
    const belongsToRun = !item && tasks.some((task) => task.taskId === taskID && isWorkflowBackgroundTask(task));
    if (belongsToRun || isWithdrawn(taskID) || (!item && settledWorkIDs.has(taskID))) continue;
    const isProcessed = item && parentBusy && taskContinuations.has(taskID) && turnID === continuationTurnID;
    record(turnID, item ? item.state : "unknown", isProcessed && "processing-result");
  }
  return new Map(
    [...found].flatMap(([turnID, values]) => {
      const states = orderBackgroundActivityStates(values);
      const [state] = states;
      if (!state) return [];
      const pending = states.some(isPendingBackgroundState);
      const outcome = { state, pending, failed: states.includes("failed"), cancelled: states.includes("cancelled") };
      return [[turnID, outcome] as const];
    }),
  );
}

const LIVE_RUN_STATUSES: ReadonlySet<string> = new Set([
  "running",
  "pausing",
  "paused",
  "interrupted",
  "cancelling",
  "unknown",
]);

/** One word beside the error of a turn: does something still run? */
export function backgroundActivityIndicator(
  activity: BackgroundActivity,
  connection: string,
): "unknown" | "running" | undefined {
  const { state, states, runs, snapshotUnknown, nodesSyncing, runningRunCount, runningTaskCount } = activity;
  if (state === undefined) return undefined;
  const hasLiveRuns = runs.some(({ status, pendingDelivery }) => LIVE_RUN_STATUSES.has(status) || pendingDelivery);
  if (hasLiveRuns && (connection !== "synced" || snapshotUnknown || nodesSyncing)) return "unknown";
  if (runningRunCount + runningTaskCount > 0) return "running";
  return states.includes("unknown") ? "unknown" : undefined;
}
