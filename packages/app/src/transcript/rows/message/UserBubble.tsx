import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { Check, Copy, Folder } from "lucide-react";
import { useState } from "react";
import { translate } from "../../../i18n/translate";
import {
  type ImageAttachment,
  imageAttachmentsOfParts,
  listMessageAttachments,
  type MessageAttachment,
} from "../../../thread/models/attachments";
import { joinTextParts } from "../../../thread/models/displayItems";
import { isDocumentReferenceTarget, resolveFileReferenceInWorkspace } from "../../../thread/models/references";
import { Button } from "../../../ui/Button";
import { DocumentFileIcon } from "../../../ui/DocumentFileIcon";
import { ImageLightbox } from "../../../ui/ImageLightbox";
import { MessageTime } from "../../../ui/MessageTime";
import { isAbsoluteWorkspacePath } from "../../../util/paths";
import { shownAddress } from "../../../util/pictures";
import { EditButton, LastMessageEditor } from "../../edit/LastMessageEditor";
import { RevertButton } from "../../edit/RevertButton";
import type { EditSnapshot } from "../../edit/resend";
import { usePromptPlace } from "../../edit/usePromptPlace";
import { openAttachmentDetail, openFileMenu } from "../base/attachments";
import type { RowActions } from "../base/surroundings";
import "../../../prompts/queued/UserBubble.css";
import "./messageActions.css";
import { UserMessageText } from "./UserMessageText";

export interface UserBubbleProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly message: MessageInfo;
  readonly parts: readonly MessagePart[];
  readonly copied: boolean;
  readonly copyError: boolean;
  readonly actions: RowActions;
  readonly readOnly?: boolean;
  /** The latest prompt: it may be edited in place. */
  readonly editableLast?: boolean;
  readonly historyPartial?: boolean;
}

/** What the user has written, with its files and pictures. */
export function UserBubble(props: UserBubbleProps) {
  const { directory, sessionID, message, parts, copyError, actions, readOnly = false, historyPartial = false } = props;
  const place = usePromptPlace(directory, sessionID, message.id);
  const [snapshot, setSnapshot] = useState<EditSnapshot>();
  const [error, setError] = useState("");
  const text = joinTextParts(parts);
  const images = imageAttachmentsOfParts(parts);
  const files = listMessageAttachments(parts);
  const hasText = text.trim() !== "";
  if (!hasText && images.length === 0 && files.length === 0) return null;
  const canChange = !readOnly && !historyPartial;
  const classes = ["user-bubble", images.length > 0 && "has-images", snapshot && "is-editing"];
  return (
    <div className="user-row">
      <div className="user-message-stack" data-message-id={message.id} data-testid={hasText ? undefined : "msg-user"}>
        {files.length > 0 && (
          <div className="user-file-attachments" data-testid="user-file-attachments">
            {files.map((file) => (
              <FilePill key={file.id} file={file} directory={directory} sessionID={sessionID} />
            ))}
          </div>
        )}
        {(hasText || images.length > 0 || snapshot) && (
          <div className={classes.filter(Boolean).join(" ")}>
            {images.length > 0 && <ImageGrid images={images} directory={directory} sessionID={sessionID} />}
            {snapshot ? (
              <LastMessageEditor
                place={place}
                snapshot={snapshot}
                onClose={() => setSnapshot(undefined)}
                onError={setError}
                onNotice={actions.showNotice}
              />
            ) : (
              hasText && <UserMessageText messageID={message.id} text={text} />
            )}
          </div>
        )}
        {!snapshot && (
          <div className={copyError ? "user-message-meta is-error" : "user-message-meta"}>
            <MessageTime timestamp={message.time.created} />
            {hasText && !historyPartial && <CopyAction {...props} text={text} />}
            {canChange && props.editableLast && (
              <EditButton place={place} onOpen={() => setSnapshot(structuredClone({ message, parts }))} />
            )}
            {canChange && <RevertButton place={place} onError={setError} onNotice={actions.showNotice} />}
            {copyError && <span role="alert">{translate("message.copyFailed")}</span>}
          </div>
        )}
      </div>
      {error !== "" && (
        <p
          className="user-message-error"
          role="alert"
          data-testid={snapshot ? "last-message-edit-error" : "revert-error"}
        >
          {error}
        </p>
      )}
    </div>
  );
}

function CopyAction({ message, copied, copyError, actions, text }: UserBubbleProps & { readonly text: string }) {
  const label = translate(copyError ? "message.copyFailed" : copied ? "message.copied" : "message.copy");
  return (
    <Button
      tone="quiet"
      size="s"
      icon
      data-testid="user-copy-action"
      aria-label={label}
      tip={label}
      onClick={() => actions.copyUserMessage(message.id, text)}
    >
      {copied ? <Check className="i i-s" /> : <Copy className="i i-s" />}
    </Button>
  );
}

interface ImageGridProps extends Omit<FilePillProps, "file"> {
  readonly images: readonly ImageAttachment[];
}

function ImageGrid({ images, ...place }: ImageGridProps) {
  const [preview, setPreview] = useState<ImageAttachment>();
  /** Damaged, of a kind that no page can draw, or a file of the project. */
  const [broken, setBroken] = useState<readonly string[]>([]);
  return (
    <div className="user-image-grid" data-testid="user-image-grid" data-count={Math.min(2, images.length)}>
      {images.map((image) => {
        const name = image.name || translate("message.imagePreviewFallback");
        if (broken.includes(image.id)) return <FilePill key={image.id} file={{ ...image, name }} {...place} />;
        return (
          <button
            key={image.id}
            type="button"
            data-testid="user-image-thumbnail"
            aria-label={translate("message.imagePreview", { name })}
            onClick={() => setPreview(image)}
          >
            <img src={shownAddress(image.url)} alt={name} onError={() => setBroken((ids) => [...ids, image.id])} />
          </button>
        );
      })}
      {preview && <ImageLightbox src={preview.url} name={preview.name} onClose={() => setPreview(undefined)} />}
    </div>
  );
}

interface FilePillProps {
  readonly file: MessageAttachment;
  readonly directory: string;
  readonly sessionID: string;
}

function FilePill({ file, directory, sessionID }: FilePillProps) {
  const { name, mime, path, kind } = file;
  const absolutePath =
    path === undefined || isAbsoluteWorkspacePath(path)
      ? path
      : resolveFileReferenceInWorkspace(directory, path)?.absolutePath;
  const content = (
    <>
      {kind === "directory" ? <Folder className="i" /> : <DocumentFileIcon name={name} mime={mime} />}
      <span className="cut">{name}</span>
    </>
  );
  if (absolutePath === undefined) {
    return (
      <span
        className="user-file-attachment-pill"
        data-testid="user-file-attachment"
        role="img"
        aria-label={translate("message.documentAttachment", { name })}
        title={name}
      >
        {content}
      </span>
    );
  }
  const label = translate("message.documentAttachmentOpen", { name });
  const open = () => openAttachmentDetail({ ...file, path: absolutePath }, sessionID);
  const hasMenu = kind === "directory" || isDocumentReferenceTarget(absolutePath);
  return (
    <button
      type="button"
      className="user-file-attachment-pill is-interactive"
      data-testid="user-file-attachment"
      title={label}
      onClick={open}
      onContextMenu={(event) => {
        if (!hasMenu) return;
        event.preventDefault();
        void openFileMenu(absolutePath, sessionID, open);
      }}
    >
      {content}
    </button>
  );
}
