import { httpStatusOfError } from "../util/engineHttp";
import type { MessageKey } from "./catalogue";
import { translate } from "./translate";

export type RequestFailureContext = "history-load" | "session-load" | "permission-read" | "permission-write";

const CONTEXT_KEYS = {
  "history-load": "thread.historyLoadFailed",
  "session-load": "thread.loadFailed",
  "permission-read": "composer.permission.readFailed",
  "permission-write": "composer.permission.writeFailed",
} as const satisfies Record<RequestFailureContext, MessageKey>;

const TIMEOUT_PATTERN = /time-?out|timed?\s+out|超时/i;
const CONNECTION_PATTERN = /failed to fetch|fetch failed|network|econn|enotfound|err_connection/i;

/** The message of an error value, or an empty text. */
export function errorMessageText(error: unknown): string {
  if (typeof error === "string") return error;
  const isObject = typeof error === "object" && error !== null;
  return isObject && "message" in error && typeof error.message === "string" ? error.message : "";
}

/** Why the request failed, as far as its status and message tell. The order matters: the first reason wins. */
function failureReason(error: unknown, status: number | undefined, context: RequestFailureContext) {
  const message = errorMessageText(error);
  const isPermission = context === "permission-read" || context === "permission-write";
  if (status === 401 || status === 403) return "request.failure.denied";
  if (status === 404) return "request.failure.notFound";
  if (isPermission && (status === 405 || status === 501)) return "request.failure.unsupportedPermission";
  if (status === 408 || status === 504 || TIMEOUT_PATTERN.test(message)) return "request.failure.timeout";
  if (status !== undefined && status >= 500) return "request.failure.server";
  if (status === 409 || status === 429) return "request.failure.busy";
  if (CONNECTION_PATTERN.test(message)) return "request.failure.connection";
  return undefined;
}

/** What failed, with the HTTP status if there is one, and what the user can do about it. */
export function describeRequestFailure(error: unknown, context: RequestFailureContext): string {
  const status = httpStatusOfError(error);
  const reason = failureReason(error, status, context);
  return [
    translate(CONTEXT_KEYS[context]),
    status === undefined ? "" : translate("request.failure.http", { status }),
    reason
      ? translate("request.failure.reason", { reason: translate(reason) })
      : translate("request.failure.retryHint"),
  ].join("");
}
