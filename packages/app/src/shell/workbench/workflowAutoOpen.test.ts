import { createEmitter } from "@ostrel/protocol/collections";
import type { WorkflowRunSummary } from "@ostrel/protocol/workflow";
import { expect, test } from "vitest";
import { createIdleWorkflowController } from "../../../test/idleWorkflows";
import { testWindow } from "../../../test/shellWindow";
import { latestRequest } from "../../context-panel/panel/requests";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { createWorkbench } from "./workbench";
import { startWorkflowAutoOpen } from "./workflowAutoOpen";

const run = (id: string, createdAt: number, status: WorkflowRunSummary["status"] = "running") =>
  ({ id, directory: "/a", sessionID: "ses_a1", status, createdAt, updatedAt: createdAt }) as WorkflowRunSummary;

async function watch(options: { readonly isBlocked?: boolean; readonly rightOpen?: boolean } = {}) {
  const window = testWindow({
    hash: "#/p/%2Fa/t/ses_a1",
    storage: { "ostrel.workspaces": ["/a"] },
    sessions: { "/a": ["ses_a1"] },
  });
  await window.settle();
  const changes = createEmitter();
  let activity: WorkspaceWorkflowActivity = { status: "ready", runs: [], truncated: false };
  const workflows = {
    ...createIdleWorkflowController(),
    getWorkspaceSnapshot: () => activity,
    subscribeActivity: changes.on,
  };
  const { navigation } = window.mounted;
  const context = { ...window.mounted.context, runtime: { ...window.mounted.context.runtime, workflows } };
  const workbench = createWorkbench(context, navigation);
  if (options.rightOpen) workbench.openRight();
  startWorkflowAutoOpen(context, workbench, { isBlocked: () => options.isBlocked === true, preload: async () => {} });
  return {
    workbench,
    async report(runs: readonly WorkflowRunSummary[], truncated = false) {
      activity = { status: "ready", runs, truncated };
      changes.emit();
      await window.settle();
      return latestRequest(workbench.state.getSnapshot().requests, "workflow")?.runID;
    },
  };
}

test("the newest running workflow opens once", async () => {
  const { workbench, report } = await watch();
  expect(await report([run("old", 1), run("cut", 2)], true)).toBeUndefined();
  expect(await report([run("done", 3, "succeeded"), run("old", 1), run("new", 2)])).toBe("new");
  expect(workbench.state.getSnapshot().rightOpen).toBe(true);
  workbench.closeRight();
  await report([run("next", 4)]);
  expect(workbench.state.getSnapshot().rightOpen).toBe(false);
});

test("a user who is busy with something else isn't disturbed, now or later", async () => {
  for (const options of [{ isBlocked: true }, { rightOpen: true }]) {
    const { report } = await watch(options);
    expect(await report([run("a", 1)])).toBeUndefined();
    expect(await report([run("a", 1), run("b", 2)])).toBeUndefined();
  }
});
