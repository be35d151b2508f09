import { createHash } from "node:crypto";
import { lstat, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { DiffHunk, FileStatusEntry } from "@ostrel/protocol/engine";
import { HttpError, type Routes, requiredText } from "./http";
import type { EventHub } from "./hub";
import { entryInside, relativeTo } from "./paths";
import { git, repositoryRoot } from "./workspace";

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

const isFolder = async (path: string) => (await lstat(path).catch(() => undefined))?.isDirectory() === true;

/** The text's lines; null for a file that is no text or too large to count. */
async function countLines(path: string): Promise<number | null> {
  const found = await lstat(path).catch(() => undefined);
  if (found?.isSymbolicLink()) return 1;
  if (!found?.isFile() || found.size > MAX_SOURCE_BYTES) return null;
  const text = await readFile(path, "latin1");
  if (text.includes("\0")) return null;
  return text === "" ? 0 : text.split("\n").length - (text.endsWith("\n") ? 1 : 0);
}

/** Of all files, or of those that are named. */
async function listChanges(directory: string, base: string, paths: string[] = []): Promise<FileStatusEntry[]> {
  const compare = [...PLAIN_DIFF, "--ignore-submodules=all", "-z"];
  const [names, numbers, others] = await Promise.all([
    git(directory, [...compare, "--name-status", base, "--", ...paths]),
    git(directory, [...compare, "--numstat", base, "--", ...paths]),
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
  // One after the other: thousands of new files at once would use up the program's file handles.
  for (const path of others.split("\0")) {
    // A repository inside this one comes as a folder. A committed file that has only left the index isn't new.
    if (path === "" || path.endsWith("/") || entries.has(path)) continue;
    entries.set(path, { path, status: "added", added: await countLines(join(directory, path)), removed: 0 });
  }
  return [...entries.values()].sort((a, b) => (a.path < b.path ? -1 : 1));
}

/** Reads the hunks of one file out of a unified diff, as many as fit into an answer. */
function readHunks(diff: string): { hunks: DiffHunk[]; cut: boolean } {
  const hunks: DiffHunk[] = [];
  let bytes = 0;
  for (const piece of diff.split(/^(?=@@ )/m).slice(1)) {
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
  if (!(await repositoryRoot(directory))) return { ...preview, reason: "unsupported" };
  const path = await entryInside(directory, file);
  const name = relativeTo(directory, path);
  const base = await baseOf(directory);
  const entry = (await listChanges(directory, base, [name])).find((change) => change.path === name);
  if (!entry) return { ...preview, reason: "missing" };
  const found = await lstat(path).catch(() => undefined);
  if (found && found.size > MAX_SOURCE_BYTES) return { ...preview, truncated: true, reason: "source-limit" };
  // A file that git doesn't know yet has no diff of the first kind.
  const diff =
    (await git(directory, [...PLAIN_DIFF, base, "--", name])) ||
    (await git(directory, [...PLAIN_DIFF.slice(0, 4), "--no-index", "--", "/dev/null", name], { okCodes: [1] }));
  const revision = createHash("sha256").update(diff).digest("hex");
  if (/^Binary files .* differ$/m.test(diff.split(/^@@ /m)[0] ?? "")) {
    return { ...preview, revision, binary: true, reason: "binary" };
  }
  const { hunks, cut } = readHunks(diff);
  const lines = entry.status === "deleted" ? 0 : await countLines(path);
  return {
    ...preview,
    revision,
    hunks,
    truncated: cut,
    ...(cut ? { reason: "preview-limit" as const } : {}),
    ...(lines === null ? {} : { newLineCount: lines }),
  };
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

async function discard(directory: string, paths: string[]): Promise<void> {
  const base = await baseOf(directory);
  const changed = (await listChanges(directory, base, paths)).filter((change) => paths.includes(change.path));
  // New files first: one may stand where a folder was, or in a folder that has taken a file's place.
  for (const { path } of changed.filter(({ status }) => status === "added")) {
    await git(directory, ["update-index", "--force-remove", "--", path]);
    await rm(await entryInside(directory, path), { force: true });
  }
  for (const { path } of changed.filter(({ status }) => status !== "added")) {
    await git(directory, ["restore", `--source=${base}`, "--staged", "--worktree", "--", path]);
  }
}

export function changeRoutes(hub: EventHub): Routes {
  return {
    "GET /file/status": async ({ directory }) =>
      (await repositoryRoot(directory)) ? listChanges(directory, await baseOf(directory)) : [],
    "GET /file/diff": ({ directory, query }) => previewDiff(directory, query.get("path") ?? ""),
    "POST /experimental/git/commit": async ({ directory, body }) => {
      const message = requiredText(body, "message").trim();
      if (message === "") throw new HttpError(400, "The commit needs a message");
      const paths = body.paths === undefined ? ["."] : await readPaths(directory, body.paths);
      // Only new files need adding, and git refuses to add one whose removal is staged already.
      const added = await git(directory, ["ls-files", "-z", "--others", "--exclude-standard", "--", ...paths]);
      if (added) await git(directory, ["add", "--pathspec-from-file=-", "--pathspec-file-nul"], { input: added });
      // Git refuses a file that has become a folder; what is committed of that folder takes the file's place by itself.
      const named: string[] = [];
      for (const path of paths) {
        const isReplaced =
          paths.some((other) => other.startsWith(`${path}/`)) && (await isFolder(join(directory, path)));
        if (!isReplaced) named.push(path);
      }
      await git(directory, ["commit", "--quiet", "-m", message, "--", ...named]);
      hub.publish(directory, "file.edited", {});
      return { hash: (await git(directory, ["rev-parse", "HEAD"])).trim() };
    },
    "POST /experimental/git/discard": async ({ directory, body }) => {
      const paths = await readPaths(directory, body.paths);
      await discard(directory, paths);
      for (const file of paths) hub.publish(directory, "file.edited", { file });
      return true;
    },
  };
}
