import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { deltaReplaceKey } from "../history/loadBuffer";
import { eventTouches, sessionOfEvent } from "../store/eventEffects";

const RAW_HEAD_CHARS = 4096;
const RAW_ID_MAX_CHARS = 256;
const RAW_MAX_SESSIONS = 32;
const RAW_TYPE_MARKER = '"payload":{"type":';

const BATCH_MAX_DELAY_MS = 16;
const BATCH_TEXT_DELAY_MS = 32;
const BATCH_EVENT_DELAY_MS = 12;

/** Sessions whose messages the page holds or is about to hold: the only ones whose messages it takes. */
type IsOpen = (directory: string, sessionID: string) => boolean;

/**
 * False for a message of a session whose messages the page doesn't hold: such a frame needn't be parsed, and some have
 * many megabytes. What can't be read without parsing it is accepted.
 */
export function acceptsRawEngineEvent(data: string, isOpen: IsOpen): boolean {
  const head = data.slice(0, RAW_HEAD_CHARS);
  const marker = head.indexOf(RAW_TYPE_MARKER);
  if (marker < 0) return true;
  const type = readRawText(head, marker + RAW_TYPE_MARKER.length);
  if (type !== "message.updated" && type !== "message.part.updated") return true;
  const [directory] = collectRawTexts(head, "directory", 1) ?? [];
  const sessionIDs = collectRawTexts(data, "sessionID", RAW_MAX_SESSIONS) ?? [];
  if (directory === undefined || sessionIDs.length === 0) return true;
  return sessionIDs.some((sessionID) => isOpen(directory, sessionID));
}

/** The JSON string that begins at `start`; nothing when it is long, escaped or no string. */
function readRawText(text: string, start: number): string | undefined {
  if (text[start] !== '"') return undefined;
  const end = text.indexOf('"', start + 1);
  if (end < 0 || end - start - 1 > RAW_ID_MAX_CHARS) return undefined;
  const value = text.slice(start + 1, end);
  return /[\\\u0000-\u001f]/.test(value) ? undefined : value;
}

/** The string values of a key, at any depth; nothing when one can't be read or there are too many. */
function collectRawTexts(text: string, key: string, limit: number): string[] | undefined {
  const found: string[] = [];
  const quoted = `"${key}"`;
  for (let at = text.indexOf(quoted); at >= 0; at = text.indexOf(quoted, at + 1)) {
    let start = at + quoted.length;
    // Without a colon it is a value with the same text, not the key.
    if (text[start] !== ":") continue;
    do start += 1;
    while (text[start] === " ");
    const value = readRawText(text, start);
    if (value === undefined || found.length === limit) return undefined;
    found.push(value);
  }
  return found;
}

export interface EventBatcher {
  push(event: EngineEvent): void;
  dispose(): void;
}

/**
 * Turns a burst of events into one pass: soon after its last event, and never long after its first. The pieces of a
 * growing text wait longer: they come in hundreds a second, and each pass costs the window time.
 */
export function createEventBatcher(
  handle: (events: EngineEvent[]) => void,
  timers: Timers = systemTimers,
): EventBatcher {
  let queue: EngineEvent[] = [];
  let isDisposed = false;
  let stopFirst: (() => void) | undefined;
  let stopLast: (() => void) | undefined;

  function take(): EngineEvent[] {
    stopFirst?.();
    stopLast?.();
    stopFirst = undefined;
    const events = queue;
    queue = [];
    return events;
  }
  const flush = () => handle(take());

  return {
    push(event) {
      if (isDisposed) return;
      queue.push(event);
      const isText = typeof event.payload.properties?.["delta"] === "string";
      stopFirst ??= timers.after(isText ? BATCH_TEXT_DELAY_MS : BATCH_MAX_DELAY_MS, flush);
      if (isText) return;
      stopLast?.();
      stopLast = timers.after(BATCH_EVENT_DELAY_MS, flush);
    },
    dispose() {
      isDisposed = true;
      take();
    },
  };
}

/**
 * Leaves out messages of sessions that the page doesn't hold. Of successive updates of one growing part only the last
 * is kept, which has the whole text.
 */
export function coalescePartDeltas(
  events: readonly EngineEvent[],
  isOpen: IsOpen,
  findSession: (directory: string, messageID: string) => string | undefined,
): EngineEvent[] {
  const kept: EngineEvent[] = [];
  let lastKey: string | undefined;
  for (const event of events) {
    if (eventTouches(event, "messages")) {
      const sessionID = sessionOfEvent(event, findSession);
      if (sessionID === undefined || !isOpen(event.directory ?? "", sessionID)) continue;
    }
    const key = deltaReplaceKey(event);
    if (key !== undefined && key === lastKey) kept.pop();
    kept.push(event);
    lastKey = key;
  }
  return kept;
}
