import { Folder } from "lucide-react";
import { useMemo, useState } from "react";
import type { OutboxItem } from "../../composer/submission/outbox";
import { translate, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { dispatchOpenDetail } from "../../state/paneRequests";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import type { MessageAttachment } from "../../thread/models/attachments";
import { ChunkedPlainText } from "../../ui/ChunkedPlainText";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { ImageLightbox } from "../../ui/ImageLightbox";
import { Spinner } from "../../ui/StateMark";
import { shownAddress } from "../../util/pictures";
import { KnowledgeNote } from "./KnowledgeNote";
import { QueuedMessageActions } from "./QueuedMessageActions";
import { type PendingImage, type PendingItem, pendingQueuedMessageContent } from "./queuedMessages";
import "./queued.css";
import "./UserBubble.css";

export interface PendingUserMessageProps {
  readonly pending: PendingItem;
  /** The row of the engine's copy, once there is one. */
  readonly rowID?: string | undefined;
  /** Called before an entry is sent again or removed. */
  readonly onDismiss?: ((item: SendQueueEntry) => void) | undefined;
}

/** A prompt at the end of the conversation, before the engine shows it. */
export function PendingUserMessage({ pending, rowID, onDismiss }: PendingUserMessageProps) {
  const { item, syncing } = pending;
  useLocale();
  const [notice, setNotice] = useState("");
  const { text, files, images } = useMemo(() => pendingQueuedMessageContent(item), [item]);
  const hasText = text.trim() !== "";
  const hasFailed = item.state === "failed" && !item.deliveryUnknown && !item.recoveredAfterRestart;
  return (
    <article
      className="thread-message pending-user-message"
      data-testid="thread-message"
      data-message-id={item.messageID ?? item.id}
      data-presentation-row-id={rowID ?? `pending:${item.id}`}
      data-queue-id={item.id}
      data-queue-state={syncing ? "syncing" : item.state}
    >
      {files.length > 0 && (
        <div className="user-file-attachments">
          {files.map((file) => (
            <FilePill key={file.id} file={file} sessionID={item.sessionID} />
          ))}
        </div>
      )}
      {(hasText || images.length > 0 || files.length === 0) && (
        <div className={images.length > 0 ? "user-bubble has-images" : "user-bubble"} data-testid="msg-user">
          {images.length > 0 && <Images images={images} />}
          {(hasText || images.length === 0) && (
            <span className="user-bubble-text">
              {hasText ? <ChunkedPlainText text={text} /> : translate("composer.queueAttachment")}
            </span>
          )}
        </div>
      )}
      <KnowledgeNote knowledge={item.knowledge} />
      {/* With nothing to tell, the name of its button would be read out for each prompt. */}
      <div className="pending-status" aria-live={syncing || hasFailed ? "polite" : undefined}>
        {syncing ? (
          <>
            <Spinner /> {translate("conversation.syncing")}
          </>
        ) : (
          <>
            {hasFailed && (
              <span className="pending-failed" data-tip={item.error && translatePhrase(item.error)}>
                {translate("conversation.sendFailed")}
              </span>
            )}
            <QueuedMessageActions
              item={item}
              removeLabel={translate("conversation.removePending")}
              onDismiss={onDismiss}
              onNotice={setNotice}
            />
          </>
        )}
      </div>
      {notice && !syncing && <p role="status">{translatePhrase(notice)}</p>}
    </article>
  );
}

/** Prompts that have left the composer, before the queue has them: a slow engine can keep them for seconds. */
export function OutgoingMessages({ items }: { readonly items: readonly OutboxItem[] }) {
  useLocale();
  return items.map(({ text }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a prompt is its place in the line
    <article key={index} className="thread-message pending-user-message" data-testid="thread-message">
      <div className="user-bubble" data-testid="msg-user">
        <span className="user-bubble-text">
          {text.trim() === "" ? translate("composer.queueAttachment") : <ChunkedPlainText text={text} />}
        </span>
      </div>
      <div className="pending-status">
        <Spinner /> {translate("composer.queueSending")}
      </div>
    </article>
  ));
}

function FilePill({ file, sessionID }: { readonly file: MessageAttachment; readonly sessionID: string }) {
  const { name, mime, path, kind } = file;
  const label = translate(path ? "message.documentAttachmentOpen" : "message.documentAttachment", { name });
  return (
    <button
      type="button"
      className="user-file-attachment-pill is-interactive"
      aria-label={label}
      title={label}
      disabled={!path}
      onClick={() => {
        if (!path) return;
        dispatchOpenDetail(
          kind === "directory"
            ? { kind, absolutePath: path, name, sessionID }
            : { kind: "file", scope: "external", absolutePath: path, name, mime, sessionID },
        );
      }}
    >
      {kind === "directory" ? <Folder className="i" /> : <DocumentFileIcon name={name} mime={mime} />}
      <span className="cut">{name}</span>
    </button>
  );
}

function Images({ images }: { readonly images: readonly PendingImage[] }) {
  const [preview, setPreview] = useState<PendingImage>();
  return (
    <div className="user-image-grid" data-count={Math.min(2, images.length)}>
      {images.map((image) => {
        const name = image.name || translate("message.imagePreviewFallback");
        return (
          <button
            key={image.id}
            type="button"
            aria-label={translate("message.imagePreview", { name })}
            onClick={() => setPreview(image)}
          >
            <img src={shownAddress(image.url)} alt={name} />
          </button>
        );
      })}
      {preview && <ImageLightbox src={preview.url} name={preview.name} onClose={() => setPreview(undefined)} />}
    </div>
  );
}
