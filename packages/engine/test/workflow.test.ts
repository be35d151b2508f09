import type { SessionInfo } from "@ostrel/protocol/engine";
import {
  validateWorkflowActivitySummary,
  validateWorkflowArtifact,
  validateWorkflowRunSnapshot,
  validateWorkflowSnapshotEvent,
  type WorkflowRun,
} from "@ostrel/protocol/workflow";
import { expect, onTestFinished, test } from "vitest";
import { startEngine } from "./standin";
import { makeFolder } from "./workspace";

test("a typed workflow waits at its second step for a retry, then reports", async () => {
  const engine = await startEngine();
  onTestFinished(() => engine.stop());
  const directory = makeFolder({ "a.txt": "" });
  const events = await engine.events();
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "工作流" }] } });

  const { runID } = await events.next("workflow.started");
  const read = async () => validateWorkflowRunSnapshot(await engine.request("GET", `/workflow/${runID}`));
  await expect.poll(async () => (await read()).status).toBe("failed");
  const failed = await read();
  expect(failed.nodes.map((node) => node.status)).toEqual(["succeeded", "failed", "pending"]);

  const command = (commandID: string, expectedRevision: number) =>
    engine.request<WorkflowRun>("POST", `/workflow/${runID}/command`, {
      body: { command: { type: "retry", nodeID: "step-2", runID, commandID, expectedRevision } },
    });
  await expect(command("early", failed.revision - 1)).rejects.toThrow(/^409/);
  await command("retry", failed.revision);
  await command("retry", failed.revision);
  await expect.poll(async () => (await read()).status).toBe("succeeded");
  const done = await read();
  expect(done.nodes.map((node) => node.attempts.length)).toEqual([1, 2, 1]);

  const { events: history } = await engine.request<{ events: unknown[] }>("GET", `/workflow/${runID}/history?after=2`);
  expect(history.map((event) => validateWorkflowSnapshotEvent(event).revision)).toEqual(
    Array.from({ length: done.revision - 2 }, (_, index) => index + 3),
  );
  const artifactID = done.deliveries[0]?.artifactID ?? "";
  const artifact = await engine.request("GET", `/workflow/${runID}/artifact/${artifactID}`);
  expect(validateWorkflowArtifact(artifact, runID, artifactID).content).toContain("listed");
  const summary = await engine.request("GET", "/workflow/activity?limit=256", { directory });
  expect(validateWorkflowActivitySummary(summary, directory).runs).toMatchObject([{ id: runID, status: "succeeded" }]);
  await events.next(
    "message.part.updated",
    ({ part }) =>
      part.type === "text" && part.text.startsWith(`<!-- orvane-workflow-report:${runID}:${done.revision} -->\n`),
  );
});
