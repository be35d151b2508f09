import type { AttachmentInspection, PreviewFile } from "@ostrel/protocol/bridge";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { inlineImageDataUrl, type SessionSourceFile } from "../../thread/models/outputs/sourceFiles";
import { useIsVisible } from "../../ui/hooks";
import { getDesktopBridge } from "../../util/bridge";
import { shownAddress } from "../../util/pictures";

const MAX_BYTES = 8 * 1024 * 1024;
const MAX_BASE64_CHARS = Math.ceil(MAX_BYTES / 3) * 4;
const DEADLINE_MS = 8000;
const IMAGE_TYPE = /^image\/(?:png|jpeg|gif|webp|avif|bmp)$/i;

const isImageSize = (size: unknown) =>
  typeof size === "number" && Number.isInteger(size) && size > 0 && size <= MAX_BYTES;

function thumbnailDataUrl(reply: Partial<PreviewFile>): string | undefined {
  const { mime = "", size, base64 = "" } = reply;
  const isImage = IMAGE_TYPE.test(mime) && isImageSize(size) && base64.length <= MAX_BASE64_CHARS;
  return isImage && /^[A-Za-z0-9+/]+={0,2}$/.test(base64) ? `data:${mime.toLowerCase()};base64,${base64}` : undefined;
}

export interface SourceThumbnailProps {
  readonly file: SessionSourceFile;
  readonly sessionID: string;
  readonly inspection: AttachmentInspection | undefined;
  /** Stands there until the picture is known, and where there is none. */
  readonly children: ReactNode;
}

/** An attached picture in small. Read from the disk only once it can be seen. */
export function SourceThumbnail({ file, sessionID, inspection, children }: SourceThumbnailProps) {
  const { path, messageID, partID, name } = file;
  const rootRef = useRef<HTMLSpanElement>(null);
  const isVisible = useIsVisible(rootRef);
  const [read, setRead] = useState<string>();
  const [broken, setBroken] = useState<string>();
  const inline = inlineImageDataUrl(file);
  const isReadable =
    inspection?.status === "ready" && IMAGE_TYPE.test(inspection.mime ?? "") && isImageSize(inspection.size);
  useEffect(() => {
    const readFile = getDesktopBridge()?.readDocFile;
    if (inline !== undefined || !path || !isVisible || !isReadable || !readFile) return;
    let isWanted = true;
    const stop = () => {
      isWanted = false;
    };
    const timer = setTimeout(stop, DEADLINE_MS);
    readFile({ path, sessionID, attachmentSource: { messageID, partID } }).then(
      (reply) => isWanted && setRead(thumbnailDataUrl(reply)),
      () => {},
    );
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [inline, path, sessionID, messageID, partID, isVisible, isReadable]);
  const url = inline ?? read;
  return (
    <span ref={rootRef} className="output-thumbnail">
      {url !== undefined && url !== broken ? (
        <img
          src={shownAddress(url)}
          alt={translate("wb.thumbnail", { name })}
          width={24}
          height={24}
          loading="lazy"
          decoding="async"
          onError={() => setBroken(url)}
        />
      ) : (
        children
      )}
    </span>
  );
}
