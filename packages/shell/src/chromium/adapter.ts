import { readFileSync, realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import { claimFolder } from "../folder-claims";
import type { Shell, Window } from "../port";
import { createApp, downloadsFolder } from "./app";
import {
  createClipboard,
  createDialogs,
  createNotifications,
  createSystem,
  createTheme,
  showErrorBox,
} from "./desktop";
import { findBrowser } from "./find.mjs";
import { createGuests } from "./guests";
import { createMenus } from "./menus";
import { createMessageRouter } from "./messages";
import type { DrivenPage, PageScripts } from "./pages";
import { isTestRun, openTestChannel } from "./test-channel";
import { createWindows, type DrivenWindow, type Machine } from "./windows";

const NO_BROWSER =
  "Ostrel needs Chromium, Google Chrome or Microsoft Edge; Ubuntu's Chromium snap can't run it. " +
  "Install one, or set OSTREL_BROWSER to a browser's program.";
const OTHER_BROWSER =
  "To use another browser, as where a company's policy forbids remote debugging, set OSTREL_BROWSER to its program.";

export async function openChromiumShell(env: NodeJS.ProcessEnv = process.env): Promise<Shell> {
  const entry = realpathSync(process.argv[1] ?? process.cwd());
  const display = process.platform !== "linux" || Boolean(env["DISPLAY"] || env["WAYLAND_DISPLAY"]);
  const testRun = isTestRun(env);
  const found = findBrowser(env);
  const machine: Machine = {
    program: found ?? "",
    headless: !display,
    testRun,
    root: process.getuid?.() === 0,
    wayland: env["XDG_SESSION_TYPE"] === "wayland",
  };

  const scripts = pageScripts(dirname(entry));
  const messages = createMessageRouter();
  const menus = createMenus({
    quit: () => app.quit(),
    driven,
    focusedIn: (window) => guests.focusedIn(window) ?? window.page,
    elementOf: (page) => guests.elementOf(page),
    shareShortcuts() {
      for (const window of windows.all()) window.page.tell("shortcuts", menus.shortcuts);
    },
  });
  const theme = createTheme((source) => {
    for (const window of windows.all()) setColours(window.page, source);
  });
  // A guest's browser has no display to take its colours from.
  const setGuestColours = (page: DrivenPage) => setColours(page, theme.dark ? "dark" : "light");
  theme.on("change", () => guests.pages().forEach(setGuestColours));
  /** The number of this run's profiles: above 1 if another run of the application was using the first ones. */
  let run = 1;
  /**
   * The application is quitting, and its browser still writes down what the pages have stored. Meanwhile another run
   * waits for this profile instead of taking the next one.
   */
  let isEnding = false;
  const profileFolder = (name: string) => join(app.dataFolder, run === 1 ? name : `${name}-${run}`);
  const windows = createWindows({
    machine,
    name: () => app.name,
    async takeProfile() {
      for (run = 1; ; run += 1) {
        const folder = profileFolder("browser");
        const claim = await claimFolder(folder, undefined, () => isEnding || windows.all().length === 0);
        if (!claim) continue;
        if (run > 1) console.log("Ostrel runs already: this run has projects and settings of its own.");
        return { folder, release: () => void claim.close() };
      }
    },
    downloads: downloadsFolder(env),
    scripts,
    messages,
    heard(window, report) {
      if (report[0] === "theme") theme.note(report[1]);
      else if (report[0] === "chosen") menus.closed(report[1], report[2]);
      else if (report[0] === "shortcut") menus.runShortcut(window, report[1]);
      else if (report[0] === "guest") guests.take(window, report[1], report[2]);
      else if (report[0] === "menu-bar") menus.openApplicationMenu(window);
    },
    ready(window) {
      // The elements of its guests have gone with the old document.
      guests.clear(window);
      window.page.tell("shortcuts", menus.shortcuts);
    },
    opened(window) {
      window.on("closed", () => guests.clear(window));
      if (theme.source) setColours(window.page, theme.source);
    },
    started: (browser, folder) => void test?.reportAddress(browser, folder, false),
    failed(error) {
      process.exitCode = 1;
      const reason = error instanceof Error ? error.message : String(error);
      app.errorBox("Ostrel can't open a window", `${machine.program}: ${reason}\n${OTHER_BROWSER}`);
    },
    allClosed() {
      void guests.closeAll();
      app.allClosed();
    },
  });
  const clipboard = createClipboard(() => {
    // Pages without a file, as those of the small windows, can't reach the clipboard.
    const able = windows.all().filter(({ page }) => page.url.startsWith("file:"));
    return (able.find(({ state }) => state.focused) ?? able.at(-1))?.page;
  });

  const app = createApp({
    entry,
    env,
    async prepare() {
      if (!found) throw new Error(NO_BROWSER);
    },
    async closeWindows() {
      isEnding = true;
      await Promise.all([windows.closeAll(), guests.closeAll()]);
    },
    browsers: async () => [
      ...[await windows.browser()].filter((browser) => browser !== null),
      ...(await guests.browsers()),
    ],
    errorBox: (title, text) => showErrorBox(title, text, display && !testRun),
    ...(testRun && { relaunch: () => test?.say({ shellTest: "relaunch" }) }),
  });

  function driven(window: Window): DrivenWindow {
    const found = windows.all().find((candidate) => candidate === window);
    if (!found) throw new Error("The window is gone");
    return found;
  }
  const focusedWindow = () => windows.all().find(({ state }) => state.focused);
  const windowOf = (page: number) => {
    const window = windows.all().find((candidate) => candidate.page.id === page);
    if (!window) throw new Error(`There is no window with the page ${page}`);
    return window;
  };
  const test = testRun
    ? openTestChannel({
        focus: async (page) => windows.focus(page === null ? null : windowOf(page).page),
        menu: async () => menus.labels(),
        choose: async (...labels) => menus.choose(labels, focusedWindow() ?? windows.all().at(-1)),
        close: async (page) => windowOf(page).close(),
        crash: async (page) => (await windowOf(page).page.session).tell("Page.crash"),
        launchAgain: app.launchAgain,
        quit: app.quit,
      })
    : null;
  const dialogs = test?.dialogs ?? (display ? createDialogs() : undefined);
  const guests = createGuests({
    machine,
    folder: () => profileFolder("guests"),
    scripts,
    messages,
    clipboard,
    dialogs,
    mainBrowser: windows.browser,
    opened: setGuestColours,
    started: (browser, folder) => void test?.reportAddress(browser, folder, true),
  });
  const notifications = test?.notifications ?? (display ? await createNotifications(() => app.name) : undefined);

  return {
    app,
    windows: {
      create: windows.create,
      all: windows.all,
      focusedPage() {
        const window = focusedWindow();
        return window ? (guests.focusedIn(window) ?? window.page) : null;
      },
    },
    messages,
    menus,
    guests,
    clipboard,
    theme,
    system: createSystem(),
    ...(dialogs && { dialogs }),
    ...(notifications && { notifications }),
  };
}

/** Both scripts are built beside the host's main file. */
function pageScripts(folder: string): PageScripts {
  const read = (name: string) => readFileSync(join(folder, `${name}.chromium.js`), "utf8");
  return { own: read("own-world"), main: read("main-world") };
}

function setColours(page: DrivenPage, value: "light" | "dark" | null): void {
  const features = [{ name: "prefers-color-scheme", value: value ?? "" }];
  page.whenOpen((session) => session.tell("Emulation.setEmulatedMedia", { features }));
}
