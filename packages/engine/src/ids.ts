import { randomBytes } from "node:crypto";

const ALPHABET = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
let last = 0n;

/** `count` random letters and digits. */
export function randomName(count: number): string {
  return Array.from(randomBytes(count), (byte) => ALPHABET[byte % ALPHABET.length]).join("");
}

/** Milliseconds and a counter in one number, which is greater each time. */
function nextStamp(): bigint {
  const now = BigInt(Date.now()) * 4096n;
  last = now > last ? now : last + 1n;
  return last;
}

/** An id that sorts after every id made before it: prefix, time and counter in 12 hex digits, 14 random characters. */
export function createID(prefix: "ses" | "prt" | "tool" | "per" | "que" | "call" | "sh" | "pty" | "wf"): string {
  const stamp = (nextStamp() & 0xffffffffffffn).toString(16).padStart(12, "0");
  return `${prefix}_${stamp}${randomName(14)}`;
}

/** Sorts after the engine's other messages; the pages make the ids of prompts in another form. */
export function createMessageID(): string {
  return `msg_${nextStamp().toString().padStart(20, "0")}`;
}
