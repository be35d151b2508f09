import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPublishThrottle, markdownRichStreamingTailIntervalMs } from "./scheduler";

/** The tail to draw: while a very long one streams, a slightly older one. */
export function useThrottledStreamingTail(tail: string, streaming: boolean, throttled: boolean): string {
  const [shown, setShown] = useState(tail);
  const [throttle] = useState(() =>
    createPublishThrottle<string>({
      intervalMs: (value) => markdownRichStreamingTailIntervalMs(value.length),
      publish: setShown,
    }),
  );
  const isActive = useRef(false);
  const latest = useRef(tail);

  useLayoutEffect(() => {
    if (streaming && throttled) {
      latest.current = tail;
      if (!isActive.current) setShown(tail);
      isActive.current = true;
      throttle.push(tail);
      return;
    }
    if (!streaming && isActive.current) {
      throttle.push(latest.current);
      throttle.flush();
    } else {
      throttle.dispose();
    }
    isActive.current = false;
  }, [tail, streaming, throttled, throttle]);

  useEffect(() => () => throttle.dispose(), [throttle]);

  // Before the first throttled tail is published, the shown one belongs to another time.
  return streaming && throttled && isActive.current ? shown : tail;
}
