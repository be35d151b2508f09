import { EventEmitter } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrowserWindow, Session, WebContents } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { openElectronShell } from "../src/electron/adapter";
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

test("a window has the system's frame and buttons, unless it asks for another", () => {
  const made: object[] = [];
  class Native extends EventEmitter {
    readonly webContents = contentsOf();
    constructor(options: object) {
      super();
      made.push(options);
    }
    setMenuBarVisibility() {}
  }
  const open = (frame?: "inset") =>
    createWindow(
      Native as unknown as typeof BrowserWindow,
      { width: 9, height: 9, title: "", ...(frame && { frame }) },
      () => null,
    );
  open();
  open("inset");
  expect(made).toMatchObject([
    { frame: true, titleBarStyle: "default" },
    { frame: true, titleBarStyle: "hiddenInset" },
  ]);
});

const electron = vi.hoisted(() => ({
  sessions: new Map<string, object>(),
  paths: [] as string[][],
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
      webRequest: { onBeforeRequest: (_filter: object, handler: unknown) => (session.asks["file"] = handler) },
      flushStorageData: () => (electron.flushed += 1),
    });
    electron.sessions.set(name, session);
    return session;
  };
  const others = ["clipboard", "dialog", "ipcMain", "nativeImage", "nativeTheme", "webContents"];
  return {
    ...Object.fromEntries(others.map((name) => [name, {}])),
    app: Object.assign(new EventEmitter(), {
      commandLine: { appendSwitch() {} },
      whenReady: async () => {},
      setPath: (...path: string[]) => electron.paths.push(path),
      getPath: (name: string) => electron.paths.findLast((path) => path[0] === name)?.[1],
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
      show() {}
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

test("the system isn't asked about notices before there is one", async () => {
  const shell = await openElectronShell();
  await shell.app.ready();
  expect(electron.askedForNotices).toBe(0);
  shell.notifications?.show({ title: "Done", body: "" });
  expect(electron.askedForNotices).toBe(1);
});

test("Ctrl and + zoom in without Shift", async () => {
  const { menus } = await openElectronShell();
  menus.build([{ role: "zoomIn" }, { role: "zoomOut" }]);
  expect(electron.keys).toEqual([undefined, undefined, "CommandOrControl+="]);
});
