import { createEmitter } from "@ostrel/protocol/collections";
import { useSyncExternalStore } from "react";
import { directorySessionKey } from "../util/ids";

/** After this time a request counts as forgotten, whatever the engine did with it. */
const STOP_REQUEST_LIFETIME_MS = 120_000;

const USER_ABORT_PATTERNS = [
  /\bprompt\s+was\s+cancell?ed\b/i,
  /\bmessageabortederror\b/i,
  /\baborted\s+by\s+(?:the\s+)?user\b/i,
];

export interface StopRequestChange {
  readonly directory: string;
  readonly sessionID: string;
  readonly type: "requested" | "acknowledged" | "failed";
}

interface StopRequest {
  /** True until the engine has confirmed the stop; then only the abort error is still awaited. */
  readonly requested: boolean;
  readonly expiresAt: number;
}

/**
 * Remembers which sessions the user asked to stop. It lets views say "Stopping…" and lets the runtime take the engine's
 * abort error for what it is: the expected result.
 */
export function createStopRequestRegistry({ now }: { now: () => number }) {
  const requests = new Map<string, StopRequest>();
  const changes = createEmitter<StopRequestChange | undefined>();

  function live(key: string): StopRequest | undefined {
    const request = requests.get(key);
    return request && request.expiresAt >= now() ? request : undefined;
  }

  function set(key: string, requested: boolean): void {
    requests.set(key, { requested, expiresAt: now() + STOP_REQUEST_LIFETIME_MS });
  }

  return {
    recordStopRequest(directory: string, sessionID: string): void {
      for (const key of [...requests.keys()]) if (!live(key)) requests.delete(key);
      set(directorySessionKey(directory, sessionID), true);
      changes.emit({ directory, sessionID, type: "requested" });
    },

    /** The session is idle, or something new is sent to it. */
    acknowledgeStopRequest(directory: string, sessionID: string): void {
      const key = directorySessionKey(directory, sessionID);
      if (!live(key)?.requested) return;
      set(key, false);
      changes.emit({ directory, sessionID, type: "acknowledged" });
    },

    failStopRequest(directory: string, sessionID: string): void {
      if (requests.delete(directorySessionKey(directory, sessionID))) {
        changes.emit({ directory, sessionID, type: "failed" });
      }
    },

    /** True when the error is only the answer to a stop that the user asked for. */
    consumeAbortForStopRequest(directory: string, sessionID: string, error: unknown): boolean {
      const key = directorySessionKey(directory, sessionID);
      const request = live(key);
      if (!request || !isUserAbort(error)) return false;
      requests.delete(key);
      if (request.requested) changes.emit(undefined);
      return true;
    },

    isStopRequestPending(directory: string, sessionID: string): boolean {
      return live(directorySessionKey(directory, sessionID))?.requested === true;
    },

    subscribeStopRequests(listener: (change?: StopRequestChange) => void): () => void {
      return changes.on(listener);
    },

    clearStopRequests(): void {
      if (requests.size === 0) return;
      requests.clear();
      changes.emit(undefined);
    },
  };
}

function isUserAbort(error: unknown): boolean {
  const text =
    typeof error === "object" && error !== null && "message" in error && typeof error.message === "string"
      ? error.message
      : error;
  return typeof text === "string" && USER_ABORT_PATTERNS.some((pattern) => pattern.test(text));
}

const registry = createStopRequestRegistry({ now: () => Date.now() });

export const {
  recordStopRequest,
  acknowledgeStopRequest,
  failStopRequest,
  consumeAbortForStopRequest,
  clearStopRequests,
} = registry;

export function useStopRequestPending(directory: string, sessionID: string): boolean {
  return useSyncExternalStore(registry.subscribeStopRequests, () =>
    registry.isStopRequestPending(directory, sessionID),
  );
}
