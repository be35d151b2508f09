import type { Timers } from "@ostrel/protocol/async";
import { CHANNELS } from "@ostrel/protocol/bridge";
import {
  browserAnnotationInput,
  browserGuestRegistration,
  browserUseInput,
  browserZoomInput,
} from "@ostrel/protocol/bridge-input";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { Guest, Navigation, Shell, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import type { ContextMenuController } from "../menus/context-menus";
import { isAllowedExternalURL } from "../util/http";
import { createBrowserTabs } from "./browser-tabs";
import { installBrowserGuestHealthRelay } from "./browser-use";
import { isGuestAddress } from "./guest-actions";
import { createDownloadRules } from "./guest-downloads";

/** The only storage that guests get: kept between runs, apart from the application's own pages. */
const BROWSER_PARTITION = "persist:ostrel-browser";

export interface BrowserGuests {
  /** For the windows' options: may this guest attach? */
  isGuestAllowed(wanted: { readonly partition: string; readonly url: string }): boolean;
  /** Confines the guests of an application window; before its page loads. */
  installBrowserWebviewGuards(window: Window): void;
  waitForBrowserGuest(ownerID: number, browserID: string): Promise<void>;
  executeBrowserUse(ownerID: number, input: unknown): Promise<PlainRecord>;
  activeBrowserID(ownerID: number, sessionID: string): string | undefined;
  /** The session that owns a tab. */
  sessionOf(ownerID: number, browserID: string): string | undefined;
  readonly handlers: Readonly<Record<BrowserRequest, (request: PageRequest, input: unknown) => unknown>>;
}

type BrowserRequest =
  | "browserRegisterGuest"
  | "browserUnregisterGuest"
  | "browserSetGuestActive"
  | "browserUse"
  | "browserAnnotate"
  | "browserZoom"
  | "getE2EResourceSnapshot";

/**
 * The host's side of the built-in browser. A tab belongs to one session of one window; it can be driven only while it
 * is the visible tab of the session on screen.
 */
export function createBrowserGuests(parts: {
  readonly shell: Pick<Shell, "app" | "windows" | "guests" | "system" | "notifications">;
  readonly events: HostEvents;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly contextMenus: Pick<ContextMenuController, "install">;
  readonly timers?: Timers;
}): BrowserGuests {
  const { shell, trust, contextMenus } = parts;
  const tabs = createBrowserTabs(parts);
  const { controller } = tabs;
  let browserSessionConfigured = false;

  function configureBrowserSession(): void {
    if (browserSessionConfigured) return;
    browserSessionConfigured = true;
    const isGuestCurrent = (guestID: number): boolean => {
      const binding = tabs.bindingOf(guestID);
      if (binding) return tabs.isCurrent(binding.ownerID, binding.browserID, binding.sessionID);
      // A new conversation has no session before its first prompt, so its tabs are registered only then.
      const ownerID = controller.ownerOf(guestID);
      return ownerID !== undefined && tabs.sessionNow(ownerID) === null && tabs.isWindowVisible(ownerID);
    };
    shell.guests.setRules(BROWSER_PARTITION, createDownloadRules({ shell, isGuestCurrent }));
  }

  async function executeBrowserUse(ownerID: number, value: unknown): Promise<PlainRecord> {
    const input = browserUseInput(value);
    const { browserID } = input;
    const sessionID = tabs.sessionOf(ownerID, browserID);
    if (sessionID === undefined || tabs.sessionNow(ownerID) !== sessionID) {
      throw new Error("browser guest session is not active");
    }
    await tabs.waitUntilVisible(ownerID, browserID, sessionID);
    return controller.use(ownerID, input, () => tabs.isCurrent(ownerID, browserID, sessionID));
  }

  /** True while the tab is the visible one of the session that was on screen when the request came. */
  function currencyOf(ownerID: number, browserID: string): () => boolean {
    const sessionID = tabs.sessionNow(ownerID);
    return () => sessionID !== null && tabs.isCurrent(ownerID, browserID, sessionID);
  }

  function confineGuest(window: Window, guest: Guest): void {
    const ownerID = window.page.id;
    controller.attach(ownerID, guest);
    /**
     * True while the tab's conversation is on screen. A new conversation has no session yet, and neither have its tabs.
     */
    const isOfSession = () => (tabs.bindingOf(guest.id)?.sessionID ?? null) === tabs.sessionNow(ownerID);
    contextMenus.install({
      window,
      page: guest,
      isCurrent: () => trust.isTrustedOstrelWindow(window) && isOfSession(),
    });
    installBrowserGuestHealthRelay({
      guest,
      isTrustedOwner: () => trust.isTrustedOstrelWindow(window),
      onHealth: (health) => trust.sendTo(window, CHANNELS.onBrowserGuestHealth, health),
    });
    void hideShellFromSites(guest);
    guest.guard({
      navigate: mayGuestNavigate,
      open(url) {
        if (!isAllowedExternalURL(url)) return;
        guest.load(url).catch(() => {
          // The tab shows the failure itself.
        });
      },
    });
  }

  return {
    isGuestAllowed: ({ partition, url }) => partition === BROWSER_PARTITION && isGuestAddress(url),
    installBrowserWebviewGuards(window) {
      configureBrowserSession();
      window.on("guest", (guest) => confineGuest(window, guest));
    },
    waitForBrowserGuest: tabs.waitForGuest,
    executeBrowserUse,
    activeBrowserID: tabs.activeBrowserID,
    sessionOf: tabs.sessionOf,
    handlers: {
      browserRegisterGuest: ({ window }, input) => tabs.register(window.page.id, browserGuestRegistration(input)),
      browserUnregisterGuest: ({ window }, input) => tabs.unregister(window.page.id, input),
      browserSetGuestActive: ({ window }, input) => tabs.setActive(window.page.id, input),
      browserUse: ({ window }, input) => executeBrowserUse(window.page.id, input),
      async browserAnnotate({ window }, value) {
        const input = browserAnnotationInput(value);
        const isCurrent = currencyOf(window.page.id, input.browserID);
        if (!isCurrent()) throw new Error("browser annotation session is not active");
        return controller.annotate(window.page.id, input, isCurrent);
      },
      async browserZoom({ window }, value) {
        const input = browserZoomInput(value);
        return controller.zoom(window.page.id, input, currencyOf(window.page.id, input.browserID));
      },
      getE2EResourceSnapshot({ window }) {
        const ownerID = window.page.id;
        const sessionID = tabs.sessionNow(ownerID);
        return {
          ownerWebContentsID: ownerID,
          sessionID,
          activeBrowserID: (sessionID && tabs.activeBrowserID(ownerID, sessionID)) ?? null,
          registeredBrowserGuests: tabs.countOf(ownerID),
        };
      },
    },
  };
}

/**
 * What frames of a site may also load: `srcdoc`, `data:` and `blob:` documents, which editors and previews need, and the
 * browser's own viewer for PDF files. In Electron that is an extension, which always has this name.
 */
const FRAME_ADDRESS = /^(?:about:srcdoc$|data:|blob:|chrome-extension:\/\/mhjfbmdgcfjbbpaeojofohoefgiehjai\/)/;

const mayGuestNavigate = ({ url, mainFrame, redirect }: Navigation): boolean =>
  isGuestAddress(url) || (!mainFrame && !redirect && FRAME_ADDRESS.test(url));

/** Takes the application's name out of the user agent: some sites turn away browsers that they don't know. */
async function hideShellFromSites(guest: Guest): Promise<void> {
  try {
    const answer = await guest.command("Runtime.evaluate", { expression: "navigator.userAgent", returnByValue: true });
    const userAgent = asPlainRecord(asPlainRecord(answer)?.["result"])?.["value"];
    if (typeof userAgent !== "string") return;
    const plain = userAgent.replace(/ (?:Electron|Orvane|Ostrel)[^/ ]*\/\S+/g, "");
    if (plain !== userAgent) await guest.command("Network.setUserAgentOverride", { userAgent: plain });
  } catch {
    // The guest has gone or doesn't answer: it keeps its full user agent.
  }
}
