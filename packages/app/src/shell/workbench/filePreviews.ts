import { asPlainRecord } from "@ostrel/protocol/records";
import { showLocalFileContextMenu } from "../../composer/files/localAttachments";
import type { PreviewAttempt } from "../../context-panel/panel/requests";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { readOpenLocalFileLink } from "../../state/paneRequests";
import {
  type ReferenceFailureReason,
  type ResolvedFile,
  resolveAndReadWorkspaceReference,
  resolveWorkspaceReference,
} from "../../thread/models/referenceResolver";
import { resolveFileReferenceInWorkspace } from "../../thread/models/references";
import type { ReadReceipt } from "../../transcript/view/ThreadView";
import { fileUrlToPath } from "../../util/fileLinks";
import { onPageEvent } from "../../util/pageEvents";
import { trimTrailingSeparators } from "../../util/paths";
import type { SessionNavigation } from "../navigation/sessionNavigation";
import type { ShellContext } from "../navigation/shellContext";
import type { Workbench } from "./workbench";

const ARCHIVE = /\.(?:zip|tar|tgz|gz|7z|rar)$/i;
const HTML_PREVIEW = /(?:^|[\\/])preview\.html?$/i;

const RESOLUTION_TEXTS: Readonly<Record<Exclude<ReferenceFailureReason, "stale">, MessageKey>> = {
  "invalid-target": "preview.invalidTarget",
  "outside-workspace": "preview.outsideWorkspace",
  missing: "preview.missing",
  "ignored-protected": "preview.ignoredProtected",
  ambiguous: "preview.ambiguous",
  "listing-failed": "preview.listingFailed",
};

const READ_TEXTS: ReadonlyMap<string, MessageKey> = new Map([
  ["too-large", "preview.tooLarge"],
  ["unsupported", "preview.unsupportedBinary"],
  ["missing", "preview.missing"],
]);

const LINK_TEXTS: ReadonlyMap<string, MessageKey> = new Map([
  ["too-large", "preview.tooLarge"],
  ["invalid-url", "preview.blocked"],
  ["unsupported-type", "preview.blocked"],
  ["missing-file", "preview.missing"],
]);

export interface FilePreviews {
  /** Called when the workbench is about to show a file by itself: answers to older requests are then dropped. */
  beginPreviewRequest(): PreviewAttempt;
  /** Shows a file that the conversation names, or says why it can't. */
  preview(
    rawTarget: string,
    trustedArtifactPaths?: readonly string[],
    contextPaths?: readonly string[],
    receipt?: ReadReceipt,
  ): Promise<void>;
  download(rawTarget: string, trustedArtifactPaths?: readonly string[]): Promise<void>;
  /** Handles links to local files until the returned function is called. */
  start(): () => void;
}

/**
 * Opens files that conversations name. What the user asked for last counts: an answer for an older request, another
 * session or another workspace is dropped without a word.
 */
export function createFilePreviews(
  context: ShellContext,
  navigation: SessionNavigation,
  workbench: Workbench,
  bootId: number,
): FilePreviews {
  const { directory, state, bridge, runtime } = context;
  let generation = 0;
  let requestID = 0;

  /** Starts a request; the answer says whether it is still the one that counts. */
  const begin = () => {
    generation += 1;
    const started = generation;
    const { ownerEpoch, selectedSessionID: sessionID } = state.getSnapshot();
    workbench.patch({ previewError: undefined });
    const isCurrent = () =>
      generation === started &&
      state.getSnapshot().ownerEpoch === ownerEpoch &&
      isWindowAt(directory) &&
      context.page.shell === navigation;
    return { sessionID, isCurrent };
  };

  const fail = (key: MessageKey) => workbench.patch({ previewError: translate(key) });

  const beginPreviewRequest = (): PreviewAttempt => {
    generation += 1;
    requestID += 1;
    const attempt = { requestID, directory, workspaceGeneration: bootId };
    workbench.patch({ previewAttempt: attempt });
    return attempt;
  };

  const showDetail: Workbench["openDetail"] = (target) => {
    workbench.openDetail(target);
    navigation.setView("work");
  };

  const listFiles = (folder: string, path: string) => runtime.api.listFiles(folder, path);

  const previewOutside = async (
    path: string,
    { sessionID, ...call }: ReadReceipt,
    shownSession: string,
    isCurrent: () => boolean,
  ) => {
    const grant = await bridge?.authorizeReadPreview?.({ path, sessionID: sessionID ?? shownSession, ...call });
    if (!grant) return fail("preview.outsideWorkspace");
    if (!isCurrent()) return;
    if (grant.status === "ready") {
      const { path: absolutePath, name, mime } = grant.file;
      showDetail({ kind: "file", scope: "external", absolutePath, name, mime, sessionID: shownSession });
    } else if (grant.reason !== "stale") fail(READ_TEXTS.get(grant.reason) ?? "preview.outsideWorkspace");
  };

  const openFolder = async (path: string, isCurrent: () => boolean) => {
    const isOpen = await bridge?.openWorkspaceInFileManager?.({ directory: path });
    if (!isOpen && isCurrent()) fail("preview.openFolderFailed");
  };

  const showFile = async (
    request: ResolvedFile,
    attempt: PreviewAttempt,
    sessionID: string,
    isCurrent: () => boolean,
  ) => {
    const { absolutePath } = request;
    if (ARCHIVE.test(absolutePath)) {
      // An archive can't be shown, but the host can offer programs that open it.
      await showLocalFileContextMenu({ path: absolutePath, sessionID }, isCurrent);
      return;
    }
    if (HTML_PREVIEW.test(absolutePath) && bridge?.workspaceHtmlPreviewURL) {
      const { url } = await bridge.workspaceHtmlPreviewURL({ path: absolutePath });
      if (isCurrent()) showDetail({ kind: "url", url });
      return;
    }
    workbench.patch({ preview: { request, attempt, sessionID } });
    workbench.openRight();
    navigation.setView("work");
  };

  const preview: FilePreviews["preview"] = async (rawTarget, trustedArtifactPaths = [], contextPaths = [], receipt) => {
    if (!state.getSnapshot().selectedSessionID) return;
    workbench.reportUserInteraction();
    const attempt = beginPreviewRequest();
    const { sessionID, isCurrent } = begin();
    if (!sessionID) return;
    try {
      const resolution = await resolveWorkspaceReference({
        requestID: attempt.requestID,
        directory,
        rawTarget,
        trustedArtifactPaths,
        contextPaths,
        isCurrent,
        listFiles,
        findFiles: (folder, name, limit) => runtime.api.findFiles(folder, name, limit),
      });
      if (!isCurrent()) return;
      if (!resolution.ok) {
        if (resolution.reason === "stale") return;
        if (resolution.reason !== "outside-workspace" || !receipt) return fail(RESOLUTION_TEXTS[resolution.reason]);
        await previewOutside(rawTarget, receipt, sessionID, isCurrent);
      } else if (resolution.directory) await openFolder(resolution.directory.absolutePath, isCurrent);
      else await showFile(resolution.request, attempt, sessionID, isCurrent);
    } catch {
      if (isCurrent()) fail("preview.loadFailed");
    }
  };

  const openLocalLink = async (url: string) => {
    const path = trimTrailingSeparators(fileUrlToPath(url) ?? "");
    if (!path) return fail("preview.blocked");
    if (resolveFileReferenceInWorkspace(directory, path)) return preview(path);
    const { sessionID, isCurrent } = begin();
    if (!sessionID || !bridge?.authorizeLocalFileLink) return fail("preview.blocked");
    try {
      const grant = await bridge.authorizeLocalFileLink({ url });
      if (!isCurrent() || grant.status === "cancelled") return;
      if (grant.status === "error") return fail(LINK_TEXTS.get(grant.reason) ?? "preview.loadFailed");
      const { path: absolutePath, name, mime } = grant.file;
      showDetail({ kind: "file", scope: "external", absolutePath, name, mime });
    } catch {
      if (isCurrent()) fail("preview.loadFailed");
    }
  };

  return {
    beginPreviewRequest,
    preview,
    async download(rawTarget, trustedArtifactPaths = []) {
      const { sessionID, isCurrent } = begin();
      const readDocFile = bridge?.readDocFile;
      if (!sessionID || !readDocFile) return fail("preview.blocked");
      requestID += 1;
      try {
        const result = await resolveAndReadWorkspaceReference({
          requestID,
          directory,
          rawTarget,
          trustedArtifactPaths,
          isCurrent,
          listFiles,
          readFile: (path) => readDocFile({ path, sessionID }),
        });
        if (!isCurrent() || result.status === "stale") return;
        if (result.status === "ready") await saveFile(result.file, isCurrent);
        else fail(result.status === "blocked" ? "preview.blocked" : "preview.loadFailed");
      } catch {
        if (isCurrent()) fail("preview.loadFailed");
      }
    },
    start() {
      const stops = [
        onPageEvent("ostrel:open-local-file-link", (detail) => {
          const url = readOpenLocalFileLink(detail);
          if (url) void openLocalLink(url);
        }),
        onPageEvent("ostrel:local-attachment-open-error", (detail) => {
          const message = asPlainRecord(detail)?.["message"];
          workbench.patch({
            previewError: typeof message === "string" && message ? message : translate("preview.loadFailed"),
          });
        }),
      ];
      return () => {
        generation += 1;
        for (const stop of stops) stop();
      };
    },
  };
}

/** Saves through a link that exists for one click. */
async function saveFile(
  file: { readonly name: string; readonly mime: string; readonly base64: string },
  isCurrent: () => boolean,
): Promise<void> {
  const response = await fetch(`data:${file.mime || "application/octet-stream"};base64,${file.base64}`);
  const blob = await response.blob();
  if (!isCurrent()) return;
  const url = URL.createObjectURL(blob);
  const link = document.createElement("a");
  link.href = url;
  link.download = file.name;
  link.rel = "noreferrer";
  try {
    document.body.append(link);
    link.click();
  } finally {
    link.remove();
    setTimeout(() => URL.revokeObjectURL(url));
  }
}
