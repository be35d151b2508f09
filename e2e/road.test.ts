import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { type Application, git, newUser, openProject, sendPrompt, type User } from "./application";

const README = "# Tidewatch\n\nWatches the tides of the harbour.\n";
const SMOOTH = "export const window = 12;\nexport const gain = 1;\n";

let user: User;
let tidewatch: string;
let app: Application;
let page: Page;

const answer = () => page.getByTestId("msg-assistant").last();
const permission = () => page.getByTestId("approval-card");

const send = (text: string) => sendPrompt(page, text);

/**
 * Watches the conversation from frame to frame: how often it went back, how often the sample answer was gone again
 * after it had shown, how far the page reaches out of the window, and how far from its end the view is at last.
 */
async function watchScrolling(window: Page) {
  const seen = await window.evaluateHandle(() => {
    const view = document.querySelector("[data-testid=transcript]") ?? document.body;
    const record = { view, jumpsBack: 0, flashes: 0, on: true };
    let last = view.scrollTop;
    let wasShown = false;
    const look = () => {
      const isShown = [...view.querySelectorAll("h2")].some((heading) =>
        heading.checkVisibility({ visibilityProperty: true }),
      );
      if (wasShown && !isShown) record.flashes += 1;
      wasShown = isShown;
      if (view.scrollTop < last - 1) record.jumpsBack += 1;
      last = view.scrollTop;
      if (record.on) requestAnimationFrame(look);
    };
    look();
    return record;
  });
  return () =>
    seen.evaluate((record) => {
      record.on = false;
      const { view, jumpsBack, flashes } = record;
      const { scrollHeight: pageHeight, clientHeight: windowHeight } = document.documentElement;
      return {
        jumpsBack,
        flashes,
        outsideWindow: pageHeight - windowHeight,
        fromEnd: view.scrollHeight - view.scrollTop - view.clientHeight,
      };
    });
}

beforeAll(async () => {
  user = newUser();
  tidewatch = user.project("tidewatch", { "README.md": README, "src/smooth.ts": SMOOTH });
  app = await user.start();
  page = await app.window();
});

afterAll(async () => {
  await app?.stop();
  user?.remove();
});

/** The first message in view and how far it stands from the upper edge. */
function readingPosition(view: Element): string {
  const edge = view.getBoundingClientRect().top;
  const row = [...view.querySelectorAll("[data-testid=msg-user]")].find(
    (each) => each.getBoundingClientRect().top >= edge,
  );
  return `${row?.textContent} ${Math.round((row?.getBoundingClientRect().top ?? 0) - edge)}`;
}

interface Child {
  readonly pid: number;
  readonly command: string;
}

function children(parent: number): Child[] {
  return execFileSync("ps", ["-o", "pid=,args=", "--ppid", String(parent)], { encoding: "utf8" })
    .trim()
    .split("\n")
    .map((line) => ({ pid: Number.parseInt(line, 10), command: line }));
}

function descendants(parent: number): number[] {
  try {
    return children(parent).flatMap(({ pid }) => [pid, ...descendants(pid)]);
  } catch {
    return []; // without children, ps fails
  }
}

// One user's day, in order: each test builds on the one before.
describe("from a fresh start to a reviewed change", { sequential: true }, () => {
  test("an empty application offers to add a project, and opens it", async () => {
    await app.run.shell.answer([tidewatch]);
    await page.getByTestId("workspace-empty-add").click();
    await openProject(page, "tidewatch");
  });

  test("a prompt shows at once, its tool call folds when the turn is over, and opens again", async () => {
    // The engine is slow here: the prompt must still take the place of the welcome view without an empty frame between.
    await app.engine("POST", "/test/rules", {
      body: { items: [{ route: "GET /session/*/auto-mode", delayMs: 500, times: 2 }] },
    });
    const places = await page.evaluateHandle(() => {
      const seen: string[] = [];
      const look = () => {
        const isWelcome = document.querySelector("[data-testid=code-chat-welcome]");
        const place = isWelcome ? "welcome" : document.querySelector("[data-testid=msg-user]") ? "prompt" : "nothing";
        if (seen.at(-1) !== place) seen.push(place);
        if (seen.length < 4) requestAnimationFrame(look);
      };
      look();
      return seen;
    });
    // The turn stands still at a question, so that it can be seen while it runs.
    const read = { tool: "read", input: { filePath: "README.md" } };
    const ask = [{ header: "Go on", question: "Go on?", options: [{ label: "Yes", description: "" }] }];
    const steps = [read, { tool: "glob", input: { pattern: "*.md" } }, { ask }, { say: "That is README.md." }];
    await app.engine("POST", "/test/steps", { body: { steps } });
    await send("read README.md");
    await page.getByTestId("msg-user").filter({ hasText: "read README.md" }).waitFor();
    await page.getByTestId("unified-routine-activity-toggle").waitFor();
    expect(await places.jsonValue()).toEqual(["welcome", "prompt"]);
    expect(await page.getByTestId("turn-activity-toggle").count()).toBe(0);
    await page.getByTestId("question-panel").getByRole("button", { name: "Yes" }).click();
    await answer().filter({ hasText: "README.md" }).waitFor();
    const calls = page.getByTestId("turn-activity-toggle").last();
    await expect.poll(() => calls.getAttribute("aria-expanded")).toBe("false");
    await calls.click();
    await page.getByTestId("unified-routine-activity-toggle").click();
    await page.getByTestId("unified-routine-activity-detail").filter({ hasText: "README.md" }).waitFor();
    await page.getByRole("button", { name: "Go on Yes" }).waitFor();
    await calls.click();
  });

  test("a rich answer streams in without a jump, and the view stays at its end", async () => {
    const stopWatching = await watchScrolling(page);
    await send("sample");
    await answer().locator("table").waitFor();
    await answer().locator(".katex").first().waitFor();
    await answer().locator("pre span[style]").first().waitFor();
    await page.getByTestId("composer-send").waitFor();
    await answer().getByRole("link", { name: "link", exact: true }).waitFor();
    const { fromEnd, ...disturbances } = await stopWatching();
    expect(disturbances).toEqual({ jumpsBack: 0, flashes: 0, outsideWindow: 0 });
    expect(fromEnd).toBeLessThan(4);
  });

  test("an allowed edit stands in the file, in the conversation and in the review", async () => {
    await send("edit src/smooth.ts: gain = 1 -> gain = 2");
    await permission().filter({ hasText: "gain = 2" }).waitFor();
    await permission().focus();
    await page.locator("[data-testid=approval-card][data-keys=all]").waitFor();
    await page.keyboard.press("Enter");
    await expect.poll(() => readFileSync(join(tidewatch, "src/smooth.ts"), "utf8")).toContain("gain = 2");
    await page.getByTestId("turn-change-summary").filter({ hasText: "smooth.ts" }).waitFor();
  });

  test("a command rejected with a note doesn't run, and the engine hears why", async () => {
    await send("run rm -r src");
    await permission().filter({ hasText: "rm -r src" }).waitFor();
    await page.getByRole("button", { name: "拒绝并说明" }).click();
    await page.keyboard.type("src is needed");
    await page.getByRole("button", { name: "确认拒绝" }).click();
    await answer().filter({ hasText: "src is needed" }).waitFor();
    expect(existsSync(join(tidewatch, "src"))).toBe(true);
  });

  test("questions are answered by key and by pointer", async () => {
    await send("ask");
    const panel = page.getByTestId("question-panel");
    // Once nobody writes, the panel takes the composer's place and the focus; a moment later it can be answered.
    await page.getByTestId("composer-input").waitFor({ state: "hidden" });
    await panel.getByRole("button", { name: "Green" }).click({ trial: true });
    await page.keyboard.press("2");
    await panel.getByRole("button", { name: "Types" }).click();
    await panel.getByRole("button", { name: "Tests" }).click();
    await panel.getByRole("button", { name: "下一个问题" }).last().click();
    await panel.getByRole("textbox").fill("Harbour");
    await page.keyboard.press("Enter");
    await answer().filter({ hasText: "Harbour" }).waitFor();
    expect(await answer().textContent()).toMatch(/Green.*Types.*Tests.*Harbour/s);
  });

  test("an edited prompt outlives a look elsewhere; once it is sent, writing goes on in the composer", async () => {
    await page.getByTestId("msg-user").last().hover();
    await page.getByTestId("last-message-edit").click();
    const top = () =>
      page.getByTestId("last-message-edit-input").evaluate((field) => field.getBoundingClientRect().top);
    const before = await top();
    await page.keyboard.insertText("one\ntwo\nthree\nfour\nfive");
    expect(await top()).toBe(before);
    await page.keyboard.press("ControlOrMeta+a");
    await page.keyboard.type("list");
    await page.getByTestId("session-new").click();
    await page.getByTestId("session-item").last().click();
    await page.getByTestId("last-message-edit-input").click();
    // The edited message can be sent only when the conversation has been read again.
    await page.getByTestId("last-message-edit-send").click({ trial: true });
    await page.keyboard.press("ControlOrMeta+Enter");
    await answer().filter({ hasText: "smooth.ts" }).waitFor();
    await page.locator("[data-testid=composer-input]:focus").waitFor();
  });

  test("the change is committed from the workbench", async () => {
    await page.getByTestId("turn-change-summary-review").last().click();
    await page.getByTestId("review-scope").click();
    await page.getByRole("menuitemradio", { name: "未提交" }).click();
    await page.getByTestId("context-panel").getByText("gain = 2").first().waitFor();
    await page.getByTestId("commit-message").fill("Raise the gain");
    await page.getByTestId("commit").click();
    await expect.poll(() => git(tidewatch, "log", "--format=%s").trim()).toBe("Raise the gain\nStart");
    await expect.poll(() => git(tidewatch, "status", "--porcelain")).toBe("");
    // The next words are for the agent.
    await page.getByTestId("commit-message").waitFor({ state: "detached" });
    await page.keyboard.type("on");
    const composer = page.getByTestId("composer-input");
    await composer.filter({ hasText: "on" }).waitFor();
    await composer.clear();
  });

  test("stop ends a turn at once, and queued messages wait for the user", async () => {
    await send("wait 600");
    await page.getByTestId("composer-stop").waitFor();
    await send("read README.md");
    await page.getByTestId("queued-message-tray").filter({ hasText: "read README.md" }).waitFor();
    const tookMs = await page.getByTestId("composer-stop").evaluate(async (stop: HTMLElement) => {
      const pressed = performance.now();
      stop.click();
      while (document.querySelector("[data-testid=composer-stop]")) await new Promise(requestAnimationFrame);
      return performance.now() - pressed;
    });
    expect(tookMs).toBeLessThan(5_000); // a fraction of the turn, also on a busy machine
    const conversation = new URL(page.url()).hash.split("/").at(-1) ?? "";
    const readStatus = () => app.engine("GET", "/session/status", { directory: tidewatch });
    await expect.poll(readStatus).not.toHaveProperty(conversation);
    const before = await page.getByTestId("msg-assistant").count();
    await page.getByTestId("queued-message-tray").getByRole("button", { name: "继续" }).click();
    await expect.poll(() => page.getByTestId("msg-assistant").count()).toBeGreaterThan(before);
  });

  test("each conversation keeps its reading position", async () => {
    const view = page.getByTestId("transcript");
    const first = new URL(page.url()).hash;
    await view.hover();
    // The page listens before the wheel turns: a busy one would be told too late.
    const scroll = await view.evaluateHandle((element) => {
      const next = (type: string) => new Promise((resolve) => element.addEventListener(type, resolve, { once: true }));
      return { end: next("wheel").then(() => next("scrollend")) };
    });
    await page.mouse.wheel(0, -600);
    await scroll.evaluate(({ end }) => end.then(String));
    const position = () => view.evaluate(readingPosition);
    const read = await position();
    expect(read).not.toContain("wait 600");
    // A conversation gets its name once it has been at rest for a moment.
    const named = page.getByTestId("session-item").filter({ hasText: "read README.md" }).last();
    await named.waitFor();
    await page.getByTestId("session-new").click();
    await send("list");
    await answer().filter({ hasText: "README.md" }).waitFor();
    await named.click();
    await expect.poll(() => new URL(page.url()).hash).toBe(first);
    await expect.poll(position).toBe(read);
  });

  test("a new conversation opens with what was typed meanwhile, unless the user has opened another one", async () => {
    const field = page.getByTestId("composer-input");
    const prompts = page.getByTestId("msg-user");
    const first = new URL(page.url()).hash;
    const startSlowly = async (text: string) => {
      await app.engine("POST", "/test/rules", { body: [{ route: "POST /session", delayMs: 1_500, times: 1 }] });
      await page.getByTestId("session-new").click();
      await send(text);
    };
    await startSlowly("list the files");
    await page.keyboard.type("and then read one", { delay: 20 });
    await prompts.filter({ hasText: "list the files" }).waitFor();
    await expect.poll(() => field.textContent()).toBe("and then read one");
    await page.keyboard.press("Enter");
    await prompts.filter({ hasText: "and then read one" }).waitFor();

    const known = await page
      .getByTestId("session-item")
      .evaluateAll((rows) => rows.map((row) => row.dataset["sessionId"]));
    known.push(new URL(page.url()).hash.split("/").at(-1));
    const others = known.map((id) => `:not([data-session-id="${id}"])`).join("");
    const newest = page.locator(`[data-testid=session-item]${others}`).first();
    await startSlowly("list them again");
    await page.getByTestId("session-item").filter({ hasText: "read README.md" }).last().click();
    await send("list what is here");
    await prompts.filter({ hasText: "list what is here" }).waitFor();
    await newest.waitFor();
    expect(new URL(page.url()).hash).toBe(first);
    await newest.click();
    await prompts.filter({ hasText: "list them again" }).waitFor();
  });

  test.each(["重新连接", "知道了"])(
    "an engine killed in the middle of a turn comes back by itself, and after “%s” the page goes on",
    async (button) => {
      await send("wait 60");
      // Waits for this prompt's own answer: while the turn before still runs, the prompt is only queued.
      await answer().filter({ hasText: "Waiting 60 seconds" }).waitFor();
      const [engine] = children(app.run.process.pid ?? 0).filter((each) => each.command.includes("orvane-engine"));
      process.kill(engine?.pid ?? 0, "SIGKILL");
      const dialog = page.getByTestId("engine-unavailable-dialog").filter({ hasText: "运行引擎已恢复" });
      await dialog.getByRole("button", { name: button }).click();
      await send(`find ${button}`);
      await answer()
        .filter({ hasText: `Lines with “${button}”` })
        .waitFor();
    },
  );

  test("after quitting, no process is left", async () => {
    const started = descendants(app.run.process.pid ?? 0);
    expect(started.length).toBeGreaterThan(2);
    await app.stop();
    await expect.poll(() => started.filter((pid) => existsSync(`/proc/${pid}`))).toEqual([]);
  });
});
