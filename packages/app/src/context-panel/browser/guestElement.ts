/** A web page inside the page: the desktop shell makes it an element with these members. */
export interface GuestElement extends HTMLElement {
  getURL(): string;
  getTitle(): string;
  canGoBack(): boolean;
  canGoForward(): boolean;
  goBack(): void;
  goForward(): void;
  /** A plain reload would take styles and pictures that have just been changed from the cache. */
  reloadIgnoringCache(): void;
  stop(): void;
  /** The id by which the host knows the guest. Throws before there is one. */
  getWebContentsId(): number;
}

/** Members that the events of a guest may have. */
export interface GuestEvent extends Event {
  readonly url?: string;
  readonly title?: string;
  readonly isMainFrame?: boolean;
  readonly errorCode?: number;
  readonly errorDescription?: string;
  /** The address that couldn't be loaded. */
  readonly validatedURL?: string;
  readonly details?: { readonly reason?: string };
}

const PARTITION = "persist:ostrel-browser";

function isGuestElement(element: HTMLElement): element is GuestElement {
  return "getURL" in element && "getWebContentsId" in element;
}

/** An empty web view; nothing where the pages run in a plain browser. */
export function createGuestElement(): GuestElement | undefined {
  const name = customElements.get("shell-guest") ? "shell-guest" : "webview";
  const element = document.createElement(name);
  if (!isGuestElement(element)) return undefined;
  element.setAttribute("partition", PARTITION);
  element.setAttribute("src", "about:blank");
  return element;
}

let isKnown: boolean | undefined;

export function hasGuestElements(): boolean {
  isKnown ??= createGuestElement() !== undefined;
  return isKnown;
}
