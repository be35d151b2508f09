/** Days as people count them: calendar days of the local clock, which may have 23 or 25 hours. */
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { createEmitter } from "@ostrel/protocol/collections";
import type { Store } from "./store";

/** The local date as "2026-03-01". */
export function localDayKey(time: number | Date): string {
  const date = new Date(time);
  const pad = (value: number, length: number) => String(value).padStart(length, "0");
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1, 2)}-${pad(date.getDate(), 2)}`;
}

/** Local midnight of the time's day, or of one so many days away. */
export function localDayStart(time: number | Date, days = 0): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
}

/** 0 for today, 1 for yesterday, whatever the hours between. */
export function localDaysAgo(time: number | Date, now: number | Date): number {
  const dayNumber = (date: Date) => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 86_400_000;
  return dayNumber(new Date(now)) - dayNumber(new Date(time));
}

export interface CalendarDayEnvironment {
  readonly timers: Timers;
  readonly visible: () => boolean;
  /** Listens to the page's "focus" and "visibilitychange"; returns the stop function. */
  readonly on: (event: "focus" | "visibilitychange", handler: () => void) => () => void;
}

const pageEnvironment: CalendarDayEnvironment = {
  timers: systemTimers,
  visible: () => !document.hidden,
  on(event, handler) {
    const target = event === "focus" ? window : document;
    target.addEventListener(event, handler);
    return () => target.removeEventListener(event, handler);
  },
};

/** Today's local midnight, moving on by itself while somebody listens. */
export function createLocalCalendarDayStore(environment: CalendarDayEnvironment = pageEnvironment): Store<number> {
  const { timers, visible, on } = environment;
  const changes = createEmitter();
  const today = () => localDayStart(timers.now());
  let day = today();
  let stopTimer = () => {};
  let stopListening: (() => void)[] = [];

  const arm = () => {
    stopTimer();
    stopTimer = () => {};
    if (!visible()) return;
    const now = timers.now();
    stopTimer = timers.after(Math.max(1, localDayStart(now, 1) - now), refresh);
  };
  const refresh = () => {
    const next = today();
    const isNewDay = next !== day;
    day = next;
    if (isNewDay) changes.emit();
    // A listener may have left, and with the last one the timer goes.
    if (changes.size > 0) arm();
  };

  return {
    getSnapshot: () => (changes.size > 0 ? day : today()),
    subscribe(listener) {
      const isFirst = changes.size === 0;
      const stop = changes.on(listener);
      if (isFirst) {
        day = today();
        stopListening = [on("focus", refresh), on("visibilitychange", refresh)];
        arm();
      }
      return () => {
        stop();
        if (changes.size > 0) return;
        stopTimer();
        for (const stopEvent of stopListening) stopEvent();
        stopListening = [];
      };
    },
  };
}

/** The wall clock of a time zone, as a local date. Where that can't be told, the time itself. */
export function zonedNow(time: Date, timeZone?: string): Date {
  if (!timeZone) return time;
  const fields = zonedFields(time, timeZone);
  if (!fields) return time;
  const [year, month, day, hour, minute] = fields;
  const clock = new Date(year, month - 1, day, hour, minute);
  // A change of the local clock can skip just this hour.
  const isExact = clock.getDate() === day && clock.getHours() === hour && clock.getMinutes() === minute;
  return isExact ? clock : time;
}

function zonedFields(time: Date, timeZone: string): [number, number, number, number, number] | undefined {
  try {
    const format = new Intl.DateTimeFormat("en-US", {
      timeZone,
      hourCycle: "h23",
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      minute: "2-digit",
    });
    const parts = new Map(format.formatToParts(time).map((part) => [part.type, Number(part.value)]));
    const field = (name: Intl.DateTimeFormatPartTypes) => parts.get(name) ?? Number.NaN;
    const fields: [number, number, number, number, number] = [
      field("year"),
      field("month"),
      field("day"),
      field("hour"),
      field("minute"),
    ];
    return fields.every(Number.isFinite) ? fields : undefined;
  } catch {
    // The platform doesn't know this zone.
    return undefined;
  }
}

const DEFAULT_SUNRISE = "06:00";
const DEFAULT_SUNSET = "18:30";
const TWILIGHT_MINUTES = 50;
const DAY_MINUTES = 24 * 60;

export type PartOfDay = "dawn" | "day" | "dusk" | "night";

/** Sun times are texts like "06:12" of the clock's own place. In northern summers the sun may set after midnight. */
export function isNightAt(clock: Date, sunrise?: string, sunset?: string): boolean {
  const minutes = minutesOf(clock);
  const rise = minutesOfText(sunrise || DEFAULT_SUNRISE);
  const set = minutesOfText(sunset || DEFAULT_SUNSET);
  return set < rise ? minutes >= set && minutes < rise : minutes < rise || minutes >= set;
}

export function partOfDay(clock: Date, sunrise?: string, sunset?: string): PartOfDay {
  const isNear = (sun: string) => {
    const apart = Math.abs(minutesOf(clock) - minutesOfText(sun));
    return Math.min(apart, DAY_MINUTES - apart) <= TWILIGHT_MINUTES;
  };
  if (isNear(sunrise || DEFAULT_SUNRISE)) return "dawn";
  if (isNear(sunset || DEFAULT_SUNSET)) return "dusk";
  return isNightAt(clock, sunrise, sunset) ? "night" : "day";
}

function minutesOf(clock: Date): number {
  return clock.getHours() * 60 + clock.getMinutes();
}

function minutesOfText(text: string): number {
  const [hours = 0, minutes = 0] = text.split(":").map(Number);
  return hours * 60 + minutes;
}

export type DayLevel = 0 | 1 | 2 | 3 | 4;

/** A scale from 0 (nothing) to 4 for the totals of single days, with equally many days at each of the levels 1 to 4. */
export function dayLevels(totals: readonly number[]): (total: number) => DayLevel {
  const sorted = totals.filter((total) => total > 0).sort((a, b) => a - b);
  const bound = (share: number) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? 0;
  const [first, second, third] = [bound(0.25), bound(0.5), bound(0.75)];
  return (total) => {
    if (!(total > 0) || sorted.length === 0) return 0;
    if (total <= first) return 1;
    if (total <= second) return 2;
    return total <= third ? 3 : 4;
  };
}
