import type { WorkflowRunStatus } from "@ostrel/protocol/workflow";
import { expect, test } from "vitest";
import { workflowRun } from "../../../test/workflowRuns";
import {
  applyOpenWorkflowRequest,
  changeRunView,
  pickCurrentWorkflowRun,
  readPanelView,
  rememberPanelView,
} from "./viewState";

/** The later ones are newer. */
const runs = (...statuses: readonly WorkflowRunStatus[]) =>
  statuses.map((status, index) => workflowRun(1, { id: status, status, createdAt: index }));

test.each<[chosen: WorkflowRunStatus, statuses: readonly WorkflowRunStatus[], pinned?: string]>([
  ["running", ["running", "paused", "succeeded"]],
  ["paused", ["paused", "succeeded"]],
  ["interrupted", ["failed", "interrupted", "cancelled"]],
  ["cancelled", ["failed", "cancelled"]],
  ["succeeded", ["running", "succeeded"], "succeeded"],
  ["running", ["running", "succeeded"], "gone"],
])("%s of %o, pinned %s", (chosen, statuses, pinned) => {
  expect(pickCurrentWorkflowRun(runs(...statuses), pinned)?.status).toBe(chosen);
});

test("a request is followed once, when its run is there; only what isn't current is pinned", () => {
  const start = changeRunView(readPanelView("/work/app", "ses_new"), "running", {
    isOpen: false,
    expanded: { a: true },
  });
  const open = (id: number, runID: string, view = start) =>
    applyOpenWorkflowRequest(view, { id, runID }, runs("running", "succeeded"));
  expect(open(1, "gone")).toBe(start);
  const current = open(2, "running");
  expect(current).toMatchObject({
    pinnedRunID: undefined,
    lastRequestID: 2,
    runs: { running: { isOpen: true, expanded: {} } },
  });
  expect(open(2, "succeeded", current)).toBe(current);
  expect(open(3, "succeeded", current).pinnedRunID).toBe("succeeded");
});

test("the panel remembers 64 sessions", () => {
  const view = { ...readPanelView("/work/app", "first"), scrollTop: 5 };
  for (const id of ["first", "second"]) rememberPanelView("/work/app", id, view);
  for (let count = 0; count < 62; count += 1) rememberPanelView("/work/app", `ses_${count}`, view);
  rememberPanelView("/work/app", "first", view);
  rememberPanelView("/work/app", "last", view);
  expect(["first", "second", "last"].map((id) => readPanelView("/work/app", id).scrollTop)).toEqual([5, 0, 5]);
});
