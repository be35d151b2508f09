import { asPlainRecord, isCount, isPlainRecord } from "@ostrel/protocol/records";
import { ApiResponseError, callEngine, type RequestTransport } from "../../util/engineHttp";

export interface SessionOwnership {
  readonly sessionID: string;
  /** This page's client holds it. */
  readonly owned: boolean;
  /** Nobody holds it. */
  readonly available: boolean;
  readonly epoch: number;
  /** The holder's process. */
  readonly pid: number | null;
  readonly mode: "run" | "attached" | null;
}

export type OwnershipErrorKind = "connection" | "busy" | "scope" | "changed" | "storage" | "authentication" | "invalid";

const OWNERSHIP_ERROR_CODES: ReadonlyMap<unknown, OwnershipErrorKind> = new Map([
  ["OWNERSHIP_REQUEST_ABORTED", "connection"],
  ["OWNERSHIP_LOCK_TIMEOUT", "busy"],
  ["OWNERSHIP_SCOPE_MISMATCH", "scope"],
  ["OWNERSHIP_EXECUTION_CONFLICT", "changed"],
  ["OWNERSHIP_STORAGE_UNAVAILABLE", "storage"],
]);

export class OwnershipError extends Error {
  override readonly name = "OwnershipError";
  readonly kind: OwnershipErrorKind;
  readonly retryable: boolean;

  constructor(kind: OwnershipErrorKind, retryable: boolean) {
    super(`Ownership ${kind}`);
    this.kind = kind;
    this.retryable = retryable;
  }
}

function parseSessionOwnership(value: unknown, sessionID: string): SessionOwnership {
  const { owned, available, epoch, pid = null, mode = null, ...rest } = asPlainRecord(value) ?? {};
  const isValid =
    rest["sessionID"] === sessionID &&
    typeof owned === "boolean" &&
    typeof available === "boolean" &&
    isCount(epoch) &&
    (pid === null || (isCount(pid) && pid > 0)) &&
    (mode === null || mode === "run" || mode === "attached");
  if (!isValid) throw new OwnershipError("invalid", false);
  return { sessionID, owned, available, epoch, pid, mode };
}

function failureOf(status: number, body: unknown): OwnershipError | undefined {
  const data =
    isPlainRecord(body) && body["name"] === "SessionOwnershipError" ? asPlainRecord(body["data"]) : undefined;
  const kind = OWNERSHIP_ERROR_CODES.get(data?.["code"]);
  if (kind) return new OwnershipError(kind, kind !== "scope" && data?.["retryable"] === true);
  // A 409 answer without a reason is no error: it carries the current record.
  if (status === 409) return undefined;
  const isRefused = status === 401 || status === 403;
  return new OwnershipError(
    isRefused ? "authentication" : "connection",
    status >= 500 || status === 408 || status === 429,
  );
}

export interface SessionOwnershipClient {
  /** Nothing when the engine doesn't know the route. */
  get(): Promise<SessionOwnership | undefined>;
  attach(clientID: string, takeoverEpoch?: number): Promise<SessionOwnership>;
  release(clientID: string, epoch: number): Promise<SessionOwnership>;
}

export function createSessionOwnershipClient(
  transport: RequestTransport,
  directory: string,
  sessionID: string,
  signal?: AbortSignal,
): SessionOwnershipClient {
  const path = `/session/${encodeURIComponent(sessionID)}/ownership`;

  const request = async (suffix: string, body?: object) => {
    const method = body ? "POST" : "GET";
    try {
      // Without a time limit: a busy engine has taken nothing away, and until it answers its last answer holds.
      const options = { directory, method, body, signal } as const;
      return parseSessionOwnership(await callEngine(transport, path + suffix, options), sessionID);
    } catch (error) {
      if (!(error instanceof ApiResponseError)) throw error;
      const { status, body: reply } = error;
      if (!body && (status === 404 || status === 501)) return undefined;
      const failure = failureOf(status, reply);
      if (failure) throw failure;
      return parseSessionOwnership(asPlainRecord(reply)?.["data"] ?? reply, sessionID);
    }
  };

  const change = async (suffix: string, body: object): Promise<SessionOwnership> => {
    const record = await request(suffix, body);
    if (!record) throw new OwnershipError("invalid", false);
    return record;
  };

  return {
    get: () => request(""),
    attach: (clientID, takeoverEpoch) =>
      change("", { clientID, ...(takeoverEpoch !== undefined && { takeoverEpoch }) }),
    release: (clientID, epoch) => change("/release", { clientID, epoch }),
  };
}
