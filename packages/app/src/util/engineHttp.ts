/** Calls of the engine, and why they fail. */
import { systemTimers, type Timers, waitWithAbort, withTimeout } from "@ostrel/protocol/async";
import { asPlainRecord } from "@ostrel/protocol/records";
import { encodeDirectoryHeader } from "@ostrel/protocol/wire";
import { parseRecords, spellFolder } from "./engineRecords";
import { jsonBody } from "./pictures";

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
  readonly headers?: Readonly<Record<string, string>> | undefined;
}

/** One request, for answers that are streams. For everything else there is `callEngine`. */
export function engineRequest(
  transport: RequestTransport,
  path: string,
  options: EngineRequestOptions = {},
): Promise<Response> {
  const { directory, method = "GET", body, signal } = options;
  const headers = new Headers(options.headers);
  if (body !== undefined) headers.set("content-type", "application/json");
  if (directory) headers.set("x-orvane-directory", encodeDirectoryHeader(directory));
  return transport.fetch(transport.baseUrl + path, {
    method,
    headers,
    ...(body !== undefined && { body: jsonBody(body) }),
    ...(signal && { signal }),
  });
}

// Calls and why they fail

const ERROR_BODY_MAX_CHARS = 400;

/** The engine said no; it wasn't reached; it took too long; or its answer can't be read. */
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
  /** Covers the reading of the answer too. */
  readonly timeoutMs?: number | undefined;
  /** The `message` of a refusal is the engine's words alone. */
  readonly plainMessage?: boolean | undefined;
  /** A longer answer isn't read to its end, and counts as unreadable. */
  readonly maxBytes?: number | undefined;
}

/**
 * One request and the JSON that comes back, undefined for 204. Whatever fails is an `EngineError`; only an abort keeps
 * its own reason. The type is only what the caller expects: check each field that matters.
 */
export async function callEngine<T = unknown>(
  transport: RequestTransport,
  path: string,
  options?: EngineCallOptions,
): Promise<T> {
  return (await callEngineWithHeaders<T>(transport, path, options)).body;
}

/** Like `callEngine`, for answers that say something in their headers. */
export async function callEngineWithHeaders<T = unknown>(
  transport: RequestTransport,
  path: string,
  options: EngineCallOptions = {},
): Promise<{ readonly body: T; readonly headers: Headers }> {
  const { signal, timeoutMs, plainMessage, maxBytes, ...request } = options;
  const exchange = async (limited: AbortSignal | undefined) => {
    const response = await engineRequest(transport, path, { ...request, signal: limited });
    await throwIfRefused(response, plainMessage);
    const body =
      maxBytes === undefined ? await readJson<T>(response) : await readBoundedJson<T>(response, maxBytes, limited);
    spellFolder(body, request.directory);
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

async function readJson<T>(response: Response): Promise<T> {
  return parseRecords(response.status === 204 ? undefined : await response.text());
}

/** Throws for an answer outside 200 to 299: for streams, which `callEngine` can't read. */
export async function throwIfRefused(response: Response, plainMessage = false): Promise<void> {
  if (response.ok) return;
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
  return (
    error.status === 410 ||
    (error.status === 404 && (!isRouteOptional || saysSessionMissing(error.body ?? error.detail)))
  );
}

function parseJson(text: string): { readonly value: unknown } | undefined {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}

/** The engine's own words in the answer to a refused call, however long. */
export function errorTextOf(body: unknown): string | undefined {
  const { error, message, data } = asPlainRecord(body) ?? {};
  return [error, message, asPlainRecord(data)?.["message"]].find((each) => typeof each === "string");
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
  return parseRecords(response.body ? await readBoundedText(response.body, maxBytes, signal) : undefined);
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
    // The rest isn't needed. A broken stream can't be cancelled, which doesn't matter.
    reader.cancel(error).catch(() => {});
    throw error;
  }
  return pieces.join("");
}

function saysSessionMissing(body: unknown): boolean {
  const record = asPlainRecord(body);
  const candidates = record
    ? [record["error"], record["message"], record["code"], asPlainRecord(record["data"])?.["message"]]
    : [body];
  return candidates.some(
    (each) =>
      typeof each === "string" &&
      /\bsession\s+(?:was\s+)?not\s+found\b|\bsession_not_found\b|会话[^\r\n]{0,120}不存在/i.test(each),
  );
}
