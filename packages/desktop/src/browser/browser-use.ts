import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type {
  BrowserActionInput,
  BrowserAnnotation,
  BrowserAnnotationInput,
  BrowserGuestHealth,
  BrowserGuestRegistration,
  BrowserUseActivity,
  BrowserZoomInput,
} from "@ostrel/protocol/bridge";
import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { Guest, Stop } from "@ostrel/shell/port";
import { currentSteps, isGuestAddress, performAction } from "./guest-actions";
import { describeElementAt, type ElementDescription } from "./guest-page";
import { runInGuest, takePicture } from "./guest-view";

const ANNOTATION_MARGIN = 24;
const ANNOTATION_MAX_SIZE = { maxWidth: 1200, maxHeight: 1200 };

export interface BrowserUseController {
  attach(ownerID: number, guest: Guest): void;
  /** The window that a guest is attached to. */
  ownerOf(guestID: number): number | undefined;
  /** Fails for a guest that isn't attached to this window. */
  register(ownerID: number, input: BrowserGuestRegistration): { readonly browserID: string };
  /** `removed` is false when the tab has another guest by now. */
  unregister(ownerID: number, input: BrowserGuestRegistration): { readonly ok: true; readonly removed: boolean };
  /** Performs one action. `isCurrent` is asked before and after each step that waits. */
  use(ownerID: number, input: BrowserActionInput, isCurrent: () => boolean): Promise<PlainRecord>;
  annotate(ownerID: number, input: BrowserAnnotationInput, isCurrent: () => boolean): Promise<BrowserAnnotation>;
  zoom(ownerID: number, input: BrowserZoomInput, isCurrent: () => boolean): Promise<{ readonly factor: number }>;
  detachOwner(ownerID: number): void;
}

interface GuestRecord {
  readonly guest: Guest;
  readonly ownerID: number;
  readonly browserIDs: Set<string>;
  readonly stop: Stop;
}

/** Drives guests with the debugging protocol of their pages. Its callers decide who may drive which one. */
export function createBrowserUseController(parts: {
  readonly onActivity: (ownerID: number, activity: BrowserUseActivity) => void;
  readonly onDetach: (ownerID: number, guestID: number, browserIDs: readonly string[]) => void;
  readonly platform?: string;
  readonly timers?: Timers;
}): BrowserUseController {
  const { onActivity, onDetach, platform = process.platform, timers = systemTimers } = parts;
  const guests = new Map<number, GuestRecord>();
  /** The guest of each tab. */
  const tabs = new Map<string, number>();
  const tabKey = (ownerID: number, browserID: string) => `${ownerID}:${browserID}`;

  function guestOf(ownerID: number, browserID: string): Guest {
    const guest = guests.get(tabs.get(tabKey(ownerID, browserID)) ?? 0)?.guest;
    if (!guest?.alive) throw new Error("browser guest is not registered");
    return guest;
  }

  return {
    attach(ownerID, guest) {
      const browserIDs = new Set<string>();
      const stop = guest.on("destroyed", () => {
        if (!guests.delete(guest.id)) return;
        const lost = [...browserIDs].filter((browserID) => tabs.get(tabKey(ownerID, browserID)) === guest.id);
        for (const browserID of lost) tabs.delete(tabKey(ownerID, browserID));
        onDetach(ownerID, guest.id, lost);
      });
      guests.set(guest.id, { guest, ownerID, browserIDs, stop });
    },

    ownerOf: (guestID) => guests.get(guestID)?.ownerID,

    register(ownerID, { browserID, guestID }) {
      const record = guests.get(guestID);
      if (!record?.guest.alive || record.ownerID !== ownerID) throw new Error("browser guest is not attached");
      for (const other of record.browserIDs) {
        if (other !== browserID && tabs.get(tabKey(ownerID, other)) === guestID) {
          throw new Error("browser guest belongs to another tab");
        }
      }
      record.browserIDs.add(browserID);
      tabs.set(tabKey(ownerID, browserID), guestID);
      return { browserID };
    },

    unregister(ownerID, { browserID, guestID }) {
      const key = tabKey(ownerID, browserID);
      if (tabs.get(key) !== guestID) return { ok: true, removed: false };
      tabs.delete(key);
      guests.get(guestID)?.browserIDs.delete(browserID);
      return { ok: true, removed: true };
    },

    async use(ownerID, input, isCurrent) {
      const guest = guestOf(ownerID, input.browserID);
      // Checked before the pages hear of the action, since they show the address that a tab is going to.
      if (input.action === "navigate" && !isGuestAddress(input.url)) throw new Error("invalid browser URL");
      const request = requestFacts(input);
      onActivity(ownerID, { request, phase: "start" });
      try {
        const result = await performAction(guest, input, {
          step: currentSteps(guest, isCurrent, timers),
          platform,
          timers,
        });
        const { data: _picture, elements: _elements, text: _text, ...facts } = result;
        onActivity(ownerID, { request, phase: "finish", result: facts });
        return result;
      } catch (error) {
        const message = error instanceof Error ? error.message : String(error);
        onActivity(ownerID, { request, phase: "error", error: { message } });
        throw error;
      }
    },

    async annotate(ownerID, { browserID, url, x, y, preview }, isCurrent) {
      const guest = guestOf(ownerID, browserID);
      const step = currentSteps(guest, isCurrent, timers);
      if (!isSameAddress(guest.url, url)) throw new Error("browser page changed");
      const element = await step(() => runInGuest(guest, describeElementAt, x, y));
      if (!isElementDescription(element)) throw new Error("browser page has no element here");
      const annotation: BrowserAnnotation = { url: guest.url, ...element };
      if (preview === true || element.privateInput) return annotation;
      const { data, bytes } = await step(() =>
        takePicture(guest, { region: regionAround(element), ...ANNOTATION_MAX_SIZE }),
      );
      if (!isSameAddress(guest.url, url)) throw new Error("browser page changed");
      return { ...annotation, screenshot: { dataURL: `data:image/jpeg;base64,${data}`, bytes } };
    },

    async zoom(ownerID, { browserID, factor }, isCurrent) {
      const guest = guestOf(ownerID, browserID);
      const step = currentSteps(guest, isCurrent, timers);
      await step(async () => factor !== undefined && guest.setZoom(factor));
      return { factor: factor ?? guest.zoom };
    },

    detachOwner(ownerID) {
      for (const [guestID, record] of [...guests]) {
        if (record.ownerID !== ownerID) continue;
        record.stop();
        guests.delete(guestID);
        for (const browserID of record.browserIDs) tabs.delete(tabKey(ownerID, browserID));
        onDetach(ownerID, guestID, [...record.browserIDs]);
      }
    },
  };
}

/** What the pages are told of an action: not what was typed. */
function requestFacts(input: BrowserActionInput): BrowserUseActivity["request"] {
  const { browserID, action } = input;
  if (action === "navigate") return { browserID, action, url: input.url };
  if (action !== "click" && action !== "scroll") return { browserID, action };
  const { x, y } = input;
  return { browserID, action, ...(x === undefined ? {} : { x }), ...(y === undefined ? {} : { y }) };
}

function isElementDescription(value: unknown): value is ElementDescription {
  return isPlainRecord(value) && typeof value["selector"] === "string" && isPlainRecord(value["rect"]);
}

function regionAround({ rect, viewport }: ElementDescription) {
  const left = Math.max(0, rect.x * viewport.width - ANNOTATION_MARGIN);
  const top = Math.max(0, rect.y * viewport.height - ANNOTATION_MARGIN);
  const right = Math.min(viewport.width, (rect.x + rect.width) * viewport.width + ANNOTATION_MARGIN);
  const bottom = Math.min(viewport.height, (rect.y + rect.height) * viewport.height + ANNOTATION_MARGIN);
  return { x: left, y: top, width: right - left, height: bottom - top };
}

function isSameAddress(shown: string, asked: string): boolean {
  try {
    return new URL(shown).href === new URL(asked).href;
  } catch {
    return shown === asked;
  }
}

/** Tells a window when one of its guests stops answering, and when it answers again. */
export function installBrowserGuestHealthRelay(parts: {
  readonly guest: Guest;
  readonly isTrustedOwner: () => boolean;
  readonly onHealth: (health: BrowserGuestHealth) => void;
}): Stop {
  const { guest, isTrustedOwner, onHealth } = parts;
  const report = (state: BrowserGuestHealth["state"]) => () => {
    if (isTrustedOwner()) onHealth({ guestID: guest.id, state });
  };
  const stops = [guest.on("hung", report("unresponsive")), guest.on("responsive", report("responsive"))];
  return () => {
    for (const stop of stops) stop();
  };
}
