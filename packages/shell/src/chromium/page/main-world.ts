// Runs before every script of a page, in the page's own world: brings in the bridge's members, and refuses new windows.
import type { GuestEvent, GuestState } from "./channel";
import { defineGuestElement } from "./guest-element";
import { createLink } from "./link";

function takeLink(event: Event): void {
  event.stopImmediatePropagation();
  event.preventDefault();
  if (!(event instanceof FocusEvent) || !event.relatedTarget) return;
  const states = new Map<number, (state: GuestState, events: readonly GuestEvent[]) => void>();
  const link = createLink(event.relatedTarget, "main", {
    guestState: (element: number, state: GuestState, events: readonly GuestEvent[]) =>
      states.get(element)?.(state, events),
    expose(name: string, members: readonly string[]) {
      const value = Object.freeze(
        Object.fromEntries(
          members.map((member) => [member, (...values: unknown[]) => link.call("use", [name, member, ...values])]),
        ),
      );
      Object.defineProperty(globalThis, name, { value, enumerable: true });
    },
  });
  if (link.call("mayShowGuests", [])) defineGuestElement(event.relatedTarget, link, states);
  window.open = (url = "") => {
    link.call("open", [url === "" ? "about:blank" : new URL(url, document.baseURI).href]);
    return null;
  };
}

// An inner frame has no bridge, and its sandbox says which windows it may open.
if (window === top) {
  addEventListener("shell:link", takeLink, { once: true, capture: true });
  // Asks the adapter's other script for the link, in case that one has run first.
  dispatchEvent(new Event("shell:hello"));
}
