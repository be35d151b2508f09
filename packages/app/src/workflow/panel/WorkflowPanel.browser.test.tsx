import { systemTimers } from "@ostrel/protocol/async";
import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { TestWindow } from "../../../test/TestWindow";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { type EngineAnswer, testEngine, testStream } from "../../../test/engine";
import { createThreadWorld } from "../../../test/thread";
import { DIRECTORY, RUN, SESSION, workflowNode, workflowRun } from "../../../test/workflowRuns";
import { setLocale } from "../../i18n/translate";
import { createWorkflowController } from "../client/controller";
import { WorkflowPanel } from "./WorkflowPanel";

const COMMAND = `/workflow/${RUN}/command`;
const button = (name: string | RegExp) => page.getByRole("button", { name });

beforeEach(() => {
  setLocale("en");
});

/** The panel beside an engine that says what a test wants. */
async function open(runs: readonly WorkflowRun[], ...answers: readonly EngineAnswer[]) {
  const stream = testStream();
  const engine = testEngine(
    [
      ...answers,
      { get: "/workflow/activity", reply: { protocolVersion: 1, runs: [] } },
      { get: "/workflow", reply: { runs } },
      { get: "/workflow/*/events", stream },
      { get: "/workflow/*", reply: ({ path }: { path: string }) => runs.find(({ id }) => path.endsWith(id)) },
    ],
    systemTimers,
  );
  const world = createThreadWorld({ entries: [] });
  const workflows = createWorkflowController(engine);
  const place = document.createElement("div");
  place.style.cssText = "width:400px;height:500px";
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    workflows.dispose();
    world.dispose();
  });
  const runtime = { ...world.runtime, workflows };
  const show = (active: boolean) =>
    root.render(
      <TestWindow runtime={runtime} directory={DIRECTORY}>
        <WorkflowPanel active={active} sessionID={SESSION} onOpenChild={() => {}} />
      </TestWindow>,
    );
  show(true);
  await expect.poll(() => stream.connections).toBe(1);
  const [{ revision } = workflowRun(0)] = runs;
  stream.send({ protocolVersion: 1, type: "workflow.heartbeat", headRevision: revision });
  const sent = () => engine.requests.filter(({ path }) => path === COMMAND).map(({ body }) => body);
  return { engine, sent, show };
}

const running = workflowRun(4, { nodes: [workflowNode("Plan", "running"), workflowNode("Sum up")] });

test("a command whose outcome isn't known is never shown as done", async () => {
  const { engine, sent } = await open([running], { post: COMMAND, cut: "before", times: 1 });
  await button("Pause scheduling").click();
  await expect.element(page.getByTestId("workflow-command-unknown")).toBeVisible();
  await expect.element(button("Pause scheduling")).toBeDisabled();
  await expect.element(button("Stop workflow")).toBeDisabled();
  expect(document.querySelector('[data-testid="workflow-command-error"]')).toBeNull();

  engine.answer({ post: COMMAND, reply: { ...running, revision: 5, status: "pausing" } });
  await button("Check and retry").click();
  await expect.element(button("Resume workflow")).toBeEnabled();
  expect(document.querySelector('[data-testid="workflow-command-unknown"]')).toBeNull();
  const [first, second] = sent();
  expect(second).toEqual(first);
});

test("a run that was paused by key is resumed with the same key", async () => {
  const { sent } = await open([running], {
    post: COMMAND,
    reply: ({ body }: { body?: unknown }) =>
      JSON.stringify(body).includes('"pause"')
        ? { ...running, revision: 5, status: "paused" }
        : { ...running, revision: 6 },
  });
  await expect.element(button("Pause scheduling")).toBeEnabled();
  button("Pause scheduling").element().focus();
  await userEvent.keyboard("{Enter}");
  await expect.element(button("Resume workflow")).toBeEnabled();
  await userEvent.keyboard("{Enter}");
  await expect.element(button("Pause scheduling")).toHaveFocus();
  expect(sent()).toMatchObject([{ command: { type: "pause" } }, { command: { type: "resume" } }]);
});

test("the details of the steps are shown without their results", async () => {
  const { engine } = await open([
    workflowRun(4, { nodes: [workflowNode("Plan", "succeeded", { artifactID: "a" }), workflowNode("Sum up")] }),
  ]);
  await page.getByRole("tab", { name: "Execution details" }).click();
  await button(/Completed/).click();
  await expect.element(page.getByTestId("workflow-step").nth(1)).toBeVisible();
  expect(engine.requests.filter(({ path }) => path.includes("/artifact/"))).toEqual([]);
});

test("a run is stopped only after a confirmation, and a refusal is shown in the same dialog", async () => {
  const { engine, sent } = await open([running], { post: COMMAND, status: 400, reply: { message: "Not now" } });
  await button("Stop workflow").click();
  const dialog = page.getByRole("dialog");
  await expect.element(dialog.getByRole("button", { name: "Keep viewing" })).toHaveFocus();
  expect(sent()).toEqual([]);
  await page.getByTestId("workflow-cancel-confirm").click();
  await expect.element(dialog.getByRole("alert")).toHaveTextContent("Not now");

  engine.answer({ post: COMMAND, reply: { ...running, revision: 5, status: "cancelled" } });
  await page.getByTestId("workflow-cancel-confirm").click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(sent()).toMatchObject([{ command: { type: "cancel" } }, { command: { type: "cancel" } }]);
});

test("what was written to adjust a run stays until it was carried out", async () => {
  const { engine, show } = await open([running], { post: COMMAND, cut: "before", times: 1 });
  const field = page.getByRole("textbox", { name: "Next-run requirements" });
  await button("Adjust workflow").click();
  await field.fill("Name the units");
  // The agent opens another tab of the panel.
  show(false);
  await expect.element(field).not.toBeInTheDocument();
  show(true);
  await button("Adjust workflow").click();
  await expect.element(field).toHaveValue("Name the units");

  await page.getByTestId("workflow-edit-submit").click();
  engine.answer({ post: COMMAND, status: 409, reply: { message: "The workflow has moved on" }, times: 1 });
  await button("Check and retry").click();
  await button("Adjust workflow").click();
  await expect.element(field).toHaveValue("Name the units");
  engine.answer({ post: COMMAND, reply: { ...running, revision: 5 } });
  await page.getByTestId("workflow-edit-submit").click();
  await expect.element(field).not.toBeInTheDocument();
  await button("Adjust workflow").click();
  await expect.element(field).toHaveValue("");

  // Escape may be pressed by mistake: the text is kept. "Cancel" drops it.
  await field.fill("Name the tides");
  await userEvent.keyboard("{Escape}");
  await button("Adjust workflow").click();
  await expect.element(field).toHaveValue("Name the tides");
  await button("Cancel").click();
  await button("Adjust workflow").click();
  await expect.element(field).toHaveValue("");
});

test("a requirement is written on when the last step begins that could have followed it", async () => {
  const { engine } = await open([running]);
  await button("Adjust workflow").click();
  await userEvent.keyboard("Name the ");
  const nodes = running.nodes.map((node) => ({ ...node, status: "running" }));
  engine.answer({ get: "/workflow", reply: { runs: [{ ...running, revision: 5, nodes }] } });
  (button("Refresh").element() as HTMLElement).click();
  const field = page.getByRole("textbox", { name: "Plan requirements (optional)" });
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard("units");
  await expect.element(field).toHaveValue("Name the units");
});

test("the keyboard switches between the runs, and leads back to the current one", async () => {
  const ended = workflowRun(9, { id: "run_2", title: "Earlier", status: "succeeded", createdAt: 5 });
  await open([running, ended]);
  await expect.element(page.getByTestId("workflow-run")).toHaveAttribute("data-run-id", RUN);
  button("Switch workflow").element().focus();
  await userEvent.keyboard("{ArrowDown}");
  await expect.element(page.getByRole("menuitemradio", { name: "Release, In progress" })).toHaveFocus();
  await userEvent.keyboard("{ArrowUp}{Enter}");
  await expect.element(page.getByTestId("workflow-run")).toHaveAttribute("data-run-id", "run_2");
  await button("Return to current work").click();
  await expect.element(page.getByTestId("workflow-run")).toHaveAttribute("data-run-id", RUN);
});
