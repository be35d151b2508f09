import type { PermissionRequest } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, stateOf, testInstance } from "../../test/sessionRecords";
import { approvalsElsewhere } from "./useApprovals";

const request = (id: string): PermissionRequest => ({
  ...{ id, sessionID: `ses_${id}`, permission: "edit", patterns: [], always: [], metadata: {} },
});

test("a request counts once, also when an event has told of something else in its project", () => {
  const permissions = [request("known"), request("other")];
  const overview = new Map([[DIRECTORY, { statuses: {}, permissions, questions: [], observedAt: 1, settledAt: {} }]]);
  const held = { permissions: { ses_known: [request("known")] } };
  const count = (hydration: "none" | "ready") =>
    approvalsElsewhere(stateOf(testInstance({ ...held, hydration })), overview).map(({ sessionID }) => sessionID);
  expect([count("none"), count("ready")]).toEqual([["ses_other"], []]);
});
