import type { DiffHunk, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { cachedFileDiffHunks } from "../../thread/models/diffCache";
import { countFileDiffChanges, parseUnifiedDiff } from "../../thread/models/diffs";
import { firstFilledText, textField, toolFields } from "../../thread/models/records";
import { reportedCounts } from "../../thread/models/toolDiffs";
import { normalizeToolName } from "../../thread/models/toolFamilies";
import { normalizeChangedFilePath, workspaceRelativePath } from "../../util/paths";

/**
 * The change of one finished call, to be read in the panel. Only what the engine's record proves: patch text whose
 * headers, numbers or operation contradict the record gives no diff at all.
 */

export interface ToolCallDiff {
  readonly source: "tool-record";
  readonly tool: "edit" | "write" | "apply_patch";
  readonly sessionID: string;
  readonly turnID: string;
  readonly toolPartID: string;
  /** "after-only": what stood in the file before is unknown. */
  readonly fidelity: "full" | "hunks" | "after-only";
  readonly readOnly: true;
  /** Files are missing because they were too large or too many. */
  readonly truncated: boolean;
  readonly files: readonly ToolCallDiffFile[];
}

type DiffOperation = "add" | "delete" | "modify" | "move";

interface ToolCallDiffFile {
  readonly path: string;
  readonly operation: DiffOperation;
  readonly additions: number;
  readonly deletions: number;
  readonly before?: string;
  readonly after?: string;
  readonly hunks: readonly DiffHunk[];
  readonly canOpen: false;
}

export interface ToolCallDiffContext {
  readonly directory: string;
  readonly sessionID: string;
  readonly turnID: string;
  readonly part: ToolPart;
}

export const MAX_DIFF_FILES = 100;
const MAX_PATCH_ENTRIES = 1000;
const MAX_DIFF_TEXT_BYTES = 256 * 1024;
const MAX_PATCH_TOTAL_BYTES = 1024 * 1024;

const encoder = new TextEncoder();

/** Only counts texts that may be within the limit: a text has at least as many bytes as code units. */
function byteLength(text: string, limit: number): number {
  return text.length > limit ? text.length : encoder.encode(text).byteLength;
}

export function buildToolCallDiff(context: ToolCallDiffContext): ToolCallDiff | undefined {
  if (toolFields(context.part).status !== "completed") return undefined;
  switch (normalizeToolName(context.part.tool)) {
    case "edit":
      return editToolDiff(context);
    case "apply_patch":
      return applyPatchDiff(context);
    case "write":
      return writeToolDiff(context);
    default:
      return undefined;
  }
}

function toolDiffRecord(
  { sessionID, turnID, part }: ToolCallDiffContext,
  tool: ToolCallDiff["tool"],
  fidelity: ToolCallDiff["fidelity"],
  files: readonly ToolCallDiffFile[],
  truncated = false,
): ToolCallDiff | undefined {
  if (files.length === 0 && !truncated) return undefined;
  const source = "tool-record";
  return { source, tool, sessionID, turnID, toolPartID: part.id, fidelity, readOnly: true, truncated, files };
}

// Paths

function acceptedDiffPath(path: unknown): string | undefined {
  return typeof path === "string" && path.trim() !== "" && !path.includes("\0") ? path : undefined;
}

/** One spelling for each file: relative to the workspace where it lies in it. */
export function resolveDiffPath(directory: string, path: string): string {
  return workspaceRelativePath(directory, path) ?? normalizeChangedFilePath(path, directory);
}

/** The one file that all given paths name. */
function sameWorkspacePath(directory: string, ...paths: readonly unknown[]): string | undefined {
  const accepted = paths.filter((path) => path !== undefined && path !== null).map(acceptedDiffPath);
  const resolved = new Set(accepted.map((path) => path && resolveDiffPath(directory, path)));
  return resolved.size === 1 ? [...resolved][0] : undefined;
}

// Whole texts

function exceedsDiffTextLimit({ before, after }: PlainRecord): boolean {
  if (typeof before !== "string" || typeof after !== "string") return false;
  return byteLength(before, MAX_DIFF_TEXT_BYTES) + byteLength(after, MAX_DIFF_TEXT_BYTES) > MAX_DIFF_TEXT_BYTES;
}

function fileDiffFromTexts(directory: string, filediff: PlainRecord, operation: DiffOperation): ToolCallDiffFile[] {
  const file = acceptedDiffPath(filediff["file"]);
  const { before, after } = filediff;
  if (file === undefined || typeof before !== "string" || typeof after !== "string") return [];
  const path = resolveDiffPath(directory, file);
  const hunks = cachedFileDiffHunks(path, before, after);
  const changes = countFileDiffChanges({ file: path, hunks, ...reportedCounts(filediff) });
  return [{ path, operation, ...changes, before, after, hunks, canOpen: false }];
}

function editToolDiff(context: ToolCallDiffContext): ToolCallDiff | undefined {
  const filediff = asPlainRecord(toolFields(context.part).metadata["filediff"]);
  if (!filediff) return undefined;
  if (exceedsDiffTextLimit(filediff)) return toolDiffRecord(context, "edit", "full", [], true);
  return toolDiffRecord(context, "edit", "full", fileDiffFromTexts(context.directory, filediff, "modify"));
}

function writeToolDiff(context: ToolCallDiffContext): ToolCallDiff | undefined {
  const { directory, part } = context;
  const { metadata, input } = toolFields(part);
  if (typeof metadata["exists"] !== "boolean") return undefined;
  const isNew = !metadata["exists"];
  const operation = isNew ? "add" : "modify";
  const fidelity = isNew ? "full" : "after-only";
  if (metadata["truncated"] === true) return toolDiffRecord(context, "write", fidelity, [], true);
  const filediff = asPlainRecord(metadata["filediff"]);
  if (filediff) {
    if (exceedsDiffTextLimit(filediff)) return toolDiffRecord(context, "write", "full", [], true);
    return toolDiffRecord(context, "write", "full", fileDiffFromTexts(directory, filediff, operation));
  }
  const { content } = input;
  if (typeof content !== "string") return undefined;
  if (byteLength(content, MAX_DIFF_TEXT_BYTES) > MAX_DIFF_TEXT_BYTES) {
    return toolDiffRecord(context, "write", fidelity, [], true);
  }
  const file = acceptedDiffPath(input["filePath"]);
  if (file === undefined) return undefined;
  const path = resolveDiffPath(directory, file);
  const hunks = cachedFileDiffHunks(path, "", content);
  const changes = countFileDiffChanges({ file: path, hunks });
  const before = isNew ? { before: "" } : {};
  return toolDiffRecord(context, "write", fidelity, [
    { path, operation, ...changes, ...before, after: content, hunks, canOpen: false },
  ]);
}

// Patches

function applyPatchDiff(context: ToolCallDiffContext): ToolCallDiff | undefined {
  const { files: entries } = toolFields(context.part).metadata;
  if (!Array.isArray(entries)) return undefined;
  const files: ToolCallDiffFile[] = [];
  let truncated = entries.length > MAX_PATCH_ENTRIES;
  let hasDropped = false;
  let totalBytes = 0;
  for (const entry of entries.slice(0, MAX_PATCH_ENTRIES)) {
    const diff = isPlainRecord(entry) ? textField(entry, "diff") : undefined;
    if (!isPlainRecord(entry) || diff === undefined || diff.trim() === "") continue;
    const bytes = byteLength(diff, MAX_PATCH_TOTAL_BYTES);
    if (totalBytes + bytes > MAX_PATCH_TOTAL_BYTES) {
      truncated = true;
      hasDropped = true;
      break;
    }
    totalBytes += bytes;
    if (bytes > MAX_DIFF_TEXT_BYTES) {
      truncated = true;
      hasDropped = true;
      continue;
    }
    const file = patchFileDiff(context, entry, diff);
    if (!file) continue;
    if (files.length === MAX_DIFF_FILES) {
      truncated = true;
      break;
    }
    files.push(file);
  }
  return files.length > 0 || hasDropped ? toolDiffRecord(context, "apply_patch", "hunks", files, truncated) : undefined;
}

function patchOperationKind(entry: PlainRecord): DiffOperation | undefined {
  const type = firstFilledText(entry["type"])?.toLowerCase();
  const isMove = firstFilledText(entry["movePath"]) !== undefined;
  switch (type) {
    case undefined:
    case "update":
      return isMove ? "move" : "modify";
    case "move":
      return isMove ? "move" : undefined;
    case "add":
    case "delete":
      return isMove ? undefined : type;
    default:
      return undefined;
  }
}

interface PatchTarget {
  readonly directory: string;
  readonly operation: DiffOperation;
  readonly source: string;
  readonly destination: string | undefined;
}

function patchFileDiff(
  { directory }: ToolCallDiffContext,
  entry: PlainRecord,
  diffText: string,
): ToolCallDiffFile | undefined {
  const operation = patchOperationKind(entry);
  const { movePath, filePath, absolutePath } = entry;
  const isAcceptable = (path: unknown) => path === undefined || path === null || acceptedDiffPath(path) !== undefined;
  if (!operation || ![movePath, filePath, absolutePath].every(isAcceptable)) return undefined;
  const source = sameWorkspacePath(directory, filePath, absolutePath);
  if (source === undefined) return undefined;
  const target = acceptedDiffPath(movePath);
  const destination = target && resolveDiffPath(directory, target);
  const path = destination ?? source;
  const hunks = parseUnifiedDiff(diffText);
  if (!isAcceptedPatchText(diffText, hunks, { directory, operation, source, destination })) return undefined;
  const changes = countFileDiffChanges({ file: path, hunks });
  if (!isConsistentPatchOperation(operation, changes, hunks)) return undefined;
  return { path, operation, ...changes, hunks, canOpen: false };
}

function isConsistentPatchOperation(
  operation: DiffOperation,
  { additions, deletions }: { readonly additions: number; readonly deletions: number },
  hunks: readonly DiffHunk[],
): boolean {
  if (operation === "add") return deletions === 0 && hunks.every(({ oldLines }) => oldLines === 0);
  if (operation === "delete") return additions === 0 && hunks.every(({ newLines }) => newLines === 0);
  return true;
}

const NO_FILE = "/dev/null";
const HUNK_HEADER = /^@@ -\d+(?:,\d+)? \+\d+(?:,\d+)? @@/;
const NO_NEWLINE = "\\ No newline at end of file";

function patchHeaderPath(header: string): string {
  const path = header.split("\t", 1)[0]?.trim() ?? "";
  return path === NO_FILE ? path : path.replace(/^[ab]\//, "");
}

function areHeadersOf(target: PatchTarget, oldHeader: string, newHeader: string): boolean {
  const { directory, operation, source, destination } = target;
  const names = (header: string, path: string | undefined) => {
    const named = patchHeaderPath(header);
    return path !== undefined && named !== NO_FILE && resolveDiffPath(directory, named) === path;
  };
  switch (operation) {
    case "add":
      return patchHeaderPath(oldHeader) === NO_FILE && names(newHeader, source);
    case "delete":
      return names(oldHeader, source) && patchHeaderPath(newHeader) === NO_FILE;
    case "move":
      return names(oldHeader, source) && (names(newHeader, source) || names(newHeader, destination));
    case "modify":
      return names(oldHeader, source) && names(newHeader, source);
  }
}

/** Reads the text line by line: whatever isn't a header or a hunk that fits the record refuses it. */
function isAcceptedPatchText(text: string, hunks: readonly DiffHunk[], target: PatchTarget): boolean {
  const lines = text.replaceAll("\r\n", "\n").split("\n");
  let at = 0;
  const hasIndex = lines[0]?.startsWith("Index: ") === true;
  if (hasIndex) {
    const indexed = patchHeaderPath(lines[0]?.slice("Index: ".length) ?? "");
    if (resolveDiffPath(target.directory, indexed) !== target.source || !/^=+$/.test(lines[1] ?? "")) return false;
    at = 2;
  }
  if (lines[at]?.startsWith("--- ")) {
    const newHeader = lines[at + 1];
    if (!newHeader?.startsWith("+++ ")) return false;
    if (!areHeadersOf(target, lines[at]?.slice(4) ?? "", newHeader.slice(4))) return false;
    at += 2;
  } else if (hasIndex) {
    return false;
  }
  if (!lines[at]?.startsWith("@@")) return false;

  let headers = 0;
  let isAfterContent = false;
  for (; at < lines.length; at += 1) {
    const line = lines[at] ?? "";
    if (HUNK_HEADER.test(line)) {
      headers += 1;
      isAfterContent = false;
    } else if (line === "") {
      if (at !== lines.length - 1) return false;
    } else if (line === NO_NEWLINE) {
      if (!isAfterContent) return false;
      isAfterContent = false;
    } else if (/^[ +-]/.test(line)) {
      isAfterContent = true;
    } else {
      return false;
    }
  }
  return headers > 0 && headers === hunks.length && hunks.every(isValidPatchHunk);
}

/** The lines are as many as the header says. */
function isValidPatchHunk(hunk: DiffHunk): boolean {
  const { oldStart, oldLines, newStart, newLines } = hunk;
  if (![oldStart, oldLines, newStart, newLines].every((count) => Number.isSafeInteger(count) && count >= 0))
    return false;
  let oldCount = 0;
  let newCount = 0;
  let isAfterContent = false;
  for (const line of hunk.lines) {
    const isMarker = line.startsWith("\\");
    if (isMarker ? !isAfterContent : !/^[ +-]/.test(line)) return false;
    isAfterContent = !isMarker;
    if (/^[ -]/.test(line)) oldCount += 1;
    if (/^[ +]/.test(line)) newCount += 1;
  }
  return oldCount === oldLines && newCount === newLines;
}
