/**
 * Takes secrets out of text that the page shows or passes on: the rules find them, `hide` cuts them out, and the rest
 * stays as it is. All patterns run in linear time, since tool outputs of megabytes come here.
 */

export const REDACTED = "[REDACTED]";

// Keys

const SENSITIVE_KEY_NAMES: ReadonlySet<string> = new Set([
  "accesstoken",
  "apikey",
  "authorization",
  "clientsecret",
  "cookie",
  "credential",
  "credentials",
  "passphrase",
  "passwd",
  "password",
  "privatekey",
  "proxyauthorization",
  "refreshtoken",
  "secret",
  "secretaccesskey",
  "setcookie",
  "sshpass",
  "token",
]);

const SENSITIVE_KEY_SUFFIXES = [
  "apikey",
  "authorization",
  "cookie",
  "credential",
  "credentials",
  "passphrase",
  "passwd",
  "password",
  "privatekey",
  "secretaccesskey",
  "secret",
  "token",
] as const;

/** "db_password", "x-api-key" and "csrfToken" are; "max_tokens" isn't. */
export function isSensitiveKeyName(name: string): boolean {
  const key = name.toLowerCase().replace(/[^a-z0-9]/g, "");
  return SENSITIVE_KEY_NAMES.has(key) || SENSITIVE_KEY_SUFFIXES.some((suffix) => key.endsWith(suffix));
}

// Places

interface Span {
  readonly start: number;
  readonly end: number;
}

function hide(text: string, secrets: readonly Span[]): string {
  let result = "";
  let copied = 0;
  let hidden = -1;
  for (const { start, end } of secrets.toSorted((one, other) => one.start - other.start)) {
    if (start > hidden) result += text.slice(copied, start) + REDACTED;
    hidden = Math.max(hidden, end);
    copied = hidden;
  }
  return result + text.slice(copied);
}

function findAll(text: string, pattern: RegExp): Span[] {
  return Array.from(text.matchAll(pattern), ({ index, 0: match }) => ({ start: index, end: index + match.length }));
}

/** Behind the quote that closes the one at `start`. In a text within a text each of them has its own backslashes. */
function endOfQuoted(text: string, start: number): number | undefined {
  const [opening = "", escapes = ""] = /(\\*)["']/y.exec(text.slice(start, start + MAX_ESCAPES)) ?? [];
  const quote = opening.at(-1) ?? "";
  let end = text.indexOf(quote, start + opening.length);
  while (end !== -1) {
    let backslashes = 0;
    while (text[end - 1 - backslashes] === "\\") backslashes += 1;
    if (Math.floor(backslashes / (escapes.length + 1)) % 2 === 0) return end + 1;
    end = text.indexOf(quote, end + 1);
  }
  return undefined;
}
const MAX_ESCAPES = 64;

// Key and value

const KEY = "[A-Za-z0-9][\\w.-]{0,127}";
const AUTHORIZATION = /(?<=\bauthorization[ \t]*:)[ \t]*(?:(?:bearer|basic|token|digest)[ \t]+)?[^\s,;"'\\]+/gi;
/** Up to the end of the line, or of the quotes around the header. */
const COOKIES = /(?<=\bcookie[ \t]*:)[ \t]*[\w.-]+=[^\r\n"']*(?:="[^\r\n"]*"[^\r\n"']*)*/gi;
const URL_PARAMETER = /(?<=[?&#]([\w.%+-]{1,128})=)[^&#\s"'<>\\]+/g;
const FLAG = new RegExp(`--(${KEY})(?:=|[ \\t]+(?!-))`, "g");
const URL_PASSWORD = /(?<=:\/\/[^/?#\s<>"'@:]{0,128}:)[^/?#\s<>"']+(?=@)/g;
/** Comparisons and arrows assign nothing. */
const ASSIGNMENT = new RegExp(`(?<![A-Za-z0-9])(${KEY})(?:\\\\*["'])?[ \\t]*(?::=|:(?![:=])|=(?![=>~]))[ \\t]*`, "g");
/** In source code the name of a secret stands before types, calls and brackets. */
const NO_SECRET =
  "[[{(](?:\\s|$)|[a-z_.]+\\(|(?:string|number|boolean|object|unknown|any|null|undefined|none|true|false)(?![\\w-])";
/** After "Bearer" the secret is the next word. */
const BARE_VALUE = new RegExp(`(?!${NO_SECRET})(?:(?:bearer|basic) +)?[^\\s,;&|}]*[^\\s,;&|}"'\\\\]`, "iy");

export function redactKeyValueSecrets(text: string): string {
  return hide(text, findKeyValueSecrets(text));
}

function findKeyValueSecrets(text: string, acrossLines = false): Span[] {
  const parameters = Array.from(text.matchAll(URL_PARAMETER))
    .filter(([, name = ""]) => isSensitiveKeyName(decodePercents(name)))
    .map(({ index, 0: value }) => ({ start: index, end: index + value.length }));
  return [
    ...findPrivateKeys(text),
    ...findAll(text, AUTHORIZATION),
    ...findAll(text, COOKIES),
    ...findAll(text, URL_PASSWORD),
    ...parameters,
    ...findValuesAfter(text, FLAG, acrossLines),
    ...findValuesAfter(text, ASSIGNMENT, acrossLines),
  ];
}

function decodePercents(name: string): string {
  return name.replace(/%([0-9a-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
}

/**
 * The value after each sensitive key. After any other key the search goes on with its value, which may hold an
 * assignment itself: "error: password=…".
 */
function findValuesAfter(text: string, pattern: RegExp, acrossLines: boolean): Span[] {
  const values: Span[] = [];
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    if (!isSensitiveKeyName(match[1] ?? "")) continue;
    const start = pattern.lastIndex;
    const end = endOfValue(text, start, acrossLines);
    if (end > start) values.push({ start, end });
    pattern.lastIndex = end;
  }
  return values;
}

function endOfValue(text: string, start: number, acrossLines: boolean): number {
  const quote = /\\{0,64}["']/y;
  quote.lastIndex = start;
  if (quote.test(text)) {
    const end = endOfQuoted(text, start) ?? text.length;
    const isEmpty = end - start === 2 * (quote.lastIndex - start);
    if (isEmpty) return start;
    if (acrossLines || !/[\r\n]/.test(text.slice(start, end))) return end;
  }
  BARE_VALUE.lastIndex = start;
  return BARE_VALUE.test(text) ? BARE_VALUE.lastIndex : start;
}

/** Whole PEM blocks; one without an end hides the rest of the text. */
function findPrivateKeys(text: string): Span[] {
  const begin = /-----BEGIN ((?:RSA |EC |DSA |OPENSSH |ENCRYPTED )?)PRIVATE KEY-----/gi;
  const keys: Span[] = [];
  for (let match = begin.exec(text); match; match = begin.exec(text)) {
    const end = new RegExp(`-----END ${match[1]}PRIVATE KEY-----`, "gi");
    end.lastIndex = begin.lastIndex;
    const isWhole = end.test(text);
    keys.push({ start: match.index, end: isWhole ? end.lastIndex : text.length });
    if (!isWhole) break;
    begin.lastIndex = end.lastIndex;
  }
  return keys;
}

// Any text

/** User and password in a link. They may hold signs that belong elsewhere, but a port is none of them. */
const URL_USER = /(?<=[a-z0-9+.-]:\/\/)(?:[^/?#\s<>"']*|[^/:@\s<>"']*:(?!\d*[?#])[^/@\s<>"']*)(?=@)/gi;
/** In a sentence, "basic" and "bearer" are words like any other. */
const CREDENTIAL = /\b(?:[Bb]earer|[Bb]asic)\s+(?:(?=\S*\d)[\w.~+/=-]{8}|(?=\S*[a-z][A-Z])[\w.~+/=-]{12})[\w.~+/=-]*/g;
const AFTER_SCHEME = /\b(?:bearer|basic)\s+[^\s,;]+/gi;
// Not `{8,}`: an open count keeps a record of each character, and a run of megabytes overflows the stack.
const TOKEN_SHAPE = /\b(?:sk-|nxl_|gh[oprsu]_)[\w-]{8}[\w-]*\b/g;
const OPAQUE_RUN = /\b[A-Za-z0-9][\w.~+/=-]{31}[\w.~+/=-]*\b/g;

/** Hides what is known to be a secret by its place or form, and leaves everything else, like the hashes of a log. */
export function redactKnownSecrets(text: string): string {
  return hide(text, findKnownSecrets(text));
}

function findKnownSecrets(text: string): Span[] {
  return [
    ...findKeyValueSecrets(text, true),
    ...findAll(text, URL_USER),
    ...findAll(text, CREDENTIAL),
    ...findAll(text, TOKEN_SHAPE),
  ];
}

/** For error texts and output on show: also hides long runs of letters that could be a secret. */
export function redactSecretText(text: string): string {
  const known = hide(text, [...findKnownSecrets(text), ...findAll(text, AFTER_SCHEME)]);
  const opaque = findAll(known, OPAQUE_RUN).filter(
    ({ start, end }) => !isPathRun(known.slice(start, end), known[start - 1]),
  );
  return hide(known, opaque)
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, "")
    .trim();
}

/** Long, but only a path or file name. */
function isPathRun(run: string, before: string | undefined): boolean {
  const name = run.slice(run.lastIndexOf("/") + 1);
  return before === "/" || before === "\\" || /\.[A-Za-z][A-Za-z0-9]{0,9}$/.test(name);
}

// Excerpts

export interface RedactedExcerpt {
  readonly text: string;
  readonly truncated: boolean;
}

export const TRUNCATION_MARKER = "\n… [truncated]";
const EXCERPT_CHARACTERS = 600;
/** Longer texts are cut before redaction, so that a digest of many stays quick. */
export const MAX_STRING_CHARACTERS = 4096;

/** Cuts without redacting. */
export function truncateWithMarker(text: string, limit = EXCERPT_CHARACTERS): RedactedExcerpt {
  if (text.length <= limit) return { text, truncated: false };
  return { text: text.slice(0, Math.max(0, limit - TRUNCATION_MARKER.length)) + TRUNCATION_MARKER, truncated: true };
}

export function redactAndTruncateText(text: string, limit = EXCERPT_CHARACTERS): RedactedExcerpt {
  const excerpt = truncateWithMarker(redactKeyValueSecrets(text.slice(0, MAX_STRING_CHARACTERS)), limit);
  if (text.length <= MAX_STRING_CHARACTERS || excerpt.truncated) return excerpt;
  return { text: truncateWithMarker(excerpt.text + TRUNCATION_MARKER, limit).text, truncated: true };
}

/** How much more than a limit is read before redaction, so that a secret at the limit is still whole. */
const REDACTION_MARGIN = 512;

/** The first characters of a text of any length, without its secrets. */
export function redactedHead(text: string, limit: number, redact: (text: string) => string = redactSecretText): string {
  return redact(text.slice(0, limit + REDACTION_MARGIN)).slice(0, limit);
}
