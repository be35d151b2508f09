import { expect, test } from "vitest";
import { fnv1a32, fnv1aToken, hueForLabel, mix32 } from "./hash";

test("known values, so that pictures and stored fingerprints stay the same", () => {
  expect([fnv1aToken(""), fnv1aToken("abc")]).toEqual(["811c9dc5:0", "1a47e90b:3"]);
  expect([mix32(fnv1a32("abc")), mix32(fnv1a32(""))]).toEqual([2319914504, 1947474976]);
  expect(fnv1a32("c", fnv1a32("ab"))).toBe(fnv1a32("abc"));
  expect(hueForLabel("ab")).toBe((97 * 31 + 98) % 360);
});
