import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { ChildRepository } from "@ostrel/protocol/bridge";
import { kindOf } from "../util/files";

const MAX_DIRECTORY_CHARS = 32_768;
const MAX_CHECKED = 350;

/** Dependencies, builds and caches: large, and nobody works in them. */
const CHILD_REPO_SKIP: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  "Library",
  ".Trash",
  "dist",
  "build",
  "target",
  ".venv",
  "venv",
  "__pycache__",
  ".cache",
  ".npm",
  ".bun",
  ".cargo",
  ".next",
  ".turbo",
]);

/** `.worktrees`, `.tool-worktrees`: folders where tools keep worktrees. */
const WORKTREES_FOLDER = /\.[A-Za-z0-9_-]*worktrees$/i;

/** The git repositories at most two levels below a folder. What can't be read is left out. */
export async function discoverChildGitRepositories(
  rootDir: unknown,
  maxChecked = MAX_CHECKED,
): Promise<ChildRepository[]> {
  if (typeof rootDir !== "string" || rootDir === "" || rootDir.length > MAX_DIRECTORY_CHARS) return [];
  if (/[\0\r\n]/.test(rootDir)) return [];
  const found: ChildRepository[] = [];
  const parents: string[] = [];
  let checked = 0;

  /** Notes a repository; false when the folder is none. */
  const isRepository = async (relativePath: string) => {
    checked += 1;
    const directory = path.join(rootDir, relativePath);
    const marker = await stat(path.join(directory, ".git")).catch(() => null);
    // A worktree's marker is a file.
    if (!marker?.isDirectory() && !marker?.isFile()) return false;
    found.push({ name: relativePath, directory, relativePath });
    return true;
  };

  for (const name of await foldersIn(rootDir)) {
    if (checked >= maxChecked) break;
    if (await isRepository(name)) continue;
    if (!name.startsWith(".") || WORKTREES_FOLDER.test(name)) parents.push(name);
  }
  for (const parent of parents) {
    if (checked >= maxChecked) break;
    for (const name of await foldersIn(path.join(rootDir, parent))) {
      if (checked >= maxChecked) break;
      if (!name.startsWith(".")) await isRepository(`${parent}/${name}`);
    }
  }
  const isHidden = ({ relativePath }: ChildRepository) => Number(relativePath.startsWith("."));
  return found.sort((a, b) => isHidden(a) - isHidden(b) || a.relativePath.localeCompare(b.relativePath));
}

async function foldersIn(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch((): Dirent[] => []);
  return entries
    .filter((entry) => kindOf(entry).isDirectory() && !CHILD_REPO_SKIP.has(entry.name))
    .map(({ name }) => name);
}
