import { createEmitter } from "@ostrel/protocol/collections";
import { useSyncExternalStore } from "react";
import { directorySessionKey } from "../util/ids";

/** After this time a request counts as forgotten, whatever the engine did with it. */
const STOP_REQUEST_LIFETIME_MS = 120_000;

/** Remembers which sessions the user asked to stop, so that views say "Stopping…" until the engine has done it. */
export function createStopRequestRegistry({ now }: { now: () => number }) {
  /** By session: when the request expires. */
  const requests = new Map<string, number>();
  const changes = createEmitter();

  return {
    recordStopRequest(directory: string, sessionID: string): void {
      requests.set(directorySessionKey(directory, sessionID), now() + STOP_REQUEST_LIFETIME_MS);
      changes.emit();
    },

    /** The turn has ended, the engine couldn't stop it, or something new is sent. */
    acknowledgeStopRequest(directory: string, sessionID: string): void {
      if (requests.delete(directorySessionKey(directory, sessionID))) changes.emit();
    },

    isStopRequestPending(directory: string, sessionID: string): boolean {
      const expiresAt = requests.get(directorySessionKey(directory, sessionID));
      return expiresAt !== undefined && expiresAt >= now();
    },

    subscribeStopRequests(listener: () => void): () => void {
      return changes.on(listener);
    },

    clearStopRequests(): void {
      if (requests.size === 0) return;
      requests.clear();
      changes.emit();
    },
  };
}

const registry = createStopRequestRegistry({ now: () => Date.now() });

export const { recordStopRequest, acknowledgeStopRequest, clearStopRequests } = registry;

export function useStopRequestPending(directory: string, sessionID: string): boolean {
  return useSyncExternalStore(registry.subscribeStopRequests, () =>
    registry.isStopRequestPending(directory, sessionID),
  );
}
