import { isPlainRecord } from "@ostrel/protocol/records";
import { localDayKey, localDayStart } from "../util/day";
import type { KeyValueStorage } from "../util/storage";
import { isSafeProjectKey } from "./projectGroups";

/** On which of the last 30 days the user opened each project. It stays on this computer. */

export const PROJECT_USAGE_KEY = "ostrel.project-activation.v1";
export const PROJECT_USAGE_LIMIT = 256;
const STORED_TEXT_MAX_LENGTH = 1_000_000;
const PROJECT_KEY_MAX_LENGTH = 2048;
const WINDOW_DAYS = 30;

export interface ProjectUsage {
  /** Local calendar dates, "YYYY-MM-DD", oldest first. */
  readonly days: readonly string[];
  readonly last: number;
}

type UsageStorage = Pick<KeyValueStorage, "getItem" | "setItem">;

function isProjectKey(value: unknown): value is string {
  return isSafeProjectKey(value) && value.length <= PROJECT_KEY_MAX_LENGTH;
}

/** The first day of the window that ends today: calendar days, so that a change of clocks doesn't shift it. */
function activationWindowStart(now: number): string {
  return localDayKey(localDayStart(now, 1 - WINDOW_DAYS));
}

function isCalendarDay(day: string): boolean {
  const [year, month, date] = day.split("-").map(Number);
  if (year === undefined || month === undefined || date === undefined) return false;
  return localDayKey(new Date(year, month - 1, date, 12)) === day;
}

function latestDays(days: Iterable<string>): string[] {
  return [...new Set(days)].sort().slice(-WINDOW_DAYS);
}

export function readProjectUsage(storage: UsageStorage, now = Date.now()): Map<string, ProjectUsage> {
  const usage = new Map<string, ProjectUsage>();
  for (const entry of readEntries(storage)) {
    if (!Array.isArray(entry)) continue;
    const [key, record] = entry;
    if (!isProjectKey(key) || !isPlainRecord(record) || !Array.isArray(record["days"])) continue;
    const { last } = record;
    if (typeof last !== "number" || !Number.isFinite(last) || last <= 0 || last > now) continue;
    const first = activationWindowStart(now);
    const today = localDayKey(now);
    const days = record["days"].filter(
      (day): day is string =>
        typeof day === "string" &&
        /^\d{4}-\d{2}-\d{2}$/.test(day) &&
        day >= first &&
        day <= today &&
        isCalendarDay(day),
    );
    usage.set(key, { days: latestDays(days), last });
  }
  return usage;
}

function readEntries(storage: UsageStorage): unknown[] {
  try {
    const text = storage.getItem(PROJECT_USAGE_KEY);
    if (!text || text.length > STORED_TEXT_MAX_LENGTH) return [];
    const document: unknown = JSON.parse(text);
    const entries = isPlainRecord(document) && document["version"] === 1 ? document["entries"] : undefined;
    return Array.isArray(entries) ? entries.slice(0, PROJECT_USAGE_LIMIT) : [];
  } catch {
    // An unreadable log starts anew.
    return [];
  }
}

export function recordProjectActivation(storage: UsageStorage, projectKey: string, now = Date.now()): void {
  if (!isProjectKey(projectKey) || !Number.isFinite(now) || now <= 0) return;
  const usage = readProjectUsage(storage, now);
  const days = latestDays([...(usage.get(projectKey)?.days ?? []), localDayKey(now)]);
  usage.set(projectKey, { days, last: now });
  const entries = [...usage]
    .sort(([keyA, a], [keyB, b]) => b.last - a.last || keyA.localeCompare(keyB))
    .slice(0, PROJECT_USAGE_LIMIT);
  try {
    storage.setItem(PROJECT_USAGE_KEY, JSON.stringify({ version: 1, entries }));
  } catch {
    // The log only helps to sort projects.
  }
}
