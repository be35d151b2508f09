import { expect, test } from "vitest";
import { fuzzyFilter } from "./fuzzy";

test.each([
  ["", ["review", "preview", "init"]],
  ["view", ["review", "preview"]],
  ["re", ["review", "preview"]],
  ["rvw", ["review"]],
  ["it", ["init"]],
  ["x", []],
])("%j finds %j", (query, expected) => {
  expect(fuzzyFilter(query, ["review", "preview", "init"], (name) => [name])).toEqual(expected);
});

test("a long title fits no word whose letters are scattered over it", () => {
  const titles = [
    "Sort the open tickets by the station that reported them",
    "Why do nightly exports end without a summary?",
    "Rename the tide gauge helpers in the importer",
    "Add a stopwatch to the benchmark",
  ];
  const find = (query: string) => fuzzyFilter(query, titles, (title) => [title]);
  expect(find("stop")).toEqual([titles[3]]);
  for (const query of ["new", "right", "panel", "test"]) expect(find(query)).toEqual([]);
});

test("the start of a word comes before its middle, and equal matches keep their order", () => {
  const paths = ["docs/unbuttoned.md", "src/a/long/way/down/button.ts", "ui/tests.md", "src/ui/Button.tsx"];
  const find = (query: string) => fuzzyFilter(query, paths, (path) => [path]);
  expect(find("button")).toEqual([paths[1], paths[3], paths[0]]);
  expect(find("ui button")).toEqual([paths[3]]);
  expect(fuzzyFilter("review", ["code-review", "review"], (name) => [name])).toEqual(["review", "code-review"]);
});

test("a Chinese word counts alike wherever it stands", () => {
  const titles = ["修复港口水位计的读数漂移", "水位监测", "读数"];
  expect(fuzzyFilter("水位", titles, (title) => [title])).toEqual(titles.slice(0, 2));
});

test("a name from a Mac, with its accents as signs of their own, is found as it is typed", () => {
  const name = "Übung".normalize("NFD");
  expect(fuzzyFilter("übung", [name, "Notes"], (each) => [each])).toEqual([name]);
});
