import { type AgeStep, relativeAge } from "../../i18n/format";
import { getLocale, type Locale, translate } from "../../i18n/translate";
import { localDaysAgo } from "../../util/day";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/** A short age for narrow columns: "5m", "3h", "Yest.", then the date. Nothing without a time. */
export function formatRailRelativeTime(
  time: number | undefined,
  now: number,
  locale: Locale = getLocale(),
): string | undefined {
  if (time === undefined || !Number.isFinite(time) || time <= 0) return undefined;
  const minutes = Math.max(0, Math.floor((now - time) / MINUTE_MS));
  if (minutes < 1) return translate("palette.justNow");
  const days = localDaysAgo(time, now);
  // What ended before midnight belongs to yesterday, however short ago that is.
  if (days === 1) return translate("sessions.yesterday");
  if (minutes < 60) return translate("sessions.minutes", { n: minutes });
  if (days === 0) return translate("sessions.hours", { n: Math.floor(minutes / 60) });
  if (days < 7) return translate("sessions.days", { n: days });
  return monthAndDay(time, locale);
}

const monthAndDay = (time: number, locale: Locale) =>
  new Date(time).toLocaleDateString(locale, { month: "numeric", day: "numeric" });

const AGE_STEPS: readonly AgeStep[] = [
  { below: MINUTE_MS, key: "palette.justNow" },
  { below: 60 * MINUTE_MS, key: "palette.minutesAgo", unit: MINUTE_MS },
  { below: DAY_MS, key: "palette.hoursAgo", unit: 60 * MINUTE_MS },
  { below: Number.POSITIVE_INFINITY, key: "palette.daysAgo", unit: DAY_MS },
];

/** An age in full words, where there is room: "2 minutes ago". */
export function relativeTimeLabel(time: number, now: number): string {
  return relativeAge(now - time, AGE_STEPS) ?? "";
}

/** `relativeTimeLabel` for a week, then the date. */
export function recentTimeLabel(time: number, now: number): string {
  return now - time < 7 * DAY_MS ? relativeTimeLabel(time, now) : monthAndDay(time, getLocale());
}
