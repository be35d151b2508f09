import { localDayKey } from "../../util/day";
import { isDateText } from "./quota";

const DAY_MS = 24 * 60 * 60 * 1000;
const MAX_USAGE_RANGE_DAYS = 365;

/** Two dates, both counted. */
export interface UsageRange {
  readonly from: string;
  readonly to: string;
}

export interface UsageDay {
  readonly date: string;
  readonly tokens: number;
  readonly requests: number;
  readonly outputTokens: number;
  /** False for the days that only fill the first and the last week. */
  readonly inRange: boolean;
}

interface UsageModelRow {
  readonly id: string;
  readonly tokens: number;
  readonly requests: number;
}

/** A year of model use, from the account or from the conversations that this window has loaded. */
export interface UsageStats extends UsageRange {
  /** Whole weeks, Monday first. */
  readonly days: readonly UsageDay[];
  readonly requests: number;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly reasoningTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
  readonly totalTokens: number;
  readonly activeDays: number;
  /** Most tokens first. */
  readonly models: readonly UsageModelRow[];
  readonly loadedSessions: number;
  readonly loadedWorkspaces: number;
}

/** The last days of the local calendar, today included. */
export function recentUsageRange(days = MAX_USAGE_RANGE_DAYS, now: number | Date = Date.now()): UsageRange {
  if (!Number.isInteger(days) || days < 1) throw new TypeError("Usage range days must be a positive integer");
  const end = new Date(now);
  const start = new Date(end.getFullYear(), end.getMonth(), end.getDate() - (days - 1));
  return { from: localDayKey(start), to: localDayKey(end) };
}

/** Nothing for a range that is no range, or too long. */
export function usageRangeDayCount(from: unknown, to: unknown): number | undefined {
  if (!isDateText(from) || !isDateText(to) || from > to) return undefined;
  const count = (Date.parse(to) - Date.parse(from)) / DAY_MS + 1;
  return count <= MAX_USAGE_RANGE_DAYS ? count : undefined;
}

/** The days of a range filled up to whole weeks. Dates alone are counted, so no change of the clock matters. */
export function usageGrid(
  { from, to }: UsageRange,
  days: ReadonlyMap<string, Pick<UsageDay, "tokens" | "requests" | "outputTokens">>,
): readonly UsageDay[] {
  const start = Date.parse(from);
  const count = (Date.parse(to) - start) / DAY_MS + 1;
  const offset = (new Date(start).getUTCDay() + 6) % 7;
  const cells = Math.ceil((offset + count) / 7) * 7;
  return Array.from({ length: cells }, (_, index) => {
    const date = new Date(start + (index - offset) * DAY_MS).toISOString().slice(0, 10);
    const inRange = date >= from && date <= to;
    return { date, tokens: 0, requests: 0, outputTokens: 0, ...(inRange && days.get(date)), inRange };
  });
}
