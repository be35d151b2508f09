import { isPlainRecord } from "@ostrel/protocol/records";
import { callEngine } from "../../util/engineHttp";
import { parseWindowsAbsolutePath } from "../../util/paths";
import { type PageStorage, pageStorage } from "../../util/storage";
import { perOwner } from "../../util/store";
import type { EngineTransport } from "../wire/transport";

const STORAGE_PREFIX = "ostrel.workspaceScope.v1.";
const SHOWN = "1";

const SCOPE_REASONS = ["root", "home", "desktop", "temp", "mount"] as const;

interface WorkspaceScope {
  readonly directory: string;
  readonly oversized: boolean;
  readonly reason?: (typeof SCOPE_REASONS)[number];
}

/** What the engine says of this directory; an answer about another one doesn't count. */
function readWorkspaceScope(project: unknown, directory: string): WorkspaceScope | undefined {
  const scope = isPlainRecord(project) ? project["workspaceScope"] : undefined;
  if (!isPlainRecord(scope)) return undefined;
  const { oversized, reason } = scope;
  const known = SCOPE_REASONS.find((each) => each === reason);
  if (scope["directory"] !== directory || typeof oversized !== "boolean") return undefined;
  if (reason !== undefined && !known) return undefined;
  return { directory, oversized, ...(known && { reason: known }) };
}

function engineOriginKey(baseUrl: string): string | undefined {
  if (!URL.canParse(baseUrl)) return undefined;
  const { protocol, origin, pathname } = new URL(baseUrl);
  return protocol === "http:" || protocol === "https:" ? origin + pathname.replace(/\/+$/, "") : undefined;
}

/** One spelling for each folder. */
export function normalizeScopeDirectory(directory: string): string {
  const windows = parseWindowsAbsolutePath(directory);
  if (windows) return [windows.root, ...windows.segments].join("/").toLowerCase();
  if (!directory.startsWith("/")) return directory;
  const segments: string[] = [];
  for (const segment of directory.split("/")) {
    if (segment === "..") segments.pop();
    else if (segment !== "" && segment !== ".") segments.push(segment);
  }
  return `/${segments.join("/")}`;
}

export interface WorkspaceScopeChecker {
  /** True when the notice is to be shown now: once for each engine and directory, in whatever window. */
  check(transport: EngineTransport, directory: string, signal: AbortSignal, isCurrent: () => boolean): Promise<boolean>;
}

export function createWorkspaceScopeChecker(storage: PageStorage = pageStorage): WorkspaceScopeChecker {
  const shown = new Set<string>();
  const scopesOf = perOwner<EngineTransport, Map<string, WorkspaceScope | undefined>>(() => new Map());

  /** Also true when another window has shown it. */
  function wasShown(key: string): boolean {
    if (storage.read(key) === SHOWN) shown.add(key);
    return shown.has(key);
  }

  async function readScope(transport: EngineTransport, directory: string, signal: AbortSignal) {
    try {
      return readWorkspaceScope(await callEngine(transport, "/project/current", { directory, signal }), directory);
    } catch {
      // Without an answer there is nothing to warn of.
      return undefined;
    }
  }

  return {
    async check(transport, directory, signal, isCurrent) {
      const isWanted = () => !signal.aborted && isCurrent();
      const origin = engineOriginKey(transport.baseUrl);
      if (origin === undefined || !isWanted()) return false;
      const normalized = normalizeScopeDirectory(directory);
      const key = STORAGE_PREFIX + JSON.stringify([origin, normalized]);
      if (wasShown(key)) return false;
      const scopes = scopesOf(transport);
      if (!scopes.has(normalized)) {
        const scope = await readScope(transport, directory, signal);
        if (!isWanted()) return false;
        scopes.set(normalized, scope);
      }
      if (!scopes.get(normalized)?.oversized || wasShown(key)) return false;
      shown.add(key);
      storage.write(key, SHOWN);
      return true;
    },
  };
}

export const workspaceScopeChecker: WorkspaceScopeChecker = createWorkspaceScopeChecker();
