import { type ComponentPropsWithRef, type KeyboardEvent, type PointerEvent, useRef } from "react";
import "./Splitter.css";
import { isComposingKey } from "./layers";

export interface SplitterProps extends Omit<ComponentPropsWithRef<"div">, "onChange"> {
  label: string;
  value: number;
  min: number;
  max: number;
  /** A new width: while the pointer drags `done` is false, at its end and for each key it is true. */
  onChange?: ((value: number, done: boolean) => void) | undefined;
  /** Enter or a double click. */
  onReset?: (() => void) | undefined;
  /** Escape or a lost pointer ends a drag; the caller goes back to the width from before. */
  onCancel?: (() => void) | undefined;
  /** The column that it sizes stands on this side of it. */
  column?: "left" | "right" | undefined;
  resizing?: boolean | undefined;
}

const KEY_STEP = 8;
const WIDE_KEY_STEP = 24;

/** The grip between two sheets. A view that keeps its own drag hands in `onPointerDown` and `onKeyDown` instead. */
export function Splitter(props: SplitterProps) {
  const { label, value, min, max, onChange, onReset, onCancel, column = "left", resizing, className, ...rest } = props;
  const drag = useRef<{ pointerId: number; from: number; width: number; latest: number } | null>(null);
  const direction = column === "left" ? 1 : -1;
  const within = (width: number): number => Math.max(min, Math.min(max, Math.round(width)));

  const onPointerDown = (event: PointerEvent<HTMLDivElement>): void => {
    rest.onPointerDown?.(event);
    if (!onChange || event.defaultPrevented || event.button !== 0 || !event.isPrimary) return;
    event.preventDefault();
    event.currentTarget.focus({ preventScroll: true });
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, from: event.clientX, width: value, latest: value };
  };
  const onPointerMove = (event: PointerEvent<HTMLDivElement>): void => {
    const current = drag.current;
    if (current?.pointerId !== event.pointerId) return;
    const next = within(current.width + (event.clientX - current.from) * direction);
    if (next === current.latest) return;
    current.latest = next;
    onChange?.(next, false);
  };
  const endDrag = (keep: boolean): void => {
    const current = drag.current;
    drag.current = null;
    if (!current || current.latest === current.width) return;
    if (keep) onChange?.(current.latest, true);
    else if (onCancel) onCancel();
    else onChange?.(current.width, true);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>): void => {
    rest.onKeyDown?.(event);
    if (!onChange || event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
    if (drag.current) {
      if (event.key === "Escape") {
        event.preventDefault();
        endDrag(false);
      }
      return;
    }
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    const step = (event.shiftKey ? WIDE_KEY_STEP : KEY_STEP) * direction;
    const next =
      event.key === "ArrowLeft"
        ? value - step
        : event.key === "ArrowRight"
          ? value + step
          : event.key === "Home"
            ? min
            : event.key === "End"
              ? max
              : undefined;
    if (next !== undefined) {
      event.preventDefault();
      onChange(within(next), true);
    } else if (event.key === "Enter" && onReset) {
      event.preventDefault();
      onReset();
    }
  };

  return (
    <div
      {...rest}
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={Math.round(value)}
      aria-valuemin={Math.round(min)}
      aria-valuemax={Math.round(max)}
      data-resizing={resizing || undefined}
      className={["splitter", className].filter(Boolean).join(" ")}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={() => endDrag(true)}
      onPointerCancel={() => endDrag(false)}
      onLostPointerCapture={() => endDrag(false)}
      onDoubleClick={onReset}
      onKeyDown={onKeyDown}
    />
  );
}
