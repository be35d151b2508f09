import { useLayoutEffect } from "react";

/** Tells the watchdog of the document that the interface stands; it takes the still cover away. */
export function EntryBootMarker() {
  useLayoutEffect(() => globalThis.__ORVANE_ENTRY_BOOT__?.markReady(), []);
  return null;
}
