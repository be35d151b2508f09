import { withTimeout } from "@ostrel/protocol/async";
import type { DeferredHistoryRecord, HistoryPage, MessageEntry, MessagePart } from "@ostrel/protocol/engine";
import { utf8Length } from "@ostrel/protocol/wire";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { loadHistoryRecord } from "../../runtime/history/historyRecords";
import { isOwnPart } from "../../thread/models/records";
import { forkError } from "./fork";

const LOAD_TIMEOUT_MS = 30_000;
const PAGE_SIZE = 100;
const MAX_BYTES = 16 * 1024 * 1024;
const MAX_RECORD_BYTES = 8 * 1024 * 1024;

interface LoadScope {
  readonly runtime: EngineRuntime;
  readonly directory: string;
  readonly sessionID: string;
  readonly signal: AbortSignal;
  /** Counts what was read, and ends the load when it is too much. */
  readonly addBytes: (bytes: number) => void;
}

const unavailable = () => forkError("fork.historyUnavailable");
const tooLarge = () => forkError("fork.historyTooLarge");

/**
 * All messages of a session as the engine has them; the store may hold only the newest. Used by the verified fork only.
 */
export function loadFullSessionHistory(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
): Promise<readonly MessageEntry[]> {
  let total = 0;
  const addBytes = (bytes: number) => {
    if (!Number.isSafeInteger(bytes) || bytes < 0) throw tooLarge();
    total += bytes;
    if (total > MAX_BYTES) throw tooLarge();
  };
  return withTimeout((signal) => loadPages({ runtime, directory, sessionID, signal, addBytes }), {
    timeoutMs: LOAD_TIMEOUT_MS,
  });
}

async function loadPages(scope: LoadScope): Promise<readonly MessageEntry[]> {
  const { runtime, directory, sessionID, signal } = scope;
  const entries: MessageEntry[] = [];
  const messageIDs = new Set<string>();
  const cursors = new Set<string>();
  let cursor: string | undefined;
  for (;;) {
    const request = { limit: PAGE_SIZE, ...(cursor !== undefined && { cursor }) };
    const page = await runtime.api.getHistoryPage(directory, sessionID, request, signal);
    scope.addBytes(utf8Length(JSON.stringify(page)));
    for (const entry of await completePage(scope, page)) {
      if (messageIDs.has(entry.info.id) || !isOwnEntry(entry, sessionID)) throw unavailable();
      messageIDs.add(entry.info.id);
      entries.push(entry);
    }
    if (!page.hasMore) return entries;
    const next = page.nextCursor;
    if (page.messages.length === 0 || !next || cursors.has(next)) throw unavailable();
    cursors.add(next);
    cursor = next;
  }
}

function isOwnEntry({ info, parts }: MessageEntry, sessionID: string): boolean {
  return (
    info.sessionID === sessionID &&
    Number.isFinite(info.time?.created) &&
    parts.every((part) => isOwnPart(part, info)) &&
    new Set(parts.map(({ id }) => id)).size === parts.length
  );
}

/** The page with all that was left out of it for its size. */
async function completePage(scope: LoadScope, page: HistoryPage): Promise<readonly MessageEntry[]> {
  if (typeof page.hasMore !== "boolean" || !Array.isArray(page.messages)) throw unavailable();
  const byID = new Map(page.messages.map((entry) => [entry.info.id, { ...entry, parts: [...entry.parts] }]));
  if (byID.size !== page.messages.length) throw unavailable();
  if (!isBounded(page)) return [...byID.values()];

  const window = new Set(page.window.map(({ id }) => id));
  const isHeader = ({ kind }: DeferredHistoryRecord) => kind === "message";
  // The headers first: a part needs its message. The list grows while it is worked through.
  const records = [...page.deferred.filter(isHeader), ...page.deferred.filter((record) => !isHeader(record))];
  const seen = new Set<string>();
  for (const record of records) {
    const key = JSON.stringify([record.kind, record.messageID, record.partID, record.cursor]);
    if (seen.has(key) || !window.has(record.messageID)) throw unavailable();
    seen.add(key);
    if (record.kind === "parts") records.push(...(await listParts(scope, record)));
    else await loadRecord(scope, record, byID);
  }
  const isComplete = byID.size === window.size && [...window].every((id) => byID.has(id));
  if (!isComplete) throw unavailable();
  return [...byID.values()];
}

type BoundedPage = HistoryPage & {
  readonly deferred: readonly DeferredHistoryRecord[];
  readonly window: readonly { readonly id: string }[];
};

function isBounded(page: HistoryPage): page is BoundedPage {
  return "deferred" in page && "window" in page;
}

async function listParts(scope: LoadScope, record: DeferredHistoryRecord): Promise<DeferredHistoryRecord[]> {
  const { runtime, directory, sessionID, signal } = scope;
  const { messageID, cursor } = record;
  const reply = await runtime.api.getHistoryParts(directory, sessionID, messageID, cursor, signal);
  scope.addBytes(utf8Length(JSON.stringify(reply)));
  if (!reply.records.every((each) => each.kind === "part" && each.messageID === messageID)) throw unavailable();
  return [...reply.records, ...(reply.nextCursor ? [{ ...record, cursor: reply.nextCursor }] : [])];
}

async function loadRecord(
  scope: LoadScope,
  record: DeferredHistoryRecord,
  byID: Map<string, { info: MessageEntry["info"]; parts: MessagePart[] }>,
): Promise<void> {
  const { runtime, directory, sessionID, signal } = scope;
  if (record.bytes > MAX_RECORD_BYTES) throw tooLarge();
  scope.addBytes(record.bytes);
  const { value, bytes } = await loadHistoryRecord(runtime.api, directory, sessionID, record, signal);
  scope.addBytes(Math.max(0, bytes - record.bytes));
  const known = byID.get(record.messageID);
  if ("role" in value) {
    byID.set(record.messageID, { info: value, parts: known?.parts ?? [] });
    return;
  }
  if (!known) throw unavailable();
  known.parts = [...known.parts.filter(({ id }) => id !== value.id), value];
}
