import { type ComponentPropsWithRef, useEffect, useRef } from "react";
import "./Popover.css";
import {
  type ElementRef,
  firstFocus,
  type LayerAlign,
  type LayerSide,
  useAnchoredLayer,
  useDismissibleLayer,
} from "./layers";

export interface PopoverProps extends Omit<ComponentPropsWithRef<"div">, "ref"> {
  label: string;
  onClose: () => void;
  /** The button that opened it: the popover stands beside it, and Escape gives it the focus back. */
  triggerRef: ElementRef;
  /** Stands beside this element instead of the trigger. */
  anchorRef?: ElementRef | undefined;
  side?: LayerSide | undefined;
  align?: LayerAlign | undefined;
  /** Gets the focus at once; without it the popover itself gets it, so that Tab leads into it. */
  initialFocusRef?: ElementRef | undefined;
  /** Leaves the focus where it is, for a popover that follows what is typed elsewhere. */
  keepFocus?: boolean | undefined;
}

/** A small panel beside a button; Escape or a press outside closes it. Mount it while it is open. */
export function Popover(props: PopoverProps) {
  const {
    label,
    onClose,
    triggerRef,
    anchorRef,
    side,
    align,
    initialFocusRef,
    keepFocus,
    className,
    children,
    ...rest
  } = props;
  const layerRef = useRef<HTMLDivElement>(null);
  useAnchoredLayer({ open: true, layerRef, anchorRef: anchorRef ?? triggerRef, side, align });
  useDismissibleLayer({ open: true, layerRef, triggerRef, onDismiss: onClose });

  const focus = useRef({ initialFocusRef, keepFocus });
  useEffect(() => {
    const layer = layerRef.current;
    if (!layer || focus.current.keepFocus) return;
    const previous = document.activeElement;
    firstFocus(focus.current.initialFocusRef?.current ?? layer, layer, previous).focus({ preventScroll: true });
    return () => {
      const lost = document.activeElement === document.body || layer.contains(document.activeElement);
      if (lost && previous instanceof HTMLElement && previous.isConnected) previous.focus({ preventScroll: true });
    };
  }, []);

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps clicks to itself
    <div
      role="dialog"
      tabIndex={-1}
      {...rest}
      ref={layerRef}
      popover="manual"
      aria-label={label}
      data-shortcut-overlay="true"
      className={["pop floating", className].filter(Boolean).join(" ")}
      // A popover may stand inside a row that is a button itself.
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  );
}
