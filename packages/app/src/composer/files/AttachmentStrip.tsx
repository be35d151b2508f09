import { Folder, X } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { translate } from "../../i18n/translate";
import { dispatchOpenDetail } from "../../state/paneRequests";
import { attachmentTypeLabel, type ComposerAttachment } from "../../thread/models/attachments";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { resolveDocumentFileKind } from "../../util/fileKinds";
import { shownAddress } from "../../util/pictures";
import "./AttachmentStrip.css";
import { isFileMenuOpenAction, openLocalAttachmentFile, showLocalFileContextMenu } from "./localAttachments";

export interface AttachmentStripProps {
  readonly attachments: readonly ComposerAttachment[];
  readonly sessionID: string;
  readonly onRemove: (id: string) => void;
}

function RemoveButton({ name, onRemove }: { name: string; onRemove: () => void }) {
  const label = translate("composer.removeAttachment", { name });
  return (
    <Button tone="quiet" size="s" icon className="attachment-remove" aria-label={label} tip={label} onClick={onRemove}>
      <X className="i i-s" />
    </Button>
  );
}

interface FileCardProps {
  readonly attachment: ComposerAttachment;
  readonly sessionID: string;
  readonly onRemove: () => void;
}

function FileCard({ attachment, sessionID, onRemove }: FileCardProps) {
  const { name, mime, path, kind } = attachment;
  const session = sessionID === "" ? {} : { sessionID };
  const isDirectory = kind === "directory";
  const hasMenu = path !== undefined && (isDirectory || resolveDocumentFileKind(name, mime) !== "file");
  const openMenu = async (event: MouseEvent) => {
    if (!path || !hasMenu) return;
    event.preventDefault();
    const reply = await showLocalFileContextMenu({ path, ...session });
    if (isFileMenuOpenAction(reply)) {
      dispatchOpenDetail({ kind: "file", scope: "external", absolutePath: path, name, mime, ...session });
    }
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu only adds to what the button opens
    <div className="attachment-card" data-testid="composer-file-attachment" title={name} onContextMenu={openMenu}>
      {isDirectory ? <Folder className="i" /> : <DocumentFileIcon name={name} mime={mime} />}
      {path ? (
        <button
          type="button"
          className="attachment-open"
          aria-label={translate("message.attachmentOpenSystem", { name })}
          onClick={() => openLocalAttachmentFile({ path, ...session })}
        >
          <span className="cut">{name}</span>
        </button>
      ) : (
        <span className="attachment-open">
          <span className="cut">{name}</span>
        </span>
      )}
      <span className="muted">{attachmentTypeLabel(name, mime)}</span>
      <RemoveButton name={name} onRemove={onRemove} />
    </div>
  );
}

function Attachment(props: FileCardProps) {
  const { name, previewUrl } = props.attachment;
  // Damaged, or of a kind that no page can draw.
  const [isBroken, setIsBroken] = useState(false);
  if (!previewUrl || isBroken) return <FileCard {...props} />;
  return (
    <div className="attachment-image">
      <img src={shownAddress(previewUrl)} alt={name} title={name} onError={() => setIsBroken(true)} />
      <RemoveButton name={name} onRemove={props.onRemove} />
    </div>
  );
}

/** What travels with the next prompt. */
export function AttachmentStrip({ attachments, sessionID, onRemove }: AttachmentStripProps) {
  if (attachments.length === 0) return null;
  return (
    <div className="attachment-row" data-testid="attachment-row">
      {attachments.map((attachment) => (
        <Attachment
          key={attachment.id}
          attachment={attachment}
          sessionID={sessionID}
          onRemove={() => onRemove(attachment.id)}
        />
      ))}
    </div>
  );
}
