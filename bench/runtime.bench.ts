/** How fast events get into the store, a long conversation, a flood of events, and a bad connection. In a browser. */
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { isDeepStrictEqual } from "node:util";
import { build } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { runFaults } from "../packages/app/test/faultRun";
import { startEngine } from "../packages/engine/test/standin";
import { findBrowser } from "../packages/shell/src/chromium/find.mjs";
import { type BenchRow, median, row } from "./rows";
import { type FloodOutcome, floodWindow } from "./runtimeFlood";
import type { measures as pageMeasures } from "./runtimePage";

declare global {
  var measures: typeof pageMeasures;
}

const RECORDED_EVENTS = 50_000;
const LONG_SESSION_MESSAGES = 10_000;
const CUTS = 100;
/** Connections are cut after at most this time: with the waits before new ones, all `CUTS` take about a minute. */
const CONNECTION_MAX_LIFE_MS = 600;

async function bundlePage(): Promise<string> {
  const bundle = await build({
    entryPoints: [fileURLToPath(new URL("./runtimePage.ts", import.meta.url))],
    bundle: true,
    write: false,
    format: "iife",
    target: "es2023",
    minify: true,
    define: { "process.env.NODE_ENV": '"production"', "import.meta.env": "{}" },
  });
  return bundle.outputFiles[0]?.text ?? "";
}

type OpenPage = () => Promise<Page>;

async function measureStore(openPage: OpenPage): Promise<BenchRow[]> {
  const directory = await mkdtemp(join(tmpdir(), "ostrel-bench-"));
  const engine = await startEngine();
  const target = { url: engine.url, password: engine.password, directory };
  async function replay(alone: boolean) {
    const { id } = await engine.seed(directory, 0);
    const page = await openPage();
    const given = { ...target, sessionID: id, count: RECORDED_EVENTS, alone };
    return page.evaluate((input) => measures.replay(input), given).finally(() => page.close());
  }
  try {
    const reduced = await replay(true);
    const followed = await replay(false);
    const { id } = await engine.seed(directory, LONG_SESSION_MESSAGES);
    const page = await openPage();
    const { pages, loaded } = await page.evaluate((input) => measures.pageBack(input), { ...target, sessionID: id });
    await page.close();
    const tenth = Math.floor(pages.length / 10);
    const [first, last] = [median(pages.slice(0, tenth)), median(pages.slice(-tenth))];
    return [
      row(`${RECORDED_EVENTS} events: parsing alone`, reduced.parseMs, "ms"),
      row("split, coalesced and reduced, against parsing", reduced.pathMs / reduced.parseMs, "times", 3),
      row("with all that follows the store, against parsing", followed.pathMs / followed.parseMs, "times"),
      { ...row("messages paged back", loaded, "messages"), ok: loaded === LONG_SESSION_MESSAGES },
      row("one of the first ten pages", first, "ms"),
      row("one of the last ten, against it", last / first, "times", 1.5),
    ];
  } finally {
    await engine.stop();
    await rm(directory, { recursive: true, force: true });
  }
}

function floodRows(where: string, outcome: FloodOutcome): BenchRow[] {
  const { eventsPerSecond, longTasksMs, longestTaskMs, heapBeforeMb, heapAfterMb, textMb } = outcome;
  return [
    row(`events for 30 s into ${where}`, eventsPerSecond, "a second"),
    row("tasks above 50 ms", longTasksMs.length, "tasks", 0),
    row("the longest task, by the processor's time", longestTaskMs, "ms", 30),
    row("heap before", heapBeforeMb, "MB"),
    row("heap afterwards, against before plus the text", heapAfterMb / (heapBeforeMb + textMb), "times", 1.1),
  ];
}

async function measureFlood(): Promise<BenchRow[]> {
  const { shown, held } = await floodWindow();
  return [...floodRows("a conversation that is held", held), ...floodRows("the conversation on show", shown)];
}

async function measureFaults(openPage: OpenPage): Promise<BenchRow[]> {
  const page = await openPage();
  const sent: (string | null)[] = [];
  page.on("request", (request) => {
    if (request.method() === "POST" && request.url().endsWith("/prompt_async")) sent.push(request.postData());
  });
  const { seconds, prompts, askedTwice, held, fresh } = await runFaults({
    cuts: CUTS,
    maxLifeMs: CONNECTION_MAX_LIFE_MS,
    async openWindow(url, password, directory) {
      await page.evaluate((target) => measures.startUser(target), { url, password, directory });
      return {
        open: (sessionIDs) => page.evaluate((ids) => busyUser.open(ids), sessionIDs),
        work: () => page.evaluate(() => busyUser.work()),
        knowledge: () => page.evaluate(() => busyUser.knowledge()),
      };
    },
  });
  const differing = Object.entries(fresh).filter(([key, value]) => !isDeepStrictEqual(Reflect.get(held, key), value));
  return [
    row(`${CUTS} cuts, spoiled answers and a restart`, seconds, "s"),
    row("prompts meanwhile", prompts, "prompts"),
    row("prompts that the page sent twice", sent.length - new Set(sent).size, "prompts", 0),
    // Browsers repeat a request by themselves when a kept connection ends without an answer. By the message's id the
    // engine takes both as one prompt.
    row("prompts that the browser repeated", askedTwice, "prompts"),
    row("lists that differ from a fresh read", differing.length, "lists", 0),
  ];
}

export async function run(): Promise<BenchRow[]> {
  const html = `<!doctype html><meta charset="utf-8"><script>${await bundlePage()}</script>`;
  const server = createServer((_request, response) => response.setHeader("content-type", "text/html").end(html));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  const browser = await chromium.launch({ executablePath: findBrowser() ?? "chromium" });
  const openPage = async () => {
    const page = await browser.newPage();
    await page.goto(`http://127.0.0.1:${typeof address === "object" ? address?.port : ""}/`);
    return page;
  };
  try {
    return [...(await measureStore(openPage)), ...(await measureFlood()), ...(await measureFaults(openPage))];
  } finally {
    await browser.close();
    server.close();
  }
}
