import { singleFlight, type Timers, withTimeout } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { BetaUpdateState, UpdateState } from "@ostrel/protocol/update";
import type { CancelToken, Updater } from "@ostrel/shell/port";
import { errorCode } from "../util/paths";
import { quietTimers } from "../util/timers";
import {
  type BetaContext,
  candidateArtifacts,
  feedBase,
  isAccountFingerprint,
  isBetaContext,
  requireAuthorizedFile,
  type UpdateContext,
  type UpdateContextInput,
  validateBetaContext,
  validateInfo,
} from "./update-context";
import { authorizationError, withCode } from "./update-errors";
import type { SelfUpdater, UpdateOwner } from "./update-parts";

const CONTEXT_TIMEOUT_MS = 25_000;
const FIRST_TICK_MS = 5_000;
const STABLE_TICK_MS = 5 * 60_000;
/** Shorter than a ticket of the beta feed is valid. */
const BETA_TICK_MS = 30_000;

export interface CoordinatorParts {
  readonly updater: Updater;
  readonly createController: (
    updater: SelfUpdater,
    onState: (state: UpdateState) => void,
    authorizeInstall: () => Promise<void>,
  ) => UpdateOwner;
  readonly context: (input: UpdateContextInput, signal: AbortSignal) => Promise<unknown>;
  readonly input: Omit<UpdateContextInput, "allowBeta">;
  readonly configureStable: (updater: Updater) => void;
  readonly initialEnabled: boolean;
  readonly initialAccount: unknown;
  readonly saveEnabled: (enabled: boolean, account?: string) => Promise<void>;
  readonly onState: (state: UpdateState) => void;
  readonly onBetaState: (state: BetaUpdateState) => void;
}

export interface UpdateCoordinator extends UpdateOwner {
  /** Whether the platform's updater may make this request. */
  allowRequest(url: string): boolean;
  getBetaState(): Promise<BetaUpdateState>;
  setBetaEnabled(enabled: boolean): Promise<BetaUpdateState>;
}

/**
 * Owns the platform's updater. Every check starts on the public feed, without credentials; an account that the
 * engine declares eligible is then led to the beta feed, with a ticket and with nothing else in reach. When that
 * right changes, the controller and all it has found are thrown away.
 */
export function createBetaUpdateCoordinator(parts: CoordinatorParts, timers: Timers = quietTimers): UpdateCoordinator {
  const { updater } = parts;
  let account = isAccountFingerprint(parts.initialAccount) ? parts.initialAccount : undefined;
  let enabled = parts.initialEnabled && account !== undefined;
  let beta: BetaUpdateState = { enabled, status: "unknown", eligible: false };
  let state: UpdateState;
  /** Grows when the authorization changes: work of an older generation has no effect any more. */
  let generation = 0;
  let selected: BetaContext | null = null;
  let areRequestsBlocked = false;
  let token: CancelToken | undefined;
  let controller: UpdateOwner | null = null;
  let question: AbortController | null = null;
  let nativeWork: Promise<unknown> | null = null;
  let operation: "check" | "download" | "install" | null = null;
  let isChanging = false;
  /** The installer has taken over: it still reads from this process, and the engine has been stopped for it. */
  let isHandedOver = false;
  let isDisposed = false;
  let isScheduled = false;
  let cancelSchedule = () => {};

  const isStale = (epoch: number) => isDisposed || generation !== epoch;
  const requireCurrent = (epoch: number) => {
    if (isStale(epoch)) throw authorizationError("UPDATER_CONTEXT_CHANGED");
  };

  function publish(next: UpdateState): void {
    if (next.status === "error") isHandedOver = false;
    state = next;
    parts.onState({ ...next });
  }

  function publishBeta(change: Partial<BetaUpdateState>): void {
    beta = { ...beta, ...change };
    parts.onBetaState({ ...beta });
  }

  function invalidate(): void {
    generation += 1;
    question?.abort(authorizationError("UPDATER_CONTEXT_CHANGED"));
    // Where updates are unsupported, there is no authorization to end.
    if (state.status === "unsupported") return;
    try {
      token?.cancel();
    } catch {
      // The download ends even if it can't be cancelled: its requests are refused from now on.
    }
    token = undefined;
    controller?.dispose();
    controller = null;
    selected = null;
    areRequestsBlocked = true;
    updater.requestHeaders = null;
    updater.autoInstallOnAppQuit = false;
    updater.closeInstallServer();
    publish({ status: "idle" });
  }

  /** Asks the engine about this account. A newer question takes the place of one that still runs. */
  async function query(allowBeta: boolean, epoch: number): Promise<UpdateContext> {
    question?.abort(authorizationError("UPDATER_QUERY_SUPERSEDED"));
    const mine = new AbortController();
    question = mine;
    const input = { ...parts.input, allowBeta };
    try {
      const ask = (signal: AbortSignal) =>
        parts.context(input, signal).catch(() => {
          throw authorizationError(); // the engine's own error may name its address
        });
      const reply = await withTimeout(ask, {
        timeoutMs: CONTEXT_TIMEOUT_MS,
        signal: mine.signal,
        timers,
        reason: () => authorizationError(),
      });
      requireCurrent(epoch);
      if (isPlainRecord(reply) && reply["status"] === "unavailable") {
        publishBeta({ status: unavailableStatus(reply["reason"]), eligible: false });
        throw authorizationError();
      }
      const context = validateBetaContext(reply, input, timers.now());
      if (enabled && context.account !== account) {
        await forgetAccount();
        throw authorizationError("UPDATER_CONTEXT_CHANGED");
      }
      publishBeta({ status: context.eligible ? "eligible" : "ineligible", eligible: context.eligible });
      return context;
    } catch (error) {
      if (question === mine && !isStale(epoch) && beta.status === "unknown") {
        publishBeta({ status: "unavailable", eligible: false });
      }
      throw error;
    } finally {
      if (question === mine) question = null;
    }
  }

  /** Switches beta updates off when another account has signed in, which hasn't chosen them. */
  async function forgetAccount(): Promise<void> {
    enabled = false;
    account = undefined;
    invalidate();
    publishBeta({ enabled: false, status: "unknown", eligible: false });
    // If this can't be stored, the next start reads the old choice and notices the other account again.
    await parts.saveEnabled(false).catch(() => {});
  }

  function applyTicket(context: BetaContext): void {
    selected = context;
    updater.requestHeaders = { Authorization: `Bearer ${context.ticket}` };
  }

  /** Renews the ticket of the beta update in hand. Any other answer than the last one ends it. */
  async function requireAuthorization(epoch: number): Promise<void> {
    if (!selected) return;
    try {
      const context = await query(true, epoch);
      requireCurrent(epoch);
      const isSame =
        enabled &&
        context.eligible &&
        isBetaContext(context) &&
        context.account === account &&
        JSON.stringify(context.candidate) === JSON.stringify(selected?.candidate);
      if (!isSame) throw authorizationError("UPDATER_CONTEXT_CHANGED");
      applyTicket(context);
    } catch (error) {
      if (errorCode(error) !== "UPDATER_QUERY_SUPERSEDED" && !isStale(epoch)) {
        invalidate();
        publish({ status: "error", message: "Update authorization changed", code: "UPDATER_CONTEXT_CHANGED" });
      }
      throw error;
    }
  }

  /** Keeps the work of the platform's updater in `nativeWork` while it runs: it may outlive its controller. */
  async function native<T>(work: () => Promise<T>): Promise<T> {
    const mine = work();
    nativeWork = mine;
    try {
      return await mine;
    } finally {
      if (nativeWork === mine) nativeWork = null;
    }
  }

  async function check(epoch: number): Promise<unknown> {
    let context: BetaContext | null = null;
    selected = null;
    updater.requestHeaders = null;
    parts.configureStable(updater);
    areRequestsBlocked = false;
    updater.allowPrerelease = false;
    updater.allowDowngrade = false;
    if (enabled) {
      // Without an answer the public feed is used.
      const answer = await query(true, epoch).catch(() => null);
      requireCurrent(epoch);
      if (answer && isBetaContext(answer)) {
        context = answer;
        applyTicket(context);
        const url = feedBase(context.candidate);
        updater.setFeedURL({ provider: "generic", url, channel: "beta", useMultipleRangeRequest: false });
        updater.channel = "beta";
        updater.allowPrerelease = true;
        updater.allowDowngrade = false; // setting `channel` switches it on
      }
    }
    // A differential download would also need files of older releases, and the ticket doesn't cover them.
    updater.disableDifferentialDownload = context !== null;
    updater.disableWebInstaller = true;
    const result = await native(async () => updater.checkForUpdates());
    requireCurrent(epoch);
    if (context && isPlainRecord(result) && result["isUpdateAvailable"] === true) {
      validateInfo(result["updateInfo"] ?? result["versionInfo"], context);
    }
    return result;
  }

  /** The updater as one controller sees it: silent as soon as the authorization has changed. */
  function adapter(epoch: number): SelfUpdater {
    type Listener = Parameters<Updater["on"]>[1];
    const wrappers = new Map<Listener, Listener>();
    let downloaded: { readonly info: unknown; readonly announce: () => void } | undefined;
    return {
      get autoDownload() {
        return updater.autoDownload;
      },
      set autoDownload(value) {
        updater.autoDownload = value;
      },
      get autoInstallOnAppQuit() {
        return updater.autoInstallOnAppQuit;
      },
      set autoInstallOnAppQuit(value) {
        updater.autoInstallOnAppQuit = value;
      },
      get allowPrerelease() {
        return updater.allowPrerelease;
      },
      set allowPrerelease(value) {
        updater.allowPrerelease = value;
      },
      on(event, listener) {
        const wrapper: Listener = (value) => {
          if (isStale(epoch)) return;
          // A file of the beta feed is announced only when it is known to be the one that was authorized.
          if (event === "update-downloaded" && selected) downloaded = { info: value, announce: () => listener(value) };
          else listener(value);
        };
        wrappers.set(listener, wrapper);
        return updater.on(event, wrapper);
      },
      off(event, listener) {
        const wrapper = wrappers.get(listener);
        return wrapper && updater.off(event, wrapper);
      },
      checkForUpdates: () => check(epoch),
      async downloadUpdate(cancellation) {
        token = cancellation;
        await requireAuthorization(epoch);
        requireCurrent(epoch);
        const result = await native(async () => updater.downloadUpdate(cancellation));
        requireCurrent(epoch);
        if (selected) {
          await requireAuthorizedFile(downloaded?.info, selected);
          requireCurrent(epoch);
          downloaded?.announce();
        }
        return result;
      },
    };
  }

  function getController(): UpdateOwner {
    if (controller) return controller;
    const epoch = generation;
    controller = parts.createController(
      adapter(epoch),
      (next) => {
        if (!isStale(epoch)) publish(next);
      },
      async () => {
        await requireAuthorization(epoch);
        requireCurrent(epoch);
      },
    );
    return controller;
  }

  async function run(kind: NonNullable<typeof operation>, work: (owner: UpdateOwner) => Promise<unknown>) {
    if (isDisposed) throw authorizationError("UPDATER_DISPOSED");
    // The updater serves one operation at a time, and one of an old controller may still run.
    if (operation || nativeWork || isChanging) throw authorizationError("UPDATER_CONFLICT");
    operation = kind;
    try {
      await work(getController());
    } catch (error) {
      throw withCode(errorCode(error) || "UPDATER_BETA_UNAVAILABLE");
    } finally {
      operation = null;
    }
  }

  const checkForUpdates = () => run("check", (owner) => owner.checkForUpdates());

  function schedule(delayMs: number): void {
    cancelSchedule = timers.after(delayMs, () => void tick());
  }

  async function tick(): Promise<void> {
    // Not while a download waits for its authorization: a new `query` would abort that one.
    const isTransferring = state.status === "downloading" && nativeWork !== null;
    const isIdle = operation === null && nativeWork === null;
    const isUpdateInHand = ["downloaded", "downloading", "cancelling"].includes(state.status);
    try {
      if (isChanging || isHandedOver) return;
      if (selected && (isIdle || isTransferring)) await requireAuthorization(generation);
      else if (!selected && isIdle && !isUpdateInHand) await checkForUpdates();
    } catch {
      // The failure is in the state.
    } finally {
      if (!isDisposed) schedule(enabled ? BETA_TICK_MS : STABLE_TICK_MS);
    }
  }

  const joined = singleFlight<"beta", BetaUpdateState>();

  async function refreshBeta(): Promise<BetaUpdateState> {
    if (state.status === "unsupported") return { enabled, status: "unsupported", eligible: false };
    // A failure is in the state.
    if (!operation && !isChanging && !nativeWork && !isHandedOver) await query(false, generation).catch(() => {});
    return { ...beta };
  }

  // Without any listener the updater would throw its errors.
  updater.on("error", () => {});
  state = getController().getState();

  return {
    allowRequest(url) {
      if (areRequestsBlocked || !selected) return !areRequestsBlocked;
      if (!URL.canParse(url)) return false;
      const address = new URL(url);
      address.searchParams.delete("noCache"); // the updater adds it to the feed
      const { candidate } = selected;
      return address.href === candidate.feedUrl || candidateArtifacts(candidate).has(address.href);
    },

    getState: () => ({ ...state }),
    checkForUpdates,
    downloadUpdate: () => run("download", (owner) => owner.downloadUpdate()),
    async installUpdate() {
      await run("install", (owner) => owner.installUpdate());
      isHandedOver = true;
    },
    async cancelDownload() {
      if (!controller) throw authorizationError("UPDATER_CONFLICT");
      await controller.cancelDownload();
    },

    getBetaState: () => joined("beta", refreshBeta),

    async setBetaEnabled(value) {
      const isInstalling = operation === "install" || isHandedOver;
      if (isDisposed || isChanging || isInstalling) throw authorizationError("UPDATER_CONFLICT");
      if (value && state.status === "unsupported") throw authorizationError();
      isChanging = true;
      try {
        if (value) {
          if (operation || nativeWork) throw authorizationError("UPDATER_CONFLICT");
          const context = await query(false, generation);
          if (!context.eligible) throw authorizationError();
          invalidate();
          account = context.account;
        } else {
          enabled = false;
          invalidate();
          publishBeta({ enabled: false });
        }
        await parts.saveEnabled(value, value ? account : undefined);
        if (isDisposed) return { ...beta };
        enabled = value;
        publishBeta(value ? { enabled, status: "eligible", eligible: true } : { enabled });
        return { ...beta };
      } finally {
        isChanging = false;
      }
    },

    scheduleAutomaticCheck() {
      if (isScheduled || isDisposed || state.status === "unsupported") return;
      isScheduled = true;
      schedule(FIRST_TICK_MS);
    },

    dispose() {
      if (isDisposed) return;
      cancelSchedule();
      invalidate();
      isDisposed = true;
    },
  };
}

function unavailableStatus(reason: unknown): BetaUpdateState["status"] {
  if (reason === "missing" || reason === "login_required" || reason === "account_changed") return "login_required";
  if (reason === "not_eligible") return "ineligible";
  return reason === "unsupported" ? "unsupported" : "unavailable";
}
