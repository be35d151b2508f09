import path from "node:path";
import { pathToFileURL } from "node:url";
import type { Timers } from "@ostrel/protocol/async";
import { type BridgeEnvironment, CHANNELS, type WindowState } from "@ostrel/protocol/bridge";
import { validSessionID } from "@ostrel/protocol/bridge-input";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { Cancellable, Navigation, Sender, Shell, Window, WindowOptions } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import type { TrustedSenders } from "../ipc/trusted-senders";
import type { WindowBindings } from "../ipc/window-binding";
import { isAllowedExternalURL } from "../util/http";
import { parseDirectory } from "../util/paths";
import { ENTRY_DOCUMENT } from "./renderer-assets";
import { createRendererRecovery, type RecordFailure, type RendererRecovery } from "./renderer-recovery";
import { windowsTitleBarOverlay } from "./window-chrome";
import { windowCloseAction } from "./window-close-policy";

/** The frame that shows a page's HTML preview. It may show what the page gives it, and nothing else. */
const HTML_PREVIEW_FRAME = "ostrel-html-preview";

interface WindowRequest {
  /** Which view the route opens: the home view, or the workspace's project. */
  readonly landing?: "desktop" | "project";
  readonly sessionID?: string;
  /** The directory is only the start-up default. */
  readonly bootstrap?: boolean;
  /** Resolves when the pages can be loaded; the window stays blank until then. */
  readonly pagesReady?: Promise<void>;
}

export interface ApplicationWindowsParts {
  readonly shell: Pick<Shell, "windows" | "system" | "theme">;
  readonly trust: TrustedSenders;
  readonly bindings: WindowBindings;
  readonly events: HostEvents;
  readonly platform: string;
  readonly assetDirectory: () => string;
  /** Path of the bridge script without its ending, and what it is told. */
  readonly bridge: { readonly script: string; readonly environment: () => BridgeEnvironment };
  readonly version: string;
  /** The application's icon as a data address, for the recovery page. */
  readonly icon: () => string;
  /** Icon file of a window, where the system finds none by itself. */
  readonly windowIcon?: string;
  readonly isQuitting: () => boolean;
  /** True once closing means closing: the application quits or an update is being installed. */
  readonly allowWindowClose: () => boolean;
  readonly isBootComplete: () => boolean;
  readonly isTrayAvailable: () => boolean;
  /** Says which guests may attach; absent: none. */
  readonly guests?: NonNullable<WindowOptions["guests"]>;
  /** Runs for each application window before its page loads: menus, chrome, guests. */
  readonly attach?: (window: Window) => void;
  /** Runs once the first document, or the recovery page, has loaded. */
  readonly loaded?: (window: Window) => void;
  readonly record?: RecordFailure;
  readonly timers?: Timers;
}

export interface ApplicationWindows {
  createWindow(directory?: string, request?: WindowRequest): Promise<Window>;
  /** Another window for the same workspace; without a source, on the default one. */
  openWindowBeside(source: Window | null): Promise<Window>;
  /** True for windows made here: only they own menus and File actions. */
  isApplicationWindow(window: Window | null | undefined): window is Window;
  preferredOstrelWindow(): Window | null;
  recoveryOstrelWindow(): Window | null;
  showPrimaryOstrelWindow(): Promise<boolean>;
  readonly handlers: {
    newWindow(request: PageRequest): Promise<true>;
    openSessionWindow(request: PageRequest, input: unknown): Promise<true>;
    getWindowState(request: PageRequest): WindowState;
    /** Its gate is "own": the recovery page isn't trusted, and its controller checks the request. */
    recoveryReload(sender: Sender, ...values: unknown[]): true;
  };
}

interface WindowRecord {
  readonly window: Window;
  readonly recovery: RendererRecovery;
}

export function createApplicationWindows(parts: ApplicationWindowsParts): ApplicationWindows {
  const { shell, trust, bindings, events, platform } = parts;
  const { isTrustedOstrelWindow, isTrustedRendererURL } = trust;
  const records = new Map<number, WindowRecord>();
  let lastFocusedOstrelWindow: Window | null = null;

  const entryURL = () => pathToFileURL(path.join(parts.assetDirectory(), ENTRY_DOCUMENT)).href;
  const openExternally = (url: string) => {
    if (!isAllowedExternalURL(url)) return;
    shell.system.openExternal(url).catch(() => {
      // No browser answers; the page can't do anything about it.
    });
  };

  function installNavigationGuards(window: Window): void {
    window.page.guard({
      open: openExternally,
      navigate({ url, mainFrame, redirect, frameName }: Navigation) {
        if (frameName === HTML_PREVIEW_FRAME) return url === "about:srcdoc";
        if (isTrustedRendererURL(url)) return true;
        if (mainFrame) {
          openExternally(url);
          return false;
        }
        // Other frames must not load files: the page could read any file of the disk through them.
        return !redirect && !/^\s*file:/i.test(url);
      },
    });
  }

  function emitWindowState(window: Window): void {
    trust.sendTo(window, CHANNELS.onWindowState, windowStateOf(window));
  }

  function onClose(window: Window, request: Cancellable): void {
    const others = shell.windows
      .all()
      .filter((other) => other.page.id !== window.page.id && other.state.visible && isTrustedOstrelWindow(other));
    const action = windowCloseAction({
      platform,
      quitting: parts.allowWindowClose(),
      trayAvailable: parts.isTrayAvailable(),
      otherVisibleOstrelWindows: others.length,
    });
    if (action === "close" || !window.hide) return;
    request.cancel();
    if (platform !== "darwin" || !window.state.fullscreen) {
      window.hide();
      return;
    }
    // A window that hides in full screen leaves a black screen behind.
    const stop = window.on("state", ({ fullscreen }) => {
      if (fullscreen) return;
      stop();
      if (window.alive) window.hide?.();
    });
    window.chrome?.leaveFullscreen();
  }

  function attachWindowHandlers(window: Window): void {
    window.on("focus", () => {
      lastFocusedOstrelWindow = window;
      events.emit("windowFocused", { window });
    });
    window.on("close", (request) => onClose(window, request));
    let shown = windowStateOf(window);
    window.on("state", () => {
      const next = windowStateOf(window);
      if (next.maximized === shown.maximized && next.fullscreen === shown.fullscreen) return;
      shown = next;
      emitWindowState(window);
    });
  }

  function forgetWindowState(window: Window): void {
    const pageId = window.page.id;
    const record = records.get(pageId);
    if (!record) return;
    records.delete(pageId);
    record.recovery.dispose();
    if (lastFocusedOstrelWindow === window) lastFocusedOstrelWindow = null;
    events.emit("windowForgotten", { window, pageId });
  }

  async function createWindow(directory?: string, request: WindowRequest = {}): Promise<Window> {
    if (parts.isQuitting()) throw new Error("Ostrel is shutting down");
    const workspace = parseDirectory(directory ?? bindings.defaultWorkspace);
    const { landing = "desktop", sessionID, bootstrap = directory === undefined } = request;
    if (sessionID !== undefined && !validSessionID(sessionID)) throw new TypeError("invalid initial session");
    const landingHash = `#/${landing === "project" ? "p" : "d"}/${encodeURIComponent(workspace)}`;
    const hash =
      sessionID === undefined ? landingHash : `#/p/${encodeURIComponent(workspace)}/t/${encodeURIComponent(sessionID)}`;

    const window = shell.windows.create({
      width: 1440,
      height: 900,
      minWidth: 960,
      minHeight: 600,
      title: "Orvane",
      background: "#f8f8f8",
      bridge: { script: parts.bridge.script, data: parts.bridge.environment() },
      ...(platform === "win32" && {
        frame: "hidden",
        overlay: windowsTitleBarOverlay(shell.theme.dark ? "dark" : "light"),
      }),
      // Centred in the page's 72 px icon rail.
      ...(platform === "darwin" && { frame: "inset", buttons: { x: 16, y: 10 } }),
      ...(platform !== "darwin" && parts.windowIcon ? { icon: parts.windowIcon } : {}),
      ...(parts.guests ? { guests: parts.guests } : {}),
    });
    const pageId = window.page.id;
    const recovery = createRendererRecovery({
      window,
      entryURL,
      landingHash,
      isTrustedRendererURL,
      isTrustedWindow: isTrustedOstrelWindow,
      isQuitting: parts.isQuitting,
      dropSession: () => bindings.dropSession(pageId),
      sessionID: () => bindings.get(pageId)?.session ?? null,
      version: parts.version,
      icon: parts.icon,
      dark: () => shell.theme.dark,
      ...(parts.record ? { record: parts.record } : {}),
      ...(parts.timers ? { timers: parts.timers } : {}),
    });
    records.set(pageId, { window, recovery });
    bindings.bind(pageId, { directory: workspace, bootstrap });
    window.on("closed", () => forgetWindowState(window));
    attachWindowHandlers(window);
    installNavigationGuards(window);
    events.emit("windowOpened", { window });
    parts.attach?.(window);

    if (request.pagesReady) await request.pagesReady;
    try {
      await recovery.load(`${entryURL()}${hash}`);
    } catch (error) {
      if (!parts.isQuitting()) console.error("Ostrel renderer initial document failed to load:", error);
      if (!(await recovery.showRendererRecoveryPage("initial-load-failed"))) {
        forgetWindowState(window);
        if (window.alive) window.destroy();
        throw error;
      }
    }
    if (window.alive) lastFocusedOstrelWindow = window;
    parts.loaded?.(window);
    return window;
  }

  function openWindowBeside(source: Window | null): Promise<Window> {
    const binding = source ? bindings.get(source.page.id) : undefined;
    if (!binding) return createWindow();
    const { directory, bootstrap } = binding;
    return createWindow(directory, { landing: bootstrap ? "desktop" : "project", bootstrap });
  }

  function preferredOstrelWindow(): Window | null {
    if (isTrustedOstrelWindow(lastFocusedOstrelWindow)) return lastFocusedOstrelWindow;
    const first = shell.windows.all().find(isTrustedOstrelWindow) ?? null;
    if (first) lastFocusedOstrelWindow = first;
    return first;
  }

  function recoveryOstrelWindow(): Window | null {
    const showing = [...records.values()]
      .filter(({ window, recovery }) => window.alive && window.page.alive && recovery.isShowingPage())
      .map(({ window }) => window);
    return showing.find((window) => window === lastFocusedOstrelWindow) ?? showing[0] ?? null;
  }

  return {
    createWindow,
    openWindowBeside,
    isApplicationWindow: (window): window is Window => Boolean(window && records.has(window.page.id)),
    preferredOstrelWindow,
    recoveryOstrelWindow,
    async showPrimaryOstrelWindow() {
      if (parts.isQuitting()) return false;
      const window =
        preferredOstrelWindow() ?? recoveryOstrelWindow() ?? (parts.isBootComplete() ? await createWindow() : null);
      if (!window?.alive) return false;
      window.show();
      lastFocusedOstrelWindow = window;
      return true;
    },
    handlers: {
      async newWindow({ window }) {
        await openWindowBeside(window);
        return true;
      },
      async openSessionWindow(_request, input) {
        const { directory, sessionID } = isPlainRecord(input) ? input : {};
        if (!validSessionID(sessionID)) throw new TypeError("invalid session window");
        await createWindow(parseDirectory(directory), { landing: "project", sessionID, bootstrap: false });
        return true;
      },
      getWindowState: ({ window }) => windowStateOf(window),
      recoveryReload(sender, ...values) {
        const record = records.get(sender.page.id);
        if (!record) throw new Error("Invalid renderer recovery request");
        return record.recovery.controller.reload(sender, ...values);
      },
    },
  };
}

function windowStateOf(window: Window): WindowState {
  const { maximized, fullscreen } = window.state;
  return { maximized, fullscreen };
}
