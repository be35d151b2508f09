import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { AuthStatusSnapshot, ProviderInventory } from "@ostrel/protocol/engine";
import { perOwner } from "../../util/store";
import type { EngineState, StoreActions } from "../store/engineStore";
import type { ObservableState } from "../store/observableState";
import { conversationUnchanged } from "../store/records";
import type { EngineClient } from "../wire/engineClient";
import { cancelAuthRefresh, readAuthStatus, refreshAuthStatus } from "./authStatus";
import {
  advanceModelInventoryGeneration,
  getModelInventoryGeneration,
  isModelInventoryTrusted,
  markModelInventoryUntrusted,
  settleModelInventoryTrust,
} from "./modelTrust";

const INVENTORY_TIMEOUT_MS = 30_000;
const SWEEP_WORKERS = 2;

type LoadInventory = () => Promise<ProviderInventory>;

interface ProviderRefreshOptions {
  /** Takes the models out of use until they are loaded. */
  readonly invalidate?: boolean;
  /** Reads the sign-in status too. */
  readonly auth?: boolean;
  readonly load?: LoadInventory | undefined;
}

/** Keeps sign-in status and models in step while the account changes. One for each runtime. */
export interface ModelInventoryCoordinator {
  refreshProviders(directory: string, options?: ProviderRefreshOptions): Promise<ProviderInventory>;
  /** All workspaces that the page knows. Rejects at its end if one failed. */
  refreshAll(options?: { readonly invalidate?: boolean; readonly exclude?: string }): Promise<void>;
  readAuth(directory: string, load: () => Promise<AuthStatusSnapshot>): Promise<AuthStatusSnapshot>;
  /** Advances whenever somebody signs in or out: whoever noted it before is out of date. */
  intentEpoch(): number;
  subscribeIntent(listener: () => void): () => void;
  onProviderEvent(): Promise<void>;
  /** Holds all loads back until the change of the account is over. */
  beginMutation(): number;
  finishMutation(id: number): Promise<void>;
  beginLogin(directory: string): number;
  /** True when the models were loaded for this very sign-in. */
  commitLogin(directory: string, generation: number): boolean;
  dispose(): void;
}

/** What the coordinator needs of a runtime. */
export interface InventoryRuntime {
  readonly api: Pick<EngineClient, "authStatus" | "getProviders">;
  readonly store: ObservableState<EngineState>;
  readonly actions: Pick<StoreActions, "refreshProviders" | "invalidateProviders" | "hydrateInstance">;
}

interface LoadEntry {
  /** What is being loaded is old already. */
  dirty: boolean;
  auth: boolean;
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

export function createModelInventoryCoordinator(
  runtime: InventoryRuntime,
  loadProviders: (directory: string) => Promise<ProviderInventory> = runtime.api.getProviders,
  timers: Timers = systemTimers,
): ModelInventoryCoordinator {
  const { api, store, actions } = runtime;
  const known = new Set<string>();
  const loads = new Map<string, LoadEntry>();
  const intents = createEmitter();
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

  /** Hard: the account has changed, so nothing that was asked before counts. */
  function invalidate(directory: string, isHard: boolean): void {
    known.add(directory);
    if (isHard) {
      cancelAuthRefresh(directory);
      advanceModelInventoryGeneration(directory);
    } else markModelInventoryUntrusted(directory);
    actions.invalidateProviders(directory);
    const entry = loads.get(directory);
    if (!entry) return;
    entry.dirty = true;
    if (!isHard) return;
    entry.load = undefined;
    entry.wake();
  }

  function invalidateAll(): void {
    for (const directory of directories()) invalidate(directory, true);
  }

  function refreshProviders(
    directory: string,
    { invalidate: isInvalid = false, auth = false, load }: ProviderRefreshOptions = {},
  ): Promise<ProviderInventory> {
    if (isDisposed) return Promise.reject(superseded());
    known.add(directory);
    if (isInvalid) invalidate(directory, false);
    const running = loads.get(directory);
    if (running?.promise) {
      if (load) Object.assign(running, { load, dirty: true });
      if (auth && !running.auth) Object.assign(running, { auth, dirty: true });
      return running.promise;
    }
    const entry: LoadEntry = { dirty: false, auth, load, promise: undefined, wake: () => {} };
    loads.set(directory, entry);
    const promise = loadUntilSettled(directory, entry).finally(() => {
      if (loads.get(directory) === entry) loads.delete(directory);
    });
    entry.promise = promise;
    return promise;
  }

  async function loadUntilSettled(directory: string, entry: LoadEntry): Promise<ProviderInventory> {
    while (true) {
      await mutationEnd();
      checkAlive();
      entry.dirty = false;
      const generation = markModelInventoryUntrusted(directory);
      const load = entry.load ?? (() => loadProviders(directory));
      entry.load = undefined;
      try {
        const wasStored = await runRound(directory, entry, load);
        checkAlive();
        if (wasStored === undefined || entry.dirty || mutation) continue;
        const inventory = instanceOf(directory)?.providers;
        if (!wasStored || !inventory) throw superseded();
        // An empty update, so that views read the mark again.
        if (settleModelInventoryTrust(directory, generation, true)) {
          store.update(() => {}, conversationUnchanged(directory));
        }
        return inventory;
      } catch (error) {
        if (!isDisposed && (entry.dirty || mutation)) continue;
        settleModelInventoryTrust(directory, generation, false);
        throw error;
      }
    }
  }

  /** Whether the models were stored; undefined when the round was ended early. */
  async function runRound(directory: string, entry: LoadEntry, load: LoadInventory): Promise<boolean | undefined> {
    let stopTimer = () => {};
    const timeout = new Promise<never>((_resolve, reject) => {
      stopTimer = timers.after(INVENTORY_TIMEOUT_MS, () => {
        actions.invalidateProviders(directory);
        reject(new DOMException("Model inventory request timed out", "TimeoutError"));
      });
    });
    const woken = new Promise<undefined>((resolve) => {
      entry.wake = () => resolve(undefined);
    });
    const stored = Promise.all([
      actions.refreshProviders(directory, { load }),
      entry.auth && refreshAuthStatus(api, directory, { force: true }, timers),
    ]).then(([wasStored]) => wasStored);
    // Its failure matters only if nothing else ended the round before.
    stored.catch(() => {});
    try {
      return await Promise.race([stored, woken, timeout]);
    } finally {
      stopTimer();
    }
  }

  async function loadWorkspace(directory: string, startedAt: number): Promise<void> {
    if (!instanceOf(directory)) {
      markModelInventoryUntrusted(directory);
      await actions.hydrateInstance(directory);
    }
    if (!isDisposed && !mutation && epoch === startedAt) await refreshProviders(directory);
  }

  async function refreshAll({
    invalidate: isInvalid = false,
    exclude,
  }: Parameters<ModelInventoryCoordinator["refreshAll"]>[0] = {}): Promise<void> {
    if (isDisposed) return;
    sweep += 1;
    const thisSweep = sweep;
    const startedAt = epoch;
    const waiting = directories().filter((directory) => directory !== exclude);
    if (isInvalid) for (const directory of waiting) invalidate(directory, false);
    await mutationEnd();
    const isCurrent = () => !isDisposed && sweep === thisSweep && epoch === startedAt;
    const failures: unknown[] = [];
    const work = async () => {
      for (let directory = waiting.shift(); directory !== undefined && isCurrent(); directory = waiting.shift()) {
        const [, load] = await Promise.allSettled([
          refreshAuthStatus(api, directory, { force: true }, timers),
          loadWorkspace(directory, epoch),
        ]);
        // The others must not stay without models because of one.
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

  return {
    refreshProviders,
    refreshAll,
    async readAuth(directory, load) {
      checkAlive();
      const status = await readAuthStatus(api, directory, { load }, timers);
      checkAlive();
      return status;
    },
    intentEpoch: () => epoch,
    subscribeIntent: intents.on,
    onProviderEvent: () => refreshAll({ invalidate: true }),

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
      invalidateAll();
      return lastMutation;
    },
    async finishMutation(id) {
      if (isDisposed || mutation?.id !== id) return;
      releaseMutation();
      await refreshAll({ invalidate: true });
    },

    beginLogin(directory) {
      checkAlive();
      advanceEpoch();
      known.add(directory);
      invalidateAll();
      return getModelInventoryGeneration(directory);
    },
    commitLogin: (directory, generation) =>
      !isDisposed && getModelInventoryGeneration(directory) === generation && isModelInventoryTrusted(directory),

    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      advanceEpoch();
      releaseMutation();
      invalidateAll();
      loads.clear();
      intents.clear();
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
