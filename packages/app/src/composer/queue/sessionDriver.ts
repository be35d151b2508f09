import { serialChain, systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { RequestTransport } from "../../util/engineHttp";
import { directorySessionKey } from "../../util/ids";
import { sendPageEvent } from "../../util/pageEvents";
import { perOwner, type Store } from "../../util/store";
import {
  createSessionOwnershipClient,
  OwnershipError,
  type OwnershipErrorKind,
  type SessionOwnership,
} from "./ownershipRoute";

/**
 * A session may be open in several processes, but only one of them may drive it. The engine keeps who that is, with an
 * epoch that grows with each change of holder. Nothing is sent to a session that this page doesn't own.
 */

const REATTACH_TRIES = 3;
const REATTACH_DELAY_MS = 2_000;
/** How long requests may go on once nobody waits for them: a browser has few at a time. */
const LAST_REQUESTS_MS = 5_000;

/** After one of these a session isn't attached again without being asked. */
const LASTING_ERRORS: ReadonlySet<OwnershipErrorKind | undefined> = new Set([
  "scope",
  "authentication",
  "invalid",
  "storage",
]);

export interface SessionOwnershipSnapshot {
  readonly phase: "checking" | "ready" | "error" | "unsupported";
  readonly value?: SessionOwnership | undefined;
  /** A request is under way. */
  readonly busy: boolean;
  readonly error?: OwnershipErrorKind | undefined;
}

/** By session and controller. A session has an entry only while there is a controller for it. */
const SESSION_OWNERSHIP_BY_RUNTIME = perOwner<object, Map<string, Map<symbol, SessionOwnershipSnapshot>>>(
  () => new Map(),
);

function isDrivable(snapshot: SessionOwnershipSnapshot): boolean {
  return snapshot.phase === "unsupported" || (snapshot.phase === "ready" && snapshot.value?.owned === true);
}

/** Ask this before anything is sent to a session. One without a controller isn't blocked. */
export function isSessionOwnershipBlocked(runtime: object, directory: string, sessionID: string): boolean {
  const snapshots = SESSION_OWNERSHIP_BY_RUNTIME(runtime).get(directorySessionKey(directory, sessionID));
  return snapshots !== undefined && ![...snapshots.values()].some(isDrivable);
}

export interface SessionOwnershipController extends Store<SessionOwnershipSnapshot> {
  /**
   * Makes this page the one that drives the session. Called by the user's wish, or when the session has just been
   * opened.
   */
  attach(): void;
  /** Looks again; does nothing while a request is under way. */
  refresh(): void;
  /** Takes the session from whoever holds it at that epoch. */
  takeover(epoch: number): void;
  dispose(): void;
}

interface Run {
  readonly explicit: boolean;
  readonly takeoverEpoch?: number | undefined;
}

export function createSessionOwnershipController(
  runtime: { readonly transport: RequestTransport },
  directory: string,
  sessionID: string,
  timers: Timers = systemTimers,
): SessionOwnershipController {
  const registry = SESSION_OWNERSHIP_BY_RUNTIME(runtime);
  const key = directorySessionKey(directory, sessionID);
  const name = Symbol(key);
  const requests = new AbortController();
  const client = createSessionOwnershipClient(runtime.transport, directory, sessionID, requests.signal);
  const clientID = crypto.randomUUID();
  const changes = createEmitter();
  const inOrder = serialChain();

  let snapshot: SessionOwnershipSnapshot = { phase: "checking", busy: false };
  let isAlive = true;
  let latestRun = 0;
  let heldEpoch: number | undefined;
  let hasAnswered = false;
  let reattach: { readonly triesLeft: number; readonly dueAt: number } | undefined;

  const publish = (next: SessionOwnershipSnapshot) => {
    if (!isAlive) return;
    snapshot = next;
    registry.set(key, (registry.get(key) ?? new Map()).set(name, next));
    changes.emit();
    sendPageEvent("ostrel:session-ownership-changed");
  };
  const firstReattach = () => ({ triesLeft: REATTACH_TRIES, dueAt: timers.now() + REATTACH_DELAY_MS });
  const giveBack = (epoch: number) => {
    // Nobody waits for it: an unreleased session becomes free when the engine finds its client gone.
    client.release(clientID, epoch).catch(() => {});
  };

  /** The page may attach without being asked: nobody drives the session, and no lasting error speaks against it. */
  const isFreeToAttach = (record: SessionOwnership): boolean => {
    if (snapshot.phase === "error" && LASTING_ERRORS.has(snapshot.error)) return false;
    const isHeld = heldEpoch !== undefined && snapshot.value?.owned && record.owned && record.epoch === heldEpoch;
    return record.available && !isHeld && record.epoch >= (snapshot.value?.epoch ?? 0);
  };

  const run = async ({ explicit, takeoverEpoch }: Run): Promise<void> => {
    if (!isAlive) return;
    if (explicit) reattach = takeoverEpoch === undefined && heldEpoch === undefined ? firstReattach() : undefined;
    const isDue = !explicit && reattach !== undefined && reattach.triesLeft > 0 && timers.now() >= reattach.dueAt;
    if (isDue && reattach) {
      const triesLeft = reattach.triesLeft - 1;
      reattach = { triesLeft, dueAt: timers.now() + REATTACH_DELAY_MS * 2 ** (REATTACH_TRIES - triesLeft) };
    }
    latestRun += 1;
    const mine = latestRun;
    const isCurrent = () => isAlive && latestRun === mine;
    publish({ ...snapshot, busy: true });
    try {
      const record = await client.get();
      if (!isCurrent()) return;
      if (!record) {
        if (hasAnswered) throw new Error("Ownership endpoint became unavailable");
        reattach = undefined;
        publish({ phase: "unsupported", busy: false });
        return;
      }
      hasAnswered = true;
      if (!record.owned && !record.available) reattach = undefined;
      const isWanted = reattach
        ? isDue && (record.owned || record.available)
        : (record.owned && record.epoch !== heldEpoch) || isFreeToAttach(record);
      const attaches = explicit || isWanted;
      if (!attaches && reattach) {
        publish({ phase: "error", value: record, busy: false, error: snapshot.error });
        return;
      }
      if (attaches) {
        if (!explicit) reattach ??= firstReattach();
        publish({ phase: "checking", value: record, busy: true });
      }
      const result = attaches ? await client.attach(clientID, takeoverEpoch) : record;
      if (!isCurrent()) {
        if (attaches && result.owned) giveBack(result.epoch);
        return;
      }
      if (attaches && result.owned) heldEpoch = result.epoch;
      reattach = undefined;
      publish({ phase: "ready", value: result, busy: false });
    } catch (error) {
      const failure = error instanceof OwnershipError ? error : undefined;
      if (failure && !failure.retryable && reattach) reattach = { ...reattach, triesLeft: 0 };
      if (isCurrent()) {
        publish({ phase: "error", value: snapshot.value, busy: false, error: failure?.kind ?? "connection" });
      }
    }
  };
  const queue = (next: Run) => {
    void inOrder(() => run(next));
  };

  publish(snapshot);
  return {
    getSnapshot: () => snapshot,
    subscribe: changes.on,
    attach: () => queue({ explicit: true }),
    refresh() {
      if (!snapshot.busy) queue({ explicit: false });
    },
    takeover: (epoch) => queue({ explicit: true, takeoverEpoch: epoch }),
    dispose() {
      isAlive = false;
      latestRun += 1;
      reattach = undefined;
      const snapshots = registry.get(key);
      snapshots?.delete(name);
      if (snapshots?.size === 0) registry.delete(key);
      if (heldEpoch !== undefined) giveBack(heldEpoch);
      heldEpoch = undefined;
      timers.after(LAST_REQUESTS_MS, () => requests.abort());
    },
  };
}

/** Holds a conversation that was just created, whether it is shown or not. The returned function lets it go. */
export async function holdNewSession(
  runtime: { readonly transport: RequestTransport },
  directory: string,
  sessionID: string,
  timers: Timers = systemTimers,
): Promise<() => void> {
  const controller = createSessionOwnershipController(runtime, directory, sessionID, timers);
  try {
    await new Promise<void>((resolve, reject) => {
      const stop = controller.subscribe(() => {
        const snapshot = controller.getSnapshot();
        if (snapshot.phase === "checking") return;
        stop();
        if (isDrivable(snapshot)) resolve();
        else reject(new Error("新会话尚未取得本地控制权，草稿已保留，请确认会话状态后重试"));
      });
      controller.attach();
    });
  } catch (error) {
    controller.dispose();
    throw error;
  }
  return controller.dispose;
}
