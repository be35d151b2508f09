import { isAssetOf } from "../assets";
import type { Page, PageEvents } from "../port";
import type { Session } from "./browser";
import type { Emitter } from "./emitter";
import { type NetError, netError } from "./net-errors";
import type { Events, TargetInfo } from "./protocol";

export interface NavigationParts {
  /** The page belongs to the application: it may be loaded from files only, and reads no file but its own assets */
  application: boolean;
  /** The page's own requests to 127.0.0.1 go to this name instead; see `windows.ts` */
  loopbackName: string | undefined;
  session: Promise<Session>;
  events: Emitter<PageEvents>;
}
/** Where a page is and where its frames may go. */
export interface Navigation extends Pick<Page, "load" | "guard"> {
  readonly url: string;
  readonly mainFrame: string;
  /** Address of the blank document that the page begins with: the host never hears of it */
  readonly firstAddress: string;
  hasFrame(frameId: string): boolean;
  /** Asks the guard about an address for the main frame */
  mayNavigate(url: string): boolean;
  /** The page wants a window */
  wish(url: string): void;
  follow(session: Session, target: TargetInfo): void;
  /** Holds the requests of the frames that a session has */
  watchFrames(session: Session): void;
  /** The page's process has gone, and what it was loading */
  abort(): void;
}

/** What pages of the application are loaded from. They can read files, so no document from elsewhere may run in one. */
const APPLICATION_ADDRESS = /^(file|data|about):/;

export function createNavigation({ application, loopbackName, session, events }: NavigationParts): Navigation {
  let rules: Parameters<Page["guard"]>[0] = { navigate: () => false, open: () => {} };
  let url = "";
  let mainSession: Session | null = null;
  let mainFrame = "";
  let firstAddress = "";
  /** How often the host has loaded something */
  let lastLoad = 0;
  /** The address that the host is loading: it passes the guard, once */
  let hostAddress = "";
  /** The next document's address: its first requests can come before the news that it has replaced the present one */
  let nextUrl = "";
  /** The loaders of the present document, and of the last one that has finished loading */
  let currentLoader = "";
  let loadedLoader = "";
  let waiting: { loader: string; settle(error?: NetError): void } | null = null;
  /** The address of the navigation that was last announced */
  let announced = "";
  /** Why the last navigation of a frame has failed */
  const failures = new Map<string, NetError>();
  const frameNames = new Map<string, Promise<string>>();

  function settle(error?: NetError): void {
    const load = waiting;
    waiting = null;
    load?.settle(error);
  }

  async function load(address: string): Promise<void> {
    if (application && !APPLICATION_ADDRESS.test(address)) throw loadError(netError("UnknownUrlScheme"));
    const target = await session;
    const wanted = withoutHash(address);
    hostAddress = wanted;
    lastLoad += 1;
    const ownLoad = lastLoad;
    const { loaderId, errorText } = await target.send("Page.navigate", { url: address });
    if (hostAddress === wanted) hostAddress = "";
    if (errorText) {
      const error = netError(errorText);
      // The user has reloaded the blank document, which ended this load: it starts again.
      if (application && url === "" && ownLoad === lastLoad && error.text === "ERR_ABORTED") return load(address);
      failures.set(mainFrame, error);
      throw loadError(error);
    }
    // Chromium names no loader when only the place within the present document has changed.
    if (!loaderId) moved(address);
    if (!loaderId || loaderId === loadedLoader) return;
    settle(netError("Aborted"));
    await new Promise<void>((resolve, reject) => {
      waiting = { loader: loaderId, settle: (error) => (error ? reject(loadError(error)) : resolve()) };
    });
  }

  function committed({ frame }: Events["Page.frameNavigated"]): void {
    const shown = frame.url + (frame.urlFragment ?? "");
    if (shown === firstAddress) return;
    const main = frame.id === mainFrame;
    const address = frame.unreachableUrl ?? shown;
    if (main) {
      url = address;
      currentLoader = frame.unreachableUrl ? "" : frame.loaderId;
      // A document without a request, such as `about:blank`, is announced only here.
      if (announced !== withoutHash(address)) announce(address, true);
      announced = "";
    }
    if (frame.unreachableUrl) {
      // The reason comes with the answer to the host's own `load`, whose promise may not have been handled yet.
      setImmediate(() => {
        const { code, text } = failures.get(frame.id) ?? netError("Failed");
        failures.delete(frame.id);
        events.emit("failed", { code, text, url: address, mainFrame: main });
      });
    } else if (main) {
      if (waiting && waiting.loader !== frame.loaderId) settle(netError("Aborted"));
      events.emit("navigated", { url });
    }
  }

  /** Notes a move within the present document. Chromium doesn't always tell, so the host's own moves come here too. */
  function moved(address: string): void {
    if (url === address) return;
    url = address;
    events.emit("navigating", { url, mainFrame: true, sameDocument: true });
  }

  const announce = (address: string, main: boolean) =>
    events.emit("navigating", { url: address, mainFrame: main, sameDocument: false });

  // ---- each request that is held

  async function decide(target: Session, paused: Events["Fetch.requestPaused"]): Promise<void> {
    const { requestId, request, frameId, responseErrorReason } = paused;
    const refuse = (errorReason: string) => target.tell("Fetch.failRequest", { requestId, errorReason });
    if (responseErrorReason) failures.set(frameId, netError(responseErrorReason));
    if (responseErrorReason || paused.responseStatusCode !== undefined) {
      target.tell("Fetch.continueRequest", { requestId });
    } else if (paused.resourceType === "Document") {
      // An aborted request leaves the page as it is.
      if (await mayLoad(paused)) target.tell("Fetch.continueRequest", { requestId });
      else refuse("Aborted");
    } else if (!mayRead(request.url)) refuse("AccessDenied");
    else {
      const rewritten = loopbackName && request.url.replace("//127.0.0.1:", `//${loopbackName}:`);
      target.tell("Fetch.continueRequest", { requestId, ...(rewritten && { url: rewritten }) });
    }
  }

  async function mayLoad({ request, frameId, redirectedRequestId }: Events["Fetch.requestPaused"]): Promise<boolean> {
    const main = frameId === mainFrame;
    const redirect = redirectedRequestId !== undefined;
    if (main && !redirect && hostAddress === withoutHash(request.url)) hostAddress = "";
    else {
      const frameName = (await frameNames.get(frameId)) ?? "";
      if (!main && !mayRead(request.url)) return false;
      if (!rules.navigate({ url: request.url, mainFrame: main, redirect, frameName })) return false;
    }
    if (main) {
      nextUrl = request.url;
      announced = withoutHash(request.url);
    }
    if (!redirect) announce(request.url, main);
    return true;
  }

  const mayRead = (address: string) =>
    !application || !address.startsWith("file:") || [url, nextUrl].some((document) => isAssetOf(document, address));

  return {
    get url() {
      return url;
    },
    get mainFrame() {
      return mainFrame;
    },
    get firstAddress() {
      return firstAddress;
    },
    load,
    guard(next) {
      rules = next;
    },
    hasFrame: (frameId) => frameId === mainFrame || frameNames.has(frameId),
    mayNavigate: (wanted) => rules.navigate({ url: wanted, mainFrame: true, redirect: false, frameName: "" }),
    wish: (wanted) => rules.open(wanted),
    follow(target, info) {
      mainSession = target;
      mainFrame = info.targetId;
      firstAddress = info.url;
      target.on("Page.navigatedWithinDocument", ({ frameId, url: next }) => {
        if (frameId === mainFrame) moved(next);
        else events.emit("navigating", { url: next, mainFrame: false, sameDocument: true });
      });
      target.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
        if (name !== "load" || frameId !== mainFrame || loaderId !== currentLoader) return;
        loadedLoader = loaderId;
        if (waiting?.loader === loaderId) settle();
        events.emit("loaded");
      });
      target.tell("Page.setLifecycleEventsEnabled", { enabled: true });
    },
    watchFrames(target) {
      target.on("Page.frameAttached", ({ frameId }) => {
        frameNames.set(frameId, nameOfFrame(target, frameId));
      });
      target.on("Page.frameDetached", ({ frameId, reason }) => {
        if (reason === "remove") frameNames.delete(frameId);
      });
      target.on("Page.frameNavigated", committed);
      target.on("Fetch.requestPaused", (paused) => void decide(target, paused));
      target.tell("Fetch.enable", {
        patterns: [
          { resourceType: "Document" },
          { resourceType: "Document", requestStage: "Response" },
          ...(application ? [{ urlPattern: "file://*" }] : []),
          // Not for frames of other sites: the pages of another local server keep their addresses.
          ...(loopbackName && target === mainSession ? [{ urlPattern: "http://127.0.0.1:*" }] : []),
        ],
      });
    },
    abort: () => settle(netError("Aborted")),
  };
}

/** As its element says: the frame can rename itself before anybody has asked for its name. */
async function nameOfFrame(session: Session, frameId: string): Promise<string> {
  try {
    const { backendNodeId } = await session.send("DOM.getFrameOwner", { frameId });
    const { attributes = [] } = (await session.send("DOM.describeNode", { backendNodeId })).node;
    return attributes.find((_value, index) => index % 2 === 1 && attributes[index - 1] === "name") ?? "";
  } catch {
    return ""; // the frame's page has gone, and the frame with it
  }
}

function withoutHash(address: string): string {
  try {
    const url = new URL(address);
    url.hash = "";
    return url.href;
  } catch {
    return address;
  }
}

const loadError = ({ text }: NetError) => Object.assign(new Error(`The page didn't load: ${text}`), { code: text });
