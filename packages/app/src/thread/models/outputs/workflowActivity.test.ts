import { expect, test } from "vitest";
import { speakEnglish } from "../../../../test/language";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../../test/records";
import { describeWorkflowCall, summarizeWorkflowActivityRows, workflowActivityEntry } from "./workflowCalls";
import { associateWorkflowRuns } from "./workflowOwners";
import { createWorkflowActivityGrouper, orderWorkflowActivityEntries } from "./workflowRows";
import { settleConfirmedWorkflowRuns } from "./workflowRuns";

const entriesOf = (...states: object[]) =>
  states.flatMap(
    (state, index) => workflowActivityEntry(toolPart("workflow_status", state, { id: `p${index}` })) ?? [],
  );

test("repeated looks fold together, trouble stands first", () => {
  speakEnglish();
  const look = { input: { runID: "r1" }, output: {} };
  const failed = { status: "error", error: "gone", input: { runID: "r1" } };
  const { summary, rows } = summarizeWorkflowActivityRows(entriesOf(look, look, failed, look));
  expect(summary).toBe("Viewed status 3 times");
  expect(rows.map(({ outcome, entries }) => [outcome, entries.length])).toEqual([
    ["attention", 1],
    ["done", 3],
  ]);
});

test("a result counts as read only when it is the one asked for", () => {
  speakEnglish();
  const artifact = { id: "a1", runID: "r1", nodeID: "n1", content: "…" };
  const output = { artifact, workflow: { nodes: [{ id: "n1", title: "Survey" }] } };
  const input = { runID: "r1", artifactID: "a1" };
  const { summary, rows } = summarizeWorkflowActivityRows(
    entriesOf({ input, output }, { input, output }, { input, output: { artifact: { ...artifact, runID: "r2" } } }),
  );
  expect(summary).toBe("Read 1 result");
  expect(rows.map(({ title }) => title)).toEqual(["Read workflow result", "Read result · Survey"]);
  const both = toolPart("workflow_status", { input: { ...input, nodeID: "n1" } });
  expect(describeWorkflowCall(both).title).toBe("Query workflow details");
});

const run = { id: "r1", directory: "/w", sessionID: "ses_1", revision: 1, createdAt: 1, title: "Survey" };
const MESSAGES = [
  userMessage("msg_u", 1),
  answerMessage("msg_a", 2),
  userMessage("msg_v", 3),
  answerMessage("msg_b", 4, { parentID: "msg_v" }),
];
const CONVERSATION = {
  directory: "/w",
  sessionID: "ses_1",
  messages: MESSAGES,
  runs: [run],
  parts: {
    ...partsIn("msg_a", toolPart("workflow_start", { output: { runID: "r1" } }, { id: "start" })),
    ...partsIn("msg_v", textPart("report", { synthetic: true })),
    ...partsIn(
      "msg_b",
      toolPart("workflow_status", { input: { runID: "r1" } }, { id: "look" }),
      toolPart("workflow_status", { input: { runID: "elsewhere" } }, { id: "other" }),
    ),
  },
};

test("a run's activity is gathered in the row that started it", () => {
  const owners = associateWorkflowRuns(CONVERSATION);
  expect(owners.byRunID.get("r1")).toEqual({
    runID: "r1",
    messageID: "msg_a",
    partID: "start",
    userMessageID: "msg_u",
    source: "output",
  });
  const rowByMessageID = new Map([
    ["msg_a", "row1"],
    ["msg_b", "row2"],
  ]);
  const group = createWorkflowActivityGrouper();
  const input = { ...CONVERSATION, owners, rowByMessageID, contentEpoch: "1", messageRevision: () => 1 };
  const rows = group(input);
  const groups = rows.get("row1")?.groups ?? [];
  expect(groups.map(({ title, entries }) => [title, entries.length])).toEqual([["Survey", 2]]);
  expect(orderWorkflowActivityEntries(groups).map(({ entry }) => entry.part.id)).toEqual(["start", "look"]);
  // The call of an unknown run stays in its row.
  expect([...(rows.get("row2")?.hiddenPartKeys ?? [])]).toEqual(["msg_b\0look"]);
  expect(group(input).get("row1")?.fingerprint).toBe(rows.get("row1")?.fingerprint);
});

test("a run that has surely ended waits for no delivery", () => {
  const listed = { ...run, status: "succeeded" as const, pendingDelivery: true };
  const list = { runs: [listed] };
  const confirmed = { stale: false, phase: "ready", run: listed };
  expect(settleConfirmedWorkflowRuns(list, [confirmed]).runs[0]?.pendingDelivery).toBe(false);
  expect(settleConfirmedWorkflowRuns(list, [{ ...confirmed, stale: true }])).toBe(list);
});
