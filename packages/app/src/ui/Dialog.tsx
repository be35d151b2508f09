import { X } from "lucide-react";
import { type ComponentPropsWithRef, type ReactNode, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { translate } from "../i18n/translate";
import "./Dialog.css";
import { Button } from "./Button";
import { type ElementRef, useFocusTrap } from "./layers";

export interface DialogFrameProps extends ComponentPropsWithRef<"div"> {
  onClose: () => void;
  /** Called instead of `onClose` on Escape and on a press beside the dialog, which may be slips. */
  onSlip?: (() => void) | undefined;
  /** Work is going on that closing would leave half done: nothing closes the dialog. */
  busy?: boolean | undefined;
  /** Another dialog stands above this one. */
  paused?: boolean | undefined;
  initialFocusRef?: ElementRef | undefined;
  returnFocusRef?: ElementRef | undefined;
  /** Opens by itself: if the user is writing then, no button in it gets the focus, which the next key would press. */
  unasked?: boolean | undefined;
  /** Attributes of the ground behind the dialog, such as its test id. */
  backdrop?: (ComponentPropsWithRef<"div"> & { [mark: `data-${string}`]: string | undefined }) | undefined;
}

export interface DialogProps extends Omit<DialogFrameProps, "title"> {
  title: ReactNode;
  description?: ReactNode;
  /** Buttons at the lower right, the primary one last. */
  actions?: ReactNode;
  /** Label of the close button; without it there is one from the catalogue. */
  closeLabel?: string | undefined;
  /** Leaves the close button out, where the actions already hold "Cancel". */
  hideClose?: boolean | undefined;
  width?: number | undefined;
}

/** The modal frame alone: ground, focus trap, Escape. Name it with `aria-label` or `aria-labelledby`. */
export function DialogFrame(props: DialogFrameProps) {
  const {
    onClose,
    onSlip = onClose,
    busy,
    paused,
    initialFocusRef,
    returnFocusRef,
    unasked,
    backdrop,
    className,
    children,
    ...rest
  } = props;
  const dialogRef = useRef<HTMLDivElement>(null);
  const pressedGround = useRef(false);
  const close = (): void => {
    if (!busy) onSlip();
  };
  useFocusTrap({
    active: true,
    paused,
    containerRef: dialogRef,
    initialFocusRef,
    returnFocusRef,
    unasked,
    onClose: close,
  });
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the dialog with Escape
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      {...backdrop}
      className={["backdrop", backdrop?.className].filter(Boolean).join(" ")}
      // A press that starts inside, for example to select text, and ends on the ground doesn't close.
      onPointerDown={(event) => {
        pressedGround.current = event.target === event.currentTarget;
      }}
      onClick={(event) => {
        // React passes a click on to the component that has opened the dialog, which may be a button itself.
        event.stopPropagation();
        // `detail`: the second click of the double click that has opened the dialog doesn't close it.
        if (pressedGround.current && event.target === event.currentTarget && event.detail <= 1) close();
      }}
    >
      <div
        role="dialog"
        tabIndex={-1}
        {...rest}
        ref={dialogRef}
        aria-modal="true"
        aria-busy={busy || undefined}
        data-shortcut-overlay="true"
        className={["dialog floating", className].filter(Boolean).join(" ")}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}

/** A modal dialog with title, content and actions. Mount it while it is open. */
export function Dialog(props: DialogProps) {
  const { title, description, actions, closeLabel, hideClose, width, children, style, ...rest } = props;
  const id = useId();
  return (
    <DialogFrame
      aria-labelledby={`${id}-title`}
      aria-describedby={description ? `${id}-text` : undefined}
      {...rest}
      style={width === undefined ? style : { width, ...style }}
    >
      <header>
        <div className="grow">
          <h2 id={`${id}-title`}>{title}</h2>
          {description && <p id={`${id}-text`}>{description}</p>}
        </div>
        {!hideClose && (
          <Button
            tone="quiet"
            icon
            aria-label={closeLabel ?? translate("common.close")}
            disabled={rest.busy}
            onClick={rest.onClose}
          >
            <X className="i" />
          </Button>
        )}
      </header>
      {children && <div className="dialog-body">{children}</div>}
      {actions && <footer>{actions}</footer>}
    </DialogFrame>
  );
}
