/** The window's place, kept in its hash so that a reload or a new window lands there again. */
import { isAbsoluteWorkspacePath } from "./paths";

export interface HashRoute {
  readonly home?: true;
  readonly dir?: string;
  readonly session?: string;
}

export type ShellView = "home" | "work" | "brief";

/** "#/home", "#/d/DIRECTORY" (home of a workspace) or "#/p/DIRECTORY[/t/SESSION]"; anything else is empty. */
export function parseHashRoute(hash: string): HashRoute {
  if (hash === "#/home") return { home: true };
  const match = /^#\/([dp])\/([^/]*)(?:\/t\/([^/]+))?/.exec(hash);
  if (!match) return {};
  const dir = decodeSegment(match[2]);
  if (match[1] === "d") return { home: true, ...(dir && { dir }) };
  const session = decodeSegment(match[3]);
  return { ...(dir && { dir }), ...(session && { session }) };
}

export function routeViewOf(hash: string): ShellView | undefined {
  const { home, dir, session } = parseHashRoute(hash);
  if (home) return "home";
  if (!dir) return undefined;
  return session ? "work" : "brief";
}

export function buildHashRoute(view: ShellView, directory?: string, sessionID?: string): string {
  const dir = encodeURIComponent(directory ?? "");
  if (view === "home") return directory ? `#/d/${dir}` : "#/home";
  return view === "work" && sessionID ? `#/p/${dir}/t/${encodeURIComponent(sessionID)}` : `#/p/${dir}`;
}

/** The directory that a route names, whatever its view. */
export function readRouteDirectory(hash: string): string | undefined {
  return parseHashRoute(hash).dir;
}

/** The directory that this window's route names, if it can be a workspace. */
export function readHashWorkspaceDirectory(hash: string = globalThis.location?.hash ?? ""): string | undefined {
  const directory = readRouteDirectory(hash);
  return isAbsoluteWorkspacePath(directory) ? directory : undefined;
}

function decodeSegment(segment: string | undefined): string | undefined {
  try {
    return decodeURIComponent(segment ?? "") || undefined;
  } catch {
    return undefined;
  }
}
