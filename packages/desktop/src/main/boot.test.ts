import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { CHANNELS } from "@ostrel/protocol/bridge";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { fakeShell, freshFolder } from "../../test/fake-shell";
import { readHostSettings } from "../util/environment";
import { startHost } from "./boot";
import { absentMembers, createChannels } from "./channels";
import { createHost } from "./host";
import { defaultWorkspace } from "./locations";

// The host listens to its process; these belong to the test's own.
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

function setUp(folder: string, options: { pages?: boolean; env?: Record<string, string> } = {}) {
  vi.stubEnv("TMPDIR", folder); // takes the pinned pages along
  writeFileSync(path.join(folder, "package.json"), '{"version":"1.2.3"}');
  if (options.pages ?? true) {
    mkdirSync(path.join(folder, "renderer"));
    writeFileSync(path.join(folder, "renderer", "index.html"), "");
  }
  const shell = fakeShell({ packaged: true, appData: folder });
  const launches = { pending: false, serve: null as (() => void) | null };
  const settings = readHostSettings({ OSTREL_WORKSPACE: "/space//a/../here", ...options.env });
  return { shell, launches, options: { shell, settings, dataFolder: path.join(folder, "data"), hostFolder: folder } };
}

it("opens one window on the default workspace, and serves a second launch that came meanwhile once", async () => {
  using folder = freshFolder();
  const { shell, launches, options } = setUp(folder.path);
  startHost({ ...options, launches });
  launches.pending = true;
  await vi.waitFor(() => expect(launches.serve).not.toBeNull());
  await vi.waitFor(() => expect(shell.opened.map(({ state }) => state.focused)).toEqual([true]));
  const [window] = shell.opened;
  expect(window?.page.url).toMatch(/renderer\/index\.html#\/d\/%2Fspace%2Fhere$/);
  expect(window?.page.url).toContain("/orvane-renderer-"); // the pinned copy

  window?.setState({ visible: false });
  launches.serve?.();
  await vi.waitFor(() => expect(window?.state.visible).toBe(true));
  expect(shell.opened).toHaveLength(1);

  // The quit is held back until everything is put away.
  const quit = { cancelled: false, cancel: () => (quit.cancelled = true) };
  shell.app.emit("before-quit", quit);
  await vi.waitFor(() => expect(shell.calls).toEqual(["quit"]));
  expect(quit.cancelled).toBe(true);
  shell.app.emit("will-quit", undefined);
});

it("tells the user why it can't start, and leaves with status 1", async () => {
  using folder = freshFolder();
  const { shell, launches, options } = setUp(folder.path, { pages: false });
  startHost({ ...options, launches });
  await vi.waitFor(() => expect(shell.calls).toHaveLength(2), { timeout: 3_000 });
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
  await vi.waitFor(() => expect(shell.opened).toHaveLength(1));
  shell.app.emit("before-quit", { cancel() {} });
  await vi.waitFor(() => expect(shell.calls).toEqual(["quit"]));
  abort(new Error("aborted"));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(shell.calls).toEqual(["quit"]);
});

it("refuses an update mode that it doesn't know", async () => {
  using folder = freshFolder();
  vi.stubEnv("OSTREL_UPDATE_MODE", "half");
  const { shell, launches, options } = setUp(folder.path);
  startHost({ ...options, launches });
  await vi.waitFor(() => expect(shell.calls[0]).toContain("invalid OSTREL_UPDATE_MODE: half"), { timeout: 3_000 });
  expect(shell.opened).toEqual([]);
});

it("has one handler for each channel, and tells the bridge what is missing", () => {
  using folder = freshFolder();
  const channels = createChannels(createHost(setUp(folder.path).options));
  const names = channels.map(({ channel }) => channel);
  expect(names).toHaveLength(new Set(names).size);
  expect(names).not.toContain(CHANNELS.getE2EDiagnostics);
  const absent = absentMembers(channels);
  expect(absent).toEqual(expect.arrayContaining(["cloudTaskOperation", "getE2EDiagnostics"]));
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
