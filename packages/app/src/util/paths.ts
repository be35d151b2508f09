/**
 * Paths as texts: Windows and POSIX, whatever the page runs on. "Nothing" (undefined) means that a text isn't such a
 * path; nothing here throws.
 */

import { trimEndOf } from "./patterns";

/** "drive": C:\…; "unc": a network share. */
export type PathFlavor = "posix" | "drive" | "unc";

export interface ParsedAbsolutePath {
  readonly flavor: PathFlavor;
  /** "/", the drive in lower case with its colon, or "//server/share" in lower case. */
  readonly root: string;
  /** The segments below the root. */
  readonly parts: readonly string[];
}

export interface WindowsAbsolutePath {
  /** The drive in upper case with its colon, or "//server/share" as written. */
  readonly root: string;
  readonly segments: readonly string[];
}

const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
const DRIVE_PATH = /^[A-Za-z]:[/\\]/;
const UNC_PREFIX = /^(?:\\\\|\/\/)/;

/** The flavour that the beginning of a path shows; the rest isn't looked at. */
export function absolutePathFlavor(path: string): PathFlavor | undefined {
  if (UNC_PREFIX.test(path)) return "unc";
  if (path.startsWith("/")) return "posix";
  return DRIVE_PATH.test(path) ? "drive" : undefined;
}

/** On POSIX a name may hold any sign but NUL: macOS itself makes files called "Icon\r". */
function hasForbiddenSign(path: string, flavor: PathFlavor | undefined): boolean {
  return flavor === "posix" ? path.includes("\0") : CONTROL_CHARACTER.test(path);
}

/** An absolute path in its parts. A path that is nothing but its root counts only where `allowRoot` says so. */
export function parseAbsolutePath(path: string, allowRoot = false): ParsedAbsolutePath | undefined {
  const flavor = absolutePathFlavor(path);
  if (hasForbiddenSign(path, flavor)) return undefined;
  if (flavor === "unc") return parseShare(path, allowRoot);
  if (flavor === "posix") return withParts("posix", "/", path.slice(1), allowRoot);
  if (flavor === "drive") {
    return withParts("drive", path.slice(0, 2).toLowerCase(), path.slice(3).replaceAll("\\", "/"), allowRoot);
  }
  return undefined;
}

function parseShare(path: string, allowRoot: boolean): ParsedAbsolutePath | undefined {
  const segments = path.replaceAll("\\", "/").slice(2).split("/");
  const [server, share, ...parts] = segments;
  if (server === undefined || share === undefined || !segments.every(isPlainSegment)) return undefined;
  if (parts.length === 0 && !allowRoot) return undefined;
  return { flavor: "unc", root: `//${server}/${share}`.toLowerCase(), parts };
}

function withParts(flavor: PathFlavor, root: string, rest: string, allowRoot: boolean): ParsedAbsolutePath | undefined {
  if (rest === "") return allowRoot ? { flavor, root, parts: [] } : undefined;
  const parts = rest.split("/");
  return parts.every(isPlainSegment) ? { flavor, root, parts } : undefined;
}

function isPlainSegment(segment: string): boolean {
  return segment !== "" && segment !== "." && segment !== "..";
}

/** A Windows path in its parts, long-path prefix removed. The share's name keeps its letter case. */
export function parseWindowsAbsolutePath(path: string): WindowsAbsolutePath | undefined {
  if (CONTROL_CHARACTER.test(path)) return undefined;
  let text = path.replaceAll("\\", "/");
  if (text.startsWith("//?/")) {
    text = text.slice(4);
    if (/^unc\//i.test(text)) text = `//${text.slice(4)}`;
    else if (!DRIVE_PATH.test(text)) return undefined;
  }
  const drive = /^([A-Za-z]:)\/(.*)$/s.exec(text);
  if (drive) return withSegments((drive[1] ?? "").toUpperCase(), drive[2] ?? "");
  const share = /^\/\/([^/]+)\/([^/]+)(.*)$/s.exec(text);
  if (!share) return undefined;
  const [, server = "", name = "", rest = ""] = share;
  if (!isValidWindowsPathSegment(server) || !isValidWindowsPathSegment(name)) return undefined;
  return withSegments(`//${server}/${name}`, rest.replace(/^\//, ""));
}

function withSegments(root: string, rest: string): WindowsAbsolutePath | undefined {
  const trimmed = trimEndOf(rest, "/");
  const segments = trimmed === "" ? [] : trimmed.split("/");
  return segments.every(isValidWindowsPathSegment) ? { root, segments } : undefined;
}

function isValidWindowsPathSegment(segment: string): boolean {
  return isPlainSegment(segment) && !/[ .]$/.test(segment) && !/[\\/:<>"|?*\u0000-\u001f\u007f]/.test(segment);
}

/** Whether paths of this workspace are compared without letter case and with either separator. */
export function isWindowsStylePath(directory: string | undefined): boolean {
  return directory !== undefined && (UNC_PREFIX.test(directory) || DRIVE_PATH.test(directory));
}

/** What the engine takes as a workspace: "/…", "C:\…" or a folder of a network share. */
export function isAbsoluteWorkspacePath(path: unknown): path is string {
  return (
    typeof path === "string" &&
    !path.includes("\0") &&
    (path.startsWith("/") || DRIVE_PATH.test(path) || /^\\\\[^\\]+\\[^\\]/.test(path))
  );
}

/** "/", a drive or a network share: nothing lies above it. */
export function isFilesystemRootPath(path: string): boolean {
  if (/^\/+$/.test(path) || /^[A-Za-z]:[/\\]+$/.test(path)) return true;
  const share = /^[/\\]{2}([^/\\?.][^/\\]*)[/\\]+([^/\\]+)[/\\]*$/.exec(path);
  return share !== null && share[2] !== "." && share[2] !== "..";
}

/**
 * The same folder written in another way: on Windows separators, drive letter, long-path prefix and a trailing
 * separator may differ, never the letters of a name. Two POSIX paths are equivalent only when identical.
 */
export function isEquivalentPath(a: unknown, b: unknown): boolean {
  if (typeof a !== "string" || typeof b !== "string") return false;
  if (a === b) return true;
  const left = parseWindowsAbsolutePath(a);
  const right = parseWindowsAbsolutePath(b);
  return (
    left !== undefined &&
    right !== undefined &&
    left.root === right.root &&
    left.segments.length === right.segments.length &&
    left.segments.every((segment, index) => segment === right.segments[index])
  );
}

/** Like `isEquivalentPath`, but on Windows in any letter case: users type a folder as they like. */
export function isSameFolder(a: unknown, b: unknown): boolean {
  const key = (path: unknown) => (typeof path === "string" ? pathCompareKey(path, path) : path);
  return isEquivalentPath(key(a), key(b));
}

/** The text by which this folder stands among these, if it does. */
export function findFolder(folders: readonly string[], directory: string): string | undefined {
  return folders.includes(directory) ? directory : folders.find((each) => isSameFolder(each, directory));
}

/** A path as a key of its workspace: without letter case and with "/" in a Windows one, unchanged in any other. */
export function pathCompareKey(directory: string, path: string): string {
  return isWindowsStylePath(directory) ? path.replaceAll("\\", "/").toLowerCase() : path;
}

function samePathSegment(flavor: PathFlavor, a: string, b: string): boolean {
  return flavor === "posix" ? a === b : a.toLowerCase() === b.toLowerCase();
}

/** A root keeps its separator. */
export function trimTrailingSeparators(directory: string): string {
  if (directory === "/" || /^[A-Za-z]:[/\\]$/.test(directory)) return directory;
  return trimEndOf(directory, isWindowsStylePath(directory) ? "/\\" : "/");
}

/** The path below the workspace, with "/". The workspace itself and what lies outside give nothing. */
export function workspaceRelativePath(directory: string, path: string): string | undefined {
  const workspace = parseAbsolutePath(trimTrailingSeparators(directory), true);
  if (!workspace || hasForbiddenSign(path, workspace.flavor)) return undefined;
  if (absolutePathFlavor(path)) return pathBelow(workspace, parseAbsolutePath(path));
  if (/^[A-Za-z]:/.test(path)) return undefined;
  const segments = (workspace.flavor === "posix" ? path : path.replaceAll("\\", "/")).split("/");
  return segments.every(isPlainSegment) ? segments.join("/") : undefined;
}

/**
 * Like `workspaceRelativePath`, for an absolute path in a text, where it may be percent-encoded, as links are. The
 * workspace's own path is compared as it is: it may hold any sign.
 */
export function relativePathInsideWorkspace(directory: string, path: string): string | undefined {
  const written = path.trim();
  const below = textBelow(directory, written) ?? textBelow(directory, decodeReferenceText(written) ?? "");
  const relative = below === undefined ? undefined : decodeReferenceText(below);
  if (below === undefined || relative === undefined || /[?#]/.test(below) || /^[/\\]/.test(relative)) return undefined;
  return workspaceRelativePath(directory, relative);
}

function textBelow(directory: string, path: string): string | undefined {
  const root = trimTrailingSeparators(directory.trim());
  const prefix = /[/\\]$/.test(root) ? root : `${root}/`;
  const isBelow = pathCompareKey(root, path).startsWith(pathCompareKey(root, prefix));
  return isBelow ? path.slice(prefix.length) : undefined;
}

function pathBelow(root: ParsedAbsolutePath, path: ParsedAbsolutePath | undefined): string | undefined {
  if (!path || path.flavor !== root.flavor || path.root !== root.root) return undefined;
  if (path.parts.length <= root.parts.length) return undefined;
  const isInside = root.parts.every((part, index) => samePathSegment(root.flavor, part, path.parts[index] ?? ""));
  return isInside ? path.parts.slice(root.parts.length).join("/") : undefined;
}

const MAX_DECODINGS = 5;

/** Percent-decodes until nothing changes. Text that is encoded more than four times over, or badly, gives nothing. */
export function decodeReferenceText(text: string): string | undefined {
  let current = text;
  for (let round = 0; round < MAX_DECODINGS; round += 1) {
    let decoded: string;
    try {
      decoded = decodeURIComponent(current);
    } catch {
      // What was decoded once may hold a percent sign of its own.
      return round === 0 ? undefined : current;
    }
    if (decoded === current) return current;
    current = decoded;
  }
  return undefined;
}

/** A relative link with all percent-encoding undone; nothing for an address, an absolute path, a query or a section. */
export function decodeRelativeLink(link: string): string | undefined {
  const decoded = decodeReferenceText(link.trim());
  // Encoded, these signs are part of a name.
  if (!decoded || CONTROL_CHARACTER.test(decoded) || /[?#]/.test(link)) return undefined;
  return /^(?:[/\\]|[A-Za-z][A-Za-z\d+.-]*:)/.test(decoded) ? undefined : decoded;
}

/** Where a link of a file in this folder leads, both below the workspace. Nothing for what climbs out of it. */
export function resolveRelativeLink(folder: string, link: string): string | undefined {
  const decoded = decodeRelativeLink(link);
  if (decoded === undefined) return undefined;
  const segments = folder.split("/").filter((segment) => segment !== "");
  for (const segment of decoded.split(/[/\\]/)) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") segments.push(segment);
    else if (segments.pop() === undefined) return undefined;
  }
  return segments.join("/");
}

/** Like `resolveRelativeLink`, for a link in the document with this absolute path. */
export function resolveDocumentLink(directory: string, documentPath: string, link: string): string | undefined {
  const document = workspaceRelativePath(directory, documentPath);
  if (document === undefined) return undefined;
  return resolveRelativeLink(document.slice(0, Math.max(0, document.lastIndexOf("/"))), link);
}

/** An absolute path in the workspace's own style. */
export function joinWorkspacePath(directory: string, relativePath: string): string {
  const base = trimTrailingSeparators(directory);
  const separator = base.includes("\\") && !base.includes("/") ? "\\" : "/";
  const rest = separator === "\\" ? relativePath.replaceAll("/", "\\") : relativePath;
  return base.endsWith(separator) ? base + rest : base + separator + rest;
}

/** For showing: the path without the workspace in front. */
export function stripDirectoryPrefix(directory: string, path: string): string {
  const prefix = pathCompareKey(directory, `${directory}/`);
  return pathCompareKey(directory, path).startsWith(prefix) ? path.slice(directory.length + 1) : path;
}

/** One spelling for the path of a changed file. In a POSIX workspace backslashes and outer blanks are part of a name. */
export function normalizeChangedFilePath(path: string, directory?: string): string {
  const isPosix = directory !== undefined && !isWindowsStylePath(directory);
  const separated = isPosix ? path : path.trim().replaceAll("\\", "/");
  return separated.replace(/^\.\//, "").replace(/\/+/g, "/");
}

/** One spelling for a folder: without a separator at its end, on Windows with "/" and without letter case. */
export function normalizeWorkspacePathKey(directory: string): string {
  const path = trimTrailingSeparators(directory.trim().replaceAll("\\", "/"));
  return isWindowsStylePath(path) ? path.toLowerCase() : path;
}

/** The last segment that isn't empty, or the path itself. */
export function pathBaseName(path: string): string {
  return path.split(/[/\\]/).findLast((segment) => segment !== "") ?? path;
}

/** What tells a path from these others: its last segment, led by the folders above where others end alike. */
export function nameAmong(paths: readonly string[], path: string): string {
  const others = paths
    .filter((other) => !isEquivalentPath(other, path))
    .map((other) => `/${other.replaceAll("\\", "/")}`);
  const [last = path, ...above] = path.split(/[/\\]/).filter(Boolean).toReversed();
  let name = last;
  for (const folder of above) if (others.some((other) => other.endsWith(`/${name}`))) name = `${folder}/${name}`;
  return name;
}

/** In lower case and without the dot; empty for names without one, and for names like ".env". */
export function fileExtension(path: string): string {
  const name = path.split(/[/\\]/).at(-1) ?? "";
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}
