import { stat } from "node:fs/promises";
import path from "node:path";
import type { OpenResult, PreviewFile, ReadPreviewGrant, WorkspaceDirectoryStatus } from "@ostrel/protocol/bridge";
import { readPreviewCapabilityInput, workspaceFilePaths } from "@ostrel/protocol/bridge-input";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { Shell } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";
import type { WindowBindings } from "../ipc/window-binding";
import { type EngineAddress, engineFetch } from "../util/http";
import { errorCode, isPathInside, parseDirectory, realPathOf } from "../util/paths";
import type { AttachmentChecks, AttachmentVerificationOwner } from "./attachment-inspection";
import {
  existingWorkspaceFilePaths,
  type FileAccessResult,
  failureReason,
  inspectReadPreviewFile,
  isAbsolutePathText,
  previewRefused,
  readAuthorizedReadPreviewFile,
  readDocFileForPreview,
  resolveFolderToOpen,
  resolveOpenFileAccess,
  startsWhenOpened,
} from "./doc-file-access";
import type { FileGrants } from "./file-grants";
import { type ReadPreviewCapabilityStore, verifyCompletedReadPreviewSource } from "./read-preview-capability";
import { ENGINE_CHECK_TIMEOUT_MS, readBoundedAttachmentJSON, type SessionAttachments } from "./session-attachments";

export interface FileReadingParts {
  readonly system: Pick<Shell["system"], "openPath">;
  readonly bindings: WindowBindings;
  readonly grants: FileGrants;
  readonly capabilities: ReadPreviewCapabilityStore;
  readonly attachments: Pick<AttachmentChecks, "exactAttachmentGrants">;
  readonly sessionAttachments: SessionAttachments;
  readonly engine: () => EngineAddress | null;
  readonly htmlPreview: { urlFor(file: { workspaceDirectory: string; absolutePath: string }): Promise<string> };
}

/** What a window may do with granted files: read them for the preview panel, open them with the system. */
export function createFileReading(parts: FileReadingParts) {
  const { system, bindings, grants, capabilities, attachments, sessionAttachments } = parts;

  async function authorizeReadPreview(request: PageRequest, value: unknown): Promise<ReadPreviewGrant> {
    const refusal = (reason: string): ReadPreviewGrant => ({ status: "error", reason });
    try {
      const input = readPreviewCapabilityInput(value);
      const ownerID = request.window.page.id;
      const { sessionID, messageID, callID, partID } = input;
      const directory = bindings.dirForEvent(request.sender);
      const generation = capabilities.generation(ownerID);
      const isCurrent = () =>
        bindings.get(ownerID)?.session === sessionID &&
        bindings.dirForEvent(request.sender) === directory &&
        capabilities.generation(ownerID) === generation;
      const engine = parts.engine();
      if (!isCurrent() || !engine) return refusal("invalid-source");

      const route = `/session/${encodeURIComponent(sessionID)}/message/${encodeURIComponent(messageID)}`;
      const response = await engineFetch(engine, route, { directory, timeoutMs: ENGINE_CHECK_TIMEOUT_MS });
      if (!response.ok) {
        await response.body?.cancel();
        return refusal("invalid-source");
      }
      if (!isCurrent()) return refusal("stale");
      const message = await readBoundedAttachmentJSON(response);
      if (!isCurrent()) return refusal("stale");
      const source = verifyCompletedReadPreviewSource({ messages: [message], input, directory });
      if (!source.ok) return refusal(source.reason);
      const inspection = await inspectReadPreviewFile(source.path);
      if (!isCurrent()) return refusal("stale");
      if (inspection.status !== "ready") return inspection;
      capabilities.grant({
        ...inspection.identity,
        ownerID,
        generation,
        sessionID,
        directory,
        messageID,
        callID,
        partID,
      });
      return { status: "ready", file: inspection.file };
    } catch {
      return refusal("invalid-source"); // malformed input, or an engine that doesn't answer
    }
  }

  async function readDocFile(request: PageRequest, value: unknown): Promise<PreviewFile> {
    const { path: requestedPath, sessionID, attachmentSource } = asPlainRecord(value) ?? {};
    if (attachmentSource !== undefined) {
      const exact = await attachments.exactAttachmentGrants(request, requestedPath, sessionID, attachmentSource);
      if (exact.status !== "ready") throw previewRefused(exact.status);
      if (!exact.identity) throw previewRefused("unsupported-type");
      const file = await readAuthorizedReadPreviewFile({
        requestedPath: exact.identity.path,
        capability: exact.identity,
      });
      if (!exact.owner.isCurrent()) throw previewRefused("unavailable");
      return file;
    }

    const ownerID = request.window.page.id;
    const workspaceDirectory = bindings.dirForEvent(request.sender);
    const generation = capabilities.generation(ownerID);
    const capability = capabilities.lookup({
      ownerID,
      generation,
      sessionID,
      directory: workspaceDirectory,
      path: requestedPath,
    });
    if (capability) {
      try {
        return await readAuthorizedReadPreviewFile({ requestedPath: capability.path, capability });
      } catch (error) {
        capabilities.revoke({ ownerID, path: capability.path });
        throw error;
      }
    }
    const grantedPaths = await grants.grantsForDocRequest(request, requestedPath, sessionID);
    return readDocFileForPreview({ requestedPath, grantedPaths, workspaceDirectory });
  }

  /** Finds out whether an attachment may be opened; a folder may. */
  async function resolveLocalAttachmentOpenPath(
    request: PageRequest,
    file: unknown,
    sessionID: unknown,
    verifiedPaths?: ReadonlySet<string>,
  ): Promise<FileAccessResult> {
    if (!isAbsolutePathText(file)) return { ok: false, reason: "invalid-path" };
    const requested = path.normalize(file);
    const pageId = request.window.page.id;
    const workspaceDirectory = bindings.dirForEvent(request.sender);
    const isGranted = grants.grantedDocPathsForSender(pageId).has(requested);
    const isVerified =
      !isGranted &&
      (verifiedPaths
        ? verifiedPaths.has(requested)
        : await sessionAttachments.verifySessionAttachmentPath(requested, workspaceDirectory, sessionID));
    if (!isGranted && !isVerified) return { ok: false, reason: "not-granted" };
    const real = await realPathOf(requested);
    if (!real.ok) return { ok: false, reason: real.reason === "permission-denied" ? real.reason : "missing" };
    if (isGranted && !grants.grantedDocPathsForSender(pageId).has(real.path)) {
      return { ok: false, reason: "not-granted" };
    }
    const facts = await stat(real.path).catch(failureReason);
    if (typeof facts === "string") return { ok: false, reason: facts };
    if (!facts.isDirectory() && !facts.isFile()) return { ok: false, reason: "unsupported-type" };
    grants.grant(pageId, requested, real.path);
    if (facts.isDirectory()) return { ok: true, path: real.path };
    return resolveOpenFileAccess({
      requestedPath: requested,
      grantedPaths: grants.grantedDocPathsForSender(pageId),
      workspaceDirectory,
    });
  }

  async function openResolved(access: FileAccessResult, owner?: AttachmentVerificationOwner): Promise<OpenResult> {
    if (!access.ok) return { error: access.reason };
    if (owner && !owner.isCurrent()) return { error: "unavailable" };
    if (await startsWhenOpened(access.path)) return { error: "unsupported-type" };
    const failure = await system.openPath(access.path).catch(() => "failed");
    return failure === "" ? { opened: true } : { error: "open-failed" };
  }

  /** The attachment of one exact message part, with the workspace to judge it by. */
  async function openExact(
    request: PageRequest,
    input: Readonly<Record<string, unknown>>,
    workspaceOf: (owner: AttachmentVerificationOwner) => string,
  ): Promise<OpenResult> {
    const { path: requestedPath, sessionID, attachmentSource } = input;
    const exact = await attachments.exactAttachmentGrants(request, requestedPath, sessionID, attachmentSource);
    if (exact.status !== "ready") return { error: exact.status };
    const workspaceDirectory = workspaceOf(exact.owner);
    const access = await resolveOpenFileAccess({ requestedPath, grantedPaths: exact.granted, workspaceDirectory });
    return openResolved(access, exact.owner);
  }

  return {
    resolveLocalAttachmentOpenPath,
    authorizeReadPreview,
    readDocFile,

    async openLocalFile(request: PageRequest, value: unknown): Promise<OpenResult> {
      const input = asPlainRecord(value) ?? {};
      const workspaceDirectory = bindings.dirForEvent(request.sender);
      if (input["attachmentSource"] !== undefined) return openExact(request, input, () => workspaceDirectory);
      const { path: requestedPath, sessionID } = input;
      const grantedPaths = await grants.grantsForDocRequest(request, requestedPath, sessionID);
      return openResolved(await resolveOpenFileAccess({ requestedPath, grantedPaths, workspaceDirectory }));
    },

    async openLocalAttachment(request: PageRequest, value: unknown): Promise<OpenResult> {
      const input = asPlainRecord(value) ?? {};
      if (input["attachmentSource"] !== undefined) return openExact(request, input, (owner) => owner.directory);
      return openResolved(await resolveLocalAttachmentOpenPath(request, input["path"], input["sessionID"]));
    },

    async openWorkspaceInFileManager(request: PageRequest, value: unknown): Promise<boolean> {
      try {
        const named = parseDirectory(asPlainRecord(value)?.["directory"]);
        const folder = await resolveFolderToOpen(named);
        if (folder === null) return false;
        // The menu of any project asks for its folder. Folders within the own one also come from the agent's text: there
        // a link must not lead out of the project.
        const workspace = bindings.dirForEvent(request.sender);
        const real = await realPathOf(workspace);
        const isWithin = (path: string) => isPathInside(workspace, path) || (real.ok && isPathInside(real.path, path));
        if (isWithin(named) && !isWithin(folder)) return false;
        return (await system.openPath(folder)) === "";
      } catch {
        return false; // no such folder, or nothing that opens it
      }
    },

    async workspaceDirectoryStatus(_request: PageRequest, value: unknown): Promise<WorkspaceDirectoryStatus> {
      let directory: string;
      try {
        directory = parseDirectory(asPlainRecord(value)?.["directory"]);
      } catch {
        return "missing";
      }
      try {
        return (await stat(directory)).isDirectory() ? "directory" : "not-directory";
      } catch (error) {
        return ["ENOENT", "ENOTDIR"].includes(errorCode(error)) ? "missing" : "inaccessible";
      }
    },

    existingWorkspaceFiles(request: PageRequest, value: unknown): Promise<readonly string[]> {
      const { paths } = workspaceFilePaths(value, "invalid workspace file paths");
      const workspaceDirectory = bindings.dirForEvent(request.sender);
      return existingWorkspaceFilePaths({ requestedPaths: paths, workspaceDirectory });
    },

    async workspaceHtmlPreviewURL(request: PageRequest, value: unknown): Promise<{ url: string }> {
      const absolutePath = asPlainRecord(value)?.["path"];
      if (typeof absolutePath !== "string" || absolutePath === "") {
        throw new TypeError("invalid workspace HTML preview path");
      }
      const workspaceDirectory = bindings.dirForEvent(request.sender);
      return { url: await parts.htmlPreview.urlFor({ workspaceDirectory, absolutePath }) };
    },
  };
}
