import { Folder, RefreshCw } from "lucide-react";
import { useState } from "react";
import {
  inspectAttachmentBeforeOpen,
  openLocalAttachmentFile,
  showLocalFileContextMenu,
} from "../../composer/files/localAttachments";
import { translate } from "../../i18n/translate";
import { dispatchOpenDetail } from "../../state/paneRequests";
import { attachmentTypeLabel } from "../../thread/models/attachments";
import { inlineImageDataUrl, type SessionSourceFile } from "../../thread/models/outputs/sourceFiles";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { ExpandToggle, firstRows } from "./ExpandToggle";
import { OutputRow } from "./OutputRow";
import { SourceThumbnail } from "./SourceThumbnail";
import { SummarySection } from "./SummarySection";
import { useSourceAvailability } from "./useFiles";

/** Why a file can't be opened. */
const BLOCKED = {
  missing: "conversation.output.missing",
  "permission-denied": "conversation.output.denied",
  "not-granted": "conversation.output.grant",
} as const;
/** Files that the page can't show, but perhaps another program. */
const FOREIGN = {
  "too-large": "conversation.output.large",
  unsupported: "conversation.output.unsupported",
} as const;
const TEXTS: Readonly<Record<string, (typeof BLOCKED)[keyof typeof BLOCKED] | (typeof FOREIGN)[keyof typeof FOREIGN]>> =
  { ...BLOCKED, ...FOREIGN };

export interface SourceFilesProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly files: readonly SessionSourceFile[];
  /** Tells later whether the same conversation is still shown. */
  readonly watch: () => () => boolean;
  readonly onOpenDock: () => void;
  readonly onShowImage: (url: string, name: string) => void;
}

/** What the user has attached. */
export function SourceFiles({ directory, sessionID, files, watch, onOpenDock, onShowImage }: SourceFilesProps) {
  const [isExpanded, setExpanded] = useState(false);
  const shown = firstRows(files, isExpanded);
  const { known, isChecking, hasFiles, refresh } = useSourceAvailability(directory, sessionID, shown);

  const isFolder = ({ kind, mime }: SessionSourceFile) => kind === "directory" || mime === "application/x-directory";
  const requestOf = (file: SessionSourceFile, path: string) => ({
    path,
    sessionID,
    ...(!isFolder(file) && { attachmentSource: { messageID: file.messageID, partID: file.partID } }),
  });
  const withFile = async (file: SessionSourceFile, act: (path: string, isCurrent: () => boolean) => void) => {
    const { path, messageID, partID } = file;
    if (!path) return;
    const isCurrent = watch();
    const isThere =
      isFolder(file) || (await inspectAttachmentBeforeOpen({ path, sessionID, messageID, partID }, isCurrent));
    if (isThere && isCurrent()) act(path, isCurrent);
  };
  const openInside = (file: SessionSourceFile, path: string) => {
    const { name, mime } = file;
    onOpenDock();
    if (isFolder(file)) dispatchOpenDetail({ kind: "directory", absolutePath: path, name, sessionID });
    else {
      const { attachmentSource } = requestOf(file, path);
      dispatchOpenDetail({
        kind: "file",
        scope: "external",
        absolutePath: path,
        name,
        mime,
        sessionID,
        ...(attachmentSource && { attachmentSource }),
      });
    }
  };

  return (
    <SummarySection
      name="sources"
      title={translate("conversation.output.sources")}
      count={files.length}
      action={
        hasFiles && (
          <Button
            icon
            tone="quiet"
            size="s"
            aria-label={translate("conversation.output.refreshSources")}
            onClick={refresh}
          >
            <RefreshCw className="i i-s" aria-hidden="true" />
          </Button>
        )
      }
    >
      {shown.map((file) => {
        const { id, name, mime, path } = file;
        const inline = inlineImageDataUrl(file);
        const status = path && inline === undefined ? known?.statuses.get(path) : undefined;
        const isBlocked = status !== undefined && Object.hasOwn(BLOCKED, status);
        const isWaiting = isChecking && status === undefined && inline === undefined && path !== undefined;
        const problem = status === undefined ? undefined : TEXTS[status];
        const fact = isWaiting
          ? translate("conversation.output.checking")
          : problem
            ? translate(problem)
            : status === "unavailable"
              ? translate("conversation.output.unavailable")
              : attachmentTypeLabel(name, mime);
        const open = () => {
          if (inline !== undefined) return onShowImage(inline, name);
          void withFile(file, (place, isCurrent) => {
            const isForeign = status !== undefined && Object.hasOwn(FOREIGN, status);
            if (isForeign) void openLocalAttachmentFile(requestOf(file, place), isCurrent);
            else openInside(file, place);
          });
        };
        const canOpen = inline !== undefined || (path !== undefined && !isBlocked);
        const icon = isFolder(file) ? (
          <Folder className="i" />
        ) : (
          <DocumentFileIcon name={name} mime={mime} variant="inline" />
        );
        return (
          <OutputRow
            key={id}
            icon={
              file.kind === "image" ? (
                <SourceThumbnail
                  file={file}
                  sessionID={sessionID}
                  inspection={path ? known?.inspections.get(path) : undefined}
                >
                  {icon}
                </SourceThumbnail>
              ) : (
                icon
              )
            }
            title={name}
            label={translate(canOpen ? "conversation.output.openable" : "conversation.output.notOpenable", {
              name,
              status: fact,
            })}
            facts={[fact]}
            tone={problem && "warning"}
            running={isWaiting}
            tip={path ? `${name}\n${path}` : name}
            onOpen={canOpen ? open : undefined}
            onMenu={
              path && !isBlocked
                ? () =>
                    void withFile(file, (place, isCurrent) => {
                      void showLocalFileContextMenu(requestOf(file, place), isCurrent);
                    })
                : undefined
            }
          />
        );
      })}
      <ExpandToggle count={files.length} isExpanded={isExpanded} onToggle={setExpanded} />
    </SummarySection>
  );
}
