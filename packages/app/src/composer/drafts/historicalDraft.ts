import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { givenEngineUrl } from "../../runtime/workspace/currentWorkspace";
import { findSession } from "../../session/lists/metadataIndex";
import {
  type ComposerAttachment,
  imageAttachmentsOfParts,
  limitLocalAttachments,
  listMessageAttachments,
  mentionedPaths,
  mergeLocalAttachments,
  parseLocalAttachmentPart,
} from "../../thread/models/attachments";
import { joinTextParts } from "../../thread/models/displayItems";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { mimeTypeForFileName } from "../../util/fileKinds";
import { filePathToFileUrl } from "../../util/fileLinks";
import { sendPageEvent } from "../../util/pageEvents";
import { changedMessageKey } from "../rules/preferences";
import {
  appendParagraphOnce,
  areComposerSnapshotsEmpty,
  type ComposerSnapshot,
  captureComposerSnapshot,
  chosenFilesOf,
  fillComposerDraft,
} from "./composerDraft";
import { isHistoricalDraftBusy, withHistoricalDraftLock } from "./draftLock";
import { type HistoricalDraft, type HistoricalDraftStore, historicalDraftStore } from "./draftStore";
import { HistoricalDraftError, isSurelyRefused, PromptRetractError } from "./historicalDraftError";
import { windowDrafts } from "./windowDrafts";

/**
 * A message that the user takes back is saved before the engine is asked, and stays saved until its text stands in the
 * composer again: so it can't be lost, whatever the engine answers.
 */

/** Whether all of a message can go back into the composer. */
export function isRestorableUserParts(parts: readonly MessagePart[]): boolean {
  const isRestorable = (part: MessagePart) => {
    if (part.type === "file") return true;
    if (part.type !== "text" || part.ignored) return false;
    const metadata = asPlainRecord(part.metadata);
    if (metadata?.["questionID"] !== undefined || metadata?.["source"] !== undefined) return false;
    return !part.synthetic || parseLocalAttachmentPart(part) !== undefined;
  };
  return parts.length > 0 && parts.every(isRestorable);
}

/** The last message, as long as the model hasn't begun to answer it. */
export function findRetractableUserMessage(input: {
  readonly busy: boolean;
  readonly blocked: boolean;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly sessionID: string;
}): MessageInfo | undefined {
  const { busy, blocked, messages, parts, sessionID } = input;
  if (!busy || blocked) return undefined;
  const message = messages.findLast(({ role }) => role === "user");
  if (message?.sessionID !== sessionID || !isRestorableUserParts(partsOf(parts, message.id))) return undefined;
  // From the end: that's where an answer stands.
  const answer = messages.findLast(
    ({ id, role, parentID, error, finish, time }) =>
      role === "assistant" &&
      parentID === message.id &&
      (error !== undefined ||
        finish !== undefined ||
        time.completed !== undefined ||
        partsOf(parts, id).some(({ type }) => ["text", "reasoning", "tool", "file"].includes(type))),
  );
  return answer ? undefined : message;
}

function dataUrlByteSize(url: string): number | undefined {
  if (!url.startsWith("data:")) return undefined;
  const comma = url.indexOf(",");
  if (comma < 0) throw new HistoricalDraftError("attachment");
  let payload: string;
  try {
    payload = decodeURIComponent(url.slice(comma + 1));
  } catch {
    throw new HistoricalDraftError("attachment");
  }
  if (!/;base64$/i.test(url.slice(0, comma))) return new TextEncoder().encode(payload).length;
  const digits = payload.replace(/\s/g, "");
  const padding = digits.endsWith("==") ? 2 : digits.endsWith("=") ? 1 : 0;
  return Math.floor((digits.length * 3) / 4) - padding;
}

/** Of a file that may be mentioned. Attached files are sent as texts, and attached pictures have their own type. */
const fileName = (part: MessagePart) =>
  part.type === "file" && !part.mime.startsWith("image/") ? part.filename : undefined;

/** The files that a message mentions. */
export function mentionsOfParts(parts: readonly MessagePart[]): string[] {
  return mentionedPaths(
    joinTextParts(parts),
    parts.flatMap((part) => fileName(part) ?? []),
  );
}

export function buildHistoricalDraft(
  directory: string,
  sessionID: string,
  messageID: string,
  sent: readonly MessagePart[],
): HistoricalDraft {
  // An attached file is read-only for the agent, so a mention has to stay one.
  const mentions = mentionsOfParts(sent);
  for (const path of mentions) chosenFilesOf(directory).add(path);
  const parts = sent.filter((part) => !mentions.includes(fileName(part) ?? ""));
  const images = imageAttachmentsOfParts(parts).map(({ name = "image", ...image }): ComposerAttachment => {
    const size = dataUrlByteSize(image.url);
    return { ...image, name, ...(size !== undefined && { size, previewUrl: image.url }) };
  });
  const files = listMessageAttachments(parts).map(({ path, ...file }): ComposerAttachment => {
    if (path === undefined) throw new HistoricalDraftError("attachment");
    // A mention is sent as plain text, whatever its file is; an attachment has to say what it is.
    const mime = file.kind ? file.mime : (mimeTypeForFileName(file.name) ?? file.mime);
    return { ...file, mime, path, url: filePathToFileUrl(path) };
  });
  const found = new Set([...images, ...files].map(({ id }) => id));
  if (parts.some(({ type, id }) => type === "file" && !found.has(id))) throw new HistoricalDraftError("attachment");
  const attachments = mergeLocalAttachments([], [...images, ...files]);
  if (limitLocalAttachments(attachments).length < attachments.length) throw new HistoricalDraftError("limit");
  return { directory, sessionID, messageID, text: joinTextParts(parts), attachments };
}

type Capture = (directory: string, sessionID: string) => ComposerSnapshot;
type Apply = typeof fillComposerDraft;
export type DraftOutcome = "restored" | "retained";

interface DraftOperation {
  readonly draft: HistoricalDraft;
  readonly store?: HistoricalDraftStore;
  readonly capture?: Capture;
  readonly apply?: Apply;
}

/** Takes back a prompt that the model hasn't begun to answer. */
export function retractWithDraftSaved(
  options: DraftOperation & {
    readonly retract: () => Promise<HistoricalDraft>;
    /** The conversation is still on show. */
    readonly isCurrent: () => boolean;
  },
): Promise<DraftOutcome> {
  const { draft, store = historicalDraftStore, capture = captureComposerSnapshot, apply = fillComposerDraft } = options;
  const { directory, sessionID } = draft;
  const before = capture(directory, sessionID);
  return withHistoricalDraftLock(directory, sessionID, async () => {
    if (await store.read(directory, sessionID)) throw new HistoricalDraftError("pending");
    await store.save(draft);
    let confirmed: HistoricalDraft;
    try {
      confirmed = await options.retract();
    } catch (error) {
      const isStill = error instanceof PromptRetractError && error.reason === "conflict";
      // The message stays where it is, so its copy isn't needed; if it can't be removed, the user can discard it.
      // A message that isn't there may have been taken back by this very request: a browser repeats a request by itself
      // when the connection breaks.
      if (isStill) await store.remove(directory, sessionID).catch(() => {});
      throw error;
    }
    const isSame =
      confirmed.directory === directory && confirmed.sessionID === sessionID && confirmed.messageID === draft.messageID;
    if (!isSame) throw new PromptRetractError("unknown");
    try {
      await store.save(confirmed);
      const after = capture(directory, sessionID);
      const isUntouched = before.revision !== undefined && before.revision === after.revision;
      if (!options.isCurrent() || !isUntouched || !areComposerSnapshotsEmpty(before, after)) return "retained";
      if (!apply(directory, sessionID, confirmed.text, confirmed.attachments)) return "retained";
      await store.remove(directory, sessionID).catch(() => {});
      return "restored";
    } catch {
      // The message's saved copy is still in the store, so nothing is lost.
      return "retained";
    }
  });
}

/** Takes a conversation back to an earlier message, whose text goes to the composer. */
export function revertWithDraftSaved(
  options: DraftOperation & { readonly revert: () => Promise<unknown> },
): Promise<DraftOutcome> {
  const { draft, store = historicalDraftStore, capture = captureComposerSnapshot, apply = fillComposerDraft } = options;
  const { directory, sessionID, messageID, text, attachments } = draft;
  const before = capture(directory, sessionID);
  return withHistoricalDraftLock(directory, sessionID, async () => {
    sendPageEvent("ostrel:historical-draft", { directory, sessionID });
    const stored = await store.read(directory, sessionID);
    if (stored && stored.messageID !== messageID) throw new HistoricalDraftError("pending");
    await store.save(draft);
    try {
      await options.revert();
    } catch (error) {
      if (isSurelyRefused(error)) await store.remove(directory, sessionID).catch(() => {});
      throw error;
    }
    const isEmpty = areComposerSnapshotsEmpty(before, capture(directory, sessionID));
    if (!isEmpty || !apply(directory, sessionID, text, attachments)) return "retained";
    await store.remove(directory, sessionID).catch(() => {});
    return "restored";
  });
}

/** Puts the draft behind what the composer holds; never twice. */
export function mergeDraftIntoComposer(
  snapshot: ComposerSnapshot,
  draft: Pick<HistoricalDraft, "text" | "attachments">,
): Pick<HistoricalDraft, "text" | "attachments"> {
  if (snapshot.pending) throw new HistoricalDraftError("busy");
  const attachments = mergeLocalAttachments(snapshot.attachments, draft.attachments);
  if (limitLocalAttachments(attachments).length < attachments.length) throw new HistoricalDraftError("limit");
  return { text: appendParagraphOnce(snapshot.text, draft.text), attachments };
}

export function restoreHistoricalDraft(
  directory: string,
  sessionID: string,
  options: Omit<DraftOperation, "draft"> = {},
): Promise<void> {
  const { store = historicalDraftStore, capture = captureComposerSnapshot, apply = fillComposerDraft } = options;
  return withHistoricalDraftLock(directory, sessionID, async () => {
    const draft = await store.read(directory, sessionID);
    if (!draft) return;
    const { text, attachments } = mergeDraftIntoComposer(capture(directory, sessionID), draft);
    if (!apply(directory, sessionID, text, attachments)) throw new HistoricalDraftError("storage");
    await store.remove(directory, sessionID);
  });
}

export function discardHistoricalDraft(directory: string, sessionID: string): Promise<void> {
  return withHistoricalDraftLock(directory, sessionID, () => historicalDraftStore.remove(directory, sessionID));
}

/**
 * The saved draft, for the user to put back. If the application ended before it had asked the engine, the message still
 * stands where it was, and its new text in its editor: to offer the copy would only send it twice.
 */
export async function readRecoverableDraft(
  { store, actions }: Pick<EngineRuntime, "store" | "actions">,
  directory: string,
  sessionID: string,
  drafts = historicalDraftStore,
): Promise<HistoricalDraft | undefined> {
  const draft = await drafts.read(directory, sessionID);
  // While that engine runs, it may still be about to take the message back.
  if (!draft || (draft.engineUrl && draft.engineUrl === givenEngineUrl)) return draft;
  const read = () => store.get().instances[directory];
  if (!read()?.hydrated[sessionID]) await actions.hydrateSession(directory, sessionID).catch(() => {});
  const instance = read();
  const parts = partsOf(instance?.parts ?? {}, draft.messageID);
  const changed = windowDrafts.open(changedMessageKey(draft)).text;
  const hasAll = parts.length > 0 && [joinTextParts(parts), changed].includes(draft.text);
  if (!hasAll || getRevertMessageID(findSession(instance, sessionID))) return draft;
  // The user may have begun to take it back again.
  if (!isHistoricalDraftBusy(directory, sessionID)) await drafts.remove(directory, sessionID).catch(() => {});
  return undefined;
}
