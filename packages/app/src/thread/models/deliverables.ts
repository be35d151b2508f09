import { fileUrlToPath, resolveFileLinkUrl } from "../../util/fileLinks";
import { decodeReferenceText, pathBaseName, trimTrailingSeparators, workspaceRelativePath } from "../../util/paths";
import { escapePattern, hasWordSequence } from "../../util/patterns";
import { stripAnsi } from "../../util/text";
import type { ArtifactEvidence, OfficeArtifactCheck, OfficeFormat } from "./officeChecks";
import { isFileLikeReference } from "./references";

/** Finds the files that the agent delivered, in what it says and in what its commands print. */

/** A file that a session has changed, delivered or exported. */
export interface SessionArtifact {
  /** Relative to the workspace, absolute outside of it. */
  readonly path: string;
  readonly source: "session";
  readonly origin?: ArtifactOrigin;
  readonly scope?: "external";
  readonly added?: number;
  readonly removed?: number;
  readonly evidence?: ArtifactEvidence;
  readonly format?: OfficeFormat;
  readonly relativeSpecPath?: string;
}

export type ArtifactOrigin = "change" | "tool" | "assistant" | "export";

const DOCUMENT_ENDING =
  "\\.(?:docx?|xlsx?|pptx?|pdf|md|markdown|mdown|mdx|mkd|txt|rtf|csv|tsv|odt|ods|odp|html?|xhtml|png|jpe?g|gif|webp|avif)";
const DOCUMENT_PATH = new RegExp(`${DOCUMENT_ENDING}$`, "i");

function isDocumentPath(path: string): boolean {
  return DOCUMENT_PATH.test(path.trim());
}

// Paths in text

const MAX_PATH_CHARS = 4096;
const BEFORE_PATH = "^|[\\s\"'`([{<>=:：，。；、|]";
const AFTER_PATH = "$|[\\s\"'`)\\]},;:!?，。；：！？、]";
const PATH_REST = new RegExp(`^.{1,${MAX_PATH_CHARS}}?${DOCUMENT_ENDING}(?=${AFTER_PATH})`, "i");

/**
 * The workspace's documents that the texts name by their absolute paths. A path may contain blanks, so it runs to the
 * first ending of a document; but never into the next path, or "/w/a.py /w/b.md" would be one file.
 */
export function findWorkspacePathsInText(directory: string, texts: readonly unknown[]): string[] {
  const pathStart = workspacePathStart(directory);
  const found = new Set<string>();
  for (const given of texts) {
    if (typeof given !== "string") continue;
    const text = stripAnsi(given);
    const starts = [...text.matchAll(pathStart)];
    for (const [order, { 0: root, index }] of starts.entries()) {
      const rest = PATH_REST.exec(text.slice(index + root.length, starts[order + 1]?.index))?.[0];
      const path = rest && workspaceRelativePath(directory, root + rest);
      if (path) found.add(path);
    }
  }
  return [...found];
}

/** Matches the workspace with the separator after it. */
function workspacePathStart(directory: string): RegExp {
  const root = trimTrailingSeparators(directory).replace(/[/\\]$/, "");
  if (!/^(?:[A-Za-z]:|\\\\)/.test(root)) return new RegExp(`(?<=${BEFORE_PATH})${escapePattern(root)}/`, "g");
  const segments = root.split(/[/\\]/).map((segment) => `${escapePattern(segment)}[/\\\\]`);
  return new RegExp(`(?<=${BEFORE_PATH}|sandbox:/)${segments.join("")}`, "gi");
}

const DELIVERY_LINE =
  /sandbox:|下载|生成|导出|保存|创建|输出|产物|generated|export|saved|created|download|output|artifact/i;
const ADDRESS = /(?:https?|file|ftp|sandbox):\/\/[^\s<>"'`)}\]]*/gi;

/** Like `findWorkspacePathsInText`, but only in the lines of an answer that speak of results. */
export function findDeliverablePathsInAnswer(directory: string, texts: readonly string[]): string[] {
  return findWorkspacePathsInText(directory, texts.flatMap(findDeliveryPathLines));
}

/** The lines that can hold such a path, whatever the workspace. */
export function findDeliveryPathLines(text: string): string[] {
  return text
    .split(/\r\n|\r|\n/)
    .filter((line) => DELIVERY_LINE.test(line))
    .map((line) => line.replace(ADDRESS, ""))
    .filter((line) => hasWordSequence(line, [/[/\\]/, /\./]));
}

// Links in an answer

const VERB = "(?:导出|保存|生成|创建|输出)";
const CLAIM = new RegExp(
  `已经?[^。！？;；]{0,100}${VERB}|${VERB}(?:完成|成功|了)|下载|\\b(?:exported|saved|generated|created|download)\\b`,
  "i",
);
const NEGATED_CLAIM = new RegExp(
  // Who may download something finds it finished.
  `(?:尚未|没有|未能|无法|可以(?!.{0,16}下载)|应该|需要|将要|准备|计划)[^。！？;；]{0,16}(?:${VERB}|下载)|` +
    "\\b(?:not|should|could|will|can(?! .{0,20}download))\\b[^.]{0,20}\\b(?:export|save|generate|create|download)\\b|" +
    "\\b(?:not|no(?: \\w+)? files?)(?: \\w+)? (?:exported|saved|generated|created)\\b",
  "i",
);
/** What was read, not what was made: "已根据以下资料生成报告：", "参考资料", "根据 [a](a.pdf)". */
const SOURCE = "(?:根据|依据|基于|按照|参考了?|[来取]自|\\b(?:from|based on)) ?";
const SOURCES = new RegExp(
  `${SOURCE}(?:以下|下列|这些|the following|these)|参考(?:资料|文献)|原始(?:资料|文件|数据)|来源|\\b(?:sources|references)\\b`,
  "i",
);
const LIST_ENTRY = /^\s*(?:[-*+] |\d+[.)] |\|)/;
/** No piece reads on into the next link: a line of links that never close would take quadratic time. */
const MARKDOWN_LINK = new RegExp(
  String.raw`(?<!!|${SOURCE})\[(?:[^[\]]|\[[^[\]]*\])*\]\(\s*` +
    String.raw`(?:<([^<>]*)>|(?!\s)((?:(?!\]\()(?:[^()<>]|\([^()]*\))){1,4096}\.\w+))(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)`,
  "gi",
);

/** Targets of the links with which an answer hands over a document, as written. */
export function findDeliveryLinks(text: string): string[] {
  const targets = new Set<string>();
  if (!text.includes("](")) return [];
  let fence: string | undefined;
  /** "已生成以下文件：" speaks for the links below it, up to the next sentence. */
  let isAnnounced = false;
  for (const line of text.split(/\r\n|\r|\n/)) {
    const mark = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1];
    if (mark) {
      if (!fence) fence = mark;
      else if (mark[0] === fence[0] && mark.length >= fence.length) fence = undefined;
      continue;
    }
    if (fence || (!isAnnounced && /^(?: {4}|\t)/.test(line))) continue;
    const words = removeCodeSpans(line);
    const files = [...words.matchAll(MARKDOWN_LINK)]
      .map(([, bracketed, plain]) => bracketed ?? plain ?? "")
      .filter(isDeliverableTarget);
    const isNegated = NEGATED_CLAIM.test(words);
    const isClaim = CLAIM.test(words) && !isNegated;
    const isSentence = /^\p{L}/u.test(words);
    if (isClaim || (isAnnounced && !isSentence && !isNegated)) for (const file of files) targets.add(file);
    const isSource = files.length === 0 && SOURCES.test(words);
    const isAnnouncement = isClaim && files.length === 0 && !isSource && !LIST_ENTRY.test(words);
    isAnnounced = isAnnouncement || (isAnnounced && !isSentence && !isSource);
  }
  return [...targets];
}

/** A span ends at the next run of as many backticks; a run without such a partner is plain text. */
function removeCodeSpans(line: string): string {
  const pieces = line.split(/(`+)/);
  const lastPlace = new Map(pieces.map((piece, place) => [piece, place]));
  let opener: string | undefined;
  let words = "";
  for (const [place, piece] of pieces.entries()) {
    if (opener !== undefined) opener = piece === opener ? undefined : opener;
    else if (piece.startsWith("`") && lastPlace.get(piece) !== place) opener = piece;
    else words += piece;
  }
  return words;
}

function isDeliverableTarget(target: string): boolean {
  const url = resolveFileLinkUrl(target);
  const localPath = url === undefined ? undefined : fileUrlToPath(url);
  if (localPath === undefined && /^[A-Za-z][A-Za-z0-9+.-]*:/.test(target)) return false;
  const path = localPath ?? (isFileLikeReference(target) ? (decodeReferenceText(target) ?? target) : undefined);
  return path !== undefined && (isDocumentPath(path) || /\.json$/i.test(path));
}

// Which artifacts are results

export function isDocumentArtifact(artifact: SessionArtifact): boolean {
  return isDocumentPath(artifact.path) || (artifact.origin === "assistant" && /\.json$/i.test(artifact.path));
}

const FORMAT_EXTENSIONS: readonly (readonly [OfficeFormat, RegExp])[] = [
  ["presentation", /\.(?:pptx?|odp)$/i],
  ["document", /\.(?:docx?|odt)$/i],
  ["spreadsheet", /\.(?:xlsx?|ods)$/i],
  ["pdf", /\.pdf$/i],
];
const AGENT_FOLDER = /(?:^|\/)\.(?:superpowers|orvane|codex|claude)(?:\/|$)/i;
const RENDER_FOLDER = /(?:^|\/)(?:work|tmp|temp)\/(?:shots?|renders?|previews?|thumbnails?)(?:\/|$)/i;
const STYLE_PAGE = /^(?:visual|slide|deck)[-_ ]?style\.html?$/i;
const PAGE_IMAGE =
  /^(slide|page|document|sheet|worksheet|tab)[-_ ]?\d{1,4}(?:[-_ ]?(?:thumb|preview))?\.(?:png|jpe?g|webp|avif|svg)$/i;
const PREVIEW_WORD = /预览|preview|renders?|shots?|thumbnails?/i;
/** For the word in an image's name, such as "slide-3.png": the formats whose pages are exported under such names. */
const PAGE_WORDS: Readonly<Record<string, readonly OfficeFormat[]>> = {
  slide: ["presentation"],
  page: ["presentation", "document", "pdf"],
  document: ["document", "pdf"],
  sheet: ["spreadsheet"],
  worksheet: ["spreadsheet"],
  tab: ["spreadsheet"],
};

/** The documents that the user wanted, without the agent's working files. */
export function filterDeliverableArtifacts(outputs: {
  readonly artifacts: readonly SessionArtifact[];
  readonly officePreviews: readonly OfficeArtifactCheck[];
  readonly artifactChecks: readonly OfficeArtifactCheck[];
}): SessionArtifact[] {
  const { artifacts, officePreviews, artifactChecks } = outputs;
  const specFolders = [...officePreviews, ...artifactChecks, ...artifacts].flatMap(
    ({ relativeSpecPath }) => parentFolder(relativeSpecPath) ?? [],
  );
  const formats = new Set(
    artifacts.flatMap(({ format, path }) => [
      ...(format ? [format] : []),
      ...FORMAT_EXTENSIONS.filter(([, extension]) => extension.test(path)).map(([each]) => each),
    ]),
  );
  const isWorkingFile = (path: string) => {
    const folded = path.toLowerCase();
    return (
      AGENT_FOLDER.test(path) ||
      RENDER_FOLDER.test(path) ||
      specFolders.some((folder) => folded.startsWith(`${folder}/`)) ||
      STYLE_PAGE.test(pathBaseName(path)) ||
      isPageImage(path, formats)
    );
  };
  return artifacts.filter(
    (artifact) =>
      isDocumentArtifact(artifact) &&
      (artifact.format !== undefined || artifact.origin === "export" || !isWorkingFile(normalizePath(artifact.path))),
  );
}

function normalizePath(path: string): string {
  return path.replaceAll("\\", "/").replace(/^\.\//, "").replace(/\/+$/, "");
}

function parentFolder(path: string | undefined): string | undefined {
  const normalized = normalizePath(path ?? "").toLowerCase();
  const end = normalized.lastIndexOf("/");
  return end > 0 ? normalized.slice(0, end) : undefined;
}

function isPageImage(path: string, formats: ReadonlySet<OfficeFormat>): boolean {
  const word = PAGE_IMAGE.exec(pathBaseName(path))?.[1]?.toLowerCase();
  if (word === undefined) return false;
  return PREVIEW_WORD.test(path) || (PAGE_WORDS[word] ?? []).some((format) => formats.has(format));
}
