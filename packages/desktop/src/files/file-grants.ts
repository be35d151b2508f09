import { stat } from "node:fs/promises";
import path from "node:path";
import type { AttachmentInspection, LocalFileInspection } from "@ostrel/protocol/bridge";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import { type WindowBindings, windowRecords } from "../ipc/window-binding";
import { inTurnOf, realPathOf } from "../util/paths";
import { type FileIdentity, failureReason, isAbsolutePathText, MAX_ATTACHMENT_PREVIEW_BYTES } from "./doc-file-access";
import { DIRECTORY_ATTACHMENT_MIME, extensionOf, externalPreviewMime, UNKNOWN_MIME } from "./file-types";
import { inspectDocAttachment, inspectLocalFileAttachment } from "./local-inspection";
import type { SessionAttachmentIndex, SessionAttachments } from "./session-attachments";

/**
 * For whom a file is checked. `canonicalPaths` keeps the first real path of each name: no other one is accepted later.
 */
interface InspectionOwner {
  isCurrent(): boolean;
  readonly canonicalPaths: Map<string, string>;
}

interface InspectionOptions {
  readonly owner?: InspectionOwner;
  /** False: nothing of this check stays as a grant. */
  readonly persist?: boolean;
  /** Called with the inspected file if `persist` is false. */
  readonly identified?: (identity: FileIdentity) => void;
}

/** The files and folders outside the workspace that a window may use. They end with the window. */
export interface FileGrants {
  grantedDocPathsForSender(pageId: number): ReadonlySet<string>;
  /** Adds both the asked and the real path. */
  grant(pageId: number, ...paths: readonly string[]): void;
  /** Grants a document; null when it is none. Fails when it is missing or too large. */
  grantDocPathForEvent(request: PageRequest, file: unknown): Promise<LocalFileInspection | null>;
  /** Grants any regular file. */
  grantLocalAttachmentPathForEvent(request: PageRequest, file: unknown): Promise<LocalFileInspection | null>;
  /** The window's grants, with the path among them if the engine knows it as an attachment of the session. */
  grantsForDocRequest(request: PageRequest, file: unknown, sessionID: unknown): Promise<ReadonlySet<string>>;
  inspectLocalAttachmentPath(
    request: PageRequest,
    file: unknown,
    sessionID: unknown,
    verified?: SessionAttachmentIndex,
    options?: InspectionOptions,
  ): Promise<AttachmentInspection>;
}

export function createFileGrants(parts: {
  readonly events: HostEvents;
  readonly bindings: WindowBindings;
  readonly sessionAttachments: SessionAttachments;
}): FileGrants {
  const { events, bindings, sessionAttachments } = parts;
  const grantedDocPreviewPaths = windowRecords<Set<string>>(events, () => new Set());

  const grant = (pageId: number, ...paths: readonly string[]) => {
    // A window that closed during a dialog gets no new record.
    if (!bindings.get(pageId)) return;
    const granted = grantedDocPreviewPaths.get(pageId);
    for (const file of paths) granted.add(path.normalize(file));
  };
  const grantedDocPathsForSender = (pageId: number): ReadonlySet<string> =>
    grantedDocPreviewPaths.peek(pageId) ?? new Set();

  const granting =
    (inspect: (file: unknown) => Promise<LocalFileInspection | null>) =>
    async ({ window }: PageRequest, file: unknown) => {
      const inspection = await inspect(file);
      if (inspection) grant(window.page.id, String(file), inspection.path);
      return inspection;
    };
  const grantLocalAttachmentPathForEvent = granting(inspectLocalFileAttachment);

  return {
    grantedDocPathsForSender,
    grant,
    grantDocPathForEvent: granting(inspectDocAttachment),
    grantLocalAttachmentPathForEvent,

    async grantsForDocRequest(request, file, sessionID) {
      const pageId = request.window.page.id;
      if (typeof file === "string" && !grantedDocPathsForSender(pageId).has(path.normalize(file))) {
        const directory = bindings.dirForEvent(request.sender);
        if (await sessionAttachments.verifySessionAttachmentPath(file, directory, sessionID)) {
          await grantLocalAttachmentPathForEvent(request, file).catch(() => null); // it is refused by the caller's check
        }
      }
      return grantedDocPathsForSender(pageId);
    },

    async inspectLocalAttachmentPath(request, file, sessionID, verified, options = {}) {
      const { owner, persist = true, identified } = options;
      if (!isAbsolutePathText(file)) {
        return { path: file === undefined || file === null ? "" : String(file), status: "unavailable" };
      }
      const pageId = request.window.page.id;
      const requested = path.normalize(file);
      const answer = (status: AttachmentInspection["status"]): AttachmentInspection => ({ path: requested, status });
      const granted = persist ? grantedDocPathsForSender(pageId) : new Set<string>();
      const keep = (...paths: string[]) => {
        if (persist) grant(pageId, ...paths);
      };
      const isStale = () => owner !== undefined && !owner.isCurrent();

      const isGranted = granted.has(requested);
      const isVerified =
        !isGranted &&
        (verified
          ? verified.paths.has(requested)
          : await sessionAttachments.verifySessionAttachmentPath(
              requested,
              bindings.dirForEvent(request.sender),
              sessionID,
            ));
      if (!isGranted && !isVerified) return answer(verified?.inspectionIncomplete ? "unavailable" : "not-granted");
      if (isStale()) return answer("unavailable");

      const real = await inTurnOf(path.dirname(requested), () => realPathOf(requested));
      if (isStale()) return answer("unavailable");
      if (!real.ok) return answer(real.reason === "permission-denied" ? "permission-denied" : "missing");
      const pinned = persist ? undefined : owner?.canonicalPaths.get(requested);
      if (pinned !== undefined && pinned !== real.path) return answer("not-granted");
      // A link with a granted name may lead elsewhere by now.
      if (isGranted && !granted.has(real.path)) return answer("not-granted");

      const facts = await stat(real.path, { bigint: true }).catch(failureReason);
      if (isStale()) return answer("unavailable");
      if (typeof facts === "string") return answer(facts);
      if (!persist && owner) {
        const known = owner.canonicalPaths.get(requested);
        if (known !== undefined && known !== real.path) return answer("not-granted");
        owner.canonicalPaths.set(requested, real.path);
      }

      if (facts.isDirectory()) {
        keep(requested, real.path);
        return { path: requested, status: "ready", type: "directory", mime: DIRECTORY_ATTACHMENT_MIME, size: 0 };
      }
      if (!facts.isFile()) return answer("unsupported");
      keep(requested, real.path);
      const mime = externalPreviewMime(real.path);
      if (!persist) identified?.({ path: real.path, dev: facts.dev, ino: facts.ino, mime: mime ?? UNKNOWN_MIME });
      const size = Number(facts.size);
      const described = { path: requested, type: "file", mime: mime ?? UNKNOWN_MIME, size } as const;
      if (size > MAX_ATTACHMENT_PREVIEW_BYTES) return { ...described, status: "too-large" };
      const isVectorImage = mime === "application/xml" && extensionOf(real.path) === ".svg";
      return { ...described, status: mime === undefined || isVectorImage ? "unsupported" : "ready" };
    },
  };
}
