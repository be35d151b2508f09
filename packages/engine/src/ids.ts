import { randomBytes } from "node:crypto";

const ALPHABET = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
let last = 0n;

/** `count` random letters and digits. */
export function randomName(count: number): string {
  return Array.from(randomBytes(count), (byte) => ALPHABET[byte % ALPHABET.length]).join("");
}

/** An id that sorts after every id made before it: prefix, time and counter in 12 hex digits, 14 random characters. */
export function createID(
  prefix: "ses" | "msg" | "prt" | "tool" | "per" | "que" | "call" | "sh" | "pty" | "wf",
): string {
  const now = BigInt(Date.now()) * 4096n;
  last = now > last ? now : last + 1n;
  const stamp = (last & 0xffffffffffffn).toString(16).padStart(12, "0");
  return `${prefix}_${stamp}${randomName(14)}`;
}
