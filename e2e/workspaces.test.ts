import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, newUser, type User } from "./application";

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

async function openFolder(directory: string, name: string): Promise<Page> {
  const page = await app.window();
  await app.run.shell.answer([directory]);
  await page.getByTestId("workspace-empty-add").click();
  await page.getByRole("button", { name, exact: true }).click();
  return page;
}

async function send(page: Page, text: string): Promise<void> {
  await page.getByRole("textbox").click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

const shownDirectory = (page: Page) =>
  page.locator('[role="tab"][data-dir][aria-selected="true"]').getAttribute("data-dir");

test("a goal reached in one window is marked in the other, and a move into a worktree leaves the other alone", async () => {
  const directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  const first = await openFolder(directory, "tidewatch");
  await send(first, "read README.md");
  await first.getByText("That is").first().waitFor();
  await first.getByTestId("session-menu").click();
  await first.getByRole("menuitem", { name: "在新窗口" }).click();
  const second = await app.window(1);
  await second.getByText("That is").first().waitFor();

  await send(first, "/goal Know the project");
  await first.getByTestId("goal-bar").waitFor();
  await send(first, "read README.md");
  for (const page of [first, second]) await page.getByTestId("goal-completion-status").waitFor();

  const menu = second.getByTestId("composer-environment-trigger");
  if (!(await menu.isVisible())) await second.getByTestId("tb-toggle-output").click();
  await menu.click();
  await second.getByTestId("composer-environment-create").click();
  await expect.poll(() => shownDirectory(second)).not.toBe(directory);
  expect(await app.engine("GET", "/experimental/worktree", { directory })).toEqual([await shownDirectory(second)]);
  await send(second, "read README.md");
  await second.getByText("That is").first().waitFor();

  expect(await shownDirectory(first)).toBe(directory);
  await first.getByTestId("goal-completion-status").waitFor();
});

test("a folder that is too broad for a workspace is pointed out", async () => {
  const page = await openFolder(join(user.folder, "home"), "home");
  const notice = page.getByTestId("workspace-scope-notice");
  await notice.getByTestId("workspace-scope-dismiss").click();
  await notice.waitFor({ state: "detached" });
});
