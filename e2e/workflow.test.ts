import { expect, onTestFinished, test } from "vitest";
import { newUser, openFirstProject, sendPrompt } from "./application";

async function begin() {
  const user = newUser();
  const app = await user.start();
  onTestFinished(async () => {
    await app.stop();
    user.remove();
  });
  const directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  return { app, directory, page: await openFirstProject(app, directory) };
}

test("a workflow is watched, retried where it failed, and its report read", async () => {
  const { page } = await begin();
  await sendPrompt(page, "workflow");
  await page.getByTestId("workflow-chat-open").first().click();

  const panel = page.getByTestId("workflow-panel");
  const shows = (status: string) => panel.locator(`[data-testid="workflow-run"][data-status="${status}"]`).waitFor();
  await shows("failed");
  await panel.getByTestId("workflow-retry-step").first().click();
  await shows("succeeded");
  await panel.getByRole("tab").last().click();
  const reports = panel.getByTestId("workflow-reports").getByRole("button");
  await reports.first().click();
  await reports.filter({ hasText: "Write the summary" }).click();
  await page.getByTestId("workflow-delivery").getByText("The project is listed and checked.").waitFor();
});

test("an expansion grows while a report is read, and a lost event is made up for", async () => {
  const { app, directory, page } = await begin();
  const areas = {
    title: "Find the areas",
    steps: [{ say: '{"areas": ["Tides", "Moon"]}' }],
    spec: { format: "json", deliver: true },
  };
  const checks = {
    title: "Check the areas",
    steps: [{ tool: "bash", input: { command: "exit 1" }, ask: true }],
    expand: { source: "step-1", key: "areas", template: { title: "Check", prompt: "Check it" } },
  };
  const workflow = { title: "Areas", nodes: [areas, checks] };
  await app.engine("POST", "/test/steps", { body: { steps: [{ workflow }] } });
  await sendPrompt(page, "Check every area");
  await page.getByTestId("workflow-chat-open").first().click();

  const panel = page.getByTestId("workflow-panel");
  // Both wait for the user, so that nothing moves under the pointer.
  await panel.getByText("等待授权").nth(1).waitFor();
  await panel.getByRole("tab").last().click();
  const reports = panel.getByTestId("workflow-reports").getByRole("button");
  await reports.first().click();
  await reports.filter({ hasText: "Find the areas" }).click();
  const report = page.getByTestId("workflow-delivery");
  await report.locator("pre", { hasText: '"Tides"' }).waitFor();
  await app.engine("POST", "/test/workflow", { body: { lose: 1 } });
  for (const { id } of (await app.engine("GET", "/permission", { directory })) as { id: string }[]) {
    await app.engine("POST", `/permission/${id}/reply`, { body: { reply: "once" } });
  }
  await panel.locator('[data-testid="workflow-run"][data-status="succeeded"]').waitFor({ state: "attached" });
  expect(await report.isVisible()).toBe(true);

  await page.keyboard.press("Escape");
  await panel.locator('[data-group="ended"]').getByRole("button").first().click();
  await panel.getByTestId("workflow-step").nth(2).waitFor();
});
