import type { ChildProcess } from "node:child_process";
import { isAlive, sendSignal, waitForExit } from "../util/process";

const ENGINE_STOP_GRACE_MS = 5_000;
const ENGINE_STOP_KILL_MS = 2_000;

export interface EngineOwnership {
  readonly getEngine: () => ChildProcess | null;
  /** False for an adopted engine and for one that is no longer the current one. */
  readonly isOwned: (child: ChildProcess) => boolean;
}

export interface ProcessOperations {
  readonly isAlive: typeof isAlive;
  readonly sendSignal: typeof sendSignal;
  readonly waitForExit: typeof waitForExit;
}

const PROCESS: ProcessOperations = { isAlive, sendSignal, waitForExit };

/**
 * Ends an engine that the host owns: asks, waits, kills, waits. The engine is forgotten only once its process has
 * really ended, so that no second engine starts beside a stuck one.
 */
export function createOwnedEngineShutdown(
  parts: EngineOwnership & {
    readonly clearOwnedEngine: (child: ChildProcess) => void;
    readonly graceMs?: number;
    readonly killMs?: number;
    readonly process?: ProcessOperations;
  },
): { stopOwnedEngine(target?: ChildProcess | null): Promise<void> } {
  const { getEngine, isOwned, clearOwnedEngine, graceMs = ENGINE_STOP_GRACE_MS, killMs = ENGINE_STOP_KILL_MS } = parts;
  const { process = PROCESS } = parts;
  const stopping = new WeakMap<ChildProcess, Promise<void>>();

  /** Sends SIGTERM before its first `await`: the last step of quitting awaits nothing. */
  const stop = async (child: ChildProcess): Promise<void> => {
    if (process.isAlive(child)) {
      const ended = process.waitForExit(child, graceMs);
      process.sendSignal(child, "SIGTERM");
      if (!(await ended)) {
        const killed = process.waitForExit(child, killMs);
        process.sendSignal(child, "SIGKILL");
        if (!(await killed)) throw new Error("owned engine did not exit after SIGKILL");
      }
    }
    clearOwnedEngine(child);
  };

  return {
    stopOwnedEngine(target = getEngine()) {
      if (!target || !isOwned(target)) return Promise.resolve();
      const running = stopping.get(target);
      if (running) return running;
      const started = stop(target).finally(() => stopping.delete(target));
      stopping.set(target, started);
      return started;
    },
  };
}

/** For crashes and hard exits, where nothing can be awaited. True when the kill signal has left. */
export function createEmergencyEngineStop(parts: EngineOwnership & { readonly process?: ProcessOperations }): {
  emergencyStopSync(): boolean;
} {
  const { getEngine, isOwned, process = PROCESS } = parts;
  return {
    emergencyStopSync() {
      const child = getEngine();
      return child !== null && isOwned(child) && process.isAlive(child) && process.sendSignal(child, "SIGKILL");
    },
  };
}
