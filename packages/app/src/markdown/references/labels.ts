import { translate } from "../../i18n/translate";
import {
  isFileLikeReference,
  matchReferenceToPaths,
  parseFileReference,
  resolveFileReferenceInWorkspace,
} from "../../thread/models/references";
import { type DocumentFileKind, resolveDocumentFileKind } from "../../util/fileKinds";
import { absolutePathFlavor, isWindowsStylePath, workspaceRelativePath } from "../../util/paths";

/** How a file mention is named, and which words around it belong to it ("download: …", "📎 Excel: …"). */

const CARD_KINDS = ["pdf", "word", "spreadsheet", "presentation", "markdown"] as const;
export type ArtifactCardKind = (typeof CARD_KINDS)[number];

/** Documents may be shown as a card, other files not. */
export function workspaceArtifactCardKind(name: string, mime?: string): ArtifactCardKind | null {
  const kind: DocumentFileKind = resolveDocumentFileKind(name, mime);
  return CARD_KINDS.find((cardKind) => cardKind === kind) ?? null;
}

const LOCATION_SUFFIX = /(?:#L\d+(?:C\d+)?|:\d+(?::\d+)?)$/i;

export function referenceBaseName(mention: string): string {
  const path = mention.trim().replaceAll("\\", "/").replace(LOCATION_SUFFIX, "");
  return path.slice(path.lastIndexOf("/") + 1) || path || mention;
}

/** Two mentions with the same key may mean the same file. */
export function artifactNameKey(directory: string, mention: string): string {
  const name = referenceBaseName(mention);
  return isWindowsStylePath(directory) ? name.toLowerCase() : name;
}

export function artifactCardKey(directory: string, relativePath: string): string {
  const path = relativePath.replaceAll("\\", "/");
  return isWindowsStylePath(directory) ? path.toLowerCase() : path;
}

export interface ResolvedArtifact {
  readonly relativePath: string;
  readonly absolutePath: string;
}

/** The document that a mention means: one of the known artifacts, or an absolute path in the workspace. */
export function resolvedArtifact(
  rawTarget: string,
  directory: string,
  artifacts: readonly string[],
  verifiedAbsolutePath?: string,
): ResolvedArtifact | null {
  const relativePath =
    matchReferenceToPaths(directory, artifacts, rawTarget) ?? relativeOfAbsoluteMention(rawTarget, directory);
  if (relativePath === undefined || !isFileLikeReference(relativePath)) return null;
  const absolutePath = resolveFileReferenceInWorkspace(directory, relativePath)?.absolutePath;
  if (absolutePath === undefined || !workspaceArtifactCardKind(referenceBaseName(relativePath))) return null;
  if (verifiedAbsolutePath === undefined) return { relativePath, absolutePath };
  const verified = workspaceRelativePath(directory, verifiedAbsolutePath);
  const isSame =
    verified !== undefined && artifactCardKey(directory, verified) === artifactCardKey(directory, relativePath);
  return isSame ? { relativePath, absolutePath: verifiedAbsolutePath } : null;
}

function relativeOfAbsoluteMention(rawTarget: string, directory: string): string | undefined {
  const mention = parseFileReference(rawTarget, directory);
  if (!mention || !absolutePathFlavor(mention.path)) return undefined;
  const path = resolveFileReferenceInWorkspace(directory, rawTarget)?.absolutePath;
  return path === undefined ? undefined : workspaceRelativePath(directory, path);
}

// Download phrases

const DOWNLOAD_LABEL = /^(?:点击)?\s*(?:下载|download)(?:\s|\p{Script=Han}|[《〈「『【[]|$)/iu;
const DOWNLOAD_LEAD_IN = /(?:点击)?\s*(?:下载|download)(?:文件)?\s*[:：]?\s*([《〈「『【[])?\s*$/iu;
const NEGATION =
  /(?:(?:无法|不能|不可|不要|无需|不必|禁止|别|勿|未能|没法|不支持)[\p{Script=Han} ]{0,4}|(?:do not|don't|cannot|can't|unable to|never)(?:\s+[\p{L}-]+){0,2})\s*$/iu;
const CLOSING_BRACKET: Readonly<Record<string, string>> = {
  "《": "》",
  "〈": "〉",
  "「": "」",
  "『": "』",
  "【": "】",
  "[": "]",
};

export function isWorkspaceDownloadLabel(text: string): boolean {
  return DOWNLOAD_LABEL.test(text.trim());
}

/** A mention with "download" and brackets around it, unless the sentence says that it can't be downloaded. */
export function workspaceDownloadMentionRange(
  text: string,
  start: number,
  end: number,
): { start: number; end: number } | null {
  if (!(start >= 0 && start < end && end <= text.length)) return null;
  const before = text.slice(0, start);
  const leadIn = DOWNLOAD_LEAD_IN.exec(before);
  if (!leadIn || NEGATION.test(before.slice(0, leadIn.index))) return null;
  // White space before the phrase stays outside.
  const phraseStart = leadIn.index + (leadIn[0].length - leadIn[0].trimStart().length);
  const closing = leadIn[1] && CLOSING_BRACKET[leadIn[1]];
  return { start: phraseStart, end: closing && text.startsWith(closing, end) ? end + closing.length : end };
}

// Labels

const MARKS = "[📎📄📊📈📝🗎🗂📘📗📙📕🗒🧾📑📦🗃🗄]\\ufe0f?";
const TYPE = "(?:excel|word|csv|pptx|ppt|powerpoint|pdf|markdown|md)";
const LABEL_NOISE = new RegExp(`^(?:[\\s\\u200b-\\u200d\\ufeff]|${MARKS}|attachment|file)+`, "iu");
const LABEL_TYPE = new RegExp(`^${TYPE}\\s*[|｜·:：-]\\s*`, "iu");
const TYPE_BEFORE = new RegExp(
  `(?:^|\\s)((?:(?:${MARKS}|attachment|file)\\s*)*(?:${TYPE}|表格|文档|演示文稿)\\s*[|｜·:：-]\\s*)$`,
  "iu",
);
const MARKS_BEFORE = new RegExp(`(?:^|\\s)((?:${MARKS}\\s*)+)$`, "u");

/** What a card or link shows: the label without decoration, or the file's name when nothing else is left. */
export function workspaceArtifactReferenceLabel(label: string, path: string): string {
  const name = referenceBaseName(path);
  const rest = label.trim().replace(LABEL_NOISE, "").replace(LABEL_TYPE, "").trim();
  return rest === "" || isWorkspaceDownloadLabel(rest) ? name : rest;
}

/** Where a mention begins together with the file type or attachment mark in front of it. */
export function labelPrefixedStart(text: string, start: number): number {
  const before = text.slice(0, start);
  const prefix = (TYPE_BEFORE.exec(before) ?? MARKS_BEFORE.exec(before))?.[1];
  return prefix === undefined ? start : start - prefix.length;
}

export function workspaceLocalOpenLabel(_label: string, path: string): string {
  return translate("conversation.openFile", { path: referenceBaseName(path) });
}
