/** Reading values from outside: replies, stored documents, page events, messages between processes. */

export type PlainRecord = Record<string, unknown>;

/** Never accepted as keys of maps that are filled with names from outside. */
export const RESERVED_OBJECT_KEYS: ReadonlySet<string> = new Set(["__proto__", "prototype", "constructor"]);

const DISPLAY_NAME_MAX_LENGTH = 200;

export function isPlainRecord(value: unknown): value is PlainRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function asPlainRecord(value: unknown): PlainRecord | undefined {
  return isPlainRecord(value) ? value : undefined;
}

/** True when the record has all required keys and none beyond the required and optional ones. */
export function hasExactKeys(value: object, required: readonly string[], optional: readonly string[] = []): boolean {
  return (
    required.every((key) => Object.hasOwn(value, key)) &&
    Reflect.ownKeys(value).every((key) => typeof key === "string" && (required.includes(key) || optional.includes(key)))
  );
}

export function stringOrEmpty(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Those of the named fields that hold a text, and not an empty one. */
export function filledTexts<K extends string>(
  record: unknown,
  ...keys: readonly K[]
): { readonly [key in K]?: string } {
  const source = asPlainRecord(record) ?? {};
  const entries = keys.flatMap((key) => {
    const text = stringOrEmpty(source[key]);
    return text === "" ? [] : [[key, text]];
  });
  return Object.fromEntries(entries);
}

export function isNonBlankText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** A name from outside on one line: control characters become spaces, at most 200 characters stay. */
export function sanitizeDisplayName(value: unknown): string {
  return stringOrEmpty(value)
    .replace(/[\u0000-\u001f\u007f]/g, " ")
    .trim()
    .slice(0, DISPLAY_NAME_MAX_LENGTH);
}

/** A record without a prototype, so that a key from outside can't reach inherited members. */
export function emptyRecord<T>(): Record<string, T> {
  return Object.create(null);
}

/** Freezes a value and everything in it; what is frozen already is left as it is. */
export function deepFreeze<T>(value: T): T {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  Object.freeze(value);
  for (const member of Object.values(value)) deepFreeze(member);
  return value;
}

/** A whole number from 0 that a double holds exactly. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
