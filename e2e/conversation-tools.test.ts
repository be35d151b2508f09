import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { type Application, newUser, openFirstProject, sendPrompt, type User } from "./application";

let user: User;
let directory: string;
let app: Application;
let page: Page;

async function play(prompt: string, steps: readonly object[]): Promise<void> {
  await app.engine("POST", "/test/steps", { directory, body: { steps } });
  await sendPrompt(page, prompt);
}

async function writeInTurn(file: string, answer: string): Promise<void> {
  await play(`add ${file}`, [
    { tool: "write", ask: false, input: { filePath: join(directory, file), content: "tide\n" } },
    { tool: "bash", ask: false, input: { command: "deploy" }, output: "Authorization: Bearer hunter2" },
    { say: answer, cps: 0 },
  ]);
  await page.getByTestId("turn-change-summary").filter({ hasText: file }).waitFor();
  await page.getByTestId("composer-send").waitFor();
}

beforeAll(async () => {
  user = newUser();
  directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  app = await user.start();
  page = await openFirstProject(app, directory);
  await writeInTurn("ebb.md", "The **harbour** is dry.");
  await writeInTurn("flood.md", "The harbour is full.");
});

afterAll(async () => {
  await app?.stop();
  user?.remove();
});

describe("what can be done with a conversation of two turns", { sequential: true }, () => {
  test("words are found, with the bar in reach beside the open outputs", async () => {
    await page.getByTestId("composer-input").blur();
    await page.keyboard.press("ControlOrMeta+f");
    await page.getByTestId("conversation-find-input").fill("harbour is");
    await page.getByTestId("conversation-find-count").filter({ hasText: "1/2" }).waitFor();
    await page.getByTestId("conversation-find-next").click();
    await page.getByTestId("conversation-find-count").filter({ hasText: "2/2" }).waitFor();
    expect(await page.locator("mark.current").allTextContents()).toEqual(["harbour is"]);
    await page.getByTestId("conversation-find-close").click();
    await expect.poll(() => page.getByTestId("conversation-find-highlight").count()).toBe(0);
  });

  test("the export has the words as written and no secret of a tool", async () => {
    const file = join(user.folder, "conversation.md");
    await app.run.shell.answer(file);
    await page.getByTestId("session-menu").click();
    await page.getByTestId("export-markdown").click();
    const read = () => (existsSync(file) ? readFileSync(file, "utf8") : "");
    await expect.poll(read).toContain("The **harbour** is dry.");
    expect(read()).toContain("Authorization:[REDACTED]");
  });

  test("undo takes back the latest turn and leaves the one before", async () => {
    const undo = page.getByTestId("turn-change-summary-undo");
    expect(await undo.count()).toBe(1);
    await undo.click();
    await expect.poll(() => existsSync(join(directory, "flood.md"))).toBe(false);
    await expect.poll(() => page.getByTestId("turn-change-summary").count()).toBe(1);
    expect(existsSync(join(directory, "ebb.md"))).toBe(true);
  });

  test("a failed turn says what to do, and keeps its error without secrets", async () => {
    await play("again", [{ fail: { name: "UnknownError", data: { message: "ProviderModelNotFound token=hunter2" } } }]);
    const banner = page.getByTestId("error-banner").filter({ hasText: "此模型不可用" });
    await banner.getByTestId("error-details").click();
    await banner.getByText("ProviderModelNotFound token=[REDACTED]").waitFor();
  });
});
