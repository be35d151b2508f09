import type { MessageKey } from "../../i18n/catalogue";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { isBlockingQuestion, isQuestionOpen } from "../../thread/models/questions";
import { getRevertMessageID, messagesThroughRevertPoint } from "../../thread/models/revertPoint";
import {
  backgroundTaskDisplayStatus,
  type TaskDisplayStatus,
  trackTaskResultSettlement,
} from "../../thread/models/tasks/reminders";
import { type BackgroundTaskRecord, isWorkflowBackgroundTask } from "../../thread/models/tasks/taskRecord";
import { childSessionsOf } from "../lists/metadataIndex";
import { isAtWork } from "../lists/overviewEvents";
import { currentFailureID } from "../turns/currentFailure";
import { buildTurnOwnership } from "../turns/messageTurns";
import { finalReplyOfLatestTurn, isHistoryUnknown, isLatestTurnCancelled } from "./latestTurn";
import { isActiveRun, type SessionWorkflowState } from "./workflowState";
import { partitionSessionWork, type SessionContext, type SessionWorkPartition } from "./workPartition";

/** What a conversation is doing: the one answer that all views show. */
export type SessionLifecycleState =
  | "archived"
  | "creating"
  | "new"
  | "error"
  | "waiting-question"
  | "waiting-permission"
  | "paused"
  | "summarizing"
  | "cancelled"
  | "working"
  | "delegated"
  | "queued"
  | "waiting-result"
  | "syncing"
  | "done";

/** What a conversation is doing, apart from how it ended. Shown once its outcome has been read. */
export type SessionWorkPhase = "waiting-question" | "waiting-permission" | "paused" | "working" | "queued" | "idle";

export const WAITING_LIFECYCLES: ReadonlySet<SessionLifecycleState | SessionWorkPhase> = new Set([
  "waiting-question",
  "waiting-permission",
  "paused",
] as const);

export interface DerivedSessionState {
  readonly lifecycle: SessionLifecycleState;
  readonly hasActiveWork: boolean;
  readonly hasUnresolvedQuestion: boolean;
  readonly hasCurrentError: boolean;
  readonly foregroundFailureID: string | undefined;
  readonly completionConfirmed: boolean;
  readonly hasHistory: boolean;
}

export interface LifecycleInputs {
  readonly archived?: boolean;
  readonly creating?: boolean;
  readonly exists?: boolean;
  readonly error?: boolean;
  readonly queueFailed?: boolean;
  readonly paused?: boolean;
  readonly cancelled?: boolean;
  readonly hasActiveWork?: boolean;
  readonly completionConfirmed?: boolean;
  readonly incompleteWork?: boolean;
  /** Questions without which the agent can't go on. */
  readonly questionCount?: number;
  readonly permissionCount?: number;
  readonly nonblockingQuestionCount?: number;
  readonly queueCount?: number;
  readonly messageCount?: number;
  /** The conversation ends at a prompt whose answer the user has taken back. */
  readonly reverted?: boolean;
  readonly status?: string | undefined;
  readonly goalStatus?: string | undefined;
  readonly workflow?: SessionWorkflowState | undefined;
  readonly background?: TaskDisplayStatus | undefined;
}

/** The first rule that holds decides: first what the user must know, then what goes on, then how it ended. */
export function decideSessionLifecycle(inputs: LifecycleInputs): SessionLifecycleState {
  const { status, goalStatus, workflow, background, completionConfirmed } = inputs;
  const { questionCount = 0, permissionCount = 0, nonblockingQuestionCount = 0, queueCount = 0 } = inputs;
  const hasMessages = (inputs.messageCount ?? 0) > 0;
  const rules: readonly (readonly [holds: boolean | undefined, state: SessionLifecycleState])[] = [
    [inputs.archived, "archived"],
    [inputs.creating, "creating"],
    [inputs.exists === false, "new"],
    [inputs.error || inputs.queueFailed, "error"],
    [questionCount > 0, "waiting-question"],
    [permissionCount > 0, "waiting-permission"],
    [nonblockingQuestionCount > 0, "waiting-question"],
    [inputs.paused, "paused"],
    [workflow === "summarizing", "summarizing"],
    [workflow === "failed", "error"],
    [workflow === "cancelled", "cancelled"],
    [status === "busy" || status === "retry" || goalStatus === "active", "working"],
    [workflow === "running", "delegated"],
    [workflow === "paused", "paused"],
    [inputs.hasActiveWork, "working"],
    [inputs.cancelled, "cancelled"],
    [queueCount > 0, "queued"],
    [workflow === "waiting-result", "waiting-result"],
    [background === "processing-result", "summarizing"],
    [background === "waiting-result", "waiting-result"],
    [background === "cancelled", "cancelled"],
    [background === "unknown" || background === "interrupted" || (workflow === "unknown" && hasMessages), "syncing"],
    [completionConfirmed && !inputs.incompleteWork, "done"],
    [inputs.reverted, "done"],
    [completionConfirmed === false && hasMessages, "syncing"],
  ];
  return rules.find(([holds]) => holds)?.[1] ?? "new";
}

const DORMANT: DerivedSessionState = Object.freeze({
  lifecycle: "new",
  hasActiveWork: false,
  hasUnresolvedQuestion: false,
  hasCurrentError: false,
  foregroundFailureID: undefined,
  completionConfirmed: false,
  hasHistory: false,
});
const ARCHIVED: DerivedSessionState = Object.freeze({ ...DORMANT, lifecycle: "archived" });

/** The session's queue or goal waits until the user lets it go on. */
function isPaused({ instance, session, queuePaused }: SessionContext): boolean {
  return queuePaused || instance?.goals[session?.id ?? ""]?.status === "paused";
}

/** Nothing of it is loaded, and nothing goes on. Most conversations of a long list are so: they must cost little. */
export function isDormant(context: SessionContext): boolean {
  const { instance, session, workflow } = context;
  if (!instance || !session || context.creating || context.queueCount > 0 || context.queueFailed) return false;
  if (context.unreadOutcome || isPaused(context) || context.backgroundTasks.length > 0 || context.workflows.length > 0)
    return false;
  if (workflow !== undefined && workflow !== "unknown") return false;
  const { id } = session;
  return (
    !instance.messages[id]?.length &&
    !isAtWork(instance.statuses[id]) &&
    !instance.questions[id]?.length &&
    !instance.permissions[id]?.length &&
    !instance.goals[id] &&
    !instance.errors[id] &&
    childSessionsOf(instance, id).length === 0 &&
    !instance.shells.some((shell) => shell.sessionID === id)
  );
}

export function deriveSessionState(context: SessionContext): DerivedSessionState {
  if (isDormant(context)) return context.session?.time.archived === undefined ? DORMANT : ARCHIVED;
  const derived = deriveLiveState(context);
  const { instance, session, unreadOutcome, queueFailed } = context;
  if (!session || !unreadOutcome || queueFailed || instance?.hydrated[session.id]) return derived;
  if (derived.lifecycle === "archived") return derived;
  // Without its messages, a conversation at rest shows its unread outcome.
  const phase = sessionWorkPhase(context, derived);
  if (phase !== "idle") return { ...derived, lifecycle: phase, hasCurrentError: false };
  const hasCurrentError = unreadOutcome === "error";
  return { ...derived, lifecycle: unreadOutcome, hasCurrentError, completionConfirmed: !hasCurrentError };
}

function deriveLiveState(context: SessionContext): DerivedSessionState {
  const { instance, session, workflow, queueCount, queueFailed } = context;
  const work = partitionSessionWork(context);
  const { tasks, runs, shells } = work;
  const sessionID = session?.id ?? "";
  const status = instance?.statuses[sessionID];
  const goalStatus = instance?.goals[sessionID]?.status;
  const family = familyOf(context);
  const ownShells = shells.filter(({ type }) => type !== "monitor");
  const background = taskDisplayStatuses(context, work);

  const hasActiveWork =
    session !== undefined &&
    (family.some((id) => isAtWork(instance?.statuses[id])) ||
      goalStatus === "active" ||
      workflow === "running" ||
      workflow === "summarizing" ||
      tasks.some((task) => task.status === "running" || task.status === "warning") ||
      runs.some(isActiveRun) ||
      ownShells.some((shell) => shell.status === "running"));
  const hasUnresolvedQuestion = family.some((id) => hasOpenQuestion(instance, id));
  const permissionCount = family.reduce((sum, id) => sum + (instance?.permissions[id]?.length ?? 0), 0);
  const isFailureCurrent = !isAtWork(status) || instance?.errors[sessionID] !== undefined;
  const foregroundFailureID =
    instance && session && isFailureCurrent ? currentFailureID(instance, sessionID, session) : undefined;
  const hasCurrentError =
    queueFailed ||
    foregroundFailureID !== undefined ||
    workflow === "failed" ||
    tasks.some((task) => task.status === "failed" && !task.workflow) ||
    runs.some((run) => run.status === "failed");
  const incompleteWork =
    workflow !== undefined ||
    queueCount > 0 ||
    tasks.some((task) => (background.has(task) ? background.get(task) !== undefined : task.status !== "completed")) ||
    runs.some((run) => run.status !== "succeeded");
  const completionConfirmed =
    finalReplyOfLatestTurn(instance, session) !== undefined &&
    instance?.hydration === "ready" &&
    !isAtWork(status) &&
    !hasActiveWork &&
    !hasUnresolvedQuestion &&
    !hasCurrentError &&
    permissionCount === 0 &&
    !incompleteWork;
  const isCancelled = isLatestTurnCancelled(instance, sessionID);
  const messageCount = instance?.messages[sessionID]?.length ?? 0;

  const lifecycle = decideSessionLifecycle({
    exists: session !== undefined,
    archived: session?.time.archived !== undefined,
    creating: context.creating ?? false,
    error: hasCurrentError,
    // If the user stopped the turn that waited for the run, "cancelled" isn't shown while other work goes on.
    workflow: isCancelled && hasActiveWork && workflow === "cancelled" ? undefined : workflow,
    cancelled: isCancelled && !hasActiveWork,
    status: status?.type,
    permissionCount,
    questionCount: (instance?.questions[sessionID] ?? []).filter(isBlockingQuestion).length,
    nonblockingQuestionCount: hasUnresolvedQuestion ? 1 : 0,
    hasActiveWork,
    completionConfirmed,
    incompleteWork,
    background: BACKGROUND_ORDER.find((each) => [...background.values()].includes(each)),
    goalStatus,
    messageCount,
    reverted: getRevertMessageID(session) !== undefined,
    queueCount,
    paused: isPaused(context),
    queueFailed,
  });
  return {
    lifecycle,
    hasActiveWork,
    hasUnresolvedQuestion,
    hasCurrentError,
    foregroundFailureID,
    completionConfirmed,
    hasHistory: messageCount > 0 || tasks.length > 0 || work.ownedRuns.length > 0 || work.ownedShells.length > 0,
  };
}

/** The session and all subagents below it: their requests count as its own. */
function familyOf({ instance, session, directory = session?.directory }: SessionContext): readonly string[] {
  if (!session) return [];
  const family = new Set([session.id]);
  // The set grows while it is walked.
  for (const id of family) {
    for (const child of childSessionsOf(instance, id)) if (child.directory === directory) family.add(child.id);
  }
  return [...family];
}

export function hasOpenQuestion(instance: EngineInstance | undefined, sessionID: string): boolean {
  return (instance?.questions[sessionID] ?? []).some((question) => isQuestionOpen(question, instance));
}

const BACKGROUND_ORDER = [
  "failed",
  "running",
  "processing-result",
  "waiting-result",
  "interrupted",
  "cancelled",
  "unknown",
] as const satisfies readonly TaskDisplayStatus[];

/** Of each task in the background: where its result stands. Nothing once the conversation has taken it up. */
function taskDisplayStatuses(
  { instance, session }: SessionContext,
  { tasks }: SessionWorkPartition,
): ReadonlyMap<BackgroundTaskRecord, TaskDisplayStatus | undefined> {
  const inBackground = tasks.filter((task) => task.mode !== "foreground" && !isWorkflowBackgroundTask(task));
  if (inBackground.length === 0 || !session) return new Map();
  const parts = instance?.parts ?? {};
  const messages = messagesThroughRevertPoint(instance?.messages[session.id] ?? [], getRevertMessageID(session));
  const settlement = trackTaskResultSettlement({
    sessionID: session.id,
    messages,
    parts,
    knownTaskIDs: new Set(inBackground.map(({ taskId }) => taskId)),
    ownerByTaskID: buildTurnOwnership(messages, parts).backgroundOwnerByTaskID,
  });
  const isBusy = isAtWork(instance?.statuses[session.id]);
  return new Map(inBackground.map((task) => [task, backgroundTaskDisplayStatus(task, settlement, isBusy)]));
}

/**
 * For lists, where most conversations aren't loaded: whether an old run's or task's failure still counts can't be told
 * then, so it reads as unknown.
 */
export function deriveListedSessionState(context: SessionContext): DerivedSessionState {
  const { session, instance, workflow } = context;
  if (!session || !isHistoryUnknown(instance, session.id)) return deriveSessionState(context);
  return deriveSessionState({
    ...context,
    workflows: context.workflows.filter(({ status }) => status !== "failed" && status !== "cancelled"),
    backgroundTasks: context.backgroundTasks.filter(({ status }) => status !== "failed" && status !== "killed"),
    workflow: workflow === "failed" || workflow === "cancelled" ? "unknown" : workflow,
  });
}

export function sessionWorkPhase(
  context: SessionContext,
  derived: DerivedSessionState = deriveSessionState(context),
): SessionWorkPhase {
  const { instance } = context;
  if (derived.hasUnresolvedQuestion) return "waiting-question";
  if (familyOf(context).some((id) => (instance?.permissions[id]?.length ?? 0) > 0)) return "waiting-permission";
  if (isPaused(context)) return "paused";
  if (derived.hasActiveWork) return "working";
  return context.queueCount > 0 ? "queued" : "idle";
}

/** An outcome is shown until it has been read; then what else goes on. */
export function displayedLifecycle<T extends string = "idle">(
  state: SessionLifecycleState,
  unread: boolean,
  fallback?: T,
): SessionLifecycleState | T | "idle" {
  return (state === "done" || state === "error") && !unread ? (fallback ?? "idle") : state;
}

export function taskLifecycleLabelKey(state: SessionLifecycleState | SessionWorkPhase): MessageKey {
  return `task.lifecycle.${state}`;
}
