import { serialChain, systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import { perOwner } from "../../util/store";

const ACKNOWLEDGE_TIMEOUT_MS = 10_000;

export interface WorkspaceSwitchSnapshot {
  readonly phase: "idle" | "committing" | "failed";
  readonly directory?: string;
  /** The host and the page may be bound to different directories. */
  readonly committing: boolean;
}

export interface WorkspaceSwitchOptions {
  readonly isValid: (directory: string) => boolean;
  readonly getCurrent: () => string;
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
  /** True when the window now shows the directory. Never rejects. */
  change(directory: string): Promise<boolean>;
  /** Gives up a change that is under way. */
  cancel(): void;
  /** Brings host and page together again, and repeats the change that failed. */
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
  readonly isCurrent: () => boolean;
}

/**
 * Moves the window from one workspace to another. Host and page change together or not at all: the host binds the new
 * directory first; when the page can't follow, the host is bound to the old one again.
 */
export function createWorkspaceSwitchController(options: WorkspaceSwitchOptions): WorkspaceSwitchController {
  const { getCurrent, timers = systemTimers, timeoutMs = ACKNOWLEDGE_TIMEOUT_MS } = options;
  const changes = createEmitter();
  const commits = serialChain();
  let snapshot = IDLE_SWITCH_SNAPSHOT;
  let changeNumber = 0;
  let target: string | undefined;
  let lateBind: Promise<boolean> | undefined;
  let isDisposed = false;
  /** Host and page may be bound to different workspaces: no change begins before the repair. */
  let isCommitIncomplete = false;
  let isAcknowledging = false;

  function publish(next: WorkspaceSwitchSnapshot): void {
    snapshot = Object.freeze(next);
    changes.emit();
  }

  const publishFailure = (directory: string) => publish({ phase: "failed", directory, committing: isCommitIncomplete });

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

  /** Binds the host to the directory that the page still shows. */
  async function rollBack(change: Change, previous: string): Promise<void> {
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
      if (change.isCurrent() || isCommitIncomplete) publishFailure(target ?? change.directory);
      else publish(target === undefined ? IDLE_SWITCH_SNAPSHOT : { ...snapshot, committing: false });
    };
    try {
      settle(await acknowledge(previous));
    } catch (error) {
      settle(false);
      if (error instanceof WorkspaceAcknowledgementTimeout) awaitLateBind(error, settle);
    }
    isAcknowledging = false;
  }

  async function commit(change: Change): Promise<boolean> {
    const { directory } = change;
    if (!change.isCurrent()) return false;
    if (isCommitIncomplete) {
      publishFailure(directory);
      return false;
    }
    const previous = getCurrent();
    if (directory === previous) {
      try {
        options.activate?.(directory);
      } catch {
        // The window shows the directory already, so the change has succeeded all the same.
      }
      target = undefined;
      publish(IDLE_SWITCH_SNAPSHOT);
      return true;
    }
    publish({ phase: "committing", directory, committing: true });
    let isBound = false;
    try {
      isBound = await acknowledge(directory);
    } catch (error) {
      if (error instanceof WorkspaceAcknowledgementTimeout) {
        isCommitIncomplete = true;
        publishFailure(target ?? directory);
        awaitLateBind(error, () => void rollBack(change, previous));
        return false;
      }
    }
    if (!isBound || !change.isCurrent()) {
      await rollBack(change, previous);
      return false;
    }
    try {
      options.activate?.(directory);
      options.commit(directory);
    } catch {
      await rollBack(change, previous);
      return false;
    }
    target = undefined;
    publish(IDLE_SWITCH_SNAPSHOT);
    return true;
  }

  async function change(directory: string): Promise<boolean> {
    if (isDisposed || isCommitIncomplete || !options.isValid(directory)) return false;
    changeNumber += 1;
    const number = changeNumber;
    target = directory;
    const isCurrent = () => !isDisposed && changeNumber === number;
    return commits(() => commit({ directory, isCurrent }));
  }

  async function retry(): Promise<boolean> {
    if (isDisposed || lateBind || isAcknowledging) return false;
    const directory = target;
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
    change,
    retry,
    cancel() {
      if (isCommitIncomplete) return;
      changeNumber += 1;
      target = undefined;
      publish(snapshot.committing ? { ...snapshot, phase: "committing" } : IDLE_SWITCH_SNAPSHOT);
    },
    dispose() {
      isDisposed = true;
      changeNumber += 1;
      changes.clear();
    },
  };
}

const registered = perOwner<object, { controller?: WorkspaceSwitchController }>(() => ({}));

export function registerWorkspaceSwitchController(runtime: object, controller: WorkspaceSwitchController): void {
  registered(runtime).controller = controller;
}

/** For code outside the views. */
export function getWorkspaceSwitchController(runtime: object): WorkspaceSwitchController | undefined {
  return registered(runtime).controller;
}
