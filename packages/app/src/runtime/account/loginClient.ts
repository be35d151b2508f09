import { systemTimers } from "@ostrel/protocol/async";
import type { AccountUser, AuthStatusSnapshot, ProviderInventory } from "@ostrel/protocol/engine";
import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { ApiResponseError, callEngineWithHeaders, EngineError } from "../../util/engineHttp";
import type { EngineTransport } from "../wire/transport";
import { AUTH_STATUSES } from "./signInStatuses";

const REQUEST_TIMEOUT_MS = 30_000;
const SHORT_TIMEOUT_MS = 3000;

/** The answer doesn't have the fields that this route has to give. */
export class LoginResponseError extends Error {
  override readonly name = "LoginResponseError";
  override readonly message = "Invalid login response";
}

export class LoginHttpError extends ApiResponseError {
  readonly retryAfterMs: number | undefined;

  constructor(status: number, retryAfterMs: number | undefined) {
    super(status);
    this.retryAfterMs = retryAfterMs;
  }
}

type LoginAttempt =
  | { readonly ok: true; readonly attemptId: string; readonly url: string }
  | { readonly ok: false; readonly error: string };

type EmployeeVerification =
  | { readonly status: "verified" }
  | { readonly status: "failed"; readonly code: string; readonly retryAfterMs?: number };

export type LoginExchange =
  | { readonly status: "ready"; readonly user?: AccountUser }
  | { readonly status: "failed"; readonly error: string }
  | {
      readonly status: "pending";
      readonly reason?: "models" | "device_limit";
      readonly message?: string;
      readonly retryAfterMs?: number;
    };

export interface EmployeeFields {
  readonly name: string;
  readonly employeeId: string;
  readonly orgSlug?: string;
}

/** The engine's routes for signing in. Every answer is checked field by field. */
export interface LoginClient {
  employeeSupported(signal?: AbortSignal): Promise<boolean>;
  employeeAttempt(signal?: AbortSignal): Promise<LoginAttempt>;
  verifyEmployee(attemptId: string, fields: EmployeeFields, signal?: AbortSignal): Promise<EmployeeVerification>;
  cancelEmployee(attemptId: string): Promise<void>;
  status(signal?: AbortSignal): Promise<AuthStatusSnapshot>;
  attempt(signal?: AbortSignal): Promise<LoginAttempt>;
  exchange(attemptId: string, signal?: AbortSignal): Promise<LoginExchange>;
  providers(signal?: AbortSignal): Promise<ProviderInventory>;
}

interface LoginRequest {
  readonly body?: object;
  readonly signal?: AbortSignal | undefined;
  readonly timeoutMs?: number;
}

export function createLoginClient(transport: EngineTransport, directory: string): LoginClient {
  async function request(path: string, { body, signal, timeoutMs = REQUEST_TIMEOUT_MS }: LoginRequest = {}) {
    const { now } = transport.timers ?? systemTimers;
    const method = body ? "POST" : "GET";
    try {
      const reply = await callEngineWithHeaders(transport, path, { directory, method, body, signal, timeoutMs });
      return { value: reply.body, retryAfterMs: parseRetryAfter(reply.headers, now()) };
    } catch (error) {
      if (error instanceof ApiResponseError)
        throw new LoginHttpError(error.status, parseRetryAfter(error.headers, now()));
      throw error instanceof EngineError && error.reason === "unreadable" ? new LoginResponseError() : error;
    }
  }

  async function startAttempt(path: string, signal: AbortSignal | undefined): Promise<LoginAttempt> {
    const { value } = await request(path, { body: {}, signal });
    const { ok, error, attemptId, url } = checkRecord(value);
    if (ok === false && typeof error === "string") return { ok, error };
    if (ok !== true || typeof attemptId !== "string" || attemptId === "" || !isLoginUrl(url)) {
      throw new LoginResponseError();
    }
    return { ok, attemptId, url };
  }

  return {
    async employeeSupported(signal) {
      try {
        const { value } = await request("/auth/login/capabilities", { signal, timeoutMs: SHORT_TIMEOUT_MS });
        const { employeeVerification, version } = checkRecord(value);
        return employeeVerification === true && version === 1;
      } catch {
        // An engine that doesn't answer can't verify employees either.
        return false;
      }
    },
    employeeAttempt: (signal) => startAttempt("/auth/login/employee/attempt", signal),
    async verifyEmployee(attemptId, fields, signal) {
      const { value } = await request("/auth/login/verify", { body: { attemptId, ...fields }, signal });
      const { status, code, retryAfterMs } = checkRecord(value);
      if (status === "verified") return { status };
      if (status !== "failed" || typeof code !== "string") throw new LoginResponseError();
      const hasDelay = typeof retryAfterMs === "number" && Number.isFinite(retryAfterMs);
      return { status, code, ...(hasDelay && { retryAfterMs }) };
    },
    async cancelEmployee(attemptId) {
      await request("/auth/login/cancel", { body: { attemptId }, timeoutMs: SHORT_TIMEOUT_MS });
    },
    async status(signal) {
      const { value } = await request("/auth/status", { signal });
      if (!isAuthStatus(value)) throw new LoginResponseError();
      return value;
    },
    attempt: (signal) => startAttempt("/auth/login/attempt", signal),
    async exchange(attemptId, signal) {
      const path = `/auth/login/exchange/${encodeURIComponent(attemptId)}`;
      const { value, retryAfterMs } = await request(path, { signal });
      return readExchange(checkRecord(value), retryAfterMs);
    },
    async providers(signal) {
      const { value } = await request("/provider", { signal });
      if (!isInventory(value)) throw new LoginResponseError();
      return value;
    },
  };
}

function checkRecord(value: unknown): PlainRecord {
  if (!isPlainRecord(value)) throw new LoginResponseError();
  return value;
}

/** Only a web address without a user name and a password may be opened. */
function isLoginUrl(value: unknown): value is string {
  if (typeof value !== "string" || !URL.canParse(value)) return false;
  const { protocol, username, password } = new URL(value);
  return (protocol === "http:" || protocol === "https:") && username === "" && password === "";
}

const isUser = (value: unknown): value is AccountUser | undefined => value === undefined || isPlainRecord(value);

function isAuthStatus(value: unknown): value is AuthStatusSnapshot {
  return isPlainRecord(value) && AUTH_STATUSES.some((status) => status === value["status"]) && isUser(value["user"]);
}

function isInventory(value: unknown): value is ProviderInventory {
  if (!isPlainRecord(value)) return false;
  const { all, connected } = value;
  return (
    Array.isArray(all) &&
    all.every((each) => isPlainRecord(each) && typeof each["id"] === "string" && isPlainRecord(each["models"])) &&
    Array.isArray(connected) &&
    connected.every((id) => typeof id === "string") &&
    isPlainRecord(value["default"])
  );
}

function readExchange(reply: PlainRecord, headerDelayMs: number | undefined): LoginExchange {
  const { status, user, error, reason, message, retryAfterMs } = reply;
  if (status === "ready" && isUser(user)) return { status, ...(user && { user }) };
  if (status === "failed" && typeof error === "string") return { status, error };
  if (status !== "pending") throw new LoginResponseError();
  const ownDelayMs = typeof retryAfterMs === "number" && retryAfterMs >= 0 ? retryAfterMs : undefined;
  const delayMs = ownDelayMs === undefined ? headerDelayMs : Math.max(ownDelayMs, headerDelayMs ?? 0);
  return {
    status,
    ...((reason === "models" || reason === "device_limit") && { reason }),
    ...(typeof message === "string" && { message }),
    ...(delayMs !== undefined && { retryAfterMs: delayMs }),
  };
}

/** Seconds or a date, as milliseconds from now. */
function parseRetryAfter(headers: Headers, now: number): number | undefined {
  const text = headers.get("retry-after")?.trim();
  if (!text) return undefined;
  const seconds = Number(text);
  if (!Number.isNaN(seconds)) return seconds >= 0 ? seconds * 1000 : undefined;
  const date = Date.parse(text);
  return Number.isNaN(date) ? undefined : Math.max(0, date - now);
}
