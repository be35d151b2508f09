import type { OstrelBridge } from "@ostrel/protocol/bridge";
import type { ComposerSnapshotRequest } from "../../composer/drafts/composerDraft";
import {
  buildWorkspaceFileDragRecord,
  type ComposerFileAttachmentRequest,
  type WorkspaceFileDragRecord,
} from "../../composer/files/workspaceFiles";
import { getDesktopBridge } from "../../util/bridge";
import { mimeTypeForFileName } from "../../util/fileKinds";
import { sendPageEvent } from "../../util/pageEvents";
import { joinWorkspacePath } from "../../util/paths";

export interface FileMenuRequest {
  readonly directory: string;
  readonly sessionID?: string | undefined;
  readonly file: WorkspaceFileDragRecord;
}

export interface FileMenuParts {
  readonly bridge?: Pick<OstrelBridge, "showFileContextMenu"> | undefined;
  readonly page?: Pick<Window, "location"> | undefined;
}

/** What drags and menus of a workspace file carry. */
export function workspaceFileRecord(directory: string, path: string): WorkspaceFileDragRecord | undefined {
  const mime = mimeTypeForFileName(path) ?? "application/octet-stream";
  return buildWorkspaceFileDragRecord(joinWorkspacePath(directory, path), path, mime);
}

/** Whether a composer of this conversation is on show and free. */
function canAddToChat(directory: string, sessionID: string): boolean {
  const request: ComposerSnapshotRequest = { directory, sessionID };
  sendPageEvent("ostrel:composer-snapshot", request);
  return request.snapshot !== undefined && !request.snapshot.pending;
}

async function copyPath(path: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(path);
  } catch {
    // The clipboard has refused: there is no other way to offer.
  }
}

/** The system's menu of a file, with an entry that attaches it to the composer. Without a menu the path is copied. */
export async function showFileMenuWithAddToChat(
  { directory, sessionID = "", file }: FileMenuRequest,
  { bridge = getDesktopBridge(), page = globalThis.window }: FileMenuParts = {},
): Promise<void> {
  if (!page) return;
  const place = page.location.hash;
  const allowAddToChat = canAddToChat(directory, sessionID);
  const showMenu = bridge?.showFileContextMenu;
  if (!showMenu) return copyPath(file.path);
  try {
    const reply = await showMenu({ path: file.path, allowAddToChat, ...(sessionID !== "" && { sessionID }) });
    if ("error" in reply) return copyPath(file.path);
    // The user may have gone to another conversation while the menu was open.
    const isWanted = allowAddToChat && reply.action === "add-to-chat" && page.location.hash === place;
    if (!isWanted || !canAddToChat(directory, sessionID)) return;
    const request: ComposerFileAttachmentRequest = { directory, sessionID, file };
    sendPageEvent("ostrel:composer-file-attachment", request);
  } catch {
    await copyPath(file.path);
  }
}
