import path from "node:path";

/** Closed lists: what isn't in them is never previewed. Keys are lower-case extensions with their dot. */
type MimeTable = ReadonlyMap<string, string>;

export const DIRECTORY_ATTACHMENT_MIME = "application/x-directory";
export const UNKNOWN_MIME = "application/octet-stream";
const OFFICE = "application/vnd.openxmlformats-officedocument";

function table(types: Readonly<Record<string, string>>): MimeTable {
  return new Map(
    Object.entries(types).flatMap(([mime, extensions]) =>
      extensions.split(" ").map((extension): [string, string] => [`.${extension}`, mime]),
    ),
  );
}

/** Documents that may be picked or dropped. */
export const DOC_PREVIEW_MIMES = table({
  "text/html": "html htm",
  "application/xhtml+xml": "xhtml",
  "application/pdf": "pdf",
  "application/msword": "doc",
  [`${OFFICE}.wordprocessingml.document`]: "docx",
  "application/vnd.ms-excel": "xls",
  [`${OFFICE}.spreadsheetml.sheet`]: "xlsx",
  "application/vnd.ms-powerpoint": "ppt",
  [`${OFFICE}.presentationml.presentation`]: "pptx",
  "text/markdown": "md markdown mdown mdx mkd",
  "text/plain": "txt",
  "text/csv": "csv",
  "text/tab-separated-values": "tsv",
});

const EXTERNAL_IMAGE_MIMES = table({
  "image/png": "png",
  "image/jpeg": "jpg jpeg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/bmp": "bmp",
  "image/x-icon": "ico",
});

const DATA_TEXT_MIMES = table({
  "text/plain": "log yaml yml toml ini",
  "application/json": "json",
  "application/xml": "xml",
});

const SOURCE_TEXT_MIMES = table({
  "text/plain":
    "c h cc cpp cxx hpp m mm cs java kt kts scala groovy go rs swift dart py pyi rb php pl lua r jl ex exs erl hs ml " +
    "clj cljs elm zig nim sol vue svelte astro js jsx mjs cjs ts tsx mts cts sh bash zsh fish ps1 bat cmd sql graphql " +
    "gql proto tf hcl cmake gradle properties conf cfg env lock diff patch rst adoc tex bib srt vtt jsonl ndjson json5 jsonc " +
    "po pot arb ftl strings",
  "text/css": "css scss sass less",
  "application/xml": "xsd xsl xslt plist svg xliff xlf tmx resx",
});

/** What may be previewed once the agent has read it: texts of all kinds, documents, pictures. */
const READ_PREVIEW_MIMES: MimeTable = new Map([
  ...SOURCE_TEXT_MIMES,
  ...DATA_TEXT_MIMES,
  ...DOC_PREVIEW_MIMES,
  ...EXTERNAL_IMAGE_MIMES,
]);

/** What a link may lead to. The agent writes them, so no programs and no scripts. */
const LINKED_FILE_MIMES: MimeTable = new Map([...DOC_PREVIEW_MIMES, ...DATA_TEXT_MIMES, ...EXTERNAL_IMAGE_MIMES]);

const OTHER_MIMES = table({
  "image/svg+xml": "svg",
  "image/avif": "avif",
  "image/heic": "heic",
  "image/tiff": "tif tiff",
  "application/zip": "zip",
  "application/x-tar": "tar",
  "application/gzip": "gz tgz",
  "application/x-7z-compressed": "7z",
  "application/vnd.rar": "rar",
  "application/rtf": "rtf",
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
  "video/mp4": "mp4",
  "video/quicktime": "mov",
});

const ARCHIVE_EXTENSIONS = new Set([".zip", ".tar", ".tgz", ".gz", ".7z", ".rar"]);

/** What a system starts as a program when it is opened. On a Mac some of these are folders. */
const PROGRAM_EXTENSIONS: Readonly<Record<string, string>> = {
  win32:
    "exe com scr pif msi msp msix appx bat cmd ps1 psm1 vbs vbe js jse wsf wsh hta cpl lnk url reg jar scf msc inf " +
    "gadget chm application appref-ms py pyw pyz",
  darwin: "app command tool terminal workflow action pkg mpkg scpt jar fileloc inetloc prefpane saver",
  linux: "desktop appimage run jar",
};

export function extensionOf(file: string): string {
  return path.extname(file).toLowerCase();
}

/** The type under which a file can be previewed, or nothing. */
export function externalPreviewMime(file: string): string | undefined {
  return READ_PREVIEW_MIMES.get(extensionOf(file));
}

/** The same for what a link leads to. */
export function linkedFileMime(file: string): string | undefined {
  return LINKED_FILE_MIMES.get(extensionOf(file));
}

/** A type for any file that a user attaches. */
export function localAttachmentMime(file: string): string {
  return OTHER_MIMES.get(extensionOf(file)) ?? externalPreviewMime(file) ?? UNKNOWN_MIME;
}

export function isArchive(file: string): boolean {
  return ARCHIVE_EXTENSIONS.has(extensionOf(file));
}

/** A page may ask to open a file, but not to run one. */
export function opensAsProgram(file: string, platform: string = process.platform): boolean {
  return PROGRAM_EXTENSIONS[platform]?.split(" ").includes(extensionOf(file).slice(1)) ?? false;
}
