import { serialChain, systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import { perOwner } from "../../util/store";
import { isSignedOut, type SignedOutStatus } from "../account/signInStatuses";
import { WorkspaceAdmissionError } from "./admissionError";

const ACKNOWLEDGE_TIMEOUT_MS = 10_000;
const RETRY_BASE_MS = 1000;
const MAX_AUTOMATIC_RETRIES = 3;

export type WorkspaceFailure = "auth" | "models" | "timeout" | "superseded" | "commit";

/** Whether work can be done in a workspace: signed in, with models. */
interface WorkspaceReadinessState {
  readonly directory: string;
  readonly phase: "pending" | "ready" | "failed";
  readonly failure?: WorkspaceFailure;
  readonly authentication?: SignedOutStatus;
}

export interface WorkspaceSwitchSnapshot {
  readonly phase: "idle" | "preparing" | "committing" | "failed";
  readonly directory?: string;
  /** The host and the page may be bound to different directories. */
  readonly committing: boolean;
  readonly failure?: WorkspaceFailure;
  readonly authentication?: SignedOutStatus;
  readonly readiness?: WorkspaceReadinessState;
}

export interface WorkspaceSwitchOptions<Proof> {
  readonly isValid: (directory: string) => boolean;
  readonly getCurrent: () => string;
  /** True moves the window first and makes the workspace ready afterwards. */
  readonly backgroundPreparation: boolean;
  readonly canRecover?: (directory: string) => boolean;
  readonly dispatchReady?: (directory: string) => boolean;
  readonly prepare: (directory: string, signal: AbortSignal) => Promise<Proof>;
  readonly valid: (directory: string, proof: Proof) => boolean;
  readonly admit: (proof: Proof) => boolean;
  /** Asks the host to bind the window to the directory. */
  readonly invoke: (directory: string) => Promise<boolean>;
  readonly activate?: (directory: string) => void;
  /** Moves the page. */
  readonly commit: (directory: string) => void;
  readonly timeoutMs?: number;
  readonly timers?: Timers;
}

export interface WorkspaceSwitchController {
  getSnapshot(): WorkspaceSwitchSnapshot;
  subscribe(listener: () => void): () => void;
  /** Ask before work is sent to a workspace. */
  canDispatch(directory: string): boolean;
  /** True when the window now shows the directory. Never rejects. */
  change(directory: string, immediate?: boolean): Promise<boolean>;
  /** Makes the workspace ready again after a while, if that may help. */
  recover(): void;
  /** Another loop looks after failed sign-ins until the returned function is called. */
  delegateAuthRecovery(): () => void;
  cancel(abortPreparation?: boolean): void;
  retry(): Promise<boolean>;
  dispose(): void;
}

export const IDLE_SWITCH_SNAPSHOT: WorkspaceSwitchSnapshot = Object.freeze({ phase: "idle", committing: false });

/** The host hasn't answered in time. It may still do so. */
class WorkspaceAcknowledgementTimeout extends Error {
  override readonly name = "WorkspaceAcknowledgementTimeout";
  readonly settled: Promise<boolean>;

  constructor(settled: Promise<boolean>) {
    super("Workspace acknowledgement timed out");
    this.settled = settled;
  }
}

interface Change {
  readonly directory: string;
  readonly controller: AbortController;
  readonly isCurrent: () => boolean;
}

/**
 * Moves the window from one workspace to another. Host and page change together or not at all: the host binds the new
 * directory first; when the page can't follow, the host is bound to the old one again.
 */
export function createWorkspaceSwitchController<Proof>(
  options: WorkspaceSwitchOptions<Proof>,
): WorkspaceSwitchController {
  const { getCurrent, backgroundPreparation, timers = systemTimers, timeoutMs = ACKNOWLEDGE_TIMEOUT_MS } = options;
  const changes = createEmitter();
  const commits = serialChain();
  const blocked = new Set<string>();
  let snapshot = IDLE_SWITCH_SNAPSHOT;
  let readiness: WorkspaceReadinessState | undefined;
  let changeNumber = 0;
  let running: AbortController | undefined;
  let target: string | undefined;
  let preparation: AbortController | undefined;
  let lateBind: Promise<boolean> | undefined;
  let stopRetry: (() => void) | undefined;
  let retries = 0;
  let delegates = 0;
  let isDisposed = false;
  /** The host and the page may disagree: nothing goes on before that is mended. */
  let isCommitIncomplete = false;
  let isAcknowledging = false;
  let isUserCancelled = false;

  function publish(next: WorkspaceSwitchSnapshot): void {
    snapshot = Object.freeze(readiness ? { ...next, readiness } : next);
    changes.emit();
  }

  const publishFailure = (directory: string, failure: WorkspaceFailure, committing: boolean) =>
    publish({ phase: "failed", directory, failure, committing });

  function cancelRetry(): void {
    stopRetry?.();
    stopRetry = undefined;
  }

  /** Asks the host to bind a directory. Anything but a clear yes counts as a refusal. */
  async function acknowledge(directory: string): Promise<boolean> {
    const bind = Promise.resolve()
      .then(() => options.invoke(directory))
      .then((answer) => answer === true);
    let stopTimer = () => {};
    const timeout = new Promise<never>((_resolve, reject) => {
      stopTimer = timers.after(timeoutMs, () => reject(new WorkspaceAcknowledgementTimeout(bind.catch(() => false))));
    });
    try {
      return await Promise.race([bind, timeout]);
    } finally {
      stopTimer();
    }
  }

  /** Remembers a bind that is late, and goes on once it has settled. */
  function awaitLateBind(late: WorkspaceAcknowledgementTimeout, onSettled: (answer: boolean) => void): void {
    lateBind = late.settled;
    void late.settled.then((answer) => {
      if (lateBind === late.settled) lateBind = undefined;
      if (!isDisposed) onSettled(answer);
    });
  }

  function prepareInBackground(directory: string): void {
    preparation?.abort();
    const controller = new AbortController();
    preparation = controller;
    blocked.add(directory);
    readiness = { directory, phase: "pending" };
    publish(snapshot);
    const isCurrent = () =>
      !isDisposed && preparation === controller && !controller.signal.aborted && getCurrent() === directory;
    const prepare = async () => {
      if (!isCurrent()) throw new WorkspaceAdmissionError("superseded");
      const proof = await options.prepare(directory, controller.signal);
      if (!isCurrent()) return;
      if (!options.valid(directory, proof) || !options.admit(proof)) throw new WorkspaceAdmissionError("superseded");
      blocked.delete(directory);
      retries = 0;
      cancelRetry();
      readiness = { directory, phase: "ready" };
      publish(snapshot);
    };
    void Promise.resolve()
      .then(prepare)
      .catch((error: unknown) => {
        if (!isCurrent()) return;
        readiness = { directory, phase: "failed", ...describeFailure(error) };
        publish(snapshot);
      })
      .finally(() => {
        if (preparation !== controller) return;
        preparation = undefined;
        recover();
      });
  }

  function canRetryByItself(): boolean {
    const directory = getCurrent();
    if (isDisposed || isUserCancelled || isCommitIncomplete || target !== undefined || preparation) return false;
    if (stopRetry || retries >= MAX_AUTOMATIC_RETRIES) return false;
    if (readiness?.directory !== directory || readiness.phase !== "failed") return false;
    const { failure, authentication } = readiness;
    const isDelegated = delegates > 0 && (failure === "auth" || failure === "models" || failure === "timeout");
    if (isDelegated || (authentication && !options.canRecover)) return false;
    return options.canRecover?.(directory) !== false;
  }

  function recover(): void {
    if (!canRetryByItself()) return;
    const directory = getCurrent();
    const startedAt = changeNumber;
    stopRetry = timers.after(RETRY_BASE_MS * 2 ** retries, () => {
      stopRetry = undefined;
      if (isDisposed || changeNumber !== startedAt || getCurrent() !== directory) return;
      if (readiness?.phase !== "failed" || options.canRecover?.(directory) === false) return;
      retries += 1;
      void retry();
    });
  }

  /** Binds the host to the directory that the page still shows. */
  async function rollBack(change: Change, previous: string, failure: WorkspaceFailure): Promise<void> {
    isAcknowledging = true;
    const settle = (isBound: boolean) => {
      if (isDisposed) return;
      let isRestored = isBound;
      if (isBound && getCurrent() !== previous) {
        try {
          options.commit(previous);
        } catch {
          isRestored = false;
        }
      }
      isCommitIncomplete = !isRestored;
      if (change.isCurrent() || isCommitIncomplete) {
        publishFailure(target ?? change.directory, failure, isCommitIncomplete);
      } else {
        publish(target === undefined ? IDLE_SWITCH_SNAPSHOT : { ...snapshot, committing: false });
      }
      const wasInterrupted =
        readiness?.directory === previous && readiness.phase === "failed" && readiness.failure === "superseded";
      if (isRestored && change.isCurrent() && backgroundPreparation && wasInterrupted) {
        target = undefined;
        recover();
      }
    };
    try {
      settle(await acknowledge(previous));
    } catch (error) {
      settle(false);
      if (error instanceof WorkspaceAcknowledgementTimeout) awaitLateBind(error, settle);
    }
    isAcknowledging = false;
  }

  async function commit(
    change: Change,
    proof: { readonly value: Proof } | undefined,
    needsProof: boolean,
  ): Promise<boolean> {
    const { directory } = change;
    const holds = () => (proof ? options.valid(directory, proof.value) : !needsProof);
    if (!change.isCurrent()) return false;
    if (isCommitIncomplete) {
      publishFailure(directory, "commit", true);
      return false;
    }
    const previous = getCurrent();
    if (directory === previous) {
      try {
        options.activate?.(directory);
      } catch {
        // The window shows it already, and it must be made ready all the same.
      }
      target = undefined;
      publish(IDLE_SWITCH_SNAPSHOT);
      const isPreparing = preparation && readiness?.directory === directory && readiness.phase === "pending";
      if (backgroundPreparation && !isPreparing) prepareInBackground(directory);
      return true;
    }
    if (!holds()) {
      publishFailure(directory, "superseded", false);
      return false;
    }
    publish({ phase: "committing", directory, committing: true });
    let isBound = false;
    try {
      isBound = await acknowledge(directory);
    } catch (error) {
      if (error instanceof WorkspaceAcknowledgementTimeout) {
        isCommitIncomplete = true;
        publishFailure(target ?? directory, "commit", true);
        awaitLateBind(error, () => void rollBack(change, previous, "commit"));
        return false;
      }
    }
    if (!isBound || !change.isCurrent() || !holds()) {
      await rollBack(change, previous, "commit");
      return false;
    }
    if (proof && !options.admit(proof.value)) {
      await rollBack(change, previous, "superseded");
      return false;
    }
    try {
      options.activate?.(directory);
      options.commit(directory);
    } catch {
      await rollBack(change, previous, "commit");
      return false;
    }
    if (!backgroundPreparation) blocked.delete(directory);
    target = undefined;
    publish(IDLE_SWITCH_SNAPSHOT);
    if (backgroundPreparation) prepareInBackground(directory);
    return true;
  }

  function begin(directory: string): Change {
    isUserCancelled = false;
    cancelRetry();
    const isOther = directory !== getCurrent();
    if (isOther) {
      retries = 0;
      preparation?.abort();
      preparation = undefined;
      if (readiness?.phase === "pending") readiness = { ...readiness, phase: "failed", failure: "superseded" };
    }
    changeNumber += 1;
    const number = changeNumber;
    running?.abort();
    const controller = new AbortController();
    running = controller;
    target = directory;
    if (isOther) blocked.add(directory);
    const isCurrent = () => !isDisposed && changeNumber === number && !controller.signal.aborted;
    return { directory, controller, isCurrent };
  }

  async function change(directory: string, immediate = false): Promise<boolean> {
    if (isDisposed || isCommitIncomplete || !options.isValid(directory)) return false;
    const started = begin(directory);
    const { committing } = snapshot;
    try {
      if (!backgroundPreparation) publish({ phase: "preparing", directory, committing });
      const needsProof = !immediate && !backgroundPreparation;
      let proof: { readonly value: Proof } | undefined;
      if (needsProof && directory !== getCurrent()) {
        try {
          proof = { value: await options.prepare(directory, started.controller.signal) };
        } catch (error) {
          if (started.isCurrent()) {
            publish({ phase: "failed", directory, committing: snapshot.committing, ...describeFailure(error) });
          }
          return false;
        }
      }
      if (!started.isCurrent()) return false;
      return await commits(() => commit(started, proof, needsProof));
    } finally {
      if (running === started.controller) running = undefined;
    }
  }

  async function retry(): Promise<boolean> {
    if (isDisposed || lateBind || isAcknowledging) return false;
    const directory = target ?? (backgroundPreparation ? readiness?.directory : undefined);
    if (isCommitIncomplete) {
      const repair = (isBound: boolean) => {
        if (!isBound) return;
        isCommitIncomplete = false;
        publish({ ...snapshot, committing: false });
      };
      isAcknowledging = true;
      try {
        repair(await acknowledge(getCurrent()));
      } catch (error) {
        if (error instanceof WorkspaceAcknowledgementTimeout) awaitLateBind(error, repair);
      } finally {
        isAcknowledging = false;
      }
      if (isCommitIncomplete) return false;
    }
    if (directory !== undefined) return change(directory);
    publish(IDLE_SWITCH_SNAPSHOT);
    return true;
  }

  return {
    getSnapshot: () => snapshot,
    subscribe: changes.on,
    canDispatch: (directory) =>
      !isDisposed && !snapshot.committing && !blocked.has(directory) && options.dispatchReady?.(directory) !== false,
    change,
    recover,
    retry,
    delegateAuthRecovery() {
      delegates += 1;
      cancelRetry();
      let isActive = true;
      return () => {
        if (isActive) delegates -= 1;
        isActive = false;
      };
    },
    cancel(abortPreparation = false) {
      isUserCancelled = true;
      cancelRetry();
      if (abortPreparation) preparation?.abort();
      if (isCommitIncomplete) return;
      changeNumber += 1;
      running?.abort();
      target = undefined;
      publish(snapshot.committing ? { ...snapshot, phase: "committing" } : IDLE_SWITCH_SNAPSHOT);
    },
    dispose() {
      isDisposed = true;
      changeNumber += 1;
      cancelRetry();
      running?.abort();
      preparation?.abort();
      changes.clear();
    },
  };
}

function describeFailure(error: unknown): Pick<WorkspaceReadinessState, "failure" | "authentication"> {
  if (!(error instanceof WorkspaceAdmissionError) || error.kind === "cancelled") return { failure: "commit" };
  const status = error.auth?.status;
  return { failure: error.kind, ...(isSignedOut(status) && { authentication: status }) };
}

const registered = perOwner<object, { controller?: WorkspaceSwitchController }>(() => ({}));

export function registerWorkspaceSwitchController(runtime: object, controller: WorkspaceSwitchController): void {
  registered(runtime).controller = controller;
}

/** For code outside the views. */
export function getWorkspaceSwitchController(runtime: object): WorkspaceSwitchController | undefined {
  return registered(runtime).controller;
}
