import type { WorkflowArtifact } from "@ostrel/protocol/workflow";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { RUN, workflowAttempts, workflowNode, workflowRun } from "../../../test/workflowRuns";
import { setLocale } from "../../i18n/translate";
import type { WorkflowConnection } from "../model/connection";
import { WorkflowDeliveryDialog } from "./WorkflowDeliveryDialog";
import { WorkflowStepRow } from "./WorkflowStepRow";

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
  metadata: { changedFiles: ["tide.ts"] },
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

test("who reads a report goes on when the connection comes back", async () => {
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

test("the evidence of an attempt goes with it", async () => {
  const show = open();
  const readArtifact = async () => ARTIFACT;
  const row = (fields: Parameters<typeof workflowNode>[2], status: "succeeded" | "running") => (
    <ul>
      <WorkflowStepRow
        run={workflowRun(1)}
        node={workflowNode("Plan", status, fields)}
        connection="synced"
        readArtifact={readArtifact}
        pending={false}
        relationsExpanded={{}}
        onRelationsToggle={() => {}}
        onOpenChild={() => {}}
        onRetry={() => {}}
      />
    </ul>
  );
  show(row({ artifactID: "result" }, "succeeded"));
  const evidence = page.getByText(/1 file/);
  await expect.element(evidence).toBeVisible();
  show(row({ attempts: workflowAttempts(1, { status: "running" }) }, "running"));
  await expect.element(evidence).not.toBeInTheDocument();
});
