/** The waiting records of client diagnostics: bounded, merged in bursts, kept on disk. */
import { type ClientDiagnosticEvent, diagnosticEvent, validOwner } from "@ostrel/protocol/client-diagnostic-schema";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { readSmallFile, writeFileAtomic } from "../util/files";
import { anonymousEndpoint } from "./diagnostic-anonymous";

const LIMIT = 128;
const BYTES = 262_144;
const TTL = 86_400_000;
const MAX_ATTEMPTS = 64;
const MAX_WAIT_MS = 3_600_000;
const MERGE_WINDOW_MS = 5_000;
const MAX_COUNT = 1_000_000;
/** Room for what surrounds the list in the file. */
const ENVELOPE_BYTES = 512;

/** Events that agree in all of these are the same thing happening again. */
const SAME = [
  "operation",
  "recoveryOf",
  "code",
  "result",
  "source",
  "requestID",
  "relatedTraceID",
  "status",
  "sessionID",
] as const;

export interface QueuedRecord {
  event: ClientDiagnosticEvent;
  /** Account name for an upload to the engine; null: for the anonymous collector. */
  readonly owner: string | null;
  /** The collector that was configured when it was recorded. */
  readonly destination?: string;
  attempts: number;
  /** Not sent before this time. */
  next: number;
}

export interface DiagnosticQueue {
  readonly records: readonly QueuedRecord[];
  readonly dropped: number;
  readonly failedWrites: number;
  load(): Promise<void>;
  add(event: ClientDiagnosticEvent, owner: string | null, destination: string | null): void;
  /** These records are under way: nothing is merged into them. */
  setUploading(ids: ReadonlySet<string>): void;
  remove(records: ReadonlySet<QueuedRecord>): void;
  trim(): void;
  write(): Promise<void>;
}

export function createDiagnosticQueue(file: string, now: () => number): DiagnosticQueue {
  let records: QueuedRecord[] = [];
  let uploading: ReadonlySet<string> = new Set();
  let dropped = 0;
  let failedWrites = 0;
  let waiting: string | null = null;
  let writing: Promise<void> | null = null;

  const trim = () => {
    records = records.filter(({ event, attempts }) => event.occurredAt >= now() - TTL && attempts < MAX_ATTEMPTS);
    const sizes = records.map((record) => Buffer.byteLength(JSON.stringify(record)) + 1);
    let total = sizes.reduce((sum, size) => sum + size, 1); // brackets and commas of the list
    let surplus = 0;
    while (records.length - surplus > LIMIT || total > BYTES - ENVELOPE_BYTES) {
      total -= sizes[surplus] ?? 0;
      surplus += 1;
    }
    records.splice(0, surplus);
    dropped += surplus;
  };

  const writeWaiting = async () => {
    while (waiting !== null) {
      const snapshot = waiting;
      waiting = null;
      try {
        await writeFileAtomic(file, snapshot);
      } catch {
        failedWrites += 1; // the queue in memory stays; the next write takes it along
      }
    }
    writing = null;
  };

  return {
    get records() {
      return records;
    },
    get dropped() {
      return dropped;
    },
    get failedWrites() {
      return failedWrites;
    },
    async load() {
      try {
        const document = asPlainRecord(JSON.parse((await readSmallFile(file, BYTES)).toString("utf8")));
        if (document?.version !== 1 || !Array.isArray(document.records)) return;
        const stored = document.records.slice(0, LIMIT).flatMap((row) => readRow(row, now()) ?? []);
        records = [...stored, ...records];
      } catch {
        // missing, damaged, a link or too large: the queue starts empty
      }
      trim();
    },
    add(event, owner, destination) {
      const same = records.find(
        (record) =>
          record.owner === owner &&
          (owner !== null || (record.destination ?? null) === destination) &&
          !uploading.has(record.event.id) &&
          SAME.every((field) => record.event[field] === event[field]) &&
          event.occurredAt >= record.event.occurredAt &&
          event.occurredAt - record.event.occurredAt < MERGE_WINDOW_MS,
      );
      if (same) {
        same.event = {
          ...same.event,
          count: Math.min(MAX_COUNT, same.event.count + event.count),
          durationMs: Math.max(same.event.durationMs, event.durationMs),
        };
      } else {
        const target = owner === null && destination !== null ? { destination } : {};
        records.push({ event, owner, ...target, attempts: 0, next: 0 });
      }
    },
    setUploading(ids) {
      uploading = ids;
    },
    remove(gone) {
      records = records.filter((record) => !gone.has(record));
    },
    trim,
    write() {
      trim();
      waiting = JSON.stringify({ version: 1, records });
      writing ??= writeWaiting();
      return writing;
    },
  };
}

function readRow(row: unknown, now: number): QueuedRecord | null {
  if (!isPlainRecord(row)) return null;
  const event = diagnosticEvent(row.event, now);
  const { owner, destination } = row;
  if (!event || !(owner === null || validOwner(owner))) return null;
  const clamp = (value: unknown, max: number) =>
    typeof value === "number" && Number.isSafeInteger(value) ? Math.min(max, Math.max(0, value)) : 0;
  return {
    event,
    owner,
    ...(typeof destination === "string" && anonymousEndpoint(destination) === destination ? { destination } : {}),
    attempts: clamp(row.attempts, MAX_ATTEMPTS),
    next: clamp(row.next, now + MAX_WAIT_MS),
  };
}
