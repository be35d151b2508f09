/** Calls `tell` when the pixels of the display change: on another one, or after zooming. */
export function watchDisplay(tell: () => void): () => void {
  const stopped = new AbortController();
  const { signal } = stopped;
  const watch = () => {
    const next = () => {
      watch();
      tell();
    };
    matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener("change", next, { once: true, signal });
  };
  watch();
  return () => stopped.abort();
}
