import { systemTimers, type Timers, waitWithAbort } from "@ostrel/protocol/async";
import { createLruCache, type LruCache } from "@ostrel/protocol/collections";
import { getAuthRevision, getAuthSnapshot } from "../account/authStatus";
import { createLoginClient } from "../account/loginClient";
import { getModelInventoryCoordinator } from "../account/modelInventory";
import { listModelOptions } from "../account/modelOptions";
import { getModelInventoryGeneration, isModelInventoryTrusted } from "../account/modelTrust";
import type { EngineRuntime } from "../core/engineRuntime";
import type { EngineInstance } from "../store/engineStore";
import { prepareSchedulerDirectory } from "../wrappers/metadataScheduler";
import { WorkspaceAdmissionError, type WorkspaceAdmissionFailure } from "./admissionError";

const WORKSPACE_PREPARATION_TIMEOUT_MS = 30_000;
const WORKSPACE_READINESS_TTL_MS = 60_000;
const WORKSPACE_READINESS_CACHE_SIZE = 8;

/** Stands for the facts under which a workspace was ready. Its identity counts, not its content. */
export interface WorkspaceAdmissionProof {
  readonly directory: string;
}

/** The facts that must not have changed since. */
interface ReadinessFacts {
  readonly instance: EngineInstance;
  readonly authRevision: number;
  readonly providerGeneration: number;
  readonly accountEpoch: number;
  readonly verifiedAt: number;
}

export type VerifiedWorkspaceReadiness = ReadinessFacts;

interface Preparation {
  readonly controller: AbortController;
  readonly callerSignal: AbortSignal;
  error?: WorkspaceAdmissionError;
  proof?: WorkspaceAdmissionProof;
  readonly cancel: (kind: WorkspaceAdmissionFailure) => void;
}

interface ProofFacts extends ReadinessFacts {
  readonly runtime: EngineRuntime;
  readonly preparation: Preparation;
  /** The earlier check that was taken over, if one was. */
  readonly readiness: VerifiedWorkspaceReadiness | undefined;
}

interface AdmissionState {
  pending: Preparation | undefined;
  active: WorkspaceAdmissionProof | undefined;
}

interface ReadinessCache {
  readonly entries: LruCache<string, VerifiedWorkspaceReadiness>;
  readonly stop: () => void;
}

const factsByProof = new WeakMap<WorkspaceAdmissionProof, ProofFacts>();
const admissions = new WeakMap<EngineRuntime, AdmissionState>();
const caches = new WeakMap<EngineRuntime, ReadinessCache>();

const instanceOf = (runtime: EngineRuntime, directory: string) => runtime.store.get().instances[directory];

/** The models belong to this account, and at least one can be used. */
function hasUsableModels(runtime: EngineRuntime, directory: string): boolean {
  const inventory = instanceOf(runtime, directory)?.providers;
  return isModelInventoryTrusted(directory) && listModelOptions(inventory).length > 0;
}

function isReadyNow(runtime: EngineRuntime, directory: string): boolean {
  return (
    runtime.sseState.get().state === "connected" &&
    getAuthSnapshot(directory)?.status === "ready" &&
    hasUsableModels(runtime, directory)
  );
}

function holds(runtime: EngineRuntime, directory: string, facts: ReadinessFacts): boolean {
  return (
    instanceOf(runtime, directory) === facts.instance &&
    getModelInventoryCoordinator(runtime).intentEpoch() === facts.accountEpoch &&
    getAuthRevision(directory) === facts.authRevision &&
    getModelInventoryGeneration(directory) === facts.providerGeneration
  );
}

// What was found ready is taken for ready for a while

export function recordWorkspaceReadiness(
  runtime: EngineRuntime,
  directory: string,
  verifiedAt: number = performance.now(),
): void {
  const instance = instanceOf(runtime, directory);
  if (!instance || !isReadyNow(runtime, directory)) return;
  const cache = caches.get(runtime) ?? createCache(runtime);
  cache.entries.set(directory, {
    instance,
    verifiedAt,
    authRevision: getAuthRevision(directory),
    providerGeneration: getModelInventoryGeneration(directory),
    accountEpoch: getModelInventoryCoordinator(runtime).intentEpoch(),
  });
}

function createCache(runtime: EngineRuntime): ReadinessCache {
  const entries = createLruCache<string, VerifiedWorkspaceReadiness>({ entries: WORKSPACE_READINESS_CACHE_SIZE });
  const stop = runtime.sseState.subscribe(() => {
    if (runtime.sseState.get().state !== "connected") entries.clear();
  });
  const cache = { entries, stop };
  caches.set(runtime, cache);
  return cache;
}

export function getVerifiedWorkspaceReadiness(
  runtime: EngineRuntime,
  directory: string,
  now: number = performance.now(),
): VerifiedWorkspaceReadiness | undefined {
  const entries = caches.get(runtime)?.entries;
  // Reading doesn't make it younger.
  const entry = entries?.peek(directory);
  if (!entry) return undefined;
  const age = now - entry.verifiedAt;
  const isFresh = age >= 0 && age < WORKSPACE_READINESS_TTL_MS;
  if (isFresh && isReadyNow(runtime, directory) && holds(runtime, directory, entry)) return entry;
  entries?.delete(directory);
  return undefined;
}

function dropWorkspaceReadiness(runtime: EngineRuntime): void {
  caches.get(runtime)?.stop();
  caches.delete(runtime);
}

// Preparing and admitting

export interface PreparationOptions {
  /** Lets an earlier check stand in for the engine's answers. */
  readonly reuse?: boolean;
  readonly timers?: Timers;
  /** A clock that never goes back. */
  readonly now?: () => number;
}

/** Makes sure that the workspace is signed in and has models. Rejects with a `WorkspaceAdmissionError`. */
export async function prepareWorkspaceAdmission(
  runtime: EngineRuntime,
  directory: string,
  signal: AbortSignal,
  { reuse = false, timers = systemTimers, now = () => performance.now() }: PreparationOptions = {},
): Promise<WorkspaceAdmissionProof> {
  if (signal.aborted) throw new WorkspaceAdmissionError("cancelled");
  const state = admissions.get(runtime) ?? { pending: undefined, active: undefined };
  admissions.set(runtime, state);
  state.pending?.cancel("superseded");
  const preparation = createPreparation(signal);
  state.pending = preparation;
  const coordinator = getModelInventoryCoordinator(runtime);
  const accountEpoch = coordinator.intentEpoch();
  const releasePriority = prepareSchedulerDirectory(runtime, directory);
  const onAbort = () => preparation.cancel("cancelled");
  signal.addEventListener("abort", onAbort, { once: true });
  const stopTimer = timers.after(WORKSPACE_PREPARATION_TIMEOUT_MS, () => preparation.cancel("timeout"));
  let stage: "auth" | "models" = "auth";

  const isSuperseded = () =>
    admissions.get(runtime) !== state || state.pending !== preparation || coordinator.intentEpoch() !== accountEpoch;
  const checkCurrent = () => {
    if (preparation.error) throw preparation.error;
    if (isSuperseded()) throw new WorkspaceAdmissionError("superseded");
  };
  const prove = (facts: ReadinessFacts, readiness?: VerifiedWorkspaceReadiness) => {
    const proof: WorkspaceAdmissionProof = Object.freeze({ directory });
    factsByProof.set(proof, { ...facts, runtime, preparation, readiness });
    preparation.proof = proof;
    return proof;
  };

  async function prepare(): Promise<WorkspaceAdmissionProof> {
    checkCurrent();
    const verified = reuse ? getVerifiedWorkspaceReadiness(runtime, directory, now()) : undefined;
    if (verified) return prove(verified, verified);
    const login = createLoginClient(runtime.transport, directory, { timers });
    const limited = preparation.controller.signal;
    const status = await coordinator.readAuth(directory, () => login.status(limited));
    checkCurrent();
    if (status.status !== "ready") throw new WorkspaceAdmissionError("auth", status);
    const authRevision = getAuthRevision(directory);
    const providerGeneration = getModelInventoryGeneration(directory);
    stage = "models";
    const instance = runtime.actions.ensureInstance(directory);
    const facts = { instance, authRevision, providerGeneration, accountEpoch };
    await coordinator.refreshProviders(directory, { load: () => login.providers(limited) });
    checkCurrent();
    const verifiedAt = now();
    if (!holds(runtime, directory, { ...facts, verifiedAt })) throw new WorkspaceAdmissionError("superseded");
    const auth = getAuthSnapshot(directory);
    if (auth?.status !== "ready") throw new WorkspaceAdmissionError("auth", auth ?? undefined);
    if (!hasUsableModels(runtime, directory)) throw new WorkspaceAdmissionError("models");
    return prove({ ...facts, verifiedAt });
  }

  try {
    return await waitWithAbort(prepare(), preparation.controller.signal);
  } catch (failure) {
    const error = preparation.error ?? explainFailure(failure, isSuperseded(), stage);
    preparation.cancel(error.kind);
    if (state.pending === preparation) state.pending = undefined;
    throw error;
  } finally {
    releasePriority();
    stopTimer();
    signal.removeEventListener("abort", onAbort);
  }
}

function createPreparation(callerSignal: AbortSignal): Preparation {
  const controller = new AbortController();
  const preparation: Preparation = {
    controller,
    callerSignal,
    cancel(kind) {
      if (controller.signal.aborted) return;
      const error = new WorkspaceAdmissionError(kind);
      preparation.error = error;
      controller.abort(new DOMException(error.message, "AbortError"));
    },
  };
  return preparation;
}

function explainFailure(failure: unknown, isSuperseded: boolean, stage: "auth" | "models"): WorkspaceAdmissionError {
  if (failure instanceof WorkspaceAdmissionError) return failure;
  if (isSuperseded) return new WorkspaceAdmissionError("superseded");
  const name = failure instanceof Error ? failure.name : "";
  if (name === "TimeoutError") return new WorkspaceAdmissionError("timeout");
  return new WorkspaceAdmissionError(name === "AbortError" ? "superseded" : stage);
}

export function isWorkspaceAdmissionValid(
  runtime: EngineRuntime,
  directory: string,
  proof: WorkspaceAdmissionProof,
): boolean {
  const facts = factsByProof.get(proof);
  const state = admissions.get(runtime);
  if (!facts || !state || facts.runtime !== runtime || proof.directory !== directory) return false;
  if (state.active !== proof) {
    const { preparation, readiness } = facts;
    if (state.pending !== preparation || preparation.proof !== proof) return false;
    if (preparation.callerSignal.aborted || preparation.controller.signal.aborted) return false;
    if (readiness && getVerifiedWorkspaceReadiness(runtime, directory) !== readiness) return false;
  }
  return (
    holds(runtime, directory, facts) &&
    getAuthSnapshot(directory)?.status === "ready" &&
    hasUsableModels(runtime, directory)
  );
}

/** Makes it the runtime's active proof. False when it no longer holds. */
export function admitWorkspace(runtime: EngineRuntime, proof: WorkspaceAdmissionProof): boolean {
  const { directory } = proof;
  const state = admissions.get(runtime);
  const facts = factsByProof.get(proof);
  if (!state || !facts || !isWorkspaceAdmissionValid(runtime, directory, proof)) return false;
  state.active = proof;
  if (state.pending?.proof === proof) state.pending = undefined;
  recordWorkspaceReadiness(runtime, directory, facts.verifiedAt);
  return true;
}

export function getActiveWorkspaceAdmission(
  runtime: EngineRuntime,
  directory: string,
): WorkspaceAdmissionProof | undefined {
  const active = admissions.get(runtime)?.active;
  return active && isWorkspaceAdmissionValid(runtime, directory, active) ? active : undefined;
}

export function disposeWorkspaceAdmission(runtime: EngineRuntime): void {
  admissions.get(runtime)?.pending?.cancel("cancelled");
  admissions.delete(runtime);
  dropWorkspaceReadiness(runtime);
}
