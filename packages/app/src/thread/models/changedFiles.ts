import type { DiffHunk, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { workspaceRelativePath } from "../../util/paths";
import type { ToolFileDiff } from "./diffs";
import { toolFields } from "./records";
import { FILE_MUTATION_TOOL_NAMES, reportedPatchFiles, toolPartFileDiffs } from "./toolDiffs";
import { buildToolView } from "./toolView";

/** The files of the workspace that a tool call has changed. Files outside are left out. */
export interface ChangedFile {
  /** Relative to the workspace. */
  readonly path: string;
  readonly additions?: number;
  readonly deletions?: number;
}

export interface WorkspaceFileDiff extends ChangedFile {
  readonly hunks: readonly DiffHunk[];
}

export function workspaceFileDiffsOfToolPart(directory: string, part: ToolPart): WorkspaceFileDiff[] {
  // Read through the view, which keeps the diffs as long as the part lives: the shared cache is too small for a long
  // turn.
  const view = buildToolView(part, directory);
  const diffs = view.kind === "tool" ? view.files : [];
  const [first] = diffs;
  if (!first) return [];
  const { input, metadata } = toolFields(part);
  if (part.tool === "apply_patch") {
    const reported = reportedPatchFiles(metadata);
    if (reported.length === 0) return diffs.flatMap((diff) => fileDiff(directory, diff.file, diff));
    return reported.flatMap((file, index) => {
      const diff = diffs[index];
      return diff ? fileDiff(directory, reportedPath(file), { ...diff, ...finiteCounts(file) }) : [];
    });
  }
  if (!FILE_MUTATION_TOOL_NAMES.has(part.tool)) return [];
  const { filePath } = input;
  return fileDiff(directory, isNonBlankText(filePath) ? filePath : first.file, first);
}

/** Like `workspaceFileDiffsOfToolPart`, but without hunks: cheaper, where the call names its files. */
export function changedFilesOfToolPart(directory: string, part: ToolPart): ChangedFile[] {
  if (!FILE_MUTATION_TOOL_NAMES.has(part.tool)) return [];
  const { input, metadata } = toolFields(part);
  const { files } = metadata;
  if (part.tool === "apply_patch") {
    if (Array.isArray(files) && files.length > 0) {
      return files
        .filter(isPlainRecord)
        .flatMap((file) => changedFile(directory, reportedPath(file), finiteCounts(file)));
    }
    return toolPartFileDiffs(part).flatMap((diff) => changedFile(directory, diff.file, diff));
  }
  const { filePath } = input;
  if (isNonBlankText(filePath)) {
    const counts = part.tool === "edit" ? finiteCounts(asPlainRecord(metadata["filediff"])) : {};
    return changedFile(directory, filePath, counts);
  }
  const [first] = toolPartFileDiffs(part);
  return first ? changedFile(directory, first.file, first) : [];
}

type Counts = Pick<ToolFileDiff, "additions" | "deletions">;

function changedFile(directory: string, file: string | undefined, counts: Counts): ChangedFile[] {
  const path = file === undefined ? undefined : workspaceRelativePath(directory, file);
  if (path === undefined) return [];
  const { additions, deletions } = counts;
  return [{ path, ...(additions !== undefined && { additions }), ...(deletions !== undefined && { deletions }) }];
}

function fileDiff(directory: string, file: string | undefined, diff: ToolFileDiff): WorkspaceFileDiff[] {
  return changedFile(directory, file, diff).map((changed) => ({ ...changed, hunks: diff.hunks }));
}

/** Where a patched file is now. */
function reportedPath(file: PlainRecord): string | undefined {
  return [file["movePath"], file["filePath"], file["absolutePath"], file["relativePath"]].find(isNonBlankText);
}

function finiteCounts(report: PlainRecord | undefined): Counts {
  const { additions, deletions } = report ?? {};
  return {
    ...(Number.isFinite(additions) && { additions: Number(additions) }),
    ...(Number.isFinite(deletions) && { deletions: Number(deletions) }),
  };
}
