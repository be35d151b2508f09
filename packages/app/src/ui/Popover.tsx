import { type ComponentPropsWithRef, useRef } from "react";
import "./Popover.css";
import {
  type ElementRef,
  type LayerAlign,
  type LayerSide,
  useAnchoredLayer,
  useDismissibleLayer,
  useLayerFocus,
} from "./layers";

export interface PopoverProps extends Omit<ComponentPropsWithRef<"div">, "ref"> {
  label: string;
  onClose: () => void;
  /** The button that opened it: the popover stands beside it, and Escape gives it the focus back. */
  triggerRef: ElementRef;
  side?: LayerSide | undefined;
  align?: LayerAlign | undefined;
  /** Gets the focus at once; without it the popover itself gets it, so that Tab leads into it. */
  initialFocusRef?: ElementRef | undefined;
}

/** A small panel beside a button; Escape or a press outside closes it. Mount it while it is open. */
export function Popover(props: PopoverProps) {
  const { label, onClose, triggerRef, side, align, initialFocusRef, className, children, ...rest } = props;
  const layerRef = useRef<HTMLDivElement>(null);
  useAnchoredLayer({ open: true, layerRef, anchorRef: triggerRef, side, align });
  useDismissibleLayer({ open: true, layerRef, triggerRef, onDismiss: onClose });

  useLayerFocus(layerRef, (layer) => initialFocusRef?.current ?? layer);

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
