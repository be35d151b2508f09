import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Application, git, newUser, type User } from "./application";

const FIELD = "[data-testid=composer-input]";
const CHOSEN_TAB = ".context-aside [role=tab][aria-selected=true]";

let user: User;
let app: Application;
let page: Page;
let directory: string;

beforeEach(async () => {
  user = newUser();
  directory = user.project("tidewatch", { "a.txt": "ebb\n" });
  app = await user.start();
  page = await app.window();
});

afterEach(async () => {
  await app?.stop();
  user.remove();
});

const press = (key: string) => page.keyboard.press(key);

async function hold(key: string): Promise<void> {
  for (let repeat = 0; repeat < 3; repeat += 1) await page.keyboard.down(key);
  await page.keyboard.up(key);
}

/** A key right after a button has gone was meant for that button, and is ignored. */
const settle = () => page.waitForTimeout(500);

/** Waits until the focus is there, where it can be seen. */
async function focusIsOn(selector: string): Promise<void> {
  await page.locator(`${selector}:focus`).waitFor({ state: "attached" });
  await expect.poll(() => page.evaluate(findHiddenRing), { message: `the ring of ${selector}` }).toEqual([]);
}

/** What cuts off the ring around the element with the focus. Fields show a caret. */
function findHiddenRing(): string[] {
  const focused = document.activeElement as HTMLElement;
  if (focused.matches("input, textarea, [contenteditable]")) return [];
  const { outlineStyle, outlineWidth, outlineOffset } = getComputedStyle(focused);
  if (outlineStyle === "none") return ["no ring"];
  const reach = Number.parseFloat(outlineWidth) + Number.parseFloat(outlineOffset);
  const ring = focused.getBoundingClientRect();
  const cutting: string[] = [];
  for (let around = focused.parentElement; around; around = around.parentElement) {
    if (getComputedStyle(around).overflow === "visible") continue;
    const { top, bottom, left, right } = around.getBoundingClientRect();
    const isWhole =
      ring.top - reach >= top - 0.5 &&
      ring.bottom + reach <= bottom + 0.5 &&
      ring.left - reach >= left - 0.5 &&
      ring.right + reach <= right + 0.5;
    if (!isWhole) cutting.push(around.className);
  }
  return cutting;
}

/** Walks with Tab, or back with Shift+Tab. */
async function walkTo(selector: string, key = "Tab"): Promise<void> {
  for (let step = 0; step < 60; step += 1) {
    await press(key);
    if (await page.evaluate((wanted) => document.activeElement?.matches(wanted), selector)) return focusIsOn(selector);
  }
  throw new Error(`${key} doesn't lead to ${selector}`);
}

/** Adds the first project and opens it. */
async function openProject(): Promise<void> {
  await page.getByTestId("workspace-empty-add").waitFor();
  await walkTo("[data-testid=workspace-empty-add]");
  await app.run.shell.answer([directory]);
  await press("Enter");
  await focusIsOn("[data-testid=graph-project-open]");
  await settle();
  await press("Enter");
  await focusIsOn(FIELD);
}

async function send(text: string, steps: readonly object[]): Promise<void> {
  await app.engine("POST", "/test/steps", { body: { steps } });
  await page.keyboard.insertText(text);
  await press("Enter");
  await page.getByTestId("msg-user").filter({ hasText: text }).waitFor();
}

test("a day goes through by keyboard alone", async () => {
  await openProject();
  const write = { tool: "write", ask: false, input: { filePath: join(directory, "b.txt"), content: "flood\n" } };
  await send("Write it down", [write, { say: "The harbour is full." }]);
  await page.getByTestId("turn-change-summary").waitFor();
  await page.getByTestId("composer-send").waitFor();

  // Read
  await press("Tab");
  await press("ControlOrMeta+f");
  await focusIsOn("[data-testid=conversation-find-input]");
  await page.keyboard.insertText("harbour");
  await page.getByTestId("conversation-find-count").filter({ hasText: "1/1" }).waitFor();
  await press("Escape");
  await focusIsOn("[data-testid=transcript]");

  // Review and commit
  await press("ControlOrMeta+Shift+d");
  await focusIsOn(CHOSEN_TAB);
  await page.getByTestId("commit").waitFor();
  await walkTo("[data-testid=commit-message]");
  await page.keyboard.insertText("Flood");
  await walkTo("[data-testid=commit]");
  await press("Enter");
  await focusIsOn("[data-testid=review-scope]");
  expect(git(directory, "log", "-1", "--format=%s").trim()).toBe("Flood");

  // Terminal and browser, and back
  await press("Control+`");
  await focusIsOn("[data-testid=terminal-panel] textarea");
  await page.keyboard.type("echo tide > c.txt\n");
  await expect.poll(() => existsSync(join(directory, "c.txt"))).toBe(true);
  await press("Control+F6");
  await focusIsOn(CHOSEN_TAB);
  await press("ControlOrMeta+Shift+b");
  await focusIsOn("[data-testid=browser-pane] input");
  await press("Control+F6");
  await focusIsOn(CHOSEN_TAB);
  await press("ControlOrMeta+j");
  await focusIsOn("[data-testid=transcript]");

  // Another conversation
  await press("ControlOrMeta+n");
  await focusIsOn(FIELD);
  await send("What next?", [{ say: "The ebb." }]);
  await page.getByText("The ebb.").waitFor();
  const older = "[data-testid=session-item][aria-label^='Write it down']";
  await walkTo(older, "Shift+Tab");
  await press("Enter");
  await page.getByText("The harbour is full.").waitFor();
  await focusIsOn(older);
  await press("Enter");
  await focusIsOn(FIELD);

  // Home
  await walkTo("[data-testid=project-tab-close]", "Shift+Tab");
  await press("Enter");
  await page.getByTestId("graph-project-open").waitFor();
  await focusIsOn("main button");
});

test("a key that is held presses one button, and what is typed next isn't lost", async () => {
  await openProject();
  await send("Wait", [{ wait: 60_000 }]);
  const remove = page.getByRole("button", { name: "移出队列" });
  for (const [index, text] of ["One", "Two", "Three"].entries()) {
    await page.keyboard.insertText(text);
    await press("Enter");
    await remove.nth(index).waitFor();
  }
  await remove.first().focus();
  await hold("Enter");
  await expect.poll(() => remove.count()).toBeLessThan(3);
  await settle();
  expect(await remove.count()).toBe(2);
  await press("Space");
  await expect.poll(() => remove.count()).toBe(1);

  // The engine takes a second to confirm the stop.
  await app.engine("POST", "/test/rules", { body: { items: [{ route: "POST /session/*/abort", delayMs: 1_000 }] } });
  await walkTo("[data-testid=composer-stop]");
  await hold("Enter");
  await page.keyboard.type("3 more");
  await page.getByTestId("composer-stop").waitFor({ state: "detached" });
  expect(await page.locator(`${FIELD}:focus`).textContent()).toBe("3 more");
});

test("the composer keeps the focus, whatever is pressed with the mouse while the user writes", async () => {
  await openProject();
  writeFileSync(join(directory, "a.txt"), "flood\n");
  await send("Wait", [{ wait: 600_000 }]);
  const remove = page.getByRole("button", { name: "移出队列" });
  for (const [index, text] of ["One", "Two"].entries()) {
    await page.keyboard.insertText(text);
    await press("Enter");
    await remove.nth(index).waitFor();
  }
  await page.evaluate(() => window.dispatchEvent(new CustomEvent("ostrel:open-diff")));
  await page.keyboard.type("Half");
  const presses = [
    remove.first(),
    page.getByTestId("discard-all"),
    page.getByTestId("composer-run-mode-trigger"),
    page.getByTestId("session-menu"),
    page.getByTestId("notification-center-toggle"),
  ];
  for (const button of presses) {
    await button.click();
    await settle();
    await page.keyboard.type(" on");
  }
  expect(await page.locator(`${FIELD}:focus`).textContent()).toBe(`Half${" on".repeat(presses.length)}`);
  expect([await remove.count(), readFileSync(join(directory, "a.txt"), "utf8")]).toEqual([1, "flood\n"]);
  // Escape stops the work only when nothing is open that it can close.
  await press("Escape");
  await press("Escape");
  await page.getByTestId("discard-all").waitFor();
  await page.getByTestId("composer-stop").waitFor();
});

test("after a click that closes the workbench Enter sends no begun prompt, and the next letter goes on in it", async () => {
  await openProject();
  writeFileSync(join(directory, "a.txt"), "flood\n");
  await send("What now?", [{ say: "The ebb." }]);
  await page.keyboard.type("Half");
  for (const button of ["tb-toggle-output", "workbench-close"]) {
    await page.evaluate(() => window.dispatchEvent(new CustomEvent("ostrel:open-diff")));
    await page.getByTestId("commit-message").click();
    await page.keyboard.type("Ebb");
    if (button === "workbench-close") await page.getByTestId("tb-toggle-right").click();
    await page.getByTestId(button).click();
    await settle();
    await press("Enter");
    await page.keyboard.type(" on");
  }
  expect(await page.locator(`${FIELD}:focus`).textContent()).toBe("Half on on");
  // Who chooses another conversation goes on there, also if its workbench is closed.
  await page.getByTestId("session-new").first().click();
  await page.getByTestId("new-session").waitFor();
  await focusIsOn(FIELD);
  await send("What then?", [{ say: "The flood." }]);
  await page.evaluate(() => window.dispatchEvent(new CustomEvent("ostrel:open-diff")));
  await page.getByTestId("commit-message").click();
  await page.getByTestId("session-item").filter({ hasText: "What now?" }).first().click();
  await page.locator(`${FIELD}:focus`).filter({ hasText: "Half on on" }).waitFor();
});

test("words for the agent are no commit message, though all changes were nearly discarded before", async () => {
  await openProject();
  writeFileSync(join(directory, "a.txt"), "flood\n");
  await send("What now?", [{ say: "The ebb." }]);
  await page.evaluate(() => window.dispatchEvent(new CustomEvent("ostrel:open-diff")));
  await page.getByTestId("commit-message").click();
  await page.keyboard.type("Raise");
  await page.getByTestId("discard-all").click();
  await page.locator(FIELD).click();
  await page.keyboard.type("Half");
  await page.getByText("The ebb.").click();
  await press("Escape");
  await settle();
  await page.keyboard.type(" on");
  expect(await page.locator(`${FIELD}:focus`).textContent()).toBe("Half on");
});

test("a press in the menu of a right click leaves the focus in the field that its commands are for", async () => {
  await openProject();
  await page.locator(FIELD).click({ button: "right" });
  await page.locator("body > :popover-open").waitFor({ state: "attached" });
  const [x, y] = await page.locator(FIELD).evaluate((field) => {
    const { left, top, width, height } = field.getBoundingClientRect();
    return [left + width / 2 + 20, top + height / 2 + 20] as const;
  });
  await page.mouse.move(x, y);
  await page.mouse.down();
  expect(await page.locator(`${FIELD}:focus`).count()).toBe(1);
});

test("after a click into the answer of a side question the next words are a question, not a prompt", async () => {
  await openProject();
  await send("What now?", [{ say: "The ebb." }]);
  await page.keyboard.type("/btw Why?");
  await press("Enter");
  const side = page.getByTestId("btw-window");
  const answer = side.getByText("Why?").last();
  await expect.poll(() => side.getByText("Why?").count()).toBe(2);
  for (const before of [side.getByRole("textbox"), page.locator(FIELD)]) {
    await before.click();
    await answer.click();
    await page.keyboard.type("So ");
  }
  expect(await side.getByRole("textbox").inputValue()).toBe("So So ");
  expect(await page.locator(FIELD).textContent()).toBe("");
});

test("after a click into an answer the menu's keys work as before", async () => {
  await openProject();
  await send("What now?", [{ say: "The ebb." }]);
  await page.keyboard.type("Half");
  await page.getByText("The ebb.").click();
  const closed = page.waitForEvent("close");
  await press("Control+q");
  await closed;
});
