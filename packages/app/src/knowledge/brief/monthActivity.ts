import type { SessionInfo } from "@ostrel/protocol/engine";
import { type DayLevel, dayLevels, localDayKey } from "../../util/day";

interface Work {
  readonly sessions: number;
  readonly additions: number;
  readonly deletions: number;
}

export interface ActivityDay extends Work {
  /** "2026-03-01" */
  readonly date: string;
  readonly day: number;
  readonly inMonth: boolean;
  readonly isToday: boolean;
  readonly isFuture: boolean;
  readonly level: DayLevel;
}

export interface MonthActivity {
  readonly year: number;
  /** 1 to 12 */
  readonly month: number;
  /** From Monday to Sunday. */
  readonly weeks: readonly (readonly ActivityDay[])[];
  readonly totals: Work & { readonly activeDays: number };
}

const NO_WORK: Work = { sessions: 0, additions: 0, deletions: 0 };

const sum = (a: Work, b: Work): Work => ({
  sessions: a.sessions + b.sessions,
  additions: a.additions + b.additions,
  deletions: a.deletions + b.deletions,
});
const linesOf = ({ additions, deletions }: Work) => additions + deletions;

/** A month as a calendar. Each conversation counts on the day on which it was last changed. */
export function buildMonthActivity(
  sessions: readonly Pick<SessionInfo, "time" | "summary">[],
  now: number,
  monthOffset = 0,
): MonthActivity {
  const today = new Date(now);
  const first = new Date(today.getFullYear(), today.getMonth() + monthOffset, 1);
  const [year, month] = [first.getFullYear(), first.getMonth()];
  const isInMonth = (date: Date) => date.getFullYear() === year && date.getMonth() === month;

  const workByDate = new Map<string, Work>();
  for (const { time, summary } of sessions) {
    if (!isInMonth(new Date(time.updated))) continue;
    const date = localDayKey(time.updated);
    const additions = Math.max(0, summary?.additions ?? 0);
    const deletions = Math.max(0, summary?.deletions ?? 0);
    workByDate.set(date, sum(workByDate.get(date) ?? NO_WORK, { sessions: 1, additions, deletions }));
  }
  const levelOf = dayLevels([...workByDate.values()].map(linesOf));

  const dayAt = (dayOfMonth: number): ActivityDay => {
    const midnight = new Date(year, month, dayOfMonth);
    const date = localDayKey(midnight);
    const work = workByDate.get(date);
    return {
      ...(work ?? NO_WORK),
      date,
      day: midnight.getDate(),
      inMonth: isInMonth(midnight),
      isToday: date === localDayKey(now),
      isFuture: midnight.getTime() > now,
      // A day of talk without changes is still an active one.
      level: work ? levelOf(linesOf(work)) || 1 : 0,
    };
  };
  const daysBefore = (first.getDay() + 6) % 7;
  const weekCount = Math.ceil((daysBefore + new Date(year, month + 1, 0).getDate()) / 7);
  return {
    year,
    month: month + 1,
    weeks: Array.from({ length: weekCount }, (_, week) =>
      Array.from({ length: 7 }, (_, weekday) => dayAt(week * 7 + weekday - daysBefore + 1)),
    ),
    totals: { ...[...workByDate.values()].reduce(sum, NO_WORK), activeDays: workByDate.size },
  };
}
