import { isFileMenuOpenAction, showLocalFileContextMenu } from "../../../composer/files/localAttachments";
import { dispatchOpenDetail } from "../../../state/paneRequests";
import type { MessageAttachment } from "../../../thread/models/attachments";

export function openAttachmentDetail(file: MessageAttachment & { readonly path: string }, sessionID: string): void {
  const { name, mime, path: absolutePath, kind } = file;
  dispatchOpenDetail(
    kind === "directory"
      ? { kind: "directory", absolutePath, name, sessionID }
      : { kind: "file", scope: "external", absolutePath, name, mime, sessionID },
  );
}

/** The system's menu for a file; its first entry opens the file here. */
export async function openFileMenu(path: string, sessionID: string, open: () => void): Promise<void> {
  if (isFileMenuOpenAction(await showLocalFileContextMenu({ path, sessionID }))) open();
}
