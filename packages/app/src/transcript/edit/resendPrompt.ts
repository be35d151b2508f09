import type { HistoricalDraft } from "../../composer/drafts/draftStore";
import { PromptRetractError } from "../../composer/drafts/historicalDraftError";
import { retractPrompt } from "../../composer/drafts/retract";
import { writeRetractedMessageID } from "../../composer/drafts/retractRecord";
import { assertParentModelUnchanged, checkDelegationSupport, reconcileRequestModel } from "../../composer/rules/models";
import type { MessageKey } from "../../i18n/catalogue";
import { describeRequestFailure } from "../../i18n/requestFailures";
import { workObstacle } from "../../runtime/workspace/workObstacle";
import { sendQueue } from "../../state/sendQueue";
import { mayHaveHappened } from "../../util/engineHttp";
import { createStore } from "../../util/store";
import { buildEditedRequest, type EditSnapshot, isSameMessage, saveDraftAndMutate } from "./resend";
import { hideTasksOfTurn, isPromptLocked, type PromptPlace, retryWhileBusy, revertPointOf } from "./takeBack";
import { canSendTo, readEditMode } from "./useEditMode";

const UNCONFIRMED = "未能确认编辑结果，修改内容已保留，请勿重复发送";

/**
 * The message that is being replaced. The conversation is reverted only for a moment: no banner offers to undo that.
 */
export const replacedMessageID = createStore<string | undefined>(undefined);

export interface ResendResult {
  /** "retained": the message is gone, and its new text waits above the composer. */
  readonly state: "queued" | "retained";
  readonly notice?: MessageKey | undefined;
}

/** Puts a changed prompt in the place of the last one. Errors carry the text to show. */
export async function resendPrompt(
  place: PromptPlace,
  snapshot: EditSnapshot,
  draft: HistoricalDraft,
): Promise<ResendResult> {
  const { runtime, directory, sessionID, messageID } = place;
  const { actions, api, store, transport } = runtime;
  const request = buildEditedRequest(snapshot, draft);
  await actions.hydrateSession(directory, sessionID).catch((error: unknown) => {
    throw new Error(describeRequestFailure(error, "session-load"));
  });

  const validate = () => {
    const instance = store.get().instances[directory];
    const isUnchanged = instance && isSameMessage(snapshot, instance.messages[sessionID] ?? [], instance.parts);
    if (!isUnchanged || !readEditMode(place)) throw new Error("消息状态已变化，请关闭编辑并重新确认");
    if (workObstacle(runtime, directory)) throw new Error("模型列表尚未就绪，未修改会话");
    const resolved = reconcileRequestModel(request, instance.providers);
    // `reconcileRequestModel` returns the same object if the model can still be used as it was. Commands name none.
    if (request.model && resolved !== request) throw new Error("原模型或推理设置不可用，未修改会话");
    assertParentModelUnchanged(request, resolved);
  };
  validate();
  await checkDelegationSupport(api, request);

  let notice: MessageKey | undefined;
  const mutate = async () => {
    if (readEditMode(place) === "retract") {
      const returned = await retractPrompt(transport, { directory, sessionID, messageID });
      const isSame = JSON.stringify({ ...returned, text: draft.text }) === JSON.stringify(draft);
      if (!isSame) throw new PromptRetractError("unknown");
      return;
    }
    const revert = async () => {
      // Checked before each attempt: a prompt that another window has sent meanwhile would be reverted as well.
      if (!readEditMode(place)) throw new PromptRetractError("not_found");
      await actions.revertToMessage(directory, sessionID, messageID);
    };
    const isReverted = () => revertPointOf(place) === messageID;
    try {
      // The turn may have been undone before: files that were written since stay as they are.
      if (!isReverted()) await retryWhileBusy(revert, isReverted);
    } catch (error) {
      const isKnown = error instanceof PromptRetractError || !mayHaveHappened(error);
      throw isKnown ? error : new Error(UNCONFIRMED);
    }
    writeRetractedMessageID(directory, sessionID, messageID);
    notice = hideTasksOfTurn(place);
  };
  const enqueue = () => {
    if (isPromptLocked(place) || !canSendTo(place)) return false;
    sendQueue.enqueue({ directory, sessionID, text: draft.text, request });
    return true;
  };
  replacedMessageID.set(messageID);
  try {
    const state = await saveDraftAndMutate({ draft, validate, mutate, enqueue });
    return { state, notice };
  } finally {
    replacedMessageID.set(undefined);
  }
}
