import { type ComponentPropsWithRef, type KeyboardEvent, type PointerEvent, useEffect, useRef } from "react";
import "./Splitter.css";
import { useLatest } from "./hooks";
import { isComposingKey } from "./layers";

export interface SplitterProps extends Omit<ComponentPropsWithRef<"div">, "onChange"> {
  label: string;
  value: number;
  min: number;
  max: number;
  /** A new width: while the pointer drags `done` is false, at its end and for each key it is true. */
  onChange: (value: number, done: boolean) => void;
  /** Enter or a double click. */
  onReset?: (() => void) | undefined;
  /** A drag was given up. Without this, `onChange` gets the width from before the drag. */
  onCancel?: (() => void) | undefined;
  /** The column that it sizes stands on this side of it. */
  column?: "left" | "right" | undefined;
  resizing?: boolean | undefined;
}

const KEY_STEP = 8;
const WIDE_KEY_STEP = 24;

/** The grip between two sheets. */
export function Splitter(props: SplitterProps) {
  const { label, value, min, max, onChange, onReset, onCancel, column = "left", resizing, className, ...rest } = props;
  const direction = column === "left" ? 1 : -1;
  const within = (width: number): number => Math.max(min, Math.min(max, Math.round(width)));
  const latest = useLatest({ within, onChange, onCancel });
  const giveUpDrag = useRef<(() => void) | undefined>(undefined);
  useEffect(() => () => giveUpDrag.current?.(), []);

  /** The pointer is followed all over the window: it is quicker than the grip. */
  const onPointerDown = (event: PointerEvent<HTMLDivElement>): void => {
    if (giveUpDrag.current || event.defaultPrevented || event.button !== 0 || !event.isPrimary) return;
    event.preventDefault();
    const { currentTarget: grip, pointerId, clientX: from } = event;
    let current = value;
    let hasMoved = false;
    const listening = new AbortController();
    const end = (): boolean => {
      listening.abort();
      giveUpDrag.current = undefined;
      return hasMoved;
    };
    const giveUp = (): void => {
      if (!end()) return;
      if (latest.current.onCancel) latest.current.onCancel();
      else latest.current.onChange(value, true);
    };
    const follow = ({ clientX }: globalThis.PointerEvent): void => {
      const next = latest.current.within(value + (clientX - from) * direction);
      if (next === current) return;
      current = next;
      hasMoved = true;
      latest.current.onChange(next, false);
    };
    const ofPointer = (handle: (event: globalThis.PointerEvent) => void) => (next: globalThis.PointerEvent) => {
      if (next.pointerId === pointerId) handle(next);
    };
    const options = { signal: listening.signal, capture: true };
    window.addEventListener("pointermove", ofPointer(follow), options);
    window.addEventListener(
      "pointerup",
      ofPointer((release) => {
        follow(release);
        if (end()) latest.current.onChange(current, true);
      }),
      options,
    );
    window.addEventListener("pointercancel", ofPointer(giveUp), options);
    window.addEventListener("lostpointercapture", ofPointer(giveUp), options);
    window.addEventListener("blur", giveUp, { signal: listening.signal });
    window.addEventListener(
      "keydown",
      (key) => {
        if (key.key !== "Escape" || isComposingKey(key)) return;
        key.preventDefault();
        key.stopPropagation();
        giveUp();
      },
      options,
    );
    giveUpDrag.current = giveUp;
    // A terminal keeps the focus: the next words are a command still, not the beginning of a prompt.
    if (!document.activeElement?.closest(".xterm")) grip.focus({ preventScroll: true });
    try {
      grip.setPointerCapture(pointerId);
    } catch {
      // Without the capture the drag still works, as long as the pointer stays inside the window.
    }
  };

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>): void => {
    if (giveUpDrag.current || event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    const step = (event.shiftKey ? WIDE_KEY_STEP : KEY_STEP) * direction;
    const widths: Readonly<Record<string, number>> = {
      ArrowLeft: value - step,
      ArrowRight: value + step,
      Home: min,
      End: max,
    };
    const next = Object.hasOwn(widths, event.key) ? widths[event.key] : undefined;
    if (next !== undefined) onChange(within(next), true);
    else if (event.key === "Enter" && onReset) onReset();
    else return;
    event.preventDefault();
    event.stopPropagation();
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
      onDoubleClick={onReset}
      onKeyDown={onKeyDown}
    />
  );
}
