import { expect, test } from "vitest";
import { testPage } from "../../test/page";
import { onStorageChange, pageStorage } from "./storage";

test("other windows' writes are heard, one's own aren't", () => {
  const page = testPage();
  const keys: (string | null)[] = [];
  const stop = onStorageChange((key) => keys.push(key));
  pageStorage.write("k", "own");
  page.writeElsewhere("k", "x");
  stop();
  page.writeElsewhere("k");
  expect(keys).toEqual(["k"]);
});
