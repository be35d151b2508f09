import { plainMimeType } from "../../util/fileKinds";
import { fileExtension } from "../../util/paths";

/** What a preview must know of a file before it opens it. */
export type DocumentPreviewKind = "pdf" | "docx" | "xlsx" | "pptx" | "markdown" | "image" | "text";

const KIND_BY_EXTENSION: ReadonlyMap<string, DocumentPreviewKind> = new Map([
  ["pdf", "pdf"],
  ["docx", "docx"],
  ["doc", "docx"],
  ["xlsx", "xlsx"],
  ["xls", "xlsx"],
  ["pptx", "pptx"],
  ["ppt", "pptx"],
]);
const OFFICE_XML = "application/vnd.openxmlformats-officedocument";
const KIND_BY_MIME: ReadonlyMap<string, DocumentPreviewKind> = new Map([
  ["application/pdf", "pdf"],
  [`${OFFICE_XML}.wordprocessingml.document`, "docx"],
  ["application/msword", "docx"],
  [`${OFFICE_XML}.spreadsheetml.sheet`, "xlsx"],
  ["application/vnd.ms-excel", "xlsx"],
  [`${OFFICE_XML}.presentationml.presentation`, "pptx"],
  ["application/vnd.ms-powerpoint", "pptx"],
]);
const MARKDOWN_EXTENSIONS: ReadonlySet<string> = new Set(["md", "markdown", "mdown", "mdx", "mkd"]);

export function documentPreviewKind(path: string, mime = ""): DocumentPreviewKind {
  const extension = fileExtension(path);
  const type = plainMimeType(mime);
  const known = KIND_BY_EXTENSION.get(extension) ?? KIND_BY_MIME.get(type);
  if (known) return known;
  if (MARKDOWN_EXTENSIONS.has(extension)) return "markdown";
  return type.startsWith("image/") ? "image" : "text";
}

export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  // By index: `Uint8Array.from` first makes a list of all characters, which takes seconds for a large document.
  for (let index = 0; index < binary.length; index += 1) bytes[index] = binary.charCodeAt(index);
  return bytes;
}

// Is it safe to unpack?

export type ZipInspection =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: "invalid" | "too-many-entries" | "too-large" | "compression-ratio" };

const END_SIGNATURE = 0x06054b50;
const END_BYTES = 22;
const MAX_COMMENT_BYTES = 65_535;
const ENTRY_SIGNATURE = 0x02014b50;
const ENTRY_BYTES = 46;
/** Stands where an archive of the 64-bit form keeps its numbers elsewhere. */
const ELSEWHERE_16 = 0xffff;
const ELSEWHERE_32 = 0xffffffff;

const MiB = 1024 * 1024;
const MAX_ENTRIES = 2048;
const MAX_ENTRY_SIZE = 32 * MiB;
const MAX_TOTAL_SIZE = 128 * MiB;
const MAX_RATIO = 200;

function refuse(reason: Exclude<ZipInspection, { ok: true }>["reason"]): ZipInspection {
  return { ok: false, reason };
}

/** Reads only the list of the archive's files: a bomb that a renderer unpacks would use up the page's memory. */
export function inspectZipArchive(bytes: Uint8Array): ZipInspection {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const end = findEndRecord(view);
  if (end === undefined) return refuse("invalid");
  const count = view.getUint16(end + 10, true);
  const size = view.getUint32(end + 12, true);
  const start = view.getUint32(end + 16, true);
  if (count === ELSEWHERE_16 || size === ELSEWHERE_32 || start === ELSEWHERE_32) return refuse("invalid");
  if (count > MAX_ENTRIES) return refuse("too-many-entries");
  if (start + size > view.byteLength) return refuse("invalid");
  let at = start;
  let total = 0;
  for (let index = 0; index < count; index += 1) {
    if (at + ENTRY_BYTES > view.byteLength || view.getUint32(at, true) !== ENTRY_SIGNATURE) return refuse("invalid");
    const packed = view.getUint32(at + 20, true);
    const unpacked = view.getUint32(at + 24, true);
    if (packed === ELSEWHERE_32 || unpacked === ELSEWHERE_32) return refuse("invalid");
    total += unpacked;
    if (unpacked > MAX_ENTRY_SIZE || total > MAX_TOTAL_SIZE) return refuse("too-large");
    if (unpacked > MiB && unpacked / Math.max(1, packed) > MAX_RATIO) return refuse("compression-ratio");
    const [name, extra, comment] = [28, 30, 32].map((offset) => view.getUint16(at + offset, true));
    at += ENTRY_BYTES + (name ?? 0) + (extra ?? 0) + (comment ?? 0);
    if (at > start + size) return refuse("invalid");
  }
  return { ok: true };
}

/** From the end of the file, behind a comment of any length. */
function findEndRecord(view: DataView): number | undefined {
  const last = view.byteLength - END_BYTES;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT_BYTES); at -= 1) {
    if (view.getUint32(at, true) === END_SIGNATURE) return at;
  }
  return undefined;
}
