/** What it costs the page to show an answer while it is written, beside other renderers of streamed Markdown. */
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { type CDPSession, chromium, type Page } from "playwright-core";
import { build, type Plugin, preview } from "vite";
import { type MarkdownRenderState, updateMarkdownRenderState } from "../packages/app/src/markdown/sections/split";
import { findBrowser } from "../scripts/browser.mjs";
import type { MarkdownBench, StreamResult, StreamRun, ViewName } from "./markdown/page";
import { appendEnds, HARD_TEXTS, mixedText } from "./markdown/texts";

export interface BenchRow {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly limit?: number;
  readonly ok?: boolean;
}

declare global {
  var bench: MarkdownBench;
}

/** With how each of them keeps active content out. */
const OTHERS: Readonly<Record<Exclude<ViewName, "ostrel">, string>> = {
  streamdown: "sanitises",
  "react-markdown": "drops HTML",
  "streaming-markdown": "does not sanitise",
  "marked + dompurify": "sanitises",
};
const MUST_LEAD: readonly ViewName[] = ["streamdown", "react-markdown"];
const SIZES_KIB = [4, 64, 256];
const RUNS = 5;
const HARD_RUNS = 3;
/** Of a long answer only its end is streamed; what stands before it is there already. */
const STREAMED_CHARS = 4096;
const RUN_BUDGET_MS = 800;
const P95_LIMIT_MS = 8;
const LONGEST_LIMIT_MS = 50;

const sorted = (values: readonly number[]) => [...values].sort((a, b) => a - b);
const quantile = (values: readonly number[], part: number) =>
  sorted(values)[Math.min(values.length - 1, Math.floor(values.length * part))] ?? 0;
const median = (values: readonly number[]) => quantile(values, 0.5);

function row(name: string, value: number, unit: string, limit?: number): BenchRow {
  const measured = { name, value: Math.round(value * 100) / 100, unit };
  return limit === undefined ? measured : { ...measured, limit: Math.round(limit * 100) / 100, ok: value <= limit };
}

/** Views import their styles for the effect alone; a build would drop them as unused. */
const keepStyles: Plugin = {
  name: "keep-styles",
  enforce: "post",
  transform: (code, id) => (id.endsWith(".module.css") ? { code, map: null, moduleSideEffects: "no-treeshake" } : null),
};

async function withPage<T>(use: (page: Page, devtools: CDPSession) => Promise<T>): Promise<T> {
  const outDir = await mkdtemp(join(tmpdir(), "ostrel-markdown-bench-"));
  const config = {
    configFile: false as const,
    root: join(import.meta.dirname, "markdown"),
    logLevel: "error" as const,
    plugins: [react(), keepStyles],
    css: { modules: { generateScopedName: "[local]" } },
    build: { outDir, emptyOutDir: true, chunkSizeWarningLimit: 10_000 },
  };
  await build(config);
  const server = await preview({ ...config, preview: { host: "127.0.0.1", port: 0 } });
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? "chromium",
    // Frames follow each other as fast as they are drawn: nobody waits for a screen.
    args: ["--disable-frame-rate-limit", "--disable-gpu-vsync"],
  });
  try {
    const page = await browser.newPage({ viewport: { width: 1000, height: 900 } });
    page.on("pageerror", (error) => console.error(`page error: ${error.message}`));
    await page.goto(server.resolvedUrls?.local[0] ?? "");
    await page.waitForFunction(() => "bench" in globalThis);
    const devtools = await page.context().newCDPSession(page);
    await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
    return await use(page, devtools);
  } finally {
    await browser.close();
    await server.close();
    await rm(outDir, { recursive: true, force: true });
  }
}

async function metric(devtools: CDPSession, name: string): Promise<number> {
  const { metrics } = await devtools.send("Performance.getMetrics");
  return metrics.find((each) => each.name === name)?.value ?? 0;
}

interface Measured extends StreamResult {
  /** Time of the main thread for 1,000 characters, styles and layout included. */
  readonly msPer1000: number;
}

async function measure(page: Page, devtools: CDPSession, run: StreamRun): Promise<Measured> {
  await page.evaluate((input) => bench.prepare(input), run);
  const before = await metric(devtools, "TaskDuration");
  const result = await page.evaluate((input) => bench.stream(input), run);
  const seconds = (await metric(devtools, "TaskDuration")) - before;
  await page.evaluate(() => bench.finish());
  return { ...result, msPer1000: (seconds * 1_000_000) / result.chars };
}

function streamRun(view: ViewName, text: string): StreamRun {
  const from = Math.max(0, text.length - STREAMED_CHARS);
  return { view, text, from, ends: appendEnds(from, text.length), budgetMs: RUN_BUDGET_MS };
}

/** The median of several runs; the views take turns, so that a busy machine slows all of them. */
async function compare(page: Page, devtools: CDPSession, text: string, views: readonly ViewName[], runs = RUNS) {
  const results = new Map<ViewName, Measured[]>(views.map((view) => [view, []]));
  for (let round = 0; round <= runs; round += 1) {
    for (const view of views) {
      const measured = await measure(page, devtools, streamRun(view, text));
      // The first round warms up.
      if (round > 0) results.get(view)?.push(measured);
    }
  }
  const resultsOf = (view: ViewName) => results.get(view) ?? [];
  return {
    cost: (view: ViewName) => median(resultsOf(view).map(({ msPer1000 }) => msPer1000)),
    p95: (view: ViewName) => median(resultsOf(view).map(({ durations }) => quantile(durations, 0.95))),
    longest: (view: ViewName) => median(resultsOf(view).map(({ durations }) => Math.max(...durations))),
  };
}

/** How often each character passes the lexer while the text grows. */
function lexedPerChar(text: string): number {
  let lexed = 0;
  let state: MarkdownRenderState | undefined;
  for (const end of appendEnds(0, text.length)) {
    state = updateMarkdownRenderState(state, text.slice(0, end), true).state;
    lexed += state.tail.length;
  }
  return lexed / text.length;
}

function specText(): string {
  const require = createRequire(import.meta.url);
  return readFileSync(join(require.resolve("commonmark-spec/package.json"), "../spec.txt"), "utf8");
}

export async function run(): Promise<BenchRow[]> {
  const rows: BenchRow[] = [];
  const views: ViewName[] = ["ostrel", "streamdown", "react-markdown", "streaming-markdown", "marked + dompurify"];
  await withPage(async (page, devtools) => {
    for (const size of SIZES_KIB) {
      const { cost, p95, longest } = await compare(page, devtools, mixedText(size * 1024), views);
      const leaderLimit = Math.min(...MUST_LEAD.map(cost));
      rows.push(row(`${size} KiB: main thread per 1,000 characters`, cost("ostrel"), "ms", leaderLimit));
      for (const [view, safety] of Object.entries(OTHERS)) {
        const name = views.find((each) => each === view);
        if (name) rows.push(row(`${size} KiB: the same, ${view} (${safety})`, cost(name), "ms"));
      }
      rows.push(row(`${size} KiB: append, 95th percentile`, p95("ostrel"), "ms", P95_LIMIT_MS));
      rows.push(row(`${size} KiB: append, longest`, longest("ostrel"), "ms", LONGEST_LIMIT_MS));
    }
    await page.evaluate(() => bench.setFading(true));
    const fading = await compare(page, devtools, mixedText(4096), ["ostrel"]);
    rows.push(row("4 KiB: the same, new text fading in", fading.cost("ostrel"), "ms"));
    await page.evaluate(() => bench.setFading(false));
    for (const [name, text] of Object.entries({ ...HARD_TEXTS, "CommonMark's own text": specText })) {
      const { cost, longest } = await compare(page, devtools, text(), ["ostrel", "streamdown"], HARD_RUNS);
      rows.push(row(`${name}: main thread per 1,000 characters`, cost("ostrel"), "ms", cost("streamdown")));
      rows.push(row(`${name}: longest append`, longest("ostrel"), "ms", LONGEST_LIMIT_MS));
    }
    const short = streamRun("ostrel", mixedText(4096));
    for (const view of views) {
      const replaced = await page.evaluate((input) => bench.countReplaced(input), { ...short, view });
      rows.push(row(`nodes replaced per 1,000 characters, ${view}`, replaced, ""));
    }
    const history = mixedText(256 * 1024);
    rows.push(
      row("256 KiB of history can be read after", await page.evaluate((text) => bench.readable(text), history), "ms"),
    );
    for (let answer = 0; answer < 10; answer += 1) {
      await measure(page, devtools, streamRun("ostrel", mixedText(64 * 1024, answer)));
    }
    await devtools.send("HeapProfiler.collectGarbage");
    rows.push(row("heap after ten answers", (await metric(devtools, "JSHeapUsedSize")) / 1024 / 1024, "MB"));
  });
  rows.push(row("characters lexed for each one shown", lexedPerChar(mixedText(64 * 1024)), ""));
  return rows;
}
