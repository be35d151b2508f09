import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { type MessageDescriptor, makeMessageDescriptor } from "../../i18n/translate";
import { createRetryTimer } from "../../util/retryTimer";
import { createStore, type Store } from "../../util/store";
import { browserTitleOfURL, normalizeBrowserAddress, showsAddress } from "./address";
import type { GuestElement, GuestEvent } from "./guestElement";

export interface BrowserState {
  /** What stands in the address bar, finished or not. */
  readonly address: string;
  /** Of the page on show, or on its way. */
  readonly pageURL: string;
  readonly title: string | MessageDescriptor;
  readonly hasPage: boolean;
  readonly isLoading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly pageError?: string | MessageDescriptor | undefined;
  /** The page's own process is gone. Only a new web view helps. */
  readonly guestFailure?: MessageDescriptor | undefined;
  /** The host knows the web view, so the agent can use it. */
  readonly isRegistered: boolean;
  /** The host has agreed that this tab is the one on show. */
  readonly isActiveConfirmed: boolean;
  /** Another number asks for another web view. */
  readonly generation: number;
  /** For a plain frame, where there are no web views. */
  readonly frame: { readonly url: string; readonly revision: number };
}

type SessionBridge = Pick<
  OstrelBridge,
  "browserRegisterGuest" | "browserUnregisterGuest" | "browserSetGuestActive" | "onBrowserGuestHealth"
>;

export interface BrowserSessionParts {
  readonly browserID: string;
  readonly sessionID: string;
  readonly bridge?: SessionBridge | undefined;
  readonly hasGuests: boolean;
  readonly firstURL: string;
  readonly onURLChange: (url: string) => void;
  readonly timers?: Timers;
}

export interface BrowserSession {
  readonly state: Store<BrowserState>;
  /** Takes what the user types. Until `leaveAddress`, no page changes it. */
  setAddress(text: string): void;
  leaveAddress(): void;
  navigate(entry: string): void;
  /** Leaves a page that shows the address already as it is, unless its load has failed. */
  open(url: string): void;
  goBack(): void;
  goForward(): void;
  reloadOrStop(): void;
  focusPage(): void;
  retry(): void;
  setActive(active: boolean): void;
  /** The new conversation beside the page has become a session, whose agent may drive it. */
  setSessionID(sessionID: string): void;
  /** Follows a web view until the returned function is called. */
  attach(guest: GuestElement): () => void;
  frameLoaded(): void;
  frameFailed(): void;
  /** The agent is about to open a page, or has finished it. */
  noteAgentNavigation(url: string | undefined, isLoading: boolean): void;
}

const UNRESPONSIVE_MS = 8000;
const ABORTED = -3;
const BLANK = "about:blank";

function readOr<T>(read: () => T, fallback: T): T {
  try {
    return read();
  } catch {
    // The web view isn't ready.
    return fallback;
  }
}

/** One tab of the built-in browser: its address, its web view, and what the host knows of both. */
export function createBrowserSession(parts: BrowserSessionParts): BrowserSession {
  const { browserID, bridge, hasGuests, onURLChange, timers = systemTimers } = parts;
  const state = createStore<BrowserState>({
    address: parts.firstURL,
    pageURL: parts.firstURL,
    title: browserTitleOfURL(parts.firstURL),
    hasPage: parts.firstURL !== "",
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
    isRegistered: false,
    isActiveConfirmed: false,
    generation: 0,
    frame: { url: "", revision: 0 },
  });
  const patch = (change: Partial<BrowserState>) => state.update((current) => ({ ...current, ...change }));
  let { sessionID } = parts;
  let guest: GuestElement | undefined;
  let guestID: number | undefined;
  /** The address to load once the web view is ready. Until its page comes, events of the previous page are ignored. */
  let pendingURL: string | undefined;
  let isTyping = false;
  let isFailed = false;
  let isActive = false;
  const retry = createRetryTimer(timers);
  let stopUnresponsive = () => {};
  let leaveActivation = () => {};

  const reportPage = (url: string) => {
    onURLChange(url);
    patch({ pageURL: url, hasPage: url !== "", ...(!isTyping && { address: url }) });
  };
  const reportTitle = (text: string) => {
    const title = text.trim();
    if (title !== "" && title !== BLANK) patch({ title });
  };
  const currentURL = () => readOr(() => guest?.getURL() ?? "", "");
  const isBlank = (url: string) => url === "" || url === BLANK;
  /** The web view still has the empty page that it begins with, and the wanted one is on its way. */
  const isStarting = () => pendingURL !== undefined && isBlank(currentURL());

  /** What the web view tells about itself, while it is on show. */
  const sync = () => {
    if (!guest || !isActive || pendingURL !== undefined) return;
    const view = guest;
    const url = currentURL();
    const canGoForward = readOr(() => view.canGoForward(), false);
    if (!isBlank(url)) reportPage(url);
    else if (canGoForward) {
      // The user has gone back to the empty page with which the web view began: a new tab.
      reportPage("");
      patch({ title: "" });
    }
    reportTitle(readOr(() => view.getTitle(), ""));
    patch({ canGoBack: readOr(() => view.canGoBack(), false), canGoForward });
  };

  const resolvePendingURL = () => {
    if (pendingURL === undefined || !guest) return;
    if (isBlank(currentURL())) guest.setAttribute("src", pendingURL);
    else pendingURL = undefined;
  };

  const updateActivation = () => {
    leaveActivation();
    leaveActivation = () => {};
    if (isActive) sync();
    patch({ isActiveConfirmed: false });
    const setGuestActive = bridge?.browserSetGuestActive;
    if (!setGuestActive || !state.getSnapshot().isRegistered) return;
    let isWanted = true;
    const active = isActive;
    setGuestActive({ browserID, active }).then(
      (answer) => isWanted && patch({ isActiveConfirmed: active && answer.active }),
      // Without the host's answer, zoom and notes stay off.
      () => {},
    );
    leaveActivation = () => {
      isWanted = false;
      if (active) setGuestActive({ browserID, active: false }).catch(() => {});
    };
  };
  const setRegistered = (isRegistered: boolean) => {
    if (state.getSnapshot().isRegistered === isRegistered) return;
    patch({ isRegistered });
    updateActivation();
  };

  const register = () => {
    const id = readOr(() => guest?.getWebContentsId() ?? 0, 0);
    // The host takes no page without a session.
    if (!bridge?.browserRegisterGuest || sessionID === "") return;
    if (!Number.isSafeInteger(id) || id <= 0 || id === guestID) return;
    guestID = id;
    const asked = sessionID;
    const isWanted = () => guestID === id && sessionID === asked;
    bridge.browserRegisterGuest({ browserID, guestID: id, sessionID }).then(
      () => {
        if (!isWanted()) return;
        retry.reset();
        setRegistered(true);
      },
      () => {
        if (!isWanted()) return;
        guestID = undefined;
        setRegistered(false);
        // The host may not know yet which session is on show.
        retry.plan(register);
      },
    );
  };
  const unregister = () => {
    retry.reset();
    const id = guestID;
    guestID = undefined;
    if (id !== undefined) bridge?.browserUnregisterGuest?.({ browserID, guestID: id, sessionID }).catch(() => {});
  };

  const failGuest = (guestFailure: MessageDescriptor) => {
    stopUnresponsive();
    stopUnresponsive = () => {};
    isFailed = true;
    pendingURL = state.getSnapshot().address.trim() || undefined;
    setRegistered(false);
    unregister();
    patch({ isActiveConfirmed: false, isLoading: false, pageError: undefined, guestFailure });
  };
  const noteUnresponsive = () => {
    stopUnresponsive();
    stopUnresponsive = timers.after(UNRESPONSIVE_MS, () => failGuest(makeMessageDescriptor("wb.browser.unresponsive")));
  };
  const noteResponsive = () => {
    stopUnresponsive();
    stopUnresponsive = () => {};
  };

  const replaceGuest = (url: string) => {
    noteResponsive();
    isFailed = false;
    pendingURL = url || undefined;
    setRegistered(false);
    patch({
      isActiveConfirmed: false,
      isLoading: url !== "",
      pageError: undefined,
      guestFailure: undefined,
      generation: state.getSnapshot().generation + 1,
    });
  };

  const openInFrame = (url: string) => patch({ frame: { url, revision: state.getSnapshot().frame.revision + 1 } });

  const navigate = (entry: string) => {
    const target = normalizeBrowserAddress(entry);
    const title = browserTitleOfURL(target);
    isTyping = false;
    reportPage(target);
    patch({ title });
    if (isFailed) return replaceGuest(target);
    patch({ pageError: undefined, guestFailure: undefined, isLoading: target !== "" });
    if (target === "") {
      pendingURL = undefined;
      guest?.setAttribute("src", BLANK);
      if (!hasGuests) openInFrame("");
      return;
    }
    if (!hasGuests) return openInFrame(target);
    pendingURL = target;
    if (!guest) return;
    try {
      if (currentURL() === target) {
        pendingURL = undefined;
        guest.reloadIgnoringCache();
      } else guest.setAttribute("src", target);
    } catch (error) {
      patch({ isLoading: false, pageError: error instanceof Error ? error.message : String(error) });
    }
  };

  const attach = (element: GuestElement) => {
    guest = element;
    const controller = new AbortController();
    const listen = (type: string, handle: (event: GuestEvent) => void) =>
      element.addEventListener(type, handle, { signal: controller.signal });
    /** What a page does behind another tab is read when its tab comes back. */
    const whileActive = (handle: (event: GuestEvent) => void) => (event: GuestEvent) => {
      if (isActive) handle(event);
    };
    const noteNavigation = ({ url = "" }: GuestEvent) => {
      if (isBlank(url)) return;
      resolvePendingURL();
      reportPage(url);
      sync();
    };
    listen("dom-ready", () => {
      isFailed = false;
      patch({ guestFailure: undefined, ...(!isStarting() && { isLoading: false }) });
      sync();
      register();
      resolvePendingURL();
    });
    listen("render-process-gone", ({ details }) => {
      const reason = details?.reason || makeMessageDescriptor("wb.browser.rendererExited");
      failGuest(makeMessageDescriptor("wb.browser.guestFailed", { reason }));
    });
    listen("destroyed", () => failGuest(makeMessageDescriptor("wb.browser.stopped")));
    listen("unresponsive", noteUnresponsive);
    listen("responsive", noteResponsive);
    // Also behind another tab: the end of a load isn't reported again.
    listen("did-start-loading", () => patch({ isLoading: true, pageError: undefined }));
    listen("did-stop-loading", () => {
      if (isStarting()) return;
      patch({ isLoading: false });
      sync();
    });
    listen("did-navigate", whileActive(noteNavigation));
    listen("did-navigate-in-page", whileActive(noteNavigation));
    listen(
      "page-title-updated",
      whileActive(({ title = "" }) => reportTitle(title)),
    );
    listen("did-fail-load", ({ isMainFrame, errorCode, errorDescription, validatedURL }) => {
      // A new address ends the load of the previous one.
      const hasOtherPending = pendingURL !== undefined && pendingURL !== validatedURL && !isStarting();
      const isSuperseded = errorCode === ABORTED && hasOtherPending;
      if (isMainFrame === false || isSuperseded) return;
      pendingURL = undefined;
      patch({ isLoading: false });
      if (errorCode === ABORTED) return;
      patch({ pageError: errorDescription || makeMessageDescriptor("wb.browser.loadFailed") });
    });
    const stopHealth = bridge?.onBrowserGuestHealth?.(({ guestID: id, state: health }) => {
      if (id !== guestID) return;
      if (health === "unresponsive") noteUnresponsive();
      else noteResponsive();
    });
    register();
    sync();
    return () => {
      controller.abort();
      stopHealth?.();
      noteResponsive();
      leaveActivation();
      leaveActivation = () => {};
      unregister();
      if (guest === element) guest = undefined;
      patch({ isRegistered: false, isActiveConfirmed: false });
    };
  };

  return {
    state,
    setAddress(address) {
      isTyping = true;
      patch({ address });
    },
    leaveAddress() {
      isTyping = false;
    },
    navigate,
    open(url) {
      const { pageError, guestFailure } = state.getSnapshot();
      const isThere = pendingURL === url || showsAddress(currentURL(), url);
      if (!isThere || pageError || guestFailure) navigate(url);
    },
    goBack: () => guest?.goBack(),
    goForward: () => guest?.goForward(),
    reloadOrStop() {
      const { isLoading, hasPage, frame } = state.getSnapshot();
      if (!hasPage) return;
      if (!hasGuests) {
        patch({ isLoading: true });
        openInFrame(frame.url);
      } else if (isLoading) guest?.stop();
      else guest?.reloadIgnoringCache();
    },
    focusPage: () => readOr(() => guest?.focus(), undefined),
    retry() {
      const { guestFailure, address } = state.getSnapshot();
      if (guestFailure) replaceGuest(address.trim());
      else navigate(address);
    },
    setActive(active) {
      if (active === isActive) return;
      isActive = active;
      updateActivation();
    },
    setSessionID(next) {
      if (next === sessionID) return;
      unregister();
      setRegistered(false);
      sessionID = next;
      register();
    },
    attach,
    frameLoaded: () => patch({ isLoading: false, pageError: undefined }),
    frameFailed: () => patch({ isLoading: false, pageError: makeMessageDescriptor("wb.browser.embedBlocked") }),
    noteAgentNavigation(entry, isLoading) {
      if (entry !== undefined) reportPage(normalizeBrowserAddress(entry));
      patch(isLoading ? { isLoading, pageError: undefined } : { isLoading });
    },
  };
}
