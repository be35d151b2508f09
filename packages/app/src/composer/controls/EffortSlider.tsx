import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from "react";
import { translate } from "../../i18n/translate";
import "./EffortSlider.css";
import type { EffortOption } from "../rules/effort";

const INSET_PX = 14;
const DRAG_PX = 3;

/** Where an option stands on the track: spread over it, but a little in from the ends. */
function effortPosition(index: number, count: number): string {
  if (count < 2) return "50%";
  const ratio = index / (count - 1);
  return `calc(${ratio * 100}% + ${INSET_PX * (1 - 2 * ratio)}px)`;
}

function effortIndexAt(x: number, track: { readonly left: number; readonly width: number }, count: number) {
  const inset = Math.min(INSET_PX, track.width / 2);
  const ratio = (x - track.left - inset) / Math.max(1, track.width - 2 * inset);
  return Math.round(Math.min(1, Math.max(0, ratio)) * (count - 1));
}

function nextIndex(key: string, current: number, count: number): number | undefined {
  switch (key) {
    case "ArrowRight":
    case "ArrowDown":
      return Math.min(count - 1, current + 1);
    case "ArrowLeft":
    case "ArrowUp":
      return Math.max(0, current - 1);
    case "Home":
      return 0;
    case "End":
      return count - 1;
    default:
      return undefined;
  }
}

export interface EffortSliderProps {
  readonly options: readonly EffortOption[];
  /** -1 when none is selected. */
  readonly selectedIndex: number;
  /** The level in force, in a word. */
  readonly value: string;
  readonly onSelect: (variant: string) => void;
}

/** The effort levels of a model, by key, click or drag. */
export function EffortSlider({ options, selectedIndex, value, onSelect }: EffortSliderProps) {
  const trackRef = useRef<HTMLDivElement>(null);
  const press = useRef<{ readonly x: number; isDrag: boolean }>(undefined);
  const select = (index: number) => {
    const option = options[index];
    if (option && index !== selectedIndex) onSelect(option.value);
  };
  const selectAt = (event: PointerEvent) => {
    const track = trackRef.current?.getBoundingClientRect();
    if (track) select(effortIndexAt(event.clientX, track, options.length));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const next = nextIndex(event.key, selectedIndex, options.length);
    if (next === undefined) return;
    event.preventDefault();
    select(next);
    trackRef.current?.querySelectorAll("button")[next]?.focus();
  };
  const label = translate("composer.effort");
  const style: CSSProperties & { "--at": string } = {
    "--at": selectedIndex < 0 ? "0%" : effortPosition(selectedIndex, options.length),
  };
  return (
    <div
      ref={trackRef}
      role="group"
      className="effort"
      data-testid="composer-variant-slider"
      data-selected-index={selectedIndex}
      aria-label={translate("conversation.effortAria", { label, value })}
      style={style}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        press.current = { x: event.clientX, isDrag: false };
        selectAt(event);
      }}
      onPointerMove={(event) => {
        if (!press.current) return;
        press.current.isDrag ||= Math.abs(event.clientX - press.current.x) >= DRAG_PX;
        if (press.current.isDrag) selectAt(event);
      }}
      onPointerUp={() => {
        press.current = undefined;
      }}
      onPointerCancel={() => {
        press.current = undefined;
      }}
    >
      {options.map(({ label: level, value: variant }, index) => (
        <button
          key={variant}
          type="button"
          data-testid={`composer-variant-option-${index}`}
          data-variant={level}
          data-wire-variant={variant}
          data-reached={index <= selectedIndex}
          aria-label={level}
          aria-pressed={index === selectedIndex}
          aria-keyshortcuts="ArrowLeft ArrowRight ArrowUp ArrowDown Home End"
          data-tip={level}
          tabIndex={index === Math.max(0, selectedIndex) ? 0 : -1}
          style={{ left: effortPosition(index, options.length) }}
          // The track handles presses of the pointer. A click with the `detail` 0 comes from a screen reader.
          onClick={(event) => {
            if (event.detail === 0) select(index);
          }}
        />
      ))}
    </div>
  );
}
