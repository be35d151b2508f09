import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { type BrowserGuestRegistration, CHANNELS } from "@ostrel/protocol/bridge";
import { validBrowserID, validGuestID, validSessionID } from "@ostrel/protocol/bridge-input";
import { hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import type { Shell } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import { createBrowserUseController } from "./browser-use";

/** Long, since the first tab waits until the guests' browser has started, on a busy machine perhaps. */
const BROWSER_GUEST_WAIT_MS = 30_000;
const BROWSER_ACTIVE_WAIT_MS = 2_000;
const BROWSER_ACTIVE_POLL_MS = 25;
const WINDOW_CLOSED = "Ostrel window was closed";

interface BrowserBinding {
  readonly ownerID: number;
  readonly browserID: string;
  readonly sessionID: string;
}

interface GuestWaiter {
  readonly promise: Promise<void>;
  settle(error?: Error): void;
}

/**
 * Which tab of the built-in browser belongs to which session of which window, and which one is on screen. A tab without
 * a guest doesn't exist here.
 */
export function createBrowserTabs(parts: {
  readonly shell: Pick<Shell, "windows">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly timers?: Timers;
}) {
  const { shell, events, trust, bindings, timers = systemTimers } = parts;
  const registeredBrowserIDsByOwner = new Map<number, Set<string>>();
  const activeBrowserIDBySession = new Map<string, string>();
  const browserSessionByID = new Map<string, string>();
  const browserBindingByGuestID = new Map<number, BrowserBinding>();
  const browserGuestWaiters = new Map<string, GuestWaiter>();
  const keyOf = (ownerID: number, id: string) => `${ownerID}:${id}`;
  const windowOf = (ownerID: number) => shell.windows.all().find((window) => window.page.id === ownerID);
  const sessionNow = (ownerID: number) => bindings.get(ownerID)?.session ?? null;

  const controller = createBrowserUseController({
    timers,
    onActivity: (ownerID, activity) => trust.sendTo(windowOf(ownerID), CHANNELS.onBrowserUseActivity, activity),
    onDetach(ownerID, guestID, browserIDs) {
      browserBindingByGuestID.delete(guestID);
      for (const browserID of browserIDs) forget(ownerID, browserID, "browser guest was destroyed");
    },
  });

  function isWindowVisible(ownerID: number): boolean {
    const window = windowOf(ownerID);
    return trust.isTrustedOstrelWindow(window) && window.state.visible && !window.state.minimized;
  }

  const isVisible = (ownerID: number, browserID: string, sessionID: string) =>
    isWindowVisible(ownerID) && activeBrowserIDBySession.get(keyOf(ownerID, sessionID)) === browserID;

  const isCurrent = (ownerID: number, browserID: string, sessionID: string) =>
    sessionNow(ownerID) === sessionID &&
    browserSessionByID.get(keyOf(ownerID, browserID)) === sessionID &&
    isVisible(ownerID, browserID, sessionID);

  function forget(ownerID: number, browserID: string, reason: string): void {
    const known = registeredBrowserIDsByOwner.get(ownerID);
    known?.delete(browserID);
    if (known?.size === 0) registeredBrowserIDsByOwner.delete(ownerID);
    for (const [key, active] of activeBrowserIDBySession) {
      if (key.startsWith(`${ownerID}:`) && active === browserID) activeBrowserIDBySession.delete(key);
    }
    browserSessionByID.delete(keyOf(ownerID, browserID));
    for (const [guestID, binding] of browserBindingByGuestID) {
      if (binding.ownerID === ownerID && binding.browserID === browserID) browserBindingByGuestID.delete(guestID);
    }
    browserGuestWaiters.get(keyOf(ownerID, browserID))?.settle(new Error(reason));
  }

  events.on("windowForgotten", ({ pageId }) => {
    controller.detachOwner(pageId);
    registeredBrowserIDsByOwner.delete(pageId);
    for (const records of [browserSessionByID, activeBrowserIDBySession]) {
      for (const key of records.keys()) {
        if (key.startsWith(`${pageId}:`)) records.delete(key);
      }
    }
    for (const [key, waiter] of [...browserGuestWaiters]) {
      if (key.startsWith(`${pageId}:`)) waiter.settle(new Error(WINDOW_CLOSED));
    }
  });

  function register(ownerID: number, input: BrowserGuestRegistration) {
    const { browserID, guestID, sessionID } = input;
    if (sessionNow(ownerID) !== sessionID) throw new Error("browser guest session is not active");
    const owner = browserSessionByID.get(keyOf(ownerID, browserID));
    if (owner !== undefined && owner !== sessionID) throw new Error("browser guest session mismatch");
    const record = controller.register(ownerID, input);
    const known = registeredBrowserIDsByOwner.get(ownerID) ?? new Set();
    registeredBrowserIDsByOwner.set(ownerID, known.add(record.browserID));
    browserSessionByID.set(keyOf(ownerID, browserID), sessionID);
    browserBindingByGuestID.set(guestID, { ownerID, browserID: record.browserID, sessionID });
    browserGuestWaiters.get(keyOf(ownerID, browserID))?.settle();
    return record;
  }

  function unregister(ownerID: number, value: unknown) {
    const input = unregistrationInput(value);
    const { browserID, guestID, sessionID } = input;
    // Ignored when another session has taken the tab meanwhile: a page may clean up late.
    if (browserSessionByID.get(keyOf(ownerID, browserID)) !== sessionID) return { ok: true, removed: false };
    const answer = controller.unregister(ownerID, input);
    if (answer.removed) {
      browserBindingByGuestID.delete(guestID);
      forget(ownerID, browserID, "browser tab was closed");
    }
    return answer;
  }

  function setActive(ownerID: number, value: unknown) {
    const { browserID, active } = activationInput(value);
    const sessionID = sessionNow(ownerID);
    const answer = { ok: true, browserID, active } as const;
    if (sessionID === null || browserSessionByID.get(keyOf(ownerID, browserID)) !== sessionID) {
      if (!active) return answer;
      throw new Error("browser guest session is not active");
    }
    const sessionKey = keyOf(ownerID, sessionID);
    if (active) activeBrowserIDBySession.set(sessionKey, browserID);
    else if (activeBrowserIDBySession.get(sessionKey) === browserID) activeBrowserIDBySession.delete(sessionKey);
    return answer;
  }

  /** A minimised window or a tab behind another one gets a moment to come forward. */
  async function waitUntilVisible(ownerID: number, browserID: string, sessionID: string): Promise<void> {
    const started = timers.now();
    while (!isVisible(ownerID, browserID, sessionID)) {
      if (timers.now() - started >= BROWSER_ACTIVE_WAIT_MS) throw new Error("browser target is hidden or inactive");
      await new Promise<void>((resolve) => timers.after(BROWSER_ACTIVE_POLL_MS, resolve));
    }
  }

  function waitForGuest(ownerID: number, browserID: string): Promise<void> {
    if (registeredBrowserIDsByOwner.get(ownerID)?.has(browserID)) return Promise.resolve();
    const key = keyOf(ownerID, browserID);
    const pending = browserGuestWaiters.get(key);
    if (pending) return pending.promise;
    let settle: GuestWaiter["settle"] = () => {};
    const promise = new Promise<void>((resolve, reject) => {
      const cancelTimer = timers.after(BROWSER_GUEST_WAIT_MS, () =>
        settle(new Error("browser tab did not become ready")),
      );
      settle = (error) => {
        if (!browserGuestWaiters.delete(key)) return;
        cancelTimer();
        if (error) reject(error);
        else resolve();
      };
    });
    browserGuestWaiters.set(key, { promise, settle });
    return promise;
  }

  return {
    controller,
    register,
    unregister,
    setActive,
    waitForGuest,
    waitUntilVisible,
    isWindowVisible,
    isCurrent,
    sessionNow,
    /** The session that owns a tab. */
    sessionOf: (ownerID: number, browserID: string) => browserSessionByID.get(keyOf(ownerID, browserID)),
    activeBrowserID: (ownerID: number, sessionID: string) => activeBrowserIDBySession.get(keyOf(ownerID, sessionID)),
    bindingOf: (guestID: number) => browserBindingByGuestID.get(guestID),
    countOf: (ownerID: number) => registeredBrowserIDsByOwner.get(ownerID)?.size ?? 0,
  };
}

function unregistrationInput(value: unknown): BrowserGuestRegistration {
  if (!isPlainRecord(value) || !hasExactKeys(value, ["browserID", "guestID", "sessionID"])) {
    throw new TypeError("invalid browser guest unregistration");
  }
  const { browserID, guestID, sessionID } = value;
  if (!validBrowserID(browserID)) throw new TypeError("invalid browser activation");
  if (!validGuestID(guestID)) throw new TypeError("invalid browser guest ID");
  if (!validSessionID(sessionID)) throw new TypeError("invalid browser session");
  return { browserID, guestID, sessionID };
}

function activationInput(value: unknown): { readonly browserID: string; readonly active: boolean } {
  if (!isPlainRecord(value) || !hasExactKeys(value, ["browserID", "active"])) {
    throw new TypeError("invalid browser guest active state");
  }
  const { browserID, active } = value;
  if (!validBrowserID(browserID)) throw new TypeError("invalid browser activation");
  if (typeof active !== "boolean") throw new TypeError("invalid browser guest active state");
  return { browserID, active };
}
