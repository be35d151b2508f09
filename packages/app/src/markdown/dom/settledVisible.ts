/** Waits with work on a section until it has been near view, with no scrolling, for a moment. */

const SETTLE_MS = 400;
const MARGIN = "160px";
const SCROLL_EVENTS = ["scroll", "wheel", "touchmove"] as const;

/** Runs the callback once; at once where nothing scrolls past, as in a preview. Returns a function that cancels it. */
export function runWhenSettledVisible(element: Element | null, callback: () => void): () => void {
  const transcript = element?.closest(".transcript");
  if (!element || !transcript || typeof IntersectionObserver === "undefined") {
    callback();
    return () => {};
  }
  let isVisible = false;
  let isDone = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const stop = () => {
    isDone = true;
    clearTimeout(timer);
    observer.disconnect();
    for (const name of SCROLL_EVENTS) transcript.removeEventListener(name, arm);
  };
  const arm = () => {
    clearTimeout(timer);
    if (!isVisible || isDone) return;
    timer = setTimeout(() => {
      if (!isVisible || isDone || !element.isConnected) return;
      stop();
      callback();
    }, SETTLE_MS);
  };
  const observer = new IntersectionObserver(
    (entries) => {
      isVisible = entries.some((entry) => entry.isIntersecting);
      arm();
    },
    { root: transcript, rootMargin: MARGIN },
  );
  observer.observe(element);
  for (const name of SCROLL_EVENTS) transcript.addEventListener(name, arm, { passive: true });
  return stop;
}
