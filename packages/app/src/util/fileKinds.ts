/** What kind of file a name stands for, and the small icon that every view shows for it. */
import { fileExtension } from "./paths";

export const LEGACY_OFFICE_EXTENSIONS: ReadonlySet<string> = new Set(["doc", "xls", "ppt"]);

/** Largest previews, in characters of the text or of its base64 form. */
export const MAX_TEXT_PREVIEW_CHARS = 1_000_000;
export const MAX_IMAGE_PREVIEW_BASE64_CHARS = 8_000_000;
export const MAX_PDF_PREVIEW_BASE64_CHARS = 32_000_000;
export const MAX_OFFICE_PREVIEW_BASE64_CHARS = 41_943_044;

const OFFICE_XML = "application/vnd.openxmlformats-officedocument";

/** Types of the documents that can be attached; other files keep the type that their producer gives. */
const DOCUMENT_MIME_TYPES: Readonly<Record<string, string>> = {
  pdf: "application/pdf",
  doc: "application/msword",
  docx: `${OFFICE_XML}.wordprocessingml.document`,
  xls: "application/vnd.ms-excel",
  xlsx: `${OFFICE_XML}.spreadsheetml.sheet`,
  ppt: "application/vnd.ms-powerpoint",
  pptx: `${OFFICE_XML}.presentationml.presentation`,
  md: "text/markdown",
  markdown: "text/markdown",
  mdown: "text/markdown",
  mdx: "text/markdown",
  mkd: "text/markdown",
  txt: "text/plain",
  csv: "text/csv",
  tsv: "text/tab-separated-values",
  html: "text/html",
  htm: "text/html",
  xhtml: "application/xhtml+xml",
};

export function mimeTypeForFileName(name: string): string | undefined {
  const extension = fileExtension(name);
  return Object.hasOwn(DOCUMENT_MIME_TYPES, extension) ? DOCUMENT_MIME_TYPES[extension] : undefined;
}

/** Without parameters, in lower case. */
export function plainMimeType(mime: string): string {
  return (mime.split(";")[0] ?? "").trim().toLowerCase();
}

export function isInlineImageMime(mime: string): boolean {
  return /^image\/(?:png|jpeg|gif|webp|avif)$/.test(plainMimeType(mime));
}

export function isPdfMime(mime: string): boolean {
  return plainMimeType(mime) === "application/pdf";
}

interface KindRow {
  readonly extensions: string;
  readonly mimes?: readonly string[];
  /** Letters on a drawn sheet. */
  readonly sheet?: string;
  /** A short text by itself. */
  readonly label?: string;
}

const KINDS = {
  pdf: { extensions: "pdf", mimes: ["application/pdf"], sheet: "PDF" },
  word: {
    extensions: "doc docx",
    mimes: ["application/msword", `${OFFICE_XML}.wordprocessingml.document`],
    sheet: "W",
  },
  "word-macro": { extensions: "docm", mimes: ["application/vnd.ms-word.document.macroenabled.12"], sheet: "W" },
  wps: {
    extensions: "wps et dps",
    mimes: ["application/vnd.ms-works", "application/x-wps", "application/vnd.kingsoft.wps"],
    sheet: "WPS",
  },
  "odf-word": { extensions: "odt", mimes: ["application/vnd.oasis.opendocument.text"], sheet: "ODT" },
  spreadsheet: {
    extensions: "xls xlsx",
    mimes: ["application/vnd.ms-excel", `${OFFICE_XML}.spreadsheetml.sheet`],
    sheet: "X",
  },
  "spreadsheet-macro": { extensions: "xlsm", mimes: ["application/vnd.ms-excel.sheet.macroenabled.12"], sheet: "X" },
  "odf-sheet": { extensions: "ods", mimes: ["application/vnd.oasis.opendocument.spreadsheet"], sheet: "ODS" },
  csv: { extensions: "csv", mimes: ["text/csv"], sheet: "X" },
  presentation: {
    extensions: "ppt pptx",
    mimes: ["application/vnd.ms-powerpoint", `${OFFICE_XML}.presentationml.presentation`],
    sheet: "P",
  },
  "presentation-macro": {
    extensions: "pptm",
    mimes: ["application/vnd.ms-powerpoint.presentation.macroenabled.12"],
    sheet: "P",
  },
  "odf-slides": { extensions: "odp", mimes: ["application/vnd.oasis.opendocument.presentation"], sheet: "ODP" },
  markdown: { extensions: "md markdown mdown mkd mdx", mimes: ["text/markdown"], sheet: "MD" },
  typescript: { extensions: "ts mts cts", mimes: ["application/typescript", "text/typescript"], label: "TS" },
  "react-typescript": { extensions: "tsx" },
  javascript: { extensions: "js mjs cjs", mimes: ["application/javascript", "text/javascript"], label: "JS" },
  "react-javascript": { extensions: "jsx" },
  css: { extensions: "css", mimes: ["text/css"], label: "CSS" },
  sass: { extensions: "scss sass", label: "S" },
  json: {
    extensions: "json jsonc json5 jsonl ndjson geojson har",
    mimes: ["application/json", "application/geo+json"],
    label: "{}",
  },
  python: { extensions: "py pyi pyw", mimes: ["text/x-python"], label: "PY" },
  go: { extensions: "go", mimes: ["text/x-go"], label: "GO" },
  rust: { extensions: "rs ron", mimes: ["text/x-rust"], label: "RS" },
  java: { extensions: "java jav jsp", mimes: ["text/x-java-source"], label: "J" },
  c: { extensions: "c h", mimes: ["text/x-c", "text/x-csrc"], label: "C" },
  cpp: { extensions: "cc cpp cxx hh hpp hxx", mimes: ["text/x-c++src"], label: "C++" },
  csharp: { extensions: "cs", mimes: ["text/x-csharp"], label: "C#" },
  swift: { extensions: "swift", mimes: ["text/x-swift"], label: "SW" },
  kotlin: { extensions: "kt kts", mimes: ["text/x-kotlin"], label: "KT" },
  php: { extensions: "php phtml", mimes: ["application/x-httpd-php", "text/x-php"], label: "PHP" },
  ruby: { extensions: "rb rake", mimes: ["text/x-ruby"], label: "RB" },
  sql: { extensions: "sql", mimes: ["application/sql", "text/x-sql"], label: "SQL" },
  vue: { extensions: "vue" },
  svelte: { extensions: "svelte", label: "S" },
  html: { extensions: "html htm xhtml", mimes: ["text/html"], label: "&lt;&gt;" },
  yaml: { extensions: "yaml yml", mimes: ["application/yaml", "text/yaml", "application/x-yaml"], label: "Y" },
  shell: { extensions: "sh bash zsh fish ps1", mimes: ["text/x-shellscript"], label: "$" },
  image: { extensions: "png jpg jpeg gif webp svg" },
  text: { extensions: "txt rtf", mimes: ["text/plain"] },
  file: { extensions: "" },
} as const satisfies Record<string, KindRow>;

/** "file" when nothing else fits. */
export type DocumentFileKind = keyof typeof KINDS;

const kinds = Object.keys(KINDS).filter((kind): kind is DocumentFileKind => Object.hasOwn(KINDS, kind));
const rows = kinds.map((kind): readonly [DocumentFileKind, KindRow] => [kind, KINDS[kind]]);
const kindByExtension = new Map(
  rows.flatMap(([kind, row]) => row.extensions.split(" ").map((extension) => [extension, kind] as const)),
);
const kindByMime = new Map(rows.flatMap(([kind, row]) => (row.mimes ?? []).map((mime) => [mime, kind] as const)));

const OTHER_EXTENSIONS =
  "avif tsv tex toml xml log ipynb zip tar tgz gz 7z rar dart lua scala gradle proto graphql po arb xliff xlf strings";

/** What makes a word in a text the name of a file, if there is one. */
export const FILE_EXTENSIONS: ReadonlySet<string> = new Set(
  [...kindByExtension.keys(), ...OTHER_EXTENSIONS.split(" ")].filter(Boolean),
);

export function resolveDocumentFileKind(name: string, mime = ""): DocumentFileKind {
  const extension = fileExtension(name);
  const type = plainMimeType(mime);
  const known = (extension && kindByExtension.get(extension)) || kindByMime.get(type);
  if (known) return known;
  if (type.startsWith("image/")) return "image";
  return type.startsWith("text/") ? "text" : "file";
}

// Icons. The markup consists of fixed pieces only, never of a file's name, so it may be placed as inner HTML.

export type FileIconVariant = "badge" | "tree" | "inline";

export function fileIconMarkup(kind: DocumentFileKind, variant: FileIconVariant = "badge"): string {
  const drawn = variant === "tree" ? TREE_ICONS[kind] : variant === "inline" ? INLINE_ICONS[kind] : undefined;
  if (drawn) return drawn;
  const row: KindRow = KINDS[kind];
  if (row.sheet) return sheetBadge(row.sheet);
  if (kind === "react-typescript") return variant === "inline" ? label("TSX") : REACT_MARK + reactTag("TS");
  if (kind === "react-javascript") return variant === "inline" ? label("JSX") : REACT_MARK + reactTag("JS");
  if (kind === "vue") return VUE_MARK;
  if (row.label) return label(row.label);
  return kind === "image" ? IMAGE_MARK : kind === "text" ? TEXT_MARK : FILE_MARK;
}

function label(text: string): string {
  return `<span class="document-file-icon-label" aria-hidden="true">${text}</span>`;
}

function reactTag(text: string): string {
  return `<span class="document-file-icon-react-tag" aria-hidden="true">${text}</span>`;
}

function svg(className: string, viewBox: string, content: string, fill = "none"): string {
  return `<svg class="${className}" viewBox="${viewBox}" fill="${fill}" aria-hidden="true">${content}</svg>`;
}

function sheetBadge(letters: string): string {
  const size = letters.length === 1 ? 8.25 : letters.length === 2 ? 6.25 : 4.35;
  return svg(
    "document-file-icon-sheet-svg",
    "0 0 24 24",
    '<path class="document-file-icon-sheet-body" d="M6 2.25h7.35L20 8.9v10.85a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V4.25a2 2 0 0 1 2-2Z"/>' +
      '<path class="document-file-icon-sheet-fold" d="M13.35 2.25V8.9H20Z"/>' +
      '<path class="document-file-icon-sheet-spine" d="M6.65 2.25v19.5H6a2 2 0 0 1-2-2V4.25a2 2 0 0 1 2-2Z"/>' +
      `<text class="document-file-icon-sheet-letter" x="13.15" y="15.95" text-anchor="middle" font-size="${size}" fill="currentColor">${letters}</text>`,
  );
}

const REACT_MARK = svg(
  "document-file-icon-react-mark",
  "0 0 24 24",
  `<circle cx="12" cy="12" r="1.45" fill="currentColor"/><g stroke="currentColor" stroke-width="1.2">${[0, 60, 120]
    .map((angle) => `<ellipse cx="12" cy="12" rx="8.1" ry="3.25" transform="rotate(${angle} 12 12)"/>`)
    .join("")}</g>`,
);

function languageMark(paths: string): string {
  return svg(
    "document-file-icon-language-mark",
    "0 0 24 24",
    `<g stroke="currentColor" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round">${paths}</g>`,
  );
}

const PAGE_OUTLINE = '<path d="M6 3h7.5L18 7.5V21H6Z"/><path d="M13.5 3v4.5H18"/>';
const VUE_MARK = languageMark('<path d="m3 5 9 15 9-15"/><path d="m8 5 4 7 4-7"/>');
const IMAGE_MARK = languageMark(
  '<rect x="4" y="4" width="16" height="16" rx="2.5"/><circle cx="9" cy="9" r="1.5"/><path d="m5 17.5 4.5-4.5 3 3 2.5-2.5 4 4"/>',
);
const TEXT_MARK = languageMark('<path d="M6 3h12v18H6Z"/><path d="M9 8h6M9 12h6M9 16h4"/>');
const FILE_MARK = languageMark(PAGE_OUTLINE);

function treeIcon(className: string, paths: string): string {
  return svg(`document-file-icon-tree-svg ${className}`, "0 0 16 16", paths, "currentColor");
}

function inlineIcon(className: string, viewBox: string, paths: string): string {
  return svg(`document-file-icon-inline-svg ${className}`, viewBox, paths);
}

// Block letters, 3 wide and 5 high, with their upper left corner at the given place.
const letterC = (x: number, y: number) => `M${x} ${y}h3v1.2h-1.8v2.6h1.8V${y + 5}h-3Z`;
const letterJ = (x: number, y: number) => `M${x + 1.8} ${y}h1.2v5h-3v-1.2h1.8Z`;
const letterS = (x: number, y: number) => `M${x} ${y}h3v1.2h-1.8v.8h1.8v3h-3v-1.2h1.8v-.6h-1.8Z`;
const letterT = (x: number, y: number) => `M${x} ${y}h3v1.2h-.9v3.8h-1.2v-3.8h-.9Z`;

const ROUNDED_SQUARE = "M3.5 1.5h9a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2h-9a2 2 0 0 1-2-2v-9a2 2 0 0 1 2-2Z";
const TREE_DISC = '<circle opacity=".2" cx="8" cy="8" r="7"/>';
const TREE_PAGE =
  '<path opacity=".4" d="M4.5 1.5h4.7V5.3H13v8.2a1 1 0 0 1-1 1H4.5a1 1 0 0 1-1-1v-11a1 1 0 0 1 1-1Z"/><path d="M9.2 1.5 13 5.3H9.2Z"/>';
const TREE_ATOM = `<circle cx="8" cy="8" r="1.1"/><g fill="none" stroke="currentColor" stroke-width=".9">${[0, 60, 120]
  .map((angle) => `<ellipse cx="8" cy="8" rx="6" ry="2.4" transform="rotate(${angle} 8 8)"/>`)
  .join("")}</g>`;

const defaultTreeIcon = treeIcon("document-file-icon-tree-default", TREE_PAGE);
const reactTreeIcon = treeIcon("document-file-icon-react-mark", TREE_ATOM);

const TREE_ICONS: Partial<Record<DocumentFileKind, string>> = {
  ...Object.fromEntries(
    [
      ...["pdf", "word", "word-macro", "wps", "odf-word", "spreadsheet", "spreadsheet-macro", "odf-sheet"],
      ...["presentation", "presentation-macro", "odf-slides", "text", "file"],
    ].map((kind) => [kind, defaultTreeIcon]),
  ),
  markdown: treeIcon(
    "document-file-icon-tree-markdown",
    '<path d="M1.5 11.5v-7h1.6L5 7l1.9-2.5h1.6v7H6.9V7.3L5 9.7 3.1 7.3v4.2ZM11 4.5h1.6v3.9h1.7l-2.5 3.1-2.5-3.1H11Z"/>',
  ),
  csv: treeIcon(
    "document-file-icon-tree-table",
    `${TREE_PAGE}<path d="M5.2 7.5h2.6v2H5.2ZM8.6 7.5h2.6v2H8.6ZM5.2 10.3h2.6v2H5.2ZM8.6 10.3h2.6v2H8.6Z"/>`,
  ),
  image: treeIcon(
    "document-file-icon-tree-default",
    '<path opacity=".3" d="M3.5 2.5h9a1 1 0 0 1 1 1v5.2l-2.6-2.2-3.4 3.4L5.8 8.2 2.5 11V3.5a1 1 0 0 1 1-1Z"/><circle cx="5.6" cy="5.4" r="1.1"/><path d="M2.5 11 5.8 8.2l1.7 1.7 3.4-3.4 2.6 2.2v3.8a1 1 0 0 1-1 1h-9a1 1 0 0 1-1-1Z"/>',
  ),
  typescript: treeIcon(
    "document-file-icon-tree-typescript",
    `${TREE_DISC}<path d="${letterT(4.5, 5.5)}${letterS(8.5, 5.5)}"/>`,
  ),
  javascript: treeIcon(
    "document-file-icon-tree-javascript",
    `${TREE_DISC}<path d="${letterJ(4.5, 5.5)}${letterS(8.5, 5.5)}"/>`,
  ),
  "react-typescript": reactTreeIcon + reactTag("TS"),
  "react-javascript": reactTreeIcon + reactTag("JS"),
  json: treeIcon(
    "document-file-icon-tree-json",
    '<path fill="none" stroke="currentColor" stroke-width="1.3" stroke-linecap="round" d="M6 3c-1.6 0-1.8.9-1.8 2.2S4 7.6 2.8 8c1.2.4 1.4 1.5 1.4 2.8S4.4 13 6 13M10 3c1.6 0 1.8.9 1.8 2.2S12 7.6 13.2 8c-1.2.4-1.4 1.5-1.4 2.8S11.6 13 10 13"/>',
  ),
  css: treeIcon(
    "document-file-icon-tree-css",
    `<path opacity=".2" d="M2 1.5h12l-1.1 11L8 14.5l-4.9-2Z"/><path d="${letterC(2.9, 5)}${letterS(6.5, 5)}${letterS(10.1, 5)}"/>`,
  ),
  sass: treeIcon(
    "document-file-icon-tree-sass",
    '<path fill="none" stroke="currentColor" stroke-width="1.3" stroke-linecap="round" d="M12.5 4.8c0-3-7-2-8.5.8-1.3 2.6 4.3 2.7 3.7 5.3-.4 1.8-3 2.7-3.7 1.5-.8-1.6 3.2-3.6 6.2-3.6"/>',
  ),
};

const inlineDocument = inlineIcon(
  "document-file-icon-inline-document",
  "0 0 21 21",
  '<path fill="currentColor" fill-rule="evenodd" d="M6 2h6.5L17 6.5V17a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2Zm0 1.5a.5.5 0 0 0-.5.5v13a.5.5 0 0 0 .5.5h9a.5.5 0 0 0 .5-.5V8H12a1 1 0 0 1-1-1V3.5ZM7.5 10.5h6V12h-6Zm0 3.2h4v1.5h-4Z"/>',
);

const SHEET_PAGE = "M8 2h7l5 5v13a2 2 0 0 1-2 2H8a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2Z";
const SHEET_PLATE =
  "M4.5 8.5h7a1.5 1.5 0 0 1 1.5 1.5v7a1.5 1.5 0 0 1-1.5 1.5h-7A1.5 1.5 0 0 1 3 17v-7a1.5 1.5 0 0 1 1.5-1.5Z";

const inlineSpreadsheet = inlineIcon(
  "document-file-icon-inline-spreadsheet",
  "0 0 24 24",
  `<path fill="#24a36b" d="${SHEET_PAGE}"/><path fill="#0e6b3d" d="M15 2v5h5Z"/><path fill="#137b48" d="${SHEET_PLATE}"/><path fill="#fff" d="M5.3 10.5h1.7l1 1.9 1-1.9h1.7l-1.8 3 1.9 3H9.1L8 14.5l-1.1 2H5.2l1.9-3Z"/>`,
);

const INLINE_ICONS: Partial<Record<DocumentFileKind, string>> = {
  markdown: inlineDocument,
  text: inlineDocument,
  file: inlineDocument,
  csv: inlineSpreadsheet,
  spreadsheet: inlineSpreadsheet,
  "spreadsheet-macro": inlineSpreadsheet,
  typescript: inlineIcon(
    "document-file-icon-inline-typescript",
    "0 0 16 16",
    `<path fill="currentColor" fill-rule="evenodd" d="${ROUNDED_SQUARE}${letterT(4.4, 7.5)}${letterS(8.6, 7.5)}"/>`,
  ),
};
