import { useEffect, useState, useSyncExternalStore } from "react";
import { createLocalCalendarDayStore } from "../../util/day";
import { startVisibleInterval } from "../../util/visibility";

const MINUTE_MS = 60_000;

/** All views follow the same day with one timer. */
const calendarDay = createLocalCalendarDayStore();
const subscribeNever = () => () => {};
const noDay = () => 0;

/** Today's local midnight, moving on by itself; 0 while disabled. */
export function useLocalCalendarDay(enabled: boolean): number {
  return useSyncExternalStore(
    enabled ? calendarDay.subscribe : subscribeNever,
    enabled ? calendarDay.getSnapshot : noDay,
  );
}

/** The time, refreshed each minute while the page can be seen, and at once when it is seen again. */
export function useMinuteClock(): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(
    () => startVisibleInterval(() => setNow(Date.now()), MINUTE_MS, undefined, { visible: () => !document.hidden }),
    [],
  );
  return now;
}
