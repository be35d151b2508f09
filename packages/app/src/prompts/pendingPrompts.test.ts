import type { PermissionRequest, QuestionRecord } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { partsIn, toolPart } from "../../test/records";
import { collectPendingPrompts } from "./pendingPrompts";

const permission = (id: string, sessionID: string): PermissionRequest => ({
  id,
  sessionID,
  permission: "bash",
  patterns: [],
  always: [],
  metadata: {},
});
const question = (id: string, sessionID: string): QuestionRecord => ({
  id,
  sessionID,
  kind: "ordinary",
  questions: [],
});
const SESSIONS = [
  { id: "ses_1", title: "Tide filter" },
  { id: "ses_2", parentID: "ses_1", title: "Survey" },
  { id: "ses_3", parentID: "ses_2", title: "Deep survey" },
  { id: "ses_4", title: "Other" },
];
const launch = toolPart(
  "task",
  {
    status: "running",
    input: { subagent_type: "explore", description: "Survey gauges" },
    metadata: { sessionId: "ses_2" },
  },
  { sessionID: "ses_1" },
);

function collect(rootSessionID: string) {
  return collectPendingPrompts({
    rootSessionID,
    sessions: SESSIONS,
    permissions: {
      ses_2: [permission("per_2", "ses_2"), permission("per_2", "ses_2")],
      ses_4: [permission("per_4", "ses_4")],
      ses_1: [permission("per_1", "ses_1"), permission("per_wrong", "ses_4")],
    },
    questions: new Map([["ses_3", [question("que_3", "ses_3")]]]),
    parts: partsIn("msg_a", launch),
  }).map(({ kind, request, source }) => [kind, request.id, source]);
}

test("a conversation shows what its subagents ask, with their names", () => {
  expect(collect("ses_1")).toEqual([
    ["permission", "per_1", undefined],
    ["permission", "per_2", { agent: "explore", description: "Survey gauges" }],
    ["question", "que_3", { description: "Deep survey" }],
  ]);
});

test("a subagent's own view shows only its own requests", () => {
  expect(collect("ses_2")).toEqual([["permission", "per_2", undefined]]);
});
