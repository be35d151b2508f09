import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import { LoginResponseError } from "../../runtime/account/loginClient";
import { ApiResponseError, EngineError } from "../../util/engineHttp";
import type { LoginSnapshot } from "./loginState";

const POLL_BASE_MS = 2000;
const POLL_MAX_MS = 10_000;
const POLL_GROWTH = 1.5;
const POLL_GROWTH_STEPS = 5;
const POLL_JITTER_MS = 1000;

/** How long to wait before asking again whether the user is through; the engine may ask for more. */
export function loginPollDelay(round: number, hintMs: unknown, random: () => number): number {
  const base = Math.min(POLL_MAX_MS, POLL_BASE_MS * POLL_GROWTH ** Math.min(round, POLL_GROWTH_STEPS));
  const hint = typeof hintMs === "number" && hintMs >= 0 ? hintMs : 0;
  const jitter = Math.floor(Math.min(0.999999, Math.max(0, random())) * POLL_JITTER_MS);
  return Math.max(base, hint) + jitter;
}

const isRetryableStatus = (status: number) => status === 408 || status === 429 || (status >= 500 && status !== 501);

export function isRetryableExchangeError(error: unknown): boolean {
  if (error instanceof LoginResponseError) return false;
  return !(error instanceof ApiResponseError) || isRetryableStatus(error.status);
}

/** A text of the sign-in service that speaks of its connection. */
const LOGIN_NETWORK_ERROR_PATTERN =
  /socket connection|fetch failed|failed to fetch|load failed|network|econn(?:reset|refused|aborted)|enotfound|etimedout|timed out|dns|企业接口\s*[:：]|无法创建企业登录会话/i;

export type LoginFailureKind =
  | { readonly kind: "http"; readonly status: number }
  | { readonly kind: "response" | "network" | "other" };

export function classifyLoginFailure(cause: unknown): LoginFailureKind {
  if (cause instanceof ApiResponseError) {
    const { status } = cause;
    return Number.isInteger(status) && status >= 100 && status <= 599 ? { kind: "http", status } : { kind: "other" };
  }
  if (cause instanceof LoginResponseError) return { kind: "response" };
  if (cause instanceof EngineError) return { kind: "network" };
  const text = cause instanceof Error ? cause.message : typeof cause === "string" ? cause : "";
  return { kind: LOGIN_NETWORK_ERROR_PATTERN.test(text.trim()) ? "network" : "other" };
}

/** The user is who they say; only the models may still be missing. */
export function isIdentityVerified(state: LoginSnapshot, auth: AuthStatusSnapshot | null): boolean {
  if (auth?.status === "ready") return true;
  return state.verified && (state.pending === "models" || !auth || auth.status === "network_error");
}

/** The status says that all is well, but the controller doesn't know yet or has failed on the way. */
export function shouldAutoRecover(state: LoginSnapshot, auth: AuthStatusSnapshot | null): boolean {
  if (auth?.status !== "ready") return false;
  if (state.phase === "idle") return true;
  if (state.phase !== "failed" || state.failure?.stage !== "auth") return false;
  if (state.auth && state.auth.status !== "network_error") return false;
  const failure = classifyLoginFailure(state.failure.cause);
  return failure.kind === "network" || (failure.kind === "http" && isRetryableStatus(failure.status));
}
