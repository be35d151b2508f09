import type { ChildProcess } from "node:child_process";
import type { Timers } from "@ostrel/protocol/async";
import type { EngineRestartReply, EngineStateEvent } from "@ostrel/protocol/bridge";
import {
  classifyEngineExit,
  ENGINE_RESTART_MAX_ATTEMPTS,
  type EngineExit,
  nextEngineRestart,
  shouldResetRestartAttempts,
} from "./engine-exit";
import {
  clearEngine,
  type EngineBrowserSupport,
  type EngineDiagnostics,
  type EngineState,
  engineExitPayload,
} from "./engine-state";

export interface EngineRecovery {
  /** The owned engine ended without having been asked to. */
  reportUnexpectedEngineExit(
    child: ChildProcess,
    facts: {
      readonly code?: number | null;
      readonly signal?: string | null;
      readonly error?: Error;
      readonly logTail: string;
    },
  ): void;
  /** The user asks for the engine after the host gave up. */
  restartEngine(): Promise<EngineRestartReply>;
  clearEngineRestartTimer(): void;
}

/** Brings a crashed engine back: at most five times in a row, ever later, then only when the user asks. */
export function createEngineRecovery(parts: {
  readonly state: EngineState;
  readonly ensureEngineReady: () => Promise<void>;
  readonly releaseEngineCli: (child: ChildProcess) => void;
  readonly isQuitting: () => boolean;
  readonly browser: EngineBrowserSupport;
  readonly diagnostics: EngineDiagnostics;
  readonly onState: (event: EngineStateEvent) => void;
  readonly timers: Timers;
}): EngineRecovery {
  const { state, isQuitting, browser, diagnostics, onState, timers } = parts;
  let attempts = 0;
  let cancelRestart: (() => void) | null = null;
  let lastExit: EngineExit | null = null;

  const schedule = (exit: EngineExit) => {
    const restarting = {
      status: "restarting",
      ...engineExitPayload(exit),
      maxAttempts: ENGINE_RESTART_MAX_ATTEMPTS,
    } as const;
    if (cancelRestart) {
      // A restart is planned already: a page had started an engine before it was due, and that one has ended, too.
      onState({ ...restarting, attempt: attempts });
      return;
    }
    if (isQuitting()) {
      onState({ status: "unavailable", ...engineExitPayload(exit) });
      return;
    }
    if (shouldResetRestartAttempts(state.engineReadyAt, timers.now())) attempts = 0;
    const next = nextEngineRestart(attempts);
    if (next.action === "manual") {
      onState({ status: "unavailable", ...engineExitPayload(exit), autoRestartExhausted: true });
      return;
    }
    const { attempt, delayMs } = next;
    attempts = attempt;
    console.warn(
      `owned orvane engine restart scheduled (attempt ${attempt}/${ENGINE_RESTART_MAX_ATTEMPTS} in ${delayMs}ms)`,
    );
    onState({ ...restarting, attempt, delayMs });
    cancelRestart = timers.after(delayMs, () => {
      cancelRestart = null;
      void attemptRecovery();
    });
  };

  const reportRestarted = () => onState({ status: "restarted", attempt: attempts, oom: lastExit?.oom ?? false });

  const attemptRecovery = async () => {
    if (isQuitting()) return;
    try {
      await parts.ensureEngineReady();
    } catch (error) {
      console.error("owned orvane engine restart attempt failed:", messageOf(error));
      schedule(lastExit ?? classifyEngineExit({ error: asError(error) }));
      return;
    }
    if (state.lastEngineFailureId) {
      diagnostics.native("engine.exit", "NONE", { result: "recovered", recoveryOf: state.lastEngineFailureId });
      state.lastEngineFailureId = null;
    }
    reportRestarted();
  };

  const clearEngineRestartTimer = () => {
    cancelRestart?.();
    cancelRestart = null;
  };

  return {
    reportUnexpectedEngineExit(child, facts) {
      state.lastEngineFailureId = diagnostics.native("engine.exit", "ENGINE_EXIT") ?? state.lastEngineFailureId;
      parts.releaseEngineCli(child);
      clearEngine(state);
      browser.stop().catch((error: unknown) => console.error("browser MCP stop failed:", error));
      browser.fail();
      lastExit = classifyEngineExit(facts);
      console.error("owned orvane engine stopped unexpectedly:", lastExit.reason);
      schedule(lastExit);
      // Reset only now: `schedule` looks at how long this engine had run. Restarts that fail must not count as such a
      // run.
      state.engineReadyAt = 0;
    },
    async restartEngine() {
      if (isQuitting()) return { ok: false, error: "Ostrel is shutting down" };
      clearEngineRestartTimer();
      try {
        await parts.ensureEngineReady();
      } catch (error) {
        if (lastExit) schedule(lastExit);
        return { ok: false, error: messageOf(error) };
      }
      reportRestarted();
      return { ok: true };
    },
    clearEngineRestartTimer,
  };
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}

function messageOf(error: unknown): string {
  return asError(error).message;
}
