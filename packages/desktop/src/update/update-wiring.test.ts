import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { fakeShell, freshFolder } from "../../test/fake-shell";
import { fakeUpdater } from "../../test/fake-updater";
import type { EngineHost } from "../engine/engine-host";
import { createEngineState } from "../engine/engine-state";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { createUpdateWiring } from "./update-wiring";

const FEED = { OSTREL_FULL_OTA_BASE_URL: "https://feed.test" };

function setUp(
  folder: string,
  options: { packaged?: boolean; platform?: string; env?: Record<string, string>; hasUpdater?: boolean } = {},
) {
  const { packaged = true, platform = "win32", env = {}, hasUpdater = true } = options;
  const shell = fakeShell({ packaged, appData: folder });
  const updater = fakeUpdater();
  const state = createEngineState();
  const wiring = createUpdateWiring({
    updater: () => (hasUpdater ? updater : undefined),
    app: shell.app,
    platform,
    arch: "x64",
    version: "1.0.0",
    dataFolder: folder,
    env,
    trust: createTrustedSenders({ windows: shell.windows, assetDirectory: () => folder }),
    engine: { state, ensureEngineReady: async () => {} } satisfies Pick<EngineHost, "state" | "ensureEngineReady">,
    updateToken: "token",
    async installUpdate() {
      updater.quitAndInstall(true, true);
    },
    onInstallFailure() {},
    onStateSent() {},
  });
  return { wiring, updater };
}

describe("where no update can be installed", () => {
  it.each([
    [{ packaged: false }, "unpackaged"],
    [{ platform: "linux", hasUpdater: false }, "platform"],
    [{ env: { OSTREL_UPDATE_MODE: "off" } }, "disabled"],
    [{}, "disabled"],
  ])("%o says so", async (options, reason) => {
    using folder = freshFolder();
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const { wiring } = setUp(folder.path, options);
    expect(() => wiring.handlers.getUpdateState()).toThrow("Updater is unavailable");
    expect(wiring.status()).toBeNull();
    await wiring.connect();
    expect(wiring.handlers.getUpdateState()).toEqual({ status: "unsupported", reason });
    const beta = { enabled: false, eligible: false, status: "unsupported" };
    expect(await wiring.handlers.getUpdateBetaState()).toEqual(beta);
    await expect(wiring.handlers.checkForUpdate()).rejects.toMatchObject({ code: "UPDATER_UNSUPPORTED" });
    expect(wiring.handlers.confirmUpdateBoot()).toBe(false);
    wiring.dispose();
  });
});

it("brings an update from the check to the installer, and keeps the stored choice", async () => {
  using folder = freshFolder();
  const file = path.join(folder.path, "ostrel.settings.updates.v1.json");
  writeFileSync(file, JSON.stringify({ version: 1, receiveBetaUpdates: true, account: "a".repeat(64) }));
  const { wiring, updater } = setUp(folder.path, { env: FEED });
  await wiring.connect();
  await wiring.handlers.checkForUpdate();
  expect(updater).toMatchObject({ feed: { url: "https://feed.test/" }, channel: "latest", allowDowngrade: false });
  const download = wiring.handlers.downloadUpdate();
  await expect.poll(() => updater.calls).toContain("download");
  updater.emit("update-downloaded", { version: "1.1.0" });
  updater.finish();
  await download;
  await wiring.handlers.installUpdate();
  expect(updater.calls).toEqual(["check", "download", "install"]);

  // The engine of this run wasn't started by the host: it has no say in beta updates.
  expect(await wiring.handlers.getUpdateBetaState()).toMatchObject({ enabled: true, status: "unsupported" });
  wiring.dispose();
  expect(updater.allow("https://feed.test/latest.yml")).toBe(false);
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject({ receiveBetaUpdates: true });
  expect(readdirSync(folder.path)).toEqual(["ostrel.settings.updates.v1.json"]);
});

describe("the simulation", () => {
  afterEach(() => void vi.useRealTimers());

  it("goes the whole way without a network", async () => {
    vi.useFakeTimers();
    using folder = freshFolder();
    const env = { OSTREL_DISABLE_AUTO_UPDATE: "1", OSTREL_E2E_UPDATER: "khjhdizm-lvpsvgv-j5" };
    const { wiring, updater } = setUp(folder.path, { platform: "darwin", env });
    await wiring.connect();
    await wiring.handlers.checkForUpdate();
    expect(wiring.handlers.getUpdateState()).toMatchObject({ status: "available", version: "0.2.1" });
    const download = wiring.handlers.downloadUpdate();
    await vi.advanceTimersByTimeAsync(4_800);
    await download;
    await wiring.handlers.installUpdate();
    expect(wiring.handlers.getUpdateState().status).toBe("downloaded");
    expect(wiring.simulationHandlers?.getE2EUpdateProbe()).toEqual({ check: 1, download: 1, install: 1 });
    expect(() => wiring.simulationHandlers?.setE2EUpdateState({}, "x")).toThrow("unsupported updater E2E transition");
    expect(updater.calls).toEqual([]);
  });
});
