import { chineseText, makeMessageDescriptor } from "../../i18n/translate";
import { clearSessionError } from "../../session/turns/errors";
import { sendQueue } from "../../state/sendQueue";
import { acknowledgeStopRequest } from "../../state/stopRequests";
import type { ComposerCore, ComposerNotice } from "../composerCore";
import { clearRetractedMessageID } from "../drafts/retractRecord";
import { unsentPrompts } from "../drafts/unsentPrompts";
import { knowledgeSelectionKey, knowledgeSelectionStore } from "../knowledge/selections";
import { DelegationCheckError } from "../rules/models";
import { writeGoalDraftFlag } from "../rules/preferences";
import { checkSubmission, goesToCloud, type Submission, type SubmissionParts } from "./checks";
import { runEngineCommand } from "./engineCommand";
import { checkReferences, settleKnowledge } from "./knowledge";
import { prepareNewSession, resetNewConversationPrefs } from "./newConversation";
import { buildPromptRequest } from "./promptRequest";
import { assertDispatch, refuse, SubmissionError } from "./refusal";
import { restoreSubmission } from "./restore";

function begin(core: ComposerCore): void {
  core.update({ isSubmitting: true });
  core.inputs().props.onSubmissionPendingChange?.(true);
}

function end(core: ComposerCore): void {
  core.update({ isSubmitting: false });
  core.inputs().props.onSubmissionPendingChange?.(false);
}

let cloudRequests = 0;

/** What the send button and Enter do. */
export function submitComposer(parts: SubmissionParts): void {
  const { core, permission, intents } = parts;
  const submission = checkSubmission(parts);
  if (submission === "nothing") return;
  if ("error" in submission) {
    core.showError(submission.error, submission);
    return;
  }
  core.historyNavigation = { index: undefined, draft: "" };
  core.update({ completion: undefined });
  const { kind } = submission;
  if (kind.isBareSpecSwitch) {
    core.setText("");
    if (!permission.getSnapshot().syncFailed) core.showError(undefined);
    intents.switchTo(kind.engineCommand?.name === "spec" ? "spec" : "build");
    return;
  }
  if (goesToCloud(core, kind)) {
    // The draft stays until the control has cleared it: the user may still be asked to connect, or for a repository.
    cloudRequests += 1;
    core.update({ cloudRequest: { id: cloudRequests, text: submission.text } });
    return;
  }
  void (kind.local ? runLocal(parts, submission) : runPrompt(parts, submission));
}

/** Sends a prompt that the cloud control has cleared. */
export async function submitToCloud(core: ComposerCore, text: string, chosenRepo?: string): Promise<void> {
  const { runtime, directory, sessionID } = core;
  const { cloud } = core.inputs().props;
  const { prefs, mentions, text: draft } = core.getSnapshot();
  // Two quick presses are both cleared; and words that the user has changed since aren't theirs to send any more.
  if (!cloud || core.isSubmitting() || draft.trim() !== text) return;
  const giveBack = (error: ComposerNotice) => {
    const taken = { text, mentions, attachments: [], refinement: undefined, goalDraft: false };
    restoreSubmission(core, taken, sessionID, { error, failure: undefined });
  };
  begin(core);
  const forget = unsentPrompts.keep(directory, sessionID, text);
  core.setText("");
  core.showError(undefined);
  try {
    await cloud.submit({
      rt: runtime,
      directory,
      sessionID,
      text,
      modelPref: prefs.model,
      variantPref: prefs.variant,
      executionAgent: prefs.executionIntent,
      chosenRepo,
      restoreSubmission: giveBack,
      rememberPrompt: (sent) => core.history.append(sent),
    });
  } catch {
    giveBack(makeMessageDescriptor("composer.sendFailed")); // its code couldn't be loaded
  } finally {
    forget();
    end(core);
  }
}

async function runLocal({ core }: SubmissionParts, { kind, text }: Submission): Promise<void> {
  const { onLocalCommand } = core.inputs().props;
  const { runtime, directory, sessionID } = core;
  if (!kind.local) return;
  if (sessionID === "") return core.showError(chineseText("conversation.notice.enterSession"));
  if (!onLocalCommand) return core.showError(chineseText("conversation.notice.commandUnavailable"));
  begin(core);
  try {
    acknowledgeStopRequest(directory, sessionID);
    runtime.store.update((state) => clearSessionError(state, directory, sessionID));
    const notice = await onLocalCommand(kind.local);
    core.history.append(text);
    core.setAttachments([]);
    // Whatever was typed while it ran stays.
    if (core.getSnapshot().text.trim() === text) core.setText("");
    core.showError(undefined);
    core.showLocalNotice(notice);
  } catch {
    if (core.isShown()) core.showError(chineseText("conversation.notice.commandFailed"));
  } finally {
    end(core);
  }
}

/** The composer is empty from here on: the queue has the prompt, or the user gets it back. */
async function runPrompt(parts: SubmissionParts, submission: Submission): Promise<void> {
  const { core, permission } = parts;
  const { directory, sessionID } = core;
  const { selection } = submission;
  const keys = new Set([knowledgeSelectionKey(sessionID)]);
  begin(core);
  if (sessionID !== "") clearRetractedMessageID(directory, sessionID);
  core.discardIntake();
  const forget = unsentPrompts.keep(directory, sessionID, submission.text);
  core.setText("");
  core.setAttachments([]);
  core.showError(undefined);
  core.update({ mentions: [], workspaceFailure: undefined });
  permission.clearError();
  for (const key of keys) if (selection) knowledgeSelectionStore.setPending(directory, key, true);

  let target = sessionID;
  try {
    assertDispatch(core);
    await checkReferences(submission.text);
    target = await openTarget(core);
    keys.add(knowledgeSelectionKey(target));
    if (target !== sessionID) await prepareNewSession(parts, submission, target);
    assertDispatch(core);
    if (selection) {
      knowledgeSelectionStore.transfer(directory, knowledgeSelectionKey(sessionID), target, selection);
    }
    acknowledgeStopRequest(directory, target);
    if (submission.kind.engineCommand) await runEngineCommand(core, submission, target);
    else await enqueuePrompt(core, submission, target);
    if (target !== sessionID) resetNewConversationPrefs(core, submission);
    for (const id of new Set([sessionID, target])) if (submission.goalDraft) writeGoalDraftFlag(directory, id, false);
    core.history.append(submission.text);
  } catch (error) {
    const isExplained = error instanceof SubmissionError;
    const notice = isExplained
      ? error.notice
      : error instanceof DelegationCheckError
        ? error.message
        : makeMessageDescriptor("composer.sendFailed");
    if (!isExplained) console.warn("[composer] a submission failed", error);
    restoreSubmission(core, submission, target, { error: notice, failure: isExplained ? error.failure : undefined });
  } finally {
    forget();
    for (const key of keys) if (selection) knowledgeSelectionStore.setPending(directory, key, false);
    end(core);
  }
}

async function openTarget(core: ComposerCore): Promise<string> {
  const { ensureSession } = core.inputs().props;
  const target = ensureSession ? await ensureSession() : core.sessionID;
  if (target === "") throw new Error("session required");
  return target;
}

async function enqueuePrompt(core: ComposerCore, submission: Submission, target: string): Promise<void> {
  const { directory, sessionID } = core;
  const { text, goalDraft } = submission;
  const request = buildPromptRequest(core, submission);
  if (goalDraft) await setGoal(core, text, target);
  const knowledge = await settleKnowledge(core, submission, target);
  sendQueue.enqueue({ directory, sessionID: target, text, request, ...(knowledge && { knowledge }) });
  for (const key of [knowledgeSelectionKey(sessionID), target]) {
    const chosen = knowledgeSelectionStore.get(directory, key);
    if (submission.selection && chosen) knowledgeSelectionStore.clear(directory, key, chosen);
  }
}

async function setGoal(core: ComposerCore, objective: string, target: string): Promise<void> {
  const assertIdle = () => {
    if (core.isSessionBusy(target)) refuse(makeMessageDescriptor("composer.workflow.goalBusy"));
  };
  const failed = () => refuse(makeMessageDescriptor("goal.actionFailed"));
  assertIdle();
  assertDispatch(core);
  const { onSetGoal } = core.inputs().props;
  if (!onSetGoal) return failed();
  await onSetGoal(target, objective).catch(failed);
  assertIdle();
}
