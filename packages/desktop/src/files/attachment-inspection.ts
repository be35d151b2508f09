import path from "node:path";
import type { AttachmentInspection, AttachmentSource } from "@ostrel/protocol/bridge";
import { MAX_INSPECTED_ATTACHMENTS } from "@ostrel/protocol/bridge-input";
import { asPlainRecord, hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import type { MenuItem } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { type WindowBindings, windowRecords } from "../ipc/window-binding";
import { type FileIdentity, isAbsolutePathText } from "./doc-file-access";
import type { FileGrants } from "./file-grants";
import type { ReadPreviewCapabilityStore } from "./read-preview-capability";
import type { SessionAttachmentIndex, SessionAttachments } from "./session-attachments";
import { normalizeAttachmentSource, type SourceCheck, type SourceStatus } from "./source-attachment-verification";

/** For whom attachments are checked: one window that shows one session of one workspace. */
export interface AttachmentVerificationOwner {
  readonly directory: string;
  readonly sessionID: unknown;
  readonly controller: AbortController;
  isCurrent(): boolean;
  readonly canonicalPaths: Map<string, string>;
}

/** Holds for the request that asked for it, and for nothing after it. */
export interface ExactAttachmentGrant {
  readonly status: string;
  readonly owner: AttachmentVerificationOwner;
  /** Absent for a folder and for a refusal. */
  readonly identity?: FileIdentity;
  readonly granted: ReadonlySet<string>;
}

export interface AttachmentChecks {
  exactAttachmentGrants(
    request: PageRequest,
    file: unknown,
    sessionID: unknown,
    source: unknown,
  ): Promise<ExactAttachmentGrant>;
  /** The check before each action of a menu: the same file must still be the user's attachment. */
  exactAttachmentMenuCheck(
    request: PageRequest,
    file: unknown,
    sessionID: unknown,
    source: unknown,
    initial: ExactAttachmentGrant,
    owner: { isCurrent(): boolean },
  ): () => Promise<boolean>;
  inspectLocalAttachments(request: PageRequest, input: unknown): Promise<readonly AttachmentInspection[]>;
}

const NOTHING_VERIFIED: SessionAttachmentIndex = { paths: new Set(), inspectionIncomplete: false };

export function createAttachmentChecks(parts: {
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly grants: FileGrants;
  readonly capabilities: Pick<ReadPreviewCapabilityStore, "generation">;
  readonly sessionAttachments: SessionAttachments;
  readonly verifier: { verify(check: SourceCheck): Promise<SourceStatus> };
}): AttachmentChecks {
  const { events, trust, bindings, grants, capabilities, sessionAttachments, verifier } = parts;
  const sourceAttachmentOwners = windowRecords<{ owner: AttachmentVerificationOwner | null }>(
    events,
    () => ({ owner: null }),
    ({ owner }) => owner?.controller.abort(),
  );
  events.on("pageReleased", ({ pageId }) => sourceAttachmentOwners.drop(pageId));
  events.on("workspaceChanged", ({ pageId, ends }) => {
    if (ends.includes("attachment-checks")) sourceAttachmentOwners.drop(pageId);
  });

  function sourceAttachmentOwner({ sender }: PageRequest, sessionID: unknown): AttachmentVerificationOwner {
    const window = trust.getTrustedMainRendererWindow(sender);
    const pageId = window.page.id;
    const directory = bindings.dirForEvent(sender);
    const generation = capabilities.generation(pageId);
    const controller = new AbortController();
    const sessionNow = () => bindings.get(pageId)?.session ?? undefined;
    if (sessionNow() !== sessionID) {
      // A request for another session must not disturb the one on screen.
      controller.abort();
      return { directory, sessionID, controller, isCurrent: () => false, canonicalPaths: new Map() };
    }
    const stored = sourceAttachmentOwners.peek(pageId)?.owner;
    if (stored?.sessionID === sessionID && stored?.isCurrent()) return stored;
    sourceAttachmentOwners.drop(pageId);
    const owner: AttachmentVerificationOwner = {
      directory,
      sessionID,
      controller,
      canonicalPaths: new Map(),
      isCurrent: () =>
        !controller.signal.aborted &&
        trust.isTrustedOstrelWindow(window) &&
        sender.current &&
        bindings.dirForEvent(sender) === directory &&
        sessionNow() === sessionID &&
        capabilities.generation(pageId) === generation,
    };
    sourceAttachmentOwners.get(pageId).owner = owner;
    return owner;
  }

  async function verifySource(
    source: AttachmentSource,
    sessionID: unknown,
    owner: AttachmentVerificationOwner,
  ): Promise<SourceStatus> {
    if (typeof sessionID !== "string") return "not-granted";
    const { directory, controller, isCurrent } = owner;
    return verifier.verify({ directory, sessionID, source, signal: controller.signal, isCurrent });
  }

  async function exactAttachmentGrants(
    request: PageRequest,
    file: unknown,
    sessionID: unknown,
    source: unknown,
  ): Promise<ExactAttachmentGrant> {
    const owner = sourceAttachmentOwner(request, sessionID);
    const refusal = (status: string): ExactAttachmentGrant => ({ status, owner, granted: new Set() });
    const exact = isPlainRecord(source) && hasExactKeys(source, ["messageID", "partID"]);
    const normalized = exact ? normalizeAttachmentSource({ path: file, ...source }) : null;
    if (!normalized) return refusal("not-granted");
    const status = await verifySource(normalized, sessionID, owner);
    if (status !== "ready") return refusal(status);

    let identity: FileIdentity | undefined;
    const inspection = await grants.inspectLocalAttachmentPath(request, file, sessionID, onlyPath(normalized.path), {
      owner,
      persist: false,
      identified: (found) => {
        identity = found;
      },
    });
    // What can't be previewed may still be opened.
    if (!["ready", "unsupported", "too-large"].includes(inspection.status)) return refusal(inspection.status);
    const real = owner.canonicalPaths.get(normalized.path);
    if (real === undefined || !owner.isCurrent()) return refusal("unavailable");
    return { status: "ready", owner, granted: new Set([normalized.path, real]), ...(identity ? { identity } : {}) };
  }

  async function inspectWithSources(
    request: PageRequest,
    file: string,
    sessionID: unknown,
    sources: readonly AttachmentSource[],
    owner: AttachmentVerificationOwner,
  ): Promise<AttachmentInspection> {
    const statuses = await Promise.all(sources.map((source) => verifySource(source, sessionID, owner)));
    if (!statuses.includes("ready")) {
      return { path: file, status: statuses.includes("unavailable") ? "unavailable" : "not-granted" };
    }
    const verified = onlyPath(path.normalize(file));
    return grants.inspectLocalAttachmentPath(request, file, sessionID, verified, { owner, persist: false });
  }

  return {
    exactAttachmentGrants,

    exactAttachmentMenuCheck: (request, file, sessionID, source, initial, owner) => async () => {
      if (!owner.isCurrent()) return false;
      const now = await exactAttachmentGrants(request, file, sessionID, source);
      return (
        now.status === "ready" &&
        owner.isCurrent() &&
        now.owner.isCurrent() &&
        isSameFile(now.identity, initial.identity)
      );
    },

    async inspectLocalAttachments(request, input) {
      const record = asPlainRecord(input) ?? {};
      const pageId = request.window.page.id;
      const sessionID = record["sessionID"];
      const paths: readonly unknown[] = Array.isArray(record["paths"])
        ? record["paths"].slice(0, MAX_INSPECTED_ATTACHMENTS)
        : [];
      const owner = sourceAttachmentOwner(request, sessionID ?? bindings.get(pageId)?.session ?? undefined);
      const sources = sourcesByPath(record["sources"]);
      const granted = grants.grantedDocPathsForSender(pageId);
      const needsIndex = paths.some((file) => {
        if (!isAbsolutePathText(file)) return false;
        const normalized = path.normalize(file);
        return !sources.has(normalized) && !granted.has(normalized);
      });
      const index = needsIndex
        ? await sessionAttachments.loadSessionAttachmentPaths(bindings.dirForEvent(request.sender), sessionID)
        : NOTHING_VERIFIED;
      const inspections = await Promise.all(
        paths.map((file) => {
          const known = isAbsolutePathText(file) ? sources.get(path.normalize(file)) : undefined;
          return known
            ? inspectWithSources(request, String(file), sessionID, known, owner)
            : grants.inspectLocalAttachmentPath(request, file, sessionID, index, { owner });
        }),
      );
      if (owner.isCurrent()) return inspections;
      return paths.map((file) => ({ path: typeof file === "string" ? file : "", status: "unavailable" }));
    },
  };
}

function onlyPath(file: string): SessionAttachmentIndex {
  return { paths: new Set([file]), inspectionIncomplete: false };
}

function sourcesByPath(value: unknown): Map<string, AttachmentSource[]> {
  const sources = new Map<string, AttachmentSource[]>();
  if (value === undefined) return sources;
  if (!Array.isArray(value) || value.length > MAX_INSPECTED_ATTACHMENTS) throw invalidSources();
  for (const entry of value) {
    const source = normalizeAttachmentSource(entry);
    if (!source) throw invalidSources();
    sources.set(source.path, [...(sources.get(source.path) ?? []), source]);
  }
  return sources;
}

function invalidSources(): TypeError {
  return new TypeError("Invalid attachment sources");
}

function isSameFile(now: FileIdentity | undefined, before: FileIdentity | undefined): boolean {
  return now?.path === before?.path && now?.dev === before?.dev && now?.ino === before?.ino;
}

/** Lets each action of a menu, in submenus too, run only after the check has said yes. */
export function sourceAttachmentMenuActions(
  template: readonly MenuItem[],
  beforeAction?: () => Promise<boolean>,
): readonly MenuItem[] {
  if (!beforeAction) return template;
  return template.map((item) => {
    const { click, items } = item;
    const copy = items ? { ...item, items: sourceAttachmentMenuActions(items, beforeAction) } : { ...item };
    if (!click) return copy;
    return {
      ...copy,
      async click() {
        if (await beforeAction()) await click();
      },
    };
  });
}
