import type { MessageInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import {
  aborted,
  DIRECTORY,
  failure,
  launch,
  partsByMessage,
  reply,
  SESSION,
  testInstance,
  text,
  tool,
  user,
} from "../../../test/sessionRecords";
import { testStorage } from "../../../test/storage";
import type { SessionError } from "../../runtime/store/sessionNotes";
import type { SessionErrorEntry } from "../../thread/models/records";
import { currentFailureID } from "./currentFailure";
import type { SessionErrorReport } from "./errors";
import {
  appendSessionErrorHistory,
  bindErrorToTurn,
  readSessionErrorHistory,
  validateErrorHistoryEntry,
} from "./errors";
import { buildResultFooters } from "./footers";
import { buildTurnOwnership } from "./messageTurns";
import { deriveTurnOutcome, type TurnOutcome } from "./outcome";
import { placeSessionErrors } from "./placement";

const TRACE = "a".repeat(32);
const prompt = user("u1", 100);
const failed = reply("a1", "u1", 110, { error: failure("Overloaded") });

test("the history keeps each failure once, and little of it", () => {
  const storage = testStorage();
  const add = (time: number, fields: Partial<SessionErrorReport> = {}) =>
    appendSessionErrorHistory(
      { directory: DIRECTORY, sessionID: SESSION, message: "Overloaded", time, target: {}, ...fields },
      storage,
    );
  const times = () => readSessionErrorHistory(DIRECTORY, SESSION, storage).map(({ time }) => time);
  add(1000);
  add(1400);
  expect(times()).toEqual([1000]);
  add(1400, { lastUserTime: 1200 });
  add(2900);
  expect(times()).toEqual([1000, 1400, 2900]);
  for (let time = 10_000; time < 40_000; time += 1000) add(time);
  expect(times()).toHaveLength(24);
  storage.refuseWrites();
  add(90_000);
  expect(times().at(-1)).toBe(39_000);
  expect(validateErrorHistoryEntry({ message: "x", time: 1, turnID: "t".repeat(513) })).toBeUndefined();
  expect(validateErrorHistoryEntry({ message: "x", time: 1, traceID: "0".repeat(32) })).toEqual({
    message: "x",
    time: 1,
  });
});

test.each<[name: string, messages: readonly MessageInfo[], args: readonly (string | undefined)[], target: object]>([
  ["by its message", [prompt, failed], ["a1"], { turnID: "u1", messageID: "a1" }],
  ["by an unknown message", [prompt, failed], ["a9"], { messageID: "a9" }],
  ["by its words", [prompt, failed, user("u2", 200)], [undefined, " Overloaded "], { turnID: "u1", messageID: "a1" }],
  [
    "by its trace",
    [prompt, { ...failed, diagnostic: { traceID: TRACE } }],
    [undefined, "x", TRACE],
    { turnID: "u1", messageID: "a1" },
  ],
  ["to the only open turn", [prompt, reply("a1", "u1", 110), user("u2", 200)], [undefined, "Lost"], { turnID: "u2" }],
  ["to none of two open turns", [prompt, user("u2", 200)], [undefined, "Lost"], {}],
  [
    "to none of two that failed alike",
    [prompt, failed, user("u2", 200), reply("a2", "u2", 210, { error: failure("Overloaded") })],
    [undefined, "Overloaded"],
    {},
  ],
  ["to none without words", [prompt], [undefined, " "], {}],
])("an error is bound %s", (_name, messages, [messageID, words, traceID], target) => {
  expect(bindErrorToTurn(messages, messageID, words, traceID)).toEqual(target);
});

const running = tool("a2", "bash", { status: "running", input: {}, time: { start: 1 } });
const open = reply("a2", "u1", 130, { time: { created: 130 } });
delete open.finish;

test.each<
  [
    name: string,
    outcome: TurnOutcome["outcome"],
    status: string,
    replies: readonly MessageInfo[],
    history?: readonly SessionErrorEntry[],
  ]
>([
  ["nothing happened", "none", "idle", [reply("a1", "u1", 110)]],
  ["an answer after the error", "none", "idle", [reply("a1", "u1", 110)], [{ message: "x", time: 105, turnID: "u1" }]],
  ["the user's stop", "cancelled", "idle", [{ ...failed, error: aborted }]],
  ["an error at the end", "failed", "idle", [failed]],
  ["an error that nobody knows the end of", "confirming", "busy", [failed]],
  ["the next attempt", "continuing", "busy", [failed, open]],
  ["a planned attempt", "retrying", "retry", [failed]],
  ["a reported error without a reply", "failed", "idle", [], [{ message: "x", time: 105, turnID: "u1" }]],
  ["another turn's error", "none", "idle", [], [{ message: "x", time: 105, turnID: "u0" }]],
])("the turn after %s: %s", (_name, outcome, status, replies, history = []) => {
  const input = { turnID: "u1", messages: [prompt, ...replies], parts: {}, history, status };
  expect(deriveTurnOutcome(input).outcome).toBe(outcome);
});

test("an answer leaves running tools behind and ends the turn's work at once, but only when the engine rests", () => {
  const answer = reply("a3", "u1", 140);
  const parts = partsByMessage(running, text("a3", "Done"));
  const input = { turnID: "u1", parts, history: [], messages: [prompt, open, answer] };
  expect(deriveTurnOutcome({ ...input, status: "busy" })).toMatchObject({
    hasLivePart: true,
    pausePresentation: false,
  });
  expect(deriveTurnOutcome({ ...input, status: "idle" })).toMatchObject({
    hasLivePart: false,
    pausePresentation: true,
  });
});

test("each error stands once, in its place", () => {
  const rows = [prompt, failed, user("u2", 200), reply("a2", "u2", 210)].map((message) => ({
    id: `row:${message.id}`,
    message,
  }));
  const messages = rows.map(({ message }) => message);
  const place = (fields: Partial<Parameters<typeof placeSessionErrors>[0]> = {}) =>
    placeSessionErrors({ messages, rows, history: [], ...fields });

  const shown = place({ history: [{ message: "Overloaded", time: 112, turnID: "u1", traceID: TRACE }] });
  expect([...shown.byRow]).toMatchObject([["row:a1", [{ id: "message:a1", traceID: TRACE }]]]);
  expect([shown.failedTurnIDs, shown.successfulTurnIDs]).toEqual([new Set(["u1"]), new Set(["u2"])]);

  const madeGood = place({ history: [{ message: "Lost", time: 205, turnID: "u2" }] });
  expect(madeGood.byRow.has("row:a2")).toBe(false);
  const apart = place({ liveError: { message: "No disk", time: 300 } });
  expect(apart.currentUnbound).toMatchObject([{ id: "live:300", message: "No disk" }]);
  expect(place({ history: [{ message: "Old", time: 150 }] })).toMatchObject({ unbound: [{}], currentUnbound: [] });
  const goesOn = place({ history: [{ message: "Old", time: 150 }], continuationUserIDs: new Set(["u2"]) });
  expect(goesOn.currentUnbound).toMatchObject([{ message: "Old" }]);
  const diagnosed = place({ activeTurnID: "u1", activeDiagnostic: { turnID: "u1", disposition: "retrying" } });
  expect(diagnosed.byRow.get("row:a1")).toMatchObject([{ disposition: "retrying" }]);
  expect(diagnosed.failedTurnIDs.size).toBe(0);
  expect(place({ activeTurnID: "u1" }).byRow.size).toBe(0);
});

test("a recovery that goes on is told in the status line, or under its reply", () => {
  const continuing = reply("a1", "u1", 110, { error: failure("Cut off", { recovery: "continuing" }) });
  const rows = [{ id: "row", message: continuing }];
  const input = { messages: [prompt, continuing], rows, history: [] };
  const placed = placeSessionErrors({ ...input, activeTurnID: "u1", recoveryInStatus: true });
  expect(placed).toMatchObject({ recoveryNotice: { messageID: "a1" }, byRow: new Map() });
  expect(placeSessionErrors(input).byRow.get("row")).toHaveLength(1);
  expect(placeSessionErrors(input).failedTurnIDs.size).toBe(0);
});

test.each<[name: string, failureID: string | undefined, messages: readonly MessageInfo[], live?: SessionError]>([
  ["an old report before the last prompt", undefined, [prompt], { message: "Lost", time: 90 }],
  ["a report after it", "receipt:150", [prompt], { message: "Lost", time: 150 }],
  ["the user's stop", undefined, [prompt, { ...failed, error: aborted }], { message: "Aborted by user", time: 150 }],
  ["a failed reply", "message:a1", [prompt, failed]],
  ["a report of the same failure", "message:a1", [prompt, failed], { message: "Overloaded", time: 116 }],
  ["an answer after the failed reply", undefined, [prompt, failed, reply("a2", "u1", 130)]],
  [
    "another turn's request",
    undefined,
    [prompt, { ...failed, error: failure("x", { requestID: "r1" }) }, user("u2", 140)],
    { message: "x", time: 150, publicError: { requestID: "r1" } },
  ],
  [
    "a failed summary with a later one",
    undefined,
    [prompt, { ...failed, summary: true }, reply("a2", "u1", 130, { summary: true })],
  ],
])("the current failure after %s", (_name, failureID, messages, live) => {
  const instance = testInstance({ messages: { [SESSION]: [...messages] }, errors: live ? { [SESSION]: live } : {} });
  expect(currentFailureID(instance, SESSION, undefined)).toBe(failureID);
});

const reminder = (messageID: string, taskID: string) =>
  text(messageID, `<!-- orvane-background-task-reminder: -->\nbackground task ${taskID} (explore) has finished`, {
    synthetic: true,
  });
const report = (messageID: string) =>
  text(messageID, "<!-- orvane-workflow-report:run_1:3 -->\nAll done", { synthetic: true });

test("messages of the engine belong to the turn whose work they bring", () => {
  const start = tool("a1", "workflow_start", {
    status: "completed",
    input: {},
    output: "",
    title: "",
    metadata: { workflowID: "run_1" },
    time: { start: 1, end: 2 },
  });
  const messages = [
    prompt,
    reply("a1", "u1", 110),
    user("u2", 200),
    user("u3", 210),
    user("u4", 220),
    user("u5", 230, { turn: "continuation", turnOwner: { messageID: "u1" } }),
    user("u6", 240, { turn: "control" }),
  ];
  const parts = partsByMessage(
    text("u1", "Go"),
    start,
    launch("a1", "task_1"),
    text("u2", "Something else"),
    report("u3"),
    reminder("u4", "task_1"),
    text("u5", "Go on", { synthetic: true }),
    { id: "p6", sessionID: SESSION, messageID: "u6", type: "compaction", auto: true },
  );
  const ownership = buildTurnOwnership(messages, parts);
  expect(Object.fromEntries(ownership.turnIDByUserID)).toEqual({
    u1: "u1",
    u2: "u2",
    u3: "u1",
    u4: "u1",
    u5: "u2",
    u6: "u6",
  });
  expect(ownership.continuationUserIDs).toEqual(new Set(["u3", "u4", "u5"]));
  expect(ownership.activeTurnOwnerByUserID.get("u6")).toBe("u2");
  expect(buildTurnOwnership([user("u3", 1), prompt], parts).turnIDByUserID.get("u3")).toBe("u3");
});

test("a turn has one footer, under its last answer, and none while it runs", () => {
  const messages = [
    prompt,
    reply("a1", "u1", 110),
    user("u2", 200),
    reply("a2", "u2", 210, { finish: "tool-calls" }),
    user("u3", 300),
    reply("a3", "u3", 310),
  ];
  const parts = partsByMessage(
    launch("a1", "task_1"),
    text("a1", "Started"),
    reminder("u2", "task_1"),
    text("a2", "Finished"),
    text("u3", "Next"),
    text("a3", "Working"),
  );
  const footers = buildResultFooters({
    messages,
    parts,
    ownership: buildTurnOwnership(messages, parts),
    resultMessageIDs: new Set(["a1", "a2", "a3"]),
    activeTurnID: "u3",
  });
  expect([...footers.messageIDsByFooter]).toEqual([["a2", ["a1", "a2"]]]);
  expect(footers).toMatchObject({ latestFooterMessageID: "a2", continuationMessageIDs: new Set(["a2"]) });
});
