import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Updater } from "@ostrel/shell/port";
import { describe, expect, it, vi } from "vitest";
import { fakeShell, freshFolder } from "../../test/fake-shell";
import type { EngineHost } from "../engine/engine-host";
import { createEngineState } from "../engine/engine-state";
import { createTrustedSenders } from "../ipc/trusted-senders";
import { type ControllerParts, type CoordinatorParts, createUpdateWiring, type UpdateLogic } from "./update-wiring";
import type { UpdateOwner } from "./updater-ipc";

const OWNER: UpdateOwner = {
  getState: () => ({ status: "idle", secret: "feed" }),
  checkForUpdates: async () => {},
  downloadUpdate: async () => {},
  cancelDownload: async () => {},
  installUpdate: async () => {},
  scheduleAutomaticCheck() {},
  dispose() {},
};

function setUp(
  folder: string,
  options: { packaged?: boolean; platform?: string; env?: Record<string, string>; withLogic?: boolean } = {},
) {
  const { packaged = true, platform = "win32", env = {}, withLogic = true } = options;
  const shell = fakeShell({ packaged, appData: folder });
  const made: { controller?: ControllerParts; coordinator?: CoordinatorParts } = {};
  let allowed: ((url: string) => boolean) | undefined;
  const updater = {
    setFeedURL: vi.fn(),
    filterRequests: (allow: (url: string) => boolean) => (allowed = allow),
  } as unknown as Updater;
  const logic: UpdateLogic = {
    createUpdaterController(parts) {
      made.controller = parts;
      return OWNER;
    },
    createBetaUpdateCoordinator(parts) {
      made.coordinator = parts;
      return { ...OWNER, allowRequest: (url) => url.startsWith("https://feed.test/") };
    },
    createUpdaterE2EAdapter: () => {
      throw new Error("only on macOS");
    },
    configureFullAppUpdater() {},
    readStableUpdateFeed: async () => ({ provider: "generic", url: "https://feed.test", channel: "latest" }),
    requestOstrelUpdateContext: async (engine) => engine,
  };
  const state = createEngineState();
  const wiring = createUpdateWiring({
    logic: withLogic ? logic : null,
    updater: () => (withLogic ? updater : undefined),
    app: shell.app,
    platform,
    arch: "x64",
    version: "1.0.0",
    dataFolder: folder,
    env,
    trust: createTrustedSenders({ windows: shell.windows, assetDirectory: () => folder }),
    engine: { state, ensureEngineReady: async () => {} } satisfies Pick<EngineHost, "state" | "ensureEngineReady">,
    updateToken: "token",
    installUpdate: async () => {},
    resetFailedInstall: () => true,
    onStateSent() {},
  });
  return { wiring, made, updater, state, allowed: (url: string) => allowed?.(url) };
}

describe("where no update can be installed", () => {
  it.each([
    [{ packaged: false }, "unpackaged"],
    [{ platform: "linux" }, "platform"],
    [{ env: { OSTREL_UPDATE_MODE: "off" } }, "disabled"],
  ])("%o says so", async (options, reason) => {
    using folder = freshFolder();
    const { wiring } = setUp(folder.path, { ...options, withLogic: false });
    expect(() => wiring.handlers.getUpdateState()).toThrow("Updater is unavailable");
    expect(wiring.status()).toBeNull();
    await wiring.connect();
    expect(wiring.handlers.getUpdateState()).toEqual({ status: "unsupported", reason });
    expect(wiring.handlers.getUpdateBetaState()).toEqual({ enabled: false, eligible: false, status: "unsupported" });
    await expect(wiring.handlers.checkForUpdate()).rejects.toThrow("Automatic updates are unsupported");
    expect(wiring.handlers.confirmUpdateBoot()).toBe(false);
  });
});

describe("with an updater", () => {
  it("ties it to a feed, the stored choice and the engine of this run", async () => {
    using folder = freshFolder();
    const file = path.join(folder.path, "ostrel.settings.updates.v1.json");
    writeFileSync(file, '{"version":1,"receiveBetaUpdates":true,"account":"abc"}');
    const { wiring, made, updater, state, allowed } = setUp(folder.path, {
      env: { OSTREL_FULL_OTA_BASE_URL: "https://feed.test" },
    });
    await wiring.connect();
    expect(wiring.handlers.getUpdateState()).toEqual({ status: "idle" });
    expect(made.coordinator).toMatchObject({ initialEnabled: true, initialAccount: "abc" });
    expect([allowed("https://feed.test/x"), allowed("https://other.test")]).toEqual([true, false]);

    made.coordinator?.configureStable(updater);
    expect(updater).toMatchObject({ channel: "latest", allowDowngrade: false });
    await made.coordinator?.saveEnabled(false);
    expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ version: 1, receiveBetaUpdates: false });
    expect(readdirSync(folder.path)).toEqual(["ostrel.settings.updates.v1.json"]);

    const { signal } = new AbortController();
    expect(await made.coordinator?.context({}, signal)).toEqual({ status: "unavailable", reason: "unsupported" });
    Object.assign(state, { engineOwned: true, engineUrl: "http://127.0.0.1:1", enginePassword: "p" });
    expect(await made.coordinator?.context({}, signal)).toEqual({
      url: "http://127.0.0.1:1",
      password: "p",
      token: "token",
    });
  });

  it("switches its controllers off without a feed", async () => {
    using folder = freshFolder();
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const { wiring, made, updater } = setUp(folder.path);
    await wiring.connect();
    made.coordinator?.createController(
      updater,
      () => {},
      async () => {},
    );
    expect(made.controller?.env.OSTREL_DISABLE_AUTO_UPDATE).toBe("1");
    expect(() => made.coordinator?.configureStable(updater)).toThrow("Stable update feed unavailable");
  });
});
