import { expect, test } from "vitest";
import { testPage } from "../../test/page";
import { onStorageChange, storedRecord } from "./storage";

const record = () =>
  storedRecord<{ names: string[] }>({
    key: "k",
    version: 2,
    parse: ({ names }) =>
      Array.isArray(names) ? { names: names.filter((name) => typeof name === "string") } : undefined,
    fallback: () => ({ names: [] }),
  });

test.each([
  [{ version: 2, names: ["a", 5] }, ["a"]],
  [{ version: 1, names: ["a"] }, []],
  [{ version: 2 }, []],
  ["{broken", []],
  ["[]", []],
])("the stored document %j reads as %j and stays", (stored, names) => {
  const page = testPage({ storage: { k: stored } });
  const before = page.storage.content;
  expect(record().load().names).toEqual(names);
  expect(page.storage.content).toEqual(before);
});

test("a save tells whether it was written", () => {
  const page = testPage();
  expect(record().save({ names: ["a"] })).toBe(true);
  page.storage.refuseWrites();
  expect(record().save({ names: ["b"] })).toBe(false);
  expect(record().load().names).toEqual(["a"]);
});

test("other windows' writes are heard, one's own aren't", () => {
  const page = testPage();
  const keys: (string | null)[] = [];
  const stop = onStorageChange((key) => keys.push(key));
  record().save({ names: [] });
  page.writeElsewhere("k", "x");
  stop();
  page.writeElsewhere("k");
  expect(keys).toEqual(["k"]);
});
