/** Requests to the engine, and its errors as text or as facts. */
import { systemTimers, type Timers, waitWithAbort, withTimeout } from "@ostrel/protocol/async";
import type { ModelErrorAction, ModelErrorReason, PublicErrorMetadata, RecoveryAction } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { encodeDirectoryHeader } from "@ostrel/protocol/wire";

/** What a request needs of the runtime's transport, which adds the login. */
export interface RequestTransport {
  readonly baseUrl: string;
  fetch(input: string | URL, init?: RequestInit): Promise<Response>;
  /** A clock for time-outs; without it the browser's own. */
  readonly timers?: Timers;
}

export interface EngineRequestOptions {
  /** The workspace; left out when empty. */
  readonly directory?: string | undefined;
  readonly method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE" | undefined;
  /** Sent as JSON. */
  readonly body?: unknown;
  readonly signal?: AbortSignal | undefined;
  /** Covers the reading of the answer's body too. */
  readonly timeoutMs?: number | undefined;
  readonly headers?: Readonly<Record<string, string>> | undefined;
}

/** One request. The answer's status is the caller's to look at: hand it to one of the readers. */
export function engineRequest(
  transport: RequestTransport,
  path: string,
  options: EngineRequestOptions = {},
): Promise<Response> {
  const { directory, method = "GET", body, signal, timeoutMs } = options;
  const headers = new Headers(options.headers);
  if (body !== undefined) headers.set("content-type", "application/json");
  if (directory) headers.set("x-orvane-directory", encodeDirectoryHeader(directory));
  const signals = [signal, timeoutMs === undefined ? undefined : timeoutSignal(timeoutMs, transport.timers)].filter(
    (each) => each !== undefined,
  );
  return transport.fetch(transport.baseUrl + path, {
    method,
    headers,
    ...(body !== undefined && { body: JSON.stringify(body) }),
    ...(signals[0] && { signal: signals.length === 1 ? signals[0] : AbortSignal.any(signals) }),
  });
}

function timeoutSignal(timeoutMs: number, timers: Timers | undefined): AbortSignal {
  if (!timers) return AbortSignal.timeout(timeoutMs);
  const controller = new AbortController();
  timers.after(timeoutMs, () => controller.abort(new DOMException("The operation timed out.", "TimeoutError")));
  return controller.signal;
}

// Calls and why they fail

const ERROR_BODY_MAX_CHARS = 400;

/** The engine said no; it wasn't reached; it took too long; or it answered what nobody can read. */
export type EngineErrorReason = "refused" | "unreachable" | "timeout" | "unreadable";

interface EngineErrorFacts {
  readonly status?: number | undefined;
  readonly code?: string | undefined;
  readonly detail?: string | undefined;
  readonly cause?: unknown;
}

/**
 * Why a call has failed. Its `message` is for logs: `requestFailureText` has the words for people. Ask `mayHaveHappened`
 * and `isGone` rather than compare texts.
 */
export class EngineError extends Error {
  override readonly name: string = "EngineError";
  readonly reason: EngineErrorReason;
  /** Of a refusal. */
  readonly status: number | undefined;
  /** What the engine calls this refusal. */
  readonly code: string | undefined;
  /** The engine's own words. */
  readonly detail: string | undefined;

  constructor(reason: EngineErrorReason, message: string, { status, code, detail, cause }: EngineErrorFacts = {}) {
    super(message, cause === undefined ? undefined : { cause });
    this.reason = reason;
    this.status = status;
    this.code = code;
    this.detail = detail;
  }
}

interface RefusalAnswer {
  readonly code?: string | undefined;
  /** In place of "HTTP 409: …". */
  readonly message?: string | undefined;
  readonly body?: unknown;
  readonly headers?: Headers;
}

/** An answer outside 200 to 299. */
export class ApiResponseError extends EngineError {
  override readonly name = "ApiResponseError";
  declare readonly status: number;
  /** The whole answer, for callers who know its form: JSON, or else its text. */
  readonly body: unknown;
  readonly headers: Headers;

  constructor(status: number, detail?: string, { code, message, body, headers = new Headers() }: RefusalAnswer = {}) {
    super("refused", message ?? (detail ? `HTTP ${status}: ${detail}` : `HTTP ${status}`), { status, code, detail });
    this.body = body;
    this.headers = headers;
  }
}

export interface EngineCallOptions extends EngineRequestOptions {
  /** The `message` of a refusal is the engine's words alone. */
  readonly plainMessage?: boolean | undefined;
  /** A longer answer isn't read to its end, and counts as unreadable. */
  readonly maxBytes?: number | undefined;
}

/**
 * One request and the JSON that comes back, undefined for 204. Whatever fails is an `EngineError`; only an abort keeps its
 * own reason. The type is what the caller expects: whoever depends on a field checks it.
 */
export async function callEngine<T = unknown>(
  transport: RequestTransport,
  path: string,
  options?: EngineCallOptions,
): Promise<T> {
  return (await callEngineWithHeaders<T>(transport, path, options)).body;
}

/** The same, for answers that say something in their headers. */
export async function callEngineWithHeaders<T = unknown>(
  transport: RequestTransport,
  path: string,
  options: EngineCallOptions = {},
): Promise<{ readonly body: T; readonly headers: Headers }> {
  const { signal, timeoutMs, plainMessage, maxBytes, ...request } = options;
  const exchange = async (limited: AbortSignal | undefined) => {
    const response = await engineRequest(transport, path, { ...request, signal: limited });
    const isBounded = response.ok && maxBytes !== undefined;
    const body = await (isBounded
      ? readBoundedJson<T>(response, maxBytes, limited)
      : readAnswer<T>(response, plainMessage));
    return { body, headers: response.headers };
  };
  try {
    signal?.throwIfAborted();
    if (timeoutMs === undefined) return await waitWithAbort(exchange(signal), signal);
    return await withTimeout(exchange, { timeoutMs, signal, timers: transport.timers ?? systemTimers });
  } catch (error) {
    signal?.throwIfAborted();
    throw toEngineError(error);
  }
}

async function readAnswer<T>(response: Response, plainMessage = false): Promise<T> {
  if (response.ok) {
    const body = response.status === 204 ? undefined : JSON.parse(await response.text());
    return body;
  }
  const { status, headers } = response;
  // A broken answer says no more than its status.
  const text = await response.text().catch(() => "");
  const head = text.slice(0, ERROR_BODY_MAX_CHARS);
  const words = errorTextOf(parseJson(head)?.value);
  const plain = words ?? (parseJson(head) ? `HTTP ${status}` : `HTTP ${status}: ${head}`);
  throw new ApiResponseError(status, words ?? (head.trim() || undefined), {
    code: headers.get("x-orvane-error-code") ?? undefined,
    message: plainMessage ? plain : undefined,
    body: parseJson(text)?.value ?? text,
    headers,
  });
}

/** Aborts stay what they are, also those of the transport's owner. */
function toEngineError(error: unknown): unknown {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  if (error instanceof EngineError || name === "AbortError") return error;
  const isUnreadable = error instanceof SyntaxError || error instanceof ResponseTooLargeError;
  const reason = name === "TimeoutError" ? "timeout" : isUnreadable ? "unreadable" : "unreachable";
  return new EngineError(reason, message, { cause: error });
}

/** After a failed change: false only when the engine has clearly refused it. */
export function mayHaveHappened(error: unknown): boolean {
  const status = error instanceof EngineError ? error.status : undefined;
  return status === undefined || status < 400 || status >= 500 || status === 408;
}

/**
 * What was asked for is no longer there. An engine that lacks a route answers with 404 as well: where that can be, it has
 * to say that the session is missing.
 */
export function isGone(error: unknown, { isRouteOptional = false } = {}): boolean {
  if (!(error instanceof ApiResponseError)) return false;
  return error.status === 410 || (error.status === 404 && (!isRouteOptional || saysSessionMissing(error.body)));
}

/** Reads an answer that was asked for with `engineRequest`. A refusal's message is the engine's words alone. */
export const readEngineJson = <T = unknown>(response: Response): Promise<T> => readAnswer<T>(response, true);

/** The same, but the message begins with the status. */
export const readEngineJsonStrict = <T = unknown>(response: Response): Promise<T> => readAnswer<T>(response);

function parseJson(text: string): { readonly value: unknown } | undefined {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}

function errorTextOf(body: unknown): string | undefined {
  const { error, message } = asPlainRecord(body) ?? {};
  if (typeof error === "string") return error;
  return typeof message === "string" ? message : undefined;
}

/** The body is larger than its reader allows. */
export class ResponseTooLargeError extends Error {
  override readonly name = "ResponseTooLargeError";
}

/**
 * Reads JSON up to a size: beyond it, reading stops at once and the call rejects. An answer without a body is
 * undefined. The status isn't looked at.
 */
export async function readBoundedJson<T = unknown>(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<T> {
  const text = response.body ? await readBoundedText(response.body, maxBytes, signal) : undefined;
  const value = text === undefined ? undefined : JSON.parse(text);
  return value;
}

async function readBoundedText(
  body: ReadableStream<Uint8Array>,
  maxBytes: number,
  signal: AbortSignal | undefined,
): Promise<string> {
  const reader = body.getReader();
  const decoder = new TextDecoder("utf-8", { fatal: true });
  const pieces: string[] = [];
  let bytes = 0;
  try {
    for (;;) {
      const { done, value } = await waitWithAbort(reader.read(), signal);
      if (done) break;
      bytes += value.byteLength;
      if (bytes > maxBytes) throw new ResponseTooLargeError(`Response is larger than ${maxBytes} bytes`);
      pieces.push(decoder.decode(value, { stream: true }));
    }
    pieces.push(decoder.decode());
  } catch (error) {
    // Nobody wants the rest. That a broken stream can't be cancelled doesn't matter.
    reader.cancel(error).catch(() => {});
    throw error;
  }
  return pieces.join("");
}

// Errors as text

/** What an error says, for people. Looks into `data.message` first, where the engine puts the precise text. */
export function toErrorMessage(value: unknown): string {
  if (!value) return "Unknown error";
  if (typeof value === "string") return value;
  const { data, message, name } = fieldsOf(value);
  const text = [fieldsOf(data)["message"], message, name].find((each) => typeof each === "string");
  return typeof text === "string" ? text : jsonText(value).slice(0, 200);
}

/** The first message anywhere in an error, for fingerprints. Looks at `message` before `data.message`. */
export function findErrorMessage(value: unknown): string | undefined {
  if (typeof value === "string") return value;
  const { data, error, message, name } = fieldsOf(value);
  if (typeof message === "string") return message;
  const detail = fieldsOf(data)["message"];
  if (typeof detail === "string") return detail;
  return (error ? findErrorMessage(error) : undefined) ?? (typeof name === "string" ? name : undefined);
}

function fieldsOf(value: unknown): Record<string, unknown> {
  return isPlainRecord(value) ? value : {};
}

function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** The HTTP status, 400 to 599, that an error carries or mentions. */
export function httpStatusOfError(error: unknown): number | undefined {
  const { status, message } = fieldsOf(error);
  const isStatus = (value: unknown): value is number =>
    typeof value === "number" && Number.isInteger(value) && value >= 400 && value <= 599;
  if (isStatus(status)) return status;
  const text = typeof message === "string" ? message : typeof error === "string" ? error : "";
  const mentioned = Number(/\bHTTP[\s:()（）]*(\d{3})\b/i.exec(text)?.[1]);
  return isStatus(mentioned) ? mentioned : undefined;
}

/** Tells from the text of a 404 whether the session is gone, or only the route unknown. */
export function detectSessionNotFound(text: string): "session_not_found" | undefined {
  const head = text.slice(0, ERROR_BODY_MAX_CHARS);
  const body = parseJson(head);
  return saysSessionMissing(body ? body.value : head) ? "session_not_found" : undefined;
}

function saysSessionMissing(body: unknown): boolean {
  const record = asPlainRecord(body);
  const candidates = record
    ? [record["error"], record["message"], record["code"], fieldsOf(record["data"])["message"]]
    : [body];
  return candidates.some(
    (each) =>
      typeof each === "string" &&
      /\bsession\s+(?:was\s+)?not\s+found\b|\bsession_not_found\b|会话[^\r\n]{0,120}不存在/i.test(each),
  );
}

// What a model's error says about itself

export const MODEL_RECOVERY_ACTIONS = [
  "fix_input",
  "restore_state",
  "resume_from_output",
  "check_result",
] as const satisfies readonly RecoveryAction[];

const MODEL_ERROR_ACTIONS = [
  "retry",
  "stop",
  ...MODEL_RECOVERY_ACTIONS,
  "wait_existing_request",
] as const satisfies readonly ModelErrorAction[];

const MODEL_ERROR_REASONS = [
  "unsupported_image_format",
  "invalid_image_data",
  "image_limits_exceeded",
  "unsupported_audio_format",
  "invalid_audio_data",
  "media_duration_exceeded",
  "unsupported_file_type",
  "unreadable_or_encrypted_file",
  "attachment_unavailable",
  "attachment_url_expired",
  "unsupported_modality",
  "context_window_exceeded",
  "request_body_too_large",
  "invalid_tool_history",
  "unavailable_conversation_state",
  "malformed_json",
  "missing_required_parameter",
  "unsupported_parameter",
  "invalid_output_token_limit",
  "invalid_parameter",
  "content_policy_rejected",
  "model_busy",
  "no_healthy_route",
  "model_unavailable",
  "model_connection_failed",
  "response_timeout",
  "stream_protocol_invalid",
  "model_response_invalid",
  "stream_interrupted",
  "tool_delivery_uncertain",
  "unclassified_model_error",
] as const satisfies readonly ModelErrorReason[];

/**
 * The known fields of an error's public metadata. An action that nobody knows, or one for an unknown reason, becomes
 * "stop"; "continuing" stays only when nothing speaks against a recovery.
 */
export function normalizeModelErrorMetadata(metadata: unknown): PublicErrorMetadata | undefined {
  const given = fieldsOf(metadata);
  const reason = MODEL_ERROR_REASONS.find((each) => each === given["reason"]);
  const recoveryAction = MODEL_RECOVERY_ACTIONS.find((each) => each === given["recoveryAction"]);
  const isReasonKnown = isAbsent(given["reason"]) || reason !== undefined;
  const knownAction = MODEL_ERROR_ACTIONS.find((each) => each === given["action"]);
  const action = isAbsent(given["action"]) ? undefined : isReasonKnown && knownAction ? knownAction : "stop";
  const canRecover =
    action !== "stop" &&
    action !== "wait_existing_request" &&
    reason !== "content_policy_rejected" &&
    isReasonKnown &&
    (isAbsent(given["recoveryAction"]) || recoveryAction !== undefined) &&
    (!recoveryAction || !action || recoveryAction === action);
  const requestID = given["requestID"];
  const result: PublicErrorMetadata = {
    ...(typeof requestID === "string" && /^[A-Za-z0-9._:-]{1,128}$/.test(requestID) && { requestID }),
    ...(reason && { reason }),
    ...(action && { action }),
    ...(recoveryAction && { recoveryAction }),
    ...(given["recovery"] === "continuing" && canRecover && { recovery: "continuing" as const }),
  };
  return Object.keys(result).length > 0 ? result : undefined;
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null;
}

export function readPublicErrorMetadata(error: unknown): PublicErrorMetadata | undefined {
  const { name, data } = fieldsOf(error);
  return name === "APIError" ? normalizeModelErrorMetadata(fieldsOf(data)["metadata"]) : undefined;
}

/** The engine recovers from this error by itself: it doesn't end the turn. */
export function isRecoveryContinuing(error: unknown): boolean {
  return readPublicErrorMetadata(error)?.recovery === "continuing";
}
