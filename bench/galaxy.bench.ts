/** The home view's galaxy moves smoothly, however many projects there are. In the built application. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { CDPSession, Page } from "playwright-core";
import { newUser } from "../e2e/application";
import { type BenchRow, row } from "./rows";

const COUNTS = [12, 60, 300];
const FRAMES = 40;
const FRAME_MS = 16;
const OPEN_MS = 3_000;
const REST_MS = 600;
/** Several rounds, each on a new page: other programs on the machine can make a task longer, never shorter. */
const ROUNDS = 3;

export async function run(): Promise<BenchRow[]> {
  const user = newUser();
  const app = await user.start();
  try {
    const projects = Array.from({ length: Math.max(...COUNTS) }, (_, index) => {
      const folder = join(user.folder, `harbor-${index}`);
      mkdirSync(folder);
      return folder;
    });
    const page = await app.window();
    await page.setViewportSize({ width: 1440, height: 900 });
    const protocol = await page.context().newCDPSession(page);
    const rows: BenchRow[] = [];
    for (const count of COUNTS) {
      const rounds: Figures[] = [];
      for (let round = 0; round < ROUNDS; round += 1) {
        rounds.push(await measure(page, protocol, projects.slice(0, count)));
      }
      const best = (read: (figures: Figures) => LongestTask) =>
        rounds.map(read).reduce((least, next) => (next.ms < least.ms ? next : least));
      const limit = count <= 60 ? FRAME_MS : undefined;
      const task = (title: string, { ms, parts }: LongestTask) =>
        row(`longest task while ${title}, ${count} projects (${parts})`, ms, "ms", limit);
      rows.push(
        row(`until ${count} projects are shown`, Math.min(...rounds.map(({ shownMs }) => shownMs)), "ms", OPEN_MS),
        task(
          "panning",
          best(({ panning }) => panning),
        ),
        task(
          "pointing from planet to planet",
          best(({ pointing }) => pointing),
        ),
        task(
          "dragging a planet",
          best(({ dragging }) => dragging),
        ),
      );
    }
    return rows;
  } finally {
    await app.stop();
    user.remove();
  }
}

interface Figures {
  readonly shownMs: number;
  readonly panning: LongestTask;
  readonly pointing: LongestTask;
  readonly dragging: LongestTask;
}

async function measure(page: Page, protocol: CDPSession, projects: readonly string[]): Promise<Figures> {
  const count = projects.length;
  await page.evaluate((list) => {
    localStorage.removeItem("ostrel.galaxy-layout.v1");
    for (const key of ["ostrel.workspaces", "ostrel.workspaces.code.v1", "ostrel.workspaces.doc.v1"]) {
      localStorage.setItem(key, JSON.stringify(list));
    }
    history.replaceState(null, "", `#/d/${encodeURIComponent(list[0] ?? "")}`);
  }, projects);
  await page.reload();
  const planets = page.locator(".galaxy-project");
  await planets.nth(count - 1).waitFor({ state: "attached" });
  const shownMs = await page.evaluate(() => performance.now());
  await page.waitForTimeout(5 * REST_MS);

  const ground = await findGround(page);
  const panning = await longestTask(protocol, async () => {
    await page.mouse.move(ground.x, ground.y);
    await page.mouse.down();
    await page.mouse.move(ground.x + 4 * FRAMES, ground.y + FRAMES, { steps: FRAMES });
    await page.mouse.up();
    await page.waitForTimeout(REST_MS);
  });
  const pointing = await longestTask(protocol, async () => {
    for (let index = 0; index < 12; index += 1) await page.mouse.move(ground.x + 80 * index, ground.y + 240);
  });
  await page.keyboard.press("Escape");
  await page.getByTestId("graph-fit").click();
  await page.waitForTimeout(REST_MS);
  const planet = await page.getByTestId("graph-project-open").nth(1).boundingBox();
  const at = { x: (planet?.x ?? 0) + (planet?.width ?? 0) / 2, y: (planet?.y ?? 0) + 12 };
  await page.mouse.move(at.x, at.y);
  await page.mouse.down();
  const dragging = await longestTask(protocol, () =>
    page.mouse.move(at.x + 2 * FRAMES, at.y + FRAMES, { steps: FRAMES }),
  );
  await page.keyboard.press("Escape");
  await page.mouse.up();
  return { shownMs, panning, pointing, dragging };
}

/** A place near the canvas' corner where no planet stands: elsewhere a drag would move that one. */
const findGround = (page: Page) =>
  page.getByTestId("graph-canvas").evaluate((canvas) => {
    const { x, y } = canvas.getBoundingClientRect();
    for (let step = 12; step < 400; step += 4) {
      if (document.elementFromPoint(x + step, y + 12) === canvas) return { x: x + step, y: y + 12 };
    }
    throw new Error("The canvas is full");
  });

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** In microseconds: when it began, how long it took, and how long of that it had the processor. */
  readonly ts: number;
  readonly dur?: number;
  readonly tdur?: number;
  readonly args?: { readonly name?: string };
}

/** The kind of work behind each trace event. None of these events lies within another. */
const PARTS: Readonly<Record<string, string>> = {
  UpdateLayoutTree: "style",
  Layout: "layout",
  PrePaint: "paint",
  Paint: "paint",
  Layerize: "layers",
  Commit: "layers",
  HitTest: "hit test",
  MinorGC: "garbage",
  MajorGC: "garbage",
};

interface LongestTask {
  readonly ms: number;
  /** The kinds of work that took most of the task. The rest is mostly script. */
  readonly parts: string;
}

/** The processor's time for the longest task of the page's main thread, whatever else the machine does meanwhile. */
async function longestTask(protocol: CDPSession, act: () => Promise<unknown>): Promise<LongestTask> {
  const events: TraceEvent[] = [];
  const collect = ({ value }: { value: object[] }) => events.push(...(value as TraceEvent[]));
  protocol.on("Tracing.dataCollected", collect);
  const done = new Promise((resolve) => protocol.once("Tracing.tracingComplete", resolve));
  await protocol.send("Tracing.start", {
    traceConfig: { includedCategories: ["toplevel", "devtools.timeline", "disabled-by-default-devtools.timeline"] },
  });
  await act();
  await protocol.send("Tracing.end");
  await done;
  protocol.off("Tracing.dataCollected", collect);
  const main = new Set(
    events
      .filter(({ name, args }) => name === "thread_name" && args?.name === "CrRendererMain")
      .map(({ pid, tid }) => `${pid}:${tid}`),
  );
  const own = events.filter(({ pid, tid }) => main.has(`${pid}:${tid}`));
  const [longest] = own.filter(({ name }) => name === "RunTask").sort((a, b) => (b.tdur ?? 0) - (a.tdur ?? 0));
  if (!longest) throw new Error("The page did nothing");
  const end = longest.ts + (longest.dur ?? 0);
  const parts = new Map<string, number>();
  for (const { name, ts, tdur = 0 } of own) {
    const part = PARTS[name];
    if (part && ts >= longest.ts && ts < end) parts.set(part, (parts.get(part) ?? 0) + tdur / 1000);
  }
  const largest = [...parts].sort(([, a], [, b]) => b - a).slice(0, 3);
  return {
    ms: (longest.tdur ?? 0) / 1000,
    parts: largest.map(([part, ms]) => `${part} ${ms.toFixed(1)}`).join(", "),
  };
}
