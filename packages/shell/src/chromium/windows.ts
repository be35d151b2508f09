import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page, Window, WindowEvents, WindowOptions, WindowState, Windows } from "../port";
import { type Browser, CLOSE_GRACE_MS, startBrowser } from "./browser";
import { createDownloads } from "./downloads";
import { createEmitter, type Emitter } from "./emitter";
import type { MessageRouter } from "./messages";
import type { FromPage } from "./page/channel";
import { createPage, type DrivenPage, type PageScripts } from "./pages";
import type { Bounds } from "./protocol";
import { createTargetBook, type OpenTarget, openBrowser, profileArgument } from "./targets";

export interface Machine {
  /** The browser's program */
  readonly program: string;
  /** No display: the windows exist, but nobody sees them */
  readonly headless: boolean;
  /** A test drives the pages too */
  readonly testRun: boolean;
  readonly root: boolean;
  /** The desktop places the windows itself */
  readonly wayland: boolean;
}
export interface WindowParts {
  machine: Machine;
  /** The application's name */
  name(): string;
  /** The folder of the browser's profile, which is this run's own until it is released */
  takeProfile(): Promise<{ folder: string; release(): void }>;
  /** Where downloads of the application's own pages go */
  downloads: string;
  scripts: PageScripts;
  messages: MessageRouter;
  /** What a page tells about menus, keys, theme and guests */
  heard(window: DrivenWindow, report: FromPage): void;
  /** The window has a new document */
  ready(window: DrivenWindow): void;
  opened(window: DrivenWindow): void;
  started(browser: Browser, profile: string): void;
  /** The browser couldn't be started, or gave no window, and there is no other one */
  failed(error: unknown): void;
  allClosed(): void;
}
/** A window as the adapter's other files see it. */
export interface DrivenWindow extends Window {
  readonly page: DrivenPage;
  readonly options: WindowOptions;
  readonly bounds: Bounds;
  tellState(): void;
  toggleFullscreen(): void;
  emit: Emitter<WindowEvents>["emit"];
}
export interface DrivenWindows extends Windows {
  all(): DrivenWindow[];
  /** The browser, while one runs */
  browser(): Promise<Browser> | null;
  /** Gives the focus to a page, as the user would; null: to another program */
  focus(page: Page | null): void;
  closeAll(): Promise<void>;
}

/** Only in a test run: whoever reaches this port can do everything that the pages can */
export const TEST_PORT = "--remote-debugging-port=0";
const APPLICATION_PERMISSIONS = ["clipboard-read", "clipboard-write", "local-network-access", "loopback-network"];
/** Each window opens this much further right and down than the last one, so that all title bars can be seen. */
const STEP = 32;
/** What the desktop's panel and a window's title bar take of the screen's height; Wayland tells neither. */
const WAYLAND_BARS = 64;

export function createWindows(parts: WindowParts): DrivenWindows {
  const { machine } = parts;
  // In such a run every page believes that it has the focus, so this adapter decides which one has it.
  const ownFocus = machine.headless || machine.testRun;
  const windows: DrivenWindow[] = [];
  const book = createTargetBook({ application: true });
  let running: Promise<Browser> | null = null;
  /** The profile folder of the last browser */
  let profile = "";
  /** Resolves once the last browser's process has ended, and its profile is free */
  let ending: Promise<unknown> = Promise.resolve();
  let focused: Page | null = null;
  let lastToken = 0;

  async function start(command: readonly string[]): Promise<Browser> {
    await ending;
    const { folder, release } = await parts.takeProfile();
    profile = folder;
    const opening = openBrowser(machine.program, command, folder, book);
    const gone = opening.then(async (last) => {
      await last.ended;
      await last.close();
    });
    ending = gone.then(release, release);
    const browser = await opening;
    void browser.ended.then(() => forget(browser));
    // As in Electron: only pages of the application run here.
    for (const name of APPLICATION_PERMISSIONS) {
      browser.tell("Browser.setPermission", { permission: { name }, setting: "granted" });
    }
    // Left to itself, the browser replaces files of the same name.
    createDownloads({
      browser,
      folder: join(folder, "downloads"),
      dialogs: undefined,
      rules: () => ({ download: ({ name }) => ({ path: join(parts.downloads, name) }) }),
      source(frameId) {
        const window = windows.find(({ page }) => page.hasFrame(frameId));
        return window && { window, id: window.page.id, gesture: true };
      },
    }).catch(() => {}); // it has ended
    parts.started(browser, folder);
    return browser;
  }

  function forget(browser: Browser): void {
    void running?.then((current) => {
      if (current === browser) running = null;
    });
  }

  function endBrowser(): void {
    running?.then((last) => last.close()).catch(() => {}); // it had never started
    running = null;
  }

  /** Opens the browser's window and resolves with its target. */
  async function openTarget(options: WindowOptions): Promise<OpenTarget> {
    lastToken += 1;
    const token = `w${lastToken}`;
    const { headless, program } = machine;
    const command = browserCommand(parts, [
      ...(headless ? ["--headless=new"] : []),
      `--app=${blankPage(options, token)}`,
      `--window-size=${options.width},${options.height}`,
    ]);
    const earlier = running;
    running ??= start(command);
    const come = book.expect(token, running);
    come.catch(() => {}); // handled below, perhaps only after another wait
    let handOver: Browser | undefined;
    if (earlier && headless) {
      const { width, height } = options;
      const url = `about:blank#${token}`;
      (await earlier).tell("Target.createTarget", { url, newWindow: true, width, height });
    } else if (earlier) {
      await earlier;
      // The same command again: it hands its window to the running browser and ends.
      handOver = startBrowser(program, [...command, profileArgument(profile)]);
    }
    try {
      return await come;
    } catch (error) {
      await handOver?.close();
      throw error;
    }
  }

  function focus(page: Page | null): void {
    if (page === focused) return;
    const before = windows.find((window) => window.page === focused);
    focused = page;
    const after = windows.find((window) => window.page === page);
    for (const [window, event] of [
      [before, "blur"],
      [after, "focus"],
    ] as const) {
      if (!window) continue;
      window.emit(event);
      window.tellState();
    }
  }

  function create(options: WindowOptions): DrivenWindow {
    const events = createEmitter<WindowEvents>();
    let shown = !options.hidden;
    let bounds: Bounds = { width: options.width, height: options.height, windowState: "normal" };
    let size = { width: options.width, height: options.height };
    const place = lowestFree(windows.map((window) => places.get(window) ?? 0));

    const page = createPage({
      scripts: parts.scripts,
      settings: { application: true, data: options.bridge?.data ?? null, guests: options.guests !== undefined },
      bridge: options.bridge ? readFileSync(`${options.bridge.script}.chromium.js`, "utf8") : "",
      messages: parts.messages,
      window: () => window,
      // A browser opens six connections to one name, for all windows together, and each window keeps an event stream
      // open. So each reaches the engine by a name of its own; the first one keeps the plain address.
      loopbackName: place > 1 ? `w${place}.localhost` : undefined,
      ready: () => parts.ready(window),
      heard(report) {
        if (report[0] === "focus") void noteFocus();
        else if (report[0] === "resize") void noteSize(report[1], report[2]);
        else parts.heard(window, report);
      },
    });

    async function noteFocus(): Promise<void> {
      if (ownFocus) return;
      // Asked of the whole page: an inner frame can have the focus.
      const has = await page.runInOwnWorld("document.hasFocus()").catch(() => false);
      if (has) focus(page);
      else if (focused === page) focus(null);
    }

    async function noteSize(width: number, height: number): Promise<void> {
      try {
        const session = await page.session;
        const metrics = await session.send("Page.getLayoutMetrics");
        page.noteZoom(metrics.cssVisualViewport.zoom ?? 1);
        bounds = (await session.send("Browser.getWindowForTarget")).bounds;
      } catch {
        return; // the window is closing
      }
      size = { width: Math.round(width * page.zoom), height: Math.round(height * page.zoom) };
      // Chromium gives every window a frame. Where none is wanted, the height is meant for the page alone.
      const missing = options.height - size.height;
      if (options.frame === "none" && missing > 0) change({ height: (bounds.height ?? options.height) + missing });
      tellState();
    }

    let told = "";
    /** Reports the window's state if it has changed */
    function tellState(): void {
      const { state } = window;
      const text = JSON.stringify(state);
      if (text !== told) events.emit("state", state);
      told = text;
    }

    const change = (next: Bounds) =>
      void page.session
        .then(async (session) => {
          const { windowId } = await session.send("Browser.getWindowForTarget");
          await session.send("Browser.setWindowBounds", { windowId, bounds: next });
        })
        .catch(() => {}); // the window has gone

    /** A running browser opens each further window as large as the last one, and right on top of it. */
    async function takePlace(): Promise<void> {
      // Wayland's desktops override what a window asks for before it has its first picture.
      if (machine.wayland) await page.run("new Promise(requestAnimationFrame)");
      const area = await page.run("[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]");
      const [left = 0, top = 0, width = 0, height = 0] = String(area).split(",").map(Number);
      /** Start and length; small windows stand in the middle, the others a step further each, as long as they fit. */
      const along = (start: number, room: number, wanted: number) => {
        const length = Math.min(wanted, room - STEP);
        const free = room - STEP - length;
        return [
          start + (options.fixed ? Math.round((room - length) / 2) : STEP + (((place - 1) * STEP) % (free + 1))),
          length,
        ];
      };
      const [x = 0, w = 0] = along(left, width, options.width);
      const [y = 0, h = 0] = along(top, height - (machine.wayland ? WAYLAND_BARS : 0), options.height);
      // Made smaller, it would keep its place, and with it a title bar beyond the screen.
      if (machine.wayland && (w < options.width || h < options.height)) return change({ windowState: "maximized" });
      change({ windowState: "normal" });
      change({ left: x, top: y, width: w, height: h });
    }

    const opening = openTarget(options);
    const window: DrivenWindow = {
      ...events,
      page,
      options,
      get alive() {
        return page.alive;
      },
      get state(): WindowState {
        const { windowState = "normal" } = bounds;
        return {
          visible: shown && windowState !== "minimized",
          focused: focused === page,
          minimized: windowState === "minimized",
          maximized: windowState === "maximized",
          fullscreen: windowState === "fullscreen",
          ...size,
        };
      },
      show() {
        shown = true;
        if (bounds.windowState === "minimized") {
          bounds = { ...bounds, windowState: "normal" };
          change({ windowState: "normal" });
        }
        page.whenOpen((session) => session.tell("Page.bringToFront"));
        tellState();
        if (ownFocus) focus(page);
      },
      get bounds() {
        return bounds;
      },
      tellState,
      toggleFullscreen() {
        bounds = { ...bounds, windowState: bounds.windowState === "fullscreen" ? "normal" : "fullscreen" };
        change({ windowState: bounds.windowState ?? "normal" });
      },
      close: () => page.whenOpen((session) => session.tell("Page.close")),
      destroy: () =>
        void opening
          .then(async ({ target: { targetId } }) => (await running)?.tell("Target.closeTarget", { targetId }))
          .catch(() => {}), // it has never come
    };
    places.set(window, place);
    windows.push(window);
    parts.opened(window);

    function closed(): void {
      if (!windows.includes(window)) return;
      windows.splice(windows.indexOf(window), 1);
      if (focused === page) focused = null;
      page.end();
      events.emit("closed");
      for (const child of [...windows]) if (child.options.parent === window) child.destroy();
      if (windows.length > 0) return;
      endBrowser();
      parts.allClosed();
    }

    function neverCame(error: unknown): void {
      if (windows.length === 1) parts.failed(error);
      closed();
    }

    opening.then((open) => {
      const { session, target } = open;
      book.own(open, page);
      if (machine.headless && !machine.testRun) {
        // Nobody can answer, and the page would wait without end.
        session.on("Page.javascriptDialogOpening", ({ type }) =>
          session.tell("Page.handleJavaScriptDialog", { accept: type === "beforeunload" }),
        );
      }
      void session.ended.then(closed);
      page.attach(session, target);
      if (!machine.headless && (machine.wayland || windows[0] !== window)) {
        // The second time in the document that has replaced the blank one meanwhile.
        takePlace()
          .catch(takePlace)
          .catch(() => {}); // it is closing
      }
    }, neverCame);
    if (shown && ownFocus) queueMicrotask(() => page.alive && focus(page));
    return window;
  }
  const places = new WeakMap<Window, number>();

  return {
    create,
    all: () => [...windows],
    focusedPage: () => focused,
    browser: () => running,
    focus,
    async closeAll() {
      const closed = windows.map((window) => new Promise<void>((resolve) => window.on("closed", resolve)));
      for (const window of windows) window.destroy();
      const hung = setTimeout(endBrowser, CLOSE_GRACE_MS);
      await Promise.all(closed);
      clearTimeout(hung);
      await ending;
    },
  };
}

/**
 * Blank, in the window's colour; the token tells which window it is. Wayland's desktops group windows by what stands
 * before the question mark, and show it as the application's name.
 */
function blankPage({ title, background = "#f8f8f8" }: WindowOptions, token: string): string {
  const text = title.replace(/[&<]/g, (sign) => (sign === "&" ? "&amp;" : "&lt;"));
  return `data:text/html;Ostrel?,${encodeURIComponent(`<title>${text}</title><body style="background:${background.replace(/["&<]/g, "")}">`)}#${token}`;
}

/** A test run asks no service outside this machine, such as the weather's. */
const NOTHING_OUTSIDE = ", MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1";

function browserCommand({ machine, name }: WindowParts, first: readonly string[]): string[] {
  const { root, testRun } = machine;
  return [
    ...first,
    // Under this name the desktop groups the windows.
    `--class=${name()}`,
    "--remote-debugging-pipe",
    "--allow-file-access-from-files",
    // Each window calls the engine by a name of its own; nothing but this machine may answer to it.
    `--host-resolver-rules=MAP *.localhost 127.0.0.1${testRun ? NOTHING_OUTSIDE : ""}`,
    // Else what pages store reaches the disk once a minute, and later after much: a crash takes drafts, and a prompt
    // that has long arrived is sent again.
    "--enable-aggressive-domstorage-flushing",
    "--disable-backgrounding-occluded-windows",
    // Else a minimised window soon hears of its agents half a minute late, as told in `electron/adapter.ts`.
    "--disable-background-timer-throttling",
    // A blocked popup wouldn't be reported to the host, which refuses them all itself, as in Electron.
    "--disable-popup-blocking",
    "--test-type",
    "--no-first-run",
    "--no-default-browser-check",
    "--password-store=basic",
    ...(root ? ["--no-sandbox"] : []),
    ...(testRun ? [TEST_PORT] : []),
  ];
}

function lowestFree(taken: readonly number[]): number {
  let place = 1;
  while (taken.includes(place)) place += 1;
  return place;
}
