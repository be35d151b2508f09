import { type Timers, withTimeout } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import {
  normalizeReleaseNotes,
  SEMVER,
  STABLE_SEMVER,
  UPDATE_ERROR_CODE,
  type UpdateProgress,
  type UpdateState,
  updateProgressPercent,
} from "@ostrel/protocol/update";
import type { CancelToken } from "@ostrel/shell/port";
import { readUpdateSettings } from "../util/environment";
import { errorCode } from "../util/paths";
import { quietTimers } from "../util/timers";
import { updaterError } from "./update-errors";
import type { ControllerParts, UpdateOwner } from "./update-parts";

const DEFAULT_AUTOMATIC_CHECK_INITIAL_DELAY_MS = 5_000;
const DEFAULT_AUTOMATIC_CHECK_INTERVAL_MS = 5 * 60_000;
const DEFAULT_UPDATE_CHECK_TIMEOUT_MS = 2 * 60_000;
const DEFAULT_UPDATE_DOWNLOAD_TIMEOUT_MS = 30 * 60_000;
const CANCEL_TIMEOUT_MS = 10_000;

interface Download {
  readonly version: string;
  readonly token: CancelToken | undefined;
  isCancelled: boolean;
  /** Ends with the transfer itself, good or bad, however long the controller waits for it. */
  transfer: Promise<unknown>;
}

interface Install {
  readonly version: string;
  hasFailed: boolean;
}

type UnsupportedReason = Extract<UpdateState, { status: "unsupported" }>["reason"];

/**
 * The state machine over the platform's updater: one operation at a time, and nothing is downloaded or installed
 * unless the user asks.
 */
export function createUpdaterController(parts: ControllerParts, timers: Timers = quietTimers): UpdateOwner {
  const reason = unsupportedReason(parts);
  return reason ? unsupportedUpdater(reason) : supportedController(parts, timers);
}

/** Why this run can't update itself, if so. */
export function unsupportedReason(
  run: Pick<ControllerParts, "packaged" | "platform" | "env">,
): UnsupportedReason | undefined {
  if (!run.packaged) return "unpackaged";
  if (run.platform !== "darwin" && run.platform !== "win32") return "platform";
  return readUpdateSettings(run.env).disabled ? "disabled" : undefined;
}

/** Stands where no update can be installed: it says so, and refuses everything. */
export function unsupportedUpdater(reason: UnsupportedReason): UpdateOwner {
  const refuse = async () => {
    throw updaterError("UPDATER_UNSUPPORTED");
  };
  return {
    getState: () => ({ status: "unsupported", reason }),
    checkForUpdates: refuse,
    downloadUpdate: refuse,
    cancelDownload: refuse,
    installUpdate: refuse,
    scheduleAutomaticCheck() {},
    dispose() {},
  };
}

function supportedController(parts: ControllerParts, timers: Timers): UpdateOwner {
  const { updater } = parts;
  const allowPrerelease = parts.acceptPrerelease || readUpdateSettings(parts.env).allowPrerelease;

  let state: UpdateState = { status: "idle" };
  let isDisposed = false;
  let activeOperation: "check" | "download" | "install" | null = null;
  let running: Promise<unknown> = Promise.resolve();
  let selected: { readonly version: string; readonly releaseNotes?: string } | null = null;
  /** The version whose failed download may be tried again. */
  let retryableDownloadVersion: string | null = null;
  let offeredToken: CancelToken | undefined;
  let download: Download | null = null;
  let latestDownload: Download | null = null;
  let install: Install | null = null;
  /** A failed check may still run inside the updater; what it reports later counts no more. */
  let abandonedCheckEvents = false;
  let isScheduled = false;
  let cancelSchedule = () => {};

  function publish(next: UpdateState): void {
    if (isDisposed) return;
    state = next;
    try {
      parts.onState({ ...state });
    } catch {
      // A listener's fault must not stop an update.
    }
  }

  function log(error: unknown, operation: string): void {
    try {
      parts.logger(error, operation);
    } catch {
      // as above
    }
  }

  const fail = (message: string, code?: string) => publish({ status: "error", message, ...(code && { code }) });

  function acceptedVersion(info: unknown): string | undefined {
    const version = isPlainRecord(info) ? info["version"] : undefined;
    const pattern = allowPrerelease ? SEMVER : STABLE_SEMVER;
    return typeof version === "string" && pattern.test(version) ? version : undefined;
  }

  function publishVersioned(status: "available" | "downloaded", info: unknown): void {
    const version = acceptedVersion(info);
    if (version === undefined) {
      fail(`Update metadata is not a ${allowPrerelease ? "" : "stable "}semantic version`);
      return;
    }
    if (status === "downloaded") offeredToken = undefined;
    if (status === "downloaded" || version !== selected?.version) retryableDownloadVersion = null;
    const known = version === selected?.version ? selected.releaseNotes : undefined;
    const releaseNotes = normalizeReleaseNotes(isPlainRecord(info) ? info["releaseNotes"] : undefined) ?? known;
    selected = { version, ...(releaseNotes !== undefined && { releaseNotes }) };
    publish({ status, ...selected });
  }

  // Check

  async function check(): Promise<unknown> {
    activeOperation = "check";
    install = null;
    download = null;
    retryableDownloadVersion = null;
    offeredToken = undefined;
    publish({ status: "checking" });
    try {
      const result = await withTimeout(async () => updater.checkForUpdates(), {
        timeoutMs: DEFAULT_UPDATE_CHECK_TIMEOUT_MS,
        timers,
        reason: () => updaterError("UPDATER_CHECK_TIMEOUT"),
      });
      if (isPlainRecord(result) && result["isUpdateAvailable"] === true) {
        offeredToken = isCancelToken(result["cancellationToken"]) ? result["cancellationToken"] : undefined;
        publishVersioned("available", result["updateInfo"] ?? result["versionInfo"]);
      } else {
        publish({ status: "idle" });
      }
      return result;
    } catch (error) {
      log(error, "check");
      abandonedCheckEvents = true;
      const isLate = errorCode(error) === "UPDATER_CHECK_TIMEOUT";
      fail(isLate ? "Update check timed out" : "Update check failed", isLate ? "UPDATER_CHECK_TIMEOUT" : undefined);
      throw updaterError(isLate ? "UPDATER_CHECK_TIMEOUT" : "UPDATER_CHECK_FAILED");
    } finally {
      activeOperation = null;
    }
  }

  // Download

  async function startDownload(target: NonNullable<typeof selected>): Promise<unknown> {
    activeOperation = "download";
    install = null;
    retryableDownloadVersion = null;
    const token = offeredToken && !offeredToken.cancelled ? offeredToken : parts.createCancellationToken();
    const mine: Download = { version: target.version, token, isCancelled: false, transfer: Promise.resolve() };
    download = mine;
    latestDownload = mine;
    publish({ status: "downloading", ...target });
    mine.transfer = (async () => updater.downloadUpdate(token))();
    const stopped = () => {
      if (!mine.isCancelled || download !== mine) return;
      download = null;
      offeredToken = undefined;
      activeOperation = null;
      publish({ status: "available", ...target });
    };
    mine.transfer = mine.transfer.finally(stopped);
    try {
      const result = await withTimeout(() => mine.transfer, {
        timeoutMs: DEFAULT_UPDATE_DOWNLOAD_TIMEOUT_MS,
        timers,
        reason: () => updaterError("UPDATER_DOWNLOAD_TIMEOUT"),
      });
      return mine.isCancelled ? undefined : result;
    } catch (error) {
      if (mine.isCancelled) return undefined;
      log(error, "download");
      const isLate = errorCode(error) === "UPDATER_DOWNLOAD_TIMEOUT";
      if (isLate) {
        cancelQuietly(token);
        offeredToken = undefined;
      }
      if (latestDownload === mine && selected?.version === mine.version && state.status !== "downloaded") {
        download = null;
        retryableDownloadVersion = mine.version;
        const message = isLate ? "Update download timed out" : "Update download failed";
        fail(message, isLate ? "UPDATER_DOWNLOAD_TIMEOUT" : undefined);
      }
      throw updaterError(isLate ? "UPDATER_DOWNLOAD_TIMEOUT" : "UPDATER_DOWNLOAD_FAILED");
    } finally {
      // A cancelled transfer keeps its place until it has stopped: two must never run at once.
      if (!mine.isCancelled) activeOperation = null;
    }
  }

  function onProgress(report: unknown): void {
    if (!download || download.isCancelled || download.version !== selected?.version) return;
    if (state.status === "downloaded" || activeOperation === "install" || !isPlainRecord(report)) return;
    const previous = state.status === "downloading" && state.version === download.version ? state : undefined;
    const { transferred, total, bytesPerSecond } = report;
    const hasBytes = isCount(transferred) && isCount(total) && total > 0;
    const percent = updateProgressPercent(report) ?? previous?.percent;
    const transferredBytes = hasBytes ? Math.min(transferred, total) : previous?.transferredBytes;
    const totalBytes = hasBytes ? total : previous?.totalBytes;
    const speed = isCount(bytesPerSecond) ? bytesPerSecond : undefined;
    const isSame =
      previous?.percent === percent &&
      previous?.transferredBytes === transferredBytes &&
      previous?.totalBytes === totalBytes &&
      previous?.bytesPerSecond === speed;
    if (previous && isSame) return;
    publish({
      status: "downloading",
      ...selected,
      ...(percent !== undefined && { percent }),
      ...(transferredBytes !== undefined && totalBytes !== undefined && { transferredBytes, totalBytes }),
      ...(speed !== undefined && { bytesPerSecond: speed }),
    });
  }

  async function cancel(mine: Download, token: CancelToken): Promise<void> {
    mine.isCancelled = true;
    publish({ status: "cancelling", ...selected, ...progressOf(state) });
    try {
      token.cancel();
    } catch {
      fail("Download cancellation could not be confirmed", "UPDATER_CANCEL_FAILED");
      throw updaterError("UPDATER_CANCEL_FAILED");
    }
    try {
      await withTimeout(() => mine.transfer.catch(() => {}), { timeoutMs: CANCEL_TIMEOUT_MS, timers });
    } catch {
      if (download === mine) fail("Download cancellation could not be confirmed", "UPDATER_CANCEL_TIMEOUT");
      throw updaterError("UPDATER_CANCEL_TIMEOUT");
    }
  }

  // Install

  function failInstall(mine: Install, error: unknown): void {
    if (install !== mine || mine.hasFailed) return;
    mine.hasFailed = true;
    log(error, "install");
    try {
      parts.onInstallFailure();
    } catch (failure) {
      log(failure, "install-recovery");
    }
    fail("Update install failed", "UPDATER_INSTALL_FAILED");
  }

  async function startInstall(target: NonNullable<typeof selected>): Promise<void> {
    const mine: Install = { version: target.version, hasFailed: false };
    install = mine;
    activeOperation = "install";
    if (state.status !== "downloaded") publish({ status: "downloaded", ...target });
    try {
      await parts.installDownloadedUpdate();
    } catch (error) {
      failInstall(mine, error);
    } finally {
      activeOperation = null;
    }
    // The updater may also have reported a failure while the hand-over went on.
    if (mine.hasFailed) throw updaterError("UPDATER_INSTALL_FAILED");
  }

  // The updater's own events

  function onDownloaded(info: unknown): void {
    if (
      download?.isCancelled ||
      state.status === "downloaded" ||
      activeOperation === "check" ||
      activeOperation === "install"
    )
      return;
    const version = acceptedVersion(info);
    if (selected && version !== selected.version) return;
    if (latestDownload && download?.version !== version) return;
    publishVersioned("downloaded", info);
  }

  function onError(error: unknown): void {
    if (download?.isCancelled) return;
    if (install) {
      failInstall(install, error);
      return;
    }
    if (activeOperation === "check") {
      log(error, "check-event");
      return;
    }
    if (state.status === "downloaded") return;
    if (activeOperation === null) {
      const isOld = abandonedCheckEvents || (state.status === "error" && state.code === "UPDATER_DOWNLOAD_TIMEOUT");
      if (isOld || state.status === "available") return;
    }
    if (activeOperation === "download") {
      retryableDownloadVersion = latestDownload?.version ?? null;
      download = null;
    }
    log(error, activeOperation ?? "event");
    const code = errorCode(error);
    fail("Update operation failed", UPDATE_ERROR_CODE.test(code) ? code : undefined);
  }

  /** Reports of a check that this controller didn't start. */
  const onForeignCheck = (statuses: readonly UpdateState["status"][], effect: (info: unknown) => void) => {
    return (info: unknown) => {
      if (!abandonedCheckEvents && activeOperation === null && statuses.includes(state.status)) effect(info);
    };
  };

  const listeners: readonly (readonly [string, (value: unknown) => void])[] = [
    ["checking-for-update", onForeignCheck(["idle", "checking", "error"], () => publish({ status: "checking" }))],
    [
      "update-available",
      onForeignCheck(["idle", "checking", "available", "error"], (info) => {
        offeredToken = undefined;
        publishVersioned("available", info);
      }),
    ],
    [
      "update-not-available",
      onForeignCheck(["checking"], () => {
        retryableDownloadVersion = null;
        publish({ status: "idle" });
      }),
    ],
    ["download-progress", onProgress],
    ["update-downloaded", onDownloaded],
    ["error", onError],
  ];

  updater.autoDownload = false;
  updater.autoInstallOnAppQuit = false;
  updater.allowPrerelease = allowPrerelease;
  for (const [event, listener] of listeners) updater.on(event, listener);

  function schedule(delayMs: number): void {
    cancelSchedule = timers.after(delayMs, () => void automaticCheck());
  }

  async function automaticCheck(): Promise<void> {
    const isFree = activeOperation === null && state.status !== "downloading" && state.status !== "downloaded";
    if (isFree) await controller.checkForUpdates().catch(() => {}); // the state tells
    if (!isDisposed) schedule(DEFAULT_AUTOMATIC_CHECK_INTERVAL_MS);
  }

  /** Remembers the operation, so that who asks for the same one joins it. */
  function run<T>(operation: Promise<T>): Promise<T> {
    running = operation;
    return operation;
  }

  const refuse = (code: Parameters<typeof updaterError>[0]) => Promise.reject(updaterError(code));

  const controller: UpdateOwner = {
    getState: () => ({ ...state }),

    checkForUpdates() {
      if (isDisposed) return refuse("UPDATER_DISPOSED");
      if (activeOperation === "check") return running;
      if (activeOperation || state.status === "downloading" || state.status === "downloaded")
        return refuse("UPDATER_CONFLICT");
      return run(check());
    },

    downloadUpdate() {
      if (isDisposed) return refuse("UPDATER_DISPOSED");
      if (download?.isCancelled) return refuse("UPDATER_CONFLICT");
      if (activeOperation === "download") return running;
      const isRetry =
        state.status === "error" && retryableDownloadVersion !== null && retryableDownloadVersion === selected?.version;
      if (activeOperation || !selected || (state.status !== "available" && !isRetry)) return refuse("UPDATER_CONFLICT");
      return run(startDownload(selected));
    },

    async cancelDownload() {
      if (isDisposed) throw updaterError("UPDATER_DISPOSED");
      if (!download || activeOperation !== "download") throw updaterError("UPDATER_CONFLICT");
      if (!isCancelToken(download.token)) throw updaterError("UPDATER_CANCEL_UNAVAILABLE");
      await cancel(download, download.token);
    },

    async installUpdate() {
      if (isDisposed) throw updaterError("UPDATER_DISPOSED");
      if (activeOperation === "install") {
        await running;
        return;
      }
      if (install && !install.hasFailed) return;
      if (activeOperation) throw updaterError("UPDATER_CONFLICT");
      const isRetry =
        state.status === "error" &&
        state.code === "UPDATER_INSTALL_FAILED" &&
        install?.hasFailed === true &&
        install.version === selected?.version;
      if (!selected || (state.status !== "downloaded" && !isRetry)) throw updaterError("UPDATER_NOT_DOWNLOADED");
      await run(startInstall(selected));
    },

    scheduleAutomaticCheck() {
      if (isDisposed || isScheduled) return;
      isScheduled = true;
      schedule(DEFAULT_AUTOMATIC_CHECK_INITIAL_DELAY_MS);
    },

    dispose() {
      isDisposed = true;
      cancelSchedule();
      for (const [event, listener] of listeners) updater.off(event, listener);
    },
  };
  return controller;
}

function isCancelToken(value: unknown): value is CancelToken {
  return typeof value === "object" && value !== null && "cancel" in value && typeof value.cancel === "function";
}

function cancelQuietly(token: CancelToken | undefined): void {
  try {
    token?.cancel();
  } catch {
    // The transfer is given up anyway.
  }
}

function isCount(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value >= 0;
}

/** The progress that a cancelled download leaves on show; its speed says nothing any more. */
function progressOf(state: UpdateState): Omit<UpdateProgress, "bytesPerSecond"> {
  if (state.status !== "downloading" && state.status !== "cancelling") return {};
  const { percent, transferredBytes, totalBytes } = state;
  return {
    ...(percent !== undefined && { percent }),
    ...(transferredBytes !== undefined && totalBytes !== undefined && { transferredBytes, totalBytes }),
  };
}
