import { createHash } from "node:crypto";
import { realpath } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectInfo } from "@ostrel/protocol/engine";
import { HttpError, type Routes } from "./http";
import { isInside } from "./paths";
import type { Store } from "./store";
import type { FolderWatch } from "./watch";
import { findRepository, git, repositoryRoot } from "./workspace";

type OversizedReason = "root" | "home" | "desktop" | "temp";

/** Folders that are no project: their files are too many to look through. */
async function oversizedReason(directory: string): Promise<OversizedReason | undefined> {
  const real = (path: string) => realpath(path).catch(() => path);
  const path = await real(directory);
  const places: [OversizedReason, string][] = [
    ["root", "/"],
    ["home", homedir()],
    ["desktop", join(homedir(), "Desktop")],
    ["temp", tmpdir()],
  ];
  for (const [reason, place] of places) if (path === (await real(place))) return reason;
  return undefined;
}

/** The repository's working trees. The first is the main one, whichever the directory belongs to. */
async function listWorktrees(directory: string): Promise<string[]> {
  const output = await git(directory, ["worktree", "list", "--porcelain", "-z"]);
  return output.split("\0").flatMap((line) => (line.startsWith("worktree ") ? [line.slice(9)] : []));
}

export async function describeProject(directory: string): Promise<ProjectInfo> {
  const reason = await oversizedReason(directory);
  const workspaceScope = { directory, oversized: reason !== undefined, ...(reason === undefined ? {} : { reason }) };
  const repository = await findRepository(directory).catch(() => undefined);
  if (repository === undefined) return { id: "global", worktree: directory, sandboxes: [], workspaceScope };
  const { root, shared, isLinked } = repository;
  const id = createHash("sha256").update(shared).digest("hex").slice(0, 40);
  const [worktree = root, ...others] = await listWorktrees(directory);
  // Git's list may name any folder, and lacks a working tree that was moved by hand, hence `root`. A folder around
  // `root` is left out: the changes in `root` would seem to be its own.
  const sandboxes = [...(isLinked ? [root] : []), ...others.filter((path) => !isInside(path, root))];
  return { id, worktree, vcs: "git", sandboxes, workspaceScope };
}

export function projectRoutes(store: Store, watch: FolderWatch): Routes {
  return {
    "GET /project/current": ({ directory }) => describeProject(directory),
    "GET /project": async () => {
      const directories = new Set([...store.sessions.values()].map((session) => session.info.directory));
      const projects = await Promise.all([...directories].map(describeProject));
      return [...new Map(projects.map((project) => [`${project.id} ${project.worktree}`, project])).values()];
    },
    "GET /vcs": async ({ directory }) => {
      const branch = await watch.readBranch(directory);
      return branch === undefined ? {} : { branch };
    },
    "GET /experimental/worktree": async ({ directory }) => {
      await requireRepository(directory);
      return (await listWorktrees(directory)).slice(1);
    },
    "POST /experimental/worktree": async ({ directory }) => {
      const root = await requireRepository(directory);
      const name = `work-${Date.now().toString(36)}`;
      const branch = `ostrel/${name}`;
      const path = `${root}-${name}`;
      await git(directory, ["worktree", "add", "-b", branch, "--", path]);
      return { name, branch, directory: path };
    },
  };
}

async function requireRepository(directory: string): Promise<string> {
  const root = await repositoryRoot(directory);
  if (root !== undefined) return root;
  const message = "Worktrees need a git repository";
  throw new HttpError(400, message, { name: "WorktreeNotGitError", message, data: { message } });
}
