import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { findBrowser } from "../../../scripts/browser.mjs";
import { bootHead } from "./boot-scripts.mjs";

// The application's own document in a real browser, with an entry module that each test chooses.
let browser: Browser;
let origin = "";
let html = "";
const server = createServer((request, response) => {
  if (request.url === "/") response.setHeader("content-type", "text/html; charset=utf-8").end(html);
  else response.writeHead(404).end();
});

beforeAll(async () => {
  html = readFileSync(join(import.meta.dirname, "..", "index.html"), "utf8").replace("<!--boot-->", await bootHead());
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  browser = await chromium.launch({ executablePath: findBrowser() ?? "chromium", chromiumSandbox: false });
});

afterAll(async () => {
  await browser.close();
  server.close();
});

async function open(options: {
  storage?: Record<string, unknown>;
  dark?: boolean;
  now?: string;
  /** The entry module's code; without it the module is missing. */
  entry?: string;
  bridge?: boolean;
  language?: string;
}): Promise<Page> {
  const context = await browser.newContext({
    colorScheme: options.dark ? "dark" : "light",
    timezoneId: "Asia/Shanghai",
  });
  const page = await context.newPage();
  if (options.now) await page.clock.install({ time: new Date(options.now) });
  await page.addInitScript(
    ({ storage, bridge }) => {
      for (const [key, value] of Object.entries(storage)) {
        localStorage.setItem(key, typeof value === "string" ? value : JSON.stringify(value));
      }
      if (bridge) Object.assign(globalThis, { ostrel: { getOnboardingState: async () => ({}) } });
    },
    { storage: options.storage ?? {}, bridge: options.bridge ?? false },
  );
  const { entry, language } = options;
  if (entry !== undefined) {
    await page.route("**/src/shell/main.tsx", (route) =>
      route.fulfill({ contentType: "text/javascript", body: entry }),
    );
  }
  if (language) {
    const body = html.replace('lang="zh-CN"', `lang="${language}"`);
    await page.route(`${origin}/`, (route) => route.fulfill({ contentType: "text/html; charset=utf-8", body }));
  }
  await page.goto(origin);
  return page;
}

const READY = "globalThis.__ORVANE_ENTRY_BOOT__.markReady()";
const SETTINGS = { version: 1, theme: "white", fontSize: "medium", autoScroll: true, notifications: true };

describe("theme before the first paint", () => {
  const automatic = { enabled: true, lastLight: "cream", lastDark: "mono", overrideDay: null };
  const forecast = { sunrise: "05:00", sunset: "20:00", timeZone: "Europe/Berlin" };
  it.each([
    ["nothing stored", {}, { theme: "white", ui: "14px", conversation: "14px" }],
    [
      "system, dark, own dark theme",
      { dark: true, storage: { "ostrel.settings": { ...SETTINGS, theme: "system", preferredDarkTheme: "mono" } } },
      { theme: "mono", ui: "14px", conversation: "14px" },
    ],
    [
      "system, dark, a light theme as dark one",
      { dark: true, storage: { "ostrel.settings": { ...SETTINGS, theme: "system", preferredDarkTheme: "cream" } } },
      { theme: "dark", ui: "14px", conversation: "14px" },
    ],
    [
      "an invalid document counts as none",
      { storage: { "ostrel.settings": { ...SETTINGS, theme: "dark", fontSize: "giant", customFontSize: 18 } } },
      { theme: "white", ui: "14px", conversation: "14px" },
    ],
    [
      "sizes are clamped",
      { storage: { "ostrel.settings": { ...SETTINGS, customFontSize: 25, conversationFontSize: 11.4 } } },
      { theme: "white", ui: "20px", conversation: "12px" },
    ],
    [
      "automatic, one minute before the night",
      { now: "2026-03-02T18:29:00+08:00", storage: { "ostrel.settings": SETTINGS, "ostrel.theme.auto.v1": automatic } },
      { theme: "cream", ui: "14px", conversation: "14px" },
    ],
    [
      "automatic, night",
      { now: "2026-03-02T18:30:00+08:00", storage: { "ostrel.settings": SETTINGS, "ostrel.theme.auto.v1": automatic } },
      { theme: "mono", ui: "14px", conversation: "14px" },
    ],
    [
      "automatic, but picked by hand today",
      {
        now: "2026-03-02T22:00:00+08:00",
        storage: {
          "ostrel.settings": SETTINGS,
          "ostrel.theme.auto.v1": { ...automatic, overrideDay: "2026-03-02" },
        },
      },
      { theme: "white", ui: "14px", conversation: "14px" },
    ],
    [
      "the forecast's sun, in its own time zone",
      {
        now: "2026-03-02T19:00:00+08:00", // noon in Berlin
        storage: {
          "ostrel.settings": SETTINGS,
          "ostrel.theme.auto.v1": automatic,
          "ostrel.weather.v1": forecast,
        },
      },
      { theme: "cream", ui: "14px", conversation: "14px" },
    ],
    [
      "a forecast that the user has switched off",
      {
        now: "2026-03-02T19:00:00+08:00",
        storage: {
          "ostrel.settings": SETTINGS,
          "ostrel.theme.auto.v1": automatic,
          "ostrel.weather.v1": forecast,
          "ostrel.weather.prefs.v1": { info: false, fx: false },
        },
      },
      { theme: "mono", ui: "14px", conversation: "14px" },
    ],
  ])("%s", async (_name, options, expected) => {
    const page = await open({ ...options, entry: READY });
    const look = await page.evaluate(() => {
      const { dataset, style } = document.documentElement;
      return {
        theme: dataset["theme"],
        ui: style.getPropertyValue("--ui-font-size"),
        conversation: style.getPropertyValue("--conversation-font-size"),
      };
    });
    expect(look).toEqual(expected);
    await page.context().close();
  });
});

describe("evidence of earlier use", () => {
  const marker = (status: string) => ({ version: 1, status });
  it.each([
    ["old profile, no host", { "ostrel.prefs.global": "{}" }, false, true, marker("completed")],
    ["new profile", {}, true, false, marker("pending")],
    ["old profile: the host decides", { "ostrel.lastSession.x": "1" }, true, true, null],
    [
      "once found new, it stays new",
      { "ostrel.settings": "{}", "ostrel.onboarding.v1": marker("pending") },
      true,
      false,
      marker("pending"),
    ],
    [
      "a broken marker is decided afresh",
      { "ostrel.settings": "{}", "ostrel.onboarding.v1": "{" },
      false,
      true,
      marker("completed"),
    ],
  ])("%s", async (_name, storage, bridge, legacyProfile, stored) => {
    const page = await open({ storage, bridge, entry: READY });
    const found = await page.evaluate(() => ({
      legacyProfile: globalThis.__ORVANE_ONBOARDING_BOOT__?.legacyProfile,
      stored: JSON.parse(localStorage.getItem("ostrel.onboarding.v1") ?? "null"),
    }));
    expect(found).toEqual({ legacyProfile, stored });
    await page.context().close();
  });
});

describe("watching the start", () => {
  it("shows the card at once when the entry module is missing, in the document's language", async () => {
    for (const [language, heading] of [
      ["zh-CN", "Ostrel 暂时无法启动"],
      ["en", "Ostrel could not start"],
      ["en-US", "Ostrel 暂时无法启动"],
    ] as const) {
      const page = await open({ language });
      const card = page.getByTestId("ostrel-entry-failure");
      await card.getByRole("heading", { name: heading }).waitFor({ timeout: 2_000 });
      expect(await page.locator("#ostrel-startup-cover").count()).toBe(0);
      await page.context().close();
    }
  });

  it("leaves the page alone once the application stands", async () => {
    const page = await open({ now: "2026-03-02T12:00:00Z", entry: `${READY}; Promise.reject(new Error("later"))` });
    await page.clock.runFor(20_000);
    expect(await page.locator("#ostrel-startup-cover, .ostrel-entry-failure").count()).toBe(0);
    await page.context().close();
  });

  it("gives up after 10 s, and at once when a promise fails", async () => {
    const silent = await open({ now: "2026-03-02T12:00:00Z", entry: "" });
    await silent.clock.runFor(9_900);
    expect(await silent.locator(".ostrel-entry-failure").count()).toBe(0);
    await silent.clock.runFor(200);
    expect(await silent.locator(".ostrel-entry-failure").count()).toBe(1);
    await silent.context().close();

    const failing = await open({ entry: 'Promise.reject(new Error("chunk"))' });
    await failing.getByTestId("ostrel-entry-failure").waitFor({ timeout: 2_000 });
    await failing.getByRole("button").click();
    await failing.waitForLoadState();
    await failing.context().close();
  });
});
