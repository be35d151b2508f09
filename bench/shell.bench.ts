/** The desktop shell on an installed Chromium: its start beside the bare browser's, and the road between page and host. */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildTestHost } from "../packages/shell/test/build";
import { openStaticPage } from "./bare-window";
import { type BenchRow, median, row } from "./rows";

const ROUNDS = 7;
const REQUESTS = 500;
const START_LIMIT = 1.5;
const REQUEST_LIMIT_MS = 2;

/** The milliseconds of each of `count` requests, as the page sees them. */
async function timeRequests(host: ChildProcess, count: number, channel: string, value: string): Promise<number[]> {
  host.send(`(async () => {
    const value = ${value};
    const times = [];
    for (let i = 0; i < ${count}; i += 1) {
      const start = performance.now();
      await probe.invoke("${channel}", value);
      times.push(performance.now() - start);
    }
    return times;
  })()`);
  const [{ result }] = await once(host, "message");
  return result;
}

export async function run(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-bench-shell-"));
  const page = await openStaticPage(folder);
  const built = await buildTestHost(join(import.meta.dirname, "shell-host.ts"));
  const bare: number[] = [];
  const own: number[] = [];
  const requests: number[] = [];
  const large: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      bare.push(await page.timeBareWindow(join(folder, `bare-${round}`)));

      const env = { ...process.env, BENCH_PAGE: page.url, BENCH_DATA: join(folder, `own-${round}`) };
      const started = performance.now();
      const host = fork(built.main, [], { env, execArgv: [] });
      const ended = once(host, "exit");
      try {
        await page.nextPaint();
        own.push(performance.now() - started);
        if (round < ROUNDS - 1) continue;
        requests.push(...(await timeRequests(host, REQUESTS, "echo", "1")));
        large.push(...(await timeRequests(host, 3, "size", '"x".repeat(20 * 1024 * 1024)')));
      } finally {
        host.kill("SIGTERM");
        await ended;
      }
    }
  } finally {
    page.close();
    for (const path of [folder, built.folder]) rmSync(path, { recursive: true, force: true, maxRetries: 5 });
  }
  return [
    row("launch to first paint", median(own), "ms"),
    row("the same of a bare Chromium window", median(bare), "ms"),
    row("launch, times the bare one", median(own) / median(bare), "×", START_LIMIT),
    row("request and reply, page to host (median)", median(requests), "ms", REQUEST_LIMIT_MS),
    row("20 MiB from page to host", median(large), "ms"),
  ];
}
