import type { MessagePart } from "@ostrel/protocol/engine";
import { FILE_EXTENSIONS } from "../../util/fileKinds";
import {
  absolutePathFlavor,
  decodeReferenceText,
  isWindowsStylePath,
  joinWorkspacePath,
  parseAbsolutePath,
  pathBaseName,
  pathCompareKey,
  relativePathInsideWorkspace,
  workspaceRelativePath,
} from "../../util/paths";
import { firstFilledText, toolFields } from "./records";
import { normalizeToolName } from "./toolFamilies";

/** References to files as the agent writes them, in text: absolute, relative, encoded, with a line and column. */

const BINARY_ARTIFACT_EXTENSIONS: ReadonlySet<string> = new Set(
  "pdf doc docx xls xlsx ppt pptx png jpg jpeg gif webp avif zip tar tgz gz 7z rar".split(" "),
);

function referenceExtension(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);
  return /\.([A-Za-z0-9]{1,12})$/.exec(name)?.[1]?.toLowerCase() ?? "";
}

export function isBinaryArtifactPath(path: string): boolean {
  return BINARY_ARTIFACT_EXTENSIONS.has(referenceExtension(path));
}

export function isArchivePath(path: string): boolean {
  return /\.(?:zip|tar|tgz|gz|7z|rar)$/i.test(path);
}

const LOCATION_SUFFIX = "(?:#L\\d+(?:C\\d+)?|:\\d+(?::\\d+)?)?";
const DOCUMENT_TARGET = new RegExp(
  `\\.(?:pdf|docx?|xlsx?|pptx?|md|markdown|mdown|mdx|mkd|txt|csv|tsv|html?|xhtml|zip|tar|tgz|gz|7z|rar)${LOCATION_SUFFIX}$`,
  "i",
);

/** A link that names a document rather than source code. */
export function isDocumentReferenceTarget(text: string): boolean {
  const target = text.trim().replace(/^sandbox:\/(?=[^/])/i, "");
  return !/^sandbox:/i.test(target) && DOCUMENT_TARGET.test(target);
}

// Parsing

interface FileLocation {
  /** From 1. */
  readonly line?: number;
  readonly column?: number;
}

export interface FileReference extends FileLocation {
  /** Relative or absolute. */
  readonly path: string;
}

export interface AbsoluteFileReference extends FileLocation {
  readonly absolutePath: string;
}

const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
const URL_SCHEME = /^[A-Za-z][A-Za-z0-9+.-]*:\/\//;

function decodeRuns(text: string, runs: RegExp): string {
  return text.replace(runs, (run) => decodeReferenceText(run) ?? run);
}

function decodeName(text: string): string | undefined {
  try {
    decodeURIComponent(text);
  } catch {
    // In "50%.docx" the percent sign is part of the name, whatever else is encoded.
    return decodeRuns(text, /(?:%[\da-f]{2})+/gi);
  }
  return decodeReferenceText(text);
}

/** The names that a text may mean as it stands. A link encodes the signs that aren't ASCII. */
export function namesAsWritten(text: string): ReadonlySet<string> {
  const name = text.trim().replace(/^(?:sandbox:(?=\/)|(?:\.\/)+)/i, "");
  return new Set([name, decodeRuns(name, /(?:%[89a-f][\da-f])+/gi)]);
}

function decodeReference(text: string): string | undefined {
  const decoded = decodeName(text.trim());
  if (decoded === undefined || CONTROL_CHARACTER.test(decoded)) return undefined;
  return URL_SCHEME.test(decoded) || /^file:/i.test(decoded) ? undefined : decoded;
}

/** With the workspace given, an absolute path in it counts whatever signs the workspace's own path has. */
export function parseFileReference(text: string, directory?: string): FileReference | undefined {
  const known = directory === undefined ? undefined : parseBelowWorkspace(text, directory);
  if (known) return known;
  const decoded = decodeReference(text);
  if (decoded === undefined) return undefined;
  if (!/^sandbox:/i.test(decoded)) return splitLocation(decoded);
  const target = decoded.slice("sandbox:".length);
  if (target === "" || /[?#]/.test(target)) return undefined;
  const reference = splitLocation(/^\/[A-Za-z]:[/\\]/.test(target) ? target.slice(1) : target);
  return reference && parseAbsolutePath(reference.path) ? reference : undefined;
}

function parseBelowWorkspace(text: string, directory: string): FileReference | undefined {
  const { path, ...location } = cutLocation(text.trim().replace(/^sandbox:(?=\/)/i, "")) ?? { path: "" };
  const relative = relativePathInsideWorkspace(directory, path);
  return relative === undefined ? undefined : { path: joinWorkspacePath(directory, relative), ...location };
}

export function parseAbsoluteFileReference(text: string): AbsoluteFileReference | undefined {
  const decoded = decodeReference(text);
  const reference = decoded === undefined ? undefined : splitLocation(decoded);
  if (!reference || !parseAbsolutePath(reference.path)) return undefined;
  const { path: absolutePath, ...location } = reference;
  return { absolutePath, ...location };
}

function splitLocation(text: string): FileReference | undefined {
  const reference = cutLocation(text);
  return reference && isFileName(reference.path) ? reference : undefined;
}

/** "a#3.xlsx" is the name of a file; in "a.md#usage" a section follows it. */
function isFileName(path: string): boolean {
  return !path.includes("?") && (!path.includes("#") || FILE_EXTENSIONS.has(referenceExtension(path)));
}

/** "a.md#L3C2" or "a.md:3:2". */
function cutLocation(text: string): FileReference | undefined {
  const suffix = /#L(\d+)(?:C(\d+))?$/i.exec(text) ?? /:(\d+)(?::(\d+))?$/.exec(text);
  const path = suffix ? text.slice(0, suffix.index) : text;
  if (!suffix) return { path };
  const line = Number(suffix[1]);
  const column = suffix[2] === undefined ? undefined : Number(suffix[2]);
  const isPosition = (value: number) => Number.isSafeInteger(value) && value >= 1;
  if (!isPosition(line) || (column !== undefined && !isPosition(column))) return undefined;
  return { path, line, ...(column !== undefined && { column }) };
}

/** A path below the workspace, with "/"; nothing for what is absolute, climbs or is a link. */
export function normalizeRelativeReference(path: string): string | undefined {
  const decoded = decodeName(path.trim());
  if (decoded === undefined || CONTROL_CHARACTER.test(decoded) || !isFileName(decoded)) return undefined;
  if (/^(?:[/\\]|[A-Za-z]:)/.test(decoded) || URL_SCHEME.test(decoded)) return undefined;
  const segments = decoded
    .replaceAll("\\", "/")
    .replace(/^(?:\.\/)+/, "")
    .split("/");
  return segments.some((segment) => segment === "" || segment === "." || segment === "..")
    ? undefined
    : segments.join("/");
}

/** A text that is worth to be looked up as a file. */
export function isFileLikeReference(text: string): boolean {
  return isFileLikeReferenceIn(undefined, text);
}

/** Like `isFileLikeReference`, where the workspace is known. */
export function isFileLikeReferenceIn(directory: string | undefined, text: string): boolean {
  const reference = parseFileReference(text, directory);
  return reference !== undefined && isFileLike(reference);
}

function isFileLike({ path }: FileReference): boolean {
  if (absolutePathFlavor(path)) return parseAbsolutePath(path) !== undefined;
  const relative = normalizeRelativeReference(path);
  return relative !== undefined && FILE_EXTENSIONS.has(referenceExtension(relative));
}

// In a workspace

/** Where the reference leads, when that lies inside the workspace. It isn't checked whether a file is there. */
export function resolveFileReferenceInWorkspace(directory: string, text: string): AbsoluteFileReference | undefined {
  const reference = parseFileReference(text, directory);
  if (!reference) return undefined;
  const { path, ...location } = reference;
  if (absolutePathFlavor(path)) {
    return workspaceRelativePath(directory, path) === undefined ? undefined : { absolutePath: path, ...location };
  }
  const relative = isFileLike(reference) ? normalizeRelativeReference(path) : undefined;
  if (relative === undefined) return undefined;
  const absolutePath = joinWorkspacePath(directory, relative);
  return workspaceRelativePath(directory, absolutePath) === undefined ? undefined : { absolutePath, ...location };
}

/** Which of these files a text means. A bare name counts when only one file bears it. */
export function matchReferenceToPaths(
  directory: string,
  knownPaths: readonly string[],
  text: string,
): string | undefined {
  const path = parseFileReference(text, directory)?.path;
  if (path === undefined) return undefined;
  const target = absolutePathFlavor(path) ? workspaceRelativePath(directory, path) : normalizeRelativeReference(path);
  if (target === undefined) return undefined;
  const keyOf = (each: string) => (isWindowsStylePath(directory) ? each.toLowerCase() : each);
  const known = new Map<string, string>();
  for (const each of knownPaths) {
    const relative = workspaceRelativePath(directory, each);
    if (relative !== undefined) known.set(keyOf(relative), relative);
  }
  const exact = known.get(keyOf(target));
  if (exact !== undefined || target.includes("/")) return exact;
  const named = [...known].filter(([key]) => pathBaseName(key) === keyOf(target));
  return named.length === 1 ? named[0]?.[1] : undefined;
}

/** Whether the session itself has produced the file. */
export function isTrustedArtifactPath(
  directory: string,
  relativePath: string,
  trustedPaths: readonly string[] = [],
): boolean {
  const key = pathCompareKey(directory, relativePath);
  return trustedPaths.some((path) => {
    const relative = workspaceRelativePath(directory, path);
    return relative !== undefined && pathCompareKey(directory, relative) === key;
  });
}

// What tool calls refer to

/** The file that a call reads. */
export function readToolTargetPath(part: MessagePart): string | undefined {
  if (part.type !== "tool" || normalizeToolName(part.tool) !== "read") return undefined;
  const { input } = toolFields(part);
  return firstFilledText(input["filePath"], input["path"]);
}

/** The folder that a call works in. */
export function toolWorkdir(part: MessagePart): string | undefined {
  return part.type === "tool" ? firstFilledText(toolFields(part).input["workdir"]) : undefined;
}

export interface ReadSource {
  readonly sessionID: string;
  readonly messageID: string;
  readonly callID: string;
  readonly partID: string;
}

export interface ToolReference {
  readonly rawTarget: string;
  /** The call that read the file, which proves that it may be shown. */
  readonly readSource?: ReadSource;
}

export function readToolReference(part: MessagePart): ToolReference | undefined {
  const rawTarget = readToolTargetPath(part);
  if (rawTarget === undefined || part.type !== "tool") return undefined;
  const { sessionID, messageID, callID, id: partID } = part;
  const isKnown = sessionID && messageID && callID && partID;
  return { rawTarget, ...(isKnown && { readSource: { sessionID, messageID, callID, partID } }) };
}
