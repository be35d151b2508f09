import { useEffect, useState } from "react";
import { startVisibleInterval } from "../../util/visibility";

const TICK_MS = 30_000;

/** The time now. It stands while not active, and while nobody can see the window. */
export function useHomeClock(active: boolean): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    if (!active) return;
    // Beside other windows, without the focus, it is still read.
    return startVisibleInterval(() => setNow(new Date()), TICK_MS, undefined, { visible: () => !document.hidden });
  }, [active]);
  return now;
}
