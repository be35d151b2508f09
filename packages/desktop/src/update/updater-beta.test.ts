import { createHash } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { BetaUpdateState, UpdateState } from "@ostrel/protocol/update";
import { describe, expect, it, vi } from "vitest";
import { settle, testClock } from "../../../app/test/clock";
import { freshFolder } from "../../test/fake-shell";
import { fakeUpdater } from "../../test/fake-updater";
import { createUpdaterController } from "./updater";
import { createBetaUpdateCoordinator } from "./updater-beta";

const ACCOUNT = "a".repeat(64);
const OTHER = "b".repeat(64);
const INSTALLER = "installer!";
const FILE = { path: "Ostrel.exe", sha256: createHash("sha256").update(INSTALLER).digest("hex"), size: 10 };
const BASE = "https://feed.test/beta/";
const ARTIFACT = `${BASE}1.1.0-beta.2/win32/x64/Ostrel.exe`;

function betaReply(version = "1.1.0-beta.2") {
  const candidate = {
    version,
    platform: "win32",
    arch: "x64",
    channel: "beta",
    releaseId: version,
    feedUrl: `${BASE}beta.yml`,
    files: [FILE, { ...FILE, path: "beta.yml", role: "feed" }],
  };
  const eligible = true;
  return {
    status: "ready",
    schemaVersion: 1,
    revision: 1,
    eligible,
    account: ACCOUNT,
    candidate,
    ticket: "t",
    expiresAt: 1e15,
  };
}

const betaInfo = (change = {}) => ({
  version: "1.1.0-beta.2",
  files: [{ url: "1.1.0-beta.2/win32/x64/Ostrel.exe", size: 10, sha512: "x", ...change }],
});

function setUp(options: { enabled?: boolean; platform?: string } = {}) {
  const { enabled = true, platform = "win32" } = options;
  const clock = testClock();
  const updater = fakeUpdater();
  const states: UpdateState[] = [];
  const betaStates: BetaUpdateState[] = [];
  const saveEnabled = vi.fn(async (_enabled: boolean, _account?: string) => {});
  const engine = { reply: betaReply() as unknown, asked: 0 };
  const coordinator = createBetaUpdateCoordinator(
    {
      updater,
      createController: (adapter, onState, authorize) =>
        createUpdaterController(
          {
            updater: adapter,
            packaged: true,
            platform,
            env: {},
            acceptPrerelease: true,
            installDownloadedUpdate: authorize,
            onInstallFailure() {},
            createCancellationToken: updater.createToken,
            onState,
            logger() {},
          },
          clock,
        ),
      async context() {
        engine.asked += 1;
        if (engine.reply instanceof Error) throw engine.reply;
        return engine.reply;
      },
      input: { platform, arch: "x64", currentVersion: "1.0.0" },
      configureStable: (target) =>
        target.setFeedURL({ provider: "generic", url: "https://feed.test/latest", channel: "latest" }),
      initialEnabled: enabled,
      initialAccount: enabled ? ACCOUNT : undefined,
      saveEnabled,
      onState: (state) => states.push(state),
      onBetaState: (state) => betaStates.push(state),
    },
    clock,
  );
  return { clock, updater, states, betaStates, saveEnabled, engine, coordinator };
}

function downloaded(folder: string, text: string): string {
  const file = path.join(folder, FILE.path);
  writeFileSync(file, text);
  return file;
}

const code = (name: string) => expect.objectContaining({ code: name });

it("looks at the public feed, without credentials, when nobody answers for the account", async () => {
  const { coordinator, updater, engine } = setUp();
  engine.reply = new Error("no engine");
  await coordinator.checkForUpdates();
  expect(coordinator.getState()).toMatchObject({ status: "available", version: "1.1.0" });
  expect(updater).toMatchObject({ feed: { channel: "latest" }, requestHeaders: null, allowPrerelease: false });
  expect(coordinator.allowRequest("https://anywhere.test/x")).toBe(true);
});

describe("a beta update", () => {
  async function found(rig = setUp()) {
    rig.updater.found = { isUpdateAvailable: true, updateInfo: betaInfo() };
    await rig.coordinator.checkForUpdates();
    return rig;
  }

  it("comes with a ticket that reaches its own files only", async () => {
    const { coordinator, updater } = await found();
    expect(coordinator.getState()).toEqual({ status: "available", version: "1.1.0-beta.2" });
    expect(updater).toMatchObject({
      feed: { url: BASE, channel: "beta" },
      requestHeaders: { Authorization: "Bearer t" },
      disableDifferentialDownload: true,
      allowDowngrade: false,
    });
    const urls = [`${BASE}beta.yml?noCache=1`, ARTIFACT, `${BASE}other.exe`, "https://evil.test/beta.yml", "x"];
    expect(urls.map(coordinator.allowRequest)).toEqual([true, true, false, false, false]);
  });

  it.each([
    ["another size", { size: 11 }],
    ["no hash", { sha512: undefined }],
    ["a file outside", { url: "https://evil.test/Ostrel.exe" }],
    ["the feed file itself", { url: "1.1.0-beta.2/win32/x64/beta.yml" }],
  ])("is refused with %s", async (_name, change) => {
    const { coordinator, updater } = setUp();
    updater.found = { isUpdateAvailable: true, updateInfo: betaInfo(change) };
    await expect(coordinator.checkForUpdates()).rejects.toEqual(code("UPDATER_CHECK_FAILED"));
    expect(coordinator.getState()).toMatchObject({ status: "error", message: "Update check failed" });
  });

  it("is dropped when the engine names another one, and blocks every request", async () => {
    const { coordinator, engine, updater } = await found();
    engine.reply = betaReply("1.1.0-beta.3");
    await expect(coordinator.downloadUpdate()).rejects.toEqual(code("UPDATER_DOWNLOAD_FAILED"));
    expect(updater.calls).not.toContain("download");
    expect(coordinator.getState()).toMatchObject({ code: "UPDATER_CONTEXT_CHANGED" });
    expect(coordinator.allowRequest(ARTIFACT)).toBe(false);
    engine.reply = betaReply();
    await coordinator.checkForUpdates();
    expect(coordinator.getState().status).toBe("available");
  });

  it("renews its ticket every 30 seconds, also while it loads", async () => {
    const { clock, coordinator, engine, updater } = await found();
    coordinator.scheduleAutomaticCheck();
    await clock.advance(5_000);
    expect(engine.asked).toBe(2);
    const download = coordinator.downloadUpdate();
    await clock.advance(30_000);
    expect(engine.asked).toBe(4);
    using folder = freshFolder();
    updater.emit("update-downloaded", { ...betaInfo(), downloadedFile: downloaded(folder.path, INSTALLER) });
    updater.finish();
    await download;
    await coordinator.installUpdate();
    expect([engine.asked, coordinator.getState().status]).toEqual([5, "downloaded"]);
    // The installer still reads from this process, and the engine was stopped for it.
    await clock.advance(120_000);
    await coordinator.getBetaState();
    await expect(coordinator.setBetaEnabled(false)).rejects.toEqual(code("UPDATER_CONFLICT"));
    expect([engine.asked, coordinator.getState().status]).toEqual([5, "downloaded"]);
    updater.emit("error", new Error("refused"));
    await clock.advance(30_000);
    expect(engine.asked).toBe(6);
  });

  it("is removed when it isn't the file that was authorized, whatever the feed says of it", async () => {
    const { coordinator, states, updater } = await found();
    using folder = freshFolder();
    const file = downloaded(folder.path, "something!");
    const download = coordinator.downloadUpdate();
    const refused = expect(download).rejects.toEqual(code("UPDATER_DOWNLOAD_FAILED"));
    await settle();
    updater.emit("update-downloaded", { ...betaInfo(), downloadedFile: file });
    updater.finish();
    await refused;
    expect(existsSync(file)).toBe(false);
    expect(states.map(({ status }) => status)).not.toContain("downloaded");
    expect(coordinator.getState()).toMatchObject({ status: "error", message: "Update download failed" });
  });

  it("stops at once when the user switches beta updates off", async () => {
    const { coordinator, saveEnabled, updater } = await found();
    const download = coordinator.downloadUpdate();
    const refused = expect(download).rejects.toBeInstanceOf(Error);
    await settle();
    expect(await coordinator.setBetaEnabled(false)).toMatchObject({ enabled: false });
    expect(saveEnabled).toHaveBeenCalledWith(false, undefined);
    expect(coordinator.getState()).toEqual({ status: "idle" });
    await expect(coordinator.checkForUpdates()).rejects.toEqual(code("UPDATER_CONFLICT"));
    updater.finish(new Error("cancelled"));
    await refused;
    await coordinator.checkForUpdates();
    expect(updater.feed?.channel).toBe("latest");
  });
});

describe("the right to beta updates", () => {
  it("belongs to the account that switched them on", async () => {
    const { coordinator, engine, saveEnabled } = setUp();
    engine.reply = { ...betaReply(), account: OTHER, candidate: undefined };
    expect(await coordinator.getBetaState()).toEqual({ enabled: false, status: "unknown", eligible: false });
    expect(saveEnabled).toHaveBeenCalledWith(false);
  });

  it.each([
    [{ status: "unavailable", reason: "account_changed" }, "login_required"],
    [{ status: "unavailable", reason: "not_eligible" }, "ineligible"],
    [{ status: "unavailable", reason: "unsupported" }, "unsupported"],
    [new Error("down"), "unavailable"],
    [{ status: "ready", schemaVersion: 2 }, "unavailable"],
  ])("%o reads as %s", async (reply, status) => {
    const { coordinator, engine } = setUp({ enabled: false });
    engine.reply = reply;
    expect(await coordinator.getBetaState()).toEqual({ enabled: false, status, eligible: false });
    await expect(coordinator.setBetaEnabled(true)).rejects.toEqual(code("UPDATER_BETA_UNAVAILABLE"));
  });

  it("is stored with the account", async () => {
    const { coordinator, engine, saveEnabled } = setUp({ enabled: false });
    engine.reply = { ...betaReply(), candidate: undefined };
    expect(await coordinator.setBetaEnabled(true)).toEqual({ enabled: true, status: "eligible", eligible: true });
    expect(saveEnabled).toHaveBeenCalledWith(true, ACCOUNT);
  });

  it("is never asked for where nothing can be updated", async () => {
    const { coordinator, engine } = setUp({ platform: "linux" });
    expect((await coordinator.getBetaState()).status).toBe("unsupported");
    await coordinator.setBetaEnabled(false);
    expect([coordinator.getState().status, engine.asked]).toEqual(["unsupported", 0]);
  });
});
