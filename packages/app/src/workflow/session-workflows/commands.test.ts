import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { WorkflowCommand } from "@ostrel/protocol/workflow";
import { expect, test } from "vitest";
import { openTestWindow, startTestWorkspace } from "../../../test/sessionWindow";
import { createSessionWorkflowAdapter } from "./adapter";

const { engine, directory } = await startTestWorkspace();
type Step = Parameters<typeof engine.steps>[0][number];

/** A session with a run of three steps, the second of which fails at its first attempt. */
async function startRun() {
  const { runtime } = openTestWindow(engine);
  const { id: sessionID } = await runtime.actions.createSession(directory);
  const go = `go-${sessionID}`;
  const untilTold: Step = { tool: "bash", input: { command: `until [ -e ${go} ]; do sleep 0.05; done` }, ask: false };
  const fail: Step = { fail: { name: "UnknownError", data: { message: "No" } } };
  const step = (title: string, first?: Step) => ({
    title,
    steps: [...(first ? [first] : []), { say: `${title} done`, cps: 0 }],
  });
  await engine.steps(
    [{ workflow: { title: "Release", nodes: [step("Plan", untilTold), step("Check", fail), step("Sum up")] } }],
    sessionID,
  );
  const adapter = createSessionWorkflowAdapter(runtime.workflows, directory, sessionID);
  adapter.acquire();
  await runtime.actions.sendPrompt(directory, sessionID, { parts: [{ type: "text", text: "go" }] });
  const run = () => adapter.getSnapshot().runs[0];
  const reaches = (status: string) =>
    expect.poll(() => [run()?.status, adapter.getSnapshot().connection]).toEqual([status, "synced"]);
  await reaches("running");
  const runID = run()?.id ?? "";
  const statuses = () => run()?.nodes.map(({ status }) => status);
  return {
    adapter,
    run,
    runID,
    reaches,
    statuses,
    /** The first step runs until this is called. */
    endFirstStep: () => writeFileSync(join(directory, go), ""),
    send: (command: WorkflowCommand) => adapter.command(runID, command),
  };
}

test("a run is paused, changed, resumed, retried and read", async () => {
  const { adapter, send, run, runID, reaches, statuses, endFirstStep } = await startRun();
  await send({ type: "pause" });
  endFirstStep();
  await reaches("paused");
  expect(statuses()).toEqual(["succeeded", "pending", "pending"]);
  await send({ type: "requirements.append", text: "Name the units" });
  const add = [{ kind: "agent", id: "extra", title: "Publish", prompt: "help", dependencies: ["step-2"] }] as const;
  await send({ type: "plan.revise", reason: "Shorter", remove: ["step-3"], add });
  expect(run()).toMatchObject({ requirements: ["Name the units"], planVersion: 2, status: "paused" });

  await send({ type: "resume" });
  await reaches("failed");
  expect(statuses()).toEqual(["succeeded", "failed", "superseded", "pending"]);
  await send({ type: "retry", nodeID: "step-2" });
  await reaches("succeeded");
  expect(run()?.nodes[1]?.attempts).toHaveLength(2);

  const artifact = await adapter.readArtifact(runID, run()?.deliveries[0]?.artifactID ?? "");
  expect(artifact).toMatchObject({ runID, nodeID: "extra" });
  const history = await adapter.readHistory(runID);
  expect(history.find(({ kind }) => kind === "node.failed")).toMatchObject({ nodeTitle: "Check" });
  await expect(send({ type: "cancel" })).rejects.toMatchObject({ status: 400, message: "The workflow has ended" });
});

test("a run is stopped", async () => {
  const { send, reaches, statuses } = await startRun();
  await send({ type: "cancel" });
  await reaches("cancelled");
  expect(statuses()?.at(-1)).toBe("cancelled");
});

test("a command whose answer is lost is unknown, and counts once when it is sent again", async () => {
  const { adapter, send, run, runID } = await startRun();
  await send({ type: "pause" });
  await engine.rules([{ route: "POST /workflow/*/command", drop: "after", times: 1 }]);
  const append = { type: "requirements.append", text: "Only once" } as const;
  await expect(send(append)).rejects.toMatchObject({ commandUnknown: true });
  expect(adapter.getSnapshot().commandStates.get(runID)?.status).toBe("unknown");

  await expect(send({ type: "resume" })).rejects.toThrow(/^Confirm or retry the previous/);
  await adapter.retryCommand(runID);
  expect(adapter.getSnapshot().commandStates.get(runID)?.status).toBe("succeeded");
  expect(run()?.requirements).toEqual(["Only once"]);
  await expect(adapter.retryCommand(runID)).rejects.toThrow("There is no unconfirmed Workflow command to retry");
});
