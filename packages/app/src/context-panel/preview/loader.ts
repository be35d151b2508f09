import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { createLruCache } from "@ostrel/protocol/collections";
import type { FileContent } from "@ostrel/protocol/engine";
import { classifyPreviewEmptiness } from "../../composer/files/previews";
import {
  isInlineImageMime,
  isPdfMime,
  MAX_IMAGE_PREVIEW_BASE64_CHARS,
  MAX_OFFICE_PREVIEW_BASE64_CHARS,
  MAX_PDF_PREVIEW_BASE64_CHARS,
  MAX_TEXT_PREVIEW_CHARS,
  plainMimeType,
} from "../../util/fileKinds";
import { workspaceRelativePath } from "../../util/paths";
import { base64ToBytes, documentPreviewKind } from "./documents";
import type { EngineFiles } from "./engineFiles";
import { hostReadError, PreviewLoadError } from "./loadError";
import type { PreviewEntry, PreviewSelection } from "./records";

/** A file as it was read: text, or bytes in base64. */
export interface LoadedFile extends FileContent {
  readonly name?: string;
}

/** What an answer holds besides the file. */
const ANSWER_FRAME_BYTES = 1024;
const CACHE_ENTRIES = 24;
const CACHE_MAX_AGE_MS = 10_000;
const CACHE_MAX_CHARS = 64 * 1024 * 1024;

/** What was on show a moment ago comes back at once, while it is read again. */
export const PREVIEW_CONTENT_CACHE = createLruCache<string, LoadedFile>({
  entries: CACHE_ENTRIES,
  weight: CACHE_MAX_CHARS,
  weigh: ({ content }) => content.length,
  maxAge: CACHE_MAX_AGE_MS,
});

export function previewContentCacheKey(selection: PreviewSelection, entry: PreviewEntry): string {
  const { scope = "workspace", directory, workspaceGeneration, sessionID = "", attachmentSource } = selection;
  const { messageID = "", partID = "" } = attachmentSource ?? {};
  return [scope, directory, workspaceGeneration, entry.absolutePath, sessionID, messageID, partID].join("\0");
}

const RICH_KINDS: ReadonlySet<string> = new Set(["pdf", "docx", "xlsx", "pptx"]);

/** A document with a view of its own. */
export function isRichPreviewFile(path: string, mime?: string): boolean {
  return RICH_KINDS.has(documentPreviewKind(path, mime));
}

export function isMarkdownPath(path: string): boolean {
  return /\.(?:md|markdown|mdown|mdx|mkd)$/i.test(path);
}

const TEXT_TYPES: ReadonlySet<string> = new Set(
  ["json", "xml", "javascript", "x-javascript", "yaml", "x-yaml", "toml"].map((type) => `application/${type}`),
);

/** Without a type a file counts as text. */
function isTextualMime(mime: string): boolean {
  const type = plainMimeType(mime);
  return type === "" || /^text\/|\+(?:json|xml)$/.test(type) || TEXT_TYPES.has(type);
}

/** The host reads for this window only what belongs to its workspace or was granted to it. */
export function canUseLocalFileAccess(selection: PreviewSelection, currentDirectory: string): boolean {
  return selection.scope === "external" || selection.directory === currentDirectory;
}

export interface PreviewReaders {
  readonly engine: EngineFiles;
  readonly bridge: Pick<OstrelBridge, "readDocFile"> | undefined;
  readonly currentDirectory: string;
}

/** What the host needs to know to read or open the file. */
export function localFileInput({ sessionID, attachmentSource }: PreviewSelection, path: string) {
  return { path, ...(sessionID && { sessionID }), ...(attachmentSource && { attachmentSource }) };
}

/** Reads the selected file from where it may be read. Rejects with what the user should learn. */
export async function loadPreviewFile(
  selection: PreviewSelection,
  entry: PreviewEntry,
  readers: PreviewReaders,
): Promise<LoadedFile> {
  const { relativePath, absolutePath } = entry;
  const isExternal = selection.scope === "external";
  const declared = plainMimeType(selection.mime ?? "");
  const isShowable =
    isRichPreviewFile(relativePath, declared) || isTextualMime(declared) || isInlineImageMime(declared);
  if (isExternal && !isShowable) throw new PreviewLoadError("preview.unsupportedBinary");

  const readDocFile = readers.bridge?.readDocFile;
  const isLocalDocument = isRichPreviewFile(relativePath) && canUseLocalFileAccess(selection, readers.currentDirectory);
  if (readDocFile && (isExternal || isLocalDocument)) {
    return readThroughHost(() => readDocFile(localFileInput(selection, absolutePath)), relativePath);
  }
  if (isExternal) throw new PreviewLoadError("preview.loadFailed");
  return readThroughEngine(selection.directory, entry, readers.engine);
}

async function readThroughHost(
  read: () => ReturnType<OstrelBridge["readDocFile"] & {}>,
  relativePath: string,
): Promise<LoadedFile> {
  try {
    const { name, mime, base64 } = await read();
    if (typeof base64 !== "string") throw new PreviewLoadError("preview.loadFailed");
    const staysBinary = isRichPreviewFile(relativePath) || isRichPreviewFile(name, mime) || isInlineImageMime(mime);
    if (staysBinary) return { name, content: base64, encoding: "base64", mimeType: mime };
    return { name, content: new TextDecoder().decode(base64ToBytes(base64)), mimeType: mime };
  } catch (error) {
    throw error instanceof PreviewLoadError ? error : hostReadError(error);
  }
}

async function readThroughEngine(
  directory: string,
  { relativePath, absolutePath }: PreviewEntry,
  engine: EngineFiles,
): Promise<LoadedFile> {
  // Another spelling of a path could lead out of the workspace.
  if (workspaceRelativePath(directory, relativePath) !== relativePath) {
    throw new UnsafePreviewPathError("preview.loadFailed");
  }
  const maxChars = isRichPreviewFile(relativePath) ? MAX_OFFICE_PREVIEW_BASE64_CHARS : MAX_IMAGE_PREVIEW_BASE64_CHARS;
  const file = await engine.fileContent(directory, relativePath, maxChars + ANSWER_FRAME_BYTES);
  const emptiness = await classifyPreviewEmptiness({
    content: file.content,
    relativePath,
    absolutePath,
    directory,
    listFiles: (path) => engine.listFiles(directory, path),
  });
  if (emptiness === "missing") throw new PreviewLoadError("preview.fileMissing");
  return file;
}

/** The path isn't one of the workspace. */
export class UnsafePreviewPathError extends PreviewLoadError {}

/** Which view shows a file that was read. */
export type PreviewView =
  | { readonly kind: "notice"; readonly key: "preview.tooLarge" | "preview.unsupportedBinary" | "preview.emptyFile" }
  | { readonly kind: "pdf" | "office" | "image" | "html" | "markdown" | "code" };

const TOO_LARGE: PreviewView = { kind: "notice", key: "preview.tooLarge" };
const UNSUPPORTED: PreviewView = { kind: "notice", key: "preview.unsupportedBinary" };

export function choosePreviewView(file: LoadedFile, relativePath: string, showsMarkdown: boolean): PreviewView {
  const name = file.name?.trim() || relativePath;
  const mime = file.mimeType ?? "";
  const { length } = file.content;
  const isBase64 = file.encoding === "base64";
  if (isPdfMime(mime)) {
    if (!isBase64) return UNSUPPORTED;
    return length > MAX_PDF_PREVIEW_BASE64_CHARS ? TOO_LARGE : { kind: "pdf" };
  }
  if (isBase64 && isRichPreviewFile(name, mime)) return { kind: "office" };
  if (isBase64 || plainMimeType(mime).startsWith("image/")) {
    if (!isBase64 || !isInlineImageMime(mime)) return UNSUPPORTED;
    return length > MAX_IMAGE_PREVIEW_BASE64_CHARS ? TOO_LARGE : { kind: "image" };
  }
  if (!isTextualMime(mime)) return UNSUPPORTED;
  if (length > MAX_TEXT_PREVIEW_CHARS) return TOO_LARGE;
  if (length === 0) return { kind: "notice", key: "preview.emptyFile" };
  if (/\.(?:x?html|htm)$/i.test(relativePath)) return { kind: "html" };
  return { kind: isMarkdownPath(relativePath) && showsMarkdown ? "markdown" : "code" };
}

/** Pictures that a Markdown file shows; only those of its workspace. */
export async function loadMarkdownImage(
  engine: Pick<EngineFiles, "fileContent">,
  directory: string,
  path: string,
): Promise<{ readonly mime: string; readonly base64: string }> {
  const relativePath = workspaceRelativePath(directory, path);
  if (relativePath === undefined) throw new Error("markdown image is outside the workspace");
  const {
    content,
    encoding,
    mimeType = "",
  } = await engine.fileContent(directory, relativePath, MAX_IMAGE_PREVIEW_BASE64_CHARS + ANSWER_FRAME_BYTES);
  const mime = plainMimeType(mimeType);
  const isUsable =
    encoding === "base64" &&
    content !== "" &&
    content.length <= MAX_IMAGE_PREVIEW_BASE64_CHARS &&
    isInlineImageMime(mime);
  if (!isUsable) throw new Error("markdown image payload is unavailable");
  return { mime, base64: content };
}
