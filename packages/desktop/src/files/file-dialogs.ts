import { realpath } from "node:fs/promises";
import path from "node:path";
import type { FileLinkGrant, LocalFileInspection } from "@ostrel/protocol/bridge";
import { isPathText } from "@ostrel/protocol/bridge-input";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { Dialogs, OpenQuestion, Shell } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";
import type { WindowBindings } from "../ipc/window-binding";
import { localPath, parseDirectory } from "../util/paths";
import { FILE_TEXTS } from "../util/texts";
import type { FileGrants } from "./file-grants";
import { DOC_PREVIEW_MIMES, linkedFileMime } from "./file-types";
import { inspectDirectoryAttachment, inspectDocAttachment, inspectLocalFileAttachment } from "./local-inspection";

const MAX_PICKED_DOCUMENTS = 20;

/** Everything through which a user hands a file or folder to a window: dialogs, drops and links. */
export function createFileDialogs(parts: {
  /** Read at each use: the shell knows its dialogs only once it is ready. */
  readonly shell: Pick<Shell, "dialogs">;
  readonly bindings: WindowBindings;
  readonly grants: FileGrants;
}) {
  const { shell, bindings, grants } = parts;

  function dialogs(): Dialogs {
    if (!shell.dialogs) throw new Error("This machine shows no file dialogs");
    return shell.dialogs;
  }

  /** One folder, or null when the dialog was cancelled or its window is gone. */
  async function askForFolder({ window, sender }: PageRequest, question: OpenQuestion): Promise<string | null> {
    const from = bindings.dirForEvent(sender);
    const [folder] = await dialogs().open(window, { folder: true, from, ...question });
    return folder && window.alive ? folder : null;
  }

  async function pickWorkspaceDirectory(request: PageRequest): Promise<string | null> {
    const folder = await askForFolder(request, { title: FILE_TEXTS.pickWorkspace, create: true });
    if (folder === null) return null;
    const directory = parseDirectory(folder);
    // The real path, since an engine may report a linked folder by it. On Windows a network drive would become its
    // share.
    return process.platform === "win32" ? directory : realpath(directory).catch(() => directory);
  }

  async function resolveFileLink({ window }: PageRequest, url: unknown): Promise<FileLinkGrant> {
    const file = fileOfLink(url);
    if (file === null) return { status: "error", reason: "invalid-url" };
    if (!linkedFileMime(file)) return { status: "error", reason: "unsupported-type" };
    const granted = grants.grantedDocPathsForSender(window.page.id);
    // Nothing is looked at before the user has agreed: Windows signs in to a share just to look.
    if (granted.has(file)) {
      const known = await inspectLinkedFile(file);
      // The link may lead elsewhere since its name was granted.
      if (known.status !== "ready" || granted.has(known.file.path)) return known;
    }
    if (!shell.dialogs) return { status: "error", reason: "unavailable" };
    const allowed = await shell.dialogs.ask(window, {
      title: FILE_TEXTS.openLinkTitle,
      message: FILE_TEXTS.openLinkQuestion,
      detail: file,
      yes: FILE_TEXTS.open,
      no: FILE_TEXTS.cancel,
    });
    if (!allowed) return { status: "cancelled" };
    const linked = await inspectLinkedFile(file);
    if (linked.status === "ready") grants.grant(window.page.id, file, linked.file.path);
    return linked;
  }

  return {
    pickWorkspaceDirectory,

    async pickDirectory(request: PageRequest): Promise<string | null> {
      const directory = await pickWorkspaceDirectory(request);
      if (directory !== null) bindings.setPickedDirectory(request.window.page.id, directory);
      return directory;
    },

    async pickDocFiles({ window }: PageRequest): Promise<LocalFileInspection[]> {
      const chosen = await dialogs().open(window, {
        title: FILE_TEXTS.pickDocuments,
        many: true,
        filters: [{ name: FILE_TEXTS.documents, extensions: [...DOC_PREVIEW_MIMES.keys()].map((key) => key.slice(1)) }],
      });
      const inspections = await Promise.all(chosen.slice(0, MAX_PICKED_DOCUMENTS).map(inspectDocAttachment));
      // Nothing is granted before every file of the pick has passed.
      const documents = inspections.filter((inspection) => inspection !== null);
      grants.grant(window.page.id, ...documents.map((document) => document.path));
      return documents;
    },

    async pickAttachmentDirectory(request: PageRequest): Promise<LocalFileInspection | null> {
      const folder = await askForFolder(request, { title: FILE_TEXTS.pickAttachmentFolder });
      const inspection = await inspectDirectoryAttachment(folder).catch(() => null);
      if (folder !== null && inspection) grants.grant(request.window.page.id, folder, inspection.path);
      return inspection;
    },

    /** A dropped document. One that is too large fails, so that the page can say so. */
    resolveLocalDocFile: (request: PageRequest, file: unknown) => grants.grantDocPathForEvent(request, file),

    /** A dropped file or folder of any kind. */
    async resolveLocalAttachment(request: PageRequest, file: unknown): Promise<LocalFileInspection | null> {
      const folder = await inspectDirectoryAttachment(file).catch(() => null);
      if (folder) {
        grants.grant(request.window.page.id, String(file), folder.path);
        return folder;
      }
      return grants.grantLocalAttachmentPathForEvent(request, file).catch(() => null);
    },

    authorizeLocalFileLink: (request: PageRequest, input: unknown) =>
      resolveFileLink(request, asPlainRecord(input)?.["url"]),
  };
}

/**
 * The user has agreed to a name. If it is a link, the file behind it must be a document as well, not a script or a key.
 */
async function inspectLinkedFile(linked: string): Promise<FileLinkGrant> {
  try {
    const file = await inspectLocalFileAttachment(linked);
    const isSupported = file !== null && linkedFileMime(file.path) !== undefined;
    return isSupported ? { status: "ready", file } : { status: "error", reason: "unsupported-type" };
  } catch {
    return { status: "error", reason: "missing-file" };
  }
}

/** The file of a plain `file:` address. Hosts name network shares, which only Windows has. */
function fileOfLink(url: unknown): string | null {
  if (!isPathText(url)) return null;
  try {
    const { protocol, username, password, port } = new URL(url);
    if (protocol !== "file:" || username || password || port || /[?#]/.test(url)) return null;
  } catch {
    return null;
  }
  const file = localPath(url);
  return file !== null && path.isAbsolute(file) && isPathText(file) ? path.normalize(file) : null;
}
