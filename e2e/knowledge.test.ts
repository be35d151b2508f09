import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Application, newUser, openFirstProject, type User } from "./application";

let user: User;
let app: Application;
let page: Page;
let directory: string;

beforeAll(async () => {
  user = newUser();
  directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
  app = await user.start();
  page = await openFirstProject(app, directory);
});
afterAll(async () => {
  await app.stop();
  user.remove();
});

const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
const see = (text: string | RegExp) => page.getByText(text).first().waitFor();

/** Sends a text, in place of what the field holds, such as a quotation. */
async function send(text: string): Promise<void> {
  await page.getByTestId("composer-input").fill(text);
  await page.getByTestId("composer-send").click();
}

/** The end of a turn makes the panel read its change again, and its buttons wait for that. */
async function turnIsOver(turnsWithChanges: number): Promise<void> {
  await page
    .getByTestId("turn-change-summary")
    .nth(turnsWithChanges - 1)
    .waitFor();
  await page.getByTestId("composer-stop").waitFor({ state: "detached" });
}

async function openMarket(): Promise<void> {
  await page.getByTestId("composer-input").blur(); // a text field keeps the keys
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog").getByText("技能", { exact: true }).click();
}

/** The second half of a slow double click on a button that has just changed under the pointer: it does nothing. */
async function clickOnceMore(button: Locator): Promise<void> {
  await button.hover();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await button.getAttribute("aria-busy")).toBeNull();
}

// All these tests use one conversation.

test("with a token, knowledge is read, quoted and linked, and the turn shows what it published", async () => {
  const receipt = {
    projectId: `prj_${"1".padStart(36, "0")}`,
    endpoint: "https://nexil.invalid",
    actorId: "user-1",
    status: "offline",
  };
  const publish = { tool: "bash", input: { command: "orvane knowledge publish" }, output: JSON.stringify(receipt) };
  await app.engine("POST", "/test/steps", {
    body: {
      steps: [
        { ...publish, ask: false },
        { say: "Done.", cps: 0 },
      ],
    },
  });
  await send("Publish what you know");
  await page.getByTestId("knowledge-outcome").getByText("等待核验").waitFor();

  await openMarket();
  await press("管理个人令牌");
  await page.getByLabel("Nexil Token").fill("made-up-token");
  await press("保存");
  await see("本次验证的令牌身份：Robin Example");
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("made-up-token");
  await page.keyboard.press("Escape");

  await openMarket();
  await press("浏览知识库");
  await page.getByRole("button", { name: /^Handbook/ }).click();
  await page.getByLabel("搜索资料").fill("help");
  await press("搜索");
  await press("First steps");
  await page.getByRole("article", { name: "First steps" }).waitFor();
  await press("追加到当前会话草稿");
  await page.getByTestId("composer-input").getByText('"guides/start.md"').waitFor();

  await openMarket();
  await press("选择本次参考与成果目标");
  await page.getByRole("radio", { name: /^Product/ }).click();
  await press("保存关联");
  await page.getByTestId("knowledge-picker").waitFor({ state: "detached" });
  await page.getByTestId("composer-plus").click();
  await page.getByTestId("composer-action-knowledge").click();
  await page.getByRole("radio", { name: /^Product/, checked: true }).waitFor();
  await page.keyboard.press("Escape");
});

test("a publication without an answer is recovered, and a failed check keeps what is known", async () => {
  const service = (publication: object) => app.engine("POST", "/test/knowledge", { body: { publication } });
  await openMarket();
  await press("浏览知识库");
  await page.getByLabel("面板成果保存到").selectOption({ label: "Product" });
  const status = page.getByRole("region", { name: "知识发布状态" });
  await service({ result: { status: "submission_unknown", journal: { changeId: "chg_1" } } });
  await press("检查知识发布");
  await status.getByText("提交结果未知，先核验原请求").waitFor();
  await service({ result: { status: "committed", verified: true, changeId: "chg_1", revision: "rev_2" } });
  await press("核验并恢复原发布");
  await status.getByText("发布已核验", { exact: true }).waitFor();
  await service({ error: "nexil_unreachable" });
  await press("检查知识发布");
  await status.getByRole("alert").waitFor();
  expect(await status.textContent()).toContain("rev_2");
  await service({});
  await page.keyboard.press("Escape");
});

test("skills come and go, and memory can be read and switched off", async () => {
  await openMarket();
  for (const [name, description] of [
    ["moons", "Knows the moon"],
    ["tides", "Reads tide tables"],
  ] as const) {
    const text = `---\nname: ${name}\ndescription: ${description}\n---\n`;
    await app.run.shell.answer([user.project(name, { "SKILL.md": text })]);
    await press("+ 安装技能…");
    await see(description);
  }
  const remove = page.getByRole("button", { name: "移除" });
  const confirm = page.getByRole("button", { name: "删除其文件夹？" });
  await remove.first().click();
  await clickOnceMore(confirm);
  await confirm.click();
  await page.getByText("Knows the moon").waitFor({ state: "detached" });
  await clickOnceMore(remove);
  await remove.click();
  await confirm.click();
  await page.getByText("Reads tide tables").waitFor({ state: "detached" });

  const config = { type: "local", command: ["tides"], enabled: true };
  await app.engine("POST", "/mcp", { directory, body: { name: "tides", config } });
  await press("工具 (MCP)");
  const server = page.locator(".market-row", { hasText: "tides" });
  await server.getByRole("button", { name: "断开" }).click();
  await clickOnceMore(server.getByRole("button", { name: "连接" }));
  expect(JSON.stringify(await app.engine("GET", "/test/log"))).not.toContain("/mcp/tides/connect");
  await page.keyboard.press("Escape");

  await page.getByTestId("composer-plus").click();
  await page.getByTestId("composer-action-memory").click();
  await see("已保留 1 份会话记忆来源");
  await page.getByRole("switch", { checked: true }).click();
  await see("当前记忆读取已关闭。");
  await page.keyboard.press("Escape");
  await page.locator('[data-testid="composer-plus"]:focus').waitFor();
});

test("a change is proposed, implemented and archived from its panel", async () => {
  await send("/spec write gauge.txt: smooth");
  await turnIsOver(1);
  await page.getByTestId("spec-card").click();
  await press("确认并实施");
  expect(existsSync(join(directory, "gauge.txt"))).toBe(false);
  await press("确认并开始");
  await page.getByTestId("approval-card").getByRole("button").first().click();
  await turnIsOver(2);
  await press("确认并归档");
  expect(readFileSync(join(directory, "gauge.txt"), "utf8")).toContain("smooth");
  await press("确认归档");
  // The panel follows the change into the archive.
  await page.getByTestId("spec-panel").getByText("已归档", { exact: true }).waitFor();
  expect(readdirSync(join(directory, "specs/changes"))).toEqual(["archive"]);

  await press("打开 proposal.md");
  await page.getByTestId("spec-panel").waitFor({ state: "detached" });
  await see("The conversation with you.");
});
