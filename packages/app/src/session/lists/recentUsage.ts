import { isPlainRecord } from "@ostrel/protocol/records";
import { isStoredSessionKey, storedSessionKey } from "../../util/ids";
import { type KeyValueStorage, localPageStorage } from "../../util/storage";

/** When sessions were opened and used, for the order of lists after a restart. The sessions used last are kept. */

const STORAGE_KEY = "ostrel.recentSessionUsage.v1";
const MAX_SESSIONS = 500;
const MAX_ITEMS = 32;

export interface RecentSessionUsage {
  readonly opened?: number;
  /** When it last went from busy to idle. */
  readonly settledAt?: number;
  /** Newest first: message id, created. */
  readonly requests: readonly RequestTime[];
  /** Newest first: message id, created, completed. */
  readonly responses?: readonly ResponseTime[];
}
export type RequestTime = readonly [messageID: string, created: number];
export type ResponseTime = readonly [messageID: string, created: number, completed: number];

type UsageMap = ReadonlyMap<string, RecentSessionUsage>;

const isTime = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value) && value > 0;
const isOptionalTime = (value: unknown) => value === undefined || isTime(value);

function isRequestTime(value: unknown): value is RequestTime {
  return Array.isArray(value) && value.length === 2 && typeof value[0] === "string" && isTime(value[1]);
}

function isResponseTime(value: unknown): value is ResponseTime {
  if (!Array.isArray(value) || value.length !== 3) return false;
  const [id, created, completed] = value;
  return typeof id === "string" && isTime(created) && Number.isFinite(completed) && completed >= created;
}

function isListOf<T>(value: unknown, isItem: (item: unknown) => item is T): value is readonly T[] {
  return Array.isArray(value) && value.length <= MAX_ITEMS && value.every(isItem);
}

function isUsage(value: unknown): value is RecentSessionUsage {
  if (!isPlainRecord(value)) return false;
  const { opened, settledAt, requests, responses } = value;
  const hasTimes = isOptionalTime(opened) && isOptionalTime(settledAt);
  return (
    hasTimes && isListOf(requests, isRequestTime) && (responses === undefined || isListOf(responses, isResponseTime))
  );
}

/** The last text of each storage, parsed: the usage is read with each change of a session. */
const parsed = new WeakMap<KeyValueStorage, { readonly text: string; readonly usage: UsageMap }>();

export function readRecentSessionUsage(storage: KeyValueStorage | undefined = localPageStorage()): UsageMap {
  if (!storage) return new Map();
  try {
    const text = storage.getItem(STORAGE_KEY) ?? "[]";
    const known = parsed.get(storage);
    if (known?.text === text) return known.usage;
    const list: unknown = JSON.parse(text);
    const entries = (Array.isArray(list) ? list : []).filter(
      (pair): pair is [string, RecentSessionUsage] =>
        Array.isArray(pair) && pair.length === 2 && isStoredSessionKey(pair[0]) && isUsage(pair[1]),
    );
    const usage = new Map(entries.slice(-MAX_SESSIONS));
    parsed.set(storage, { text, usage });
    return usage;
  } catch {
    // Without the stored usage the lists are ordered by what the engine knows.
    parsed.delete(storage);
    return new Map();
  }
}

export interface RecentSessionUsageWriter {
  get(key: string): RecentSessionUsage | undefined;
  /** Null removes the session. */
  update(directory: string, sessionID: string, patch: Partial<RecentSessionUsage> | null): void;
  /** Writes the changes, if there are any. */
  flush(): void;
}

/** For changes that belong together: read once, written once. Don't keep it, since other windows write too. */
export function createRecentSessionUsageWriter(
  storage: KeyValueStorage | undefined = localPageStorage(),
): RecentSessionUsageWriter {
  let usage: UsageMap | undefined;
  let changed: Map<string, RecentSessionUsage> | undefined;
  const read = () => {
    usage ??= readRecentSessionUsage(storage);
    return changed ?? usage;
  };
  return {
    get: (key) => read().get(key),
    update(directory, sessionID, patch) {
      const key = storedSessionKey(directory, sessionID);
      const stored = read().get(key);
      const current = stored ?? NO_USAGE;
      const next = patch && { ...current, ...patch };
      if (next ? isSameUsage(next, current) : !stored) return;
      changed ??= new Map(read());
      changed.delete(key);
      if (next) changed.set(key, next);
    },
    flush() {
      if (!changed || !storage) return;
      try {
        storage.setItem(STORAGE_KEY, JSON.stringify([...changed].slice(-MAX_SESSIONS)));
        usage = changed;
        changed = undefined;
      } catch {
        // The storage is full: the next flush tries again.
      }
    },
  };
}

const NO_USAGE: RecentSessionUsage = Object.freeze({ requests: Object.freeze([]) });

function isSameUsage(a: RecentSessionUsage, b: RecentSessionUsage): boolean {
  return (
    a.opened === b.opened &&
    a.settledAt === b.settledAt &&
    isSameList(a.requests, b.requests) &&
    isSameList(a.responses ?? [], b.responses ?? [])
  );
}

function isSameList(a: readonly (readonly unknown[])[], b: readonly (readonly unknown[])[]): boolean {
  return a.length === b.length && a.every((item, index) => item.every((field, at) => field === b[index]?.[at]));
}

export function updateRecentSessionUsage(
  storage: KeyValueStorage | undefined,
  directory: string,
  updates: readonly (readonly [sessionID: string, patch: Partial<RecentSessionUsage> | null])[],
): void {
  const writer = createRecentSessionUsageWriter(storage);
  for (const [sessionID, patch] of updates) writer.update(directory, sessionID, patch);
  writer.flush();
}

/** `enabled` is false when the session turned out not to be there. */
export function recordSessionOpened(directory: string, sessionID: string, enabled: boolean, time = Date.now()): void {
  if (enabled) updateRecentSessionUsage(localPageStorage(), directory, [[sessionID, { opened: time }]]);
}
