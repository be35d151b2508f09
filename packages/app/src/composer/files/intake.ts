import { makeMessageDescriptor } from "../../i18n/translate";
import {
  type ComposerAttachment,
  MAX_COMPOSER_ATTACHMENTS,
  MAX_INLINE_ATTACHMENT_BYTES,
  MAX_INLINE_IMAGE_BYTES,
} from "../../thread/models/attachments";
import { pastedImageFileName } from "../../thread/models/outputs/sourceFiles";
import { getDesktopBridge } from "../../util/bridge";
import { filePathToFileUrl } from "../../util/fileLinks";
import { readPicture } from "../../util/pictures";
import type { ComposerCore, FileIntake } from "../composerCore";
import type { ComposerNotice } from "../composerModel";
import { addWorkspaceFileAttachment, type WorkspaceFileDragRecord } from "./workspaceFiles";

/** Pictures are read into the page; other files and folders stay where they are, and the host grants them by path. */

const DIRECTORY_MIME = "application/x-directory";
const COUNT_LIMIT = makeMessageDescriptor("composer.attachmentCountLimit", { n: MAX_COMPOSER_ATTACHMENTS });
const TOTAL_LIMIT = makeMessageDescriptor("composer.attachmentTotalLimit");
const PICK_FAILED = makeMessageDescriptor("composer.attachmentPickFailed");
const PICTURE_NAME = /^[^\t]+\.(?:png|jpe?g|gif|webp|avif|bmp|svg|tiff?|heic)$/i;
const DESKTOP_ONLY = makeMessageDescriptor("composer.attachmentDesktopOnly");

function createAttachmentID(now: number): string {
  return `${now}-${Math.random().toString(36).slice(2, 8)}`;
}

function isImage({ type }: File): boolean {
  return type.startsWith("image/");
}

/** The clipboard gives pictures a name that says nothing. */
export function isGenericImageName(name: string): boolean {
  return name === "" || /^(?:clipboard|image|图片|截图)(?:\.(?:png|jpe?g|gif|webp|avif|bmp|svg))?$/i.test(name);
}

/** Whether a line that was copied along with a picture is its address, path, name or description. */
function isAboutPicture(line: string, html: string): boolean {
  const pictures = html === "" ? undefined : [...new DOMParser().parseFromString(html, "text/html").images];
  // Without a picture in the HTML the line is copied text: table cells may hold addresses and names, too.
  if (pictures?.length === 0) return false;
  const isDescription = pictures?.length === 1 && pictures[0]?.alt.trim() === line;
  return isDescription || /^(?:https?|file|data|blob):\S+$/i.test(line) || PICTURE_NAME.test(line);
}

/** Programs add a picture of copied cells or paragraphs to their words: then the words are meant. */
export function readPastedFiles(data: DataTransfer): readonly File[] {
  const files = [...data.files];
  const [file, ...others] = files;
  const text = data.getData("text/plain").trim();
  const isPicture = file !== undefined && others.length === 0 && isImage(file) && isGenericImageName(file.name);
  const isPictureOfText =
    isPicture && text !== "" && (/[\r\n]/.test(text) || !isAboutPicture(text, data.getData("text/html")));
  return isPictureOfText ? [] : files;
}

function resolveOnHost(file: File) {
  const { resolveLocalAttachment, resolveLocalDocFile } = getDesktopBridge() ?? {};
  return (resolveLocalAttachment ?? resolveLocalDocFile)?.(file);
}

async function readImage(file: File, now: number, pastePosition: number | undefined): Promise<ComposerAttachment> {
  const url = await readPicture(file);
  const mime = url.slice("data:".length, url.indexOf(";"));
  let name = file.name || "image.png";
  if (pastePosition !== undefined && isGenericImageName(file.name)) {
    // The host knows the name of a picture file that was copied in the file manager.
    const granted = await getDesktopBridge()
      ?.resolveLocalAttachment?.(file)
      .catch(() => null);
    name = granted?.name ?? pastedImageFileName({ name: undefined, mime, createdAt: now, ordinal: pastePosition });
  }
  return { id: createAttachmentID(now), name, mime, url, previewUrl: url, size: file.size };
}

async function readDocument(file: File, now: number): Promise<ComposerAttachment> {
  const granted = await resolveOnHost(file);
  if (!granted) throw new Error("The host refused the file");
  // A pasted folder comes as a file, too.
  const { name, mime, path, size, kind } = granted;
  return { id: createAttachmentID(now), name, mime, url: filePathToFileUrl(path), path, size, ...(kind && { kind }) };
}

export interface IntakePlan {
  readonly accepted: readonly File[];
  /** Why the first refused file was refused. */
  readonly refusal: ComposerNotice | undefined;
}

/** Which files still have room beside what is attached already. */
export function planIntake(attachments: readonly ComposerAttachment[], files: readonly File[]): IntakePlan {
  const accepted: File[] = [];
  let refusal: ComposerNotice | undefined;
  let inlineBytes = attachments.reduce((total, { path, size = 0 }) => total + (path ? 0 : size), 0);
  for (const file of files) {
    const bytes = isImage(file) ? file.size : 0;
    const problem =
      bytes > MAX_INLINE_IMAGE_BYTES
        ? makeMessageDescriptor("composer.attachmentTooLarge", { name: file.name })
        : attachments.length + accepted.length >= MAX_COMPOSER_ATTACHMENTS
          ? COUNT_LIMIT
          : inlineBytes + bytes > MAX_INLINE_ATTACHMENT_BYTES
            ? TOTAL_LIMIT
            : undefined;
    refusal ??= problem;
    if (problem) continue;
    inlineBytes += bytes;
    accepted.push(file);
  }
  return { accepted, refusal };
}

/** From the file chooser, a paste or a drop. One refused file doesn't keep the others out. */
export function addFiles(core: ComposerCore, files: readonly File[], isPaste = false): void {
  const now = core.timers.now();
  const { accepted, refusal } = planIntake(core.getSnapshot().attachments, files);
  const reads = accepted.map((file, index) =>
    isImage(file) ? readImage(file, now, isPaste ? index + 1 : undefined) : readDocument(file, now),
  );
  const read = async (): Promise<FileIntake> => {
    const results = await Promise.allSettled(reads);
    const hasFailed = results.some(({ status }) => status === "rejected");
    return {
      added: results.flatMap((result) => (result.status === "fulfilled" ? [result.value] : [])),
      problem: refusal ?? (hasFailed ? PICK_FAILED : undefined),
    };
  };
  core.addIntake(read());
}

async function readFolder(now: number, dropped?: File): Promise<FileIntake> {
  const { pickAttachmentDirectory, resolveLocalAttachment } = getDesktopBridge() ?? {};
  const ask = dropped ? resolveLocalAttachment && (() => resolveLocalAttachment(dropped)) : pickAttachmentDirectory;
  if (!ask) return { added: [], problem: DESKTOP_ONLY };
  const folder = await ask().catch(() => undefined);
  // No answer means that the user has closed the dialog, or that a dropped folder was refused.
  if (folder === null && !dropped) return { added: [] };
  if (folder?.kind !== "directory" || folder.mime !== DIRECTORY_MIME) return { added: [], problem: PICK_FAILED };
  const { name, mime, path, kind } = folder;
  return { added: [{ id: createAttachmentID(now), name, mime, kind, url: filePathToFileUrl(path), path, size: 0 }] };
}

/** A folder that was dropped, or one that the user picks now. */
export function addFolder(core: ComposerCore, dropped?: File): void {
  if (core.getSnapshot().attachments.length >= MAX_COMPOSER_ATTACHMENTS) {
    core.showError(COUNT_LIMIT, { briefly: true });
  } else {
    core.addIntake(readFolder(core.timers.now(), dropped));
  }
}

export function addWorkspaceFile(core: ComposerCore, file: WorkspaceFileDragRecord): "added" | "limit" {
  const id = createAttachmentID(core.timers.now());
  const attachments = addWorkspaceFileAttachment(core.getSnapshot().attachments, file, id);
  if (!attachments) {
    core.showError(COUNT_LIMIT, { briefly: true });
    return "limit";
  }
  core.setAttachments(attachments);
  core.focusField();
  return "added";
}

export interface DroppedItems {
  readonly folders: readonly File[];
  readonly files: readonly File[];
  /** A folder was dropped, but the browser gives no `File` by which the host could find it. */
  readonly hasUnreadable: boolean;
}

/** Must be called while the drop event is handled: afterwards its data is gone. */
export function readDroppedItems(data: DataTransfer): DroppedItems {
  const folders: File[] = [];
  const files: File[] = [];
  let hasUnreadable = false;
  for (const item of data.items) {
    if (item.kind !== "file") continue;
    const isFolder = item.webkitGetAsEntry?.()?.isDirectory === true;
    const file = item.getAsFile();
    if (file) (isFolder ? folders : files).push(file);
    else if (isFolder) hasUnreadable = true;
  }
  return { folders, files, hasUnreadable: hasUnreadable && folders.length === 0 };
}

export function addDroppedItems(core: ComposerCore, { folders, files, hasUnreadable }: DroppedItems): void {
  if (hasUnreadable || folders.length + files.length === 0) core.showError(PICK_FAILED, { briefly: true });
  for (const folder of folders) addFolder(core, folder);
  if (files.length > 0) addFiles(core, files);
  core.focusField();
}
