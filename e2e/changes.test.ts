import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type Application,
  git,
  newUser,
  openFirstProject,
  openProject as openFromHome,
  sendPrompt,
  type User,
} from "./application";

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
  // Staged outside of the application and unticked below, so it must not be committed.
  git(directory, "add", "b.ts");
  await openChanges(page);
  await page.getByText("let a = 2;").waitFor();
  await page.getByRole("button", { name: "显示文件列表" }).click();
  await page.getByRole("button", { name: "选择或取消选择文件 b.ts" }).click();
  await page.getByTestId("commit-message").fill("Raise a");
  // As after a restart of the engine.
  await page.reload();
  await page.getByTestId("composer-input").waitFor();
  await openChanges(page);
  await page.getByText("let a = 2;").waitFor();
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
  // The second press is meant for the first button.
  await page.getByTestId("discard-all").press("Enter");
  await page.keyboard.press("Enter");
  expect(await page.getByRole("group", { name: "确定丢弃所有未提交改动吗？" }).textContent()).toContain(
    "2 个文件，其中 1 个将被删除",
  );
  await page.keyboard.press("Escape");
  expect(readFileSync(path("b.ts"), "utf8")).toBe("let b = 2;\n");
  await page.getByTestId("discard-all").click();
  await page.getByTestId("discard-confirm").click();
  await page.getByText("没有改动").waitFor();
  expect(existsSync(path("draft.txt"))).toBe(false);
  expect(git(directory, "status", "--porcelain")).toBe("");

  writeFileSync(path("b.ts"), "let b = 3;\n");
  await openChanges(page);
  await page.getByText("1 个文件未勾选：b.ts").waitFor();
});

const ODD_NAMES = [
  " lead.txt",
  "lead.txt",
  "trail ",
  "a\\b.txt",
  "a/b.txt",
  'quote".txt',
  "line\nbreak.txt",
  "中文 é.txt",
  "-n",
  ":(top)*",
  "*.txt",
  "  ",
];

test("files with odd names are shown, committed and discarded under exactly these names", async () => {
  const directory = user.project("tidewatch", Object.fromEntries(ODD_NAMES.map((name) => [name, "before\n"])));
  const names = (...args: string[]) =>
    git(directory, ...args, "-z")
      .split("\0")
      .filter(Boolean)
      .sort();
  // Changes are those of the whole repository, wherever in it the project begins.
  mkdirSync(join(directory, "part"));
  const page = await openProject(join(directory, "part"));
  for (const name of ODD_NAMES) writeFileSync(join(directory, name), `after ${JSON.stringify(name)}\n`);
  renameSync(join(directory, "trail "), join(directory, " moved"));
  await openChanges(page);
  await page.getByRole("button", { name: "显示文件列表" }).click();
  await page.getByTestId("review-tree-file").nth(ODD_NAMES.length).waitFor();
  const inSelector = (name: string) => [...name].map((sign) => `\\${sign.codePointAt(0)?.toString(16)} `).join("");
  const row = (name: string) => page.locator(`[data-tree-file="${inSelector(name)}"]`);
  for (const name of ODD_NAMES.filter((each) => each !== "trail ")) {
    await row(name).click();
    await page.getByText(`after ${JSON.stringify(name)}`, { exact: true }).waitFor();
  }
  // What is unticked stays, also beside names that look the same or match it as a pattern.
  const unticked = ["lead.txt", "a/b.txt", 'quote".txt'];
  for (const name of unticked) await row(name).locator(".check").click();
  await page.getByTestId("commit-message").fill("Odd");
  await page.getByTestId("commit").click();
  await page.getByText(/^已提交 [0-9a-f]{40}$/).waitFor();
  expect(names("diff", "--name-only")).toEqual([...unticked].sort());
  await expect.poll(() => page.getByTestId("review-tree-file").count()).toBe(unticked.length);

  for (const name of ODD_NAMES) if (name !== "trail ") writeFileSync(join(directory, name), "once more\n");
  await openChanges(page);
  await page
    .getByTestId("review-tree-file")
    .nth(ODD_NAMES.length - 2)
    .waitFor();
  await page.getByTestId("discard-all").click();
  await page.getByTestId("discard-confirm").click();
  await page.getByText("没有改动").waitFor();
  expect(git(directory, "status", "--porcelain")).toBe("");
});

test("the review shows what is there now, and says when it can't be read", async () => {
  const directory = join(user.folder, "letters");
  const path = join(directory, "letter.txt");
  mkdirSync(directory);
  writeFileSync(path, "first\n");
  const page = await openProject(directory);
  await openChanges(page);
  await page.getByText("没有改动").waitFor();

  git(directory, "init", "--quiet");
  await openChanges(page);
  await page.getByText("first", { exact: true }).waitFor();
  // The new text has as many lines as the old one: the review must notice it all the same.
  writeFileSync(path, "second\n");
  await page.getByText("second", { exact: true }).waitFor();

  git(directory, "add", "--all");
  const index = join(directory, ".git/index");
  const sound = readFileSync(index);
  await page.getByRole("button", { name: "显示文件列表" }).click();
  const tick = page.getByRole("button", { name: "选择或取消选择文件 letter.txt" });
  await tick.click();
  writeFileSync(index, "damaged");
  await page.getByText("无法读取改动").waitFor();
  await page.getByText(/^fatal: .*index/).waitFor();
  writeFileSync(index, sound);
  await page.getByRole("button", { name: "重试" }).click();
  await page.getByText("second", { exact: true }).waitFor();
  // What the user has unticked isn't in the next commit, whatever happened in between.
  expect(await tick.getAttribute("aria-pressed")).toBe("false");
});

test("the changes of the last turn make way for those of the next one", async () => {
  const page = await openProject(user.project("tidewatch", { "a.txt": "a\n" }));
  const turn = async (...files: string[]) => {
    const steps = files.map((content) => ({
      tool: "write",
      input: { filePath: `${content}.txt`, content },
      ask: false,
    }));
    await running?.engine("POST", "/test/steps", { body: { steps: [...steps, { say: `End of ${files}.` }] } });
    await sendPrompt(page, "Go");
    await page.getByText(`End of ${files}.`).waitFor();
    await page.getByTestId("composer-send").waitFor();
  };
  const review = page.getByTestId("changes-review");
  await turn("one");
  await page.getByTestId("turn-change-summary-review").last().click();
  await review.getByText("one", { exact: true }).waitFor();
  await turn();
  await review.getByText("one", { exact: true }).waitFor();
  await turn("two");
  await review.getByText("two", { exact: true }).waitFor();
  // When the last turn has been undone, the review shows the turn before it.
  await page.getByTestId("turn-change-summary-undo").click();
  await review.getByText("one", { exact: true }).waitFor();
});

test("a subagent asks the user, and what its own subagent has changed can be read meanwhile", async () => {
  const page = await openProject(user.project("tidewatch", { "a.txt": "a\n" }));
  const write = { tool: "write", input: { filePath: "one.txt", content: "one" }, ask: false };
  const ask = [{ header: "Next", question: "Go on?", options: [{ label: "Yes" }] }];
  const steps = [{ task: [{ task: [write], description: "Write" }, { ask }], description: "Hand over" }];
  await running?.engine("POST", "/test/steps", { body: { steps } });
  await sendPrompt(page, "Go");
  await page.locator(".response-status", { hasText: "等待你的回答" }).waitFor();
  await page.getByTestId("subagent-entry-open").click();
  const subagent = page.getByTestId("subagent-panel");
  await subagent.getByTestId("subagent-entry-open").click();
  await subagent.getByTestId("subagent-panel-header").filter({ hasText: "Write" }).waitFor();
  await subagent.getByTestId("turn-activity-toggle").click();
  await subagent.getByTestId("apply-patch-summary").click();
  await page.getByTestId("changes-review").getByText("one", { exact: true }).waitFor();
});

test("the review beside a new conversation is still open after a look into another project", async () => {
  const page = await openProject(user.project("tidewatch", { "a.txt": "a\n" }));
  await sendPrompt(page, "read a.txt");
  await page.getByTestId("msg-assistant").waitFor();
  await openChanges(page);
  await page.getByTestId("changes-review").waitFor();
  await page.getByTestId("tb-home").click();
  await running?.run.shell.answer([user.project("harbor-map", { "b.txt": "b\n" })]);
  await page.getByTestId("galaxy-add-project").click();
  await openFromHome(page, "harbor-map");
  await page.locator('[role="tab"][data-dir$="tidewatch"]').click();
  await page.getByTestId("msg-assistant").waitFor();
  await page.getByTestId("changes-review").waitFor();
});
