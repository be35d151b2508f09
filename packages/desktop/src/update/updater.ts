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

/** One thing that the updater does. */
interface Task {
  isRunning: boolean;
  /** A second request for the same operation waits for this promise. */
  ending: Promise<unknown>;
}

interface Check extends Task {
  readonly kind: "check";
}

interface Download extends Task {
  readonly kind: "download";
  readonly version: string;
  readonly token: CancelToken | undefined;
  isCancelled: boolean;
  hasFailed: boolean;
  /** Settles when the transfer has really ended, even if the controller waits for it no longer. */
  transfer: Promise<unknown>;
}

interface Install extends Task {
  readonly kind: "install";
  readonly version: string;
  hasFailed: boolean;
}

/** What the updater does now, or did last: what may follow depends on how that ended. */
type Work = { readonly kind: "none"; readonly isRunning: false } | Check | Download | Install;

const NO_WORK: Work = { kind: "none", isRunning: false };

interface FoundUpdate {
  readonly version: string;
  readonly releaseNotes?: string;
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

/** For a run in which no update can be installed: its state says so, and it refuses everything. */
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
  let work: Work = NO_WORK;
  /** The update that was found last, and the token that came with it. */
  let found: { readonly update: FoundUpdate; readonly token?: CancelToken | undefined } | undefined;
  /** Set by the first download: from then on only downloads that this controller has started are announced. */
  let hasDownloaded = false;
  /** A failed check may still run inside the updater; what it reports later counts no more. */
  let abandonedCheckEvents = false;
  let cancelSchedule: (() => void) | undefined;
  let isDisposed = false;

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
      // A logger's fault must not stop an update either.
    }
  }

  const fail = (message: string, code?: string) => publish({ status: "error", message, ...(code && { code }) });

  function acceptedVersion(info: unknown): string | undefined {
    const version = isPlainRecord(info) ? info["version"] : undefined;
    const pattern = allowPrerelease ? SEMVER : STABLE_SEMVER;
    return typeof version === "string" && pattern.test(version) ? version : undefined;
  }

  function publishVersioned(status: "available" | "downloaded", info: unknown, token?: CancelToken): void {
    const version = acceptedVersion(info);
    if (version === undefined) {
      fail(`Update metadata is not a ${allowPrerelease ? "" : "stable "}semantic version`);
      return;
    }
    const known = version === found?.update.version ? found.update.releaseNotes : undefined;
    const releaseNotes = normalizeReleaseNotes(isPlainRecord(info) ? info["releaseNotes"] : undefined) ?? known;
    found = { update: { version, ...(releaseNotes !== undefined && { releaseNotes }) }, token };
    publish({ status, ...found.update });
  }

  function begin<T extends Check | Download | Install>(task: T, run: (task: T) => Promise<unknown>): Promise<unknown> {
    work = task;
    task.ending = run(task);
    return task.ending;
  }

  async function check(mine: Check): Promise<unknown> {
    publish({ status: "checking" });
    try {
      const result = await withTimeout(async () => updater.checkForUpdates(), {
        timeoutMs: DEFAULT_UPDATE_CHECK_TIMEOUT_MS,
        timers,
        reason: () => updaterError("UPDATER_CHECK_TIMEOUT"),
      });
      if (isPlainRecord(result) && result["isUpdateAvailable"] === true) {
        const token = result["cancellationToken"];
        const info = result["updateInfo"] ?? result["versionInfo"];
        publishVersioned("available", info, isCancelToken(token) ? token : undefined);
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
      mine.isRunning = false;
    }
  }

  async function download(mine: Download, update: FoundUpdate): Promise<unknown> {
    hasDownloaded = true;
    publish({ status: "downloading", ...update });
    const stopped = () => {
      if (!mine.isCancelled || work !== mine) return;
      work = NO_WORK;
      publish({ status: "available", ...update });
    };
    mine.transfer = (async () => updater.downloadUpdate(mine.token))().finally(stopped);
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
      if (isLate) cancelQuietly(mine.token);
      if (state.status !== "downloaded") {
        mine.hasFailed = true;
        const message = isLate ? "Update download timed out" : "Update download failed";
        fail(message, isLate ? "UPDATER_DOWNLOAD_TIMEOUT" : undefined);
      }
      throw updaterError(isLate ? "UPDATER_DOWNLOAD_TIMEOUT" : "UPDATER_DOWNLOAD_FAILED");
    } finally {
      // A cancelled transfer counts as running until it has stopped: two must never run at once.
      if (!mine.isCancelled) mine.isRunning = false;
    }
  }

  async function cancel(mine: Download, token: CancelToken): Promise<void> {
    mine.isCancelled = true;
    publish({ status: "cancelling", ...found?.update, ...progressOf(state) });
    try {
      token.cancel();
    } catch {
      fail("Download cancellation could not be confirmed", "UPDATER_CANCEL_FAILED");
      throw updaterError("UPDATER_CANCEL_FAILED");
    }
    try {
      await withTimeout(() => mine.transfer.catch(() => {}), { timeoutMs: CANCEL_TIMEOUT_MS, timers });
    } catch {
      if (work === mine) fail("Download cancellation could not be confirmed", "UPDATER_CANCEL_TIMEOUT");
      throw updaterError("UPDATER_CANCEL_TIMEOUT");
    }
  }

  async function install(mine: Install, update: FoundUpdate): Promise<void> {
    if (state.status !== "downloaded") publish({ status: "downloaded", ...update });
    try {
      await parts.installDownloadedUpdate();
    } catch (error) {
      failInstall(mine, error);
    } finally {
      mine.isRunning = false;
    }
    // The updater may also have reported a failure while the hand-over went on.
    if (mine.hasFailed) throw updaterError("UPDATER_INSTALL_FAILED");
  }

  function failInstall(mine: Install, error: unknown): void {
    if (mine.hasFailed) return;
    mine.hasFailed = true;
    log(error, "install");
    try {
      parts.onInstallFailure();
    } catch (failure) {
      log(failure, "install-recovery");
    }
    fail("Update install failed", "UPDATER_INSTALL_FAILED");
  }

  // The updater's own events

  function onProgress(report: unknown): void {
    if (work.kind !== "download" || work.isCancelled || work.hasFailed || state.status === "downloaded") return;
    if (!isPlainRecord(report)) return;
    const previous = state.status === "downloading" ? state : undefined;
    const { transferred, total, bytesPerSecond } = report;
    const hasBytes = isAmount(transferred) && isAmount(total) && total > 0;
    const percent = updateProgressPercent(report) ?? previous?.percent;
    const transferredBytes = hasBytes ? Math.min(transferred, total) : previous?.transferredBytes;
    const totalBytes = hasBytes ? total : previous?.totalBytes;
    const speed = isAmount(bytesPerSecond) ? bytesPerSecond : undefined;
    const isSame =
      previous?.percent === percent &&
      previous?.transferredBytes === transferredBytes &&
      previous?.totalBytes === totalBytes &&
      previous?.bytesPerSecond === speed;
    if (previous && isSame) return;
    publish({
      status: "downloading",
      ...found?.update,
      ...(percent !== undefined && { percent }),
      ...(transferredBytes !== undefined && totalBytes !== undefined && { transferredBytes, totalBytes }),
      ...(speed !== undefined && { bytesPerSecond: speed }),
    });
  }

  function onDownloaded(info: unknown): void {
    if (state.status === "downloaded" || (work.isRunning && work.kind !== "download")) return;
    const version = acceptedVersion(info);
    if (found && version !== found.update.version) return;
    const isGivenUp = work.kind === "download" && (work.isCancelled || work.hasFailed);
    const isAskedFor = !isGivenUp && "version" in work && work.version === version;
    if (isAskedFor || !hasDownloaded) publishVersioned("downloaded", info);
  }

  function onError(error: unknown): void {
    if (work.kind === "download" && work.isCancelled) return;
    if (work.kind === "install") {
      failInstall(work, error);
      return;
    }
    if (work.kind === "check" && work.isRunning) {
      log(error, "check-event");
      return;
    }
    if (state.status === "downloaded") return;
    if (!work.isRunning) {
      const isOld = abandonedCheckEvents || (state.status === "error" && state.code === "UPDATER_DOWNLOAD_TIMEOUT");
      if (isOld || state.status === "available") return;
    }
    if (work.kind === "download" && work.isRunning) work.hasFailed = true;
    log(error, work.isRunning ? work.kind : "event");
    const code = errorCode(error);
    fail("Update operation failed", UPDATE_ERROR_CODE.test(code) ? code : undefined);
  }

  /** Reports of a check that this controller didn't start. */
  const onForeignCheck = (statuses: readonly UpdateState["status"][], effect: (info: unknown) => void) => {
    return (info: unknown) => {
      if (!abandonedCheckEvents && !work.isRunning && statuses.includes(state.status)) effect(info);
    };
  };

  const listeners: readonly (readonly [string, (value: unknown) => void])[] = [
    ["checking-for-update", onForeignCheck(["idle", "checking", "error"], () => publish({ status: "checking" }))],
    [
      "update-available",
      onForeignCheck(["idle", "checking", "available", "error"], (info) => publishVersioned("available", info)),
    ],
    [
      "update-not-available",
      onForeignCheck(["checking"], () => {
        work = NO_WORK;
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
    const isFree = !work.isRunning && state.status !== "downloading" && state.status !== "downloaded";
    if (isFree) await controller.checkForUpdates().catch(() => {}); // a failure is in the state
    if (!isDisposed) schedule(DEFAULT_AUTOMATIC_CHECK_INTERVAL_MS);
  }

  const refuse = (code: Parameters<typeof updaterError>[0]) => Promise.reject(updaterError(code));

  const controller: UpdateOwner = {
    getState: () => ({ ...state }),

    checkForUpdates() {
      if (isDisposed) return refuse("UPDATER_DISPOSED");
      if (work.kind === "check" && work.isRunning) return work.ending;
      if (work.isRunning || state.status === "downloading" || state.status === "downloaded")
        return refuse("UPDATER_CONFLICT");
      return begin({ kind: "check", ...started() }, check);
    },

    downloadUpdate() {
      if (isDisposed) return refuse("UPDATER_DISPOSED");
      if (work.kind === "download" && work.isRunning && !work.isCancelled) return work.ending;
      const hasFailed = work.kind === "download" && work.hasFailed && work.version === found?.update.version;
      const isRetry = state.status === "error" && hasFailed;
      if (work.isRunning || !found || (state.status !== "available" && !isRetry)) return refuse("UPDATER_CONFLICT");
      const { update, token: offered } = found;
      const token = offered && !offered.cancelled ? offered : parts.createCancellationToken();
      const task: Download = {
        kind: "download",
        ...started(),
        version: update.version,
        token,
        isCancelled: false,
        hasFailed: false,
        transfer: Promise.resolve(),
      };
      return begin(task, () => download(task, update));
    },

    async cancelDownload() {
      if (isDisposed) throw updaterError("UPDATER_DISPOSED");
      if (work.kind !== "download" || !work.isRunning || work.hasFailed) throw updaterError("UPDATER_CONFLICT");
      if (!isCancelToken(work.token)) throw updaterError("UPDATER_CANCEL_UNAVAILABLE");
      await cancel(work, work.token);
    },

    async installUpdate() {
      if (isDisposed) throw updaterError("UPDATER_DISPOSED");
      if (work.kind === "install" && (work.isRunning || !work.hasFailed)) {
        await work.ending;
        return;
      }
      if (work.isRunning) throw updaterError("UPDATER_CONFLICT");
      const isRetry = state.status === "error" && state.code === "UPDATER_INSTALL_FAILED";
      if (!found || (state.status !== "downloaded" && !isRetry)) throw updaterError("UPDATER_NOT_DOWNLOADED");
      const { update } = found;
      const task: Install = { kind: "install", ...started(), version: update.version, hasFailed: false };
      await begin(task, () => install(task, update));
    },

    scheduleAutomaticCheck() {
      if (isDisposed || cancelSchedule) return;
      schedule(DEFAULT_AUTOMATIC_CHECK_INITIAL_DELAY_MS);
    },

    dispose() {
      isDisposed = true;
      cancelSchedule?.();
      for (const [event, listener] of listeners) updater.off(event, listener);
    },
  };
  return controller;
}

const started = (): Task => ({ isRunning: true, ending: Promise.resolve() });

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

function isAmount(value: unknown): value is number {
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
