import type { Sender, Window, Windows } from "@ostrel/shell/port";
import { isPathInside, localPath } from "../util/paths";

/**
 * Who may ask the host, judged anew for every request: a page that leaves the application's own assets loses its
 * access at once.
 */
export interface TrustedSenders {
  /** True for a `file:` address inside the folder, by default the present folder of the page assets. */
  isTrustedRendererURL(url: unknown, directory?: string): boolean;
  /** The window gate: the sender's window, or it throws. */
  getTrustedRendererWindow(sender: Sender): Window;
  /** The main-frame gate: the window gate, and the sender is the window's own page, at its top. */
  getTrustedMainRendererWindow(sender: Sender): Window;
  isTrustedOstrelWindow(window: Window | null | undefined): window is Window;
  /** Sends an event to one window if it is trusted. False when nothing was sent. */
  sendTo(window: Window | null | undefined, channel: string, ...values: unknown[]): boolean;
  /** Sends an event to every trusted window. */
  broadcast(channel: string, ...values: unknown[]): void;
}

export function createTrustedSenders(parts: {
  readonly windows: Pick<Windows, "all">;
  /** The folder of the page assets now; it changes once, when start-up has pinned them. */
  readonly assetDirectory: () => string;
}): TrustedSenders {
  const { windows, assetDirectory } = parts;

  const isTrustedRendererURL = (url: unknown, directory = assetDirectory()): boolean => {
    const file = localPath(url);
    return file !== null && isPathInside(directory, file);
  };

  const getTrustedRendererWindow = (sender: Sender): Window => {
    const page: Sender["page"] | undefined = sender.page;
    if (!page) throw new Error("IPC requested by an unknown renderer");
    const { window } = sender;
    if (!window?.alive || !page.alive || !isTrustedRendererURL(sender.url || page.url)) {
      throw new Error("IPC requested by an untrusted renderer");
    }
    return window;
  };

  const isTrustedOstrelWindow = (window: Window | null | undefined): window is Window =>
    Boolean(window?.alive && window.page.alive && isTrustedRendererURL(window.page.url));

  const sendTo = (window: Window | null | undefined, channel: string, ...values: unknown[]): boolean => {
    if (!isTrustedOstrelWindow(window)) return false;
    try {
      window.page.send(channel, ...values);
      return true;
    } catch {
      return false; // the page went away in this moment; the others still get theirs
    }
  };

  return {
    isTrustedRendererURL,
    getTrustedRendererWindow,
    getTrustedMainRendererWindow(sender) {
      const window = getTrustedRendererWindow(sender);
      if (sender.page.id !== window.page.id || !sender.mainFrame || !sender.current) {
        throw new Error("IPC requires the owning Ostrel main frame");
      }
      return window;
    },
    isTrustedOstrelWindow,
    sendTo,
    broadcast(channel, ...values) {
      for (const window of windows.all()) sendTo(window, channel, ...values);
    },
  };
}
