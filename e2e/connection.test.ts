/** What the user sees when engine or host are late, or a conversation can't be loaded. */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import type { Page, Route } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { LoggedRequest } from "../packages/engine/src/control";
import { type Application, ENGINE, newUser, openFirstProject, openProject, sendPrompt, type User } from "./application";

const README = { "README.md": "# Read me\n" };
const FRAME_MS = 16;

let user: User;
let app: Application;

beforeEach(() => {
  user = newUser();
});
afterEach(async () => {
  app.run.process.kill("SIGCONT");
  await app.stop();
  user.remove();
});

const tab = (page: Page, directory: string) => page.locator(`[role="tab"][data-dir="${directory}"]`);

/** `pauseAt` alone would jump ahead to the given time, and the requests under way would time out. */
async function stopClock({ clock }: Page): Promise<void> {
  const now = Date.now();
  await clock.setFixedTime(now);
  await clock.pauseAt(now);
  await clock.setSystemTime(now);
}

test("an engine that takes 40 s: the offer to reconnect at 30 s, and then the application all the same", async () => {
  const engine = user.holdEngine();
  app = await user.start(engine.env);
  const page = await app.window();
  await page.getByTestId("startup-screen").waitFor();
  await stopClock(page);
  await page.reload();
  await page.getByTestId("startup-screen").waitFor();

  const reconnect = page.getByRole("button", { name: "重新连接" });
  await page.clock.runFor(29_900);
  expect(await reconnect.count()).toBe(0);
  await page.clock.runFor(100);
  await reconnect.waitFor();
  await page.clock.runFor(10_000);
  engine.letGo();
  await page.clock.resume();
  await page.getByTestId("workspace-empty-add").waitFor();
  await reconnect.waitFor({ state: "detached" });
});

test("an engine that dies at the sign-in: the window connects to the next one by itself, and keeps what was typed", async () => {
  const [launcher, pid] = [join(user.folder, "known-engine"), join(user.folder, "pid")];
  writeFileSync(launcher, `#!/bin/sh\necho $$ > "$PID_FILE"\nexec "$ENGINE" "$@"\n`, { mode: 0o755 });
  app = await user.start({ OSTREL_ENGINE_BINARY: launcher, PID_FILE: pid, ENGINE });
  const page = await app.window();
  await page.getByTestId("workspace-empty-add").waitFor();
  await app.engine("POST", "/auth/logout");
  await page.reload();
  const [name, id] = [page.getByRole("textbox").nth(0), page.getByRole("textbox").nth(1)];
  await page.getByTestId("login-start").click();
  await name.fill("Lin Wei");
  await id.fill("10");

  const loaded = page.waitForEvent("load");
  process.kill(Number(readFileSync(pid, "utf8")), "SIGKILL");
  await loaded;
  await id.and(page.locator(":focus")).waitFor();
  expect(await name.inputValue()).toBe("Lin Wei");
  expect(await page.evaluate(() => JSON.stringify([sessionStorage, localStorage]))).not.toContain("Lin Wei");
  await page.keyboard.type("24");
  await page.keyboard.press("Enter");
  await page.getByTestId("workspace-empty-add").waitFor();
});

test("a host that binds a folder after 12 s: the repair dialog at 10 s, then the old folder again", async () => {
  const [tidewatch, harbor] = [user.project("tidewatch", README), user.project("harbor-map", README)];
  app = await user.start();
  const page = await openFirstProject(app, harbor);
  await page.getByTestId("tb-home").click();
  await app.run.shell.answer([tidewatch]);
  await page.getByTestId("galaxy-add-project").click();
  await openProject(page, "tidewatch");
  await stopClock(page);

  app.run.process.kill("SIGSTOP");
  await tab(page, harbor).click();
  await page.locator(".boot-root[inert]").waitFor({ state: "attached" });
  const dialog = page.getByTestId("workspace-switch-recovery");
  await page.clock.runFor(9_900);
  expect(await dialog.count()).toBe(0);
  await page.clock.runFor(100);
  await dialog.waitFor();
  await page.clock.runFor(2_000);
  app.run.process.kill("SIGCONT");
  await dialog.waitFor({ state: "detached" });

  await page.clock.resume();
  expect(await page.evaluate("ostrel.getServer()")).toMatchObject({ directory: tidewatch });
  expect(await tab(page, tidewatch).getAttribute("aria-selected")).toBe("true");
  await sendPrompt(page, "read README.md");
  await page.getByText("That is").first().waitFor();
});

test("a conversation whose page an event contradicts says so, and shows after a retry", async () => {
  const directory = user.project("tidewatch", README);
  app = await user.start();
  const { id } = (await app.engine("POST", "/test/seed", { body: { directory, messages: 2 } })) as SessionInfo;
  const [, answer] = (await app.engine("GET", `/session/${id}/message`, { directory })) as MessageEntry[];
  const page = await openFirstProject(app, directory);
  const pageAddress = `**/session/${id}/message/page*`;
  const asked = new Promise<Route>((resolve) => void page.route(pageAddress, resolve, { times: 1 }));
  await page.getByTestId("session-item").filter({ hasText: "Seeded session" }).last().click();
  const request = await asked;

  // The new title is sent after the contradicting text: once the title shows, the window has got both.
  const other = (await app.engine("POST", "/session", { directory, body: {} })) as SessionInfo;
  const steps = [
    { emit: "message.part.updated", properties: { part: { ...answer?.parts[0], text: "Else" }, delta: "Else" } },
    { emit: "session.updated", properties: { info: { ...other, title: "Contradicted" } } },
    { wait: 60_000 },
  ];
  await app.engine("POST", "/test/steps", { body: { steps } });
  const body = { parts: [{ type: "text", text: "go" }] };
  await app.engine("POST", `/session/${other.id}/prompt_async`, { directory, body });
  await page.getByTestId("session-item").filter({ hasText: "Contradicted" }).first().waitFor();
  // The clock is stopped, or the view would try again by itself after a few seconds.
  await stopClock(page);
  await request.continue();

  const error = page.getByTestId("session-load-error").filter({ hasText: "无法加载会话内容" });
  await expect.poll(() => page.clock.runFor(FRAME_MS).then(() => error.count())).toBe(1);
  expect(await page.getByTestId("msg-assistant").count()).toBe(0);
  await Promise.all([page.waitForRequest(pageAddress), page.getByTestId("session-load-retry").click()]);
  await page.clock.resume();
  await page.getByTestId("msg-assistant").filter({ hasText: "Answer 1" }).waitFor();
  expect(await error.count()).toBe(0);
});

test("a read that hangs for one workspace doesn't hold up the same read for the one that is opened", async () => {
  const [tidewatch, harbor] = [user.project("tidewatch", README), user.project("harbor-map", README)];
  app = await user.start();
  const page = await app.window();
  await page.getByTestId("workspace-empty-add").waitFor();
  const agentReads = async (directory: string) =>
    ((await app.engine("GET", "/test/log")) as LoggedRequest[]).filter(
      (entry) => entry.method === "GET" && entry.path === "/agent" && entry.directory === directory,
    );
  await app.engine("POST", "/test/rules", { body: [{ route: "GET /agent", delayMs: 600_000 }] });
  await openFirstProject(app, tidewatch);
  await expect.poll(() => agentReads(tidewatch)).not.toEqual([]);
  await page.getByTestId("tb-home").click();
  await app.run.shell.answer([harbor]);
  await page.getByTestId("galaxy-add-project").click();
  await openProject(page, "harbor-map");
  await expect.poll(() => agentReads(harbor)).not.toEqual([]);
});
