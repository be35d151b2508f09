import { X } from "lucide-react";
import { useRef } from "react";
import { createPortal } from "react-dom";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { shownAddress } from "../util/pictures";
import { Button } from "./Button";
import "./ImageLightbox.css";
import { useFocusTrap } from "./layers";

export interface ImageLightboxProps {
  src: string;
  name?: string | undefined;
  onClose: () => void;
}

/** One image, large, above everything else. */
export function ImageLightbox({ src, name, onClose }: ImageLightboxProps) {
  useLocale();
  const dialogRef = useRef<HTMLDivElement>(null);
  const closeRef = useRef<HTMLButtonElement>(null);
  useFocusTrap({ active: true, containerRef: dialogRef, initialFocusRef: closeRef, onClose });
  const label = name || translate("message.imagePreviewFallback");
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the dialog with Escape
    <div
      className="image-lightbox-backdrop"
      data-shortcut-overlay="true"
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return;
        // Or the press would take away the focus that closing has just given back.
        event.preventDefault();
        onClose();
      }}
    >
      <div ref={dialogRef} className="image-lightbox" role="dialog" tabIndex={-1} aria-modal="true" aria-label={label}>
        <Button ref={closeRef} icon size="l" aria-label={translate("message.imagePreviewClose")} onClick={onClose}>
          <X className="i" />
        </Button>
        <img
          src={shownAddress(src)}
          alt={label}
          onLoad={({ currentTarget: { naturalHeight, naturalWidth } }) =>
            dialogRef.current?.toggleAttribute("data-tall", naturalHeight > Math.max(3 * naturalWidth, innerHeight))
          }
        />
        <p>{label}</p>
      </div>
    </div>,
    document.body,
  );
}
