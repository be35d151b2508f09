import type { MessageInfo, MessagePart, PromptPart, PromptRequest } from "@ostrel/protocol/engine";
import { withHistoricalDraftLock } from "../../composer/drafts/draftLock";
import {
  type HistoricalDraft,
  type HistoricalDraftStore,
  historicalDraftStore,
} from "../../composer/drafts/draftStore";
import { findRetractableUserMessage, mentionsOfParts } from "../../composer/drafts/historicalDraft";
import { HistoricalDraftError, isSurelyRefused } from "../../composer/drafts/historicalDraftError";
import {
  createAttachmentPart,
  imageAttachmentsOfParts,
  listMessageAttachments,
  mentionFileParts,
} from "../../thread/models/attachments";
import { joinTextParts, orderMessagesByCreated } from "../../thread/models/displayItems";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { sendPageEvent } from "../../util/pageEvents";

/**
 * How the last prompt is replaced: "retract" takes it out of the engine's queue, "revert" takes the conversation back
 * to before it.
 */
export type LastMessageEditMode = "revert" | "retract";

export interface LastMessageFacts {
  readonly messageID: string;
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly status: string;
  /** The session is loaded, and the engine in reach. */
  readonly ready: boolean;
  /** A question, a queued message, a running goal or a lost connection stands in the way. */
  readonly blocked: boolean;
}

export function lastMessageEditMode(facts: LastMessageFacts): LastMessageEditMode | undefined {
  const { messageID, sessionID, parts, status, ready, blocked } = facts;
  if (!ready || blocked) return undefined;
  const messages = orderMessagesByCreated(facts.messages);
  const last = messages.findLast(({ role }) => role === "user");
  const isPlain = last?.id === messageID && Object.keys(last.tools ?? {}).length === 0;
  const find = (candidates: readonly MessageInfo[]) =>
    findRetractableUserMessage({ busy: true, blocked: false, messages: candidates, parts, sessionID });
  if (!isPlain || !find([last])) return undefined;
  if (status === "idle") return "revert";
  return find(messages) ? "retract" : undefined;
}

/** The message when the editor was opened. */
export interface EditSnapshot {
  readonly message: MessageInfo;
  readonly parts: readonly MessagePart[];
}

/** The prompt as it was sent, with the new text. A file that only the old text has mentioned is left out. */
export function buildEditedRequest({ message, parts }: EditSnapshot, draft: HistoricalDraft): PromptRequest {
  const isBlank = draft.text.trim() === "";
  if (isBlank && draft.attachments.length === 0) throw new Error("消息不能为空");
  if (draft.messageID !== message.id || draft.sessionID !== message.sessionID) {
    throw new Error("消息归属已变化，请重新打开编辑");
  }
  const attachments = draft.attachments.map((attachment): PromptPart => {
    const part = createAttachmentPart(attachment);
    if (!part) throw new Error("原消息附件无法完整恢复，未修改会话");
    return part;
  });
  const { model, agent, variant, system, delegationPreferences } = message;
  return structuredClone({
    ...(model && { model }),
    ...(agent !== undefined && { agent }),
    ...(variant !== undefined && { variant }),
    ...(system !== undefined && { system }),
    ...(delegationPreferences && { delegationPreferences }),
    parts: [
      ...attachments,
      ...(isBlank ? [] : [{ type: "text" as const, text: draft.text }]),
      ...mentionFileParts(draft.text, draft.directory, mentionsOfParts(parts)),
    ],
  });
}

export interface SaveDraftAndMutateOptions {
  readonly draft: HistoricalDraft;
  /** Throws when the message has changed since the editor was opened. */
  readonly validate: () => void;
  /** Takes the message out of the conversation. */
  readonly mutate: () => Promise<void>;
  /** False when nothing may be sent now. */
  readonly enqueue: () => boolean;
  readonly store?: HistoricalDraftStore;
}

/** The new text is stored before anything changes, and stays stored until it is on its way. */
export function saveDraftAndMutate(options: SaveDraftAndMutateOptions): Promise<"queued" | "retained"> {
  const { draft, validate, mutate, enqueue, store = historicalDraftStore } = options;
  const { directory, sessionID } = draft;
  const discard = () => store.remove(directory, sessionID).catch(() => {});
  return withHistoricalDraftLock(directory, sessionID, async () => {
    sendPageEvent("ostrel:historical-draft", { directory, sessionID });
    validate();
    if (await store.read(directory, sessionID)) throw new HistoricalDraftError("pending");
    await store.save(draft);
    try {
      validate();
    } catch (error) {
      await discard();
      throw error;
    }
    try {
      await mutate();
    } catch (error) {
      if (isSurelyRefused(error)) await discard();
      throw error;
    }
    try {
      if (!enqueue()) return "retained";
    } catch {
      return "retained";
    }
    // The queue keeps the text from here on. Nothing waits for the removal: the queue may send as soon as the lock is
    // free.
    void discard();
    return "queued";
  });
}

/** Compares what an edit sends again. The engine adds other fields to a message, such as `summary` when the turn ends. */
export function isSameMessage(
  snapshot: EditSnapshot,
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
): boolean {
  const readSent = (sent: EditSnapshot) => {
    const { model, agent, variant, system, delegationPreferences } = sent.message;
    const files = [...listMessageAttachments(sent.parts), ...imageAttachmentsOfParts(sent.parts)];
    return JSON.stringify([model, agent, variant, system, delegationPreferences, joinTextParts(sent.parts), files]);
  };
  const message = messages.find(({ id }) => id === snapshot.message.id);
  return message !== undefined && readSent({ message, parts: partsOf(parts, message.id) }) === readSent(snapshot);
}
