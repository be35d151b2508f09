import type { ContextMenuParams, DownloadItem, Event, WebContents, WebFrameMain } from "electron";
import type { Guest, MenuRequest, PageEvents, Sender, Window } from "../port";
import { eventsOf, listen } from "./events";
import { sendToGuest, watchComposing } from "./input";

const pages = new WeakMap<WebContents, Guest>();
const documents = new WeakMap<WebContents, number>();
const menuParams = new WeakMap<object, ContextMenuParams>();
const frameNames = new Map<number, string>();
const LOAD_ABORTED = -3;
const actedAt = new WeakMap<WebContents, number>();
/** A server may take this long to begin a file, and some pages count down first. */
const GESTURE_MS = 60_000;

/**
 * Does the user, or the agent, want this file? Electron itself knows no gesture for what the host loads when a click has
 * asked for a window, nor for the button with which its viewer saves the PDF on show.
 */
export const isWanted = (item: DownloadItem, contents: WebContents): boolean =>
  item.hasUserGesture() ||
  Date.now() - (actedAt.get(contents) ?? 0) < GESTURE_MS ||
  item.getURL() === contents.mainFrame.url;

/** What Electron knows about a request for a menu, to show it in the same place. */
export const menuParamsOf = (request: object): ContextMenuParams | undefined => menuParams.get(request);

export function pageOf(contents: WebContents): Guest {
  const known = pages.get(contents);
  if (known) return known;
  let rules: Parameters<Guest["guard"]>[0] = { navigate: () => false, open: () => {} };
  documents.set(contents, 0);
  watchComposing(contents);
  contents.on("did-navigate", () => documents.set(contents, (documents.get(contents) ?? 0) + 1));
  contents.on("frame-created", (_event, { frame }) => {
    // The event comes again with each new process of the frame, which may have renamed itself by then.
    if (frame && !frameNames.has(frame.frameTreeNodeId)) frameNames.set(frame.frameTreeNodeId, frame.name);
  });
  // Electron reports the end of loading for the browser's error page as well: this flag tells it apart.
  let isErrorPage = false;
  contents.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) isErrorPage = false;
  });
  contents.on("did-fail-load", (_event, code, _text, _url, isMainFrame) => {
    if (isMainFrame && code !== LOAD_ABORTED) isErrorPage = true;
  });
  contents.on("input-event", (_event, { type }) => {
    if (type === "mouseDown" || type === "rawKeyDown" || type === "gestureTap") actedAt.set(contents, Date.now());
  });
  contents.setWindowOpenHandler(({ url }) => {
    rules.open(url);
    return { action: "deny" };
  });
  const guard = (redirect: boolean) => (event: Event & Navigation) => {
    const { url, isMainFrame: mainFrame, frame } = event;
    const frameName = (frame && frameNames.get(frame.frameTreeNodeId)) ?? "";
    if (!rules.navigate({ url, mainFrame, redirect, frameName })) event.preventDefault();
  };
  // A page that warns of unsaved words would otherwise stay, without a word to the user who leaves or reloads it.
  contents.on("will-prevent-unload", (event) => event.preventDefault());
  contents.on("will-frame-navigate", guard(false));
  contents.on("will-redirect", guard(true));
  const page: Guest = {
    id: contents.id,
    get alive() {
      return !contents.isDestroyed();
    },
    get url() {
      return contents.getURL();
    },
    get zoom() {
      return contents.getZoomFactor();
    },
    load: (url) => contents.loadURL(url),
    run: (code) => contents.executeJavaScript(code),
    send: (channel, ...values) => contents.send(channel, ...values),
    press: ({ type, keyCode, modifiers }) => contents.sendInputEvent({ type, keyCode, modifiers: [...modifiers] }),
    kill: () => contents.forcefullyCrashRenderer(),
    guard(next) {
      rules = next;
    },
    async setZoom(factor) {
      contents.setZoomFactor(factor);
    },
    async command(method, params) {
      if (!contents.debugger.isAttached()) contents.debugger.attach("1.3");
      return sendToGuest(contents, method, params);
    },
    on: eventsOf<PageEvents>({
      navigating: (take) =>
        listen(contents, "did-start-navigation", ({ url, isMainFrame: mainFrame, isSameDocument: sameDocument }) =>
          take({ url, mainFrame, sameDocument }),
        ),
      navigated: (take) => listen(contents, "did-navigate", (_event, url) => take({ url })),
      loaded: (take) =>
        listen(contents, "did-finish-load", () => {
          if (!isErrorPage) take();
        }),
      failed: (take) =>
        listen(contents, "did-fail-load", (_event, code, text, url, mainFrame) => take({ code, text, url, mainFrame })),
      gone: (take) => listen(contents, "render-process-gone", (_event, { reason }) => take({ reason })),
      hung: (take) => listen(contents, "unresponsive", () => take()),
      responsive: (take) => listen(contents, "responsive", () => take()),
      destroyed: (take) => listen(contents, "destroyed", () => take()),
      key: (take) => listen(contents, "before-input-event", (_event, { type, key }) => take({ type, key })),
      menu: (take) => listen(contents, "context-menu", (_event, params) => take(menuRequest(params))),
    }),
  };
  pages.set(contents, page);
  return page;
}

interface Navigation {
  url: string;
  isMainFrame: boolean;
  frame: WebFrameMain | null;
}

const stands = (frame: WebFrameMain | null) => frame !== null && !frame.isDestroyed() && !frame.detached;

function menuRequest(params: ContextMenuParams): MenuRequest {
  const { x, y, linkURL, selectionText, isEditable, editFlags, frame } = params;
  const request: MenuRequest = {
    x,
    y,
    link: linkURL,
    selection: selectionText,
    editable: isEditable,
    can: {
      undo: editFlags.canUndo,
      redo: editFlags.canRedo,
      cut: editFlags.canCut,
      copy: editFlags.canCopy,
      paste: editFlags.canPaste,
      selectAll: editFlags.canSelectAll,
    },
    get current() {
      return stands(frame);
    },
  };
  menuParams.set(request, params);
  return request;
}

export function senderOf(contents: WebContents, frame: WebFrameMain | null, window: Window | null): Sender {
  const document = documents.get(contents);
  return {
    page: pageOf(contents),
    window,
    url: frame?.url || contents.getURL(),
    mainFrame: frame !== null && frame === contents.mainFrame,
    get current() {
      return !contents.isDestroyed() && stands(frame) && documents.get(contents) === document;
    },
  };
}
