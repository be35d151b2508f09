import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { SessionStatus } from "@ostrel/protocol/engine";
import { isAtWork } from "../lists/overviewEvents";

/**
 * A lost event leaves a session busy for ever, or idle while it works. Each pass compares the store with the engine. It
 * changes only what it has seen twice while no event touched the session: what happens live always wins.
 */

export interface StatusReconcilerOptions {
  readonly getProjection: () => {
    readonly statuses: Readonly<Record<string, SessionStatus | undefined>>;
    readonly revision: number;
  };
  readonly idleStatus: SessionStatus;
  readonly fetchStatuses: () => Promise<Record<string, SessionStatus>>;
  readonly onSnapshot: (statuses: Readonly<Record<string, SessionStatus | undefined>>) => void;
  readonly canRecoverMissing: (sessionID: string) => boolean;
  readonly recoverMissing: (sessionID: string) => Promise<void>;
  readonly canClear: (sessionID: string) => boolean;
  readonly applyStatuses: (statuses: Record<string, SessionStatus>) => void;
  readonly timers?: Timers;
}

/** Finds statuses that are wrong because an event was lost, and mends them. */
export interface SessionStatusReconciler {
  reconcile(): Promise<boolean>;
  invalidateSession(sessionID: string, settled?: boolean): void;
  resetRecovery(): void;
  dispose(): void;
}

const MAX_ATTEMPTS = 3;
const RECOVERY_MS = 5_000;
const MAX_RECOVERIES = 4;

type Statuses = Readonly<Record<string, SessionStatus | undefined>>;

/** A session's status as it was: both the object and what it says. */
interface Sight {
  readonly status: SessionStatus | undefined;
  readonly text: string;
}

interface Mismatch extends Sight {
  readonly remote: string;
}

interface ClearCandidate extends Sight {
  isConfirmed: boolean;
}

interface Recovery extends Sight {
  attempts: number;
  nextAt: number;
}

const textOf = (status: SessionStatus | undefined) => JSON.stringify(status) ?? "";
const sightOf = (statuses: Statuses, sessionID: string): Sight => {
  const status = statuses[sessionID];
  return { status, text: textOf(status) };
};
const isSameSight = (a: Sight, b: Sight) => a.status === b.status && a.text === b.text;

export function createSessionStatusReconciler(options: StatusReconcilerOptions): SessionStatusReconciler {
  const { idleStatus, fetchStatuses, canRecoverMissing, recoverMissing, canClear, timers = systemTimers } = options;
  const mismatches = new Map<string, Mismatch>();
  const candidates = new Map<string, ClearCandidate>();
  const recoveries = new Map<string, Recovery>();
  const recovering = new Set<string>();
  /**
   * Sessions with a recent event that doesn't end their turn. If the engine doesn't list one as at work, its history is
   * read before it counts as idle.
   */
  const protectedIDs = new Set<string>();
  const invalidations = new Map<string, number>();
  let failedReads = 0;
  let running: Promise<boolean> | undefined;
  let isDisposed = false;

  const localStatuses = (): Statuses => options.getProjection().statuses;
  const invalidationsOf = (sessionID: string) => invalidations.get(sessionID) ?? 0;

  /** Drops what was concluded from statuses that are gone. */
  function forgetOutdated(start: ReadonlyMap<string, Sight>): void {
    const isCurrent = (sessionID: string, sight: Sight) =>
      isSameSight(start.get(sessionID) ?? sightOf({}, sessionID), sight);
    for (const sessionID of invalidations.keys()) {
      if (!start.has(sessionID) && !recovering.has(sessionID)) invalidations.delete(sessionID);
    }
    for (const [sessionID, mismatch] of mismatches) {
      if (!isCurrent(sessionID, mismatch)) mismatches.delete(sessionID);
    }
    for (const [sessionID, candidate] of candidates) {
      if (isCurrent(sessionID, candidate)) continue;
      candidates.delete(sessionID);
      if (isAtWork(start.get(sessionID)?.status) && canRecoverMissing(sessionID)) protectedIDs.add(sessionID);
    }
    for (const sessionID of recoveries.keys()) if (!start.has(sessionID)) recoveries.delete(sessionID);
    for (const sessionID of protectedIDs) if (!start.has(sessionID)) protectedIDs.delete(sessionID);
  }

  async function recover(sessionID: string, recovery: Recovery): Promise<void> {
    const failures = failedReads;
    const invalidated = invalidationsOf(sessionID);
    const isCurrent = () =>
      !isDisposed &&
      recoveries.get(sessionID) === recovery &&
      invalidationsOf(sessionID) === invalidated &&
      isSameSight(sightOf(localStatuses(), sessionID), recovery);
    recovering.add(sessionID);
    try {
      await Promise.resolve();
      if (!isCurrent()) return;
      await recoverMissing(sessionID);
      if (!isCurrent()) return;
      protectedIDs.delete(sessionID);
      const { status, text } = recovery;
      if (canClear(sessionID)) candidates.set(sessionID, { status, text, isConfirmed: failedReads === failures });
    } catch {
      // A failed read counts as an attempt, too; a later pass tries again.
    } finally {
      recovering.delete(sessionID);
    }
  }

  /** The session works here, but the engine doesn't know of it. */
  function examineMissing(sessionID: string, sight: Sight): void {
    if (!protectedIDs.has(sessionID) && !candidates.has(sessionID) && canClear(sessionID)) {
      candidates.set(sessionID, { ...sight, isConfirmed: false });
    }
    if (candidates.has(sessionID)) {
      recoveries.delete(sessionID);
      return;
    }
    if (recovering.has(sessionID) || !canRecoverMissing(sessionID)) return;
    const known = recoveries.get(sessionID);
    const recovery = known && isSameSight(known, sight) ? known : { ...sight, attempts: 0, nextAt: 0 };
    recoveries.set(sessionID, recovery);
    const now = timers.now();
    if (recovery.attempts >= MAX_ATTEMPTS || recovery.nextAt > now || recovering.size >= MAX_RECOVERIES) return;
    recovery.nextAt = now + RECOVERY_MS * 2 ** recovery.attempts;
    recovery.attempts += 1;
    void recover(sessionID, recovery);
  }

  async function pass(): Promise<boolean> {
    const first = localStatuses();
    const start = new Map(Object.keys(first).map((sessionID) => [sessionID, sightOf(first, sessionID)]));
    forgetOutdated(start);
    const counts = new Map(invalidations);

    let remote: Statuses;
    try {
      remote = await fetchStatuses();
    } catch {
      mismatches.clear();
      failedReads += 1;
      for (const candidate of candidates.values()) candidate.isConfirmed = false;
      return false;
    }
    if (isDisposed) return false;

    const local = localStatuses();
    const isUnchanged = (sessionID: string) =>
      invalidationsOf(sessionID) === (counts.get(sessionID) ?? 0) &&
      isSameSight(sightOf(local, sessionID), start.get(sessionID) ?? sightOf({}, sessionID));
    const all = new Set([...start.keys(), ...Object.keys(remote), ...Object.keys(local)]);
    const effective = [...all].map((id) => [id, isUnchanged(id) ? remote[id] : local[id]] as const);
    options.onSnapshot(Object.fromEntries(effective.filter(([, status]) => status !== undefined)));

    for (const [sessionID, sight] of start) {
      if (!isUnchanged(sessionID)) continue;
      if (remote[sessionID] === undefined && isAtWork(sight.status)) {
        examineMissing(sessionID, sight);
        continue;
      }
      candidates.delete(sessionID);
      recoveries.delete(sessionID);
    }

    const changed = new Map<string, SessionStatus>();
    let hasCleared = false;
    for (const sessionID of all) {
      const sight = start.get(sessionID) ?? sightOf({}, sessionID);
      if (!isUnchanged(sessionID)) {
        mismatches.delete(sessionID);
        continue;
      }
      const candidate = candidates.get(sessionID);
      if (remote[sessionID] === undefined && candidate) {
        if (candidate.isConfirmed) {
          changed.set(sessionID, idleStatus);
          candidates.delete(sessionID);
          recoveries.delete(sessionID);
          hasCleared = true;
        }
        candidate.isConfirmed = true;
        continue;
      }
      const mayClear = !protectedIDs.has(sessionID) && canClear(sessionID);
      const target = remote[sessionID] ?? (start.has(sessionID) && mayClear ? idleStatus : sight.status);
      if (target && confirmMismatch(sessionID, sight, target)) changed.set(sessionID, target);
    }

    // A session that begins to work is shown at once if none was at work before, or if one has just been found idle.
    if (hasCleared || ![...start.values()].some(({ status }) => isAtWork(status))) {
      for (const [sessionID, status] of Object.entries(remote)) {
        if (!status || !isAtWork(status) || !isUnchanged(sessionID)) continue;
        if (textOf(status) !== textOf(local[sessionID])) changed.set(sessionID, status);
        mismatches.delete(sessionID);
      }
    }
    if (changed.size === 0) return false;
    options.applyStatuses(Object.assign(Object.create(null), local, Object.fromEntries(changed)));
    return true;
  }

  /** True when the same difference was seen in the pass before. */
  function confirmMismatch(sessionID: string, sight: Sight, target: SessionStatus): boolean {
    const remote = textOf(target);
    const known = mismatches.get(sessionID);
    mismatches.delete(sessionID);
    if (sight.text === remote) return false;
    if (known && isSameSight(known, sight) && known.remote === remote) return true;
    mismatches.set(sessionID, { ...sight, remote });
    return false;
  }

  return {
    reconcile() {
      if (isDisposed) return Promise.resolve(false);
      running ??= pass().finally(() => {
        running = undefined;
      });
      return running;
    },
    invalidateSession(sessionID, settled = false) {
      invalidations.set(sessionID, invalidationsOf(sessionID) + 1);
      candidates.delete(sessionID);
      recoveries.delete(sessionID);
      mismatches.delete(sessionID);
      if (settled) protectedIDs.delete(sessionID);
      else if (canRecoverMissing(sessionID)) protectedIDs.add(sessionID);
    },
    resetRecovery: () => recoveries.clear(),
    dispose() {
      isDisposed = true;
      for (const records of [mismatches, candidates, recoveries, recovering, protectedIDs, invalidations])
        records.clear();
    },
  };
}
