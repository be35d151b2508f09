import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { toolPart } from "../../../test/records";
import { groupPartsForDisplay } from "../../thread/models/displayItems";
import { routinePresentationText } from "./actionWords";
import { commandRowPresentation } from "./commandRow";
import type { ActivityStatus } from "./status";

function titleOf(status: ActivityStatus, state: object): string {
  const [item] = groupPartsForDisplay([toolPart("bash", { input: { command: "npm test" }, ...state })]);
  if (item?.type !== "tool") throw new Error("no call");
  return routinePresentationText(commandRowPresentation(item, status));
}

const described = { input: { command: "npm test", description: "Run the tests" } };
const started = { metadata: { background: true, shellId: "sh_1" }, time: { start: 1, end: 58 } };

test.each<[ActivityStatus, object, string, string]>([
  ["completed", { time: { start: 0, end: 1500 } }, "已运行 npm test · 2s", "Completed: Run npm test · 2s"],
  ["completed", { title: "$ npm test" }, "已运行 npm test", "Completed: Run npm test"],
  ["completed", described, "已 Run the tests", "Completed: Run the tests"],
  ["waiting-approval", { status: "running" }, "等待运行 npm test", "Pending: Run npm test"],
  ["error", { status: "error", error: "no", ...described }, "Run the tests 失败", "Failed: Run the tests"],
  [
    "error",
    { metadata: { exit: 2 } },
    "命令未通过 · 退出码 2 · npm test",
    "Command unsuccessful · Exit code 2 · npm test",
  ],
  ["completed", started, "已在后台运行 · npm test", "Running in background · npm test"],
])("a command that is %s: %j", (status, state, chinese, english) => {
  expect(titleOf(status, state)).toBe(chinese);
  speakEnglish();
  expect(titleOf(status, state)).toBe(english);
});
