import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { CHANNELS } from "@ostrel/protocol/bridge";
import type { Updater } from "@ostrel/shell/port";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { fakeEngine } from "../../test/fake-engine";
import { fakeShell, freshFolder } from "../../test/fake-shell";
import { fakeUpdater } from "../../test/fake-updater";
import { readHostSettings } from "../util/environment";
import { quietTimers } from "../util/timers";
import { startHost } from "./boot";
import { absentMembers, createChannels } from "./channels";
import { createHost } from "./host";
import { defaultWorkspace } from "./locations";

// The host adds listeners for these to the process of the tests: they are removed after each test.
const SIGNALS = ["SIGTERM", "SIGINT", "SIGHUP", "uncaughtException", "unhandledRejection", "exit"];
let before: Map<string, Set<unknown>>;
beforeEach(() => {
  before = new Map(SIGNALS.map((name) => [name, new Set(process.listeners(name as "exit"))]));
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(() => {
  for (const name of SIGNALS) {
    for (const listener of process.listeners(name as "exit")) {
      if (!before.get(name)?.has(listener)) process.off(name, listener);
    }
  }
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

function setUp(folder: string, options: { pages?: boolean; env?: Record<string, string>; updater?: Updater } = {}) {
  vi.stubEnv("TMPDIR", folder); // takes the pinned pages along
  writeFileSync(path.join(folder, "package.json"), '{"version":"1.2.3"}');
  if (options.pages ?? true) {
    mkdirSync(path.join(folder, "renderer"));
    writeFileSync(path.join(folder, "renderer", "index.html"), "");
  }
  const shell = fakeShell({ packaged: true, appData: folder, ...(options.updater && { updater: options.updater }) });
  const launches = { pending: false, serve: null as (() => void) | null };
  const settings = readHostSettings({ OSTREL_WORKSPACE: "/space//a/../here", ...options.env });
  return { shell, launches, options: { shell, settings, dataFolder: path.join(folder, "data"), hostFolder: folder } };
}

it("opens one window on the default workspace, and serves a second launch that came meanwhile once", async () => {
  using folder = freshFolder();
  const { shell, launches, options } = setUp(folder.path);
  startHost({ ...options, launches });
  launches.serve?.();
  await expect.poll(() => shell.opened.map(({ state }) => state.focused)).toEqual([true]);
  const [window] = shell.opened;
  expect(window?.page.url).toMatch(/renderer\/index\.html#\/d\/%2Fspace%2Fhere$/);
  expect(window?.page.url).toContain("/orvane-renderer-"); // the pinned copy

  window?.setState({ visible: false });
  launches.serve?.();
  await expect.poll(() => window?.state.visible).toBe(true);
  expect(shell.opened).toHaveLength(1);

  // The quit is held back until everything is put away.
  const quit = { cancelled: false, cancel: () => (quit.cancelled = true) };
  shell.app.emit("before-quit", quit);
  await expect.poll(() => shell.calls).toEqual(["quit"]);
  expect(quit.cancelled).toBe(true);
  shell.app.emit("will-quit", undefined);
});

it("tells the user why it can't start, and leaves with status 1", async () => {
  using folder = freshFolder();
  const { shell, launches, options } = setUp(folder.path, { pages: false });
  startHost({ ...options, launches });
  await expect.poll(() => shell.calls).toHaveLength(2);
  expect(shell.calls[0]).toMatch(
    /^errorBox Orvane 启动失败\nOrvane 启动失败\n\nError: ENOENT[\s\S]+故障编号：[0-9a-f-]{36}\n\n错误详情已复制/,
  );
  expect(shell.calls[1]).toBe("exit 1");
});

it("calls it no failure when the user quits while the first page loads", async () => {
  using folder = freshFolder();
  const { shell, launches, options } = setUp(folder.path);
  const { create } = shell.windows;
  let abort = (_error: Error) => {};
  shell.windows.create = (wanted) => {
    const window = create(wanted);
    window.page.load = () => new Promise((_resolve, reject) => (abort = reject));
    return window;
  };
  startHost({ ...options, launches });
  await expect.poll(() => shell.opened).toHaveLength(1);
  shell.app.emit("before-quit", { cancel() {} });
  await expect.poll(() => shell.calls).toEqual(["quit"]);
  abort(new Error("aborted"));
  await expect.poll(() => shell.opened).toEqual([]);
  await new Promise(setImmediate);
  expect(console.error).not.toHaveBeenCalledWith("boot failed:", expect.anything());
  expect(shell.calls).toEqual(["quit"]);
});

it("refuses an update mode that it doesn't know", async () => {
  using folder = freshFolder();
  vi.stubEnv("OSTREL_UPDATE_MODE", "half");
  const { shell, launches, options } = setUp(folder.path);
  startHost({ ...options, launches });
  await expect.poll(() => shell.calls[0]).toContain("invalid OSTREL_UPDATE_MODE: half");
  expect(shell.opened).toEqual([]);
});

/** A booted application with a small engine of its own. `ask` is its window's page. */
async function running(folder: string, updater?: Updater) {
  const { shell, launches, options } = setUp(folder, updater ? { updater } : {});
  const engines = path.join(folder, "resources", "engine");
  mkdirSync(engines, { recursive: true });
  fakeEngine(engines);
  startHost({ ...options, launches });
  onTestFinished(() => shell.app.emit("will-quit", undefined));
  await expect.poll(() => shell.opened[0]?.page.url).toContain("/index.html");
  const [window] = shell.opened;
  if (!window) throw new Error("no window");
  const ask = (member: keyof typeof CHANNELS, ...values: unknown[]) =>
    shell.invoke(window, CHANNELS[member], ...values);
  return { shell, window, launches, ask };
}

it("comes back when activated without a window in sight, and quits after the last one unless it has a dock", async () => {
  using folder = freshFolder();
  const { shell, window } = await running(folder.path);
  window.setState({ visible: false });
  shell.app.emit("activate", undefined);
  await expect.poll(() => shell.opened.map(({ state }) => state.visible)).toEqual([true]);
  Object.assign(shell.app, { hasDock: true });
  shell.app.emit("all-closed", undefined);
  expect(shell.calls).toEqual([]);
  Object.assign(shell.app, { hasDock: false });
  shell.app.emit("all-closed", undefined);
  expect(shell.calls).toEqual(["quit"]);
});

it("comes back when it is wanted while it quits, and opens no window meanwhile", async () => {
  using folder = freshFolder();
  const { shell, window, launches, ask } = await running(folder.path);
  window.setState({ visible: false });
  shell.app.emit("before-quit", { cancel() {} });
  launches.serve?.();
  shell.app.emit("activate", undefined);
  launches.serve?.();
  await expect(ask("newWindow")).rejects.toThrow("Ostrel is shutting down");
  await ask("openAbout");
  await expect.poll(() => shell.calls).toEqual(["relaunch", "quit"]);
  expect([shell.opened, window.state.visible]).toEqual([[window], false]);
});

it("asks the engine about its memory for the window's own workspace only", async () => {
  using folder = freshFolder();
  const { ask } = await running(folder.path);
  const stale = "Memory workspace is no longer current";
  const directory = "/space/here";
  await ask("getServer");
  expect(await ask("memorySupport", { directory })).toEqual({ support: "ready", defaultOn: false });
  await expect(ask("memorySupport", { directory: "/other" })).rejects.toThrow(stale);
  await expect(ask("memorySupport", { directory, extra: 1 })).rejects.toThrow(stale);
  const overtaken = ask("memorySupport", { directory });
  await ask("setDirectory", "/other");
  await expect(overtaken).rejects.toThrow(stale);
});

describe("an update that the installer refuses", () => {
  async function downloaded(folder: string) {
    vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
    vi.stubEnv("OSTREL_FULL_OTA_BASE_URL", "https://feed.test");
    // Prevents the automatic check: on a slow machine it would come in the middle of this test and forget the download.
    const { after } = quietTimers;
    vi.spyOn(quietTimers, "after").mockImplementation((delayMs, callback) =>
      delayMs === 5_000 ? () => {} : after(delayMs, callback),
    );
    const updater = fakeUpdater();
    const application = await running(folder, updater);
    const { ask } = application;
    await ask("getServer");
    await ask("checkForUpdate");
    const download = ask("downloadUpdate");
    await expect.poll(() => updater.calls).toContain("download");
    updater.emit("update-downloaded", { version: "1.1.0" });
    updater.finish();
    await download;
    return { ...application, updater };
  }

  it("leaves a working application, whose new engine is ended before the next try", async () => {
    using folder = freshFolder();
    const { window, ask, updater } = await downloaded(folder.path);
    await ask("installUpdate");
    expect(await ask("getVersion")).toMatchObject({ engineOwned: false });
    updater.emit("error", new Error("refused"));
    expect(await ask("getUpdateState")).toMatchObject({ status: "error", code: "UPDATER_INSTALL_FAILED" });
    expect(window.page.sent).toContainEqual([CHANNELS.onEngineState, { status: "unavailable" }]);
    await expect(ask("memorySupport", { directory: "/space/here" })).rejects.toThrow("no longer current");
    expect(await ask("getVersion")).toMatchObject({ engine: "unknown", engineOwned: false, engineUrl: null });

    expect(await ask("restartEngine")).toEqual({ ok: true });
    expect(await ask("getServer")).toMatchObject({ directory: "/space/here" });
    expect(await ask("knowledgeCredential", { action: "status" })).toMatchObject({ error: { code: "unsupported" } });
    window.close();
    expect([window.alive, window.state.visible]).toEqual([true, false]); // hidden, not closed
    await ask("installUpdate");
    expect(updater.calls).toEqual(["check", "download", "install", "install"]);
    expect(await ask("getVersion")).toMatchObject({ engineOwned: false });
  });

  it("doesn't swallow a quit that came meanwhile", async () => {
    using folder = freshFolder();
    const { shell, ask, updater } = await downloaded(folder.path);
    updater.quitAndInstall = () => {
      throw new Error("refused");
    };
    const install = ask("installUpdate");
    await new Promise(setImmediate);
    shell.app.emit("before-quit", { cancel() {} });
    await expect(install).rejects.toMatchObject({ code: "UPDATER_INSTALL_FAILED" });
    expect(shell.calls).toEqual(["quit"]);
  });
});

it("has one handler for each channel, and tells the bridge what is missing", () => {
  using folder = freshFolder();
  const channels = createChannels(createHost(setUp(folder.path).options, () => ({ platform: "linux", absent: [] })));
  const names = channels.map(({ channel }) => channel);
  expect(names).toHaveLength(new Set(names).size);
  expect(names).not.toContain(CHANNELS.getE2EDiagnostics);
  const absent = absentMembers(channels);
  expect(absent).toContain("getE2EDiagnostics");
  for (const member of ["getServer", "setDirectory", "onEngineState", "reportDiagnostic"])
    expect(absent).not.toContain(member);
});

it.each([
  [undefined, "/fallback"],
  ["", "/fallback"],
  ["here", "/fallback"],
  ["/a\0", "/fallback"],
  ["/a/../b", "/b"],
])("takes %j as default workspace %s", (configured, expected) => {
  expect(defaultWorkspace(configured, "/fallback")).toBe(expected);
});

it("opens no page on a full disk, since its storage would be emptied", async () => {
  using folder = freshFolder();
  const { shell, launches, options } = setUp(folder.path);
  mkdirSync(options.dataFolder);
  symlinkSync("/dev/full", path.join(options.dataFolder, "room"));
  startHost({ ...options, launches });
  await expect.poll(() => shell.calls.at(-1)).toBe("exit 1");
  expect(shell.calls[0]).toContain(`请处理后重新启动：${options.dataFolder}\nError: ENOSPC`);
  expect(shell.opened).toEqual([]);
});
