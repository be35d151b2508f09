import type { FileStatusEntry, TurnFileDiff } from "@ostrel/protocol/engine";
import { normalizeChangedFilePath } from "../../util/paths";
import { compareInLanguage, searchable } from "../../util/text";

/** Change records of many sources as one list of files, or as a tree. */
export interface FileChangeEntry {
  /** For an uncommitted file exactly as git writes it, else as `normalizeChangedFilePath` spells it. */
  readonly path: string;
  readonly additions?: number;
  readonly deletions?: number;
  /** git couldn't count, as with binary files. */
  readonly countsUnavailable?: true;
  readonly status?: string;
}

export interface FileChangeSummary {
  /** Each file once, sorted by path. */
  readonly files: readonly FileChangeEntry[];
  readonly changeCount: number;
  readonly additions: number;
  readonly deletions: number;
  readonly countsUnavailable?: true;
}

/** A count from outside as a whole number, 0 at least. */
export function cleanCount(value: number | undefined): number {
  return value !== undefined && value > 0 && Number.isFinite(value) ? Math.trunc(value) : 0;
}

/** Sums up records of the agent's work, which spell the same path in several ways. */
export function summarizeFileChanges(changes: readonly FileChangeEntry[], directory?: string): FileChangeSummary {
  return sumFileChanges(
    changes.map((change) => ({ ...change, path: normalizeChangedFilePath(change.path, directory) })),
  );
}

/** Sums up git's list. Blanks and backslashes there are part of a name: "a" and " a" are two files. */
export function summarizeFileStatus(entries: readonly FileStatusEntry[]): FileChangeSummary {
  return sumFileChanges(entries.map(fileStatusToChange));
}

/** Sums up changes whose paths are spelled alike already. */
export function sumFileChanges(changes: readonly FileChangeEntry[]): FileChangeSummary {
  const files = mergeChanges(changes);
  let additions = 0;
  let deletions = 0;
  for (const file of files) {
    additions += file.additions ?? 0;
    deletions += file.deletions ?? 0;
  }
  const countsUnavailable = files.some((file) => file.countsUnavailable);
  return {
    files,
    changeCount: files.length,
    additions,
    deletions,
    ...(countsUnavailable && { countsUnavailable }),
  };
}

/** A file that is reported twice counts once, with the larger numbers: both reports tell of the same change. */
function mergeChanges(changes: readonly FileChangeEntry[]): FileChangeEntry[] {
  const byPath = new Map<string, FileChangeEntry>();
  for (const change of changes) {
    if (change.path !== "") byPath.set(change.path, mergeChange(byPath.get(change.path), change));
  }
  return [...byPath.values()].sort((a, b) => compareInLanguage(a.path, b.path));
}

function mergeChange(known: FileChangeEntry | undefined, change: FileChangeEntry): FileChangeEntry {
  const status = mergeStatus(known?.status, change.status);
  const countsUnavailable = known?.countsUnavailable ?? change.countsUnavailable;
  return {
    path: change.path,
    additions: Math.max(cleanCount(known?.additions), cleanCount(change.additions)),
    deletions: Math.max(cleanCount(known?.deletions), cleanCount(change.deletions)),
    ...(countsUnavailable && { countsUnavailable }),
    ...(status !== undefined && { status }),
  };
}

function mergeStatus(older: string | undefined, newer: string | undefined): string | undefined {
  return ["deleted", "added"].find((status) => older === status || newer === status) ?? newer ?? older;
}

export function summarizeFileDiffs(diffs: readonly TurnFileDiff[], directory: string): FileChangeSummary {
  return summarizeFileChanges(
    diffs.map(({ file, additions, deletions, before, after }) => ({
      path: file,
      status: statusOfTexts(before, after),
      ...(additions !== undefined && { additions }),
      ...(deletions !== undefined && { deletions }),
    })),
    directory,
  );
}

function statusOfTexts(before: string | undefined, after: string | undefined): string {
  if (before === undefined || after === undefined || (before === "") === (after === "")) return "modified";
  return before === "" ? "added" : "deleted";
}

export function fileStatusToChange({ path, status, added = null, removed = null }: FileStatusEntry): FileChangeEntry {
  return {
    path,
    status,
    ...(added !== null && { additions: added }),
    ...(removed !== null && { deletions: removed }),
    ...((added === null || removed === null) && { countsUnavailable: true }),
  };
}

export function filterChangedFiles(files: readonly FileChangeEntry[], query: string): FileChangeEntry[] {
  const wanted = searchable(normalizeChangedFilePath(query));
  return files.filter(({ path }) => searchable(normalizeChangedFilePath(path)).includes(wanted));
}

// As a tree

export type ChangedFileTreeNode = ChangedDirectoryNode | ChangedFileNode;

export interface ChangedDirectoryNode {
  readonly type: "directory";
  readonly name: string;
  readonly path: string;
  /** Of all files below, when they agree; "modified" when they don't. */
  readonly status?: string;
  readonly children: readonly ChangedFileTreeNode[];
}

export interface ChangedFileNode {
  readonly type: "file";
  readonly name: string;
  readonly path: string;
  readonly status?: string;
  readonly file: FileChangeEntry;
}

interface Folder {
  readonly folders: Map<string, Folder>;
  readonly files: ChangedFileNode[];
}

export function buildChangedFileTree(changes: readonly FileChangeEntry[]): ChangedFileTreeNode[] {
  const root: Folder = { folders: new Map(), files: [] };
  for (const file of mergeChanges(changes)) {
    const segments = file.path.split("/").filter((segment) => segment !== "");
    const name = segments.pop();
    if (name === undefined) continue;
    let folder = root;
    for (const segment of segments) {
      const next: Folder = folder.folders.get(segment) ?? { folders: new Map(), files: [] };
      folder.folders.set(segment, next);
      folder = next;
    }
    const { path, status } = file;
    folder.files.push({ type: "file", name, path, file, ...(status !== undefined && { status }) });
  }
  return listNodes(root, "");
}

/** Folders first. */
function listNodes({ folders, files }: Folder, prefix: string): ChangedFileTreeNode[] {
  const directories = [...folders]
    .sort(([a], [b]) => compareInLanguage(a, b))
    .map(([name, folder]): ChangedDirectoryNode => {
      const path = prefix + name;
      const children = listNodes(folder, `${path}/`);
      const statuses = new Set(children.flatMap((child) => child.status ?? []));
      const status = statuses.size > 1 ? "modified" : [...statuses][0];
      return { type: "directory", name, path, children, ...(status !== undefined && { status }) };
    });
  return [...directories, ...files];
}
