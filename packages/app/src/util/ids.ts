/** A session's key in memory. */
export function directorySessionKey(directory: string, sessionID: string): string {
  return `${directory}\0${sessionID}`;
}

const STORED_KEY_MAX_CHARS = 8192;

/** A session's key in stored documents. */
export function storedSessionKey(directory: string, sessionID: string): string {
  return JSON.stringify([directory, sessionID]);
}

/** Checks a key that was read from storage. */
export function isStoredSessionKey(value: unknown): value is string {
  if (typeof value !== "string" || value.length > STORED_KEY_MAX_CHARS) return false;
  try {
    const pair: unknown = JSON.parse(value);
    return Array.isArray(pair) && pair.length === 2 && pair.every((each) => typeof each === "string" && each !== "");
  } catch {
    return false;
  }
}

/** One tool call among all sessions. */
export function sessionToolCallKey(call: { sessionID: string; messageID: string; callID: string }): string {
  return JSON.stringify([call.sessionID, call.messageID, call.callID]);
}

/** One tool call inside its session. */
export function toolCallKey(messageID: string, callID: string): string {
  return JSON.stringify([messageID, callID]);
}

export function isSessionId(value: unknown): value is string {
  return typeof value === "string" && /^ses_[A-Za-z0-9_-]{1,180}$/.test(value);
}

const BASE62 = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
const IDS_PER_MILLISECOND = 4096n;
const LOW_48_BITS = (1n << 48n) - 1n;

export function randomBase62(length: number): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(length)), (byte) => BASE62[byte % BASE62.length]).join("");
}

let lastIdTime = 0;
let lastIdCounter = 0;

/** The id under which the engine stores a user message. Ids of one page sort by the time they were made. */
export function createMessageID(now: number): string {
  lastIdCounter = now === lastIdTime ? (lastIdCounter + 1) % Number(IDS_PER_MILLISECOND) : 1;
  lastIdTime = now;
  const stamp = (BigInt(Math.trunc(now)) * IDS_PER_MILLISECOND + BigInt(lastIdCounter)) & LOW_48_BITS;
  return `msg_${stamp.toString(16).padStart(12, "0")}${randomBase62(14)}`;
}

/** Makes ids unique in one list: a repeated one gets ":2", ":3" and so on. `used` belongs to that list. */
export function uniqueItemId(id: string, used: Map<string, number>): string {
  if (!used.has(id)) {
    used.set(id, 1);
    return id;
  }
  let number = used.get(id) ?? 1;
  let candidate: string;
  do {
    number += 1;
    candidate = `${id}:${number}`;
  } while (used.has(candidate));
  used.set(id, number);
  used.set(candidate, 1);
  return candidate;
}
