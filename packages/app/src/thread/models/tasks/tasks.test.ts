import { expect, test } from "vitest";
import { speakEnglish } from "../../../../test/language";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../../test/records";
import { backgroundTaskLaunchFromToolPart, findTaskMessageID } from "./launches";
import {
  backgroundTaskDisplayStatus,
  backgroundTaskIdFromReminder,
  collectTaskReminderMessages,
  mergeTaskStatusSummaries,
  parseTaskStatusToolResult,
  summarizeTaskStatusResult,
  trackTaskResultSettlement,
} from "./reminders";
import {
  describeSubagentTask,
  readTeamSpawnStatus,
  resolveSubagentTarget,
  resolveSubagentTaskRecord,
} from "./subagents";
import type { BackgroundTaskRecord } from "./taskRecord";
import { buildSubagentTaskSummary, digestSubagentTranscript, joinRedactedAnswerTexts } from "./transcriptDigest";

const record = (fields: Partial<BackgroundTaskRecord>): BackgroundTaskRecord => ({
  taskId: "t1",
  status: "running",
  source: "snapshot",
  updatedAt: 1,
  ...fields,
});

// Calls

const OUTPUT = { taskId: "t1", sessionId: "ses_c", status: "running" };

test("a call that launched a background task is read as its record", () => {
  const launch = toolPart("task", {
    input: { subagent_type: "explore", description: "Look" },
    output: JSON.stringify(OUTPUT),
  });
  expect(backgroundTaskLaunchFromToolPart(launch)).toMatchObject({
    taskId: "t1",
    sessionId: "ses_c",
    agent: "explore",
    description: "Look",
    parentCallID: "call_1",
    mode: "background",
  });
  expect(findTaskMessageID("t1", [answerMessage("msg_a", 1)], partsIn("msg_a", launch))).toBe("msg_a");
  const ended = [
    toolPart("task", { output: { ...OUTPUT, status: "completed" } }),
    toolPart("task", { status: "running", metadata: { background: true, taskId: "t1" } }),
    toolPart("task", { metadata: { taskId: "t1" }, output: "found it" }),
  ];
  expect(ended.map(backgroundTaskLaunchFromToolPart)).toEqual(ended.map(() => undefined));
});

test.each([
  [{ status: "error" }, { phase: "done" }, "failed"],
  [{}, { phase: "done", status: "killed" }, "interrupted"],
  [{}, { phase: "merged" }, "completed"],
  [{}, {}, "running"],
])("a worker in state %j with %j is %s", (state, metadata, status) => {
  expect(readTeamSpawnStatus(toolPart("team_spawn", { ...state, metadata }))?.status).toBe(status);
});

test("a subagent's call is described without secrets", () => {
  const part = toolPart("task_resume", { input: { agent: "@@scout", prompt: "use token=abc now" } });
  expect(describeSubagentTask(part)).toMatchObject({ agent: "@scout", label: "use token=[REDACTED] now" });
  expect(describeSubagentTask(toolPart("task"))?.agent).toBe("@agent");
  expect(describeSubagentTask(toolPart("read"))).toBeUndefined();
});

test("a running record counts only while somebody works", () => {
  const running = record({});
  expect(resolveSubagentTaskRecord(running, undefined, false, false)).toBeUndefined();
  expect(resolveSubagentTaskRecord(running, undefined, false, true)).toBe(running);
  const done = record({ status: "completed" });
  expect(resolveSubagentTaskRecord(done, undefined, false, false)).toBe(done);
});

test("a request for a subagent leads to a call that is there", () => {
  const input = {
    directory: "/w",
    hydrated: true,
    messages: [answerMessage("msg_a", 1)],
    partsByMessageID: partsIn("msg_a", toolPart("task"), textPart("x")),
    target: { requestID: 3, partID: "prt_1" },
  };
  expect(resolveSubagentTarget(input)).toMatchObject({
    kind: "resolved",
    target: { requestID: 3, messageID: "msg_a" },
  });
  expect(resolveSubagentTarget({ ...input, hydrated: false }).kind).toBe("pending");
  expect(resolveSubagentTarget({ ...input, target: { requestID: 3, partID: "prt_t" } }).kind).toBe("invalid");
});

// Reminders

const reminder = (id: string) =>
  textPart(`<!-- orvane-background-task-reminder: -->\nResumed background task ${id} (explore) has finished`, {
    synthetic: true,
  });
const DELIVERIES = {
  sessionID: "ses_1",
  messages: [
    userMessage("msg_u", 1, { turn: "continuation" }),
    userMessage("msg_v", 2, { turn: "continuation" }),
    answerMessage("msg_a", 3, { parentID: "msg_v" }),
  ],
  parts: {
    ...partsIn("msg_u", reminder("t1")),
    ...partsIn("msg_v", reminder("t2")),
    ...partsIn("msg_a", textPart("ok")),
  },
  knownTaskIDs: new Set(["t1", "t2"]),
  ownerByTaskID: new Map([
    ["t1", "msg_0"],
    ["t2", "msg_0"],
  ]),
};

test("one answer settles the results that came in a row", () => {
  const settlement = trackTaskResultSettlement(DELIVERIES);
  expect(settlement.settledTaskResults).toEqual(
    new Map([
      ["t1", 4],
      ["t2", 4],
    ]),
  );
  expect(settlement.batchedTaskResults).toEqual(new Set(["t1"]));
  const withCall = { ...DELIVERIES.parts, ...partsIn("msg_a", textPart("ok"), toolPart("read")) };
  expect(trackTaskResultSettlement({ ...DELIVERIES, parts: withCall }).settledTaskResults.size).toBe(0);

  const show = (fields: Partial<BackgroundTaskRecord>, busy = false) =>
    backgroundTaskDisplayStatus(record({ status: "completed", completedAt: 2, ...fields }), settlement, busy);
  expect(show({ taskId: "t2" })).toBeUndefined();
  expect(show({ taskId: "t1", delivery: "pending" })).toBe("waiting-result");
  expect(show({ taskId: "t1", delivery: "reminder" })).toBeUndefined();
  expect(show({ taskId: "t3" })).toBe("unknown");
  expect(show({ taskId: "t2" }, true)).toBe("processing-result");
  expect(show({ status: "killed" })).toBe("cancelled");
});

test("turns that only bring a result can be hidden", () => {
  expect(backgroundTaskIdFromReminder({ ...reminder("t1"), synthetic: false })).toBeUndefined();
  const { hiddenMessageIDs, byTaskID } = collectTaskReminderMessages(
    DELIVERIES.messages,
    DELIVERIES.parts,
    new Set(["t2"]),
  );
  expect([...hiddenMessageIDs]).toEqual(["msg_v", "msg_a"]);
  expect(byTaskID.get("t2")?.assistantMessageIDs).toEqual(["msg_a"]);
});

test("a status call is told in one line, trouble first", () => {
  speakEnglish();
  const call = (output: unknown, input = {}) => parseTaskStatusToolResult(toolPart("task_status", { output, input }));
  const summary = (output: unknown, input = {}) => {
    const result = call(output, input);
    return result && summarizeTaskStatusResult(result);
  };
  const items = [
    { id: "a", status: "completed" },
    { id: "b", status: "killed" },
  ];
  expect(summary(JSON.stringify(items))).toMatchObject({
    text: "1 subtask interrupted · Can be resumed",
    attention: true,
  });
  expect(summary({ status: "running" }, { task_id: "a" })?.text).toBe("Checked status of 1 subtask · 1 running");
  expect(summary("No background tasks found.")?.status).toBe("completed");
  expect(summary("No background tasks found.", { task_id: "a" })?.status).toBe("error");
  const [first, second] = [call([items[0], { id: "c", status: "paused" }]), call([{ id: "a", status: "Error" }])];
  const merged = mergeTaskStatusSummaries([first, second].filter((each) => each !== undefined));
  expect(merged.items.map(({ taskId, status }) => [taskId, status])).toEqual([
    ["a", "failed"],
    ["c", "unknown"],
  ]);
});

// Transcripts

test("a finished transcript has steps and an answer, a live one only steps", () => {
  const entries = [
    { info: userMessage("msg_u", 1), parts: [] },
    {
      info: answerMessage("msg_a", 2, { finish: "tool-calls" }),
      parts: [textPart("look"), toolPart("read", { status: "running" })],
    },
    { info: answerMessage("msg_b", 3), parts: [textPart("found"), textPart("it")] },
  ];
  const digest = digestSubagentTranscript(entries, new Set(), false);
  expect(digest.answer).toMatchObject({ messageID: "msg_b", text: "found\n\nit" });
  expect(digest.processItems).toMatchObject([{ text: "look" }, { tool: "read", status: "interrupted" }]);
  const live = digestSubagentTranscript(entries, new Set(['["msg_a","call_1"]']), true);
  expect(live.answer).toBeUndefined();
  expect(live.processItems.map(({ id }) => id)).toEqual(["prt_t", "prt_1", "prt_t:2", "prt_t:3"]);
  expect(live.processItems[1]).toMatchObject({ status: "waiting-approval" });
});

test("a long transcript costs no more than its end", () => {
  const parts = Array.from({ length: 5000 }, (_, index) => textPart(`${index}`, { id: `p${index}` }));
  const { processItems } = digestSubagentTranscript([{ info: answerMessage("msg_a", 1), parts }]);
  expect(processItems).toHaveLength(40);
  expect(processItems.at(-1)).toMatchObject({ text: "4999" });
});

test("a secret that goes on in the next text stays hidden", () => {
  const texts = ["Authorization: Bearer [REDACTED]", "rest-of-it", "done"].map((text) => ({ text }));
  expect(joinRedactedAnswerTexts(texts)).toBe("Authorization: Bearer [REDACTED]\n\n[REDACTED]\n\ndone");
});

test("a killed task shows what it had", () => {
  const killed = record({ status: "killed", partial: "half", partialTruncated: true });
  expect(buildSubagentTaskSummary(toolPart("task"), false, true, killed)).toMatchObject({
    status: "killed",
    resultKind: "error",
    resultText: "half",
    resultTruncated: true,
  });
});
