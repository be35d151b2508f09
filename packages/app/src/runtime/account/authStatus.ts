import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { AccountUser, AuthStatusSnapshot } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { createContext, useContext, useSyncExternalStore } from "react";
import type { EngineClient } from "../wire/engineClient";
import { recordLoginStatusDiagnostic } from "../wrappers/diagnosticsFetch";
import { AUTH_STATUSES } from "./signInStatuses";

const AUTH_STATUS_TIMEOUT_MS = 30_000;

type StatusApi = Pick<EngineClient, "authStatus">;
type LoadStatus = () => Promise<unknown>;

export interface AuthRefreshOptions {
  /** Asks again even if a request runs. */
  readonly force?: boolean;
  readonly load?: LoadStatus | undefined;
}

interface AuthRecord {
  snapshot: AuthStatusSnapshot | null;
  /** The last answer that says whether somebody is signed in. */
  confirmed: AuthStatusSnapshot | null;
  /** Rises with each stored status, each request and each cancellation: an answer to an earlier one is old. */
  revision: number;
  api?: StatusApi;
  inflight?: Promise<void> | undefined;
  failure?: { readonly revision: number; readonly cause: unknown } | undefined;
  refresh?: AuthRefresh | undefined;
}

interface AuthRefresh {
  revision: number;
  /** The answer of the running round will be out of date: another round follows. */
  again: boolean;
  load: LoadStatus | undefined;
  readonly cancelled: Promise<void>;
  readonly cancel: () => void;
}

/** By workspace. They belong to the page and outlive its runtimes. */
const records = new Map<string, AuthRecord>();
const changes = createEmitter();
let version = 0;

function recordOf(directory: string): AuthRecord {
  const known = records.get(directory);
  if (known) return known;
  const record: AuthRecord = { snapshot: null, confirmed: null, revision: 0 };
  records.set(directory, record);
  return record;
}

export function getAuthSnapshot(directory: string): AuthStatusSnapshot | null {
  return records.get(directory)?.snapshot ?? null;
}

/** The last status that could be read. A "network_error" says nothing about the sign-in. */
export function getConfirmedAuth(directory: string): AuthStatusSnapshot | null {
  return records.get(directory)?.confirmed ?? null;
}

export const subscribeAuthSnapshots: (listener: () => void) => () => void = changes.on;

/** Renders again when the sign-in status of any workspace changes. */
export function useAuthStatus(directory: string): AuthStatusSnapshot | null {
  useSyncExternalStore(subscribeAuthSnapshots, () => version);
  return getAuthSnapshot(directory);
}

/** The account that the sign-in gate has verified. */
export const AccountContext = createContext<AuthStatusSnapshot | null>(null);

export function useAccount(): AuthStatusSnapshot | null {
  return useContext(AccountContext);
}

/** For tests: the page forgets all accounts. */
export function resetAuthStatus(): void {
  records.clear();
  version += 1;
  changes.emit();
}

const USER_FIELDS = [
  "id",
  "name",
  "employeeId",
  "department",
  "orgId",
  "role",
  "accountId",
  "email",
] as const satisfies readonly (keyof AccountUser)[];

/** The fields that identify an account. A user may get another name or role. */
const ACCOUNT_FIELDS = [
  "id",
  "accountId",
  "orgId",
  "employeeId",
  "email",
] as const satisfies readonly (keyof AccountUser)[];

function sanitizeUser(user: unknown): AccountUser | undefined {
  if (!isPlainRecord(user)) return undefined;
  const fields = USER_FIELDS.filter((field) => typeof user[field] === "string").map((field) => [field, user[field]]);
  return fields.length > 0 ? Object.fromEntries(fields) : undefined;
}

/** The known fields of a reply; nothing when it isn't one. An unknown status counts as "network_error". */
function readStatus(reply: unknown): AuthStatusSnapshot | undefined {
  if (!isPlainRecord(reply) || typeof reply["status"] !== "string") return undefined;
  const status = AUTH_STATUSES.find((each) => each === reply["status"]) ?? "network_error";
  const user = sanitizeUser(reply["user"]);
  return { status, ...(user && { user }) };
}

/** Both are signed out, or the same user is signed in. */
export function isSameAccount(a: AuthStatusSnapshot, b: AuthStatusSnapshot): boolean {
  if (a.status !== "ready" || b.status !== "ready") return a.status !== "ready" && b.status !== "ready";
  const { user: one } = a;
  const { user: other } = b;
  return !one || !other || ACCOUNT_FIELDS.every((field) => one[field] === other[field]);
}

function fingerprint(status: AuthStatusSnapshot | null): string {
  return JSON.stringify([status?.status, USER_FIELDS.map((field) => status?.user?.[field])]);
}

export function storeAuthStatus(directory: string, status: AuthStatusSnapshot | null, cause?: unknown): void {
  const record = recordOf(directory);
  record.revision += 1;
  record.failure = cause === undefined ? undefined : { revision: record.revision, cause };
  if (fingerprint(status) === fingerprint(record.snapshot)) return;
  if (status) recordLoginStatusDiagnostic(directory, status.status);
  record.snapshot = status && Object.freeze(status);
  if (status?.status !== "network_error") record.confirmed = record.snapshot;
  version += 1;
  changes.emit();
}

export function cancelAuthRefresh(directory: string): void {
  const record = recordOf(directory);
  record.revision += 1;
  record.failure = undefined;
  record.inflight = undefined;
  record.refresh?.cancel();
  record.refresh = undefined;
}

function createRefresh(revision: number, load: LoadStatus | undefined): AuthRefresh {
  let cancel = () => {};
  const cancelled = new Promise<void>((resolve) => {
    cancel = resolve;
  });
  return { revision, again: false, load, cancelled, cancel };
}

/** Asks the engine who is signed in. Never rejects: a failure becomes the status "network_error". */
export function refreshAuthStatus(
  api: StatusApi,
  directory: string,
  { force = false, load }: AuthRefreshOptions = {},
  timers: Timers = systemTimers,
): Promise<void> {
  const record = recordOf(directory);
  if (record.inflight && record.api === api) {
    if (!force) return record.inflight;
    if (record.refresh?.revision === record.revision) {
      record.refresh.again = true;
      if (load) record.refresh.load = load;
      return record.inflight;
    }
    cancelAuthRefresh(directory);
  }
  if (record.api !== api) {
    if (record.api) storeAuthStatus(directory, null);
    record.refresh?.cancel();
    record.api = api;
  }
  record.failure = undefined;
  record.revision += 1;
  const refresh = createRefresh(record.revision, load);
  record.refresh = refresh;
  const operation = runRefresh(api, directory, record, refresh, timers).finally(() => {
    if (record.inflight !== operation) return;
    record.inflight = undefined;
    record.refresh = undefined;
  });
  record.inflight = operation;
  return operation;
}

async function runRefresh(
  api: StatusApi,
  directory: string,
  record: AuthRecord,
  refresh: AuthRefresh,
  timers: Timers,
): Promise<void> {
  while (true) {
    refresh.again = false;
    const load = refresh.load ?? (() => api.authStatus(directory));
    refresh.load = undefined;
    const { revision } = refresh;
    const outcome = await runRound(load, refresh, timers);
    const isCurrent = records.get(directory) === record && record.refresh === refresh && record.revision === revision;
    if (!outcome || !isCurrent) return;
    if (refresh.again) {
      record.revision += 1;
      refresh.revision = record.revision;
      continue;
    }
    const lastUser = record.snapshot?.user;
    if ("reply" in outcome) {
      const status = readStatus(outcome.reply);
      if (!status) return;
      const isUserLost = status.status === "network_error" && !status.user && lastUser;
      storeAuthStatus(directory, isUserLost ? { ...status, user: lastUser } : status);
    } else if (!isAbort(outcome.error)) {
      storeAuthStatus(directory, { status: "network_error", ...(lastUser && { user: lastUser }) }, outcome.error);
    }
    return;
  }
}

/** Gives nothing when the refresh was cancelled. */
async function runRound(
  load: LoadStatus,
  refresh: AuthRefresh,
  timers: Timers,
): Promise<{ readonly reply: unknown } | { readonly error: unknown } | undefined> {
  let stopTimer = () => {};
  const timeout = new Promise<{ error: unknown }>((resolve) => {
    stopTimer = timers.after(AUTH_STATUS_TIMEOUT_MS, () =>
      resolve({ error: new Error("Auth status request timed out") }),
    );
  });
  const answer = Promise.resolve()
    .then(load)
    .then(
      (reply) => ({ reply }),
      (error: unknown) => ({ error }),
    );
  try {
    return await Promise.race([answer, timeout, refresh.cancelled.then(() => undefined)]);
  } finally {
    stopTimer();
  }
}

const isAbort = (error: unknown) => error instanceof Error && error.name === "AbortError";

/** The status as the engine tells it now; rejects when it can't be read. */
export async function readAuthStatus(
  api: StatusApi,
  directory: string,
  { load }: Pick<AuthRefreshOptions, "load"> = {},
  timers: Timers = systemTimers,
): Promise<AuthStatusSnapshot> {
  const record = recordOf(directory);
  await refreshAuthStatus(api, directory, { force: true, load }, timers);
  while (record.inflight && record.api === api) await record.inflight;
  if (record.api !== api) throw new DOMException("Account API changed", "AbortError");
  if (record.failure?.revision === record.revision) throw record.failure.cause;
  return record.snapshot ?? { status: "network_error" };
}
