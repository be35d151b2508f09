import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { copyFile, lstat, mkdtemp, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DiffHunk, FileStatusEntry } from "@ostrel/protocol/engine";
import { HttpError, type Routes, requiredText } from "./http";
import type { EventHub } from "./hub";
import { entryInside, relativeTo } from "./paths";
import type { FolderWatch } from "./watch";
import { git, hasRepository, repositoryRoot, untilUnlocked } from "./workspace";

const MAX_HUNKS = 64;
const MAX_HUNK_LINES = 20_000;
/** Leaves room for the rest of an answer of at most 128 KiB. */
const MAX_PREVIEW_BYTES = 120 * 1024;
const MAX_SOURCE_BYTES = 8 * 1024 * 1024;
const PLAIN_DIFF = ["diff", "--no-ext-diff", "--no-textconv", "--no-color", "--no-renames", "--relative"];

interface DiffPreview {
  version: 1;
  file: string;
  truncated: boolean;
  binary?: boolean;
  newLineCount?: number;
  revision?: string;
  reason?: "source-limit" | "preview-limit" | "binary" | "unsupported" | "missing";
  hunks: DiffHunk[];
}

/** What the working tree is compared with: the last commit, or nothing before the first one. */
async function baseOf(directory: string): Promise<string> {
  const head = await git(directory, ["rev-parse", "--verify", "--quiet", "HEAD"], { okCodes: [1] });
  return head.trim() || (await git(directory, ["hash-object", "-t", "tree", "--stdin"], { input: "" })).trim();
}

/** The lines of further new files aren't counted: reading them all would hold up the answer. */
const MAX_COUNTED_FILES = 1_000;

/** The text's lines; null for a file that is no text or too large to count. */
async function countLines(path: string): Promise<number | null> {
  const found = await lstat(path).catch(() => undefined);
  if (found?.isSymbolicLink()) return 1;
  if (!found?.isFile() || found.size > MAX_SOURCE_BYTES) return null;
  // The user may not be allowed to read it.
  const text = await readFile(path, "latin1").catch(() => null);
  if (text === null || text.includes("\0")) return null;
  return text === "" ? 0 : text.split("\n").length - (text.endsWith("\n") ? 1 : 0);
}

/** The changes of all files, or of those that `paths` names. */
async function listChanges(directory: string, base: string, paths: string[] = []): Promise<FileStatusEntry[]> {
  const compare = [...PLAIN_DIFF, "--ignore-submodules=all", "-z"];
  const [names, numbers, others] = await Promise.all([
    git(directory, [...compare, "--name-status", base, "--", ...paths]),
    // Counting lines needs the old texts, which a partial clone may lack: then the files are listed without counts.
    git(directory, [...compare, "--numstat", base, "--", ...paths]).catch(() => ""),
    git(directory, ["ls-files", "-z", "--others", "--exclude-standard", "--", ...paths]),
  ]);
  const entries = new Map<string, FileStatusEntry>();
  const fields = names.split("\0");
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const path = fields[index + 1] ?? "";
    const letter = fields[index];
    const status = letter === "A" ? "added" : letter === "D" ? "deleted" : "modified";
    entries.set(path, { path, status, added: null, removed: null });
  }
  for (const line of numbers.split("\0")) {
    const [, added, removed, path = ""] = /^(\S+)\t(\S+)\t(.+)$/s.exec(line) ?? [];
    const entry = entries.get(path);
    // Binary files have "-" in place of numbers.
    if (entry && added !== "-") Object.assign(entry, { added: Number(added), removed: Number(removed) });
  }
  // Left out: nested repositories, which git lists as folders, and committed files that are only missing in the index.
  const added = others.split("\0").filter((path) => path !== "" && !path.endsWith("/") && !entries.has(path));
  // One after the other: thousands of new files at once would use up the program's file handles.
  for (const [index, path] of added.entries()) {
    const lines = index < MAX_COUNTED_FILES ? await countLines(join(directory, path)) : null;
    entries.set(path, { path, status: "added", added: lines, removed: 0 });
  }
  return [...entries.values()].sort((a, b) => (a.path < b.path ? -1 : 1));
}

/** Reads the hunks of one file out of a unified diff, as many as fit into an answer. */
function readHunks(diff: string): { hunks: DiffHunk[]; cut: boolean } {
  const hunks: DiffHunk[] = [];
  let bytes = 0;
  // A file that has become a link comes as two, each with a head of its own.
  for (const piece of diff.split(/^(?=@@ |diff --git )/m)) {
    if (!piece.startsWith("@@ ")) continue;
    const [head = "", ...lines] = piece.replace(/\n$/, "").split("\n");
    const [, oldStart, oldLines = "1", newStart, newLines = "1"] =
      /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(head) ?? [];
    bytes += Buffer.byteLength(JSON.stringify(lines)) + 100;
    if (hunks.length === MAX_HUNKS || lines.length > MAX_HUNK_LINES || bytes > MAX_PREVIEW_BYTES) {
      return { hunks, cut: true };
    }
    hunks.push({
      oldStart: Number(oldStart),
      oldLines: Number(oldLines),
      newStart: Number(newStart),
      newLines: Number(newLines),
      lines,
    });
  }
  return { hunks, cut: false };
}

async function previewDiff(directory: string, file: string): Promise<DiffPreview> {
  const preview: DiffPreview = { version: 1, file, truncated: false, hunks: [] };
  // A page asks for many of these at a time, so each runs as few programs as it can.
  const base = await baseOf(directory).catch(() => undefined);
  if (base === undefined) return { ...preview, reason: "unsupported" };
  const path = await entryInside(directory, file);
  const name = relativeTo(directory, path);
  const found = await lstat(path).catch(() => undefined);
  if (found && found.size > MAX_SOURCE_BYTES) return { ...preview, truncated: true, reason: "source-limit" };
  // Matches the file alone, not the former files of a folder whose place it has taken.
  const exactly = [`:(literal)${name}`, `:(exclude,literal)${name}/`];
  const compare = [...PLAIN_DIFF, "--ignore-submodules=all", base, "--", ...exactly];
  const diff =
    (await git(directory, compare, { environment: { GIT_LITERAL_PATHSPECS: "0" } })) ||
    (await diffOfNewFile(directory, name));
  if (diff === "") return { ...preview, reason: "missing" };
  const revision = createHash("sha256").update(diff).digest("hex");
  if (/^Binary files .* differ$/m.test(diff)) {
    return { ...preview, revision, binary: true, reason: "binary" };
  }
  const { hunks, cut } = readHunks(diff);
  const lines = /^deleted file mode /m.test(diff) ? 0 : await countLines(path);
  return {
    ...preview,
    revision,
    hunks,
    truncated: cut,
    ...(cut ? { reason: "preview-limit" as const } : {}),
    ...(lines === null ? {} : { newLineCount: lines }),
  };
}

/** Git doesn't compare what it doesn't know yet. */
async function diffOfNewFile(directory: string, name: string): Promise<string> {
  const isNew =
    (await git(directory, ["ls-files", "-z", "--others", "--exclude-standard", "--", name])) === `${name}\0`;
  const compare = [...PLAIN_DIFF.slice(0, 4), "--no-index", "--", "/dev/null", name];
  return isNew ? git(directory, compare, { okCodes: [1] }) : "";
}

/** The named paths as git takes them. Each must lie in the workspace. */
async function readPaths(directory: string, paths: unknown): Promise<string[]> {
  if (!Array.isArray(paths) || paths.length === 0) throw new HttpError(400, "paths must name files");
  return Promise.all(
    paths.map(async (path) => {
      if (typeof path !== "string" || path === "") throw new HttpError(400, "paths must name files");
      return relativeTo(directory, await entryInside(directory, path));
    }),
  );
}

/** With more names the command line would grow too long, and git too slow: then all files are listed. */
const MAX_NAMED_FILES = 500;

/** The changes of exactly these files. Git also lists what lies in a folder of the same name: that is left out. */
async function changesOf(directory: string, base: string, paths: string[]): Promise<FileStatusEntry[]> {
  const wanted = new Set(paths);
  const changes = await listChanges(directory, base, paths.length > MAX_NAMED_FILES ? [] : paths);
  return changes.filter(({ path }) => wanted.has(path));
}

/** The paths as git reads them from its standard input, where they may be any number. */
const pathList = (changes: FileStatusEntry[]) => changes.map(({ path }) => `${path}\0`).join("");

/** Merges and cherry-picks: what git keeps of one that hasn't ended, and the command that forgets it. */
const UNFINISHED = { MERGE_HEAD: "merge", CHERRY_PICK_HEAD: "cherry-pick", REVERT_HEAD: "revert" };

async function unfinishedOperation(directory: string): Promise<string | undefined> {
  for (const [reference, command] of Object.entries(UNFINISHED)) {
    if (await git(directory, ["rev-parse", "--verify", "--quiet", reference], { okCodes: [1] })) return command;
  }
  return undefined;
}

/** Copies the index with its times: git compares the texts of files that aren't older than their index. */
async function copyIndex(from: string, to: string): Promise<void> {
  const { atimeMs, mtimeMs } = await stat(from);
  await copyFile(from, to);
  await utimes(to, atimeMs / 1000, Math.floor(mtimeMs) / 1000);
}

/**
 * Writes the project's index as git does: a copy called `index.lock` keeps other programs from writing it, and takes
 * its place at the end. A change that fails leaves the index as it was.
 */
async function changeIndex(directory: string, change: (copy: string) => Promise<void>): Promise<void> {
  const asked = ["rev-parse", "--path-format=absolute", "--git-path", "index"];
  const index = (await git(directory, asked)).replace(/\n$/, "");
  const copy = `${index}.lock`;
  await untilUnlocked(() => writeFile(copy, "", { flag: "wx" })).catch((error: Error) => {
    throw new HttpError(409, `The index can't be locked: ${error.message}`);
  });
  try {
    if (existsSync(index)) await copyIndex(index, copy);
    else await git(directory, ["read-tree", "--empty"], { environment: { GIT_INDEX_FILE: copy } });
    await change(copy);
    // On Windows another program may be reading it.
    await untilUnlocked(() => rename(copy, index));
  } catch (error) {
    await rm(copy, { force: true });
    throw error;
  }
}

/**
 * Commits the files as they are listed, whatever else is staged. Git's own way to commit named files would take a file
 * in again that has left the index but not the disk, so the commit is made from an index of its own.
 */
async function commit(directory: string, message: string, paths: string[] | undefined, signal: AbortSignal) {
  const folder = await mkdtemp(join(tmpdir(), "orvane-commit-"));
  // Hooks may name files by patterns.
  const environment = { GIT_INDEX_FILE: join(folder, "index"), GIT_LITERAL_PATHSPECS: "0" };
  const options = { environment, signal };
  try {
    // The changes are read only now: an earlier commit, which this one has waited for, may have altered them.
    await changeIndex(directory, async (copy) => {
      const base = await baseOf(directory);
      const changes = await committable(directory, base, paths);
      const gone = pathList(changes.filter(({ status }) => status === "deleted"));
      const there = pathList(changes.filter(({ status }) => status !== "deleted"));
      await copyIndex(copy, environment.GIT_INDEX_FILE);
      await git(directory, ["read-tree", "-i", "-m", base], options);
      await git(directory, ["update-index", "-z", "--force-remove", "--stdin"], { input: gone, ...options });
      await git(directory, ["update-index", "-z", "--add", "--replace", "--stdin"], { input: there, ...options });
      await git(directory, ["commit", "--quiet", "-m", message], options).catch(async (error) => {
        // If git was ended while a hook ran after the commit, the commit has been made all the same.
        if ((await baseOf(directory)) === base) throw error;
      });
      // The index takes these files from the commit, not from the disk: a hook or a build may have changed them since.
      const root = (await repositoryRoot(directory)) ?? directory;
      const committed = await git(root, ["diff-tree", "-r", "-z", base, "HEAD"]);
      // Of each file its new mode and text; mode 0 removes it.
      const input = committed.replace(/:\d+ (\d+) \w+ (\w+) \w\0([^\0]*\0)/g, "$1 $2\t$3");
      const own = { environment: { GIT_INDEX_FILE: copy } };
      await git(root, ["update-index", "-z", "--index-info"], { input, ...own });
      await git(root, ["update-index", "-q", "--refresh"], own);
    });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The changes of these files, or all; refused while git waits for the user to end something. */
async function committable(directory: string, base: string, paths?: string[]): Promise<FileStatusEntry[]> {
  const operation = await unfinishedOperation(directory);
  if (operation) throw new HttpError(409, `A ${operation} is in progress: end it with git first`);
  // Files in conflict, as in a rebase or after a stash, hold the texts of both sides with git's marks between them.
  const [unmerged] = (await git(directory, ["diff", "--name-only", "--diff-filter=U", "-z"])).split("\0");
  if (unmerged) throw new HttpError(409, `${unmerged} is in conflict: resolve it with git first`);
  const changes = await (paths ? changesOf(directory, base, paths) : listChanges(directory, base));
  if (changes.length === 0) throw new HttpError(409, "These files have no changes");
  return changes;
}

/**
 * The commit's entries of these files, for the index. `restore` would compare each name with all files, which takes
 * minutes for 100,000 names.
 */
async function entriesOf(directory: string, base: string, files: FileStatusEntry[]): Promise<string> {
  const wanted = new Set(files.map(({ path }) => path));
  const named = wanted.size > MAX_NAMED_FILES ? [] : wanted;
  const entries = (await git(directory, ["ls-tree", "-r", "-z", base, "--", ...named])).split("\0");
  // The index names them from the repository's root.
  const prefix = (await git(directory, ["rev-parse", "--show-prefix"])).replace(/\n$/, "");
  return entries
    .map((entry) => entry.split(/\t(.*)/s))
    .map(([about, path = ""]) => (wanted.has(path) ? `${about}\t${prefix}${path}\0` : ""))
    .join("");
}

async function discard(directory: string, paths: string[]): Promise<void> {
  const base = await baseOf(directory);
  const changed = await changesOf(directory, base, paths);
  const added = changed.filter(({ status }) => status === "added");
  const known = changed.filter(({ status }) => status !== "added");
  const change = (args: string[], input: string) => untilUnlocked(() => git(directory, args, { input }));
  // New files first: one may stand where a folder was, or in a folder that has taken a file's place.
  await change(["update-index", "-z", "--force-remove", "--stdin"], pathList(added));
  await Promise.all(added.map(async ({ path }) => rm(await entryInside(directory, path), { force: true })));
  if (known.length > 0) {
    await change(["update-index", "-z", "--index-info"], await entriesOf(directory, base, known));
    await change(["checkout-index", "-z", "--force", "--index", "--stdin"], pathList(known));
  }
  // Else the next commit would count as the merge, without any of the other branch's work.
  const operation = await unfinishedOperation(directory);
  const root = operation && (await repositoryRoot(directory));
  if (root && (await listChanges(root, base)).length === 0) await git(directory, [operation, "--quit"]);
}

export interface Changes {
  routes: Routes;
  /** Ends the commits that are under way; each has happened whole or not at all. */
  end(): Promise<void>;
}

export function createChanges(hub: EventHub, watch: FolderWatch): Changes {
  const ending = new AbortController();
  const commits = new Set<Promise<void>>();

  const routes: Routes = {
    "GET /file/status": async ({ directory }) => {
      // Fails when git can't tell: an empty list would say that nothing has changed.
      if (!(await hasRepository(directory))) return [];
      await watch.readBranch(directory);
      const changes = await listChanges(directory, await baseOf(directory));
      await watch.compare(
        directory,
        changes.map(({ path }) => path),
      );
      return changes;
    },
    "GET /file/diff": ({ directory, query }) => previewDiff(directory, query.get("path") ?? ""),
    "POST /experimental/git/commit": async ({ directory, body }) => {
      const message = requiredText(body, "message").trim();
      if (message === "") throw new HttpError(400, "The commit needs a message");
      const paths = body.paths === undefined ? undefined : await readPaths(directory, body.paths);
      const committing = commit(directory, message, paths, ending.signal);
      commits.add(committing);
      await committing.finally(() => commits.delete(committing));
      hub.publish(directory, "file.edited", {});
      // Without a branch the commit is shown in its place.
      await watch.readBranch(directory);
      return { hash: (await git(directory, ["rev-parse", "HEAD"])).trim() };
    },
    "POST /experimental/git/discard": async ({ directory, body }) => {
      const paths = await readPaths(directory, body.paths);
      await discard(directory, paths);
      for (const file of paths) hub.publish(directory, "file.edited", { file });
      return true;
    },
  };

  return {
    routes,
    async end() {
      ending.abort();
      await Promise.allSettled(commits);
    },
  };
}
