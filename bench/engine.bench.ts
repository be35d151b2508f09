/** The stand-in engine as the source of other measures: large sessions, and a flood of events. Linux: reads `/proc`. */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { get, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { type StandIn, startEngine } from "../packages/engine/test/standin";
import { type BenchRow, median, row } from "./rows";

const SEEDED_MESSAGES = 2_000;
const SEED_LIMIT_MS = 1_000;
const READERS = 4;
/** The engine must send a turn of this many events within `TURN_LIMIT_MS`. */
const EVENTS_A_TURN = 5_000;
const TURN_LIMIT_MS = 1_000;
/** Not measured: memory grows during the first turns in any case. */
const WARM_TURNS = 20;
const MEASURED_TURNS = 60;
/** An engine that kept the measured events in memory would grow by more than 60 MB. */
const GROWTH_LIMIT_MB = 15;
const IDLE = '"type":"session.idle"';

function residentMegabytes({ process: { pid } }: StandIn): number {
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024;
}

/** Counts frames and keeps nothing, so that the reader isn't what is measured. */
async function openReader(engine: StandIn) {
  const [response]: IncomingMessage[] = await once(get(`${engine.url}/global/event`), "response");
  if (!response) throw new Error("There is no event stream");
  let rest = "";
  let counted = 0;
  response.setEncoding("utf8").on("data", (text: string) => {
    const frames = (rest + text).split("\n\n");
    rest = frames.pop() ?? "";
    for (const frame of frames) {
      if (frame.includes('"type":"bench.piece"')) counted += 1;
      else if (frame.includes(IDLE)) response.emit("idle");
    }
  });
  return { counted: () => counted, idle: () => once(response, "idle"), close: () => response.destroy() };
}

async function timeSeeding(engine: StandIn): Promise<number> {
  const started = performance.now();
  await engine.seed(tmpdir(), SEEDED_MESSAGES);
  return performance.now() - started;
}

async function flood(engine: StandIn): Promise<{ times: number[]; sizes: number[] }> {
  const readers = await Promise.all(Array.from({ length: READERS }, () => openReader(engine)));
  const { id } = await engine.seed(tmpdir(), 0);
  const piece = { emit: "bench.piece", properties: { text: "word ".repeat(50) } };
  const steps = [...Array.from({ length: EVENTS_A_TURN }, () => piece), { say: "Done", cps: 0 }];
  const times: number[] = [];
  const sizes: number[] = [];
  for (let turn = 1; turn <= WARM_TURNS + MEASURED_TURNS; turn += 1) {
    await engine.steps(steps, id);
    const ended = Promise.all(readers.map((reader) => reader.idle()));
    const started = performance.now();
    await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "Go" }] } });
    await ended;
    if (readers.some((reader) => reader.counted() !== turn * EVENTS_A_TURN)) throw new Error("Events were lost");
    if (turn <= WARM_TURNS) continue;
    times.push(performance.now() - started);
    sizes.push(residentMegabytes(engine));
  }
  for (const reader of readers) reader.close();
  return { times, sizes };
}

export async function run(): Promise<BenchRow[]> {
  const engine = await startEngine({ password: "" });
  try {
    // Seeding is timed first, as a test meets it: nothing is warm yet.
    const seeding = await timeSeeding(engine);
    const { times, sizes } = await flood(engine);
    const third = MEASURED_TURNS / 3;
    const growth = median(sizes.slice(-third)) - median(sizes.slice(0, third));
    return [
      row("a session of 2,000 messages", seeding, "ms", SEED_LIMIT_MS),
      row("5,000 events to each of four readers", median(times), "ms", TURN_LIMIT_MS),
      row("memory meanwhile", median(sizes), "MB"),
      row("its growth over 200,000 events", growth, "MB", GROWTH_LIMIT_MB),
    ];
  } finally {
    await engine.stop();
  }
}
