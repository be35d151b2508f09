import { useEffect, useState } from "react";
import { startVisibleInterval } from "../../util/visibility";

const MINUTE_MS = 60_000;

/** The time, refreshed each minute while the page can be seen, and at once when it is seen again. */
export function useMinuteClock(): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(
    () => startVisibleInterval(() => setNow(Date.now()), MINUTE_MS, undefined, { visible: () => !document.hidden }),
    [],
  );
  return now;
}
