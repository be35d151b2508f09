import { expect, test } from "vitest";
import { deepFreeze, emptyRecord, hasExactKeys, sanitizeDisplayName } from "./records";

test("exact keys: own ones only, none missing, none more", () => {
  expect(hasExactKeys({ a: 1 }, ["a"], ["b"])).toBe(true);
  expect(hasExactKeys({ a: 1, c: 1 }, ["a"], ["b"])).toBe(false);
  expect(hasExactKeys({ b: 1 }, ["a"], ["b"])).toBe(false);
  expect(hasExactKeys({}, ["toString"])).toBe(false);
  expect(hasExactKeys({ a: 1, [Symbol("x")]: 1 }, ["a"])).toBe(false);
});

test("names from outside fit on one line", () => {
  expect(sanitizeDisplayName(" a\tb\nc ")).toBe("a b c");
  expect(sanitizeDisplayName("x".repeat(300))).toHaveLength(200);
  expect(sanitizeDisplayName(5)).toBe("");
});

test("an empty record inherits nothing", () => {
  const record = emptyRecord<string>();
  for (const key of ["constructor", "__proto__"]) {
    expect(record[key]).toBeUndefined();
    record[key] = "x";
  }
  expect(Object.keys(record)).toEqual(["constructor", "__proto__"]);
});

test("deep freezing stops at what is frozen already", () => {
  const inner = { list: [1] };
  const frozen = Object.freeze({ open: {} });
  deepFreeze({ inner, frozen });
  expect(Object.isFrozen(inner.list)).toBe(true);
  expect(Object.isFrozen(frozen.open)).toBe(false);
});
