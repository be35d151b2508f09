import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { checkCatalogue } from "./catalogue.mjs";

it("finds no mistake in the catalogue", () => {
  expect(checkCatalogue()).toEqual([]);
});

it("names missing texts, repeated keys, wrong placeholders and loose braces", () => {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-catalogue-"));
  try {
    writeFileSync(join(folder, "a.json"), `{\n  "x.one": [null, "One {n}"],\n  "x.two": ["{", "Two"]\n}`);
    writeFileSync(join(folder, "b.json"), `{\n  "x.one": ["一 {n}", "One {m}"]\n}`);
    const mistakes = checkCatalogue(folder, new Map([["x.one", ["n"]]]));
    expect(mistakes.map((mistake) => mistake.split(" ").slice(0, 4).join(" "))).toEqual([
      "a: x.one needs a",
      "a: x.two has a",
      "b: x.one stands in",
      "b: x.one has the",
    ]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
