import { translate } from "../../i18n/translate";
import type { SessionActivity, SessionRetry } from "../../runtime/session-clients/activityTracker";
import { redactSecretText } from "../../thread/models/redaction";

/** What holds up a turn: a retry, a recovery, or a provider that sends nothing. */
export type RetryStatusInfo =
  | {
      readonly kind: "retry";
      readonly phase: "backoff" | "awaiting-retry" | "awaiting-response";
      readonly attempt: number;
      /** The engine's reason. */
      readonly message: string;
      readonly remainingMs: number;
      readonly recovery?: SessionRetry["recovery"];
    }
  | { readonly kind: "upstream-slow"; readonly waitedMs: number; readonly phase: string };

const UPSTREAM_SLOW_THRESHOLD_MS = 60_000;
const WATCHED_PHASES: ReadonlySet<string> = new Set(["thinking", "working", "retrying"]);

export function resolveRetryStatus(activity: SessionActivity, now: number = Date.now()): RetryStatusInfo | undefined {
  const { active, retry, stalledMs, observedAt, phase = "" } = activity;
  if (!active) return undefined;
  if (retry) {
    const { attempt, message, recovery } = retry;
    const remainingMs = retry.phase === "awaiting-response" ? 0 : Math.max(0, retry.next - now);
    return {
      kind: "retry",
      phase: retry.phase === "awaiting-response" ? retry.phase : remainingMs > 0 ? "backoff" : "awaiting-retry",
      attempt,
      message,
      remainingMs,
      ...(recovery && { recovery }),
    };
  }
  if (stalledMs === undefined || observedAt === undefined || !WATCHED_PHASES.has(phase)) return undefined;
  const waitedMs = stalledMs + Math.max(0, now - observedAt);
  return waitedMs >= UPSTREAM_SLOW_THRESHOLD_MS ? { kind: "upstream-slow", waitedMs, phase } : undefined;
}

const RETRY_MESSAGE_LIMIT = 120;
const STALLED = /provider stream stalled(?:\s*:\s*)?/i;
const STALLED_SECONDS = /no data received for\s+(\d+(?:\.\d+)?)s/i;
const DISCONNECTED = /connection interrupted by provider|stream disconnected|stream closed|econnreset/i;

export function describeRetryMessage(message: string): string {
  const clean = redactSecretText(message).replace(/\s+/g, " ").trim();
  const text = clean.length > RETRY_MESSAGE_LIMIT ? `${clean.slice(0, RETRY_MESSAGE_LIMIT - 3)}...` : clean;
  if (STALLED.test(text)) {
    const seconds = STALLED_SECONDS.exec(text)?.[1];
    return seconds === undefined
      ? translate("shell.retryStalled")
      : translate("shell.retryStalledSeconds", { seconds });
  }
  return DISCONNECTED.test(text) ? translate("shell.retryDisconnected") : text;
}
