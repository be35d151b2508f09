import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";

const TIMELINE_ROW_HEIGHT = 36;
const SHOWN_ROWS = 50;
const ROWS_BEFORE = 4;
const LIST_PADDING = 10;

const STEPS: Readonly<Record<string, (index: number, count: number) => number>> = {
  ArrowDown: (index) => index + 1,
  ArrowUp: (index) => index - 1,
  Home: () => 0,
  End: (_, count) => count - 1,
};

/** Draws only the rows around those that can be seen, and still lets the keys reach each of them. */
export function useTimelineRows(count: number) {
  const listRef = useRef<HTMLUListElement>(null);
  const [wanted, setWanted] = useState(0);
  const [focused, setFocused] = useState<{ readonly index: number }>();
  const [current, setCurrent] = useState(0);
  const start = Math.max(0, Math.min(wanted, count - SHOWN_ROWS));
  const end = Math.min(count, start + SHOWN_ROWS);

  const focusRow = (index: number) => {
    const target = Math.max(0, Math.min(index, count - 1));
    setWanted(Math.max(0, target - ROWS_BEFORE));
    setFocused({ index: target });
  };
  // The row that gets the focus has only now been drawn.
  useLayoutEffect(() => {
    const list = listRef.current;
    if (!list || !focused) return;
    list.querySelector<HTMLElement>(`[data-index="${focused.index}"]`)?.focus();
  }, [focused]);

  return {
    listRef,
    start,
    end,
    /** The one row where Tab stops: the last that had the focus, else the first one in sight. */
    tabStop: current >= start && current < end ? current : Math.min(start + (start > 0 ? ROWS_BEFORE : 0), end - 1),
    onRowFocus: setCurrent,
    space: { above: start * TIMELINE_ROW_HEIGHT, below: (count - end) * TIMELINE_ROW_HEIGHT },
    focusRow,
    reset() {
      setWanted(0);
      setFocused(undefined);
      setCurrent(0);
      listRef.current?.scrollTo({ top: 0 });
    },
    onScroll() {
      const top = listRef.current?.scrollTop ?? 0;
      setWanted(Math.max(0, Math.floor((top - LIST_PADDING) / TIMELINE_ROW_HEIGHT) - ROWS_BEFORE));
    },
    onRowKeyDown(event: KeyboardEvent, index: number) {
      const step = STEPS[event.key];
      if (!step || event.ctrlKey || event.metaKey || event.altKey) return;
      event.preventDefault();
      focusRow(step(index, count));
    },
  };
}

export type TimelineRows = ReturnType<typeof useTimelineRows>;
