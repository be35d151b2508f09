import { createLruCache } from "@ostrel/protocol/collections";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { ComposerAttachment } from "../../thread/models/attachments";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import { composerDraftKey } from "../rules/preferences";
import { createDraftFiles } from "./draftFiles";
import { windowDrafts } from "./windowDrafts";

/** What stands in this window's composer of a conversation, sent or not. It outlives a restart. */

const MAX_ATTACHMENT_DRAFTS = 12;
const MAX_ATTACHMENT_DRAFT_BYTES = 384 * 1024 * 1024;

export function readComposerDraft(directory: string, sessionID: string): string {
  return windowDrafts.read(composerDraftKey(directory, sessionID)).text;
}

/** Whether the draft has text or files. */
export function hasComposerDraft(directory: string, sessionID: string): boolean {
  const { text, files } = windowDrafts.read(composerDraftKey(directory, sessionID));
  return text !== "" || files.length > 0;
}

/** Without `attachments` the draft keeps those that it has. */
export function writeComposerDraft(
  directory: string,
  sessionID: string,
  text: string,
  attachments?: readonly ComposerAttachment[],
): void {
  const key = composerDraftKey(directory, sessionID);
  const { files } = windowDrafts.read(key);
  windowDrafts.write(key, { text, files: attachments?.map(({ id }) => id) ?? files });
  if (!attachments) return;
  if (attachments.length === 0) attachmentDrafts.delete(key);
  else attachmentDrafts.set(key, attachments);
  draftFiles.settle(
    attachments.filter(({ id }) => !files.includes(id)),
    files.filter((id) => !attachments.some((each) => each.id === id)),
  );
}

/** By project */
const chosenFiles = new Map<string, Set<string>>();

/** The files that were chosen with "@" in this project: a text mentions only these. */
export function chosenFilesOf(directory: string): Set<string> {
  const files = chosenFiles.get(directory) ?? new Set();
  chosenFiles.set(directory, files);
  return files;
}

/** For a conversation that was deleted. */
export function forgetComposerDrafts(directory: string, sessionID: string): void {
  draftFiles.settle([], windowDrafts.forget(composerDraftKey(directory, sessionID)));
}

/** What was sent and came back is first; what was typed meanwhile follows. */
export function joinDrafts(sent: string, typed: string): string {
  if (typed === "" || typed === sent) return sent;
  return sent === "" ? typed : `${sent}\n\n${typed}`;
}

export function appendParagraph(text: string, added: string): string {
  return text.trim() === "" ? added : `${text}\n\n${added}`;
}

/** Appends a paragraph, unless the text ends with it already. */
export function appendParagraphOnce(text: string, added: string): string {
  const isThere = added === "" || text === added || text.endsWith(`\n\n${added}`);
  return isThere ? text : appendParagraph(text, added);
}

/** Puts a text in the place of `before`, which has grown into `now` meanwhile: what was added stays. */
export function carryOver(text: string, before: string, now: string): string {
  if (now === before) return text;
  // Something was added in front of the draft: only the draft itself, at the end, is replaced.
  return text.endsWith(before) ? text.slice(0, text.length - before.length) + now : joinDrafts(text, now);
}

/** In bytes of memory: texts count twice their length, a picture also what it takes when drawn or sent. */
function estimateAttachmentBytes(attachment: ComposerAttachment): number {
  const { id, name, mime, url, previewUrl = "", path = "", size = 0 } = attachment;
  const texts = [id, name, mime, url, previewUrl === url ? "" : previewUrl, path];
  const textBytes = texts.reduce((total, text) => total + 2 * text.length, 0);
  return Math.max(textBytes, path === "" ? (size * 8) / 3 : 0);
}

const attachmentDrafts = createLruCache<string, readonly ComposerAttachment[]>({
  entries: MAX_ATTACHMENT_DRAFTS,
  weight: MAX_ATTACHMENT_DRAFT_BYTES,
  weigh: (attachments) => attachments.reduce((total, each) => total + estimateAttachmentBytes(each), 0),
});

const NO_ATTACHMENTS: readonly ComposerAttachment[] = Object.freeze([]);

/** The stored files of drafts, for those that `attachmentDrafts` has dropped or that an earlier page has left. */
export const draftFiles = createDraftFiles(windowDrafts.isFileNamed);

/** Attachments of the draft that are in memory. */
export function getDraftAttachments(directory: string, sessionID: string): readonly ComposerAttachment[] {
  const key = composerDraftKey(directory, sessionID);
  const known = attachmentDrafts.get(key) ?? NO_ATTACHMENTS;
  // Another window may have changed the draft: files in memory count only if the stored draft still names them.
  const { files } = windowDrafts.read(key);
  return known.every(({ id }) => files.includes(id)) ? known : NO_ATTACHMENTS;
}

export function setDraftAttachments(
  directory: string,
  sessionID: string,
  attachments: readonly ComposerAttachment[],
): void {
  writeComposerDraft(directory, sessionID, readComposerDraft(directory, sessionID), attachments);
}

/** Attachments of the draft that are only stored. */
export async function readStoredAttachments(
  directory: string,
  sessionID: string,
): Promise<readonly ComposerAttachment[]> {
  const known = getDraftAttachments(directory, sessionID).map(({ id }) => id);
  const { files } = windowDrafts.read(composerDraftKey(directory, sessionID));
  const stored = await draftFiles.read(files.filter((id) => !known.includes(id)));
  return isAttachmentList(stored) ? stored : NO_ATTACHMENTS;
}

// Reaching a composer from outside

/** What a composer holds now. */
export interface ComposerSnapshot {
  readonly text: string;
  readonly attachments: readonly ComposerAttachment[];
  /** A file is being read or a prompt submitted. */
  readonly pending: boolean;
  /** Only of a composer on show; rises with each change of its text. */
  readonly revision?: number | undefined;
}

export interface ComposerSnapshotRequest {
  readonly directory: string;
  readonly sessionID: string;
  /** The composer writes its answer here. */
  snapshot?: ComposerSnapshot;
}

export function captureComposerSnapshot(directory: string, sessionID: string): ComposerSnapshot {
  const request: ComposerSnapshotRequest = { directory, sessionID };
  sendPageEvent("ostrel:composer-snapshot", request);
  return (
    request.snapshot ?? {
      text: readComposerDraft(directory, sessionID),
      attachments: getDraftAttachments(directory, sessionID),
      pending: false,
    }
  );
}

export interface ComposerFill {
  readonly sessionID: string;
  readonly text: string;
  readonly directory?: string | undefined;
  readonly attachments?: readonly ComposerAttachment[] | undefined;
}

function isAttachmentRecord(value: unknown): value is ComposerAttachment {
  return isPlainRecord(value) && ["id", "name", "mime", "url"].every((field) => typeof value[field] === "string");
}

export function isAttachmentList(value: unknown): value is readonly ComposerAttachment[] {
  return Array.isArray(value) && value.every(isAttachmentRecord);
}

function parseComposerFillDetail(detail: unknown): ComposerFill | undefined {
  if (!isPlainRecord(detail)) return undefined;
  const { sessionID, text, directory, attachments } = detail;
  if (typeof sessionID !== "string" || sessionID === "" || typeof text !== "string") return undefined;
  if (directory !== undefined && typeof directory !== "string") return undefined;
  if (attachments !== undefined && !isAttachmentList(attachments)) return undefined;
  return { sessionID, text, directory, attachments };
}

/** Replaces the draft, and what a composer on show holds. True when the draft reads back as it was given. */
export function fillComposerDraft(
  directory: string,
  sessionID: string,
  text: string,
  attachments: readonly ComposerAttachment[],
): boolean {
  writeComposerDraft(directory, sessionID, text, attachments);
  sendPageEvent("ostrel:composer-fill", { directory, sessionID, text, attachments });
  return (
    readComposerDraft(directory, sessionID) === text &&
    hasSameAttachments(getDraftAttachments(directory, sessionID), attachments)
  );
}

/** The same files in the same order, whatever their ids. */
function hasSameAttachments(a: readonly ComposerAttachment[], b: readonly ComposerAttachment[]): boolean {
  const isSame = (one: ComposerAttachment, other: ComposerAttachment | undefined) =>
    one.name === other?.name &&
    one.mime === other.mime &&
    one.url === other.url &&
    one.path === other.path &&
    one.kind === other.kind;
  return a.length === b.length && a.every((each, index) => isSame(each, b[index]));
}

export function areComposerSnapshotsEmpty(...snapshots: readonly ComposerSnapshot[]): boolean {
  return snapshots.every(({ text, attachments, pending }) => text === "" && attachments.length === 0 && !pending);
}

export function composerSnapshotMatches(
  snapshot: ComposerSnapshot,
  draft: Pick<ComposerSnapshot, "text" | "attachments">,
): boolean {
  return (
    !snapshot.pending && snapshot.text === draft.text && hasSameAttachments(snapshot.attachments, draft.attachments)
  );
}

export function onComposerFill(listener: (fill: ComposerFill) => void): () => void {
  return onPageEvent("ostrel:composer-fill", (detail) => {
    const fill = parseComposerFillDetail(detail);
    if (fill) listener(fill);
  });
}
