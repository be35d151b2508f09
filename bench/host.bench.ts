/** What the host adds to the engine's own start, and what it uses while nothing happens. Linux: reads `/proc`. */
import { spawn } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { installHost, runHost } from "../packages/desktop/test/run-host";
import { buildEngine } from "../packages/engine/scripts/build.mjs";
import { type BenchRow, median, row } from "./rows";

const ROUNDS = 5;
/** Long enough for what an idle host does by the clock: a sample of memory, a round of diagnostics. */
const IDLE_SECONDS = 30;
/** Clock ticks a second, as `/proc/PID/stat` counts. */
const TICKS = 100;

/** From the engine's start to its listening line. */
async function engineStart(engine: string, home: string): Promise<number> {
  const started = performance.now();
  const child = spawn(engine, ["serve", "--port", "0", "--hostname", "127.0.0.1"], {
    env: { ...process.env, HOME: home, ORVANE_SERVER_PASSWORD: "bench" },
    stdio: ["ignore", "pipe", "ignore"],
  });
  const exited = new Promise((resolve) => child.once("exit", resolve));
  let said = "";
  for await (const text of child.stdout.setEncoding("utf8")) {
    said += text;
    if (/listening on \S+\n/.test(said)) break;
  }
  const took = performance.now() - started;
  child.kill("SIGKILL");
  await exited;
  return took;
}

async function cpuTicks(pid: number): Promise<number> {
  const fields = (await readFile(`/proc/${pid}/stat`, "utf8")).split(") ")[1]?.split(" ") ?? [];
  // Its own time, and that of the tools it has run.
  return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0);
}

async function residentMegabytes(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, "utf8");
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024;
}

export async function run(): Promise<BenchRow[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "ostrel-bench-"));
  try {
    const engine = await buildEngine(path.join(folder, "orvane-engine.mjs"));
    const install = await installHost(path.join(folder, "host"), { engine });
    const alone: number[] = [];
    const asked: number[] = [];
    const rows: BenchRow[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      alone.push(await engineStart(engine, folder));
      const host = await runHost(install);
      asked.push(
        await host.page.evaluate(async () => {
          const started = performance.now();
          await globalThis.ostrel?.getServer?.();
          return performance.now() - started;
        }),
      );
      const { pid } = host.process;
      if (round === ROUNDS - 1 && pid) {
        await host.browser.close();
        await sleep(3_000); // until the start's late work is done
        const before = await cpuTicks(pid);
        await sleep(IDLE_SECONDS * 1_000);
        const used = (await cpuTicks(pid)) - before;
        rows.push(row("idle host, processor", (used / TICKS / IDLE_SECONDS) * 100, "% of a core", 1));
        rows.push(row("idle host, memory", await residentMegabytes(pid), "MB", 120));
      }
      await host.stop();
    }
    return [
      row("engine alone, to its listening line", median(alone), "ms"),
      row("first getServer of a page", median(asked), "ms"),
      row("what the host adds", median(asked) - median(alone), "ms", 300),
      ...rows,
    ];
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
