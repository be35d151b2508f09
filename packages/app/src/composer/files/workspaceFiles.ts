import { isPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import {
  type ComposerAttachment,
  MAX_COMPOSER_ATTACHMENTS,
  mergeLocalAttachments,
} from "../../thread/models/attachments";
import { filePathToFileUrl, isAbsoluteLocalPath } from "../../util/fileLinks";
import { sendPageEvent } from "../../util/pageEvents";

/** How files and notes of other views get into the composer. */

export interface WorkspaceFileDragRecord {
  /** Absolute. */
  readonly path: string;
  readonly name: string;
  readonly mime: string;
}

const DRAG_TYPE = "application/x-orvane-workspace-file";
const MAX_NAME_CHARS = 1_024;
const MAX_MIME_CHARS = 256;

/** Trimmed, and free of NUL. */
function cleanText(value: unknown, maxChars: number): string | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  return text !== "" && text.length <= maxChars && !text.includes("\0") ? text : undefined;
}

function validateWorkspaceFileDragRecord(value: unknown): WorkspaceFileDragRecord | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { path } = value;
  const name = cleanText(value["name"], MAX_NAME_CHARS);
  const mime = cleanText(value["mime"], MAX_MIME_CHARS);
  // Blanks at the end belong to the path: without them it may name another file.
  return typeof path === "string" && isAbsoluteLocalPath(path) && name && mime ? { path, name, mime } : undefined;
}

export function buildWorkspaceFileDragRecord(
  path: string,
  name: string,
  mime = "application/octet-stream",
): WorkspaceFileDragRecord | undefined {
  const lastSegment = name.replaceAll("\\", "/").split("/").filter(Boolean).at(-1);
  return validateWorkspaceFileDragRecord({ path, name: lastSegment ?? name, mime });
}

export function writeWorkspaceFileDragData(data: DataTransfer, record: WorkspaceFileDragRecord): void {
  try {
    data.setData(DRAG_TYPE, JSON.stringify(record));
  } catch {
    // The path still goes along as text.
  }
  data.setData("text/plain", record.path);
  data.effectAllowed = "copy";
}

/** Works while dragging, when the data itself can't be read yet. */
export function hasWorkspaceFileDrag(data: DataTransfer): boolean {
  return data.types.includes(DRAG_TYPE);
}

export function readWorkspaceFileDragData(data: DataTransfer): WorkspaceFileDragRecord | undefined {
  try {
    return validateWorkspaceFileDragRecord(JSON.parse(data.getData(DRAG_TYPE)));
  } catch {
    return undefined;
  }
}

/** The detail of the event by which the file tree adds a file. */
export interface ComposerFileAttachmentRequest {
  readonly directory: string;
  readonly sessionID: string;
  readonly file: WorkspaceFileDragRecord;
  /** Written by the composer that takes it. */
  result?: "added" | "limit";
}

export function readComposerFileAttachmentRequest(detail: unknown): ComposerFileAttachmentRequest | undefined {
  return isFileAttachmentRequest(detail) ? detail : undefined;
}

function isFileAttachmentRequest(detail: unknown): detail is ComposerFileAttachmentRequest {
  if (!isPlainRecord(detail) || !isPlainRecord(detail["file"])) return false;
  const { directory, sessionID, file } = detail;
  const { path, name, mime } = file;
  return (
    typeof directory === "string" &&
    directory !== "" &&
    typeof sessionID === "string" &&
    typeof path === "string" &&
    typeof name === "string" &&
    typeof mime === "string" &&
    buildWorkspaceFileDragRecord(path, name, mime) !== undefined
  );
}

/** The longer list; the same one when the file is there already, nothing when there is no room. */
export function addWorkspaceFileAttachment(
  attachments: readonly ComposerAttachment[],
  { path, name, mime }: WorkspaceFileDragRecord,
  id: string,
): readonly ComposerAttachment[] | undefined {
  const added: ComposerAttachment = { id, name, mime, kind: "file", url: filePathToFileUrl(path), path, size: 0 };
  const merged = mergeLocalAttachments(attachments, [added]);
  if (merged.length === attachments.length) return attachments;
  return merged.length > MAX_COMPOSER_ATTACHMENTS ? undefined : merged;
}

// An element that the user marked on a web page

export interface BrowserAnnotation {
  readonly url: string;
  readonly title: string;
  readonly selector: string;
  readonly label?: string | undefined;
  readonly text?: string | undefined;
  readonly tag: string;
  /** As fractions of the viewport's width and height. */
  readonly rect: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  readonly viewport: { readonly width: number; readonly height: number };
  readonly screenshot?: { readonly dataURL: string; readonly bytes: number } | undefined;
}

interface BrowserAnnotationDraft {
  readonly text: string;
  readonly attachment?: ComposerAttachment;
}

function buildBrowserAnnotationDraft(annotation: BrowserAnnotation, note: string): BrowserAnnotationDraft {
  const { url, title, selector, rect, viewport, screenshot } = annotation;
  const { width, height } = viewport;
  const position = [rect.x * width, rect.y * height, rect.width * width, rect.height * height].map(Math.round);
  const text = translate("wb.browser.annotation.prompt", {
    note: note.trim(),
    url,
    title,
    selector,
    element: annotation.label || annotation.text || annotation.tag,
    position: position.join(", "),
    viewport: `${width} × ${height}`,
  });
  if (!screenshot) return { text };
  const attachment: ComposerAttachment = {
    id: `browser-annotation-${crypto.randomUUID()}`,
    name: "browser-annotation.jpg",
    mime: "image/jpeg",
    url: screenshot.dataURL,
    previewUrl: screenshot.dataURL,
    size: screenshot.bytes,
  };
  return { text, attachment };
}

/** False when no composer could take it. */
export function draftBrowserAnnotation(
  directory: string,
  sessionID: string,
  annotation: BrowserAnnotation,
  note: string,
): boolean {
  const detail: BrowserAnnotationDraft & { directory: string; sessionID: string; accepted?: boolean } = {
    directory,
    sessionID,
    ...buildBrowserAnnotationDraft(annotation, note),
  };
  sendPageEvent("ostrel:browser-annotation-draft", detail);
  return detail.accepted === true;
}
