/** Client of the anonymous collector. It sends no credentials, follows no redirect, and never throws. */
import { randomUUID } from "node:crypto";
import { lstat, mkdir, open, readFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { ClientDiagnosticEvent } from "@ostrel/protocol/client-diagnostic-schema";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { LOOPBACK_HOSTS, readLimited } from "../util/http";
import { errorCode } from "../util/paths";
import { deadlineSignal } from "../util/timers";

const COLLECTOR_PATH = "/api/v1/observability/client-diagnostics";
const MAX_IDENTITY_BYTES = 64;
const IDENTITY_ATTEMPTS = 5;
const IDENTITY_WAIT_MS = 20;
const MAX_RECEIPT_ENTRIES = 16;
export const MAX_RECEIPT_BYTES = 8_192;
export const UPLOAD_TIMEOUT_MS = 2_500;

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;

export interface ReceiptEntry {
  readonly id: string;
  readonly traceID: string;
}

/** The collector's address for a configured base address; null when there is none, or one that isn't safe. */
export function anonymousEndpoint(base: string): string | null {
  if (!URL.canParse(base)) return null;
  const url = new URL(base);
  if (url.username || url.password || url.search || url.hash || /[?#]$/.test(base)) return null;
  const secure = url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK_HOSTS.has(url.hostname));
  return secure ? `${url.origin}${COLLECTOR_PATH}` : null;
}

/** The collector and the engine don't know some newer events: these are never sent. */
export function isUploadable(event: ClientDiagnosticEvent): boolean {
  return event.operation !== "session.delete" && event.operation !== "session.abort" && event.code !== "CORRUPT_RECORD";
}

/** The random name of this installation, made on first use; null when there can be none. */
export async function installationIdentity(file: string): Promise<string | null> {
  try {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    for (let attempt = 0; attempt < IDENTITY_ATTEMPTS; attempt += 1) {
      const identity = (await createIdentity(file)) ?? (await readIdentity(file));
      if (identity !== "") return identity;
      await sleep(IDENTITY_WAIT_MS); // another process is writing it at this moment
    }
  } catch {
    // no folder, no rights or no space: the installation stays without a name
  }
  return null;
}

/** Null when the file exists already: only one of two processes may write it. */
async function createIdentity(file: string): Promise<string | null> {
  let handle: Awaited<ReturnType<typeof open>>;
  try {
    handle = await open(file, "wx", 0o600);
  } catch (error) {
    if (errorCode(error) === "EEXIST") return null;
    throw error;
  }
  try {
    const identity = randomUUID();
    await handle.writeFile(identity);
    await handle.sync();
    return identity;
  } finally {
    await handle.close();
  }
}

/** "" while the file is empty, null when it holds no identity. */
async function readIdentity(file: string): Promise<string | null> {
  const facts = await lstat(file);
  if (!facts.isFile() || facts.size > MAX_IDENTITY_BYTES) return null;
  const text = await readFile(file, "utf8");
  if (text === "") return "";
  return UUID.test(text.trim()) ? text.trim() : null;
}

/** The entries of a receipt that name one of the posted events; null when it is no receipt. */
export function acceptedEntries(body: Buffer, posted: ReadonlySet<string>): readonly ReceiptEntry[] | null {
  const accepted = asPlainRecord(JSON.parse(body.toString("utf8")))?.accepted;
  if (!Array.isArray(accepted) || accepted.length > MAX_RECEIPT_ENTRIES) return null;
  return accepted.filter(isPlainRecord).flatMap(({ id, traceID }) => {
    const counts =
      typeof id === "string" &&
      posted.has(id) &&
      typeof traceID === "string" &&
      /^(?!0{32})[0-9a-f]{32}$/.test(traceID);
    return counts ? [{ id, traceID }] : [];
  });
}

/** Posts a batch and gives what the collector took, or null when the post failed. */
export async function postAnonymous(options: {
  readonly endpoint: string | null;
  readonly installationID: string | null;
  readonly events: readonly ClientDiagnosticEvent[];
  readonly fetch?: typeof fetch;
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
}): Promise<readonly ReceiptEntry[] | null> {
  const { endpoint, installationID, signal, timeoutMs = UPLOAD_TIMEOUT_MS } = options;
  if (!endpoint || anonymousEndpoint(endpoint) !== endpoint) return null;
  if (!installationID || !UUID.test(installationID)) return null;
  const events = options.events.filter(isUploadable);
  if (events.length === 0) return [];
  try {
    const response = await (options.fetch ?? fetch)(endpoint, {
      method: "POST",
      headers: { "content-type": "application/json" },
      credentials: "omit",
      redirect: "error",
      body: JSON.stringify({ installationID, events }),
      signal: deadlineSignal(timeoutMs, signal),
    });
    if (response.status !== 202) {
      await response.body?.cancel();
      return null;
    }
    return acceptedEntries(await readLimited(response, MAX_RECEIPT_BYTES), new Set(events.map(({ id }) => id)));
  } catch {
    return null; // the queue keeps the events and tries again
  }
}
