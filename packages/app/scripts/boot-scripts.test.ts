import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { findBrowser } from "../../shell/src/chromium/find.mjs";
import { withBootScripts } from "./boot-scripts.mjs";

// The application's own document in a real browser, with an entry module that each test chooses.
const ORIGIN = "http://127.0.0.1";
const READY = "globalThis.__ORVANE_ENTRY_BOOT__.markReady()";
let browser: Browser;
let html = "";

beforeAll(async () => {
  html = await withBootScripts(readFileSync(join(import.meta.dirname, "..", "index.html"), "utf8"));
  browser = await chromium.launch({ executablePath: findBrowser() ?? "chromium", chromiumSandbox: false });
});
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));
afterAll(() => browser.close());

/**
 * Opens the document on a dark system. The page's clock stands still: a busy machine must not use up the watchdog's ten
 * seconds.
 */
async function open(options: {
  storage?: Record<string, string>;
  /** The entry module's code; without it the module is missing. */
  entry?: string;
  /** Runs while the document is read, before it has a body. */
  early?: string;
}): Promise<Page> {
  const { storage = {}, entry, early } = options;
  const page = await browser.newPage({ colorScheme: "dark" });
  await page.clock.install({ time: new Date("2026-03-01T12:00:00Z") });
  await page.clock.pauseAt(new Date("2026-03-02T12:00:00Z"));
  await page.addInitScript((items) => void Object.assign(localStorage, items), storage);
  const files: Record<string, { contentType: string; body: string } | undefined> = {
    "/": {
      contentType: "text/html; charset=utf-8",
      body: early ? html.replace("</head>", `<script>${early}</script></head>`) : html,
    },
    "/src/shell/main.tsx": entry === undefined ? undefined : { contentType: "text/javascript", body: entry },
  };
  await page.route(`${ORIGIN}/**`, (route) =>
    route.fulfill(files[new URL(route.request().url()).pathname] ?? { status: 404 }),
  );
  await page.goto(ORIGIN);
  return page;
}

const shown = (page: Page) =>
  page.evaluate(() => ({
    cover: document.querySelector("#ostrel-startup-cover")?.textContent?.trim(),
    card: document.querySelector("[data-testid=ostrel-entry-failure] h1")?.textContent,
  }));

it("knows theme, sizes and earlier use before the document has anything to paint", async () => {
  const settings = { version: 1, theme: "system", fontSize: "large", autoScroll: true, notifications: true };
  const page = await open({
    storage: {
      "ostrel.settings": JSON.stringify({ ...settings, preferredDarkTheme: "mono", conversationFontSize: 18 }),
    },
    early: `const { dataset, style } = document.documentElement;
      globalThis.found = [dataset.theme, style.cssText, __ORVANE_ONBOARDING_BOOT__.legacyProfile];`,
    entry: READY,
  });
  expect(await page.evaluate("found")).toEqual(["mono", "--ui-font-size: 16px; --conversation-font-size: 18px;", true]);
});

it("leaves the storage alone until the style sheet has come and the browser knows the document", async () => {
  const sheet = '<link rel="stylesheet" href="./style.css">';
  const whole = await withBootScripts(`<head><!--boot-->${sheet}</head><body><!--boot-language--></body>`);
  const order = [sheet, "document.cookie", "localStorage"].map((text) => whole.indexOf(text));
  expect(order).toEqual(order.toSorted((a, b) => a - b));
  expect(order).not.toContain(-1);
});

describe("watching the start", () => {
  it.each([
    ["no language chosen", {}, "Ostrel 暂时无法启动"],
    ["English chosen", { storage: { "ostrel.locale": "en" } }, "Ostrel could not start"],
    ["a language that isn't ours", { early: 'document.documentElement.lang = "en-US"' }, "Ostrel 暂时无法启动"],
  ])("shows the card at once when the entry module is missing: %s", async (_name, options, card) => {
    expect(await shown(await open(options))).toEqual({ card });
  });

  it.each([
    ["what fails later", { entry: `${READY}; Promise.reject(new Error("later"))` }],
    ["a failure that it got over", { early: 'throw new Error("early")', entry: READY }],
  ])("leaves the application alone once it stands, in spite of %s", async (_name, options) => {
    const page = await open(options);
    await page.clock.runFor(20_000);
    expect(await shown(page)).toEqual({});
  });

  it("gives up after 10 s", async () => {
    const page = await open({ entry: "", storage: { "ostrel.locale": "en" } });
    await page.clock.runFor(9_999);
    expect(await shown(page)).toEqual({ cover: "Connecting to the Engine and checking sign-in status…" });
    await page.clock.runFor(1);
    expect(await shown(page)).toEqual({ card: "Ostrel could not start" });
  });

  it("gives up at once when a promise fails, and tries again when asked", async () => {
    const entry = `if (sessionStorage.tried) ${READY}; else { sessionStorage.tried = 1; Promise.reject(new Error("chunk")); }`;
    const page = await open({ entry });
    await Promise.all([page.waitForEvent("load"), page.getByRole("button", { name: "重新加载 Ostrel" }).click()]);
    expect(await shown(page)).toEqual({});
  });
});
