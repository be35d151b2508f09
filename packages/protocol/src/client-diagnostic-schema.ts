/**
 * The one record in which host and pages report that an operation failed, was slow, was cancelled or recovered. It
 * says what happened and never what it was about: no texts, names or paths.
 */
import { isPlainRecord, type PlainRecord } from "./records";

export const clientOperations = [
  "login.status",
  "login.submit",
  "session.create",
  "session.send",
  "session.delete",
  "session.abort",
  "session.ownership",
  "history.page",
  "history.content",
  "workspace.initialize",
  "renderer.error",
  "renderer.unhandled",
  "renderer.crash",
  "renderer.unresponsive",
  "engine.start",
  "engine.exit",
  "client.startup",
] as const;
export type ClientOperation = (typeof clientOperations)[number];

export const clientResults = ["error", "timeout", "slow", "recovered", "cancelled"] as const;
export type ClientResult = (typeof clientResults)[number];

export const clientCodes = [
  "HTTP_ERROR",
  "NETWORK_ERROR",
  "SSE_DISCONNECTED",
  "TIMEOUT",
  "CANCELLED",
  "INVALID_RESPONSE",
  "UNKNOWN_ERROR",
  "JS_ERROR",
  "ENGINE_EXIT",
  "ENGINE_START_FAILED",
  "RENDERER_CRASH",
  "RENDERER_UNRESPONSIVE",
  "OWNERSHIP_REQUEST_ABORTED",
  "OWNERSHIP_LOCK_TIMEOUT",
  "OWNERSHIP_SCOPE_MISMATCH",
  "OWNERSHIP_EXECUTION_CONFLICT",
  "OWNERSHIP_STORAGE_UNAVAILABLE",
  "SQLITE_BUSY",
  "SQLITE_LOCKED",
  "SQLITE_CANTOPEN",
  "ENOSPC",
  "EACCES",
  "EPERM",
  "EIO",
  "ENOENT",
  "CORRUPT_RECORD",
  "NONE",
] as const;
export type ClientCode = (typeof clientCodes)[number];

const sources = ["ostrel", "desktop", "engine"] as const;
const engineSources = ["bundled", "explicit", "source", "installed", "adopted", "unknown"] as const;
const platforms = ["darwin", "win32", "linux", "other"] as const;
const architectures = ["arm64", "x64", "other"] as const;

export interface ClientDiagnosticEvent {
  id: string;
  occurredAt: number;
  operation: ClientOperation;
  result: ClientResult;
  code: ClientCode;
  /** "ostrel": a page; "desktop": the host. */
  source: (typeof sources)[number];
  durationMs: number;
  /** How often it happened in a short burst. */
  count: number;
  sessionID?: string;
  requestID?: string;
  runID?: string;
  /** The failure that this event ends. */
  recoveryOf?: string;
  relatedTraceID?: string;
  /** The HTTP status. */
  status?: number;
  ostrelVersion?: string;
  engineVersion?: string;
  ostrelRevision?: string;
  engineRevision?: string;
  engineSource?: (typeof engineSources)[number];
  platform?: (typeof platforms)[number];
  arch?: (typeof architectures)[number];
}

const MAX_AGE_MS = 86_400_000;
const MAX_AHEAD_MS = 300_000;
const MAX_DURATION_MS = 604_800_000;
const MAX_COUNT = 1_000_000;

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const VERSION = /^(?:dev|\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.+-]+)?)$/;
const REVISION = /^[0-9a-f]{7,64}$/;

type Check = (value: unknown) => boolean;

const matches =
  (pattern: RegExp): Check =>
  (value) =>
    typeof value === "string" && pattern.test(value);

/** Optional fields in the order in which they are written. */
const optionalFields: readonly (readonly [keyof ClientDiagnosticEvent, Check])[] = [
  ["sessionID", matches(/^ses_[A-Za-z0-9_-]{1,120}$/)],
  ["requestID", matches(UUID)],
  ["runID", matches(UUID)],
  ["recoveryOf", matches(UUID)],
  ["relatedTraceID", matches(/^(?!0{32})[0-9a-f]{32}$/)],
  ["status", (value) => typeof value === "number" && Number.isInteger(value) && value >= 100 && value <= 599],
  ["ostrelVersion", isVersion],
  ["engineVersion", isVersion],
  ["ostrelRevision", matches(REVISION)],
  ["engineRevision", matches(REVISION)],
  ["engineSource", (value) => isOneOf(engineSources, value)],
  ["platform", (value) => isOneOf(platforms, value)],
  ["arch", (value) => isOneOf(architectures, value)],
];

/** The event with nothing but valid known fields, or nothing when a required one is wrong. */
export function diagnosticEvent(input: unknown, now: number = Date.now()): ClientDiagnosticEvent | undefined {
  if (!isPlainRecord(input)) return undefined;
  const { id, occurredAt, operation, result, source, code } = input;
  if (typeof id !== "string" || !UUID.test(id)) return undefined;
  if (!isOneOf(clientOperations, operation) || !isOneOf(clientResults, result) || !isOneOf(sources, source)) {
    return undefined;
  }
  if (typeof occurredAt !== "number" || !Number.isSafeInteger(occurredAt)) return undefined;
  if (occurredAt < now - MAX_AGE_MS || occurredAt > now + MAX_AHEAD_MS) return undefined;
  return {
    id,
    occurredAt,
    operation,
    result,
    code: isOneOf(clientCodes, code) ? code : "UNKNOWN_ERROR",
    source,
    durationMs: durationOf(input["durationMs"]),
    count: countOf(input["count"]),
    ...validOptions(input),
  };
}

/** The account's pseudonym: 64 lower-case hexadecimal digits. */
export function validOwner(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

function validOptions(input: PlainRecord): Partial<ClientDiagnosticEvent> {
  return Object.fromEntries(
    optionalFields.flatMap(([key, isValid]) => (isValid(input[key]) ? [[key, input[key]]] : [])),
  );
}

function durationOf(value: unknown): number {
  if (typeof value !== "number" || !Number.isFinite(value)) return 0;
  return Math.min(MAX_DURATION_MS, Math.max(0, Math.round(value)));
}

function countOf(value: unknown): number {
  if (typeof value !== "number" || !Number.isSafeInteger(value)) return 1;
  return Math.min(MAX_COUNT, Math.max(1, value));
}

function isVersion(value: unknown): boolean {
  return typeof value === "string" && value.length <= 64 && VERSION.test(value);
}

function isOneOf<T extends string>(allowed: readonly T[], value: unknown): value is T {
  return allowed.some((each) => each === value);
}
