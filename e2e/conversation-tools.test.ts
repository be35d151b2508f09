import { existsSync, readFileSync, writeFileSync } from "node:fs";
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

const writing = (file: string, answer: string) => [
  { tool: "write", ask: false, input: { filePath: join(directory, file), content: "tide\n" } },
  { tool: "bash", ask: false, input: { command: "deploy" }, output: "Authorization: Bearer hunter2" },
  { say: answer, cps: 0 },
];

async function writeInTurn(file: string, answer: string): Promise<void> {
  await play(`add ${file}`, writing(file, answer));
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

  test("what somebody has written since is named before going back or sending again takes it", async () => {
    const [ebb, flood] = [join(directory, "ebb.md"), join(directory, "flood.md")];
    writeFileSync(ebb, "tide\nmine\n");
    await page.getByTestId("msg-user").first().hover();
    await page.getByTestId("revert-btn").first().click();
    const names = page.getByTestId("revert-pop").getByText("后来又有改动");
    expect(await names.textContent()).toMatch(/^ebb\.md 后来/);
    await page.keyboard.press("Escape");

    writeFileSync(flood, "tide\nmine\n");
    await page.getByTestId("msg-user").last().hover();
    await page.getByTestId("last-message-edit").click();
    await page.keyboard.press("ControlOrMeta+Enter");
    await page.getByRole("group", { name: /^flood\.md 后来/ }).waitFor();
    await page.keyboard.press("Escape");
    await page.locator("[data-testid=last-message-edit-input]:focus").waitFor();
    expect(readFileSync(flood, "utf8")).toContain("mine");
    // The file is again as the agent left it, so sending doesn't ask about the user's own changes.
    writeFileSync(flood, "tide\n");
    await app.engine("POST", "/test/steps", { directory, body: { steps: writing("flood.md", "Full again.") } });
    await page.keyboard.press("ControlOrMeta+Enter");
    await page.getByText("Full again.").waitFor();
    await page.getByTestId("composer-send").waitFor();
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

  test("a branch that may have been made gives one reason, and no advice to try again", async () => {
    const forks = "**/session/*/fork**";
    await page.route(forks, (route) => route.abort());
    await page.getByTestId("assistant-fork-action").last().click();
    const notice = page.getByTestId("session-fork-error");
    await notice.filter({ hasText: "可能已有分支" }).waitFor();
    await expect.poll(() => page.getByTestId("assistant-fork-action").last().isEnabled()).toBe(true);
    expect(await page.getByRole("alert").count()).toBe(1);
    await notice.getByRole("button").click();
    await page.unroute(forks);
  });

  test("undo takes back the latest turn, whose prompt can then be edited, and leaves the one before", async () => {
    const undo = page.getByTestId("turn-change-summary-undo");
    expect(await undo.count()).toBe(1);
    await undo.click();
    await expect.poll(() => existsSync(join(directory, "flood.md"))).toBe(false);
    await expect.poll(() => page.getByTestId("turn-change-summary").count()).toBe(1);
    expect(existsSync(join(directory, "ebb.md"))).toBe(true);
    await expect.poll(() => page.getByTestId("last-message-edit").isEnabled()).toBe(true);
  });

  test("a failed turn says what to do, and keeps its error without secrets", async () => {
    await play("again", [{ fail: { name: "UnknownError", data: { message: "ProviderModelNotFound token=hunter2" } } }]);
    const banner = page.getByTestId("error-banner").filter({ hasText: "此模型不可用" });
    await banner.getByTestId("error-details").click();
    await banner.getByText("ProviderModelNotFound token=[REDACTED]").waitFor();
  });

  test("what is taken back while a prompt waits can be had back at once, and the prompt waits for the user", async () => {
    const gate = join(user.folder, "gate");
    const command = `until [ -e '${gate}' ]; do sleep 0.1; done`;
    await play("slowly", [
      { tool: "bash", ask: false, input: { command } },
      { say: "Low tide.", cps: 0 },
    ]);
    await sendPrompt(page, "and then this");
    await page.locator(".user-row", { hasText: "slowly" }).getByTestId("revert-btn").click();
    // The engine refuses while it works; the page tries again until the turn is over.
    const refused = page.waitForResponse((response) => response.status() === 409);
    await page.getByTestId("revert-yes").click();
    await refused;
    writeFileSync(gate, "");
    await page.getByTestId("revert-undo").click();
    await page.getByTestId("msg-assistant").filter({ hasText: "Low tide." }).waitFor();
    await expect.poll(() => page.getByTestId("composer-input").textContent()).toBe("");
    const waiting = page.getByTestId("queued-message-tray").filter({ hasText: "队列已暂停" });
    await waiting.getByRole("button", { name: "移出队列" }).click();
  });

  test("a prompt changed while the agent works goes out afterwards, without the file that it no longer mentions", async () => {
    await app.engine("POST", "/test/steps", { directory, body: { steps: [{ wait: 2_000 }, { say: "Ebb.", cps: 0 }] } });
    const field = page.getByTestId("composer-input");
    await field.click();
    await page.keyboard.type("read @READ");
    await page.getByTestId("composer-menu").waitFor();
    await page.keyboard.press("Enter");
    await field.filter({ hasText: "README.md" }).waitFor();
    await page.keyboard.press("Enter");
    await page.getByTestId("msg-user").filter({ hasText: "README.md" }).hover();
    await page.getByTestId("last-message-edit").click();
    await page.getByTestId("last-message-edit-input").fill("read nothing");
    await page.getByTestId("msg-assistant").filter({ hasText: "Ebb." }).waitFor();
    await page.getByTestId("composer-send").waitFor();
    await page.getByTestId("last-message-edit-send").click();
    await page.getByTestId("last-message-editor").waitFor({ state: "detached" });
    const readParts = async () => {
      const log = (await app.engine("GET", "/test/log")) as { path: string; body?: { parts: unknown } }[];
      return log.findLast(({ path }) => path.endsWith("/prompt_async"))?.body?.parts;
    };
    await expect.poll(readParts).toEqual([{ type: "text", text: "read nothing" }]);
  });
});

describe("what waits for an answer", { sequential: true }, () => {
  const COMMAND = { tool: "bash", input: { command: "rm -rf build" }, ask: true };
  const inBackground = (description: string) => ({ task: [COMMAND], description, background: true });
  const cards = () => page.getByTestId("approval-card");
  /** A card takes no click before it can have been read: one tried earlier would scroll the conversation instead. */
  const chooseCard = (at: number) =>
    cards().nth(at).and(page.locator(":not([data-new])")).locator("pre").first().click();

  async function replies(): Promise<unknown[]> {
    const log = (await app.engine("GET", "/test/log")) as { method: string; path: string; body?: unknown }[];
    return log.flatMap(({ path, body }) => (path.startsWith("/permission/") ? [body] : []));
  }

  test("words meant for the agent answer nothing, even when a question comes in mid-sentence", async () => {
    const ask = [{ header: "Colour", question: "Which colour?", options: [{ label: "Red" }, { label: "Blue" }] }];
    await play("tidy up", [inBackground("Clean"), { wait: 1500 }, { ask }, { say: "Blue it is.", cps: 0 }]);
    const panel = page.getByTestId("question-panel");
    while (!(await panel.isVisible())) await page.keyboard.type("then ");
    await page.keyboard.type("stop");
    await page.keyboard.press("Enter");
    await page.getByTestId("queued-message-tray").filter({ hasText: "then stop" }).waitFor({ state: "attached" });

    // The next prompt may follow. A click leads to the question, and then its keys work.
    await panel.getByText("Which colour?").click();
    await page.keyboard.press("2");
    await panel.waitFor({ state: "detached" });
    expect(await replies()).toEqual([]);
    await cards()
      .getByRole("button", { name: /^拒绝(?!并)/ })
      .click();
    await cards().waitFor({ state: "detached" });
    // Only now do the words go out: sent later, they would take the next test's steps.
    await page.getByTestId("msg-user").filter({ hasText: "then stop" }).waitFor();
    await page.getByTestId("composer-send").waitFor();
  });

  test("commands that follow each other are allowed key by key, until a letter falls beside them", async () => {
    const command = (name: string) => ({ tool: "bash", input: { command: `echo ${name}` }, ask: true });
    const withKeys = (text: string) => page.locator("[data-testid=approval-card][data-keys=all]", { hasText: text });
    await play("count", [command("one"), command("two"), command("three")]);
    await chooseCard(0);
    await withKeys("echo one").waitFor();
    await page.keyboard.press("Enter");
    await withKeys("echo two").waitFor();
    await page.keyboard.press("Enter");
    await withKeys("echo three").waitFor();
    await page.keyboard.type("a");
    await withKeys("echo three").waitFor({ state: "detached" });
    await page.keyboard.press("Backspace");
    await page.keyboard.press("Enter");
    await cards().getByRole("button", { name: "允许一次" }).click();
    await cards().waitFor({ state: "detached" });
    await page.getByTestId("composer-send").waitFor();
  });

  test("a closed group tells that its subagent waits for the user", async () => {
    const read = { tool: "read", input: { filePath: "README.md" } };
    await play("hand it over", [read, { task: [COMMAND], description: "Clean the harbour" }]);
    await cards().waitFor();
    const waiting = page.locator("[data-activity-status=waiting-approval]", { hasText: "等待授权" });
    await waiting.first().waitFor();
    await cards().getByRole("button", { name: "允许一次" }).click();
    await waiting.first().waitFor({ state: "detached" });
    await page.getByTestId("composer-send").waitFor();
  });

  test("a key that is held down allows one command, not the next ones too", async () => {
    const before = (await replies()).length;
    await play("tidy up again", [inBackground("One"), inBackground("Two"), inBackground("Three")]);
    await chooseCard(2);
    await page.keyboard.down("Enter");
    await cards().nth(2).waitFor({ state: "detached" });
    await page.locator("[data-testid=approval-card][data-keys=all]").waitFor();
    for (let repeat = 0; repeat < 5; repeat += 1) await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    expect((await replies()).slice(before)).toEqual([{ reply: "once" }]);
  });

  test("a plan whose approval fails gives the agent no more freedom, and can be approved again", async () => {
    await app.engine("POST", "/test/rules", {
      body: {
        items: [{ route: "POST /question/*/reply", status: 500, body: { message: "The disk is full" }, times: 1 }],
      },
    });
    const options = ["Manual", "Auto", "Continue planning"].map((label) => ({ label }));
    const ask = [{ header: "Plan", question: "Begin?", detail: "- [ ] Dredge the harbour", options, custom: false }];
    await play("plan it", [
      { ask, by: { tool: "plan_exit", input: {} } },
      { tool: "write", input: { filePath: "harbour.md", content: "Dredged\n" } },
      { say: "Dredged.", cps: 0 },
    ]);
    const plan = page.getByTestId("plan-review-card");
    const level = () => page.getByTestId("composer-shell").getAttribute("data-mode");
    const approve = () => plan.getByRole("button", { name: "自动" }).click();
    await approve();
    await plan.getByRole("alert").filter({ hasText: "The disk is full" }).waitFor();
    await expect.poll(level).toBe("manual");
    await approve();
    await plan.waitFor({ state: "detached" });
    await expect.poll(level).toBe("auto");
    // Its first step doesn't ask any more.
    await page.getByTestId("composer-send").waitFor();
    await page.locator("[data-testid=composer-input]:focus").waitFor();
    // What was approved can still be read.
    await page.getByTestId("turn-activity-toggle").last().click();
    await page.getByTestId("unified-routine-activity-toggle").last().click();
    const approved = page.getByTestId("plan-activity-card");
    await approved.getByRole("button").click();
    await approved.getByText("Dredge the harbour").waitFor();
  });

  test("a provider that goes on being silent is reported after a minute", async () => {
    await play("ebb", [
      { emit: "session.stalled", properties: { phase: "thinking", waitedMs: 58_000 } },
      { wait: 6_000 },
    ]);
    await page.getByTestId("session-feedback").waitFor();
  });

  test("a look at a background command stands below one line only", async () => {
    const look = {
      tool: "bash_output",
      input: { shellId: "sh_1" },
      output: "Listening",
      metadata: { status: "running" },
    };
    await play("look", [look, { wait: 600_000 }]);
    await page.getByTestId("background-output-toggle").click();
    await page.getByTestId("background-output-read").waitFor();
    await page.getByTestId("composer-stop").click();
    await page.getByTestId("composer-send").waitFor();
  });

  test("what was stopped stays at rest, though the page is left before the engine has answered", async () => {
    const items = [{ route: "POST /session/*/abort", delayMs: 3_000, times: 1 }];
    await app.engine("POST", "/test/rules", { body: { items } });
    const [stop, queue] = [page.getByTestId("composer-stop"), page.getByTestId("queued-message-tray")];
    await play("wait", [{ wait: 600_000 }]);
    await stop.waitFor();
    await sendPrompt(page, "delete everything");
    await queue.filter({ hasText: "delete everything" }).waitFor();
    await stop.click();
    await page.reload();
    await queue.getByRole("button", { name: "继续发送" }).waitFor();
    await queue.getByRole("button", { name: "移出队列" }).click();
    const conversation = new URL(page.url()).hash.split("/").at(-1);
    await app.engine("POST", `/session/${conversation}/abort`, { directory });
    await page.getByTestId("composer-send").waitFor();
  });

  test("an opened command stays open from its wait for a permission to its end", async () => {
    const next = { tool: "read", input: { filePath: "README.md" }, ms: 1_000 };
    await play("check it", [{ tool: "bash", input: { command: "exit 3" }, ask: true }, next, { wait: 600_000 }]);
    const card = cards().filter({ hasText: "exit 3" });
    await card.waitFor();
    const command = page.getByTestId("terminal-command-toggle").last();
    await command.filter({ hasText: "等待运行 exit 3" }).click();
    const result = page.getByTestId("terminal-command-result").last();
    await result.filter({ hasText: "等待授权后执行" }).waitFor();
    await card.getByRole("button", { name: "允许一次" }).click();
    await command.filter({ hasText: "命令未通过 · 退出码 3 · exit 3" }).waitFor();
    await result.filter({ hasText: "没有输出" }).waitFor();
    // The next call stands below: nothing comes above the opened one or hides it.
    const { y } = (await command.boundingBox()) ?? {};
    await page.getByTestId("routine-tool-row").last().waitFor();
    await result.filter({ hasText: "没有输出" }).waitFor();
    expect(await command.boundingBox()).toMatchObject({ y });
  });
});
