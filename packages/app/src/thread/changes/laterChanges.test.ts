import type { TurnFileDiff } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, toolPart, userMessage } from "../../../test/records";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";
import { findLaterChanges } from "./laterChanges";

const turn = (id: string, created: number, diffs: TurnFileDiff[]) => [
  userMessage(id, created, { summary: { diffs } }),
  answerMessage(`${id}_answer`, created + 1, { parentID: id }),
];
const TURNS = [
  ...turn("msg_0", 0, [{ file: "reef.ts", after: "one\n" }]),
  ...turn("msg_1", 1, [
    { file: "gauge.ts", after: "one\n" },
    { file: "tide.ts", after: "one\n" },
    { file: "reef.ts", before: "one, mine\n", after: "one\n" },
    { file: "unrecorded.ts", after: "one\n" },
  ]),
  ...turn("msg_2", 3, [{ file: "gauge.ts", before: "one\n", after: "two\n" }, { file: "unrecorded.ts" }]),
  ...turn("msg_3", 5, [{ file: "gauge.ts", before: "two\n", after: "three\n" }]),
];

/** The files as they are now, and the prompt to which the conversation goes back. */
const NOW = {
  gauge: "three",
  tide: "one",
  from: "msg_1",
  /** From here on the conversation was taken back already. */
  reverted: "",
  /** When this conversation began, when another one did, and when that one wrote into "gauge.ts". */
  created: 0,
  otherCreated: 0,
  otherWrote: 0,
  otherReverted: "",
  /** The time of a conversation at work is that of its prompt. */
  isOtherAtWork: false,
};

test.each<[string, Partial<typeof NOW>, string[]]>([
  ["nobody wrote since", {}, []],
  ["another conversation wrote during the turn", { from: "msg_3", otherWrote: 6 }, ["gauge.ts"]],
  ["another one did, and is still at work", { from: "msg_3", otherWrote: 6, isOtherAtWork: true }, ["gauge.ts"]],
  ["another one did, and took it back", { from: "msg_3", otherWrote: 6, otherReverted: "msg_other" }, []],
  ["another conversation wrote later, and not all texts were recorded", { from: "msg_2", otherWrote: 8 }, ["gauge.ts"]],
  ["another conversation wrote before", { from: "msg_3", otherWrote: 4 }, []],
  ["another conversation wrote later, and took it back", { from: "msg_3", otherWrote: 8 }, []],
  ["this conversation is a copy, its original wrote", { from: "msg_3", otherWrote: 6, created: 7 }, []],
  ["the other conversation is a copy", { from: "msg_2", otherWrote: 4, otherCreated: 5 }, []],
  ["somebody wrote between two turns", { from: "msg_0" }, ["reef.ts"]],
  ["somebody wrote into a file of an earlier turn", { tide: "mine" }, ["tide.ts"]],
  ["somebody wrote into a file that stays as it is", { tide: "mine", from: "msg_2" }, []],
  ["somebody emptied a file", { tide: "" }, []],
  ["somebody put an earlier text back", { gauge: "two", from: "msg_2" }, ["gauge.ts"]],
  ["the last turn was taken back already", { gauge: "two", reverted: "msg_3" }, []],
])("going back takes: %s", async (_, changes, lost) => {
  const { gauge, tide, from, reverted, created, otherCreated, otherWrote, otherReverted, isOtherAtWork } = {
    ...NOW,
    ...changes,
  };
  const texts: Record<string, string> = {
    "gauge.ts": gauge,
    "tide.ts": tide,
    "reef.ts": "one",
    "unrecorded.ts": "anything",
  };
  const reply = ({ path }: { path: string }) => ({
    content: texts[new URLSearchParams(path.split("?")[1]).get("path") ?? ""],
  });
  const time = { start: otherWrote - 1, end: otherWrote };
  const write = toolPart("write", { input: { filePath: `${DIRECTORY}/gauge.ts` }, time });
  const history = {
    messages: [{ info: answerMessage("msg_other", 1), parts: [write] }],
    hasMore: false,
    nextCursor: null,
  };
  const { runtime } = testRuntime([
    { get: "/file/content", reply },
    { get: "/session/ses_2/message/page", reply: history },
  ]);
  runtime.actions.ensureInstance(DIRECTORY);
  runtime.store.update(({ instances }) => {
    const instance = instances[DIRECTORY];
    if (!instance) return;
    instance.sessions = [
      testSession("ses_1", { time: { created, updated: 9 }, revert: { messageID: reverted } }),
      testSession("ses_2", {
        time: { created: otherCreated, updated: isOtherAtWork ? 1 : 9 },
        revert: { messageID: otherReverted },
      }),
    ];
    instance.statuses["ses_2"] = { type: isOtherAtWork ? "busy" : "idle" };
    instance.messages["ses_1"] = TURNS;
  });
  expect(await findLaterChanges(runtime, DIRECTORY, "ses_1", from)).toEqual(lost);
});
