import { asPlainRecord, emptyRecord, isNonBlankText } from "@ostrel/protocol/records";

/**
 * Takes secrets out of text that the page shows or passes on. All patterns run in linear time, since tool outputs of
 * megabytes come here.
 */

const REDACTED = "[REDACTED]";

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

/** Whether the value of such an assignment would be hidden. */
function isRedactedKeyName(key: string): boolean {
  return redactKeyValueSecrets(`${key}=value`).includes(REDACTED);
}

// Key and value

const KEY = "[A-Za-z0-9][\\w.-]{0,127}";
const URL_PARAMETER = new RegExp(`([?&#])(${KEY})=[^&#\\s]+`, "g");
const FLAG = new RegExp(`--(${KEY})(\\s+|=)`, "g");
const ASSIGNMENT = new RegExp(`(?<![A-Za-z0-9])(${KEY})["']?\\s*[:=]\\s*`, "g");
/** A quote that a cut text left open counts up to the text's end. After "Bearer" the secret is the next word. */
const VALUE = /"[^"\r\n]*(?:"|$)|'[^'\r\n]*(?:'|$)|(?:(?:bearer|basic) +)?[^\s,;&|}]+/iy;

export function redactKeyValueSecrets(text: string): string {
  const plain = redactPrivateKeys(text.replace(/\\(["'])/g, "$1"))
    .replace(
      /\b(authorization|proxy-authorization)\s*:\s*(?:(?:bearer|basic|token|digest)\s+)?[^\s,;]+/gi,
      `$1:${REDACTED}`,
    )
    .replace(/\b(cookie|set-cookie)\s*:[^\r\n]*/gi, `$1:${REDACTED}`)
    .replace(URL_PARAMETER, (match, sign: string, key: string) =>
      isSensitiveKeyName(key) ? `${sign}${key}=${REDACTED}` : match,
    );
  const withoutFlags = redactValuesAfter(plain, FLAG, ([, key, separator]) =>
    separator === "=" ? `--${key}=` : `--${key} `,
  );
  return redactValuesAfter(withoutFlags, ASSIGNMENT, ([assignment]) => assignment);
}

/**
 * Hides the value after each sensitive key. After any other key the search goes on with its value, which may hold an
 * assignment itself: "error: password=…".
 */
function redactValuesAfter(text: string, pattern: RegExp, writeKey: (match: RegExpExecArray) => string): string {
  let result = "";
  let copied = 0;
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    if (!isSensitiveKeyName(match[1] ?? "")) continue;
    VALUE.lastIndex = pattern.lastIndex;
    if (!VALUE.test(text)) continue;
    result += text.slice(copied, match.index) + writeKey(match) + REDACTED;
    copied = VALUE.lastIndex;
    pattern.lastIndex = copied;
  }
  return result + text.slice(copied);
}

/** Whole PEM blocks; one without an end hides the rest of the text. */
function redactPrivateKeys(text: string): string {
  const begin = /-----BEGIN ((?:RSA |EC |DSA |OPENSSH |ENCRYPTED )?)PRIVATE KEY-----/gi;
  let result = "";
  let copied = 0;
  for (let match = begin.exec(text); match; match = begin.exec(text)) {
    result += text.slice(copied, match.index) + REDACTED;
    const end = new RegExp(`-----END ${match[1]}PRIVATE KEY-----`, "gi");
    end.lastIndex = begin.lastIndex;
    if (!end.test(text)) return result;
    copied = end.lastIndex;
    begin.lastIndex = copied;
  }
  return result + text.slice(copied);
}

// Links

export function redactUrlSecrets(url: string): string {
  if (!URL.canParse(url)) return url.replace(/(?<=[a-z0-9+.-]):\/\/[^/@\s]+@/gi, `://${REDACTED}@`);
  const parsed = new URL(url);
  const secretNames = new Set([...new Set(parsed.searchParams.keys())].filter(isRedactedKeyName));
  const hasUser = parsed.username !== "" || parsed.password !== "";
  if (!hasUser && secretNames.size === 0) return url;
  if (hasUser) {
    parsed.username = REDACTED;
    parsed.password = "";
  }
  if (secretNames.size > 0) parsed.search = hideParameters(parsed.searchParams, secretNames).toString();
  return parsed.href.replaceAll(encodeURIComponent(REDACTED), REDACTED);
}

/** A copy, since each change of a link's own parameters writes the whole link anew. */
function hideParameters(parameters: URLSearchParams, secretNames: ReadonlySet<string>): URLSearchParams {
  const copy = new URLSearchParams();
  const unwritten = new Set(secretNames);
  for (const [name, value] of parameters) {
    if (!secretNames.has(name)) copy.append(name, value);
    else if (unwritten.delete(name)) copy.append(name, REDACTED);
  }
  return copy;
}

// Quoted values

const QUOTED_ASSIGNMENT = new RegExp(`((?<![\\w.-])(["']?)(${KEY})\\2\\s*[:=]\\s*|--(${KEY})\\s+)(["'])`, "g");

/** Values in quotes, up to their real end: an escaped quote doesn't end them. */
function redactQuotedSecretValues(text: string): string {
  let result = "";
  let copied = 0;
  QUOTED_ASSIGNMENT.lastIndex = 0;
  for (let match = QUOTED_ASSIGNMENT.exec(text); match; match = QUOTED_ASSIGNMENT.exec(text)) {
    const [, prefix = "", , name, flag, quote = '"'] = match;
    if (!isSensitiveKeyName(name ?? flag ?? "")) continue;
    result += text.slice(copied, match.index) + prefix + REDACTED;
    copied = endOfQuoted(text, QUOTED_ASSIGNMENT.lastIndex, quote);
    QUOTED_ASSIGNMENT.lastIndex = copied;
  }
  return result + text.slice(copied);
}

function endOfQuoted(text: string, start: number, quote: string): number {
  let at = start;
  while (at < text.length && text[at] !== quote) at += text[at] === "\\" ? 2 : 1;
  return Math.min(at + 1, text.length);
}

// Any text

/** Schemes are short: without the limit a long word would be searched again from each of its parts. */
const URL_IN_TEXT = /\b[a-z][a-z0-9+.-]{0,30}:\/\/[^\s<>"']+/gi;
// Not `{8,}`: an open count keeps a record of each character, and a run of megabytes overflows the stack.
const TOKEN_SHAPE = /\b(?:sk-|nxl_|gh[oprsu]_)[\w-]{8}[\w-]*\b/g;
const OPAQUE_RUN = /\b[A-Za-z0-9][\w.~+/=-]{31}[\w.~+/=-]*\b/g;

/** Hides what is known to be a secret by its place or form, and leaves everything else, like the hashes of a log. */
export function redactKnownSecrets(text: string): string {
  return redactKeyValueSecrets(redactQuotedSecretValues(text).replace(URL_IN_TEXT, redactUrlSecrets))
    .replace(/\b(?:bearer|basic)\s+[^\s,;]+/gi, REDACTED)
    .replace(TOKEN_SHAPE, REDACTED);
}

/** For error texts and output on show: also hides long runs of letters that could be a secret. */
export function redactSecretText(text: string): string {
  return redactKnownSecrets(text)
    .replace(OPAQUE_RUN, (run, index: number, whole: string) => (isPathRun(run, whole[index - 1]) ? run : REDACTED))
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, "")
    .trim();
}

/** Long, but only a path or file name. */
function isPathRun(run: string, before: string | undefined): boolean {
  const name = run.slice(run.lastIndexOf("/") + 1);
  return before === "/" || before === "\\" || /\.[A-Za-z][A-Za-z0-9]{0,9}$/.test(name);
}

// Commands

const COMMAND_KEY =
  "(?:[a-z0-9]+[-_]){0,64}(?:password|passphrase|passwd|token|secret|api[-_ ]?key|authorization|cookie|credential|sshpass)(?![\\w-])";
const COMMAND_VALUE = `(?:"[^"]*"|'[^']*'|[^\\s;&|]+)`;
const COMMAND_ASSIGNMENT = new RegExp(`(?<![\\w-])(${COMMAND_KEY})\\s*=\\s*${COMMAND_VALUE}`, "gi");
const COMMAND_FLAG = new RegExp(`--(${COMMAND_KEY})(?:\\s+|=)${COMMAND_VALUE}`, "gi");
const COMMAND_PAIR = new RegExp(`(?<![\\w-])(${COMMAND_KEY}["']?\\s*:\\s*)(?:"[^"]*"|'[^']*'|[^,}\\s]+)`, "gi");

/** For shell commands: hides less, so that the command stays readable. */
export function redactCommandSecrets(command: string): string {
  return command
    .replace(/\\(["'])/g, "$1")
    .replace(COMMAND_ASSIGNMENT, `$1=${REDACTED}`)
    .replace(COMMAND_FLAG, `--$1=${REDACTED}`)
    .replace(COMMAND_PAIR, `$1${REDACTED}`)
    .replace(/\b(authorization)\s*:\s*(?:bearer\s+)?[^"';\r\n]*/gi, `$1: ${REDACTED}`);
}

/** The command of a tool call's input; empty without one. */
export function commandOfToolInput(input: unknown): string {
  const command = asPlainRecord(input)?.["command"];
  return isNonBlankText(command) ? redactCommandSecrets(command) : "";
}

// Structured values

/** What all values of one digest may use up together. */
export interface RedactionBudget {
  nodes: number;
  characters: number;
}

const MAX_DEPTH = 8;
const MAX_ENTRIES = 40;
const MAX_NODES = 160;
const MAX_CHARACTERS = 16_384;
const MAX_KEY_CHARACTERS = 128;
const MAX_STRING_CHARACTERS = 4096;

export function createRedactionBudget(): RedactionBudget {
  return { nodes: 0, characters: 0 };
}

/** A bounded copy that JSON can write. `path` holds the objects around the value. */
export function redactStructuredValue(value: unknown, path: Set<object>, budget: RedactionBudget, depth = 0): unknown {
  budget.nodes += 1;
  if (budget.nodes > MAX_NODES) return "[Node budget exceeded]";
  if (value === undefined || value === null) return null;
  if (typeof value === "boolean" || typeof value === "number") return value;
  if (typeof value === "string") return redactBudgetedString(value, budget);
  if (typeof value !== "object") return String(value);
  if (depth >= MAX_DEPTH) return "[Depth limited]";
  if (path.has(value)) return "[Circular]";
  path.add(value);
  const copy = Array.isArray(value) ? copyList(value, path, budget, depth) : copyRecord(value, path, budget, depth);
  path.delete(value);
  return copy;
}

function copyList(list: readonly unknown[], path: Set<object>, budget: RedactionBudget, depth: number): unknown[] {
  const copy = list.slice(0, MAX_ENTRIES).map((each) => redactStructuredValue(each, path, budget, depth + 1));
  if (list.length > MAX_ENTRIES) copy.push(`[${list.length - MAX_ENTRIES} more items]`);
  return copy;
}

function copyRecord(record: object, path: Set<object>, budget: RedactionBudget, depth: number): object {
  const copy = emptyRecord<unknown>();
  const keys = Object.keys(record);
  for (const key of keys.slice(0, MAX_ENTRIES)) {
    budget.characters += Math.min(key.length, MAX_KEY_CHARACTERS);
    if (budget.characters > MAX_CHARACTERS) {
      copy["…"] = "[Character budget exceeded]";
      break;
    }
    const name = key.length > MAX_KEY_CHARACTERS ? `${key.slice(0, MAX_KEY_CHARACTERS)}…` : key;
    copy[name] = isSensitiveKeyName(key) ? REDACTED : copyField(record, key, path, budget, depth);
  }
  if (keys.length > MAX_ENTRIES) copy["…"] = "[more fields omitted]";
  return copy;
}

function copyField(record: object, key: string, path: Set<object>, budget: RedactionBudget, depth: number): unknown {
  const property = Object.getOwnPropertyDescriptor(record, key);
  // A getter could do anything, so it isn't called.
  const value = property && "value" in property ? property.value : "[Accessor omitted]";
  return redactStructuredValue(value, path, budget, depth + 1);
}

function redactBudgetedString(text: string, budget: RedactionBudget): string {
  const remaining = MAX_CHARACTERS - budget.characters;
  if (remaining <= 0) return "[Character budget exceeded]";
  const head = text.slice(0, Math.min(MAX_STRING_CHARACTERS, remaining));
  budget.characters += head.length;
  return redactKeyValueSecrets(head) + (head.length < text.length ? TRUNCATION_MARKER : "");
}

export function formatRedactedInput(value: unknown, budget: RedactionBudget): string {
  try {
    return JSON.stringify(redactStructuredValue(value, new Set(), budget), null, 2) ?? "null";
  } catch {
    return "[Unserializable input]";
  }
}

// Excerpts

export interface RedactedExcerpt {
  readonly text: string;
  readonly truncated: boolean;
}

const TRUNCATION_MARKER = "\n… [truncated]";
const EXCERPT_CHARACTERS = 600;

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
