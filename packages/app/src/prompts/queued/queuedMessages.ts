import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import {
  imageAttachmentsOfParts,
  listMessageAttachments,
  type MessageAttachment,
  parseLocalAttachmentPart,
} from "../../thread/models/attachments";
import { joinTextParts } from "../../thread/models/displayItems";
import { parseQuestionAnswerMessage } from "../../thread/models/questionAnswers";
import { type PartsByMessage, partsOf } from "../../thread/models/records";

/** Prompts on their way: each is shown until the engine's own copy of it shows, and never twice. */

export interface PendingItem {
  readonly item: SendQueueEntry;
  /** The prompt has left the queue, but the engine's copy is still empty. */
  readonly syncing: boolean;
}

export interface QueuedMessagesCache {
  readonly scope: string;
  readonly item?: SendQueueEntry | undefined;
}

export interface QueuedMessagesInput {
  readonly directory: string;
  readonly sessionID: string;
  /** The whole queue. */
  readonly items: readonly SendQueueEntry[];
  readonly visibleMessages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  /** User messages with a row in the conversation. */
  readonly canonicalRows: ReadonlySet<string>;
  /** User messages whose row shows something. */
  readonly renderedCanonical: ReadonlySet<string>;
  readonly answered: ReadonlySet<string>;
  /** User messages that the conversation leaves out. */
  readonly hidden: ReadonlySet<string>;
  /** From the last call. */
  readonly cache: QueuedMessagesCache | undefined;
}

export interface QueuedMessages {
  /** For the tray above the composer. */
  readonly rail: readonly SendQueueEntry[];
  /** For the end of the conversation. */
  readonly pending: readonly PendingItem[];
  readonly cache: QueuedMessagesCache;
}

export function partitionQueuedMessages(input: QueuedMessagesInput): QueuedMessages {
  const { directory, sessionID, canonicalRows, renderedCanonical, answered, hidden, cache } = input;
  const scope = `${directory}\0${sessionID}`;
  const items = input.items.filter((item) => item.directory === directory && item.sessionID === sessionID);
  const rail: SendQueueEntry[] = [];
  const pending: PendingItem[] = [];
  const hasNoRowLeft = (messageID: string) => answered.has(messageID) && !canonicalRows.has(messageID);
  for (const item of items) {
    const { messageID, state } = item;
    if (state === "queued" || !messageID || hidden.has(messageID)) rail.push(item);
    else if (renderedCanonical.has(messageID)) continue;
    else if (hasNoRowLeft(messageID)) rail.push(item);
    else pending.push({ item, syncing: false });
  }
  const last = cache?.scope === scope ? cache.item : undefined;
  const lastID = last?.messageID;
  const isStillEmpty =
    lastID !== undefined &&
    input.visibleMessages.some(({ id }) => id === lastID) &&
    partsOf(input.parts, lastID).length > 0 &&
    !items.some(({ id }) => id === last?.id) &&
    !renderedCanonical.has(lastID) &&
    !hasNoRowLeft(lastID);
  if (last && isStillEmpty) pending.unshift({ item: last, syncing: true });
  return { rail, pending, cache: { scope, item: pending.at(-1)?.item } };
}

export function hasDisplayableUserContent(parts: readonly MessagePart[]): boolean {
  return (
    joinTextParts(parts).trim() !== "" ||
    listMessageAttachments(parts).length > 0 ||
    imageAttachmentsOfParts(parts).length > 0 ||
    parseQuestionAnswerMessage(parts) !== undefined
  );
}

// What a prompt holds

/** The prompt's parts as the engine will store them. */
function pendingMessageAttachments(item: SendQueueEntry): readonly MessagePart[] {
  return item.request.parts.flatMap((part: unknown, index): MessagePart[] => {
    if (!isPlainRecord(part)) return [];
    const base = {
      id: `${item.id}:attachment:${index}`,
      messageID: item.messageID ?? item.id,
      sessionID: item.sessionID,
    };
    const { type, mime, url, filename, text, synthetic, metadata } = part;
    if (type === "file" && typeof mime === "string" && typeof url === "string") {
      const name = typeof filename === "string" && filename !== "" ? { filename } : {};
      return [{ ...base, type, mime, url, ...name }];
    }
    const isText = type === "text" && typeof text === "string";
    if (!isText || (synthetic !== undefined && typeof synthetic !== "boolean")) return [];
    const plain: MessagePart = { ...base, type, text, ...(synthetic !== undefined && { synthetic }) };
    const attached: MessagePart = { ...plain, metadata: isPlainRecord(metadata) ? metadata : {} };
    return [parseLocalAttachmentPart(attached) ? attached : plain];
  });
}

export interface PendingImage {
  readonly id: string;
  readonly url: string;
  readonly name: string | undefined;
}

export interface PendingContent {
  readonly text: string;
  readonly files: readonly MessageAttachment[];
  readonly images: readonly PendingImage[];
}

const INLINE_IMAGE = /^data:image\/(?:png|jpg|jpeg|gif|webp|avif|bmp);base64,[a-z0-9+/=\s]*$/i;

export function pendingQueuedMessageContent(item: SendQueueEntry): PendingContent {
  const parts = pendingMessageAttachments(item);
  const images = imageAttachmentsOfParts(parts);
  const isInline = ({ url }: PendingImage) => INLINE_IMAGE.test(url);
  const imageFiles = images
    .filter((image) => !isInline(image))
    .map(({ id, mime, name, path }) => ({
      id,
      mime,
      name: name || translate("shell.imageAttachment"),
      ...(path !== undefined && { path }),
    }));
  return {
    text: item.text || joinTextParts(parts),
    files: [...listMessageAttachments(parts), ...imageFiles],
    images: images.filter(isInline),
  };
}
