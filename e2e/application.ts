import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { encodeDirectoryHeader } from "@ostrel/protocol/wire";
import { startForTest, type TestRun } from "@ostrel/shell/chromium/testing";
import { type Browser, chromium, type Page } from "playwright-core";
import { TestRunner } from "vitest";

const ROOT = join(import.meta.dirname, "..");
const HOST = join(ROOT, "packages", "desktop", "main.mjs");
export const ENGINE = join(ROOT, "packages", "engine", "dist", "orvane-engine.mjs");
/** Like the tests' own limits, these only end what hangs. */
const WINDOW_WAIT_MS = 120_000;
export const ACTION_WAIT_MS = 120_000;

/** A made-up user: a home folder with everything that the application keeps, which outlives its runs. */
export interface User {
  readonly folder: string;
  /** Makes a git repository with these files, all committed, and returns its path. */
  project(name: string, files: Readonly<Record<string, string>>): string;
  start(env?: Record<string, string>): Promise<Application>;
  /** Starts the application with nothing that drives or watches its pages. */
  launch(): TestRun;
  /** For `start`: an engine that begins only when it is let go. */
  holdEngine(): { readonly env: Record<string, string>; letGo(): void };
  remove(): void;
}

export interface Application {
  readonly run: TestRun;
  /** The window opened as number `index`, ready for use. */
  window(index?: number): Promise<Page>;
  /** A request to the engine of this run, with the run's password. */
  engine(method: string, path: string, options?: { directory?: string; body?: unknown }): Promise<unknown>;
  stop(): Promise<void>;
}

export function newUser(): User {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-e2e-"));
  const path = (name: string) => {
    const made = join(folder, name);
    mkdirSync(made, { recursive: true });
    return made;
  };
  const own = {
    HOME: path("home"),
    XDG_CONFIG_HOME: path("config"),
    TMPDIR: path("tmp"),
    ORVANE_TEST_HOME: path("home"),
    OSTREL_ENGINE_BINARY: ENGINE,
    ORVANE_STANDIN_TEST: "{}",
    // The certificates of the user who runs the tests: Node.js would read them at each start, which takes longer than
    // all else.
    NODE_EXTRA_CA_CERTS: undefined,
  };
  return {
    folder,
    project(name, files) {
      const directory = path(join("projects", name));
      for (const [file, text] of Object.entries(files)) {
        mkdirSync(dirname(join(directory, file)), { recursive: true });
        writeFileSync(join(directory, file), text);
      }
      git(directory, "init", "--quiet", "--initial-branch=main");
      git(directory, "config", "user.name", "Lin Wei");
      git(directory, "config", "user.email", "lin@example.com");
      git(directory, "add", "--all");
      git(directory, "commit", "--quiet", "--message", "Start");
      return directory;
    },
    start: (env = {}) => start({ ...own, ...env }),
    launch: () => startForTest(HOST, own),
    holdEngine() {
      const [launcher, gate] = [join(folder, "held-engine"), join(folder, "gate")];
      const script = `#!/bin/sh\nuntil [ -e "$GATE" ]; do sleep 0.05; done\nexec "$ENGINE" "$@"\n`;
      writeFileSync(launcher, script, { mode: 0o755 });
      return { env: { OSTREL_ENGINE_BINARY: launcher, GATE: gate, ENGINE }, letGo: () => writeFileSync(gate, "") };
    },
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
  };
}

export function git(directory: string, ...args: string[]): string {
  return execFileSync("git", args, { cwd: directory, encoding: "utf8" });
}

async function start(env: NodeJS.ProcessEnv): Promise<Application> {
  const run = startForTest(HOST, env);
  let browser: Browser;
  try {
    browser = await chromium.connectOverCDP(await run.address());
  } catch (error) {
    await run.stop();
    throw error;
  }
  const window = (index = 0) => applicationWindow(browser, index);
  return {
    run,
    window,
    async engine(method, path, { directory, body } = {}) {
      const page = await window();
      const server = await page.evaluate(() =>
        (
          globalThis as unknown as { ostrel: { getServer(): Promise<{ url: string; password: string }> } }
        ).ostrel.getServer(),
      );
      const response = await fetch(server.url + path, {
        method,
        headers: {
          authorization: `Basic ${Buffer.from(`orvane:${server.password}`).toString("base64")}`,
          "content-type": "application/json",
          ...(directory && { "x-orvane-directory": encodeDirectoryHeader(directory) }),
        },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      });
      const text = await response.text();
      if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text}`);
      return text ? JSON.parse(text) : undefined;
    },
    async stop() {
      const test = TestRunner.getCurrentTest();
      if (test?.result?.state === "fail") Object.assign(test.meta, { windows: await describeWindows(browser) });
      await browser.close(); // ends only this connection
      await run.stop();
    },
  };
}

/** What a failed test leaves on show, for the end of its report. */
function describeWindows(browser: Browser): Promise<string[]> {
  const pages = browser.contexts().flatMap((context) => context.pages());
  return Promise.all(
    pages.map((page) => page.locator("body").ariaSnapshot({ mode: "ai", timeout: 5_000 }).catch(String)),
  );
}

async function applicationWindow(browser: Browser, index: number): Promise<Page> {
  const deadline = Date.now() + WINDOW_WAIT_MS;
  while (Date.now() < deadline) {
    const page = browser
      .contexts()
      .flatMap((context) => context.pages())
      .filter((each) => each.url().startsWith("file:"))[index];
    if (page) {
      page.setDefaultTimeout(ACTION_WAIT_MS);
      await page.waitForFunction(() => "ostrel" in globalThis, undefined, { polling: 20 });
      return page;
    }
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  throw new Error(`The application has no window ${index + 1}`);
}

/** Writes a prompt and sends it with Enter, pressed once. */
export async function sendPrompt(page: Page, text: string): Promise<void> {
  const field = page.getByTestId("composer-input");
  await field.click();
  await page.keyboard.insertText(text);
  const draft = field.filter({ hasText: text });
  await draft.waitFor();
  await page.keyboard.press("Enter");
  await draft.waitFor({ state: "detached" });
}

/** Opens a project from the home view. */
export async function openProject(page: Page, name: string): Promise<void> {
  await page.getByTestId("graph-project-open").filter({ hasText: name }).click();
  await page.getByTestId("composer-input").waitFor();
}

/** Adds this folder on the empty home view, and opens a new conversation in it. */
export async function openFirstProject(app: Application, directory: string): Promise<Page> {
  const page = await app.window();
  await app.run.shell.answer([directory]);
  await page.getByTestId("workspace-empty-add").click();
  await openProject(page, basename(directory));
  return page;
}
