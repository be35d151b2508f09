import type { UpdateState } from "@ostrel/protocol/update";
import { describe, expect, it, vi } from "vitest";
import { settle, testClock } from "../../../app/test/clock";
import { type FakeUpdater, fakeUpdater } from "../../test/fake-updater";
import type { ControllerParts } from "./update-parts";
import { createUpdaterController } from "./updater";

function setUp(change: Partial<ControllerParts> = {}) {
  const clock = testClock();
  const updater = fakeUpdater();
  const states: UpdateState[] = [];
  const installDownloadedUpdate = vi.fn(async () => {});
  const onInstallFailure = vi.fn();
  const controller = createUpdaterController(
    {
      updater,
      packaged: true,
      platform: "win32",
      env: {},
      acceptPrerelease: false,
      installDownloadedUpdate,
      onInstallFailure,
      createCancellationToken: updater.createToken,
      onState: (state) => states.push(state),
      logger() {},
      ...change,
    },
    clock,
  );
  return { clock, updater, states, controller, installDownloadedUpdate, onInstallFailure };
}

const code = (name: string) => expect.objectContaining({ code: name });

/** As the platform's updater does: it reports the update, then its download ends. */
async function complete(updater: FakeUpdater) {
  updater.emit("update-downloaded", { version: "1.1.0" });
  updater.finish();
  await settle();
}

it.each([
  [{ packaged: false, platform: "linux" }, "unpackaged"],
  [{ platform: "linux", env: { OSTREL_DISABLE_AUTO_UPDATE: "1" } }, "platform"],
  [{ env: { OSTREL_DISABLE_AUTO_UPDATE: "1" } }, "disabled"],
])("%o can't update and leaves the updater alone", async (change, reason) => {
  const { controller, updater } = setUp(change);
  expect(controller.getState()).toEqual({ status: "unsupported", reason });
  await expect(controller.checkForUpdates()).rejects.toEqual(code("UPDATER_UNSUPPORTED"));
  expect(updater.autoDownload).toBe(true);
});

describe("check", () => {
  it("is asked once by two callers, and nothing loads by itself", async () => {
    const { controller, updater, states } = setUp();
    await Promise.all([controller.checkForUpdates(), controller.checkForUpdates()]);
    expect(updater.calls).toEqual(["check"]);
    expect(states.map(({ status }) => status)).toEqual(["checking", "available"]);
    expect([updater.autoDownload, updater.autoInstallOnAppQuit]).toEqual([false, false]);
  });

  const notes = (releaseNotes: string) => ({ version: "1.1.0", releaseNotes });
  const invalid = (kind: string) => ({ status: "error", message: `Update metadata is not a ${kind}` });
  it.each([
    [{ version: "1.2.3-beta.1" }, true, { status: "available", version: "1.2.3-beta.1" }],
    [{ version: "1.2.3-beta.1" }, false, invalid("stable semantic version")],
    [{ version: "v1.2.3" }, true, invalid("semantic version")],
    [notes("a\r\nb\r\n"), false, { status: "available", ...notes("a\nb") }],
    [notes("a".repeat(4001)), false, { status: "available", version: "1.1.0" }],
  ])("reads %o (pre-releases: %s)", async (updateInfo, acceptPrerelease, state) => {
    const { controller, updater } = setUp({ acceptPrerelease });
    updater.found = { isUpdateAvailable: true, updateInfo };
    await controller.checkForUpdates();
    expect(controller.getState()).toEqual(state);
  });

  it("gives up after two minutes; what that check finds later is not shown", async () => {
    const { clock, controller, updater } = setUp();
    updater.found = new Promise(() => {});
    const check = controller.checkForUpdates();
    const refused = expect(check).rejects.toEqual(code("UPDATER_CHECK_TIMEOUT"));
    await clock.advance(120_000);
    await refused;
    updater.emit("update-available", { version: "1.1.0" });
    expect(controller.getState()).toMatchObject({ status: "error", code: "UPDATER_CHECK_TIMEOUT" });
  });

  it("runs by itself after 5 seconds, then 5 minutes after each end, but not over a download", async () => {
    const { clock, controller, updater } = setUp();
    controller.scheduleAutomaticCheck();
    controller.scheduleAutomaticCheck();
    await clock.advance(5_000);
    await clock.advance(300_000);
    expect(updater.calls).toEqual(["check", "check"]);
    void controller.downloadUpdate();
    await clock.advance(300_000);
    expect(updater.calls).toEqual(["check", "check", "download"]);
    controller.dispose();
    expect(clock.pending).toBe(1); // the download's own limit
  });
});

describe("download", () => {
  it("shows its progress, and the same numbers once", async () => {
    const { controller, updater, states } = setUp();
    await controller.checkForUpdates();
    const download = controller.downloadUpdate();
    const update = { version: "1.1.0", releaseNotes: "Better" };
    for (const _ of [1, 2]) updater.emit("download-progress", { transferred: 30, total: 120 });
    await complete(updater);
    await download;
    expect(states.slice(2)).toEqual([
      { status: "downloading", ...update },
      { status: "downloading", ...update, percent: 25, transferredBytes: 30, totalBytes: 120 },
      { status: "downloaded", ...update },
    ]);
  });

  it("can be tried again after a failure, a check can't be skipped", async () => {
    const { controller, updater } = setUp();
    await expect(controller.downloadUpdate()).rejects.toEqual(code("UPDATER_CONFLICT"));
    await controller.checkForUpdates();
    const download = controller.downloadUpdate();
    updater.emit("error", Object.assign(new Error("https://secret@feed"), { code: "ECONNRESET" }));
    expect(controller.getState()).toEqual({ status: "error", message: "Update operation failed", code: "ECONNRESET" });
    updater.finish(new Error("https://secret@feed"));
    await expect(download).rejects.toThrow(/^Update download failed$/);
    const again = controller.downloadUpdate();
    await complete(updater);
    await again;
    expect(controller.getState().status).toBe("downloaded");
  });

  it("keeps its place until a cancelled transfer has stopped", async () => {
    const { clock, controller, updater, states } = setUp();
    await controller.checkForUpdates();
    const download = controller.downloadUpdate();
    updater.emit("download-progress", { percent: 5, bytesPerSecond: 9 });
    const cancel = controller.cancelDownload();
    const refused = expect(cancel).rejects.toThrow("Download cancellation timed out");
    const update = { version: "1.1.0", releaseNotes: "Better" };
    expect(states.at(-1)).toEqual({ status: "cancelling", ...update, percent: 5 });
    await expect(controller.downloadUpdate()).rejects.toEqual(code("UPDATER_CONFLICT"));
    await clock.advance(10_000);
    await refused;
    expect(controller.getState()).toMatchObject({ status: "error", code: "UPDATER_CANCEL_TIMEOUT" });
    await expect(controller.checkForUpdates()).rejects.toEqual(code("UPDATER_CONFLICT"));
    updater.finish(new Error("cancelled"));
    await download;
    expect(controller.getState()).toEqual({ status: "available", ...update });
    const second = controller.downloadUpdate();
    await complete(updater);
    await second;
    expect(updater.calls).toEqual(["check", "download", "download"]);
  });
});

describe("install", () => {
  async function downloaded(change?: Partial<ControllerParts>) {
    const rig = setUp(change);
    await expect(rig.controller.installUpdate()).rejects.toEqual(code("UPDATER_NOT_DOWNLOADED"));
    await rig.controller.checkForUpdates();
    const download = rig.controller.downloadUpdate();
    await complete(rig.updater);
    await download;
    return rig;
  }

  it("hands over once; a later error of the installer allows another try", async () => {
    const { controller, updater, states, installDownloadedUpdate, onInstallFailure } = await downloaded();
    await Promise.all([controller.installUpdate(), controller.installUpdate()]);
    await controller.installUpdate();
    expect(installDownloadedUpdate).toHaveBeenCalledOnce();
    for (const _ of [1, 2]) updater.emit("error", new Error("no signature"));
    expect(onInstallFailure).toHaveBeenCalledOnce();
    expect(controller.getState()).toMatchObject({ status: "error", code: "UPDATER_INSTALL_FAILED" });
    await controller.installUpdate();
    expect(installDownloadedUpdate).toHaveBeenCalledTimes(2);
    expect(states.at(-1)?.status).toBe("downloaded");
  });

  it("says when the hand-over fails", async () => {
    const { controller, onInstallFailure } = await downloaded({
      installDownloadedUpdate: () => Promise.reject(new Error("busy")),
    });
    await expect(controller.installUpdate()).rejects.toEqual(code("UPDATER_INSTALL_FAILED"));
    expect(onInstallFailure).toHaveBeenCalledOnce();
  });
});
