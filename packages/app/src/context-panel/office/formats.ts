import { LimitedMap } from "@ostrel/protocol/collections";
import { format, getFormatInfo } from "numfmt";
import { getLocale } from "../../i18n/translate";
import { type NumeralReading, type Numerals, toNumerals } from "./numerals";

/** Number and date formats of spreadsheets. */

const SERIAL_EPOCH_MS = Date.UTC(1899, 11, 30);
const DAY_MS = 86_400_000;
/** The calendar of spreadsheets ends with the year 9999. */
const SERIAL_END = 2_958_466;

/** The day number that a spreadsheet keeps for a date. Its calendar has no time zone: dates are read as if in UTC. */
export function serialOfDate(date: Date): number {
  return (date.getTime() - SERIAL_EPOCH_MS) / DAY_MS;
}

function isInCalendar(serial: number): boolean {
  return Math.abs(serial) < SERIAL_END;
}

export function dateOfSerial(serial: number): Date | undefined {
  return isInCalendar(serial) ? new Date(Math.round(SERIAL_EPOCH_MS + serial * DAY_MS)) : undefined;
}

/** Quoted and escaped text, space and filling, brackets, the two halves of a day, Chinese weekdays, and exponents. */
const NOTABLE_PIECES = /"[^"]*"?|\\.|!(.)|[_*].?|\[([^\]]*)\]?|上午\/下午|a\/p|aaaa?|e(?=[+-][0#?])/gi;
/** The system's long date and time, which are stored in English everywhere, and how they read in Chinese. */
const SYSTEM_FORMATS: readonly (readonly [stored: RegExp, chinese: string])[] = [
  [/^\[\$-(?:F800|x-sysdate)\]/i, 'yyyy"年"m"月"d"日"'],
  [/^\[\$-(?:F400|x-systime)\]/i, "h:mm:ss"],
];
const KNOWN_BRACKET = /^(?:[<>=]|(?:h+|m+|s+)$)/i;

interface Code {
  readonly text: string;
  readonly type: string;
  readonly numerals: Numerals | undefined;
}

const codes = new LimitedMap<string, Code>(500);

/** The code as the formatter reads it. Colours, widths and the separators of other countries mean nothing here. */
function readCode(code: string): Code {
  const chinese = getLocale() === "zh-CN" && SYSTEM_FORMATS.find(([stored]) => stored.test(code))?.[1];
  if (chinese) return readCode(chinese);
  const known = codes.get(code);
  if (known) return known;
  let language = "";
  let numerals: Numerals | undefined;
  const read = (piece: string, escaped?: string, bracket?: string): string => {
    if (escaped !== undefined) return `\\${escaped}`;
    if (bracket !== undefined) {
      // [$€-407]: a currency with its country
      const [, currency, country] = /^\$([^-]*)(-.+)?/.exec(bracket) ?? [];
      if (country) language = `[$${country}]`;
      if (currency) return `"${currency}"`;
      const [, chinese] = /^DBNum([12])$/i.exec(bracket) ?? [];
      if (chinese) numerals = chinese === "1" ? 1 : 2;
      return KNOWN_BRACKET.test(bracket) ? piece : "";
    }
    if (/^(?:a\/p|e)$/i.test(piece)) return piece.toUpperCase();
    if (/^aaaa?$/i.test(piece)) language ||= "[$-804]";
    if (piece !== "上午/下午") return /^[_*]/.test(piece) ? "" : piece;
    language = "[$-804]";
    return "AM/PM";
  };
  const plain = code.replace(NOTABLE_PIECES, read);
  const { type } = getFormatInfo(plain);
  // A country gives dates the names of its months and days.
  const result = { text: isDateType(type) ? language + plain : plain, type, numerals };
  codes.set(code, result);
  return result;
}

function isDateType(type: string): boolean {
  return type === "date" || type === "time" || type === "datetime";
}

export function isDateFormat(code: string): boolean {
  return isDateType(readCode(code).type);
}

/** Hours, minutes or seconds that go on counting after a day. */
export function isElapsedFormat(code: string): boolean {
  return isDateFormat(code) && /\[(?:h+|m+|s+)\]/i.test(code);
}

function isGeneral(code: unknown): boolean {
  return typeof code !== "string" || /^\s*(?:general)?\s*$/i.test(code);
}

function numeralReading(type: string): NumeralReading {
  if (isDateType(type)) return "date";
  return type === "general" ? "amount" : "digits";
}

/** What the spreadsheet program shows. */
export function formatStored(value: number | string, code: string | undefined): string {
  if (typeof value === "number" && value < 0 && code !== undefined && isElapsedFormat(code)) {
    return `-${formatStored(-value, code)}`;
  }
  // A number beyond the calendar is no date, whatever its format says: 20261231.
  const isNoDate = typeof value === "number" && !isInCalendar(value) && code !== undefined && isDateFormat(code);
  try {
    if (isGeneral(code) || isNoDate) return format("General", value, { locale: "en" });
    const { text: plainCode, type, numerals } = readCode(code ?? "");
    const text = format(plainCode, value, { locale: "en" });
    if (typeof value === "string") return text;
    return numerals ? toNumerals(text.trim(), numerals, numeralReading(type)) : text.trim();
  } catch {
    return String(value);
  }
}

/** Nothing for a code that doesn't spell the number out: the program's own text stands there. */
export function formatNumberWithPattern(value: number, code: unknown): string | undefined {
  if (!Number.isFinite(value) || typeof code !== "string" || isGeneral(code)) return undefined;
  const { type } = readCode(code);
  if (isDateType(type) || type === "scientific" || type === "fraction" || type === "error") return undefined;
  return formatStored(value, code);
}

export function formatDateWithPattern(date: Date, code: unknown): string {
  if (Number.isNaN(date.getTime())) return "";
  return typeof code !== "string" || isGeneral(code)
    ? date.toISOString().slice(0, 10)
    : formatStored(serialOfDate(date), code);
}

/** A text has a section of its own, which may add to it or hide it. */
export function formatText(value: string, code: unknown): string {
  return typeof code === "string" && /@|;.*;.*;/.test(code) ? formatStored(value, code) : value;
}
