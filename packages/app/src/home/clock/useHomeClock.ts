import { useEffect, useState } from "react";
import { startVisibleInterval } from "../../util/visibility";

const TICK_MS = 30_000;

/** The time now. It stands while not active, and while the window is in the background. */
export function useHomeClock(active: boolean): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => (active ? startVisibleInterval(() => setNow(new Date()), TICK_MS) : undefined), [active]);
  return now;
}
