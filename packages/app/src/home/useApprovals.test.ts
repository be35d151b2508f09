import type { PermissionRequest } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, question, SESSION, stateOf, testInstance, testSession } from "../../test/sessionRecords";
import type { EngineInstance } from "../runtime/store/engineStore";
import { approvalsHere, requestsElsewhere } from "./useApprovals";

const request = (id: string): PermissionRequest => ({
  ...{ id, sessionID: `ses_${id}`, permission: "edit", patterns: [], always: [], metadata: {} },
});

test("a subagent's request leads to the conversation at the top, and questions count like permissions", () => {
  const sessions = [
    testSession(SESSION, { title: "Tides" }),
    testSession("ses_2", { parentID: SESSION }),
    testSession("ses_3", { parentID: "ses_2" }),
  ];
  const questions = { ses_3: [question("q", { sessionID: "ses_3" })] };
  const here = (fields: Partial<EngineInstance>) => approvalsHere(stateOf(testInstance({ sessions, ...fields })));
  const tides = { title: "Tides", dir: DIRECTORY, sessionID: SESSION };
  expect(here({})).toBeNull();
  expect(here({ questions })).toEqual({ ...tides, count: 1 });
  expect(here({ questions, permissions: { ses_2: [request("2")] } })).toEqual({ ...tides, count: 2 });
});

test("of a project that isn't open, the overview tells what waits, even if an event has told of some of it", () => {
  const permissions = [request("known"), request("other")];
  const questions = [question("q", { sessionID: "ses_q" }), question("done", { status: "answered" })];
  const overview = new Map([[DIRECTORY, { statuses: {}, permissions, questions, observedAt: 1, settledAt: {} }]]);
  const held = { permissions: { ses_known: [request("known")] } };
  const found = (hydration: "none" | "ready") =>
    requestsElsewhere(stateOf(testInstance({ ...held, hydration })), overview).map(({ sessionID }) => sessionID);
  expect([found("none"), found("ready")]).toEqual([["ses_known", "ses_other", "ses_q"], []]);
});
