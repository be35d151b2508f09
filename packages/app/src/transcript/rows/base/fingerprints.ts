import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { type PartsByMessage, partsOf } from "../../../thread/models/records";
import { fnv1a32, fnv1aToken } from "../../../util/hash";
import { STEP_MARKS, type TranscriptRow } from "../../timeline/rows";
import type { LiveTodoProjection } from "../../timeline/turnProjections";

/**
 * Short texts that change when there is something new to read. They must stay cheap while a text of hundreds of
 * kilobytes streams in: long texts are hashed once for each change.
 */

const LONG_STRING_THRESHOLD = 256;

export function tokenListHash(tokens: readonly (string | number)[]): string {
  let hash = fnv1a32("");
  let length = 0;
  for (const token of tokens) {
    const text = String(token);
    // A separator, so that ["ab", "c"] and ["a", "bc"] differ.
    hash = fnv1a32("\x1f", fnv1a32(text, hash));
    length += text.length + 1;
  }
  return `${hash.toString(16).padStart(8, "0")}:${length}`;
}

/** A value with a mark of its type. */
function valueToken(value: unknown): string {
  if (value === null) return "null";
  switch (typeof value) {
    case "string":
      return `s${fnv1aToken(value)}`;
    case "number":
      return `n:${value}`;
    case "boolean":
      return `b:${value ? 1 : 0}`;
    case "bigint":
      return `i:${value}n`;
    case "undefined":
      return "u";
    case "function":
      return `f:${value.name}`;
    case "symbol":
      return `y:${String(value)}`;
    default:
      return `x:${String(value)}`;
  }
}

// Hashes of long texts, kept as long as the record that holds them.

const longStrings = new WeakMap<object, Map<string, { readonly value: string; readonly hash: string }>>();

function forgetLongString(owner: object, label: string): void {
  const known = longStrings.get(owner);
  if (!known?.delete(label)) return;
  if (known.size === 0) longStrings.delete(owner);
}

function pruneLongStrings(owner: object, prefix: string, live: ReadonlySet<string>): void {
  const labels = longStrings.get(owner)?.keys() ?? [];
  for (const label of [...labels]) {
    if (label.startsWith(prefix) && !live.has(label)) forgetLongString(owner, label);
  }
}

function cachedStringHash(owner: object, label: string, value: unknown): string {
  if (typeof value !== "string" || value.length < LONG_STRING_THRESHOLD) {
    forgetLongString(owner, label);
    return fnv1aToken(valueToken(value));
  }
  const known = longStrings.get(owner) ?? new Map<string, { readonly value: string; readonly hash: string }>();
  const entry = known.get(label);
  if (entry?.value === value) return entry.hash;
  const hash = fnv1aToken(valueToken(value));
  known.set(label, { value, hash });
  longStrings.set(owner, known);
  return hash;
}

type PayloadHasher = (value: unknown) => string;

/** A field that may hold a record or a list. */
function objectFieldToken(owner: object | undefined, label: string, value: unknown, hasher: PayloadHasher): string {
  const key = `field:${label}`;
  if (isObject(value)) {
    if (owner) forgetLongString(owner, key);
    return hasher(value);
  }
  return owner ? cachedStringHash(owner, key, value) : fnv1aToken(valueToken(value));
}

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null;

interface HashFrame {
  readonly value: object;
  readonly entries: readonly { readonly label: string; readonly cacheLabel: string; readonly value: unknown }[];
  readonly tokens: (string | number)[];
  next: number;
}

function openHashFrame(value: object): HashFrame {
  if (Array.isArray(value)) {
    const entries = value.map((entry: unknown, index) => ({
      label: String(index),
      cacheLabel: `payload:index:${index}`,
      value: entry,
    }));
    return { value, entries, tokens: ["array", value.length], next: 0 };
  }
  const record: PlainRecord = asPlainRecord(value) ?? {};
  const keys = Object.keys(record).sort();
  const entries = keys.map((key) => ({
    label: fnv1aToken(valueToken(key)),
    cacheLabel: `payload:key:${key}`,
    value: record[key],
  }));
  return { value, entries, tokens: ["object", keys.length], next: 0 };
}

/** Hashes nested records without recursion; a record that several fields share is hashed once, a circle is marked. */
function createPayloadHasher(): PayloadHasher {
  const digests = new WeakMap<object, string>();
  return (value) => {
    if (!isObject(value)) return fnv1aToken(valueToken(value));
    const known = digests.get(value);
    if (known !== undefined) return `ref:${known}`;
    const path = new Set<object>([value]);
    const frames = [openHashFrame(value)];
    for (;;) {
      const frame = frames.at(-1);
      if (!frame) return "";
      const entry = frame.entries[frame.next];
      if (!entry) {
        pruneLongStrings(frame.value, "payload:", new Set(frame.entries.map(({ cacheLabel }) => cacheLabel)));
        const digest = tokenListHash(frame.tokens);
        digests.set(frame.value, digest);
        path.delete(frame.value);
        frames.pop();
        const parent = frames.at(-1);
        if (!parent) return digest;
        parent.tokens.push(digest);
        continue;
      }
      frame.next += 1;
      frame.tokens.push(entry.label);
      if (!isObject(entry.value)) {
        frame.tokens.push(cachedStringHash(frame.value, entry.cacheLabel, entry.value));
        continue;
      }
      forgetLongString(frame.value, entry.cacheLabel);
      const digest = digests.get(entry.value);
      if (digest !== undefined) frame.tokens.push(`ref:${digest}`);
      else if (path.has(entry.value)) frame.tokens.push("cycle");
      else {
        path.add(entry.value);
        frames.push(openHashFrame(entry.value));
      }
    }
  };
}

type Tokens = (string | number)[];

// Rows

function pushContentTokens(
  tokens: Tokens,
  value: PlainRecord | undefined,
  left: readonly string[],
  hasher: PayloadHasher,
): void {
  if (!value) {
    tokens.push(valueToken(value));
    return;
  }
  const keys = Object.keys(value)
    .filter((key) => !left.includes(key))
    .sort();
  tokens.push(keys.length);
  for (const key of keys) tokens.push(key, objectFieldToken(value, `content:${key}`, value[key], hasher));
}

const isToolPart = (part: MessagePart): part is ToolPart => part.type === "tool";

/** The content of a row without times, costs and tool statuses: it changes when there is something new to read. */
export function rowContentFingerprint(input: {
  readonly row: TranscriptRow;
  readonly partsByMessageID: PartsByMessage;
  readonly liveTodoByMessageID: ReadonlyMap<string, LiveTodoProjection>;
}): string {
  const { row, partsByMessageID, liveTodoByMessageID } = input;
  const hasher = createPayloadHasher();
  const messages = messagesOfRow(row);
  const tokens: Tokens = [row.sourceMessageIDs.length];
  for (const id of row.sourceMessageIDs) {
    tokens.push(id);
    pushContentTokens(tokens, asPlainRecord(messages.get(id)), ["finish", "time", "tokens", "cost"], hasher);
    const parts = partsOf(partsByMessageID, id).filter((part) => !STEP_MARKS.has(part.type));
    tokens.push(parts.length);
    for (const part of parts) {
      const record = asPlainRecord(part);
      pushContentTokens(tokens, record, ["time", "tokens", "cost", "state"], hasher);
      if (isToolPart(part)) pushContentTokens(tokens, asPlainRecord(part.state), ["status", "time", "raw"], hasher);
      else tokens.push(objectFieldToken(record, "content:state", record?.["state"], hasher));
    }
    const todo = liveTodoByMessageID.get(id);
    tokens.push(valueToken(todo?.messageID), valueToken(todo?.partID), valueToken(todo?.fingerprint));
    tokens.push(hasher(todo?.todos));
  }
  return tokenListHash(tokens);
}

function messagesOfRow(row: TranscriptRow): ReadonlyMap<string, MessageInfo> {
  const messages = row.kind === "message" ? [row.message] : row.messages;
  return new Map(messages.map((message) => [message.id, message]));
}
