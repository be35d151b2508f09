import { afterAll, test } from "vitest";
import { newUser, openFirstProject, sendPrompt } from "./application";

const user = newUser();
afterAll(() => user.remove());

test("a workflow is watched, retried where it failed, and its report read", { timeout: 120_000 }, async () => {
  const directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  const app = await user.start();
  const page = await openFirstProject(app, directory);
  await sendPrompt(page, "workflow");
  await page.getByTestId("workflow-chat-open").first().click();

  const panel = page.getByTestId("workflow-panel");
  const shows = (status: string) =>
    panel.locator(`[data-testid="workflow-run"][data-status="${status}"]`).waitFor({ timeout: 60_000 });
  await shows("failed");
  await panel.getByTestId("workflow-retry-step").first().click();
  await shows("succeeded");
  await panel.getByRole("tab").last().click();
  const reports = panel.getByTestId("workflow-reports").getByRole("button");
  await reports.first().click();
  await reports.filter({ hasText: "Write the summary" }).click();
  await page.getByTestId("workflow-delivery").getByText("The project is listed and checked.").waitFor();
  await app.stop();
});
