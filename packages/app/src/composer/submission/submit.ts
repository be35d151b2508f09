import { chineseText, makeMessageDescriptor } from "../../i18n/translate";
import { clearSessionError } from "../../session/turns/errors";
import { sendQueue } from "../../state/sendQueue";
import { acknowledgeStopRequest } from "../../state/stopRequests";
import { type ComposerAttachment, mergeLocalAttachments } from "../../thread/models/attachments";
import type { ComposerCore } from "../composerCore";
import { type ComposerNotice, sendObstacle } from "../composerModel";
import { returnDraft } from "../drafts/returnedDraft";
import { unsentPrompts } from "../drafts/unsentPrompts";
import { knowledgeSelectionKey, knowledgeSelectionStore } from "../knowledge/selections";
import { writeGoalDraftFlag } from "../rules/preferences";
import { ultraErrorText } from "../rules/ultra";
import {
  goesToCloud,
  readComposerFacts,
  type Submission,
  type SubmissionParts,
  takeSubmission,
  whenSendable,
} from "./checks";
import { runEngineCommand } from "./engineCommand";
import { checkReferences, settleKnowledge } from "./knowledge";
import { openConversation, resetNewConversationPrefs } from "./newConversation";
import { type OutboxQueue, outbox } from "./outbox";
import { buildPromptRequest } from "./promptRequest";
import { assertDispatch, refuse } from "./refusal";

let cloudRequests = 0;

/** What the send button and Enter do. */
export function submitComposer(parts: SubmissionParts): void {
  parts.core.whenComposed(() => submit(parts));
}

function submit(parts: SubmissionParts): void {
  const { core, permission, intents } = parts;
  const facts = readComposerFacts(parts);
  const obstacle = sendObstacle(facts);
  if (obstacle?.kind === "empty") return;
  if (obstacle?.kind === "action") {
    core.showError(obstacle.notice, { briefly: obstacle.isBrief === true });
    return;
  }
  const { kind } = facts;
  if (kind.isBareSpecSwitch) {
    core.update({ completion: undefined });
    core.setText("");
    if (!permission.getSnapshot().syncFailed) core.showError(undefined);
    intents.switchTo(kind.engineCommand?.name === "spec" ? "spec" : "build");
    return;
  }
  if (goesToCloud(core, kind)) {
    // The draft stays until the control has cleared it: the user may still be asked to connect, or for a repository.
    cloudRequests += 1;
    core.update({ completion: undefined, cloudRequest: { id: cloudRequests, text: facts.text.trim() } });
    return;
  }
  const submission = takeSubmission(parts);
  if (kind.local) void runLocal(core, submission);
  else sendPrompt(parts, submission);
}

/** Sends a prompt that the cloud control has cleared. */
export async function submitToCloud(core: ComposerCore, text: string, chosenRepo?: string): Promise<void> {
  const { runtime, directory, sessionID } = core;
  const { cloud } = core.inputs().props;
  const { prefs, text: draft } = core.getSnapshot();
  // Two quick presses are both cleared, but sent once. A text that the user has changed since isn't sent at all.
  if (!cloud || core.isSubmitting() || draft.trim() !== text) return;
  const giveBack = (error: ComposerNotice) =>
    returnDraft({ directory, sessionID, draft: text, attachments: [], filePaths: [], error });
  core.update({ isSubmitting: true });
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
    core.update({ isSubmitting: false });
  }
}

/** Forgets the last stop request, unless the engine is still carrying it out. */
function acknowledgeSettledStop(core: ComposerCore, sessionID: string): void {
  const status = core.instance()?.statuses[sessionID]?.type ?? "idle";
  if (status === "idle") acknowledgeStopRequest(core.directory, sessionID);
}

async function runLocal(core: ComposerCore, submission: Submission): Promise<void> {
  const { onLocalCommand } = core.inputs().props;
  const { runtime, directory, sessionID } = core;
  const { text, kind } = submission;
  const giveBack = (error: ComposerNotice) =>
    returnDraft({ directory, sessionID, draft: text, attachments: [], filePaths: [], error });
  if (!kind.local) return;
  if (sessionID === "") return giveBack(chineseText("conversation.notice.enterSession"));
  if (!onLocalCommand) return giveBack(chineseText("conversation.notice.commandUnavailable"));
  core.update({ isSubmitting: true });
  try {
    acknowledgeSettledStop(core, sessionID);
    runtime.store.update((state) => clearSessionError(state, directory, sessionID));
    const notice = await onLocalCommand(kind.local);
    core.history.append(text);
    core.showLocalNotice(notice);
  } catch {
    giveBack(chineseText("conversation.notice.commandFailed"));
  } finally {
    core.update({ isSubmitting: false });
  }
}

/** The composer is empty from here on: the send queue has the prompt, or the user gets it back. */
function sendPrompt(parts: SubmissionParts, submission: Submission): void {
  const { core } = parts;
  const { directory, sessionID, outboxKey } = core;
  const { text, kind, attachments, intake, mentions, refinement, goalDraft, selection } = submission;
  const selectionKey = knowledgeSelectionKey(sessionID);
  const setPending = (isPending: boolean) =>
    selection && knowledgeSelectionStore.setPending(directory, selectionKey, isPending);
  const files = Promise.all(intake).then((reads) =>
    mergeLocalAttachments(
      attachments,
      reads.flatMap(({ added }) => added),
    ),
  );
  const forget = unsentPrompts.keep(directory, sessionID, text, attachments, files);
  // Only a window that shows the project may ask for its knowledge, and the user may leave before the prompt can go.
  const bound =
    sessionID === "" || selection || kind.engineCommand ? undefined : settleKnowledge(core, submission, sessionID);
  bound?.catch(() => {}); // `deliver` awaits it and reports the failure
  setPending(true);
  outbox.send(outboxKey, core, {
    text,
    mentions,
    refinement,
    attachments: files,
    async deliver(queue) {
      try {
        await deliver(parts, submission, queue, files, bound);
      } catch (error) {
        if (goalDraft) writeGoalDraftFlag(directory, queue.sessionID, true);
        throw error;
      }
    },
    onEnd() {
      forget();
      setPending(false);
    },
  });
}

async function deliver(
  parts: SubmissionParts,
  sent: Submission,
  queue: OutboxQueue,
  files: Promise<readonly ComposerAttachment[]>,
  bound: ReturnType<typeof settleKnowledge> | undefined,
): Promise<void> {
  const { core } = parts;
  const { directory, runtime } = core;
  await sent.modeChoice;
  const submission = sent.modeChoice ? { ...sent, prefs: core.getSnapshot().prefs } : sent;
  const { text, selection, kind } = submission;
  const problem = (await Promise.all(submission.intake)).find((intake) => intake.problem)?.problem;
  if (problem) refuse(problem);
  // The user has closed the dialog for a folder.
  if (text === "" && (await files).length === 0) return;
  await whenSendable(parts, submission);
  const { error } = runtime.ultra.getSnapshot(directory, queue.sessionID);
  if (submission.isUltraChosen && error?.during === "change") refuse(ultraErrorText(error.cause, "change"));
  await checkReferences(text);
  const isFirst = queue.sessionID === "";
  if (isFirst) await openConversation(parts, submission, queue);
  const target = queue.sessionID;
  if (selection) knowledgeSelectionStore.transfer(directory, knowledgeSelectionKey(core.sessionID), target, selection);
  acknowledgeSettledStop(core, target);
  if (kind.engineCommand) await runEngineCommand(core, submission, target);
  else await enqueuePrompt(core, submission, queue, await files, bound);
  if (isFirst) resetNewConversationPrefs(core, submission);
  core.history.append(text);
}

async function enqueuePrompt(
  core: ComposerCore,
  submission: Submission,
  queue: OutboxQueue,
  attachments: readonly ComposerAttachment[],
  bound: ReturnType<typeof settleKnowledge> | undefined,
): Promise<void> {
  const { directory, sessionID } = core;
  const { text, goalDraft } = submission;
  const target = queue.sessionID;
  const request = buildPromptRequest(core, submission, attachments);
  if (goalDraft) await setGoal(core, text, target);
  const knowledge = await (bound ?? settleKnowledge(core, submission, target));
  sendQueue.enqueue({ directory, sessionID: target, text, request, ...(knowledge && { knowledge }) });
  // The user has stopped the conversation since: the prompt waits until they let the send queue go on.
  if (queue.isStopped) sendQueue.pauseSession(directory, target);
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
