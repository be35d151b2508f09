import type { Locale } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";

interface TimeFormats {
  clock: Intl.DateTimeFormat;
  full: Intl.DateTimeFormat;
}

const formats = new Map<Locale, TimeFormats>();

/** For local time given as UTC: a format would keep the time zone in which it was made, also after a journey. */
function formatsOf(locale: Locale): TimeFormats {
  let known = formats.get(locale);
  if (!known) {
    const timeZone = "UTC";
    known = {
      clock: new Intl.DateTimeFormat(locale, { hour: "2-digit", minute: "2-digit", hourCycle: "h23", timeZone }),
      full: new Intl.DateTimeFormat(locale, { dateStyle: "medium", timeStyle: "medium", timeZone }),
    };
    formats.set(locale, known);
  }
  return known;
}

/** The clock time of a message; its tooltip is the full date. */
export function MessageTime({ timestamp }: { timestamp: number }) {
  const locale = useLocale();
  const date = new Date(timestamp);
  if (Number.isNaN(date.getTime())) return null;
  const { clock, full } = formatsOf(locale);
  const local = timestamp - date.getTimezoneOffset() * 60_000;
  return (
    <time dateTime={date.toISOString()} title={full.format(local)}>
      {clock.format(local)}
    </time>
  );
}
