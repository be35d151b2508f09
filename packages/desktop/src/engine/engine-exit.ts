/** Why an engine ended, and what follows from it. Rules only: no process, no clock. */

export const ENGINE_RESTART_MAX_ATTEMPTS = 5;
const ENGINE_RESTART_BASE_DELAY_MS = 1_000;
const ENGINE_RESTART_MAX_DELAY_MS = 30_000;
/** An engine that ran this long had recovered: its crash is a new incident with a fresh budget. */
const ENGINE_RESTART_STABLE_RESET_MS = 600_000;
const ENGINE_LOG_TAIL_BYTES = 16_384;

const OUT_OF_MEMORY =
  /out of memory|oom[-_ ]?kill|oom_reaper|cannot allocate memory|memory allocation of \d+ bytes failed|killed process/i;

export interface EngineExit {
  readonly code: number | null;
  readonly signal: string | null;
  readonly oom: boolean;
  /** One line for the user. */
  readonly reason: string;
  readonly logTail: string;
}

export interface EngineLogTail {
  append(chunk: unknown): void;
  tail(): string;
  clear(): void;
}

/** Keeps the end of an engine's output, at most `limit` characters. */
export function createEngineLogTail(limit: number = ENGINE_LOG_TAIL_BYTES): EngineLogTail {
  const length = Number.isInteger(limit) && limit > 0 ? limit : ENGINE_LOG_TAIL_BYTES;
  let held = "";
  return {
    append(chunk) {
      if (chunk === null || chunk === undefined) return;
      held = (held + (chunk instanceof Uint8Array ? Buffer.from(chunk).toString("utf8") : String(chunk))).slice(
        -length,
      );
    },
    tail: () => held,
    clear() {
      held = "";
    },
  };
}

export function classifyEngineExit(facts: {
  readonly code?: number | null | undefined;
  readonly signal?: string | null | undefined;
  readonly error?: Error | undefined;
  readonly logTail?: string | undefined;
}): EngineExit {
  const code = typeof facts.code === "number" && Number.isFinite(facts.code) ? facts.code : null;
  const signal = facts.signal || null;
  const logTail = (facts.logTail ?? "").slice(-ENGINE_LOG_TAIL_BYTES);
  const summary = facts.error?.message || `退出码 ${code ?? "未知"}${signal ? `，信号 ${signal}` : ""}`;
  // SIGKILL counts as the system's out-of-memory killer: for engines that the host kills, this function isn't called.
  const oom = OUT_OF_MEMORY.test(logTail) || (signal === "SIGKILL" && code === null);
  return { code, signal, oom, reason: oom ? `疑似内存耗尽（${summary}）` : summary, logTail };
}

function engineRestartDelayMs(
  attempt: number,
  { baseMs = ENGINE_RESTART_BASE_DELAY_MS, maxMs = ENGINE_RESTART_MAX_DELAY_MS } = {},
): number {
  return Number.isInteger(attempt) && attempt >= 1 ? Math.min(maxMs, baseMs * 2 ** (attempt - 1)) : baseMs;
}

export type RestartStep =
  | { readonly action: "restart"; readonly attempt: number; readonly delayMs: number }
  | { readonly action: "manual" };

export function nextEngineRestart(
  attemptsUsed: number,
  maxAttempts: number = ENGINE_RESTART_MAX_ATTEMPTS,
): RestartStep {
  const used = Number.isInteger(attemptsUsed) && attemptsUsed > 0 ? attemptsUsed : 0;
  if (used >= maxAttempts) return { action: "manual" };
  return { action: "restart", attempt: used + 1, delayMs: engineRestartDelayMs(used + 1) };
}

export function shouldResetRestartAttempts(
  readyAt: number,
  now: number,
  stableMs: number = ENGINE_RESTART_STABLE_RESET_MS,
): boolean {
  return Number.isFinite(readyAt) && readyAt > 0 && now - readyAt >= stableMs;
}
