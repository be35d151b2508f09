import { expect, test } from "vitest";
import { fuzzyFilter } from "./fuzzy";

test.each([
  ["", ["review", "preview", "init"]],
  ["view", ["review", "preview"]],
  ["re", ["review", "preview"]],
  ["rvw", ["review", "preview"]],
  ["it", ["init"]],
  ["x", []],
])("%j finds %j", (query, expected) => {
  expect(fuzzyFilter(query, ["review", "preview", "init"], (name) => [name])).toEqual(expected);
});

test("the start of a word comes before its middle, and all words must fit", () => {
  const paths = ["src/button.ts", "src/ui/Button.tsx", "docs/unbuttoned.md", "ui/tests.md"];
  expect(fuzzyFilter("button", paths, (path) => [path])).toEqual([
    "src/button.ts",
    "src/ui/Button.tsx",
    "docs/unbuttoned.md",
  ]);
  expect(fuzzyFilter("ui button", paths, (path) => [path])[0]).toBe("src/ui/Button.tsx");
});
