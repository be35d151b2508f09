import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { AuthStatusSnapshot, ProviderInventory } from "@ostrel/protocol/engine";
import { perOwner } from "../../util/store";
import type { EngineState, StoreActions } from "../store/engineStore";
import type { ObservableState } from "../store/observableState";
import type { EngineClient } from "../wire/engineClient";
import {
  cancelAuthRefresh,
  getConfirmedAuth,
  isSameAccount,
  readAuthStatus,
  refreshAuthStatus,
  subscribeAuthSnapshots,
} from "./authStatus";

const INVENTORY_TIMEOUT_MS = 30_000;
const FRESH_FOR_MS = 60_000;
const SWEEP_WORKERS = 2;

type LoadInventory = () => Promise<ProviderInventory>;

interface ProviderRefreshOptions {
  /** A load that runs already is repeated: its answer may be older than the change that the caller knows of. */
  readonly anew?: boolean;
  /** Reads the sign-in status too. */
  readonly auth?: boolean;
  readonly load?: LoadInventory | undefined;
}

/**
 * Keeps the models of each workspace in step with the account. The list in the store always belongs to the account that is
 * signed in: a change of the account takes it away, and nothing else does. While it is read again, it stays in use.
 */
export interface ModelInventoryCoordinator {
  refreshProviders(directory: string, options?: ProviderRefreshOptions): Promise<ProviderInventory>;
  /** All workspaces that the page knows, anew. Rejects at its end if one failed. */
  refreshAll(options?: { readonly exclude?: string }): Promise<void>;
  readAuth(directory: string, load: () => Promise<AuthStatusSnapshot>): Promise<AuthStatusSnapshot>;
  /** The last read of the models failed. */
  hasFailed(directory: string): boolean;
  /** The last read took too long. */
  hasTimedOut(directory: string): boolean;
  isLoading(directory: string): boolean;
  /** The models were read a short while ago. */
  isFresh(directory: string): boolean;
  /** Calls the listener after each load, whatever became of it. */
  subscribe(listener: () => void): () => void;
  /** Rises whenever a change of the account begins in this page: what was begun at a lower number is out of date. */
  intentEpoch(): number;
  subscribeIntent(listener: () => void): () => void;
  onProviderEvent(): Promise<void>;
  /** Holds all loads back until the change of the account is over. */
  beginMutation(): number;
  finishMutation(id: number): Promise<void>;
  /** Returns what `commitLogin` takes. */
  beginLogin(directory: string): number;
  /** True when the models were loaded for this very sign-in. */
  commitLogin(directory: string, login: number): boolean;
  dispose(): void;
}

/** What the coordinator needs of a runtime. */
export interface InventoryRuntime {
  readonly api: Pick<EngineClient, "authStatus" | "getProviders">;
  readonly store: ObservableState<EngineState>;
  readonly actions: Pick<StoreActions, "refreshProviders" | "invalidateProviders" | "hydrateInstance">;
}

interface LoadEntry {
  /** The answer of the running load is out of date: another round follows. */
  dirty: boolean;
  load: LoadInventory | undefined;
  promise: Promise<ProviderInventory> | undefined;
  /** Ends the current round at once. */
  wake: () => void;
}

interface Mutation {
  readonly id: number;
  readonly released: Promise<void>;
  readonly release: () => void;
}

const superseded = () => new DOMException("Account refresh superseded", "AbortError");
const isAbort = (error: unknown) => error instanceof DOMException && error.name === "AbortError";
const isTimeout = (error: unknown) => error instanceof DOMException && error.name === "TimeoutError";

export function createModelInventoryCoordinator(
  runtime: InventoryRuntime,
  loadProviders: (directory: string) => Promise<ProviderInventory> = runtime.api.getProviders,
  timers: Timers = systemTimers,
): ModelInventoryCoordinator {
  const { api, store, actions } = runtime;
  const known = new Set<string>();
  const loads = new Map<string, LoadEntry>();
  /** By workspace: when its models were read, unless the last try failed. */
  const readAt = new Map<string, number>();
  const failed = new Map<string, unknown>();
  const accounts = new Map<string, AuthStatusSnapshot>();
  const intents = createEmitter();
  const ends = createEmitter();
  let epoch = 0;
  let mutation: Mutation | undefined;
  let lastMutation = 0;
  let sweep = 0;
  let isDisposed = false;

  const instanceOf = (directory: string) => store.get().instances[directory];
  const directories = () => [...new Set([...known, ...Object.keys(store.get().instances)])];

  function advanceEpoch(): void {
    epoch += 1;
    intents.emit();
  }

  function checkAlive(): void {
    if (isDisposed) throw superseded();
  }

  async function mutationEnd(): Promise<void> {
    while (mutation) await mutation.released;
  }

  /** The account has changed: drops the workspace's models, and the result of a load that runs. */
  function takeAway(directory: string): void {
    known.add(directory);
    readAt.delete(directory);
    actions.invalidateProviders(directory);
    const entry = loads.get(directory);
    if (!entry) return;
    entry.dirty = true;
    entry.load = undefined;
    entry.wake();
  }

  function takeAllAway(): void {
    for (const directory of directories()) {
      cancelAuthRefresh(directory);
      takeAway(directory);
    }
  }

  /** Drops the models of workspaces whose account has changed. It may have been changed in another window. */
  function followAccounts(): void {
    for (const directory of directories()) {
      const account = getConfirmedAuth(directory);
      const before = accounts.get(directory);
      if (!account || account === before) continue;
      accounts.set(directory, account);
      if (before && !isSameAccount(before, account)) takeAway(directory);
    }
  }

  async function refreshProviders(
    directory: string,
    { anew = false, auth = false, load }: ProviderRefreshOptions = {},
  ): Promise<ProviderInventory> {
    checkAlive();
    known.add(directory);
    const [inventory] = await Promise.all([
      loadModels(directory, anew, load),
      auth && mutationEnd().then(() => refreshAuthStatus(api, directory, { force: anew }, timers)),
    ]);
    return inventory;
  }

  function loadModels(directory: string, anew: boolean, load: LoadInventory | undefined): Promise<ProviderInventory> {
    const running = loads.get(directory);
    if (running?.promise) {
      if (load) running.load = load;
      if (load || anew) running.dirty = true;
      return running.promise;
    }
    const entry: LoadEntry = { dirty: false, load, promise: undefined, wake: () => {} };
    loads.set(directory, entry);
    const promise = loadUntilSettled(directory, entry).finally(() => {
      if (loads.get(directory) === entry) loads.delete(directory);
      ends.emit();
    });
    entry.promise = promise;
    return promise;
  }

  async function loadUntilSettled(directory: string, entry: LoadEntry): Promise<ProviderInventory> {
    while (true) {
      await mutationEnd();
      checkAlive();
      entry.dirty = false;
      const load = entry.load ?? (() => loadProviders(directory));
      entry.load = undefined;
      try {
        const wasStored = await runRound(directory, entry, load);
        checkAlive();
        if (wasStored === undefined || entry.dirty || mutation) continue;
        const inventory = instanceOf(directory)?.providers;
        if (!wasStored || !inventory) throw superseded();
        failed.delete(directory);
        readAt.set(directory, timers.now());
        return inventory;
      } catch (error) {
        if (!isDisposed && (entry.dirty || mutation)) continue;
        if (!isAbort(error)) {
          failed.set(directory, error);
          readAt.delete(directory);
        }
        throw error;
      }
    }
  }

  /** Whether the models were stored; undefined when the round was ended early. */
  async function runRound(directory: string, entry: LoadEntry, load: LoadInventory): Promise<boolean | undefined> {
    let stopTimer = () => {};
    const timeout = new Promise<never>((_resolve, reject) => {
      stopTimer = timers.after(INVENTORY_TIMEOUT_MS, () =>
        reject(new DOMException("Model inventory request timed out", "TimeoutError")),
      );
    });
    const woken = new Promise<undefined>((resolve) => {
      entry.wake = () => resolve(undefined);
    });
    const stored = actions.refreshProviders(directory, { load });
    // The round may have ended before: the failure would be an unhandled rejection.
    stored.catch(() => {});
    try {
      return await Promise.race([stored, woken, timeout]);
    } finally {
      stopTimer();
    }
  }

  async function loadWorkspace(directory: string, startedAt: number): Promise<void> {
    if (!instanceOf(directory)) await actions.hydrateInstance(directory);
    if (!isDisposed && !mutation && epoch === startedAt) await refreshProviders(directory, { anew: true });
  }

  async function refreshAll({ exclude }: { readonly exclude?: string } = {}): Promise<void> {
    if (isDisposed) return;
    sweep += 1;
    const thisSweep = sweep;
    const startedAt = epoch;
    const waiting = directories().filter((directory) => directory !== exclude);
    await mutationEnd();
    const isCurrent = () => !isDisposed && sweep === thisSweep && epoch === startedAt;
    const failures: unknown[] = [];
    const work = async () => {
      for (let directory = waiting.shift(); directory !== undefined && isCurrent(); directory = waiting.shift()) {
        const [, load] = await Promise.allSettled([
          refreshAuthStatus(api, directory, { force: true }, timers),
          loadWorkspace(directory, epoch),
        ]);
        // One workspace that fails doesn't keep the others from loading.
        if (load.status === "rejected") failures.push(load.reason);
      }
    };
    await Promise.all(Array.from({ length: Math.min(SWEEP_WORKERS, waiting.length) }, work));
    if (failures.length > 0) throw failures[0];
  }

  function releaseMutation(): void {
    const ended = mutation;
    mutation = undefined;
    ended?.release();
  }

  const stopFollowing = subscribeAuthSnapshots(followAccounts);

  return {
    refreshProviders,
    refreshAll,
    async readAuth(directory, load) {
      checkAlive();
      const status = await readAuthStatus(api, directory, { load }, timers);
      checkAlive();
      return status;
    },
    hasFailed: (directory) => failed.has(directory),
    hasTimedOut: (directory) => isTimeout(failed.get(directory)),
    isLoading: (directory) => loads.has(directory),
    isFresh: (directory) => timers.now() - (readAt.get(directory) ?? Number.NEGATIVE_INFINITY) < FRESH_FOR_MS,
    subscribe: ends.on,
    intentEpoch: () => epoch,
    subscribeIntent: intents.on,
    onProviderEvent: () => refreshAll(),

    beginMutation() {
      checkAlive();
      advanceEpoch();
      lastMutation += 1;
      const previous = mutation;
      let release = () => {};
      const released = new Promise<void>((resolve) => {
        release = resolve;
      });
      mutation = { id: lastMutation, released, release };
      previous?.release();
      takeAllAway();
      return lastMutation;
    },
    async finishMutation(id) {
      if (isDisposed || mutation?.id !== id) return;
      releaseMutation();
      await refreshAll();
    },

    beginLogin(directory) {
      checkAlive();
      advanceEpoch();
      known.add(directory);
      takeAllAway();
      return epoch;
    },
    commitLogin: (directory, login) => !isDisposed && epoch === login && instanceOf(directory)?.providers !== undefined,

    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      stopFollowing();
      advanceEpoch();
      releaseMutation();
      takeAllAway();
      loads.clear();
      intents.clear();
      ends.clear();
    },
  };
}

const coordinators = perOwner<InventoryRuntime, { coordinator?: ModelInventoryCoordinator }>(() => ({}));

export function registerModelInventoryCoordinator(
  runtime: InventoryRuntime,
  coordinator: ModelInventoryCoordinator,
): void {
  coordinators(runtime).coordinator = coordinator;
}

export function getModelInventoryCoordinator(runtime: InventoryRuntime): ModelInventoryCoordinator {
  const entry = coordinators(runtime);
  entry.coordinator ??= createModelInventoryCoordinator(runtime);
  return entry.coordinator;
}
