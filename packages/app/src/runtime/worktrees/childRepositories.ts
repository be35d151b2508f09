import type { ChildRepository } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import { getDesktopBridge } from "../../util/bridge";
import { callEngine } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";

const REQUEST_TIMEOUT_MS = 15_000;

/** The git repositories at most two levels below a workspace: from the host, else those that the engine knows. */
export async function listChildGitRepositories(
  transport: EngineTransport,
  directory: string,
): Promise<readonly ChildRepository[]> {
  const reply: unknown = await getDesktopBridge()
    ?.listChildGitRepos?.({ directory })
    .catch(() => undefined); // the engine is asked instead
  if (isPlainRecord(reply) && reply["ok"] === true && Array.isArray(reply["repositories"])) {
    const found = reply["repositories"].filter(isRepository);
    if (found.length > 0) return found;
  }
  try {
    const projects = await callEngine(transport, "/project", { directory, timeoutMs: REQUEST_TIMEOUT_MS });
    return repositoriesBelow(directory, projects);
  } catch {
    return []; // none is offered
  }
}

function isRepository(value: unknown): value is ChildRepository {
  return isPlainRecord(value) && typeof value["directory"] === "string" && typeof value["relativePath"] === "string";
}

function repositoriesBelow(directory: string, projects: unknown): ChildRepository[] {
  const root = normalizeRepoPath(directory);
  const comparable = (path: string) => (/^(?:[A-Za-z]:\/|\/\/)/.test(root) ? path.toLowerCase() : path);
  const prefix = `${comparable(root)}/`;
  const found = new Map<string, ChildRepository>();
  for (const project of Array.isArray(projects) ? projects.filter(isPlainRecord) : []) {
    const { id, vcs, worktree, sandboxes } = project;
    if (id === "global" || (vcs !== undefined && vcs !== "git")) continue;
    for (const path of [worktree, ...(Array.isArray(sandboxes) ? sandboxes : [])]) {
      if (typeof path !== "string") continue;
      const normal = normalizeRepoPath(path);
      const key = comparable(normal);
      const relativePath = normal.slice(prefix.length);
      if (!key.startsWith(prefix) || found.has(key) || !/^[^/]+(?:\/[^/]+)?$/.test(relativePath)) continue;
      found.set(key, { name: relativePath, directory: path.trim(), relativePath });
    }
  }
  const isHidden = ({ relativePath }: ChildRepository) => Number(relativePath.startsWith("."));
  return [...found.values()].sort((a, b) => isHidden(a) - isHidden(b) || a.relativePath.localeCompare(b.relativePath));
}

const normalizeRepoPath = (path: string) => path.trim().replaceAll("\\", "/").replace(/\/+$/, "");
