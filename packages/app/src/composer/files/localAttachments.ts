import type {
  AttachmentInspection,
  AttachmentStatus,
  FileContextMenuInput,
  FileMenuResult,
  LocalPathInput,
} from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { getDesktopBridge } from "../../util/bridge";
import { sendPageEvent } from "../../util/pageEvents";

/** Opening attached files through the host. Every failure ends in one notice of the shell; nothing throws. */

const MESSAGE_KEYS: ReadonlyMap<string, MessageKey> = new Map([
  ["missing", "wb.attachment.missing"],
  ["missing-file", "wb.attachment.missing"],
  ["permission-denied", "wb.attachment.permission"],
  ["not-granted", "wb.attachment.expired"],
  ["unavailable", "wb.attachment.unavailable"],
  ["unsupported-type", "wb.attachment.unsupported"],
  ["open-failed", "wb.attachment.openFailed"],
]);

function attachmentOpenMessage(code: string): string {
  return translate(MESSAGE_KEYS.get(code) ?? "wb.attachment.failed");
}

function reportAttachmentOpenError(code: string): void {
  sendPageEvent("ostrel:local-attachment-open-error", { message: attachmentOpenMessage(code) });
}

const STATUSES: readonly AttachmentStatus[] = [
  "ready",
  "missing",
  "permission-denied",
  "not-granted",
  "too-large",
  "unsupported",
  "unavailable",
];

/** A file that the host says nothing about counts as unavailable. */
export function inspectionStatusByPath(
  paths: readonly string[],
  inspections: readonly Partial<AttachmentInspection>[],
): Map<string, AttachmentStatus> {
  const statuses = new Map<string, AttachmentStatus>(paths.map((path) => [path, "unavailable"]));
  for (const { path, status } of inspections) {
    const known = STATUSES.find((each) => each === status);
    if (path !== undefined && known && statuses.has(path)) statuses.set(path, known);
  }
  return statuses;
}

type IsCurrent = () => boolean;
const always: IsCurrent = () => true;

export interface SentAttachment {
  readonly path: string;
  readonly sessionID: string;
  readonly messageID: string;
  readonly partID: string;
}

/** Whether the file of a message is still there and may be handed to the host. */
export async function inspectAttachmentBeforeOpen(
  { path, sessionID, messageID, partID }: SentAttachment,
  isCurrent: IsCurrent,
): Promise<boolean> {
  if (!isCurrent()) return false;
  const inspect = getDesktopBridge()?.inspectLocalAttachments;
  const fail = (code: string) => {
    if (isCurrent()) reportAttachmentOpenError(code);
    return false;
  };
  if (!inspect || !sessionID || !messageID || !partID) return fail("unavailable");
  try {
    const inspections = await inspect({ paths: [path], sessionID, sources: [{ path, messageID, partID }] });
    if (!isCurrent()) return false;
    const status = inspectionStatusByPath([path], inspections).get(path) ?? "unavailable";
    return ["ready", "too-large", "unsupported"].includes(status) || fail(status);
  } catch {
    return fail("unavailable");
  }
}

function errorCodeOf(reply: unknown): string | undefined {
  const code = isPlainRecord(reply) ? reply["error"] : undefined;
  return typeof code === "string" ? code : undefined;
}

/** True when the system has opened it. */
export async function openLocalAttachmentFile(request: LocalPathInput, isCurrent = always): Promise<boolean> {
  if (!isCurrent()) return false;
  const open = getDesktopBridge()?.openLocalAttachment;
  if (!open) {
    reportAttachmentOpenError("unsupported-type");
    return false;
  }
  try {
    const reply = await open(request);
    if (!isCurrent()) return false;
    const code = errorCodeOf(reply);
    if (code !== undefined) reportAttachmentOpenError(code);
    return "opened" in reply && reply.opened === true;
  } catch {
    if (isCurrent()) reportAttachmentOpenError("open-failed");
    return false;
  }
}

/** The caller carries out the answer's `action`. */
export async function showLocalFileContextMenu(
  request: FileContextMenuInput,
  isCurrent = always,
): Promise<FileMenuResult | undefined> {
  if (!isCurrent()) return undefined;
  const show = getDesktopBridge()?.showFileContextMenu;
  if (!show) {
    reportAttachmentOpenError("unsupported-type");
    return undefined;
  }
  try {
    const reply = await show(request);
    if (!isCurrent()) return undefined;
    const code = errorCodeOf(reply);
    if (code !== undefined) reportAttachmentOpenError(code);
    return reply;
  } catch {
    if (isCurrent()) reportAttachmentOpenError("open-failed");
    return undefined;
  }
}

/** The user wants the file opened inside the application. */
export function isFileMenuOpenAction(reply: FileMenuResult | undefined): boolean {
  return reply !== undefined && "action" in reply && reply.action === "open";
}
