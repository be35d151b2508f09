/** The conversation view: a long conversation must stream and open like a short one. In a real page. */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";
import { findBrowser } from "../scripts/browser.mjs";
import type { measures as pageMeasures } from "./transcriptPage";

interface BenchRow {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly limit?: number;
  readonly ok?: boolean;
}

const SHORT_MESSAGES = 50;
const LONG_MESSAGES = 2000;
const PIECES = 2000;
const PIECES_PER_SECOND = 200;
const OPENINGS = 7;

function row(name: string, value: number, unit: string, limit?: number): BenchRow {
  const rounded = Math.round(value * 100) / 100;
  return limit === undefined
    ? { name, value: rounded, unit }
    : { name, value: rounded, unit, limit, ok: value <= limit };
}

const median = (values: readonly number[]): number => [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

async function bundlePage(folder: string): Promise<string> {
  await build({
    configFile: fileURLToPath(new URL("../packages/app/vite.config.ts", import.meta.url)),
    logLevel: "error",
    build: {
      outDir: folder,
      assetsInlineLimit: Number.POSITIVE_INFINITY,
      cssCodeSplit: false,
      rolldownOptions: {
        input: fileURLToPath(new URL("./transcriptPage.tsx", import.meta.url)),
        output: { entryFileNames: "page.js", assetFileNames: "page[extname]", format: "iife" },
      },
    },
  });
  const page = join(folder, "page.html");
  await writeFile(
    page,
    '<!doctype html><meta charset="utf-8"><link rel="stylesheet" href="page.css"><body><script src="page.js"></script>',
  );
  return pathToFileURL(page).href;
}

type Measures = typeof pageMeasures;

async function mainThreadMs(page: Page, work: () => Promise<void>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable");
  const taskMs = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0);
  };
  const before = await taskMs();
  await work();
  const spent = (await taskMs()) - before;
  await session.detach();
  return spent;
}

export async function run(): Promise<BenchRow[]> {
  const folder = await mkdtemp(join(tmpdir(), "ostrel-bench-"));
  const executablePath = findBrowser();
  const browser = await chromium.launch(executablePath === undefined ? {} : { executablePath });
  try {
    const url = await bundlePage(folder);
    const openPage = async () => {
      const page = await browser.newPage({ viewport: { width: 1100, height: 800 } });
      await page.goto(url);
      return page;
    };
    const call = <K extends keyof Measures>(page: Page, name: K, ...args: Parameters<Measures[K]>) =>
      page.evaluate(
        ([method, values]) =>
          Reflect.apply(Reflect.get(Reflect.get(globalThis, "measures"), method), undefined, values),
        [name, args] as const,
      ) as ReturnType<Measures[K]>;

    async function stream(messages: number) {
      const page = await openPage();
      await call(page, "prepareStream", messages);
      let result: Awaited<ReturnType<Measures["stream"]>> | undefined;
      const spent = await mainThreadMs(page, async () => {
        result = await call(page, "stream", PIECES, PIECES_PER_SECOND);
      });
      await page.close();
      const { frames = 0, renders = 0, longest = 0 } = result ?? {};
      return { perPiece: spent / PIECES, rendersPerFrame: renders / Math.max(1, frames), longest };
    }
    const short = await stream(SHORT_MESSAGES);
    const long = await stream(LONG_MESSAGES);

    const page = await openPage();
    const openings = { short: [] as number[], long: [] as number[] };
    await call(page, "open", 20);
    for (let round = 0; round < OPENINGS; round += 1) {
      openings.short.push(await call(page, "open", 20));
      openings.long.push(await call(page, "open", LONG_MESSAGES));
    }
    const [shortOpening, longOpening] = [median(openings.short), median(openings.long)];
    return [
      row(`main thread for a streamed piece, ${SHORT_MESSAGES} messages`, short.perPiece, "ms"),
      row(`main thread for a streamed piece, ${LONG_MESSAGES} messages`, long.perPiece, "ms"),
      row("streaming into the long conversation against the short one", long.perPiece / short.perPiece, "×", 1.5),
      row("renders of the view for each frame while streaming", long.rendersPerFrame, "", 1.05),
      row("longest task while streaming into the long conversation", long.longest, "ms", 50),
      row("until the end of 20 messages is readable", shortOpening, "ms"),
      row(`until the end of ${LONG_MESSAGES} messages is readable`, longOpening, "ms"),
      row("opening the long conversation against the short one", longOpening / shortOpening, "×", 3),
    ];
  } finally {
    await browser.close();
    await rm(folder, { recursive: true, force: true });
  }
}
