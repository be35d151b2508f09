import { isPlainRecord } from "@ostrel/protocol/records";
import { isStoredSessionKey } from "../../util/ids";
import { type PageStorage, pageStorage } from "../../util/storage";

/** What the list of recent conversations remembers between starts. Bad data reads as nothing. */

const ORDER_KEY = "ostrel.recentSessionOrder.v1";
const GROUPS_KEY = "ostrel.recentSessionGroups.v1";
const MAX_ORDER = 500;
const MAX_GROUPS = 100;
const MAX_DIRECTORY_CHARS = 4096;

/** Row keys in the order of the recent section. */
export type RecentSessionOrder = readonly string[];

export interface RecentGroupView {
  readonly collapsed: boolean;
  readonly showMore: boolean;
}
/** By directory, the one that was changed last at the end. */
export type RecentSessionGroups = ReadonlyMap<string, RecentGroupView>;

const NEW_GROUP: RecentGroupView = Object.freeze({ collapsed: false, showMore: false });

function readList(storage: PageStorage, key: string): readonly unknown[] {
  try {
    const value: unknown = JSON.parse(storage.read(key) ?? "[]");
    return Array.isArray(value) ? value : [];
  } catch {
    return [];
  }
}

export function readRecentSessionOrder(storage: PageStorage = pageStorage): RecentSessionOrder {
  return [...new Set(readList(storage, ORDER_KEY).filter(isStoredSessionKey))].slice(0, MAX_ORDER);
}

export function writeRecentSessionOrder(order: RecentSessionOrder, storage: PageStorage = pageStorage): void {
  const text = JSON.stringify(order.slice(0, MAX_ORDER));
  if (text !== storage.read(ORDER_KEY)) storage.write(ORDER_KEY, text);
}

const isGroup = (value: unknown): value is [string, RecentGroupView] =>
  Array.isArray(value) &&
  value.length === 2 &&
  typeof value[0] === "string" &&
  value[0].length <= MAX_DIRECTORY_CHARS &&
  isPlainRecord(value[1]) &&
  typeof value[1]["collapsed"] === "boolean" &&
  typeof value[1]["showMore"] === "boolean";

export function readRecentSessionGroups(storage: PageStorage = pageStorage): RecentSessionGroups {
  return new Map(readList(storage, GROUPS_KEY).filter(isGroup).slice(-MAX_GROUPS));
}

export function writeRecentSessionGroups(groups: RecentSessionGroups, storage: PageStorage = pageStorage): void {
  storage.write(GROUPS_KEY, JSON.stringify([...groups].slice(-MAX_GROUPS)));
}

export function withGroupView(
  groups: RecentSessionGroups,
  directory: string,
  change: Partial<RecentGroupView>,
): RecentSessionGroups {
  const view = groups.get(directory) ?? NEW_GROUP;
  const others = [...groups].filter(([each]) => each !== directory);
  return new Map([...others, [directory, { ...view, ...change }] as const].slice(-MAX_GROUPS));
}
