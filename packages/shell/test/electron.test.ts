import { EventEmitter } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrowserWindow, Session, WebContents } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { openElectronShell } from "../src/electron/adapter";
import { leaveAppImage } from "../src/electron/app-image";
import { pageOf } from "../src/electron/pages";
import { createWindow } from "../src/electron/windows";

// What the adapter decides by itself. Its objects stand here without Electron: they tell the same events in the same order.

const contentsOf = (members: object = {}) =>
  Object.assign(new EventEmitter(), { id: 1, setWindowOpenHandler() {}, ...members }) as unknown as WebContents &
    EventEmitter;

const navigate = (contents: EventEmitter, url: string) =>
  contents.emit("did-start-navigation", { url, isMainFrame: true, isSameDocument: false });

test("an error page doesn't count as loaded, the document after it does", () => {
  const contents = contentsOf();
  const steps: string[] = [];
  const page = pageOf(contents);
  page.on("loaded", () => steps.push("loaded"));
  page.on("failed", ({ code, mainFrame }) => steps.push(`failed ${code}${mainFrame ? "" : " in a frame"}`));
  const fail = (code: number, mainFrame = true) => contents.emit("did-fail-load", {}, code, "", "file:///a", mainFrame);

  navigate(contents, "file:///a");
  fail(-6);
  contents.emit("did-finish-load");
  contents.emit("did-start-navigation", { url: "file:///a#b", isMainFrame: true, isSameDocument: true });
  contents.emit("did-finish-load");
  navigate(contents, "file:///b");
  fail(-3); // given up for the next one, while the document that stands goes on
  fail(-105, false);
  contents.emit("did-finish-load");
  expect(steps).toEqual(["failed -6", "failed -3", "failed -105 in a frame", "loaded"]);
});

test("a page that warns of unsaved words can be left", () => {
  const contents = contentsOf();
  pageOf(contents);
  const preventDefault = vi.fn();
  contents.emit("will-prevent-unload", { preventDefault });
  expect(preventDefault).toHaveBeenCalled();
});

test("a frame is known by its first name, also in its next process", () => {
  const contents = contentsOf();
  const names: string[] = [];
  pageOf(contents).guard({ open() {}, navigate: ({ frameName }) => names.push(frameName) > 0 });
  const frame = { frameTreeNodeId: 7, name: "preview" };
  contents.emit("frame-created", {}, { frame });
  contents.emit("frame-created", {}, { frame: { ...frame, name: "other" } });
  contents.emit("will-frame-navigate", { url: "https://example.com/", isMainFrame: false, frame });
  expect(names).toEqual(["preview"]);
});

/** Opens a window over a small object in the place of Electron's own. */
function openWindow(members: object = {}, create = createWindow, frame?: "inset") {
  let given = {};
  const native = Object.assign(new EventEmitter(), {
    webContents: contentsOf(),
    setMenuBarVisibility() {},
    ...members,
  });
  function make(options: object) {
    given = options;
    return native;
  }
  const options = { width: 9, height: 9, title: "", ...(frame && { frame }) };
  const window = create(make as unknown as typeof BrowserWindow, options, () => null);
  return { window, native, given };
}

test("a window has the system's frame and buttons, unless it asks for another", () => {
  expect(openWindow().given).toMatchObject({ frame: true, titleBarStyle: "default" });
  expect(openWindow({}, createWindow, "inset").given).toMatchObject({ frame: true, titleBarStyle: "hiddenInset" });
});

test("a Mac's window on its way out of full screen is still in it", async () => {
  vi.resetModules();
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  onTestFinished(() => platform.mockRestore());
  const onMac = await import("../src/electron/windows");
  const no = () => false;
  const state = { isVisible: no, isFocused: no, isMinimized: no, isMaximized: no, isFullScreen: no };
  const { window, native } = openWindow({ ...state, getContentBounds: () => ({}) }, onMac.createWindow);
  const seen: boolean[] = [];
  window.on("state", ({ fullscreen }) => seen.push(fullscreen));
  for (const event of ["enter-full-screen", "resize", "leave-full-screen"]) native.emit(event);
  expect(seen).toEqual([true, true, false]);
});

test("the menu's keys mean a guest only while the user is in it", () => {
  const { window, native } = openWindow();
  window.on("guest", () => {});
  const agent = { getUserAgent: () => "", setUserAgent() {} };
  const guest = contentsOf({ ...agent, isFocused: () => true, focusedFrame: null });
  native.webContents.emit("did-attach-webview", {}, guest);
  expect(guest.isFocused()).toBe(false);
  Object.assign(guest, { focusedFrame: {} });
  expect(guest.isFocused()).toBe(true);
});

const electron = vi.hoisted(() => ({
  sessions: new Map<string, object>(),
  paths: [] as string[][],
  notice: undefined as { emit(event: string, details?: object): void } | undefined,
  flushed: 0,
  askedForNotices: 0,
  /** Shortcuts of the last menu */
  keys: [] as (string | undefined)[],
}));
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  const fromPartition = (name: string) => {
    const session = Object.assign(new EventEmitter(), {
      asks: { check: null, request: null, file: null } as Record<string, unknown>,
      setPermissionCheckHandler: (handler: unknown) => (session.asks["check"] = handler),
      setPermissionRequestHandler: (handler: unknown) => (session.asks["request"] = handler),
      webRequest: {
        onBeforeRequest: (_filter: object, handler: unknown) => (session.asks["file"] = handler),
        onHeadersReceived: (handler: unknown) => (session.asks["headers"] = handler),
      },
      flushStorageData: () => (electron.flushed += 1),
      setProxy: () => new Promise(() => {}), // no window waits for it
      protocol: { handle() {} },
    });
    electron.sessions.set(name, session);
    return session;
  };
  const others = ["clipboard", "dialog", "ipcMain", "nativeImage", "nativeTheme", "webContents"];
  const shell = { openPath: () => new Promise(() => {}) };
  return {
    ...Object.fromEntries(others.map((name) => [name, {}])),
    shell,
    app: Object.assign(new EventEmitter(), {
      commandLine: { appendSwitch() {} },
      whenReady: async () => {},
      setPath: (...path: string[]) => electron.paths.push(path),
      getPath(name: string) {
        if (name === "downloads") throw new Error("Failed to get 'downloads' path");
        return electron.paths.findLast((path) => path[0] === name)?.[1];
      },
    }),
    BrowserWindow: class extends EventEmitter {
      readonly webContents = Object.assign(new EventEmitter(), { setWindowOpenHandler() {} });
      destroy = () => this.emit("closed");
    },
    Menu: {
      buildFromTemplate(items: { role?: string; accelerator?: string }[]) {
        electron.keys = items.map(({ accelerator }) => accelerator);
        // Electron writes the role in small letters.
        const made = items.map((item) => ({ ...item, role: item.role?.toLowerCase() }));
        return { items: made, append: ({ accelerator }: { accelerator: string }) => electron.keys.push(accelerator) };
      },
    },
    MenuItem: class {
      constructor(options: object) {
        Object.assign(this, options);
      }
    },
    session: { defaultSession: fromPartition("own"), fromPartition },
    Notification: class extends EventEmitter {
      static isSupported() {
        electron.askedForNotices += 1;
        return true;
      }
      show() {
        electron.notice = this;
      }
    },
  };
});

test("pages and guests get no more than they need", async () => {
  const shell = await openElectronShell();
  await shell.app.ready();
  shell.guests.setRules("guests", { download: () => null });
  type Asks = {
    check: NonNullable<Parameters<Session["setPermissionCheckHandler"]>[0]>;
    request: NonNullable<Parameters<Session["setPermissionRequestHandler"]>[0]>;
    file: (request: { url: string; resourceType: string }, answer: (value: { cancel: boolean }) => void) => void;
  };
  const allowed = (name: string) => {
    const { asks } = electron.sessions.get(name) as { asks: Asks };
    const granted: string[] = [];
    for (const permission of ["clipboard-read", "clipboard-sanitized-write", "media", "openExternal"] as const) {
      asks.request(contentsOf(), permission, (yes) => yes && granted.push(permission), {} as never);
      expect(asks.check(null, permission, "", {} as never)).toBe(granted.includes(permission));
    }
    const request = { url: "file:///etc/hostname", resourceType: "image" };
    asks.file(request, ({ cancel }) => cancel || granted.push("files"));
    asks.file({ ...request, resourceType: "mainFrame" }, ({ cancel }) => cancel || granted.push("documents"));
    return granted;
  };
  // A document of the application's own has passed the guard.
  expect(allowed("own")).toEqual(["clipboard-read", "clipboard-sanitized-write", "documents"]);
  expect(allowed("guests")).toEqual([]);
});

test("Electron's fetch can read what any server answers, and a redirect keeps its address", async () => {
  await (await openElectronShell()).app.ready();
  const { asks } = electron.sessions.get("web") as { asks: { headers: (got: object, answer: unknown) => void } };
  const answer = vi.fn();
  asks.headers({ responseHeaders: { date: ["now"], location: ["/图 1.png"] }, statusCode: 302 }, answer);
  asks.headers({ statusCode: 999 }, answer);
  expect(answer.mock.calls).toEqual([
    [{ responseHeaders: { date: ["now"], location: ["/%E5%9B%BE 1.png"] }, statusLine: "HTTP/1.1 302" }],
    [{ responseHeaders: {}, statusLine: "HTTP/1.1 599" }],
  ]);
});

test("a file is wanted when a click before it asked for a window, and when it is the PDF on show", async () => {
  const { guests } = await openElectronShell();
  const wanted: string[] = [];
  guests.setRules("files", {
    download({ url, gesture }) {
      if (gesture) wanted.push(url);
      return null;
    },
  });
  const guest = contentsOf({ mainFrame: { url: "https://example.com/a.pdf" } });
  pageOf(guest);
  const offer = (name: string) => {
    const item = { once() {}, getURL: () => `https://example.com/${name}`, getFilename: () => name };
    const session = electron.sessions.get("files") as EventEmitter;
    session.emit("will-download", { preventDefault() {} }, { ...item, hasUserGesture: () => false }, guest);
  };
  offer("by-itself.zip");
  offer("a.pdf");
  guest.emit("input-event", {}, { type: "mouseDown" });
  offer("clicked.zip");
  expect(wanted).toEqual(["https://example.com/a.pdf", "https://example.com/clicked.zip"]);
});

test("the data folder is there before Electron hears of it, and a second run gets a profile of its own", async () => {
  const root = mkdtempSync(join(tmpdir(), "ostrel-shell-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const folder = join(root, "first", "start");
  const start = async () => {
    electron.paths.length = 0;
    const { app } = await openElectronShell();
    app.setDataFolder(folder);
    expect(existsSync(folder)).toBe(true);
    await app.takeProfile?.();
    return electron.paths;
  };
  expect(await start()).toEqual([["userData", folder]]);
  expect(await start()).toEqual([
    ["userData", folder],
    ["sessionData", join(folder, "electron-2")],
  ]);
});

test("what the pages keep is written to disk while a window is open, and once more when one closes", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { windows } = await openElectronShell();
  const [first, second] = [1, 2].map(() => windows.create({ width: 9, height: 9, title: "" }));
  const flushedIn = (ms: number) => {
    const before = electron.flushed;
    vi.advanceTimersByTime(ms);
    return electron.flushed - before;
  };
  expect(flushedIn(2000)).toBeGreaterThan(0);
  first?.destroy();
  expect(flushedIn(2000)).toBeGreaterThan(0);
  const before = electron.flushed;
  second?.destroy();
  expect(electron.flushed).toBe(before + 1);
  expect(flushedIn(60_000)).toBe(0);
});

test("a drive that has gone with the folder for downloads keeps nobody from starting", async () => {
  const { app } = await openElectronShell();
  electron.paths.push(["appData", "/data"], ["home", "/home/lin"]);
  expect(app.folders).toMatchObject({ appData: "/data", downloads: "/home/lin" });
});

test("the system isn't asked about notices before there is one", async () => {
  const shell = await openElectronShell();
  await shell.app.ready();
  expect(electron.askedForNotices).toBe(0);
  shell.notifications?.show({ title: "Done", body: "" });
  expect(electron.askedForNotices).toBe(1);
});

test.runIf(process.platform === "linux")("a file counts as opened, though Electron never says so", async () => {
  const { system } = await openElectronShell();
  expect(await system.openPath("/home/lin")).toBe("");
});

test("a notice that nobody has clicked in time is kept: it waits in Windows' notification centre", async () => {
  const { notifications } = await openElectronShell();
  const heard: string[] = [];
  notifications?.show({ title: "Done", body: "", clicked: () => heard.push("click"), ended: () => heard.push("end") });
  electron.notice?.emit("close", { reason: "timedOut" });
  expect(heard).toEqual([]);
  electron.notice?.emit("click");
  expect(heard).toEqual(["end", "click"]);
});

test("Ctrl and + zoom in without Shift", async () => {
  const { menus } = await openElectronShell();
  menus.build([{ role: "zoomIn" }, { role: "zoomOut" }]);
  expect(electron.keys).toEqual([undefined, undefined, "CommandOrControl+="]);
});

test("what Ostrel starts finds nothing of the AppImage that Ostrel runs from", () => {
  const [image, mount] = ["/home/a/Orvane.AppImage", "/tmp/.mount_OrvaneA1b2c3"];
  const env = {
    APPIMAGE: image,
    APPDIR: mount,
    ARGV0: image,
    OWD: "/home/a",
    PATH: `${mount}:${mount}/usr/sbin:/usr/bin:/bin`,
    LD_LIBRARY_PATH: `${mount}/usr/lib`,
  };
  expect(leaveAppImage(env)).toBe(image);
  expect(env).toEqual({ PATH: "/usr/bin:/bin" });
});
