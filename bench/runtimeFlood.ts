/** A flood of events into a window of the built application. */
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { type Application, newUser } from "../e2e/application";
import type { Step } from "../packages/engine/src/steps";

const EVENTS_PER_SECOND = 2000;
const FLOOD_SECONDS = 30;
/** During the first two turns code is loaded and compiled, and the heap grows whatever comes. */
const WARM_UP_SECONDS = [4, 6];
/** The engine streams this many characters an event. */
const PIECE_CHARACTERS = 4;
const MB = 1024 * 1024;

declare global {
  var longTasksMs: number[];
}

/** The steps of a flood: for each second a new text in paragraphs, and a tool call. */
function floodSteps(seconds: number): Step[] {
  const characters = EVENTS_PER_SECOND * PIECE_CHARACTERS;
  const steps = Array.from({ length: seconds }, (_each, second): Step[] => {
    const paragraph = `${"The tide comes in and goes out again. ".repeat(10)}Second ${second}.\n\n`;
    return [
      // Streamed 3 % faster, to make up for the time between the steps.
      { say: paragraph.repeat(characters / 100).slice(0, characters), cps: characters * 1.03 },
      { tool: "read", input: { filePath: "README.md" }, output: "# Tidewatch" },
    ];
  });
  return [...steps.flat(), { say: "Done.", cps: 0 }];
}

export interface FloodOutcome {
  readonly eventsPerSecond: number;
  readonly longTasksMs: readonly number[];
  /** Processor time, so that other programs on the machine don't count. */
  readonly longestTaskMs: number;
  readonly heapBeforeMb: number;
  readonly heapAfterMb: number;
  readonly textMb: number;
}

/** Into the conversation on show; `meanwhile` may leave it before the flood begins. */
async function flood(
  app: Application,
  directory: string,
  seconds: number,
  meanwhile: () => Promise<void> = async () => {},
): Promise<FloodOutcome> {
  const page = await app.window();
  const isBusy = async () => JSON.stringify(await app.engine("GET", "/session/status", { directory })).includes("busy");
  // The agent asks for a permission first: the flood begins when it is answered.
  const gate: Step = { tool: "bash", input: { command: "true" }, ask: true, output: "" };
  await app.engine("POST", "/test/steps", { body: { steps: [gate, ...floodSteps(seconds)] } });
  await page.getByRole("textbox").click();
  await page.keyboard.type("go on");
  await page.keyboard.press("Enter");
  let requests: unknown;
  while (!Array.isArray(requests) || requests.length === 0) {
    await sleep(100);
    requests = await app.engine("GET", "/permission", { directory });
  }
  await meanwhile();
  const heapBeforeMb = await heapMegabytes(page);
  await page.evaluate(() => {
    globalThis.longTasksMs = [];
  });
  const endTrace = await traceTasks(page);
  const startedAt = performance.now();
  await app.engine("POST", `/permission/${requests[0].id}/reply`, { directory, body: { reply: "once" } });
  await sleep((seconds - 2) * 1000);
  while (await isBusy()) await sleep(100);
  const events = seconds * EVENTS_PER_SECOND;
  const eventsPerSecond = events / ((performance.now() - startedAt) / 1000);
  // The trace goes on for a second, since the window may be a little behind the engine.
  await sleep(1000);
  const longestTaskMs = await endTrace();
  return {
    eventsPerSecond,
    longTasksMs: await page.evaluate(() => globalThis.longTasksMs),
    longestTaskMs,
    heapBeforeMb,
    heapAfterMb: await heapMegabytes(page),
    textMb: (events * PIECE_CHARACTERS) / MB,
  };
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly args?: { readonly name?: string };
  /** Microseconds of the processor. */
  readonly tdur?: number;
}

/** Returns a function that ends the trace and tells the longest task on the main thread of any page. */
async function traceTasks(page: Page): Promise<() => Promise<number>> {
  const browser = page.context().browser();
  if (!browser) throw new Error("The window has no browser");
  const session = await browser.newBrowserCDPSession();
  const events: TraceEvent[] = [];
  session.on("Tracing.dataCollected", ({ value }) => events.push(...(value as unknown as TraceEvent[])));
  const complete = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
  await session.send("Tracing.start", { traceConfig: { includedCategories: ["toplevel"] } });
  return async () => {
    await session.send("Tracing.end");
    await complete;
    await session.detach();
    const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`;
    const isMain = ({ name, args }: TraceEvent) => name === "thread_name" && args?.name === "CrRendererMain";
    const mainThreads = new Set(events.filter(isMain).map(threadOf));
    const tasks = events.filter((event) => event.tdur !== undefined && mainThreads.has(threadOf(event)));
    // Hundreds of thousands of tasks are too many arguments for one call of `Math.max`.
    return tasks.reduce((longest, { tdur = 0 }) => Math.max(longest, tdur), 0) / 1000;
  };
}

async function heapMegabytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return usedSize / MB;
}

/** Once with the conversation on show, and once while the window only holds it: the difference is the drawing. */
export async function floodWindow(): Promise<{ readonly shown: FloodOutcome; readonly held: FloodOutcome }> {
  const user = newUser();
  const app = await user.start();
  try {
    const page = await app.window();
    const directory = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
    await app.run.shell.answer([directory]);
    await page.getByTestId("workspace-empty-add").click();
    await page.getByRole("button", { name: "tidewatch", exact: true }).click();
    await page.evaluate(() => {
      new PerformanceObserver((list) => {
        for (const { duration } of list.getEntries()) globalThis.longTasksMs?.push(duration);
      }).observe({ type: "longtask" });
    });
    for (const seconds of WARM_UP_SECONDS) await flood(app, directory, seconds);
    const shown = await flood(app, directory, FLOOD_SECONDS);
    const held = await flood(app, directory, FLOOD_SECONDS, async () => {
      await page.getByTestId("session-new").first().click();
      await page.getByText("Done.", { exact: true }).first().waitFor({ state: "detached" });
    });
    return { shown, held };
  } finally {
    await app.stop();
    user.remove();
  }
}
