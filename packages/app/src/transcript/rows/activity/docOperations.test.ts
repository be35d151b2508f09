import { expect, test } from "vitest";
import { speakEnglish } from "../../../../test/language";
import { toolPart } from "../../../../test/records";
import { groupPartsForDisplay } from "../../../thread/models/displayItems";
import { describeDocRun, docEntriesOfView, splitDocRuns, toolOperationTarget } from "./docOperations";

test.each([
  ["webfetch", { url: "https://tides.org/a/b?c" }, "tides.org"],
  ["webfetch", { url: "the tide table" }, "the tide table"],
  ["bash", { description: "npm --version" }, undefined],
  ["bash", { description: "Count the stations" }, "Count the stations"],
  ["read", { filePath: "C:\\notes\\tide%20table.md" }, "tide table.md"],
  ["read", { filePath: "/notes/tides//" }, "tides"],
  ["grep", { pattern: "gauge", path: "src" }, "gauge"],
  ["task", { prompt: "Look\nthen write" }, "Look"],
])("%s works on %o", (tool, input, target) => {
  expect(toolOperationTarget(toolPart(tool, { input }))).toBe(target);
});

test("work on the web stands by itself, with one line for all of it", () => {
  speakEnglish();
  const calls = [
    toolPart("read", {}, { id: "a" }),
    toolPart("ostrel_browser_navigate", { status: "running" }, { id: "b" }),
    toolPart("ostrel_browser_screenshot", { status: "running" }, { id: "c" }),
  ];
  const entries = calls.flatMap((part) =>
    groupPartsForDisplay([part], "/work").flatMap((view) => docEntriesOfView(view, "completed", new Set())),
  );
  const runs = splitDocRuns(entries);
  expect(runs.map(({ isBrowser, entries: own }) => [isBrowser, own.length])).toEqual([
    [false, 1],
    [true, 2],
  ]);
  expect(runs[1] && describeDocRun(runs[1]).title).toBe("Web operations running in parallel: 2");
});
