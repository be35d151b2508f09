import type { ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { computeDiffHunks, parseUnifiedDiff, type ToolFileDiff } from "./diffs";
import { numberField, type ToolFields, textField, toolFields } from "./records";

/** The file changes of one tool call, from what the engine reports or, without a report, from the call's input. */

/** Exact names of the tools that change files. */
export const FILE_MUTATION_TOOL_NAMES: ReadonlySet<string> = new Set(["edit", "write", "apply_patch"]);

export function toolPartFileDiffs(part: ToolPart): ToolFileDiff[] {
  switch (part.tool) {
    case "edit":
      return editDiffs(toolFields(part));
    case "write":
      return writeDiffs(toolFields(part));
    case "apply_patch": {
      const reported = patchMetadataFileDiffs(part);
      const patch = textField(toolFields(part).input, "patchText");
      return reported.length > 0 || !patch ? reported : parseApplyPatchText(patch);
    }
    default:
      return [];
  }
}

function editDiffs({ title, input, metadata }: ToolFields): ToolFileDiff[] {
  const report = asPlainRecord(metadata["filediff"]);
  const inputFile = textField(input, "filePath");
  const before = textField(report, "before");
  const after = textField(report, "after");
  if (before !== undefined && after !== undefined) {
    const file = title ?? textField(report, "file") ?? inputFile ?? "Edited file";
    return [{ file, hunks: computeDiffHunks(file, before, after), ...reportedCounts(report) }];
  }
  const oldText = textField(input, "oldString");
  const newText = textField(input, "newString");
  if (oldText === undefined || newText === undefined) return [];
  const file = title ?? inputFile ?? "Edited file";
  return [{ file, hunks: computeDiffHunks(file, oldText, newText) }];
}

function writeDiffs({ title, input }: ToolFields): ToolFileDiff[] {
  const content = textField(input, "content");
  if (content === undefined) return [];
  const file = title ?? textField(input, "filePath") ?? "Written file";
  return [{ file, hunks: computeDiffHunks(file, "", content) }];
}

export function reportedCounts(report: PlainRecord | undefined): Pick<ToolFileDiff, "additions" | "deletions"> {
  const additions = numberField(report, "additions");
  const deletions = numberField(report, "deletions");
  return { ...(additions !== undefined && { additions }), ...(deletions !== undefined && { deletions }) };
}

/** What a patch call reports: a diff for each file, or one for all. */
function patchMetadataFileDiffs(part: ToolPart): ToolFileDiff[] {
  const { metadata, title } = toolFields(part);
  const diffs = reportedPatchFiles(metadata).map(
    (file): ToolFileDiff => ({
      file: textField(file, "relativePath") ?? textField(file, "filePath") ?? "Patch",
      hunks: parseUnifiedDiff(textField(file, "diff") ?? ""),
      ...reportedCounts(file),
    }),
  );
  if (diffs.length > 0) return diffs;
  const diff = textField(metadata, "diff");
  return diff ? [{ file: title ?? "Patch", hunks: parseUnifiedDiff(diff) }] : [];
}

/** The reported files that come with a diff: the n-th of them belongs to the n-th file diff of the call. */
export function reportedPatchFiles(metadata: PlainRecord): PlainRecord[] {
  const { files } = metadata;
  return Array.isArray(files) ? files.filter(isPlainRecord).filter((file) => textField(file, "diff")) : [];
}

// The patch that the agent wrote

interface PatchFile {
  readonly name: string;
  readonly mode: string;
  readonly before: string[];
  readonly after: string[];
  chunks: number;
}

/** An excerpt of each file: changed lines with their context, chunks apart by "…". Line numbers count in the excerpt. */
export function parseApplyPatchText(text: string): ToolFileDiff[] {
  const files: PatchFile[] = [];
  for (const line of text.replaceAll("\r\n", "\n").split("\n")) {
    const header = /^\*\*\* (Add|Update|Delete) File:(.*)$/.exec(line);
    const name = header?.[2]?.trim();
    if (name) files.push({ name, mode: header?.[1] ?? "", before: [], after: [], chunks: 0 });
    else if (!line.startsWith("***")) readPatchLine(files.at(-1), line);
  }
  return files.map(({ name, mode, before, after }) => ({
    file: name,
    hunks: computeDiffHunks(name, before.join("\n"), after.join("\n")),
    ...(mode === "Delete" && { note: "Deleted content is available when the tool completes." }),
  }));
}

function readPatchLine(file: PatchFile | undefined, line: string): void {
  if (!file) return;
  const share = (text: string) => {
    file.before.push(text);
    file.after.push(text);
  };
  if (line.startsWith("@@")) {
    if (file.chunks > 0) share("…");
    file.chunks += 1;
    const place = line.slice(2).trim();
    if (place !== "") share(place);
    return;
  }
  const rest = line.slice(1);
  if (file.mode === "Delete") return;
  if (line.startsWith("+")) file.after.push(rest);
  else if (file.mode === "Add") return;
  else if (line.startsWith("-")) file.before.push(rest);
  else if (line.startsWith(" ")) share(rest);
}
