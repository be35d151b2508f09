import type { SessionInfo } from "@ostrel/protocol/engine";
import {
  validateWorkflowActivitySummary,
  validateWorkflowArtifact,
  validateWorkflowRunSnapshot,
  validateWorkflowSnapshotEvent,
  type WorkflowRun,
} from "@ostrel/protocol/workflow";
import { expect, onTestFinished, test } from "vitest";
import type { Step } from "../src/steps";
import { startEngine } from "./standin";
import { makeFolder } from "./workspace";

test("a typed workflow waits at its second step for a retry, then reports; more steps take it up again", async () => {
  const engine = await startEngine();
  onTestFinished(() => engine.stop());
  const directory = makeFolder({ "a.txt": "" });
  const events = await engine.events();
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "工作流" }] } });

  const { runID } = await events.next("workflow.started");
  const read = async () => validateWorkflowRunSnapshot(await engine.request("GET", `/workflow/${runID}`));
  expect((await read()).nodes.map((node) => node.status)).toEqual(["running", "running", "pending"]);
  await expect.poll(async () => (await read()).status).toBe("failed");
  const failed = await read();
  expect(failed.nodes.map((node) => node.status)).toEqual(["succeeded", "failed", "pending"]);
  expect(failed.reason).toBe("Request timed out.");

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

  const add = [{ id: "more", title: "More", kind: "agent", prompt: "hello" }];
  await engine.request("POST", `/workflow/${runID}/command`, {
    body: {
      command: {
        type: "plan.revise",
        reason: "One more",
        add,
        requirements: "Be brief.",
        runID,
        commandID: "revise",
        expectedRevision: done.revision,
      },
    },
  });
  await expect.poll(async () => (await read()).nodes.at(-1)?.status).toBe("succeeded");
  const { status, nodes } = await read();
  expect(status).toBe("succeeded");
  const child = nodes.at(-1)?.attempts[0]?.childSessionID;
  expect(JSON.stringify(await engine.request("GET", `/session/${child}/message`))).toContain("Be brief.");
});

test("a step whose agent asks for a permission says so until it is answered", async () => {
  const engine = await startEngine();
  onTestFinished(() => engine.stop());
  const directory = makeFolder({ "a.txt": "text" });
  const events = await engine.events();
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  const steps = [{ tool: "read", input: { filePath: "a.txt" }, ask: true }, { wait: 30_000 }];
  await engine.steps([{ workflow: { title: "One", nodes: [{ title: "Read", steps }] } }]);
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "go" }] } });
  const { runID } = await events.next("workflow.started");
  const phase = async () =>
    validateWorkflowRunSnapshot(await engine.request("GET", `/workflow/${runID}`)).nodes[0]?.activity?.phase;
  const { id: requestID } = await events.next("permission.asked");
  expect(await phase()).toBe("awaiting-approval");
  await engine.request("POST", `/permission/${requestID}/reply`, { body: { reply: "once" } });
  await expect.poll(phase).toBe("working");
});

test("an expansion makes a step for each entry of a result, and results come with what backs them", async () => {
  const engine = await startEngine();
  onTestFinished(() => engine.stop());
  const events = await engine.events();
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory: makeFolder({}), body: {} });
  const template = { title: "Check", prompt: "Check it" };
  const areas = (text: string) => ({ title: "Find", steps: [{ say: text }], spec: { format: "json", deliver: true } });
  const check = {
    title: "Check all",
    steps: [
      { tool: "write", input: { filePath: "a.txt", content: "a" }, ask: false },
      { tool: "bash", input: { command: "exit 3" }, ask: false },
    ],
    expand: { source: "step-1", key: "areas", template },
  };
  const play = async (text: string) => {
    const from = events.all.length;
    await engine.steps([{ workflow: { title: "Areas", nodes: [areas(text), check] } }] as Step[]);
    await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "go" }] } });
    const { runID } = await events.next("workflow.started", undefined, from);
    const read = async () => validateWorkflowRunSnapshot(await engine.request("GET", `/workflow/${runID}`));
    await expect.poll(async () => (await read()).status).toMatch(/succeeded|failed/);
    return read();
  };

  expect(await play("no list")).toMatchObject({ status: "failed", reason: "Invalid JSON output" });
  const { nodes, deliveries, id: runID } = await play('{"areas": ["Tides", "Moon"]}');
  expect(nodes.map(({ id, status, parentID }) => [id, status, parentID])).toEqual([
    ["step-1", "succeeded", undefined],
    ["step-2", "succeeded", undefined],
    ["step-2-1", "succeeded", "step-2"],
    ["step-2-2", "succeeded", "step-2"],
  ]);
  expect(deliveries.map(({ kind, nodeID }) => [kind, nodeID])).toEqual([
    ["stage", "step-1"],
    ["final", expect.stringMatching(/^step-2-[12]$/)], // whichever ended last
  ]);
  const results = nodes.slice(-2).map(async ({ artifactID = "" }) => {
    const artifact = await engine.request("GET", `/workflow/${runID}/artifact/${artifactID}`);
    return validateWorkflowArtifact(artifact, runID, artifactID).metadata;
  });
  // Both steps write the same text, so perhaps only one of them changes the file.
  expect(await Promise.all(results)).toContainEqual(
    expect.objectContaining({
      changedFiles: ["a.txt"],
      evidence: expect.objectContaining({ failedCommands: 1, freshness: "commands-after-edit" }),
    }),
  );
});
