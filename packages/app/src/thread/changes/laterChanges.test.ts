import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, userMessage } from "../../../test/records";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";
import { findLaterChanges } from "./laterChanges";

const turn = (id: string, created: number, diffs: TurnFileDiff[]) => [
  userMessage(id, created, { summary: { diffs } }),
  answerMessage(`${id}_answer`, created + 1, { parentID: id }),
];
const TURNS = [
  ...turn("msg_1", 1, [
    { file: "gauge.ts", after: "one\n" },
    { file: "tide.ts", after: "one\n" },
    { file: "unrecorded.ts", after: "one\n" },
  ]),
  ...turn("msg_2", 3, [{ file: "gauge.ts", after: "two\n" }, { file: "unrecorded.ts" }]),
  ...turn("msg_3", 5, [{ file: "gauge.ts", after: "three\n" }]),
];

test.each([
  ["nobody wrote since", "three", "one", "msg_1", undefined, []],
  ["somebody wrote into a file of an earlier turn", "three", "mine", "msg_1", undefined, ["tide.ts"]],
  ["somebody wrote into a file that stays as it is", "three", "mine", "msg_2", undefined, []],
  ["somebody put an earlier text back", "two", "one", "msg_2", undefined, ["gauge.ts"]],
  ["the last turn was taken back already", "two", "one", "msg_1", "msg_3", []],
])("what going back would take: %s", async (_, gauge, tide, from, reverted, lost) => {
  const texts: Record<string, string> = { "gauge.ts": gauge, "tide.ts": tide, "unrecorded.ts": "anything" };
  const reply = ({ path }: { path: string }) => ({
    content: texts[new URLSearchParams(path.split("?")[1]).get("path") ?? ""],
  });
  const { runtime } = testRuntime([{ get: "/file/content", reply }]);
  runtime.actions.ensureInstance(DIRECTORY);
  runtime.store.update(({ instances }) => {
    const instance = instances[DIRECTORY];
    if (!instance) return;
    instance.sessions = [testSession("ses_1", reverted ? { revert: { messageID: reverted } } : {})];
    instance.messages["ses_1"] = TURNS;
  });
  expect(await findLaterChanges(runtime, DIRECTORY, "ses_1", from)).toEqual(lost);
});
