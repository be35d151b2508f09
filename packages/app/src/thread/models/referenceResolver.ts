import type { FileEntry } from "@ostrel/protocol/engine";
import {
  absolutePathFlavor,
  isWindowsStylePath,
  joinWorkspacePath,
  pathBaseName,
  pathCompareKey,
  resolveDocumentLink,
  workspaceRelativePath,
} from "../../util/paths";
import {
  type FileReference,
  isBinaryArtifactPath,
  isTrustedArtifactPath,
  namesAsWritten,
  normalizeRelativeReference,
  parseFileReference,
  resolveFileReferenceInWorkspace,
} from "./references";

/** Finds the one file or folder of the workspace that a reference means, and says whether it may be opened. */
export interface ReferenceResolutionRequest {
  /** Copied into the answer. */
  readonly requestID: number;
  readonly directory: string;
  /** As written in the conversation. */
  readonly rawTarget: string;
  /** Whether the caller still wants this answer. */
  isCurrent(requestID: number, directory: string): boolean;
  /** One folder of the workspace; "" is its root. */
  listFiles(directory: string, path: string): Promise<readonly FileEntry[]>;
  readonly findFiles?: ((directory: string, name: string, limit: number) => Promise<readonly string[]>) | undefined;
  /** What the turn has touched: see `createReferenceContextResolver`. */
  readonly contextPaths?: readonly string[] | undefined;
  /** The file of the workspace that the reference stands in: a relative one means a file beside it first. */
  readonly documentPath?: string | undefined;
  /** What the session has produced. It may be opened even where the workspace ignores it. */
  readonly trustedArtifactPaths?: readonly string[] | undefined;
  /** "decoration": only to know whether to draw a link. */
  readonly referenceIntent?: "decoration" | undefined;
}

export interface ResolvedFile {
  readonly requestID: number;
  readonly absolutePath: string;
  readonly relativePath: string;
  readonly line?: number;
  readonly column?: number;
  /** Of a Markdown file, as in "a.md#usage". */
  readonly section?: string | undefined;
}

interface ResolvedDirectory {
  readonly requestID: number;
  readonly absolutePath: string;
  readonly relativePath: string;
  readonly name: string;
}

export type ReferenceFailureReason =
  /** Nobody waits for the answer any more: drop it without a word. */
  "stale" | "invalid-target" | "outside-workspace" | "listing-failed" | "ambiguous" | "missing" | "ignored-protected";

export type ReferenceResolution =
  | { readonly ok: true; readonly request: ResolvedFile; readonly directory?: undefined }
  | { readonly ok: true; readonly directory: ResolvedDirectory; readonly request?: undefined }
  | { readonly ok: false; readonly reason: ReferenceFailureReason };

const SEARCH_LIMIT = 200;

function failure(reason: ReferenceFailureReason): ReferenceResolution {
  return { ok: false, reason };
}

function isFailure(resolution: ReferenceResolution, reason: ReferenceFailureReason): boolean {
  return !resolution.ok && resolution.reason === reason;
}

/** A path below the workspace in two spellings. */
interface Candidate {
  readonly relativePath: string;
  readonly absolutePath: string;
}

/** What the steps of one resolution share. */
interface Lookup {
  readonly request: ReferenceResolutionRequest;
  probe(candidate: Candidate): Promise<ReferenceResolution>;
}

export async function resolveWorkspaceReference(request: ReferenceResolutionRequest): Promise<ReferenceResolution> {
  const resolution = await resolveName(request);
  const [, file, section] = /^(.+)#(?!L\d)(.+)$/is.exec(request.rawTarget) ?? [];
  const isNoFile = isFailure(resolution, "missing") || isFailure(resolution, "invalid-target");
  if (!file || !isNoFile) return resolution;
  // There is no file "a.md#b.json", but "a.md" may have such a section.
  const whole = await resolveName({ ...request, rawTarget: file });
  return whole.ok && whole.request ? { ok: true, request: { ...whole.request, section } } : whole;
}

async function resolveName(request: ReferenceResolutionRequest): Promise<ReferenceResolution> {
  const { requestID, directory, rawTarget } = request;
  if (!request.isCurrent(requestID, directory)) return failure("stale");
  const reference = parseFileReference(rawTarget, directory);
  if (!reference) return failure("invalid-target");
  const isAbsolute = absolutePathFlavor(reference.path) !== undefined;
  if (isAbsolute && workspaceRelativePath(directory, reference.path) === undefined) {
    return failure("outside-workspace");
  }
  const target = resolveFileReferenceInWorkspace(directory, rawTarget);
  const written = target && (await probeAsWritten(request));
  if (written?.ok) return written;
  const beside = await probeBesideDocument(request, reference);
  if (beside && !isFailure(beside, "missing")) return beside;
  if (!target) return failure("invalid-target");
  const relativePath = workspaceRelativePath(directory, target.absolutePath);
  if (relativePath === undefined) return failure("outside-workspace");

  const { absolutePath, ...location } = target;
  const lookup: Lookup = { request, probe: (candidate) => probeListing(request, candidate, location) };
  const direct = await lookup.probe({ relativePath, absolutePath });
  if (isFailure(direct, "stale")) return direct;
  const relative = isAbsolute ? undefined : normalizeRelativeReference(reference.path);
  const isBare = relative !== undefined && !relative.includes("/");
  if (!isBare && !isFailure(direct, "missing")) return direct;
  const inContext = relative === undefined ? undefined : await resolveInContext(lookup, relative);
  if (inContext) return inContext;
  if (!isBare || (!direct.ok && direct.reason !== "missing")) return direct;
  return searchByName(lookup, relative, direct);
}

/** A file may be called "a%20b.md" itself. Only tried if the decoded name lies inside the workspace, too. */
async function probeAsWritten(request: ReferenceResolutionRequest): Promise<ReferenceResolution | undefined> {
  const { directory, rawTarget, documentPath } = request;
  // The links of a file are always encoded.
  if (documentPath !== undefined || !rawTarget.includes("%")) return undefined;
  for (const name of namesAsWritten(rawTarget)) {
    const relativePath = workspaceRelativePath(directory, name);
    if (relativePath === undefined) continue;
    const absolutePath = joinWorkspacePath(directory, relativePath);
    const result = await probeListing(request, { relativePath, absolutePath }, {});
    if (result.ok) return result;
  }
  return undefined;
}

async function probeBesideDocument(
  request: ReferenceResolutionRequest,
  { path, ...location }: FileReference,
): Promise<ReferenceResolution | undefined> {
  const { directory, documentPath } = request;
  if (documentPath === undefined) return undefined;
  const relativePath = resolveDocumentLink(directory, documentPath, path.replace(/[%#]/g, encodeURIComponent));
  if (!relativePath) return undefined;
  return probeListing(request, { relativePath, absolutePath: joinWorkspacePath(directory, relativePath) }, location);
}

/** On macOS a folder may list "é" as two characters, while git and the agent write one. */
const compareKey = (directory: string, path: string) => pathCompareKey(directory, path.normalize());

/** Asks the listing of the parent folder whether the path is there. */
async function probeListing(
  request: ReferenceResolutionRequest,
  { relativePath, absolutePath }: Candidate,
  location: { readonly line?: number; readonly column?: number },
): Promise<ReferenceResolution> {
  const { requestID, directory } = request;
  const parent = relativePath.slice(0, Math.max(0, relativePath.lastIndexOf("/")));
  const rows = await askEngine(request, () => request.listFiles(directory, parent));
  if ("reason" in rows) return rows;
  const isSame = (a: string, b: string) => compareKey(directory, a) === compareKey(directory, b);
  const isSameAbsolute = (row: FileEntry) => {
    if (row.absolute.normalize() === absolutePath.normalize()) return true;
    const listed = isWindowsStylePath(directory) ? workspaceRelativePath(directory, row.absolute) : undefined;
    return listed !== undefined && isSame(listed, relativePath);
  };
  const [row, ...others] = rows.value.filter(
    (each) =>
      (each.type === "file" || each.type === "directory") &&
      isSame(each.name, pathBaseName(relativePath)) &&
      isSame(each.path, relativePath) &&
      isSameAbsolute(each),
  );
  if (!row) return failure("missing");
  if (others.length > 0) return failure("ambiguous");
  const isTrusted =
    !row.ignored ||
    (row.type === "file" && isBinaryArtifactPath(relativePath)) ||
    isTrustedArtifactPath(directory, relativePath, request.trustedArtifactPaths);
  if (!isTrusted) return failure("ignored-protected");
  const found = isWindowsStylePath(directory)
    ? { requestID, absolutePath, relativePath }
    : { requestID, absolutePath: row.absolute, relativePath: row.path };
  if (row.type === "directory") return { ok: true, directory: { ...found, name: row.name } };
  return { ok: true, request: { ...found, ...location } };
}

/** An answer that comes too late is stale, whether it succeeded or not. */
async function askEngine<T>(
  request: ReferenceResolutionRequest,
  ask: () => Promise<T>,
): Promise<{ readonly value: T } | { readonly ok: false; readonly reason: "stale" | "listing-failed" }> {
  const isCurrent = () => request.isCurrent(request.requestID, request.directory);
  try {
    const value = await ask();
    return isCurrent() ? { value } : { ok: false, reason: "stale" };
  } catch {
    return { ok: false, reason: isCurrent() ? "listing-failed" : "stale" };
  }
}

/** The file among those that the turn has touched. Nothing when none of them fits. */
async function resolveInContext(
  { request, probe }: Lookup,
  relative: string,
): Promise<ReferenceResolution | undefined> {
  const { directory, contextPaths } = request;
  const candidates = relativeForms(directory, contextPaths).filter(
    (path) => path === relative || path.endsWith(`/${relative}`),
  );
  const found: ReferenceResolution[] = [];
  let failed: ReferenceResolution | undefined;
  for (const relativePath of candidates) {
    const result = await probe({ relativePath, absolutePath: joinWorkspacePath(directory, relativePath) });
    if (isFailure(result, "stale")) return result;
    if (result.ok) found.push(result);
    else if (result.reason !== "missing") failed ??= result;
  }
  const isProtected = failed !== undefined && isFailure(failed, "ignored-protected");
  if (found.length > 1 || (found.length === 1 && isProtected)) return failure("ambiguous");
  if (failed && isFailure(failed, "listing-failed")) return failed;
  return found[0] ?? failed;
}

function relativeForms(directory: string, paths: readonly string[] = []): string[] {
  return [...new Set(paths.flatMap((path) => workspaceRelativePath(directory, path) ?? []))];
}

/** Looks for a bare name in the whole workspace. It must be the only one. */
async function searchByName(
  { request, probe }: Lookup,
  name: string,
  direct: ReferenceResolution,
): Promise<ReferenceResolution> {
  const { directory, findFiles, contextPaths, trustedArtifactPaths = [] } = request;
  if (!findFiles) return direct;
  const keyOf = (path: string) => compareKey(directory, path);
  const hasName = (path: string) => keyOf(pathBaseName(path)) === keyOf(name);
  // A page full of names like ".env" would search the workspace for each of them, only to draw links.
  const isDotFile = /^\.[^.]+$/.test(name);
  const isTouched = relativeForms(directory, [...(contextPaths ?? []), ...trustedArtifactPaths]).some(hasName);
  if (request.referenceIntent === "decoration" && isDotFile && !isTouched) return direct;

  const results = await askEngine(request, () => findFiles(directory, name, SEARCH_LIMIT));
  if ("reason" in results) return results;
  if (results.value.length >= SEARCH_LIMIT) return failure("ambiguous");
  const directPath = direct.ok ? [(direct.request ?? direct.directory).relativePath] : [];
  const found = relativeForms(directory, [...directPath, ...results.value]).filter(hasName);
  const candidates = [...new Map(found.map((path) => [keyOf(path), path])).values()];
  const context = new Set(relativeForms(directory, contextPaths).map(keyOf));
  const isNarrowed = candidates.length > 1 && contextPaths !== undefined;
  const [relativePath, ...others] = isNarrowed ? candidates.filter((path) => context.has(keyOf(path))) : candidates;
  if (relativePath === undefined || others.length > 0)
    return failure(candidates.length === 0 ? "missing" : "ambiguous");
  return probe({ relativePath, absolutePath: joinWorkspacePath(directory, relativePath) });
}

// Resolving and reading at once

export type ReferenceReadOutcome<T> =
  | { readonly status: "stale" | "blocked" | "failed" }
  | { readonly status: "ready"; readonly request: ResolvedFile; readonly file: T };

/** Exact: a bare name means the file in the workspace's root. */
export async function resolveAndReadWorkspaceReference<T>(
  request: ReferenceResolutionRequest & { readFile(absolutePath: string): Promise<T> },
): Promise<ReferenceReadOutcome<T>> {
  const { requestID, directory, rawTarget, trustedArtifactPaths } = request;
  const isCurrent = () => request.isCurrent(requestID, directory);
  const resolution = await resolveWorkspaceReference({
    requestID,
    directory,
    rawTarget,
    trustedArtifactPaths,
    isCurrent: (id, folder) => request.isCurrent(id, folder),
    listFiles: (folder, path) => request.listFiles(folder, path),
  });
  if (!isCurrent() || isFailure(resolution, "stale")) return { status: "stale" };
  if (!resolution.ok || !resolution.request) return { status: "blocked" };
  try {
    const file = await request.readFile(resolution.request.absolutePath);
    return isCurrent() ? { status: "ready", request: resolution.request, file } : { status: "stale" };
  } catch {
    return { status: isCurrent() ? "failed" : "stale" };
  }
}
