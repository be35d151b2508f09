import path from "node:path";
import { pathToFileURL } from "node:url";
import type { Sender } from "@ostrel/shell/port";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type TestClock, testClock } from "../../../app/test/clock";
import { type FakeShell, type FakeWindow, fakeShell, senderOf } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createWindowBindings } from "../ipc/window-binding";
import { type ApplicationWindows, createApplicationWindows } from "./application-windows";
import { sessionListHash } from "./renderer-recovery";
import { windowCloseAction } from "./window-close-policy";

const ASSETS = "/assets";
const ENTRY = pathToFileURL(path.join(ASSETS, "index.html")).href;

let shell: FakeShell;
let windows: ApplicationWindows;
let timers: TestClock;
let recorded: unknown[][];
const flags = { quitting: false, allowClose: false, tray: false };

function start(platform = "linux"): void {
  shell = fakeShell();
  timers = testClock();
  recorded = [];
  const events = hostEvents();
  const trust = createTrustedSenders({ windows: shell.windows, assetDirectory: () => ASSETS });
  windows = createApplicationWindows({
    shell,
    trust,
    events,
    bindings: createWindowBindings({ defaultWorkspace: "/home/me", events }),
    platform,
    assetDirectory: () => ASSETS,
    bridge: { script: "/bridge", environment: () => ({ platform, absent: [] }) },
    version: "1.2.3",
    icon: () => "",
    isQuitting: () => flags.quitting,
    allowWindowClose: () => flags.allowClose,
    isBootComplete: () => true,
    isTrayAvailable: () => flags.tray,
    record: (...event) => recorded.push(event),
    timers,
  });
}

beforeEach(() => {
  Object.assign(flags, { quitting: false, allowClose: false, tray: false });
  for (const level of ["error", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  start();
});
afterEach(() => vi.restoreAllMocks());

async function open(...request: Parameters<ApplicationWindows["createWindow"]>): Promise<FakeWindow> {
  await windows.createWindow(...request);
  const window = shell.opened.at(-1);
  if (!window) throw new Error("no window");
  return window;
}

describe("routes", () => {
  it.each<[string, Parameters<ApplicationWindows["createWindow"]>, string]>([
    ["the first window", [], "#/d/%2Fhome%2Fme"],
    ["blanks, letters and signs", ["/tmp/a b#ä"], "#/d/%2Ftmp%2Fa%20b%23%C3%A4"],
    ["a project", ["/tmp/a", { landing: "project" }], "#/p/%2Ftmp%2Fa"],
    ["a session", ["/tmp/a", { landing: "project", sessionID: "ses_1" }], "#/p/%2Ftmp%2Fa/t/ses_1"],
  ])("%s", async (_name, request, hash) => {
    expect((await open(...request)).page.url).toBe(ENTRY + hash);
  });

  it("opens another window on the workspace of the first", async () => {
    const start = await open();
    await windows.openWindowBeside(start);
    await windows.openWindowBeside(await open("/tmp/a"));
    expect(shell.opened.map(({ page }) => page.url.slice(ENTRY.length))).toEqual([
      "#/d/%2Fhome%2Fme",
      "#/d/%2Fhome%2Fme",
      "#/d/%2Ftmp%2Fa",
      "#/p/%2Ftmp%2Fa",
    ]);
  });

  it("refuses a session id before a window exists", async () => {
    await expect(windows.createWindow("/tmp", { sessionID: "a".repeat(129) })).rejects.toThrow(
      "invalid initial session",
    );
    await expect(windows.createWindow("tmp")).rejects.toThrow("directory must be a non-empty absolute path");
    expect(shell.opened).toEqual([]);
  });
});

describe("what a page may do by itself", () => {
  const main = { mainFrame: true, redirect: false, frameName: "" };
  const frame = { ...main, mainFrame: false };
  const preview = { ...frame, frameName: "ostrel-html-preview" };
  it.each([
    ["its own document", { ...main, url: `${ENTRY}#/home` }, true, []],
    ["the web", { ...main, url: "https://example.com/" }, false, ["openExternal https://example.com/"]],
    ["a mail link", { ...main, url: "mailto:a@example.com" }, false, []],
    ["a file of the disk", { ...main, url: "file:///etc/hostname" }, false, []],
    ["a page in a frame", { ...frame, url: "http://127.0.0.1:4000/" }, true, []],
    ["a file of the disk in a frame", { ...frame, url: "file:///etc/hostname" }, false, []],
    ["a redirect in a frame", { ...frame, redirect: true, url: "https://example.com/" }, false, []],
    ["the preview", { ...preview, url: "about:srcdoc" }, true, []],
    ["the preview on its way out", { ...preview, url: "https://example.com/" }, false, []],
  ])("%s", async (_name, navigation, allowed, calls) => {
    const { page } = await open();
    expect(page.rules?.navigate(navigation)).toBe(allowed);
    expect(shell.calls).toEqual(calls);
  });

  it("opens links for a new window in the system's browser", async () => {
    const { page } = await open();
    for (const url of ["https://example.com/a", "mailto:a@example.com", "file:///etc/hostname"]) page.rules?.open(url);
    expect(shell.calls).toEqual(["openExternal https://example.com/a"]);
  });
});

describe("a page that fails", () => {
  const crash = ({ page }: FakeWindow, reason = "crashed") => page.emit("gone", { reason });
  const recoveryText = ({ page }: FakeWindow) => decodeURIComponent(page.url);

  it("is loaded three times, ever later, then shows a page whose button works once", async () => {
    const window = await open("/tmp/a", { landing: "project", sessionID: "ses_1" });
    const loads: string[] = [];
    const { load } = window.page;
    vi.spyOn(window.page, "load").mockImplementation((url) => {
      loads.push(`${timers.now()} ${url.startsWith("data:") ? "recovery" : url.slice(ENTRY.length)}`);
      return load(url);
    });
    for (let index = 0; index < 4; index += 1) {
      crash(window);
      await timers.advance(1_000);
    }
    // It comes back on the session list, since the session may be what makes it fail.
    const safe = "?recovered#/p/%2Ftmp%2Fa";
    expect(loads).toEqual([`250 ${safe}`, `1500 ${safe}`, `2750 ${safe}`, "3000 recovery"]);
    expect(recoveryText(window)).toContain("界面暂时无法显示");
    expect(recoveryText(window)).toContain("process-gone:crashed");

    const nonce = /reload\("([0-9a-f]{32})"\)/.exec(recoveryText(window))?.[1];
    const reload =
      (change: Partial<Sender>, ...values: unknown[]) =>
      () =>
        windows.handlers.recoveryReload(senderOf(window, change), ...values);
    const refusal = "Invalid renderer recovery request";
    expect(reload({}, "0".repeat(32))).toThrow(refusal);
    expect(reload({}, nonce, 1)).toThrow(refusal);
    expect(reload({ mainFrame: false }, nonce)).toThrow(refusal);
    expect(reload({ url: ENTRY }, nonce)).toThrow(refusal);
    expect(reload({}, nonce)()).toBe(true);
    expect(window.page.url).toBe(ENTRY + safe);
    expect(reload({}, nonce)).toThrow(refusal);
  });

  it("has its row of failures forgotten once it stays up", async () => {
    const window = await open();
    for (let index = 0; index < 6; index += 1) {
      crash(window);
      await timers.advance(6_000);
    }
    expect(window.page.url).toBe(`${ENTRY}?recovered#/d/%2Fhome%2Fme`);
    expect(recorded.at(-1)).toMatchObject(["renderer.crash", "NONE", { result: "recovered" }]);
  });

  it("is left alone when it ends as it should, answers in time, or the application quits", async () => {
    const window = await open();
    const load = vi.spyOn(window.page, "load");
    crash(window, "clean-exit");
    window.page.emit("failed", { code: -3, text: "", url: "", mainFrame: true });
    window.page.emit("failed", { code: -6, text: "", url: "", mainFrame: false });
    window.page.emit("hung", undefined);
    await timers.advance(7_000);
    window.page.emit("responsive", undefined);
    await timers.advance(7_000);
    flags.quitting = true;
    crash(window);
    await timers.advance(7_000);
    expect(load).not.toHaveBeenCalled();
  });

  it("is ended and loaded again when it stays hung", async () => {
    const window = await open();
    const load = vi.spyOn(window.page, "load");
    const kill = vi.spyOn(window.page, "kill");
    window.page.emit("hung", undefined);
    await timers.advance(8_249);
    expect(load).not.toHaveBeenCalled();
    await timers.advance(1);
    expect(kill).toHaveBeenCalledBefore(load);
    await timers.advance(20_000);
    expect(load).toHaveBeenCalledOnce();
    expect(recorded).toMatchObject([
      ["renderer.unresponsive", "RENDERER_UNRESPONSIVE", {}],
      ["renderer.crash", "NONE", { result: "recovered" }],
    ]);
  });

  it("is loaded once when it crashes while it hangs", async () => {
    const window = await open();
    const load = vi.spyOn(window.page, "load");
    window.page.emit("hung", undefined);
    crash(window);
    window.page.emit("responsive", undefined);
    await timers.advance(250);
    expect(load).toHaveBeenCalledOnce();
    await timers.advance(20_000);
    expect(load).toHaveBeenCalledOnce();
  });

  describe("while it loads", () => {
    /** Each load waits for the test, which ends it as a shell does. */
    function holdLoads() {
      const loads: { url: string; fail(code: string): void }[] = [];
      const { create } = shell.windows;
      vi.spyOn(shell.windows, "create").mockImplementation((options) => {
        const window = create(options) as FakeWindow;
        window.page.load = (url) =>
          new Promise((_resolve, reject) => {
            loads.push({ url, fail: (code) => reject(Object.assign(new Error(code), { code })) });
          });
        return window;
      });
      return loads;
    }
    const show = ({ page }: FakeWindow, url: string) => {
      page.url = url;
      page.emit("loaded", undefined);
    };

    it("isn't taken for broken when a reload replaces the load, the first one or the recovery button's", async () => {
      const loads = holdLoads();
      const opening = windows.createWindow();
      loads[0]?.fail("ERR_ABORTED");
      const window = (await opening) as FakeWindow;
      show(window, `${ENTRY}#/d/%2Fhome%2Fme`);
      await timers.advance(10_000);
      expect([loads.length, windows.preferredOstrelWindow()]).toEqual([1, window]);
      expect(console.error).not.toHaveBeenCalled();

      for (let index = 0; index < 4; index += 1) {
        crash(window);
        await timers.advance(1_000);
      }
      const recovery = loads.at(-1)?.url ?? "";
      show(window, recovery);
      windows.handlers.recoveryReload(senderOf(window), /reload\("(\w+)"\)/.exec(decodeURIComponent(recovery))?.[1]);
      loads.at(-1)?.fail("ERR_ABORTED");
      await timers.advance(10_000);
      expect(loads).toHaveLength(6);
      expect(loads.at(-1)?.url).toContain(ENTRY);
    });

    it.each(["before", "after"])("is loaded again after a crash whose news comes %s the load's end", async (order) => {
      const loads = holdLoads();
      const opening = windows.createWindow();
      const [window] = shell.opened as [FakeWindow];
      for (let index = 0; index < 4; index += 1) {
        if (order === "before") crash(window);
        loads.at(-1)?.fail("ERR_FAILED");
        if (order === "after") setImmediate(() => crash(window));
        await timers.advance(0);
        await timers.advance(1_000);
      }
      expect(await opening).toBe(window);
      const safe = `${ENTRY}?recovered#/d/%2Fhome%2Fme`;
      expect(loads.map(({ url }) => url.replace(/^data:.*/s, "recovery")).slice(1)).toEqual([
        safe,
        safe,
        safe,
        "recovery",
      ]);
    });
  });

  it.each(["before", "after"])(
    "shows the recovery page for a first document whose news comes %s the rejection",
    async (order) => {
      const { create } = shell.windows;
      vi.spyOn(shell.windows, "create").mockImplementation((options) => {
        const window = create(options) as FakeWindow;
        const { load } = window.page;
        vi.spyOn(window.page, "load").mockImplementation(async (url) => {
          if (url.startsWith("data:")) return load(url);
          const tell = () => window.page.emit("failed", { code: -6, text: "ERR_FILE_NOT_FOUND", url, mainFrame: true });
          if (order === "before") tell();
          else setImmediate(tell);
          throw new Error("ERR_FILE_NOT_FOUND");
        });
        return window;
      });
      const window = await open();
      await timers.advance(10_000);
      expect(recoveryText(window)).toContain("initial-load-failed");
      expect(await windows.showPrimaryOstrelWindow()).toBe(true);
      expect(shell.opened).toEqual([window]);
    },
  );
});

it.each([
  ["linux", undefined, undefined],
  ["darwin", "inset", { x: 16, y: 10 }],
  ["win32", "hidden", undefined],
])("has a frame that gives it buttons on %s", async (platform, frame, buttons) => {
  start(platform);
  const { options } = await open();
  expect([options.frame, options.buttons, options.overlay !== undefined]).toEqual([
    frame,
    buttons,
    platform === "win32",
  ]);
});

it.each([
  ["#/p/%2Fa/t/ses_1", "#/p/%2Fa"],
  ["#/d/%2Fa?x", "#/d/%2Fa?x"],
  ["#/home", null],
  ["", null],
  [undefined, null],
])("brings %s back as %s", (hash, safe) => {
  expect(sessionListHash(hash)).toBe(safe);
});

describe("closing", () => {
  it.each([
    ["linux", false, true, 0, "close"],
    ["win32", false, true, 0, "hide"],
    ["win32", false, false, 0, "close"],
    ["darwin", false, false, 1, "close"],
    ["darwin", false, false, 0, "hide"],
    ["darwin", true, false, 0, "close"],
  ] as const)("%s, quitting %s, tray %s, %s others: %s", (platform, quitting, trayAvailable, others, action) => {
    expect(windowCloseAction({ platform, quitting, trayAvailable, otherVisibleOstrelWindows: others })).toBe(action);
  });

  it("hides the last window of a Mac, once it has left full screen, and brings the same one back", async () => {
    start("darwin");
    const first = await open();
    const second = await open();
    first.close();
    expect(first.alive).toBe(false);
    second.setState({ fullscreen: true });
    second.close();
    expect(second.state.visible).toBe(true);
    second.setState({ fullscreen: false });
    expect([second.alive, second.state.visible]).toEqual([true, false]);
    await windows.showPrimaryOstrelWindow();
    expect(second.state.visible).toBe(true);
    flags.allowClose = true;
    second.close();
    expect(second.alive).toBe(false);
  });

  it("tells a page of its window's new state, once for each change", async () => {
    const window = await open();
    window.setState({ maximized: true });
    window.setState({ width: 800 });
    window.setState({ fullscreen: true });
    expect(window.page.sent).toEqual([
      ["ostrel:window-state", { maximized: true, fullscreen: false }],
      ["ostrel:window-state", { maximized: true, fullscreen: true }],
    ]);
  });
});
