/** Tells when the window has come to a display with other pixels, or was zoomed. */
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
