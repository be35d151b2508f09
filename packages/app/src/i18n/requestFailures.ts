import { translatePhrase } from "../i18n/translate";
import { EngineError } from "../util/engineHttp";
import type { MessageKey } from "./catalogue";
import { translate } from "./translate";

export type RequestFailureContext = "history-load" | "session-load" | "permission-read" | "permission-write";

const CONTEXT_KEYS = {
  "history-load": "thread.historyLoadFailed",
  "session-load": "thread.loadFailed",
  "permission-read": "composer.permission.readFailed",
  "permission-write": "composer.permission.writeFailed",
} as const satisfies Record<RequestFailureContext, MessageKey>;

/** The message of an error value, or an empty text. */
function errorMessageText(error: unknown): string {
  if (typeof error === "string") return error;
  const isObject = typeof error === "object" && error !== null;
  return isObject && "message" in error && typeof error.message === "string" ? error.message : "";
}

/** Why a call to the engine failed, as far as its facts tell. */
function failureReason({ reason, status = 0 }: EngineError, isPermission = false) {
  if (reason === "unreachable") return "request.failure.connection";
  if (reason === "unreadable") return "request.failure.unreadable";
  if (reason === "timeout" || status === 408 || status === 504) return "request.failure.timeout";
  if (status === 401 || status === 403) return "request.failure.denied";
  if (status === 404 || status === 410) return "request.failure.notFound";
  if (isPermission && (status === 405 || status === 501)) return "request.failure.unsupportedPermission";
  if (status === 409 || status === 429) return "request.failure.busy";
  return status >= 500 ? "request.failure.server" : undefined;
}

/** What failed, with the HTTP status if there is one, and what the user can do about it. */
export function describeRequestFailure(error: unknown, context: RequestFailureContext): string {
  const isPermission = context === "permission-read" || context === "permission-write";
  // The permission level has errors of its own, made of the engine's.
  const refusal = error instanceof Error && error.cause instanceof EngineError ? error.cause : error;
  const { status } = refusal instanceof EngineError ? refusal : {};
  const reason = refusal instanceof EngineError ? failureReason(refusal, isPermission) : undefined;
  return [
    translate(CONTEXT_KEYS[context]),
    status === undefined ? "" : translate("request.failure.http", { status }),
    reason
      ? translate("request.failure.reason", { reason: translate(reason) })
      : translate("request.failure.retryHint"),
  ].join("");
}

/**
 * Why something failed, as a sentence of its own in the language of the page. What only the engine can say ("disk full",
 * "a merge is in progress") keeps its words; the page's own errors are in the phrasebook. Where nobody says why, the
 * caller's text says at least what has failed.
 */
export function requestFailureText(error: unknown, unexplained?: string): string {
  const reason = error instanceof EngineError ? failureReason(error) : undefined;
  const words = (error instanceof EngineError ? error.detail : errorMessageText(error))?.trim() ?? "";
  const isConflict = error instanceof EngineError && error.status === 409 && !/\bbusy\b/i.test(words);
  const isKnown = reason !== undefined && reason !== "request.failure.server";
  const isReadable = words !== "" && !/^[{<]/.test(words);
  if (isReadable && (!isKnown || isConflict)) return translatePhrase(words);
  return !isKnown && unexplained !== undefined ? unexplained : translate(reason ?? "request.failure.unknown");
}
