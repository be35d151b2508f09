import type { Page } from "@ostrel/shell/port";
import type { HostEvents } from "./host-events";

/**
 * Ends what the host does for a page when that page moves on: announced for every page of every window, guests too.
 * A change of the route alone counts as a navigation that keeps the document.
 */
export function installPageRelease(events: HostEvents): void {
  const watch = (page: Page) => {
    const pageId = page.id;
    page.on("navigating", ({ mainFrame, sameDocument }) => {
      if (mainFrame) events.emit("pageReleased", { pageId, replaced: !sameDocument });
    });
    page.on("destroyed", () => events.emit("pageReleased", { pageId, replaced: true }));
  };
  events.on("windowOpened", ({ window }) => {
    watch(window.page);
    window.on("guest", watch);
  });
}
