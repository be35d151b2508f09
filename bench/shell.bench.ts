/** The desktop shell on an installed Chromium: its start beside the bare browser's, and the road between page and host. */
import { type ChildProcess, fork, spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { buildTestHost } from "../packages/shell/test/build";
import { findBrowser } from "../scripts/browser.mjs";

export interface BenchRow {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly limit?: number;
  readonly ok?: boolean;
}

const ROUNDS = 7;
const REQUESTS = 500;
const START_LIMIT = 1.5;
const REQUEST_LIMIT_MS = 2;

const median = (values: readonly number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

function row(name: string, value: number, unit: string, limit?: number): BenchRow {
  const measured = { name, value: Math.round(value * 100) / 100, unit };
  return limit === undefined ? measured : { ...measured, limit, ok: value <= limit };
}

const ended = (child: ChildProcess) =>
  new Promise<void>((resolve) => (child.exitCode === null ? child.once("exit", () => resolve()) : resolve()));

/** Asks this server once the page has been painted. */
async function listenForPaint() {
  let painted = () => {};
  const server = createServer((_request, response) => {
    response.writeHead(204).end();
    painted();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return {
    page: `<!doctype html><title>Bench</title><h1>Bench</h1><script>
      requestAnimationFrame(() => requestAnimationFrame(() => { new Image().src = "http://127.0.0.1:${port}/painted"; }));
    </script>`,
    next: () =>
      new Promise<void>((resolve) => {
        painted = resolve;
      }),
    close: () => server.close(),
  };
}

export async function run(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), "ostrel-bench-shell-"));
  const paint = await listenForPaint();
  const host = await buildTestHost(fileURLToPath(new URL("shell-host.ts", import.meta.url)));
  try {
    const file = join(folder, "page.html");
    writeFileSync(file, paint.page);
    const page = pathToFileURL(file).href;
    const env = { ...process.env, BENCH_PAGE: page };
    const bare: number[] = [];
    const own: number[] = [];
    let child: ChildProcess | undefined;
    for (let round = 0; round < ROUNDS; round += 1) {
      const sandbox = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
      const display = process.env["DISPLAY"] ? [`--app=${page}`] : ["--headless=new", page];
      const profile = `--user-data-dir=${join(folder, `bare-${round}`)}`;
      let started = performance.now();
      // The pipe only serves to end it.
      const browser = spawn(
        findBrowser() ?? "chromium",
        [profile, "--no-first-run", "--test-type", "--remote-debugging-pipe", ...sandbox, ...display],
        { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
      );
      await paint.next();
      bare.push(performance.now() - started);
      browser.stdio[3]?.destroy();
      await ended(browser);

      child?.kill("SIGTERM");
      if (child) await ended(child);
      started = performance.now();
      child = fork(host.main, [], { env: { ...env, BENCH_DATA: join(folder, `own-${round}`) }, execArgv: [] });
      await paint.next();
      own.push(performance.now() - started);
    }

    const inPage = (code: string) =>
      new Promise<unknown>((resolve) => {
        child?.once("message", (message: { result: unknown }) => resolve(message.result));
        child?.send(code);
      });
    const request = await inPage(`(async () => {
      const times = [];
      for (let i = 0; i < ${REQUESTS}; i += 1) {
        const start = performance.now();
        await probe.invoke("echo", i);
        times.push(performance.now() - start);
      }
      return times.sort((a, b) => a - b)[${REQUESTS / 2}];
    })()`);
    const large = await inPage(`(async () => {
      const text = "x".repeat(20 * 1024 * 1024);
      const start = performance.now();
      await probe.invoke("size", text);
      return performance.now() - start;
    })()`);
    child?.kill("SIGTERM");
    if (child) await ended(child);

    return [
      row("shell: start to first paint", median(own), "ms"),
      row("shell: the same of a bare Chromium window", median(bare), "ms"),
      row("shell: start, times the bare one", median(own) / median(bare), "×", START_LIMIT),
      row("shell: request and reply, page to host (median)", Number(request), "ms", REQUEST_LIMIT_MS),
      row("shell: 20 MiB from page to host", Number(large), "ms"),
    ];
  } finally {
    paint.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    rmSync(host.folder, { recursive: true, force: true });
  }
}
