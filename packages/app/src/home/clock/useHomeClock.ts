import { useEffect, useState } from "react";
import { startVisibleInterval } from "../../util/visibility";

const TICK_MS = 30_000;

/** The time now. It stands still while not active, and while the window is hidden. */
export function useHomeClock(active: boolean): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    if (!active) return;
    // A window without the focus may still be in sight: its clock goes on.
    return startVisibleInterval(() => setNow(new Date()), TICK_MS, undefined, { visible: () => !document.hidden });
  }, [active]);
  return now;
}
