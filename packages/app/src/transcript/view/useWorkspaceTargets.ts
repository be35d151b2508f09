import { useMemo } from "react";
import type { WorkspacePreviewRequest } from "../../activity/model/actionWords";
import { scopePreviewProvenance } from "../../composer/files/previews";
import type { MentionContextLookup } from "../../markdown/references/verifier";
import { useRuntime } from "../../runtime/provider/hooks";
import { findAttachmentByReference } from "../../thread/models/attachments";
import { partsOf } from "../../thread/models/records";
import { createReferenceContextResolver, type ReferenceContextLookup } from "../../thread/models/referenceContext";
import {
  isArchivePath,
  isDocumentReferenceTarget,
  type ReadSource,
  resolveFileReferenceInWorkspace,
} from "../../thread/models/references";
import { useLatest } from "../../ui/hooks";
import { useKeyed } from "../../ui/useKeyed";
import { isAbsoluteWorkspacePath, workspaceRelativePath } from "../../util/paths";
import { openAttachmentDetail, openFileMenu } from "../rows/base/attachments";
import type { FileActions } from "../rows/base/surroundings";
import type { ThreadModel } from "./useThreadModel";

/** What the host of a conversation does with files that it names. */
export interface WorkspaceHost {
  readonly onWorkspacePreview?:
    | ((
        rawTarget: string,
        trustedArtifactPaths?: readonly string[],
        contextPaths?: readonly string[],
        readReceipt?: ReadSource,
      ) => void)
    | undefined;
  readonly onWorkspaceDownload?: ((rawTarget: string, trustedArtifactPaths?: readonly string[]) => void) | undefined;
}

export interface WorkspaceTargets {
  readonly actions: FileActions;
  /** What a message's turn has worked on: tells several files of one name apart. */
  readonly mentionContext: MentionContextLookup;
}

/** Opens the files that an answer names: first what the user has attached, then what the workspace holds. */
export function useWorkspaceTargets(
  input: WorkspaceHost & {
    readonly directory: string;
    readonly sessionID: string;
    readonly model: ThreadModel;
  },
): WorkspaceTargets {
  const { directory, sessionID, model } = input;
  const latest = useLatest(input);
  const { store } = useRuntime();
  const contexts = useKeyed([directory, sessionID, model.structureKey, model.visibleMessages], () => {
    let resolver: ReferenceContextLookup | undefined;
    const find: ReferenceContextLookup = (messageID, target) => {
      // Made only when a file name has to be resolved.
      resolver ??= createReferenceContextResolver({
        directory,
        sessionID,
        messages: model.visibleMessages,
        partsByMessageID: store.get().instances[directory]?.parts ?? {},
      });
      return resolver(messageID, target);
    };
    const mentionContext: MentionContextLookup = (target, messageID) => {
      const context = messageID === undefined ? undefined : find(messageID, target);
      return context && { owner: context.turnID, paths: context.paths };
    };
    return { find, mentionContext };
  });
  const latestContexts = useLatest(contexts);

  const actions = useMemo((): FileActions => {
    const findAttachment = (target: string) => {
      const { model: current } = latest.current;
      const prompts = current.visibleMessages.filter((message) => message.role === "user");
      return findAttachmentByReference(
        prompts.flatMap((message) => partsOf(current.viewParts, message.id)),
        target,
      );
    };
    const previewWorkspaceTarget = (request: WorkspacePreviewRequest) => {
      const { sessionID: owner, model: current, onWorkspacePreview } = latest.current;
      const attachment = findAttachment(request.rawTarget);
      if (attachment) {
        openAttachmentDetail({ id: attachment.path, ...attachment }, owner);
        return;
      }
      const messageID = request.sourceMessageID ?? request.readSource?.messageID;
      const context = messageID === undefined ? undefined : latestContexts.current.find(messageID, request.rawTarget);
      if (messageID !== undefined && !context) return;
      const { rawTarget, readSource } = scopePreviewProvenance({
        currentSessionID: owner,
        visibleMessageIDs: new Set(current.visibleMessages.map(({ id }) => id)),
        visibleParts: request.readSource ? partsOf(current.viewParts, request.readSource.messageID) : [],
        target: request,
      });
      onWorkspacePreview?.(rawTarget, current.workspaceArtifacts, context?.paths ?? [], readSource);
    };
    return {
      previewWorkspaceTarget,
      downloadWorkspaceTarget: (target) =>
        latest.current.onWorkspaceDownload?.(target, latest.current.model.workspaceArtifacts),
      openWorkspaceContextMenu(path) {
        const { directory: workspace, sessionID: owner } = latest.current;
        const open = () => previewWorkspaceTarget({ rawTarget: path });
        const attachment = findAttachment(path);
        if (attachment && (attachment.kind === "directory" || isDocumentReferenceTarget(attachment.path))) {
          void openFileMenu(attachment.path, owner, open);
          return;
        }
        const isArchive =
          isArchivePath(path) && isAbsoluteWorkspacePath(path) && workspaceRelativePath(workspace, path) !== undefined;
        const resolved = isArchive ? path : resolveFileReferenceInWorkspace(workspace, path)?.absolutePath;
        if (resolved !== undefined && isDocumentReferenceTarget(resolved)) void openFileMenu(resolved, owner, open);
      },
    };
  }, [latest, latestContexts]);
  return { actions, mentionContext: contexts.mentionContext };
}
