import { expect, test } from "vitest";
import { testPage } from "../../test/page";
import { readStoredJson, writeStoredJson } from "./storedJson";

test("what can't be read counts as missing and stays; a refused write is told", () => {
  const page = testPage({ storage: { broken: "{broken", empty: "", good: { names: ["a"] } } });
  const before = page.storage.content;
  expect(["broken", "empty", "missing", "good"].map((key) => readStoredJson(key))).toEqual([
    undefined,
    undefined,
    undefined,
    { names: ["a"] },
  ]);
  expect(page.storage.content).toEqual(before);
  expect(writeStoredJson("good", { names: ["b"] })).toBe(true);
  page.storage.refuseWrites();
  expect(writeStoredJson("good", { names: ["c"] })).toBe(false);
  expect(readStoredJson("good")).toEqual({ names: ["b"] });
});
