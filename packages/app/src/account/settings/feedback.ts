import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { callEngine, EngineError } from "../../util/engineHttp";

/** The whole text that is sent, with the versions at its end. */
const FEEDBACK_MAX_CHARS = 2000;
const FEEDBACK_TIMEOUT_MS = 15_000;
const VERSIONS_TIMEOUT_MS = 2000;

export interface FeedbackVersions {
  readonly ostrel?: string | undefined;
  readonly engine?: string | undefined;
}

class FeedbackValidationError extends Error {
  override readonly name = "FeedbackValidationError";
  readonly reason: "empty" | "too_long";
  constructor(reason: "empty" | "too_long") {
    super(`feedback is ${reason.replace("_", " ")}`);
    this.reason = reason;
  }
}

function normalizeVersionLabel(value: unknown): string | undefined {
  const label = typeof value === "string" ? value.trim() : "";
  return /^[A-Za-z0-9][A-Za-z0-9.+_-]{0,79}$/.test(label) ? label : undefined;
}

function feedbackVersionFooter(versions: FeedbackVersions | undefined): string {
  if (!versions) return "";
  const { ostrel = "unknown", engine = "unknown" } = versions;
  return `\n\n---\nOstrel: ${ostrel}\nEngine: ${engine}`;
}

/** What is left for the user's own words. */
export const feedbackTextLimit = (versions: FeedbackVersions | undefined): number =>
  FEEDBACK_MAX_CHARS - feedbackVersionFooter(versions).length;

export function validateFeedbackText(text: string, limit = FEEDBACK_MAX_CHARS): string {
  const trimmed = text.trim();
  if (trimmed === "") throw new FeedbackValidationError("empty");
  if (trimmed.length > limit) throw new FeedbackValidationError("too_long");
  return trimmed;
}

export function composeFeedbackContent(text: string, versions: FeedbackVersions | undefined): string {
  return validateFeedbackText(text, feedbackTextLimit(versions)) + feedbackVersionFooter(versions);
}

/** What is known within two seconds. The engine itself knows its version best. */
export async function collectFeedbackVersions(
  runtime: EngineRuntime,
  getVersion: OstrelBridge["getVersion"],
): Promise<FeedbackVersions> {
  let known: FeedbackVersions = {};
  const add = (versions: FeedbackVersions) => {
    known = { ...known, ...versions };
  };
  const reads = [
    getVersion?.().then(({ ostrel, engine }) =>
      add({ ostrel: normalizeVersionLabel(ostrel), engine: known.engine ?? normalizeVersionLabel(engine) }),
    ),
    runtime.api.health().then(({ version }) => {
      const engine = normalizeVersionLabel(version);
      if (engine) add({ engine });
    }),
  ];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise((resolve) => {
    timer = setTimeout(resolve, VERSIONS_TIMEOUT_MS);
  });
  await Promise.race([Promise.allSettled(reads), late]);
  clearTimeout(timer);
  return { ...known };
}

/** Sends a report through the engine. */
export async function submitFeedback(
  runtime: EngineRuntime,
  directory: string,
  content: string,
  signal?: AbortSignal,
): Promise<void> {
  validateFeedbackText(content);
  const reply = await callEngine(runtime.transport, "/auth/feedback", {
    directory,
    method: "POST",
    body: { content },
    signal,
    timeoutMs: FEEDBACK_TIMEOUT_MS,
  });
  if (!isPlainRecord(reply) || reply["ok"] !== true) throw new EngineError("unreadable", "Invalid feedback response");
}

export type FeedbackErrorKind = "invalid" | "auth" | "rejected" | "unavailable" | "unknown";

const KINDS: ReadonlyMap<number, FeedbackErrorKind> = new Map([
  [400, "invalid"],
  [401, "auth"],
  [502, "rejected"],
  [503, "unavailable"],
]);

export function feedbackErrorKind(error: unknown): FeedbackErrorKind {
  if (error instanceof FeedbackValidationError) return "invalid";
  if (!(error instanceof EngineError)) return "unknown";
  if (error.reason === "unreadable") return "rejected";
  return error.status === undefined ? "unavailable" : (KINDS.get(error.status) ?? "unknown");
}
