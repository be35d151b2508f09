import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, git, newUser, openFirstProject, type User } from "./application";

let user: User;
let running: Application | undefined;

beforeEach(() => {
  user = newUser();
});
afterEach(async () => {
  await running?.stop();
  running = undefined;
  user.remove();
});

async function openProject(directory: string): Promise<Page> {
  running = await user.start();
  return openFirstProject(running, directory);
}

const openChanges = (page: Page) =>
  page.evaluate(() => window.dispatchEvent(new CustomEvent("ostrel:open-diff", { detail: { scope: "uncommitted" } })));

test("what is ticked is committed, and nothing is thrown away without a question", async () => {
  const directory = user.project("tidewatch", { "a.ts": "let a = 1;\n", "b.ts": "let b = 1;\n" });
  const path = (name: string) => join(directory, name);
  const page = await openProject(directory);
  writeFileSync(path("a.ts"), "let a = 2;\n");
  writeFileSync(path("b.ts"), "let b = 2;\n");
  writeFileSync(path("new.ts"), "let n = 1;\n");
  // Staged by somebody else, and not ticked here.
  git(directory, "add", "b.ts");
  await openChanges(page);
  await page.getByText("let a = 2;").waitFor();
  await page.getByRole("button", { name: "显示文件列表" }).click();
  await page.getByRole("button", { name: "选择或取消选择文件 b.ts" }).click();
  await page.getByTestId("commit-message").fill("Raise a");
  await page.getByTestId("commit-message").press("Enter");
  await page.getByText(/^已提交 [0-9a-f]{40}$/).waitFor();
  expect(git(directory, "show", "--format=%s", "--name-only").trim().split("\n")).toEqual([
    "Raise a",
    "",
    "a.ts",
    "new.ts",
  ]);
  await page.getByText("let a = 2;").waitFor({ state: "detached" });
  await page.getByText("let b = 2;").waitFor();

  writeFileSync(path("draft.txt"), "only here\n");
  await openChanges(page);
  await page.getByText("only here").waitFor();
  await page.getByTestId("discard-all").click();
  expect(await page.getByRole("group", { name: "确定丢弃所有未提交改动吗？" }).textContent()).toContain("2 个文件");
  await page.keyboard.press("Escape");
  expect(readFileSync(path("b.ts"), "utf8")).toBe("let b = 2;\n");
  await page.getByTestId("discard-all").click();
  await page.getByTestId("discard-confirm").click();
  await page.getByText("没有改动").waitFor();
  expect(existsSync(path("draft.txt"))).toBe(false);
  expect(git(directory, "status", "--porcelain")).toBe("");
});
