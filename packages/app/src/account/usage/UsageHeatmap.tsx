/*
 * Draws days as a grid with one column per week, labels it, and shows a tooltip for one day at a
 * time. A day's index in the array is its place in the grid, so days outside the range keep an
 * empty cell, and the first entry must be a Monday for the weekday labels to fit. The focused date
 * decides which cell Tab reaches; the shown index decides which day has the tooltip. Pointer,
 * focus, click and keys set that index, and DayTooltip places itself by the cell's element, kept
 * in the cells ref.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { getLocale, translate } from "../../i18n/translate";
import { isComposingKey, useDismissibleLayer } from "../../ui/layers";
import { dayLevels } from "../../util/day";
import type { UsageDay, UsageStats } from "./usageStats";
import "./UsageHeatmap.css";

const DAYS = 7;
/**
 * A month whose successor starts sooner than this goes unlabelled.
 */
const MIN_LABEL_WEEKS = 3;
const GAP = 8;
const LEVELS = [0, 1, 2, 3, 4] as const;

const formatCount = (value: number) => value.toLocaleString(getLocale());
/** Noon keeps the date in every time zone. */
const dateOf = (day: string) => new Date(`${day}T12:00:00`);

interface MonthLabel {
  readonly column: number;
  readonly text: string;
}

/** The name of each month above its first week, as long as there is room until the next one. */
function monthLabels(days: readonly UsageDay[]): readonly MonthLabel[] {
  const starts = days.flatMap((day, index) => {
    // Needed when the range starts in mid-month: the cell before it may belong to the same month,
    // so comparing months alone would miss the start.
    const isFirst = day.inRange && days[index - 1]?.inRange !== true;
    const isNewMonth = day.inRange && days[index - 1]?.date.slice(0, 7) !== day.date.slice(0, 7);
    return isFirst || isNewMonth ? [{ date: day.date, week: Math.floor(index / DAYS) }] : [];
  });
  const format = new Intl.DateTimeFormat(getLocale(), { month: "short" });
  return starts
    .filter(({ week }, index) => (starts[index + 1]?.week ?? Number.POSITIVE_INFINITY) - week >= MIN_LABEL_WEEKS)
    .map(({ date, week }) => ({ column: week + 1, text: format.format(dateOf(date)) }));
}

function weekdayLabels(): readonly string[] {
  const format = new Intl.DateTimeFormat(getLocale(), { weekday: "narrow" });
  // 1 January 2024 was a Monday.
  return Array.from({ length: DAYS }, (_, day) => format.format(new Date(2024, 0, 1 + day)));
}

/**
 * Columns are weeks, so a step left or right moves seven places in the array.
 */
const STEPS: Readonly<Record<string, number>> = {
  ArrowLeft: -DAYS,
  ArrowRight: DAYS,
  ArrowUp: -1,
  ArrowDown: 1,
};

/** Where a key leads to from a day; the day itself when there is nothing. */
function nextHeatmapDay(days: readonly UsageDay[], index: number, key: string): number | undefined {
  if (key === "Home") return days.findIndex(({ inRange }) => inRange);
  if (key === "End") return days.findLastIndex(({ inRange }) => inRange);
  const step = STEPS[key];
  // Undefined leaves the key to the browser, unlike the day's own index, which still counts as
  // handled.
  if (step === undefined) return undefined;
  // Left from index 3 gives -4, where there is no day, so the result is 3 again.
  return days[index + step]?.inRange ? index + step : index;
}

/** A year of days, darker where more was used. One day is in the tab order; arrows lead to the others. */
export function UsageHeatmap({ stats }: { readonly stats: UsageStats }) {
  const { days } = stats;
  const cells = useRef<(HTMLButtonElement | null)[]>([]);
  // Kept as a date, so that the tab stop follows the day when the array shifts; if the date drops
  // out of the range, the last day takes over.
  const [focused, setFocused] = useState<string>();
  const [shown, setShown] = useState<number>();
  const levelOf = dayLevels(days.filter(({ inRange }) => inRange).map(({ tokens }) => tokens));
  const lastDay = days.findLastIndex(({ inRange }) => inRange);
  const focusedIndex = days.findIndex(({ date, inRange }) => inRange && date === focused);
  const tabStop = focusedIndex < 0 ? lastDay : focusedIndex;

  const onKeyDown = (event: KeyboardEvent, index: number) => {
    if (event.defaultPrevented || isComposingKey(event.nativeEvent)) return;
    if (event.key === "Enter" || event.key === " ") {
      event.preventDefault();
      setShown(index);
      return;
    }
    const next = nextHeatmapDay(days, index, event.key);
    const cell = next === undefined ? undefined : cells.current[next];
    if (next === undefined || !cell) return;
    event.preventDefault();
    // The scroll comes first, and focus must not add another. Scrolling hides the tooltip through
    // DayTooltip's listener, so the day is shown again in an animation frame, provided focus has
    // not moved on by then.
    cell.scrollIntoView({ block: "nearest", inline: "nearest" });
    cell.focus({ preventScroll: true });
    requestAnimationFrame(() => {
      if (cell.matches(":focus")) setShown(next);
    });
  };

  // The index may outlast a change to a shorter list of days; the lookup then gives undefined and
  // no tooltip is drawn.
  const shownDay = shown === undefined ? undefined : days[shown];
  return (
    <div className="heatmap" data-testid="usage-heatmap">
      <div className="heatmap-scroll">
        <div className="heatmap-months" aria-hidden="true">
          {monthLabels(days).map(({ column, text }) => (
            <span key={column} style={{ gridColumn: column }}>
              {text}
            </span>
          ))}
        </div>
        <div className="heatmap-weekdays" aria-hidden="true">
          {weekdayLabels().map((text, day) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two weekdays may have the same letter
            <span key={day}>{text}</span>
          ))}
        </div>
        <fieldset className="heatmap-days" aria-label={translate("settings.usageHeatmapLabel")}>
          {days.map((day, index) =>
            day.inRange ? (
              <button
                key={day.date}
                ref={(element) => {
                  cells.current[index] = element;
                }}
                type="button"
                tabIndex={index === tabStop ? 0 : -1}
                data-date={day.date}
                data-level={levelOf(day.tokens)}
                aria-label={translate("ws.usage.day", {
                  date: day.date,
                  tokens: formatCount(day.tokens),
                  requests: formatCount(day.requests),
                })}
                aria-describedby={shown === index ? "usage-day-tip" : undefined}
                onPointerEnter={() => setShown(index)}
                onPointerLeave={() => setShown(undefined)}
                onFocus={() => {
                  // Blur clears the tooltip but not this date, so Tab comes back to the same day.
                  setFocused(day.date);
                  setShown(index);
                }}
                onBlur={() => setShown(undefined)}
                onClick={() => setShown(index)}
                onKeyDown={(event) => onKeyDown(event, index)}
              />
            ) : (
              <span key={day.date} aria-hidden="true" />
            ),
          )}
        </fieldset>
      </div>
      <p className="heatmap-legend" aria-hidden="true">
        {translate("ws.usage.less")}
        {LEVELS.map((level) => (
          <i key={level} data-level={level} />
        ))}
        {translate("ws.usage.more")}
      </p>
      {shown !== undefined && shownDay && (
        <DayTooltip key={shown} day={shownDay} cell={cells.current[shown]} onHide={() => setShown(undefined)} />
      )}
    </div>
  );
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Above the day when there is room, and always inside the window. */
function placeDayTooltip(cell: Pick<DOMRect, "left" | "right" | "top" | "bottom">, tip: Size, viewport: Size) {
  const width = Math.min(tip.width, Math.max(0, viewport.width - 2 * GAP));
  const centred = (cell.left + cell.right - width) / 2;
  const above = cell.top - GAP - tip.height;
  // A cell from 100 to 112 and a tip 80 wide give a left of 66. With the cell's top at 30 and a
  // tip height of 40, above is -18, so the tip goes below the cell. The outer maximum wins when
  // the window is too small, which keeps the top left corner in view.
  return {
    left: Math.max(GAP, Math.min(centred, viewport.width - width - GAP)),
    top: Math.max(GAP, Math.min(above >= GAP ? above : cell.bottom + GAP, viewport.height - tip.height - GAP)),
  };
}

interface DayTooltipProps {
  readonly day: UsageDay;
  readonly cell: HTMLElement | null | undefined;
  readonly onHide: () => void;
}

function DayTooltip({ day, cell, onHide }: DayTooltipProps) {
  const tipRef = useRef<HTMLDivElement>(null);
  useDismissibleLayer({ open: true, layerRef: tipRef, onDismiss: onHide });
  // Without a dependency list this runs after each render, so new content is measured and placed
  // again. A layout effect does so before the browser paints.
  useLayoutEffect(() => {
    const tip = tipRef.current;
    if (!tip || !cell) return;
    const size = { width: tip.offsetWidth, height: tip.offsetHeight };
    const viewport = { width: window.innerWidth, height: window.innerHeight };
    const { left, top } = placeDayTooltip(cell.getBoundingClientRect(), size, viewport);
    Object.assign(tip.style, { left: `${left}px`, top: `${top}px`, visibility: "visible" });
    const onScroll = ({ target }: Event) => {
      // An answer behind the settings scrolls all the time.
      if (target instanceof Node && target.contains(cell)) onHide();
    };
    window.addEventListener("resize", onHide);
    // Scroll events of elements do not bubble, so they are caught in the capture phase.
    window.addEventListener("scroll", onScroll, true);
    return () => {
      window.removeEventListener("resize", onHide);
      window.removeEventListener("scroll", onScroll, true);
    };
  });
  // In the body the tip is outside the heatmap's own scrolling box. The fixed id can serve
  // aria-describedby because a heatmap draws at most one tip at a time.
  return createPortal(
    <div ref={tipRef} id="usage-day-tip" role="tooltip" className="heatmap-tip">
      <strong>{day.date}</strong>
      <span>Token</span>
      <b className="num">{formatCount(day.tokens)}</b>
      <span>{translate("ws.usage.requestCount")}</span>
      <b className="num">{formatCount(day.requests)}</b>
    </div>,
    document.body,
  );
}
