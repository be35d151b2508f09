import { isPlainRecord } from "@ostrel/protocol/records";
import { chineseText } from "../i18n/translate";
import { workObstacle } from "../runtime/workspace/workObstacle";
import { clearSessionError } from "../session/turns/errors";
import { sendQueue } from "../state/sendQueue";
import { acknowledgeStopRequest } from "../state/stopRequests";
import { parseSpecAction, type SpecAction } from "../thread/models/specAction";
import type { ComposerCore } from "./composerCore";
import type { ComposerNotice } from "./composerModel";
import { PAUSE_GOAL_FOR_SPEC } from "./controls/intents";
import { isHistoricalDraftBusy } from "./drafts/draftLock";
import { formatModelRef, modelInUse, resolveAvailableModel } from "./rules/models";
import { systemPromptFor } from "./rules/systemPrompts";
import { type SpecRefineResult, type SpecSubmitResult, specActionBlockReason } from "./spec/specRequests";
import { createSpecActionPart, createSpecInitialPart, mergeRefineIntoDraft, specActionPrompt } from "./spec/specTexts";
import { isStreamConnected, type SubmissionParts } from "./submission/checks";

/** An action of the spec panel for this conversation that has no answer yet. */
function readAction(core: ComposerCore, detail: Record<string, unknown>): SpecAction | undefined {
  const action = parseSpecAction(detail);
  const isOwn = action?.directory === core.directory && action.sessionID === core.sessionID;
  return isOwn && detail["result"] === undefined ? action : undefined;
}

const REFUSALS: Readonly<Record<Extract<SpecRefineResult, { status: "rejected" }>["reason"], ComposerNotice>> = {
  invalid: chineseText("conversation.notice.confirmSpec"),
  unavailable: chineseText("conversation.notice.editorUnavailable"),
  "active-goal": PAUSE_GOAL_FOR_SPEC,
  "plan-review": chineseText("conversation.notice.planReview"),
  busy: chineseText("conversation.notice.submittingSpec"),
  "draft-conflict": chineseText("conversation.notice.specDraft"),
};

function prepare({ core, intents }: SubmissionParts, action: SpecAction): SpecRefineResult {
  const reject = (reason: keyof typeof REFUSALS): SpecRefineResult => {
    core.showError(REFUSALS[reason]);
    return { status: "rejected", reason };
  };
  if (action.action !== "refine") return reject("invalid");
  if (!core.editor() || !core.isShown()) return reject("unavailable");
  if (core.isGoalActive()) return reject("active-goal");
  if (core.isPlanPending()) return reject("plan-review");
  if (core.isSubmitting()) return reject("busy");
  const { text, refinement } = core.getSnapshot();
  const merged = mergeRefineIntoDraft(text, action, refinement?.prompt);
  if (!merged) return reject("draft-conflict");
  if (!intents.switchTo("spec", { preserveEntry: true, focus: false })) return reject("active-goal");
  core.update({ completion: undefined, menu: undefined, starter: undefined });
  core.setText(merged.text, { refinement: action });
  core.showError(undefined);
  core.focusField();
  return { status: "prepared" };
}

/** Puts a text into the draft for the user to finish and send. */
export function answerSpecPrepare(parts: SubmissionParts, detail: unknown): void {
  if (!isPlainRecord(detail)) return;
  const action = readAction(parts.core, detail);
  if (action) detail["result"] = prepare(parts, action);
}

/** The model on show can be used. */
function hasModel(core: ComposerCore): boolean {
  const providers = core.instance()?.providers;
  if (!providers || workObstacle(core.runtime, core.directory)) return false;
  const { model } = modelInUse(core.getSnapshot().prefs, providers);
  const reference = model && formatModelRef(model);
  return reference !== undefined && resolveAvailableModel(reference, providers) === reference;
}

function submit({ core, permission, intents }: SubmissionParts, action: SpecAction): SpecSubmitResult {
  const { directory, sessionID, runtime } = core;
  if (action.action === "refine") return { status: "rejected", reason: "invalid" };
  const instance = core.instance();
  const { isSendBlocked, isBlocked } = permission.view();
  const ultra = runtime.ultra.getSnapshot(directory, sessionID);
  const reason = specActionBlockReason({
    available:
      instance?.hydrated[sessionID] === true &&
      instance.sessions.some(({ id }) => id === sessionID) &&
      core.editor() !== undefined &&
      core.isShown(),
    goalActive: core.isGoalActive(),
    planReviewPending: core.isPlanPending(),
    busy:
      core.isSessionBusy(sessionID) ||
      sendQueue.entriesOf(directory, sessionID).length > 0 ||
      isHistoricalDraftBusy(directory, sessionID) ||
      core.isSubmitting(),
    connected: isStreamConnected(core),
    permissionSettled: !isSendBlocked && !isBlocked,
    ultraPending: ultra.pending || !["ready", "unsupported"].includes(ultra.status),
    modelAvailable: hasModel(core),
  });
  if (reason) return { status: "rejected", reason };
  if (!intents.switchTo("spec", { preserveEntry: true, focus: false })) {
    return { status: "rejected", reason: "active-goal" };
  }
  const text = specActionPrompt(action);
  acknowledgeStopRequest(directory, sessionID);
  runtime.store.update((state) => clearSessionError(state, directory, sessionID));
  const entry = sendQueue.enqueue({
    directory,
    sessionID,
    text,
    request: {
      parts: [createSpecInitialPart(), createSpecActionPart(action), { type: "text", text }],
      agent: "spec",
      ...modelInUse(core.getSnapshot().prefs, instance?.providers),
      system: systemPromptFor(core.inputs().props.mode ?? "code"),
    },
  });
  return { status: "queued", queueID: entry.id };
}

/** Queues what the user has confirmed in the panel; the draft stays as it is. */
export function answerSpecSubmit(parts: SubmissionParts, detail: unknown): void {
  if (!isPlainRecord(detail)) return;
  const action = readAction(parts.core, detail);
  if (action) detail["result"] = submit(parts, action);
}
