import { type Timers, withTimeout } from "@ostrel/protocol/async";
import type { BrowserActionInput } from "@ostrel/protocol/bridge";
import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { Guest } from "@ostrel/shell/port";
import { isAllowedExternalURL, LOOPBACK_HOSTS } from "../util/http";
import { clickAt, pressKey, scrollAt } from "./guest-input";
import { describePage, type PageSnapshot, untilAtRest } from "./guest-page";
import { runInGuest, takePicture } from "./guest-view";

const NAVIGATION_LIMIT_MS = 20_000;
const STEP_LIMIT_MS = 25_000;
const REST_LIMIT_MS = 3_000;
/** A click may lead to a page that redirects at once. */
const MAX_FOLLOWED_DOCUMENTS = 3;

type Step = <T>(work: () => Promise<T>) => Promise<T>;

/**
 * Checks before and after each step that the tab is the one on screen. A step on a page that hangs fails after a while.
 */
export function currentSteps(guest: Guest, isCurrent: () => boolean, timers: Timers): Step {
  const check = () => {
    if (!guest.alive || !isCurrent()) throw new Error("browser target is no longer active");
  };
  const reason = () => new Error("browser page does not answer");
  return async (work) => {
    check();
    const result = await withTimeout(work, { timeoutMs: STEP_LIMIT_MS, timers, reason });
    check();
    return result;
  };
}

/** Performs one action on a guest, and waits until its effect can be seen. */
export async function performAction(
  guest: Guest,
  input: BrowserActionInput,
  { step, platform, timers }: { readonly step: Step; readonly platform: string; readonly timers: Timers },
): Promise<PlainRecord> {
  const act = (work: () => Promise<void>) => step(() => followInput(guest, work));
  switch (input.action) {
    case "navigate":
      await step(() => loadPage(guest, input.url, timers));
      return { url: guest.url };
    case "click":
      await act(() => clickAt(guest, input));
      return { x: input.x, y: input.y, url: guest.url };
    case "type":
      await step(() => guest.command("Input.insertText", { text: input.text }));
      return { length: input.text.length };
    case "key":
      await act(() => pressKey(guest, input.key, input.modifiers ?? [], platform));
      return { url: guest.url };
    case "scroll": {
      const { x, y, ...distance } = input;
      const page = await step(() => readPage(guest));
      await act(() => scrollAt(guest, { ...distance, x: x ?? page.width / 2, y: y ?? page.height / 2 }));
      return { url: guest.url };
    }
    case "inspect":
      return { ...(await step(() => readPage(guest))) };
    case "screenshot":
      return { ...(await step(() => takePicture(guest, input))), url: guest.url };
  }
}

/** Where a guest's own document may come from. */
export function isGuestAddress(url: string): boolean {
  return url === "about:blank" || isAllowedExternalURL(url);
}

/** Doesn't fail when the page loads for too long or turns out to be a download. */
async function loadPage(guest: Guest, url: string, timers: Timers): Promise<void> {
  const late = new Error("still loading");
  const { protocol, hostname } = new URL(url);
  const mayBeLocal = protocol === "http:" || LOOPBACK_HOSTS.has(hostname);
  // The agent may have just changed this site's styles and pictures. A failure only leaves them as they were.
  if (mayBeLocal) await guest.command("Network.clearBrowserCache").catch(() => {});
  try {
    await withTimeout(() => guest.load(url), { timeoutMs: NAVIGATION_LIMIT_MS, timers, reason: () => late });
  } catch (error) {
    if (error !== late && !(isPlainRecord(error) && error["code"] === "ERR_ABORTED")) throw error;
  }
}

/** Without this wait the agent would read the page that its click has just left, or one that is still scrolling. */
async function followInput(guest: Guest, input: () => Promise<void>): Promise<void> {
  let isLeaving = false;
  const stop = guest.on("navigating", ({ mainFrame, sameDocument }) => {
    isLeaving ||= mainFrame && !sameDocument;
  });
  try {
    await input();
    for (let documents = 0; documents < MAX_FOLLOWED_DOCUMENTS; documents += 1) {
      // While a new document is coming the browser delays this call, and it fails when the old document goes.
      const hasRested = await runInGuest(guest, untilAtRest, REST_LIMIT_MS).then(
        () => true,
        () => false,
      );
      if (hasRested && !isLeaving) return;
      isLeaving = false;
    }
  } finally {
    stop();
  }
}

async function readPage(guest: Guest): Promise<PageSnapshot> {
  const page = await runInGuest(guest, describePage);
  if (!isPageSnapshot(page)) throw new Error("browser page can't be read");
  return page;
}

function isPageSnapshot(value: unknown): value is PageSnapshot {
  return isPlainRecord(value) && typeof value["url"] === "string" && Array.isArray(value["elements"]);
}
