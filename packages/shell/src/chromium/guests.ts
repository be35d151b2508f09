import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Clipboard, Dialogs, Guests, Point, Window } from "../port";
import type { Browser, ProgramUser, Session } from "./browser";
import { createDownloads } from "./downloads";
import type { MessageRouter } from "./messages";
import type { GuestEvent, GuestReport, GuestState } from "./page/channel";
import { createPage, type DrivenPage, type PageScripts } from "./pages";
import { isRunning } from "./programs";
import { createTargetBook, openBrowser } from "./targets";
import { type DrivenWindow, type Machine, TEST_PORT } from "./windows";

export interface GuestParts {
  machine: Machine;
  /** The folder that holds a profile for each partition */
  folder(): string;
  scripts: PageScripts;
  messages: MessageRouter;
  clipboard: Clipboard;
  dialogs: Dialogs | undefined;
  /** The application's own browser, which runs whenever a guest is wanted */
  mainBrowser(): Promise<Browser> | null;
  started(browser: Browser, profile: string): void;
  opened(page: DrivenPage): void;
}
export interface DrivenGuests extends Guests {
  /** What happened to the element with this number in a window's page */
  take(window: DrivenWindow, element: number, report: GuestReport): void;
  /** Ends the guests of a window whose document has gone */
  clear(window: DrivenWindow): void;
  focusedIn(window: Window): DrivenPage | null;
  pages(): DrivenPage[];
  elementOf(page: DrivenPage): number | null;
  browsers(): Promise<Browser[]>;
  closeAll(): Promise<void>;
}

interface Shown {
  readonly element: number;
  readonly window: DrivenWindow;
  readonly page: DrivenPage;
  readonly state: GuestState;
  /** From the moment in which the browser has a page for it */
  target?: Session;
  /** The address that the element wants, until there is a page to load it */
  wanted: string;
  /** The element's, in pixels of the display. The browser draws the page, and takes its input, in a view of this size. */
  size: { width: number; height: number; scale: number };
  zoom: number;
  /** The user's, in page pixels inside the element */
  pointer: Point;
  /** When the user, or the agent, last clicked or typed */
  actedAt: number;
  /**
   * Resolves when the element has got its events so far: they are sent one after the other, each with the state that
   * belongs to it
   */
  told: Promise<void>;
}

const FIRST_SIZE = { width: 800, height: 600 };
const PICTURE_QUALITY = 85;
/** A server may take this long to begin a file, and some pages count down first. */
const GESTURE_MS = 60_000;
const CLOSED_AGAIN_MS = 1000;

/**
 * Guests live in a second, headless browser: each is a real top-level page with its partition's own storage. The page of
 * a window shows their pictures and sends the user's input.
 */
export function createGuests(parts: GuestParts): DrivenGuests {
  const { clipboard, dialogs, machine } = parts;
  const rules = new Map<string, Parameters<Guests["setRules"]>[1]>();
  const browsers = new Map<string, Promise<Browser>>();
  /** Browsers that run, or whose profile is still being removed */
  const endings = new Set<Promise<void>>();
  const guests = new Set<Shown>();
  const focused = new WeakMap<Window, DrivenPage>();
  const book = createTargetBook({ application: false });
  let lastToken = 0;

  // ---- the browser

  async function startBrowser(partition: string): Promise<Browser> {
    const { root, program, testRun } = machine;
    const kept = partition.startsWith("persist:") && !root;
    const profile = kept
      ? join(parts.folder(), partition.slice("persist:".length).replace(/[^\w-]/g, "_"))
      : temporaryProfile(root);
    const main = await parts.mainBrowser();
    const userAgent = (await main?.send("Browser.getVersion"))?.userAgent.replace("HeadlessChrome", "Chrome");
    const args = [
      "--headless=new",
      "--no-startup-window",
      "--remote-debugging-pipe",
      "--force-device-scale-factor=1",
      // Chromium's error page would load the address again, and the browser pane would lose its own error page.
      "--disable-auto-reload",
      // No dialog can ask which screen to record, and a page gets files only by its fields: without the functions for more
      // it learns at once that it can't.
      "--disable-blink-features=GetDisplayMedia,FileSystemAccessLocal",
      // A headless browser has no mouse, and pages would leave out what they do under one.
      "--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4",
      "--no-first-run",
      "--no-default-browser-check",
      "--password-store=basic",
      ...(userAgent ? [`--user-agent=${userAgent}`] : []),
      ...(testRun ? [TEST_PORT] : []),
    ];
    // Chromium has no sandbox when root runs it, and guests need one: so the user "nobody" runs it.
    const browser = await openBrowser(program, args, profile, book, root ? nobody(profile) : undefined);
    const ending = browser.ended.then(async () => {
      browsers.delete(partition);
      await browser.close();
      if (!kept) await rm(profile, { recursive: true, force: true, maxRetries: 5 });
      endings.delete(ending);
    });
    endings.add(ending);
    // With an empty list every permission is refused, without a question.
    await browser.send("Browser.grantPermissions", { permissions: [] });
    await browser.send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
    browser.on("Target.targetInfoChanged", ({ targetInfo }) => {
      const { targetId } = targetInfo;
      const title = withoutToken(targetInfo.title);
      const guest = [...guests].find(({ page }) => page.hasFrame(targetId));
      if (guest && title && title !== guest.state.title) tell(guest, ["page-title-updated", { title }]);
    });
    await createDownloads({
      browser,
      folder: join(profile, "downloads"),
      dialogs,
      rules: () => rules.get(partition),
      source(frameId) {
        const guest = [...guests].find(({ page }) => page.hasFrame(frameId));
        return guest && { window: guest.window, id: guest.page.id, gesture: Date.now() - guest.actedAt < GESTURE_MS };
      },
    });
    parts.started(browser, profile);
    return browser;
  }

  function browserFor(partition: string): Promise<Browser> {
    const known = browsers.get(partition);
    if (known) return known;
    const starting = startBrowser(partition);
    browsers.set(partition, starting);
    starting.catch(() => browsers.delete(partition));
    return starting;
  }

  // ---- the element's life

  async function open(window: DrivenWindow, element: number, partition: string, src: string): Promise<void> {
    if (!window.options.guests?.({ partition, url: src })) return;
    lastToken += 1;
    const token = `g${lastToken}`;
    const page = createPage({
      scripts: parts.scripts,
      settings: { application: false, data: null, guests: false },
      bridge: "",
      messages: parts.messages,
      window: () => window,
      heard: () => {},
      guest: {
        async setZoom(factor) {
          guest.zoom = factor;
          page.noteZoom(factor);
          await resize(guest);
        },
        edit: (command) => void edit(page, command).catch(() => {}), // it has gone, or the clipboard has no text
        acted() {
          guest.actedAt = Date.now();
        },
        viewScale: () => viewScale(guest),
        pointer: () => ({ x: guest.pointer.x / guest.zoom, y: guest.pointer.y / guest.zoom }),
      },
    });
    const guest: Shown = {
      element,
      window,
      page,
      state: { url: "", title: "", back: false, forward: false, id: 0 },
      wanted: src,
      size: { width: 0, height: 0, scale: 1 },
      zoom: 1,
      pointer: { x: 0, y: 0 },
      actedAt: 0,
      told: Promise.resolve(),
    };
    guests.add(guest);
    try {
      const browser = browserFor(partition);
      const come = book.expect(token, browser);
      come.catch(() => {}); // handled below
      // In a new window, since only that takes a size: as a tab beside the first guest, a second one would never open.
      (await browser).tell("Target.createTarget", { url: `about:blank#${token}`, newWindow: true, ...FIRST_SIZE });
      const open = await come;
      const { session, target } = open;
      guest.target = session;
      book.own(open, page);
      follow(guest, await browser, session, target.targetId);
      page.attach(session, target);
      // The element may have gone before there was a page to close.
      if (!guests.has(guest)) session.tell("Page.close");
      await page.session;
    } catch (error) {
      if (!guests.has(guest)) return;
      console.error("The built-in browser couldn't be started:", error instanceof Error ? error.message : error);
      tell(guest, ["render-process-gone", { details: { reason: "launch-failed" } }]);
      end(guest);
      return;
    }
    if (!guests.has(guest)) return;
    guest.state.id = page.id;
    parts.opened(page);
    window.emit("guest", page);
    await resize(guest).catch(() => {}); // it is closing
    tell(guest, ["dom-ready"]);
    load(guest, guest.wanted);
  }

  /** Tells the element what its page does. */
  function follow(guest: Shown, browser: Browser, session: Session, mainFrame: string): void {
    const { page } = guest;
    void session.ended.then(() => {
      if (!browser.running && guests.has(guest)) page.emit("gone", { reason: "killed" });
      end(guest);
    });
    session.tell("Emulation.setFocusEmulationEnabled", { enabled: true });
    session.tell("Page.setInterceptFileChooserDialog", { enabled: true });
    session.on(
      "Page.frameStartedLoading",
      ({ frameId }) => frameId === mainFrame && tell(guest, ["did-start-loading"]),
    );
    session.on("Page.frameStoppedLoading", ({ frameId }) => frameId === mainFrame && tell(guest, ["did-stop-loading"]));
    session.on("Page.domContentEventFired", () => tell(guest, ["dom-ready"]));
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === mainFrame) tell(guest, ["did-navigate-in-page", { url, isMainFrame: true }]);
    });
    page.on("navigated", ({ url }) => tell(guest, ["did-navigate", { url }]));
    page.on("failed", ({ code, text, url, mainFrame: isMainFrame }) =>
      tell(guest, ["did-fail-load", { errorCode: code, errorDescription: text, validatedURL: url, isMainFrame }]),
    );
    page.on("gone", ({ reason }) => {
      tell(guest, ["render-process-gone", { details: { reason } }]);
      // The next document comes from a new process, which has no picture stream yet.
      const stop = page.on("navigated", () => {
        stop();
        void resize(guest).catch(() => {}); // it is closing
      });
    });
    session.on("Page.screencastFrame", async ({ data, metadata, sessionId }) => {
      const { deviceWidth, deviceHeight, monotonicTimestamp: takenAt = 0 } = metadata;
      // While a screenshot of a part of the page is taken, the stream may bring that part alone.
      const isWhole = deviceWidth === guest.size.width && deviceHeight === guest.size.height;
      if (isWhole) await guest.window.page.deliver("guest-picture", guest.element, data, takenAt);
      session.tell("Page.screencastFrameAck", { sessionId });
    });
    session.on("Page.javascriptDialogOpening", async ({ type, message }) => {
      const title = URL.canParse(page.url) ? new URL(page.url).host : "";
      const asked = type === "alert" || type === "confirm";
      const accept = asked
        ? await dialogs?.ask(guest.window, { title, message, detail: "", yes: "OK", no: "Cancel" }).catch(() => false)
        : type === "beforeunload";
      session.tell("Page.handleJavaScriptDialog", { accept: accept ?? false });
    });
    session.on("Page.fileChooserOpened", async ({ mode, backendNodeId }) => {
      const files = (await dialogs?.open(guest.window, { many: mode === "selectMultiple" }).catch(() => [])) ?? [];
      if (files.length > 0 && backendNodeId) session.tell("DOM.setFileInputFiles", { files, backendNodeId });
    });
  }

  function tell(guest: Shown, ...events: GuestEvent[]): void {
    guest.told = guest.told.then(async () => {
      await readState(guest).catch(() => {
        // For a moment after a navigation the browser has no history to tell: only the new address is known.
        const url = withoutToken(guest.page.url);
        if (url !== guest.state.url) Object.assign(guest.state, { url, title: "" });
      });
      guest.window.page.tell("guest-state", guest.element, { ...guest.state }, events);
    });
  }

  async function readState({ page, state }: Shown): Promise<void> {
    if (!page.alive || !state.id) return;
    const { entries, currentIndex } = await (await page.session).send("Page.getNavigationHistory");
    const { url = "", title = "" } = entries[currentIndex] ?? {};
    const shown = { url: withoutToken(url), title: withoutToken(title) };
    Object.assign(state, { ...shown, back: currentIndex > 0, forward: currentIndex < entries.length - 1 });
  }

  function load(guest: Shown, url: string): void {
    guest.wanted = url;
    if (!guest.state.id || !url || !guest.page.mayNavigate(url)) return;
    guest.page.load(url).catch(() => {}); // the event "failed" reports it
  }

  /** For a guest whose page has gone by itself. */
  function end(guest: Shown): void {
    if (!guests.delete(guest)) return;
    guest.page.end();
    tell(guest, ["destroyed"]);
  }

  /** For a guest whose element has gone. */
  function close(guest: Shown): void {
    guests.delete(guest);
    guest.page.end();
    const { target } = guest;
    if (!target) return;
    const leave = () => target.tell("Page.close");
    leave();
    // Repeated, since a page that is just getting its next document misses the command.
    const again = setInterval(leave, CLOSED_AGAIN_MS);
    void target.ended.then(() => clearInterval(again));
  }

  // ---- picture and input

  /** How many pixels of the view, in which the browser takes a page's input, make one of the page */
  const viewScale = ({ size, zoom }: Shown) => size.scale * zoom;

  /** Sets the size of its page, and streams its picture while the element can be seen. */
  async function resize(guest: Shown): Promise<void> {
    const session = await guest.page.session;
    const { width, height } = guest.size;
    // A stream that runs would keep its first size.
    session.tell("Page.stopScreencast");
    if (width === 0 || height === 0) return;
    const scale = viewScale(guest);
    session.tell("Emulation.setDeviceMetricsOverride", {
      width: Math.round(width / scale),
      height: Math.round(height / scale),
      deviceScaleFactor: scale,
      mobile: false,
      scale,
      dontSetVisibleSize: true,
    });
    session.tell("Emulation.setVisibleSize", { width, height });
    session.tell("Page.startScreencast", { format: "jpeg", quality: PICTURE_QUALITY });
  }

  /** The clipboard of a headless browser is its own, so the text takes the way over the application's. */
  async function edit(page: DrivenPage, command: string): Promise<void> {
    if (command === "paste") {
      (await page.session).tell("Input.insertText", { text: await clipboard.read() });
      return;
    }
    const text = command === "copy" || command === "cut" ? await page.runInOwnWorld("shellSelection()") : "";
    page.runCommand(command);
    if (text) await clipboard.write(String(text));
  }

  async function travel(session: Session, step: 1 | -1): Promise<void> {
    const { entries, currentIndex } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + step];
    if (entry) session.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  async function act(guest: Shown, report: GuestReport): Promise<void> {
    const { page, window, size } = guest;
    const session = await page.session;
    const acted = () => {
      guest.actedAt = Date.now();
    };
    if (report[0] === "back") await travel(session, -1);
    else if (report[0] === "forward") await travel(session, 1);
    else if (report[0] === "reload") {
      // A reload that ignores the cache would also leave out the page's service worker.
      await session.send("Network.clearBrowserCache");
      session.tell("Page.reload");
    } else if (report[0] === "stop") session.tell("Page.stopLoading");
    else if (report[0] === "edit") page.edit(report[1]);
    else if (report[0] === "compose") {
      const [, text] = report;
      session.tell("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
    } else if (report[0] === "insert") {
      acted();
      session.tell("Input.insertText", { text: report[1] });
    } else if (report[0] === "key") {
      acted();
      session.tell("Input.dispatchKeyEvent", report[1]);
    } else if (report[0] === "mouse") {
      const [, event] = report;
      if (event.type === "mousePressed") acted();
      guest.pointer = event;
      session.tell("Input.dispatchMouseEvent", { ...event, x: event.x * size.scale, y: event.y * size.scale });
    } else if (report[0] === "focus") {
      if (report[1]) focused.set(window, page);
      else if (focused.get(window) === page) focused.delete(window);
    }
  }

  return {
    setRules: (partition, next) => void rules.set(partition, next),
    take(window, element, report) {
      if (report[0] === "open") {
        void open(window, element, report[1], report[2]);
        return;
      }
      const guest = [...guests].find((known) => known.window === window && known.element === element);
      if (!guest) return;
      if (report[0] === "close") close(guest);
      else if (report[0] === "load") load(guest, report[1]);
      else if (report[0] === "size") {
        const [, width, height, scale] = report;
        guest.size = { width, height, scale };
        if (guest.state.id) void resize(guest).catch(() => {}); // it is closing
      } else void act(guest, report).catch(() => {}); // it is closing
    },
    clear(window) {
      for (const guest of guests) if (guest.window === window) close(guest);
    },
    focusedIn(window) {
      const page = focused.get(window);
      return page?.alive ? page : null;
    },
    pages: () => [...guests].map(({ page }) => page),
    elementOf: (page) => [...guests].find((guest) => guest.page === page)?.element ?? null,
    async browsers() {
      const all = await Promise.allSettled(browsers.values());
      return all.flatMap((result) => (result.status === "fulfilled" ? [result.value] : []));
    },
    async closeAll() {
      // Closed first, the guests don't report the end of their browser as a crash.
      for (const guest of guests) close(guest);
      await Promise.all((await this.browsers()).map((browser) => browser.close()));
      await Promise.all(endings);
    },
  };
}

/** Hides the token in the address of a guest's blank first page, by which `open` has found it. */
function withoutToken(text: string): string {
  return text.replace(/^about:blank#g\d+$/, "about:blank");
}

/** The folder's name has this process's number, so that a later run can remove what a killed one has left. */
function temporaryProfile(root: boolean): string {
  // Root's own temporary folder may be closed to the user who runs the browser.
  const parent = root ? "/tmp" : tmpdir();
  const start = "ostrel-guests-";
  for (const name of readdirSync(parent)) {
    const pid = name.startsWith(start) ? Number(/^\d+(?=-)/.exec(name.slice(start.length))?.[0]) : 0;
    if (!pid || isRunning(pid)) continue;
    rm(join(parent, name), { recursive: true, force: true }).catch(() => {}); // it is another user's
  }
  return mkdtempSync(join(parent, `${start}${process.pid}-`));
}

/** The system's user "nobody", who runs the guests' browser for root. */
function nobody(profile: string): ProgramUser {
  const entry = /^nobody:[^:]*:(\d+):(\d+):/m.exec(readFileSync("/etc/passwd", "utf8"));
  if (!entry) throw new Error("This machine has no user to run guests");
  const { PATH, LANG } = process.env;
  return { uid: Number(entry[1]), gid: Number(entry[2]), env: { PATH, LANG, HOME: profile } };
}
