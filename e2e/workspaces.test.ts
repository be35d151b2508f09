import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, newUser, openFirstProject, sendPrompt, type User } from "./application";

let user: User;
let app: Application;

beforeEach(async () => {
  user = newUser();
  app = await user.start();
});
afterEach(async () => {
  await app.stop();
  user.remove();
});

const shownDirectory = (page: Page) =>
  page.locator('[role="tab"][data-dir][aria-selected="true"]').getAttribute("data-dir");

test("a goal reached in one window is marked in the other, and a move into a worktree leaves the other alone", async () => {
  const directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  const first = await openFirstProject(app, directory);
  await sendPrompt(first, "read README.md");
  await first.getByText("That is").first().waitFor();
  await first.getByTestId("session-menu").click();
  await first.getByRole("menuitem", { name: "在新窗口" }).click();
  const second = await app.window(1);
  await second.getByText("That is").first().waitFor();

  await sendPrompt(first, "/goal Know the project");
  await first.getByTestId("goal-bar").waitFor();
  await sendPrompt(first, "read README.md");
  for (const page of [first, second]) await page.getByTestId("goal-completion-status").waitFor();

  const menu = second.getByTestId("composer-environment-trigger");
  if (!(await menu.isVisible())) await second.getByTestId("tb-toggle-output").click();
  await menu.click();
  await second.getByTestId("composer-environment-create").click();
  await expect.poll(() => shownDirectory(second)).not.toBe(directory);
  expect(await app.engine("GET", "/experimental/worktree", { directory })).toEqual([await shownDirectory(second)]);
  await sendPrompt(second, "read README.md");
  await second.getByText("That is").first().waitFor();

  expect(await shownDirectory(first)).toBe(directory);
  await first.getByTestId("goal-completion-status").waitFor();
});

test("a folder that is too broad for a workspace is pointed out", async () => {
  const page = await openFirstProject(app, join(user.folder, "home"));
  const notice = page.getByTestId("workspace-scope-notice");
  await notice.getByTestId("workspace-scope-dismiss").click();
  await notice.waitFor({ state: "detached" });
});
