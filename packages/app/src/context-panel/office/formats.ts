/** Number and date formats of spreadsheets, as far as a preview needs them. What isn't understood gives nothing. */

type Piece =
  /** Stands for itself. */
  | { readonly kind: "char"; readonly text: string }
  /** Quoted or escaped. */
  | { readonly kind: "literal"; readonly text: string }
  | { readonly kind: "bracket"; readonly text: string }
  /** Space or filling, whose width nobody sees here. */
  | { readonly kind: "padding"; readonly text: string };

/** Cuts a code into pieces. An open quote takes the rest, an open bracket drops it. */
function readPieces(code: string): Piece[] {
  const pieces: Piece[] = [];
  for (let at = 0; at < code.length; at += 1) {
    const char = code.charAt(at);
    const next = code.charAt(at + 1);
    if (char === '"') {
      const end = code.indexOf('"', at + 1);
      pieces.push({ kind: "literal", text: code.slice(at + 1, end < 0 ? undefined : end) });
      if (end < 0) break;
      at = end;
    } else if (char === "[") {
      const end = code.indexOf("]", at + 1);
      if (end < 0) break;
      pieces.push({ kind: "bracket", text: code.slice(at + 1, end) });
      at = end;
    } else if (char === "\\" || char === "_" || char === "*") {
      pieces.push({ kind: char === "\\" ? "literal" : "padding", text: next });
      at += 1;
    } else pieces.push({ kind: "char", text: char });
  }
  return pieces;
}

function splitSections(pieces: readonly Piece[]): readonly (readonly Piece[])[] {
  const sections: Piece[][] = [[]];
  for (const piece of pieces) {
    if (piece.kind === "char" && piece.text === ";") sections.push([]);
    else sections.at(-1)?.push(piece);
  }
  return sections;
}

function literalText(pieces: readonly Piece[]): string {
  return pieces
    .map(({ kind, text }) => {
      if (kind === "padding") return "";
      if (kind !== "bracket") return text;
      // [$€-407]: a currency with its country
      return /^\$([^-]+)/.exec(text)?.[1] ?? "";
    })
    .join("");
}

const isDigit = ({ kind, text }: Piece) => kind === "char" && /^[0#?]$/.test(text);

function isGeneral(code: string): boolean {
  return code === "" || code.toLowerCase() === "general";
}

/** Codes of dates and times have letters of their own. */
export function isDateFormat(code: string): boolean {
  if (isGeneral(code.trim())) return false;
  const hasElapsed = /\[(?:h+|m+|s+)\]/i.test(code);
  return hasElapsed || /[ymdhs]/i.test(code.replace(/\[[^\]]*\]|"[^"]*"/g, ""));
}

const MAX_FRACTION_DIGITS = 20;

export function formatNumberWithPattern(value: number, format: unknown): string | undefined {
  if (!Number.isFinite(value) || typeof format !== "string") return undefined;
  const code = format.trim();
  if (isGeneral(code) || isDateFormat(code)) return undefined;
  const sections = splitSections(readPieces(code)).slice(0, 4);
  const negative = value < 0 ? sections[1] : undefined;
  const section = negative ?? (value === 0 ? sections[2] : undefined) ?? sections[0] ?? [];
  const first = section.findIndex(isDigit);
  if (first < 0) return literalText(section);
  const last = section.findLastIndex(isDigit);
  const core = section.slice(first, last + 1);
  const coreText = core.map(({ text }) => text).join("");
  if (/e[+-]|\//i.test(coreText)) return undefined;

  const point = core.findLastIndex(({ kind, text }) => kind === "char" && text === ".");
  const fraction = point < 0 ? [] : core.slice(point + 1);
  const whole = point < 0 ? core : core.slice(0, point);
  const digits = fraction.filter(isDigit);
  const isPercent = section.some(({ kind, text }) => kind === "char" && text === "%");
  const written = new Intl.NumberFormat("zh-CN", {
    useGrouping: whole.some(({ kind, text }) => kind === "char" && text === ","),
    minimumFractionDigits: Math.min(MAX_FRACTION_DIGITS, digits.filter(({ text }) => text === "0").length),
    maximumFractionDigits: Math.min(MAX_FRACTION_DIGITS, digits.length),
  }).format((negative ? -value : value) * (isPercent ? 100 : 1));
  return literalText(section.slice(0, first)) + written + literalText(section.slice(last + 1));
}

// Dates

const MONTHS = "January February March April May June July August September October November December".split(" ");
const WEEKDAYS = "Sunday Monday Tuesday Wednesday Thursday Friday Saturday".split(" ");

interface DatePart {
  readonly isLiteral: boolean;
  readonly text: string;
}

function readDateParts(pieces: readonly Piece[]): DatePart[] {
  const parts: DatePart[] = [];
  for (let at = 0; at < pieces.length; at += 1) {
    const piece = pieces[at];
    if (!piece || piece.kind === "padding") continue;
    if (piece.kind === "bracket") {
      if (/^(?:hh?|mm?|ss?)$/i.test(piece.text)) parts.push({ isLiteral: false, text: piece.text.toLowerCase() });
      continue;
    }
    const rest = piece.kind === "char" ? charsFrom(pieces, at) : "";
    const token = /^(?:am\/pm|a\/p|y+|m+|d+|h+|s+)/i.exec(rest)?.[0];
    if (token) {
      parts.push({ isLiteral: false, text: token.toLowerCase() });
      at += token.length - 1;
    } else parts.push({ isLiteral: true, text: piece.text });
  }
  return parts;
}

function charsFrom(pieces: readonly Piece[], start: number): string {
  let text = "";
  for (const piece of pieces.slice(start, start + 16)) {
    if (piece.kind !== "char") break;
    text += piece.text;
  }
  return text;
}

const pad = (value: number, token: string) => String(value).padStart(token.length === 2 ? 2 : 1, "0");

/** The calendar of a spreadsheet has no time zone: its dates are read as if they stood in UTC. */
export function formatDateWithPattern(date: Date, format: unknown): string {
  if (Number.isNaN(date.getTime())) return "";
  const section = splitSections(readPieces(typeof format === "string" ? format : ""))[0] ?? [];
  const isPlain = isGeneral(
    section
      .map(({ text }) => text)
      .join("")
      .trim(),
  );
  if (isPlain) return date.toISOString().slice(0, 10);
  const parts = readDateParts(section);
  const tokens = parts.filter(({ isLiteral }) => !isLiteral);
  const isHalfDay = tokens.some(({ text }) => text === "am/pm" || text === "a/p");
  const month = date.getUTCMonth();
  const hours = date.getUTCHours();

  const write = (part: DatePart): string => {
    const { text } = part;
    const { length } = text;
    if (text === "am/pm") return hours < 12 ? "AM" : "PM";
    if (text === "a/p") return hours < 12 ? "A" : "P";
    switch (text.charAt(0)) {
      case "y":
        return length === 2 ? String(date.getUTCFullYear()).slice(-2) : String(date.getUTCFullYear());
      case "m": {
        const at = tokens.indexOf(part);
        const isMinutes = tokens[at - 1]?.text.startsWith("h") || tokens[at + 1]?.text.startsWith("s");
        if (isMinutes) return pad(date.getUTCMinutes(), text);
        const name = MONTHS[month] ?? "";
        if (length <= 2) return pad(month + 1, text);
        return length === 3 ? name.slice(0, 3) : length === 5 ? name.slice(0, 1) : name;
      }
      case "d": {
        const name = WEEKDAYS[date.getUTCDay()] ?? "";
        return length <= 2 ? pad(date.getUTCDate(), text) : length === 3 ? name.slice(0, 3) : name;
      }
      case "h":
        return pad(isHalfDay ? hours % 12 || 12 : hours, text);
      default:
        return pad(date.getUTCSeconds(), text);
    }
  };
  return parts.map((part) => (part.isLiteral ? part.text : write(part))).join("");
}
