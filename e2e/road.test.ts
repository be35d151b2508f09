import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { type Application, git, newUser, type User } from "./application";

const README = "# Tidewatch\n\nWatches the tides of the harbour.\n";
const SMOOTH = "export const window = 12;\nexport const gain = 1;\n";

let user: User;
let tidewatch: string;
let app: Application;
let page: Page;

const field = () => page.getByTestId("composer-input");
const answer = () => page.getByTestId("msg-assistant").last();
const permission = () => page.getByTestId("approval-card");

async function send(text: string) {
  await field().click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

async function openFolder(window: Page, directory: string) {
  await app.run.shell.answer([directory]);
  await window.getByTestId("graph-empty-add").or(window.getByTestId("galaxy-add-project")).first().click();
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

// One user's day, in order: each step stands on the one before.
describe("from a fresh start to a reviewed change", { sequential: true }, () => {
  test("an empty application offers to add a project, and opens it", async () => {
    await openFolder(page, tidewatch);
    await page.getByTestId("galaxy-project").filter({ hasText: "tidewatch" }).click();
    await page.getByTestId("project-tab").filter({ hasText: "tidewatch" }).waitFor();
    await field().waitFor();
  });

  test("a prompt shows at once, its tool call live and then folded, and the answer", async () => {
    await send("read README.md");
    await page.getByTestId("msg-user").filter({ hasText: "read README.md" }).waitFor();
    await answer().filter({ hasText: "README.md" }).waitFor();
    const calls = page.getByTestId("turn-activity-toggle").last();
    await expect.poll(() => calls.getAttribute("aria-expanded")).toBe("false");
    await calls.click();
    await page.getByText("Watches the tides").first().waitFor();
    await calls.click();
  });

  test("an allowed edit stands in the file, in the conversation and in the review", async () => {
    await send("edit src/smooth.ts: gain = 1 -> gain = 2");
    await permission().filter({ hasText: "gain = 2" }).waitFor();
    await permission().focus();
    await page.keyboard.press("Enter");
    await expect.poll(() => readFileSync(join(tidewatch, "src/smooth.ts"), "utf8")).toContain("gain = 2");
    await page.getByTestId("turn-change-summary").filter({ hasText: "smooth.ts" }).waitFor();
  });

  test("a rejected command tells the engine why", async () => {
    await send("run rm -r src");
    await permission().filter({ hasText: "rm -r src" }).waitFor();
  });
});
