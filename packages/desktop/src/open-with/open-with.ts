import { stat } from "node:fs/promises";
import path from "node:path";
import type { FileMenuResult, OpenTarget } from "@ostrel/protocol/bridge";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { MenuItem, Shell, Window } from "@ostrel/shell/port";
import { type ExactAttachmentGrant, sourceAttachmentMenuActions } from "../files/attachment-inspection";
import {
  type FileAccessResult,
  isAbsolutePathText,
  resolveArchiveFileAccess,
  resolveFolderToOpen,
  resolveOpenFileAccess,
} from "../files/doc-file-access";
import { isArchive } from "../files/file-types";
import type { FileServices } from "../files/files";
import type { HostEvents } from "../ipc/host-events";
import { type Ownership, takeOwnership } from "../ipc/request-origin";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import { type WindowBindings, windowRecords } from "../ipc/window-binding";
import type { ContextMenuController, MenuOwner } from "../menus/context-menus";
import { launchDetached } from "../util/process";
import { createApplicationIcons } from "./application-icons";
import { createOpenMenus } from "./open-menus";
import { type MachineProbes, thisMachine } from "./probes";

export interface OpenWithParts {
  readonly shell: Pick<Shell, "system" | "clipboard" | "menus">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly files: Pick<
    FileServices,
    "grants" | "attachments" | "sessionAttachments" | "resolveLocalAttachmentOpenPath"
  >;
  readonly contextMenus: Pick<ContextMenuController, "cancel" | "showFile">;
  readonly probes?: MachineProbes;
  readonly launch?: typeof launchDetached;
}

/**
 * For a menu whose choice isn't awaited: a click that fails, as when another program holds the clipboard, is ignored.
 */
const unwatched = (items: readonly MenuItem[]): MenuItem[] =>
  items.map((item) => {
    const { items: children, click } = item;
    return {
      ...item,
      ...(children && { items: unwatched(children) }),
      ...(click && { click: () => void Promise.resolve(click()).catch(() => {}) }),
    };
  });

/** Opening the workspace and files with other applications, and the context menus of files and folders. */
export function createOpenWith(parts: OpenWithParts) {
  const { shell, events, trust, bindings, files, contextMenus, probes = thisMachine, launch = launchDetached } = parts;
  const { grants, attachments, sessionAttachments } = files;
  const icons = createApplicationIcons({ system: shell.system, probes });
  const menus = createOpenMenus({ shell, probes, icons, launch });
  /** The latest request of each page; an earlier one is stale, however long its menu took to build. */
  const fileContextMenuRequests = windowRecords<{ token: object | null }>(events, () => ({ token: null }));

  function popup(window: Window, items: readonly MenuItem[]): void {
    if (!window.alive) return;
    shell.menus
      .build(unwatched(items))
      .popup(window)
      .catch((error: unknown) => console.error("file menu failed:", error));
  }

  interface ResolvedFile {
    readonly access: FileAccessResult;
    readonly exact: ExactAttachmentGrant | null;
  }

  /** May the window open this file, by the exact message part it names or by its grants? */
  async function resolveFile(request: PageRequest, value: unknown): Promise<ResolvedFile> {
    const { path: requestedPath, sessionID, attachmentSource } = asPlainRecord(value) ?? {};
    const workspaceDirectory = bindings.dirForEvent(request.sender);
    if (attachmentSource === undefined) {
      const grantedPaths = await grants.grantsForDocRequest(request, requestedPath, sessionID);
      return { access: await resolveOpenFileAccess({ requestedPath, grantedPaths, workspaceDirectory }), exact: null };
    }
    const exact = await attachments.exactAttachmentGrants(request, requestedPath, sessionID, attachmentSource);
    if (exact.status !== "ready") return { access: { ok: false, reason: exact.status }, exact };
    const access = await resolveOpenFileAccess({ requestedPath, grantedPaths: exact.granted, workspaceDirectory });
    return { access: exact.owner.isCurrent() ? access : { ok: false, reason: "unavailable" }, exact };
  }

  async function getFileOpenTarget(request: PageRequest, value: unknown): Promise<OpenTarget | null> {
    const { access, exact } = await resolveFile(request, value);
    if (!access.ok) return null;
    const target = await menus.fileOpenTarget(access.path);
    return exact && !exact.owner.isCurrent() ? null : target;
  }

  async function showFileOpenMenu(request: PageRequest, value: unknown): Promise<boolean> {
    const { access, exact } = await resolveFile(request, value);
    if (!access.ok) return false;
    const items = await menus.fileOpenMenu(access.path);
    if (!exact) {
      popup(request.window, items);
      return true;
    }
    const { path: file, sessionID, attachmentSource } = asPlainRecord(value) ?? {};
    const owner = menuOwner(request, () => exact.owner.isCurrent());
    const check = attachments.exactAttachmentMenuCheck(request, file, sessionID, attachmentSource, exact, owner);
    await contextMenus.showFile(owner, sourceAttachmentMenuActions(items, check));
    return true;
  }

  function menuOwner({ window, sender }: PageRequest, isCurrent: () => boolean): MenuOwner {
    return { window, page: sender.page, isCurrent };
  }

  /** The session of the request must be the one on screen, and stay it. */
  function takeSessionOwnership({ sender }: PageRequest, sessionID: unknown): Ownership | null {
    trust.getTrustedMainRendererWindow(sender);
    const ownership = takeOwnership({ trust, bindings }, sender, { session: true });
    return (sessionID || null) === ownership.session ? ownership : null;
  }

  async function showArchiveMenu(
    request: PageRequest,
    file: string,
    sessionID: unknown,
    isLatest: () => boolean,
  ): Promise<FileMenuResult> {
    const ownership = takeSessionOwnership(request, sessionID);
    if (!ownership || !sessionID) return { error: "stale-context" };
    const owner = menuOwner(request, () => isLatest() && ownership.isCurrent());
    const resolve = () =>
      resolveArchiveFileAccess({
        requestedPath: file,
        grantedPaths: new Set(),
        workspaceDirectory: ownership.directory,
      });
    const access = await resolve();
    if (!access.ok) return { error: access.reason };
    if (!owner.isCurrent()) return { error: "stale-context" };
    const isStillTheSame = async () => {
      const now = await resolve();
      return owner.isCurrent() && now.ok && now.path === access.path;
    };
    const items = sourceAttachmentMenuActions(await menus.fileContextMenu(access.path), isStillTheSame);
    const { action } = await contextMenus.showFile(owner, items);
    return action === "error" ? { error: "open-failed" } : { shown: true };
  }

  async function showAttachmentMenu(
    request: PageRequest,
    input: Readonly<Record<string, unknown>>,
    isLatest: () => boolean,
  ): Promise<FileMenuResult> {
    const { path: file, sessionID, attachmentSource } = input;
    const exact = await attachments.exactAttachmentGrants(request, file, sessionID, attachmentSource);
    if (exact.status !== "ready") return { error: exact.status };
    const access = await resolveOpenFileAccess({
      requestedPath: file,
      grantedPaths: exact.granted,
      workspaceDirectory: exact.owner.directory,
    });
    if (!access.ok) return { error: access.reason };
    const owner = menuOwner(request, () => exact.owner.isCurrent() && isLatest());
    if (!owner.isCurrent()) return { error: "unavailable" };
    const check = attachments.exactAttachmentMenuCheck(request, file, sessionID, attachmentSource, exact, owner);
    await contextMenus.showFile(owner, sourceAttachmentMenuActions(await menus.fileContextMenu(access.path), check));
    return { shown: true };
  }

  async function showAddToChatMenu(
    request: PageRequest,
    file: unknown,
    sessionID: unknown,
    isLatest: () => boolean,
  ): Promise<FileMenuResult> {
    const ownership = takeSessionOwnership(request, sessionID);
    if (!ownership) return { error: "stale-context" };
    const owner = menuOwner(request, () => isLatest() && ownership.isCurrent());
    const access = await resolveOpenFileAccess({
      requestedPath: file,
      grantedPaths: new Set(),
      workspaceDirectory: ownership.directory,
    });
    if (!access.ok) return { error: access.reason };
    const items = await menus.fileContextMenu(access.path, { addToChat: true });
    const { action } = await contextMenus.showFile(owner, items);
    if (action === "error") return { error: "open-failed" };
    return action === "add-to-chat" ? { shown: true, action } : { shown: true };
  }

  /** The menu of a path that the window holds as an attachment; null when it holds none there. */
  async function showGrantedMenu(
    request: PageRequest,
    file: string,
    sessionID: unknown,
    workspaceDirectory: string,
  ): Promise<FileMenuResult | null> {
    const normalized = path.normalize(file);
    const isGranted = grants.grantedDocPathsForSender(request.window.page.id).has(normalized);
    const isVerified =
      !isGranted && (await sessionAttachments.verifySessionAttachmentPath(normalized, workspaceDirectory, sessionID));
    if (!isGranted && !isVerified) return null;
    const verified = isVerified ? new Set([normalized]) : undefined;
    const access = await files.resolveLocalAttachmentOpenPath(request, file, sessionID, verified);
    if (!access.ok) return null;
    const facts = await stat(access.path).catch(() => null);
    if (facts?.isDirectory()) popup(request.window, menus.directoryContextMenu(access.path));
    else if (facts?.isFile()) popup(request.window, await menus.fileContextMenu(access.path));
    else return { error: "unsupported-type" };
    return { shown: true };
  }

  async function showFileContextMenu(request: PageRequest, value: unknown): Promise<FileMenuResult> {
    const input = asPlainRecord(value) ?? {};
    const { path: file, sessionID, attachmentSource, allowAddToChat } = input;
    const pageId = request.window.page.id;
    contextMenus.cancel(pageId);
    const token = {};
    fileContextMenuRequests.get(pageId).token = token;
    const isLatest = () => fileContextMenuRequests.peek(pageId)?.token === token;

    if (attachmentSource !== undefined) return showAttachmentMenu(request, input, isLatest);
    if (allowAddToChat === true) return showAddToChatMenu(request, file, sessionID, isLatest);
    if (typeof file === "string" && isArchive(file)) return showArchiveMenu(request, file, sessionID, isLatest);

    const workspaceDirectory = bindings.dirForEvent(request.sender);
    if (isAbsolutePathText(file)) {
      const shown = await showGrantedMenu(request, file, sessionID, workspaceDirectory);
      if (shown) return shown;
    }
    const grantedPaths = await grants.grantsForDocRequest(request, file, sessionID);
    const access = await resolveOpenFileAccess({ requestedPath: file, grantedPaths, workspaceDirectory });
    if (!access.ok) return { error: access.reason };
    popup(request.window, await menus.fileContextMenu(access.path));
    return { shown: true };
  }

  return {
    /**
     * Handlers of the gate "window" (see `ipc/router.ts`); those for the session on screen also check for the main
     * frame.
     */
    handlers: {
      getWorkspaceOpenTarget: ({ sender }: PageRequest) => menus.workspaceOpenTarget(bindings.dirForEvent(sender)),
      async openWorkspaceDirectory({ sender }: PageRequest): Promise<boolean> {
        const folder = await resolveFolderToOpen(bindings.dirForEvent(sender));
        return folder !== null && (await shell.system.openPath(folder).catch(() => "failed")) === "";
      },
      async showWorkspaceOpenMenu({ sender, window }: PageRequest): Promise<true> {
        popup(window, await menus.workspaceOpenMenu(bindings.dirForEvent(sender)));
        return true;
      },
      getFileOpenTarget,
      showFileOpenMenu,
      showFileContextMenu,
    },
  };
}
