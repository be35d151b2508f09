import { stat } from "node:fs/promises";
import path from "node:path";
import type { PreviewFile, PreviewFileReference } from "@ostrel/protocol/bridge";
import { isPathText } from "@ostrel/protocol/bridge-input";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { type FileContent, readRegularFile } from "../util/files";
import { errorCode, inTurnOf, isPathInside, localPath, realPathOf } from "../util/paths";
import { externalPreviewMime, isArchive, opensAsProgram } from "./file-types";

/** Largest document or attachment that is read for a preview. */
export const MAX_ATTACHMENT_PREVIEW_BYTES = 31_457_280;

export type FileAccessResult =
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly reason: string };

export interface FileAccessRequest {
  readonly requestedPath: unknown;
  /** Normalised and real paths that the window may use. */
  readonly grantedPaths: ReadonlySet<string>;
  readonly workspaceDirectory: string;
}

/** Identifies a file: its path alone may lead to another one by now. */
export interface FileIdentity {
  /** The real path. */
  readonly path: string;
  readonly dev: bigint;
  readonly ino: bigint;
  readonly mime: string;
}

export function isAbsolutePathText(value: unknown): value is string {
  return isPathText(value) && path.isAbsolute(value);
}

/** The local paths that one part of a user's message carries. */
export function attachmentPathsOfPart(part: unknown): string[] {
  if (!isPlainRecord(part)) return [];
  const paths: unknown[] = [ostrelLocalAttachmentPath(part)];
  if (part["type"] === "file") {
    const source = asPlainRecord(part["source"]);
    if (source?.["type"] === "file") paths.push(source["path"]);
    if (typeof part["url"] === "string" && part["url"].startsWith("file://")) paths.push(localPath(part["url"]));
  }
  return paths
    .filter((candidate) => typeof candidate === "string" && candidate !== "")
    .map((text) => path.normalize(String(text)));
}

/** The path that the page recorded when the user attached a local file. */
function ostrelLocalAttachmentPath(part: unknown): string | null {
  const record = asPlainRecord(asPlainRecord(asPlainRecord(part)?.["metadata"])?.["ostrel.localAttachment"]);
  return record?.["schema"] === "ostrel.local-attachment/v1" && isAbsolutePathText(record["path"])
    ? record["path"]
    : null;
}

/**
 * A regular file inside the workspace, or one whose asked and real path are both granted: a link with a granted name
 * may lead elsewhere by now.
 */
export async function resolveOpenFileAccess(request: FileAccessRequest): Promise<FileAccessResult> {
  const { requestedPath, grantedPaths, workspaceDirectory } = request;
  if (!isAbsolutePathText(requestedPath)) return { ok: false, reason: "invalid-path" };
  const normalized = path.normalize(requestedPath);
  // A granted file may lie on another drive: the workspace doesn't wait for that.
  const folder = isPathInside(workspaceDirectory, normalized) ? workspaceDirectory : path.dirname(normalized);
  const workspace = await inTurnOf(folder, () => realPathOf(workspaceDirectory));
  const real = await inTurnOf(folder, () => realPathOf(normalized));
  const isGranted = grantedPaths.has(normalized);
  // Without a grant the answer mustn't tell whether a path outside the workspace exists.
  if (!real.ok) {
    const mayKnow = isGranted || isPathInside(workspaceDirectory, normalized);
    return { ok: false, reason: mayKnow ? real.reason : "not-granted" };
  }
  const isInWorkspace = workspace.ok && isPathInside(workspace.path, real.path);
  if (!isInWorkspace && !(isGranted && grantedPaths.has(real.path))) return { ok: false, reason: "not-granted" };
  try {
    const facts = await inTurnOf(folder, () => stat(real.path));
    if (!facts.isFile()) return { ok: false, reason: "unsupported-type" };
  } catch (error) {
    return { ok: false, reason: failureReason(error) };
  }
  return { ok: true, path: real.path };
}

/**
 * The real path of a folder that the file manager may be asked to show, or null. A page names its own workspace, so
 * that may be a program as well, which opening would start.
 */
export async function resolveFolderToOpen(folder: string): Promise<string | null> {
  const real = await realPathOf(folder);
  if (!real.ok) return null;
  const facts = await stat(real.path).catch(() => null);
  return facts?.isDirectory() && !(await startsWhenOpened(real.path)) ? real.path : null;
}

/** True for a program: opening would run it, and a page can ask for that without a click of the user. */
export async function startsWhenOpened(file: string): Promise<boolean> {
  if (!opensAsProgram(file)) return false;
  // Only a Mac has folders that are programs: elsewhere a project may well be called "example.com".
  return process.platform === "darwin" || !(await stat(file).catch(() => null))?.isDirectory();
}

/** Archives get their menu only inside the workspace. */
export async function resolveArchiveFileAccess(request: FileAccessRequest): Promise<FileAccessResult> {
  const access = await resolveOpenFileAccess({ ...request, grantedPaths: new Set() });
  return access.ok && !isArchive(access.path) ? { ok: false, reason: "unsupported-type" } : access;
}

/** Reads a document of the workspace, or a granted one, for the preview panel. */
export async function readDocFileForPreview(request: FileAccessRequest): Promise<PreviewFile> {
  const access = await resolveOpenFileAccess(request);
  if (!access.ok) throw previewRefused(access.reason);
  const mime = externalPreviewMime(access.path);
  if (mime === undefined) throw previewRefused("unsupported-type");
  const { content } = await readPreview(access.path);
  return previewFile(String(request.requestedPath), mime, content);
}

export type ReadPreviewInspection =
  | { readonly status: "ready"; readonly file: PreviewFileReference; readonly identity: FileIdentity }
  | { readonly status: "error"; readonly reason: "missing" | "unsupported" | "too-large" };

/** Looks at a file that the agent has read, and pins it. */
export async function inspectReadPreviewFile(file: string): Promise<ReadPreviewInspection> {
  const refusal = (reason: "missing" | "unsupported" | "too-large") => ({ status: "error", reason }) as const;
  const real = await realPathOf(file);
  if (!real.ok) return refusal("missing");
  const mime = externalPreviewMime(real.path);
  if (mime === undefined) return refusal("unsupported");
  try {
    const facts = await stat(real.path, { bigint: true });
    if (!facts.isFile()) return refusal("unsupported");
    if (facts.size > MAX_ATTACHMENT_PREVIEW_BYTES) return refusal("too-large");
    return {
      status: "ready",
      file: { path: real.path, name: path.basename(real.path), mime },
      identity: { path: real.path, dev: facts.dev, ino: facts.ino, mime },
    };
  } catch {
    return refusal("missing");
  }
}

/** Reads a pinned file. If another one has taken its place, nothing is read. */
export async function readAuthorizedReadPreviewFile(request: {
  readonly requestedPath: string;
  readonly capability: FileIdentity;
}): Promise<PreviewFile> {
  const { requestedPath, capability } = request;
  const real = await realPathOf(requestedPath);
  if (!real.ok) throw previewRefused(real.reason);
  if (real.path !== capability.path) throw previewRefused("stale");
  const mime = externalPreviewMime(real.path);
  if (mime === undefined) throw previewRefused("unsupported-type");
  const { content, dev, ino } = await readPreview(real.path);
  if (dev !== capability.dev || ino !== capability.ino) throw previewRefused("stale");
  return previewFile(requestedPath, mime, content);
}

/** The given paths that are files of the workspace, behind all links. */
export async function existingWorkspaceFilePaths(request: {
  readonly requestedPaths: readonly string[];
  readonly workspaceDirectory: string;
}): Promise<string[]> {
  const { requestedPaths, workspaceDirectory } = request;
  const workspace = await inTurnOf(workspaceDirectory, () => realPathOf(workspaceDirectory));
  if (!workspace.ok) return [];
  const exists = async (requested: string): Promise<boolean> => {
    if (!isPathText(requested)) return false;
    const named = path.resolve(workspaceDirectory, requested);
    // These names come from the agent's text, without a click, and Windows signs in to any share that is looked at.
    if (!isPathInside(workspaceDirectory, named) && !isPathInside(workspace.path, named)) return false;
    const real = await realPathOf(named);
    if (!real.ok || !isPathInside(workspace.path, real.path)) return false;
    return stat(real.path).then(
      (facts) => facts.isFile(),
      () => false,
    );
  };
  const existing: string[] = [];
  // Each has a turn of its own: a prompt doesn't wait for all of them.
  for (const file of requestedPaths) if (await inTurnOf(workspaceDirectory, () => exists(file))) existing.push(file);
  return existing;
}

/** The page tells refusals apart by these words. */
export function previewRefused(reason: string): Error {
  return new Error(`doc preview refused: ${reason}`);
}

export function failureReason(error: unknown): "permission-denied" | "missing" {
  return ["EACCES", "EPERM"].includes(errorCode(error)) ? "permission-denied" : "missing";
}

function previewFile(requestedPath: string, mime: string, content: Buffer): PreviewFile {
  return { name: path.basename(requestedPath), mime, base64: content.toString("base64"), size: content.length };
}

const READ_REFUSALS: Readonly<Record<string, string>> = {
  ELOOP: "stale", // the path was real a moment ago
  EINVAL: "unsupported-type",
  EFBIG: "too-large",
};

function readPreview(file: string): Promise<FileContent> {
  return readRegularFile(file, MAX_ATTACHMENT_PREVIEW_BYTES).catch((error: unknown) => {
    throw previewRefused(READ_REFUSALS[errorCode(error)] ?? failureReason(error));
  });
}
