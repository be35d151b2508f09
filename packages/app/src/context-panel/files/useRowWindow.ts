import { type RefObject, type UIEvent, useState } from "react";
import { useElementSize } from "../../ui/hooks";

/** The height of a row, which the styles give it too. */
export const ROW_PX = 26;
/** Scrolling renders anew only every so many rows. */
const STEP_ROWS = 8;
const OVERSCAN_ROWS = 12;

export interface RowWindow {
  readonly start: number;
  /** One past the last. */
  readonly end: number;
  readonly onScroll: (event: UIEvent<HTMLElement>) => void;
}

/** The rows of a long list that are in view, and some around them. */
export function useRowWindow(list: RefObject<HTMLElement | null>, count: number): RowWindow {
  const height = useElementSize(list)?.height ?? 0;
  const [scrolledTo, setFirst] = useState(0);
  const visible = Math.ceil(height / ROW_PX);
  // A list that has become shorter is scrolled back by the browser, which tells it later.
  const first = Math.min(scrolledTo, Math.max(0, count - visible));
  return {
    start: Math.max(0, first - OVERSCAN_ROWS),
    end: first + visible + STEP_ROWS + OVERSCAN_ROWS,
    onScroll: ({ currentTarget }) => setFirst(Math.floor(currentTarget.scrollTop / ROW_PX / STEP_ROWS) * STEP_ROWS),
  };
}
