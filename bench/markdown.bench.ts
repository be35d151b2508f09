/** What it costs the page to show an answer while it is written, beside other renderers of streamed Markdown. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { type Browser, chromium, type Page } from "playwright-core";
import { build, preview } from "vite";
import { findBrowser } from "../packages/shell/src/chromium/find.mjs";
import type { MarkdownBench, Stretch, ViewName } from "./markdown/page";
import { appendEnds, HARD_TEXTS, mixedText, mixedTextWithEnding } from "./markdown/texts";
import { traceAppends } from "./markdown/trace";
import { type BenchRow, median, row } from "./rows";

declare global {
  var bench: MarkdownBench;
}

/** Other renderers, each with what it does about active content such as scripts. */
const OTHERS: readonly (readonly [ViewName, string])[] = [
  ["streamdown", "sanitises"],
  ["react-markdown", "drops HTML"],
  ["streaming-markdown", "does not sanitise"],
  ["marked + dompurify", "sanitises"],
];
const MUST_LEAD: readonly ViewName[] = ["streamdown", "react-markdown"];
const SIZES_KIB = [4, 64, 256];
/** Main thread per 1,000 characters of a usual answer, and how long a long history may take until it can be read. */
const USUAL_KIB = 4;
const USUAL_LIMIT_MS = 130;
const READABLE_LIMIT_MS = 400;
const RUNS = 5;
/** Each measured run appends this many characters, one piece a frame, and goes on where the last one ended. */
const RUN_CHARS = 1024;
const RUN_BUDGET_MS = 1200;
const P95_LIMIT_MS = 8;
const LONGEST_LIMIT_MS = 50;
/** How many times as much an append to the longest answer may cost as one to the shortest. */
const GROWTH_LIMIT = 1.5;

const quantile = (values: readonly number[], part: number) =>
  values.toSorted((a, b) => a - b)[Math.min(values.length - 1, Math.floor(values.length * part))] ?? 0;

/** Each use gets a page of its own: no view inherits the garbage or the caches of another. */
type WithPage = <T>(use: (page: Page, browser: Browser) => Promise<T>) => Promise<T>;

async function withBrowser(use: (withPage: WithPage) => Promise<void>): Promise<void> {
  const outDir = await mkdtemp(join(tmpdir(), "ostrel-markdown-bench-"));
  const config = {
    configFile: false as const,
    root: join(import.meta.dirname, "markdown"),
    logLevel: "error" as const,
    plugins: [react()],
    build: { outDir, emptyOutDir: true, chunkSizeWarningLimit: 10_000 },
  };
  await build(config);
  const server = await preview({ ...config, preview: { host: "127.0.0.1", port: 0 } });
  const browser = await chromium.launch({ executablePath: findBrowser() ?? "chromium" });
  try {
    await use(async (usePage) => {
      const page = await browser.newPage({ viewport: { width: 1000, height: 900 } });
      page.on("pageerror", (error) => console.error(`page error: ${error.message}`));
      // Blocked for a fair comparison: the other renderers have neither colours nor formulas here.
      await page.route(/\/(?:highlighter|katex)-[\w-]+\.js$/, (request) => request.abort());
      await page.goto(server.resolvedUrls?.local[0] ?? "");
      await page.waitForFunction(() => "bench" in globalThis);
      return usePage(page, browser).finally(() => page.close());
    });
  } finally {
    await browser.close();
    await server.close();
    await rm(outDir, { recursive: true, force: true });
  }
}

const stretchOf = (from: number, to: number): Stretch => ({ from, ends: appendEnds(from, to) });

async function measureStream(withPage: WithPage, view: ViewName, text: string) {
  const chars: number[] = [];
  const traced = await withPage(async (page, browser) => {
    // An earlier answer loads the fonts, so that their third of a second isn't measured.
    await page.evaluate((input) => bench.keep(input.view, input.text, 8), { view, text: mixedText(8192) });
    await page.evaluate((input) => bench.begin(input.view, input.text), { view, text });
    const writeRun = async (runsLeft: number) => {
      const from = text.length - runsLeft * RUN_CHARS;
      await page.evaluate((length) => bench.skipTo(length), from);
      const input = { stretch: stretchOf(from, from + RUN_CHARS), budgetMs: RUN_BUDGET_MS };
      return page.evaluate(({ stretch, budgetMs }) => bench.write(stretch, budgetMs), input);
    };
    // One run before the measured ones, to warm up.
    await writeRun(RUNS + 1);
    return traceAppends(browser, page, async () => {
      for (let left = RUNS; left > 0; left -= 1) chars.push(await writeRun(left));
    });
  });
  const totals = traced.map(({ appendsMs }) => appendsMs.reduce((sum, ms) => sum + ms, 0));
  return {
    msPer1000: median(totals.map((ms, run) => (ms * 1000) / (chars[run] ?? 0))),
    p95Ms: median(traced.map(({ appendsMs }) => quantile(appendsMs, 0.95))),
    longestMs: median(traced.map(({ longestTaskMs }) => longestTaskMs)),
  };
}

async function compareStreams(withPage: WithPage, name: string, text: string, limitMs = Number.POSITIVE_INFINITY) {
  const own = await measureStream(withPage, "ostrel", text);
  const others: BenchRow[] = [];
  let toBeat = Number.POSITIVE_INFINITY;
  for (const [view, safety] of OTHERS) {
    const { msPer1000, p95Ms, longestMs } = await measureStream(withPage, view, text);
    if (MUST_LEAD.includes(view)) toBeat = Math.min(toBeat, msPer1000);
    const peaks = `95th percentile ${p95Ms.toFixed(1)} ms, longest task ${longestMs.toFixed(1)} ms`;
    others.push(row(`  ${view} (${safety})`, msPer1000, `ms; ${peaks}`));
  }
  const rows = [
    row(`${name}: main thread per 1,000 characters`, own.msPer1000, "ms", Math.min(limitMs, Math.round(toBeat))),
    ...others,
    row(`${name}: append, 95th percentile`, own.p95Ms, "ms", P95_LIMIT_MS),
    row(`${name}: longest task`, own.longestMs, "ms", LONGEST_LIMIT_MS),
  ];
  return { rows, msPer1000: own.msPer1000 };
}

async function heapMegabytes(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("HeapProfiler.collectGarbage");
  return (await devtools.send("Runtime.getHeapUsage")).usedSize / 1024 / 1024;
}

async function countRows(withPage: WithPage, view: ViewName): Promise<BenchRow[]> {
  const { replaced, lexed } = await withPage(async (page) => {
    await page.evaluate((input) => bench.begin(input.view, input.text), { view, text: mixedText(4096) });
    return page.evaluate((stretch) => bench.count(stretch), stretchOf(0, 4096));
  });
  const { endMs, wholeMs } = await withPage((page) =>
    page.evaluate((input) => bench.readable(input.view, input.text), { view, text: mixedText(256 * 1024) }),
  );
  const heap = await withPage(async (page) => {
    const before = await heapMegabytes(page);
    for (let seed = 0; seed < 10; seed += 1) {
      await page.evaluate((input) => bench.keep(input.view, input.text, 8), { view, text: mixedText(16_384, seed) });
    }
    return (await heapMegabytes(page)) - before;
  });
  // The others have lexers of their own, which can't be watched from outside.
  const isWatched = view === "ostrel" || view === "marked + dompurify";
  return [
    row(`${view}: nodes replaced per 1,000 characters of 4 KiB`, replaced * 1000, ""),
    ...(isWatched ? [row(`${view}: characters lexed for each one shown`, lexed, "")] : []),
    row(
      `${view}: the end of 256 KiB of history can be read after`,
      endMs,
      "ms",
      view === "ostrel" ? READABLE_LIMIT_MS : undefined,
    ),
    row(`${view}: all of it is there after`, wholeMs, "ms"),
    row(`${view}: heap grown by ten answers of 16 KiB`, heap, "MB"),
  ];
}

export async function run(): Promise<BenchRow[]> {
  const rows: BenchRow[] = [];
  await withBrowser(async (withPage) => {
    const costs: number[] = [];
    for (const size of SIZES_KIB) {
      // The measured appends lie half below `size` and half above it.
      const text = mixedTextWithEnding(size * 1024 + (RUNS * RUN_CHARS) / 2, (RUNS + 1) * RUN_CHARS);
      const limitMs = size === USUAL_KIB ? USUAL_LIMIT_MS : undefined;
      const compared = await compareStreams(withPage, `${size} KiB`, text, limitMs);
      rows.push(...compared.rows);
      costs.push(compared.msPer1000);
    }
    rows.push(row("cost of an append, 256 KiB ÷ 4 KiB", (costs.at(-1) ?? 0) / (costs[0] ?? 0), "", GROWTH_LIMIT));
    for (const [name, text] of Object.entries(HARD_TEXTS)) {
      rows.push(...(await compareStreams(withPage, name, text())).rows);
    }
    for (const view of ["ostrel" as const, ...OTHERS.map(([other]) => other)]) {
      rows.push(...(await countRows(withPage, view)));
    }
  });
  return rows;
}
