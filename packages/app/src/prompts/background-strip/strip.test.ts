import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { answerMessage, partsIn, textPart } from "../../../test/records";
import type { BackgroundActivity } from "../background/activity";
import type { WorkflowRunEvidence } from "../background/evidence";
import { buildBackgroundProgressExcerpt, findBackgroundProgressMessage } from "./progressExcerpt";
import { describeStrip } from "./stripText";

const NOTHING: BackgroundActivity = {
  state: undefined,
  states: [],
  runs: [],
  runCount: 0,
  runningRunCount: 0,
  taskIDs: [],
  taskCount: 0,
  runningTaskCount: 0,
  runningNodes: [],
  nodesSyncing: false,
  snapshotUnknown: false,
  otherIntentRunning: false,
  openRunID: undefined,
  turnOutcomes: new Map(),
};
const run: WorkflowRunEvidence = {
  id: "run_1",
  originMessageID: undefined,
  status: "running",
  revision: 1,
  pendingDelivery: undefined,
  nodesSyncing: false,
  runningNodes: [],
};

test("the strip counts what it knows and says when it doesn't", () => {
  speakEnglish();
  const busy: BackgroundActivity = { ...NOTHING, state: "running", states: ["running"], runs: [run], taskCount: 2 };
  const say = (activity: BackgroundActivity, connection = "synced", inFooter = false) => {
    const { label, details } = describeStrip(activity, connection, inFooter);
    return [label, ...details].join(" | ");
  };
  expect(say(busy)).toBe("Running in background | 1 workflow · 2 background tasks · Known running nodes: 0");
  expect(say(busy, "synced", true)).toBe("1 workflow · 2 background tasks · Known running nodes: 0");
  expect(say(busy, "disconnected", true)).toBe("Workflow progress disconnected | 1 workflow · 2 background tasks");
  const delivered = { ...run, status: "succeeded" as const, pendingDelivery: true };
  expect(say({ ...NOTHING, state: "waiting-result", states: ["waiting-result"], runs: [delivered] })).toBe(
    "Workflow steps completed; results awaiting delivery",
  );
});

test("the excerpt is the newest unfinished answer of a turn that goes on, as plain text", () => {
  const [old, finished, current] = ["msg_1", "msg_2", "msg_3"].map((id, index) => answerMessage(id, index));
  const text = textPart("**Two** gauges\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\nrun --token=s3cretvalue");
  const rows = [old, finished, current].flatMap((message) =>
    message
      ? [{ kind: "message" as const, id: `row_${message.id}`, message, parts: [{ ...text, messageID: message.id }] }]
      : [],
  );
  const found = findBackgroundProgressMessage({
    timeline: {
      rows,
      finalMessageIDs: new Set(["msg_2"]),
      ownerTurnIDByRowID: new Map([
        ["row_msg_1", "turn_1"],
        ["row_msg_2", "turn_2"],
        ["row_msg_3", "turn_1"],
      ]),
    },
    sessionID: "ses_1",
    pendingTurnIDs: new Set(["turn_1", "turn_2"]),
    activeTurnID: undefined,
  });
  expect(found).toMatchObject({ messageID: "msg_3", turnID: "turn_1" });
  const excerpt = buildBackgroundProgressExcerpt(found, partsIn("msg_3", text));
  expect(excerpt?.text).toMatch(/^Two gauges\na · b\n1 · 2\nrun --token/);
  expect(excerpt?.text).not.toContain("s3cretvalue");
  const long = buildBackgroundProgressExcerpt(found, partsIn("msg_3", { ...text, text: "x".repeat(9000) }));
  expect(long?.text).toBe(`${"x".repeat(1800)}…`);
});
