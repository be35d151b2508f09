import type { ChildProcess } from "node:child_process";
import type { EngineAdoptionRefusal, EngineStateEvent } from "@ostrel/protocol/bridge";
import type { EngineExit } from "./engine-exit";
import type { EngineKind } from "./engine-launch";

/** What the host knows of its engine. Only the files of this folder write it. */
export interface EngineState {
  /** The child that the host started; null for an adopted engine. */
  engine: ChildProcess | null;
  engineUrl: string | null;
  engineVersion: string | null;
  enginePassword: string | undefined;
  engineOwned: boolean;
  engineReady: boolean;
  /** The readiness operation under way. */
  engineReadiness: Promise<void> | null;
  /** A failed attempt's engine may still be alive: it has to go before another one starts. */
  engineCleanupPending: boolean;
  /** Epoch milliseconds of the last success; 0 for none. */
  engineReadyAt: number;
  adoptionRefusal: EngineAdoptionRefusal | null;
  visualCompanionScripts: readonly string[];
  engineSource: EngineKind | "unknown";
  /** Failure record that the next recovery refers to. */
  lastEngineFailureId: string | null;
}

export function createEngineState(): EngineState {
  return {
    engine: null,
    engineUrl: null,
    engineVersion: null,
    enginePassword: undefined,
    engineOwned: false,
    engineReady: false,
    engineReadiness: null,
    engineCleanupPending: false,
    engineReadyAt: 0,
    adoptionRefusal: null,
    visualCompanionScripts: [],
    engineSource: "unknown",
    lastEngineFailureId: null,
  };
}

/** Forgets the engine: its process, address, version, password and owner. */
export function clearEngine(state: EngineState): void {
  state.engineReady = false;
  state.engine = null;
  state.engineUrl = null;
  state.engineVersion = null;
  state.enginePassword = undefined;
  state.engineOwned = false;
  state.visualCompanionScripts = [];
}

export function engineExitPayload(
  exit: EngineExit,
): Pick<EngineStateEvent, "reason" | "exitCode" | "signal" | "oom" | "logTail"> {
  return { reason: exit.reason, exitCode: exit.code, signal: exit.signal, oom: exit.oom, logTail: exit.logTail };
}

/** Records of what went wrong; a failure to record never disturbs the engine. */
export interface EngineDiagnostics {
  /** Gives the record's id, or null when nothing was recorded. */
  native(
    operation: "engine.start" | "engine.exit",
    code: "ENGINE_START_FAILED" | "ENGINE_EXIT" | "NONE",
    extra?: { readonly result: "recovered"; readonly recoveryOf: string },
  ): string | null;
  /** An engine is ready, and can be asked whether diagnostics are allowed. */
  engineReady(): void;
}

/** What the built-in browser does when an engine starts and stops. */
export interface EngineBrowserSupport {
  /** Starts its server and gives the environment that announces it to this engine only. May reject. */
  prepare(env: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv>;
  stop(): Promise<void>;
  /** The engine is up: check that it reaches the server. */
  verify(): void;
  fail(): void;
  unsupported(): void;
}
