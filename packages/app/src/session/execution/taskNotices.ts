import type { EngineEvent } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { isStreamingDeltaEvent, livingSessionOfEvent } from "../../runtime/store/eventEffects";
import { isQuestionUnresolved } from "../../thread/models/questions";
import { isVisibleTextPart, partsOf } from "../../thread/models/records";
import { perOwner } from "../../util/store";
import { getSessionWorkSnapshot } from "../lifecycle/work";
import { workflowRunsOfSession } from "../lifecycle/workflowState";
import { childSessionsOf } from "../lists/metadataIndex";
import { isAtWork } from "../lists/overviewEvents";
import { type NotificationRecord, notificationId } from "../notices/notificationRecords";
import { sanitizeNotificationText } from "../notices/notificationText";
import { type CollectedCompletion, type CompletionState, collectCompletionStates } from "./completionStates";
import { createCompletionTracker } from "./legacyCompletion";

export type TaskNoticeGenerator = (
  runtime: EngineRuntime,
  event: EngineEvent | undefined,
) => readonly NotificationRecord[];

/** Turns that have finished or failed, as entries of the notification centre. */
function createTaskNoticeGenerator(now: () => number = Date.now): TaskNoticeGenerator {
  const tracker = createCompletionTracker({ includeFailures: true });
  return (runtime, event) => {
    if (isStreamingDeltaEvent(event)) return [];
    const target = livingSessionOfEvent(event);
    const collected = collectCompletionStates(runtime.store.get(), {
      sessionWork: (directory, sessionID) => getSessionWorkSnapshot(runtime, directory, sessionID),
      includeFinalReply: false,
      event,
      target,
    });
    const states = [...collected.values()].map((completion) => sharpen(runtime, completion));
    const notices = tracker.consume(states, target !== undefined);
    return notices.map(({ directory, sessionID, title, completionID, failed }) => {
      const kind = failed ? "error" : "task";
      return {
        id: notificationId(kind, directory, sessionID, completionID),
        kind,
        directory,
        sessionID,
        outcomeID: completionID,
        sessionTitle: sanitizeNotificationText(title),
        summary: failed ? "user-outcome:error" : "user-outcome:done",
        createdAt: now(),
        read: false,
        persistent: true,
      };
    });
  };
}

export const getTaskNoticeGenerator: (runtime: EngineRuntime) => TaskNoticeGenerator = perOwner(() =>
  createTaskNoticeGenerator(),
);

/** Looks at all that hangs on the session: it is finished only when nothing below it goes on or waits. */
function sharpen(
  { workflows }: Pick<EngineRuntime, "workflows">,
  { state, context, derived, reply }: CollectedCompletion,
): CompletionState {
  const { instance, session, directory, queueCount, workflow } = context;
  const { sessionID } = state;
  if (!instance || !session || session.directory !== directory) {
    const running = isAtWork(instance?.statuses[sessionID]);
    return { ...state, running, blocked: true, completionConfirmed: false, failed: false };
  }
  if (session.parentID || session.time.archived !== undefined) return { ...state, workflowChild: true };

  const tree = new Set([sessionID]);
  // The set grows while it is walked.
  for (const id of tree) for (const child of childSessionsOf(instance, id)) tree.add(child.id);
  const family = [...tree];
  const isWaiting = family.some(
    (id) => (instance.permissions[id]?.length ?? 0) > 0 || (instance.questions[id] ?? []).some(isQuestionUnresolved),
  );
  const isBusy = family.some((id) => isAtWork(instance.statuses[id]));
  const running = state.running || isBusy;
  // The agent still answers the report of a run that has failed: that is the turn's end.
  const runs = workflowRunsOfSession(workflows.getWorkspaceSnapshot(directory), sessionID);
  const hasOpenWork =
    isWaiting ||
    runs.some(({ pendingDelivery }) => pendingDelivery) ||
    queueCount > 0 ||
    (workflow !== undefined && workflow !== "failed" && workflow !== "cancelled") ||
    context.backgroundTasks.some(({ status }) => !ENDED_TASKS.has(status));
  const hasAnswer = partsOf(instance.parts, reply?.id ?? "").some((part) =>
    part.type === "file" ? part.url !== "" : isVisibleTextPart(part) && part.text.trim() !== "",
  );
  const hasFailed = derived.foregroundFailureID !== undefined || workflow === "failed";
  const failed = hasFailed && !running && !hasOpenWork && instance.hydration === "ready";
  const completionConfirmed = failed || (derived.completionConfirmed && hasAnswer && !isWaiting && !isBusy);
  return { ...state, running, failed, completionConfirmed, blocked: !completionConfirmed };
}

const ENDED_TASKS: ReadonlySet<string> = new Set(["failed", "completed", "killed"]);
