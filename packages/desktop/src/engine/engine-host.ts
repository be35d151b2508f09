import type { ChildProcess } from "node:child_process";
import path from "node:path";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineRestartReply, EngineStateEvent } from "@ostrel/protocol/bridge";
import type { HostSettings } from "../util/environment";
import type { EngineCliEnvironment } from "./engine-cli";
import { loadEngineStage, validateEngineStage } from "./engine-contract";
import { createEngineLogTail } from "./engine-exit";
import { type EngineLaunch, resolveEngineLaunch } from "./engine-launch";
import { createEngineRecovery } from "./engine-recovery";
import { createEmergencyEngineStop, createOwnedEngineShutdown } from "./engine-shutdown";
import { createEngineStart, type EngineRun } from "./engine-start";
import {
  clearEngine,
  createEngineState,
  type EngineBrowserSupport,
  type EngineDiagnostics,
  type EngineState,
} from "./engine-state";
import { sampleProcessRssBytes } from "./process-memory";

export interface EngineHost {
  readonly state: Readonly<EngineState>;
  /** Resolves once an engine is ready; starts one when there is none. */
  ensureEngineReady(): Promise<void>;
  restartEngine(): Promise<EngineRestartReply>;
  resolveLaunch(): Promise<EngineLaunch | null>;
  /** Ends the engine that the host owns; an adopted one is left alone. */
  stopOwnedEngine(): Promise<void>;
  clearEngineRestartTimer(): void;
  /** The whole application has been told to end, and the engine may have been told as well: its exit is no crash. */
  expectExit(): void;
  /** The application goes on after its engine was stopped: pages hear that it is gone, and can ask for it again. */
  reportStopped(): void;
  /** For crash and exit paths: kills the owned engine without waiting. */
  emergencyStopSync(): boolean;
  /** Removes the command folders of all engines; the last thing a host does. */
  releaseAllEngineCli(): void;
  /** The environment that the current engine's commands run in. */
  cliEnvironment(): Readonly<Record<string, string | undefined>> | null;
  sampleEngineRSSBytes(): Promise<number | undefined>;
}

export interface EngineLocations {
  readonly bundledEngine: string;
  /** Development only: what the staged engine must match. */
  readonly engineLock: string;
}

/** The one engine of a run, with everything that looks after it. */
export function createEngineHost(parts: {
  readonly run: EngineRun;
  readonly settings: HostSettings;
  readonly locations: EngineLocations;
  readonly isQuitting: () => boolean;
  readonly onState: (event: EngineStateEvent) => void;
  readonly diagnostics: EngineDiagnostics;
  readonly browser: EngineBrowserSupport;
  readonly timers?: Timers;
}): EngineHost {
  const { run, settings, locations, isQuitting, browser, diagnostics, onState, timers = systemTimers } = parts;
  const state = createEngineState();
  const cliEnvironments = new Map<ChildProcess, EngineCliEnvironment>();
  const stopRequested = new WeakSet<ChildProcess>();
  const ownership = {
    getEngine: () => state.engine,
    isOwned: (child: ChildProcess) => state.engineOwned && child === state.engine,
  };

  const releaseEngineCli = (child: ChildProcess) => {
    try {
      cliEnvironments.get(child)?.dispose();
      cliEnvironments.delete(child);
    } catch (error) {
      console.error("owned engine CLI cleanup failed:", error); // tried again when the host ends
    }
  };

  const shutdown = createOwnedEngineShutdown({
    ...ownership,
    clearOwnedEngine(child) {
      releaseEngineCli(child);
      if (child === state.engine) clearEngine(state);
    },
  });

  /** While a child is in `stopRequested`, its exit isn't reported as a crash. */
  const stopOwnedEngine = (child: ChildProcess | null = state.engine): Promise<void> => {
    if (!child || !ownership.isOwned(child)) return Promise.resolve();
    stopRequested.add(child);
    // If the engine has survived the stop, its exit counts as a crash again.
    return shutdown.stopOwnedEngine(child).finally(() => stopRequested.delete(child));
  };

  const start = createEngineStart({
    state,
    run,
    resolveLaunch: () => resolveLaunch(run, settings, locations),
    engineBinary: settings.engineBinary,
    isQuitting,
    now: () => timers.now(),
    browser,
    diagnostics,
    stopOwnedEngine,
    keepCli: (child, cli) => cliEnvironments.set(child, cli),
    watchChild(child, isStarted) {
      const log = createEngineLogTail();
      child.stdout?.on("data", log.append);
      child.stderr?.on("data", log.append);
      const report = (facts: { code?: number | null; signal?: string | null; error?: Error }) => {
        // Until the engine listens, `createEngineStart` handles its end. An "error" and an "exit" may both come.
        if (!isStarted() || !ownership.isOwned(child) || stopRequested.has(child)) return;
        recovery.reportUnexpectedEngineExit(child, { ...facts, logTail: log.tail() });
      };
      child.on("error", (error) => report({ error }));
      child.on("exit", (code, signal) => report({ code, signal }));
      return log;
    },
  });

  const recovery = createEngineRecovery({
    state,
    ensureEngineReady: start.ensureEngineReady,
    releaseEngineCli,
    isQuitting,
    browser,
    diagnostics,
    onState,
    timers,
  });

  return {
    state,
    ensureEngineReady: start.ensureEngineReady,
    restartEngine: recovery.restartEngine,
    resolveLaunch: () => resolveLaunch(run, settings, locations),
    stopOwnedEngine: () => stopOwnedEngine(),
    clearEngineRestartTimer: recovery.clearEngineRestartTimer,
    expectExit() {
      if (state.engine) stopRequested.add(state.engine);
      recovery.clearEngineRestartTimer();
    },
    reportStopped() {
      if (!state.engineReady) onState({ status: "unavailable" });
    },
    emergencyStopSync: createEmergencyEngineStop(ownership).emergencyStopSync,
    releaseAllEngineCli() {
      for (const child of [...cliEnvironments.keys()]) releaseEngineCli(child);
    },
    cliEnvironment: () => (state.engine ? (cliEnvironments.get(state.engine)?.env ?? null) : null),
    async sampleEngineRSSBytes() {
      const pid = state.engineOwned ? state.engine?.pid : undefined;
      return pid === undefined ? undefined : sampleProcessRssBytes(pid);
    },
  };
}

/** Which engine to start now. A development checkout takes its staged engine only if that matches the lock. */
async function resolveLaunch(
  run: EngineRun,
  settings: HostSettings,
  locations: EngineLocations,
): Promise<EngineLaunch | null> {
  const { engineWorktree, engineBinary, allowInstalledEngine } = settings;
  const pinned = !run.packaged && engineWorktree === null && engineBinary === null;
  let bundledEngine: string | null = locations.bundledEngine;
  if (pinned) {
    try {
      const stage = await loadEngineStage(locations.engineLock, process.platform, process.arch);
      await validateEngineStage(stage, path.dirname(bundledEngine));
      console.log("validated pinned development orvane engine", stage.commit.slice(0, 12));
    } catch (cause) {
      bundledEngine = null;
      if (!allowInstalledEngine) {
        throw new Error("pinned development orvane engine does not match scripts/engine-lock.json", { cause });
      }
      console.warn("pinned development orvane engine is unavailable; using explicit installed fallback");
    }
  }
  return resolveEngineLaunch({
    packaged: run.packaged,
    bundledEngine,
    sourceDir: engineWorktree === null ? null : path.join(engineWorktree, "packages", "orvane"),
    sourceExplicit: engineWorktree !== null,
    explicitBinary: engineBinary,
    allowInstalledFallback: !run.packaged && (!pinned || allowInstalledEngine),
  });
}
