import type { WorkflowArtifact } from "@ostrel/protocol/workflow";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { expandNode, RUN, workflowNode, workflowRun } from "../../../test/workflowRuns";
import { setLocale } from "../../i18n/translate";
import type { WorkflowConnection } from "../model/connection";
import { WorkflowDeliveryDialog } from "./WorkflowDeliveryDialog";
import { WorkflowSteps } from "./WorkflowSteps";

beforeEach(() => {
  setLocale("en");
});

const ARTIFACT: WorkflowArtifact = {
  id: "result",
  runID: RUN,
  nodeID: "Plan",
  format: "json",
  content: '{"tide":"high"}',
  createdAt: 1,
};

function open() {
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  return (view: ReactNode) => root.render(view);
}

test("an open report stays as it is when the connection comes back", async () => {
  const show = open();
  const delivery = { id: "d", kind: "final", title: "Plan", nodeID: "Plan", artifactID: "result" } as const;
  let count = 0;
  const readArtifact = async () => {
    count += 1;
    return ARTIFACT;
  };
  const view = (connection: WorkflowConnection) => (
    <WorkflowDeliveryDialog
      run={workflowRun(1)}
      delivery={{ ...delivery, planVersion: 1, createdAt: 1 }}
      kindLabel=""
      readArtifact={readArtifact}
      connection={connection}
      onClose={() => {}}
    />
  );
  show(view("synced"));
  const report = page.getByText('"tide"');
  await expect.element(report).toBeVisible();
  const text = report.element();
  show(view("disconnected"));
  await expect.element(report).toBeVisible();
  show(view("synced"));
  await expect.element(report).toBeVisible();
  expect([report.element() === text, count]).toEqual([true, 1]);
});

test("an expansion opens and closes, and keeps what is open within", async () => {
  const show = open();
  const nodes = [
    expandNode("Each gauge", "waiting", ["Each hour"]),
    expandNode("Each hour", "waiting", ["Noon", "later"], { parentID: "Each gauge" }),
    workflowNode("Noon", "running", { parentID: "Each hour" }),
  ];
  const nothing = () => {};
  show(
    <WorkflowSteps
      run={workflowRun(1, { nodes })}
      connection="synced"
      pending={false}
      onOpenChild={nothing}
      onRetry={nothing}
    />,
  );
  const noon = page.getByText("Noon").last();
  const toggle = (name: RegExp) => page.getByRole("button", { name }).click();
  await expect.element(noon).toBeVisible();
  await expect.element(page.getByText("1 subtask not yet loaded")).toBeVisible();
  await toggle(/Each hour/);
  await expect.element(noon).not.toBeVisible();
  await toggle(/Each gauge/);
  await toggle(/Each gauge/);
  await expect.element(page.getByRole("button", { name: /Each hour/ })).toHaveAttribute("aria-expanded", "false");
  await toggle(/Each hour/);
  await expect.element(noon).toBeVisible();
});
