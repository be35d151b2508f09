import type { Locale } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";

interface TimeFormats {
  clock: Intl.DateTimeFormat;
  full: Intl.DateTimeFormat;
}

/** A format keeps the time zone in which it was made. */
const formats = new Map<string, TimeFormats>();

function formatsOf(locale: Locale, zoneOffset: number): TimeFormats {
  const key = `${locale} ${zoneOffset}`;
  let known = formats.get(key);
  if (!known) {
    known = {
      clock: new Intl.DateTimeFormat(locale, { hour: "2-digit", minute: "2-digit", hourCycle: "h23" }),
      full: new Intl.DateTimeFormat(locale, { dateStyle: "medium", timeStyle: "medium" }),
    };
    formats.set(key, known);
  }
  return known;
}

/** The clock time of a message; its tooltip is the full date. */
export function MessageTime({ timestamp }: { timestamp: number }) {
  const locale = useLocale();
  const date = new Date(timestamp);
  if (Number.isNaN(date.getTime())) return null;
  const { clock, full } = formatsOf(locale, date.getTimezoneOffset());
  return (
    <time dateTime={date.toISOString()} title={full.format(date)}>
      {clock.format(date)}
    </time>
  );
}
