/** A long conversation must open and stream like a short one. In the built application, with the stand-in. */
import type { Page } from "playwright-core";
import { type Application, newUser, openFirstProject, sendPrompt } from "../e2e/application";
import { measureBareStream } from "./bare-stream";
import { openMetrics } from "./metrics";
import { type BenchRow, median, row } from "./rows";

const OPENINGS = 7;
const STREAMS = 3;
const LONG_MESSAGES = 2_000;
const PIECES = 2_000;
const PIECES_PER_SECOND = 200;
/** As long as each piece of text that the stand-in engine streams. */
const PIECE = "and ";
const REST_MS = 1_500;
/** Tool calls of one turn, far enough apart to be shown one by one. */
const CALLS = 20;
const CALL_MS = 150;
const FRAME_MS = 16;

export async function run(): Promise<BenchRow[]> {
  const user = newUser();
  const app = await user.start();
  try {
    const project = user.project("tidewatch", { "README.md": "# Tidewatch\n" });
    const page = await openFirstProject(app, project);
    return [
      ...(await measureOpening(app, page, project)),
      ...(await measureStreaming(app, page, project)),
      ...(await measureSteps(app, page, project)),
    ];
  } finally {
    await app.stop();
    user.remove();
  }
}

/** Makes a conversation that the page has never seen, and opens it. */
async function openSeeded(app: Application, page: Page, directory: string, messages: number) {
  const { id } = (await app.engine("POST", "/test/seed", { body: { directory, messages } })) as { id: string };
  const item = await page.locator(`[data-testid=session-item][data-session-id="${id}"]`).first().elementHandle();
  await page.waitForTimeout(REST_MS);
  const readableMs = await page.evaluate(
    async ({ item, last }) => {
      const started = performance.now();
      (item as HTMLElement | null)?.click();
      for (;;) {
        await new Promise(requestAnimationFrame);
        const answer = [...document.querySelectorAll("[data-testid=msg-assistant]")].at(-1);
        const isShown = answer?.checkVisibility({ visibilityProperty: true, opacityProperty: true });
        const isLast = answer?.textContent.startsWith(`Answer ${last}`);
        if (answer && isShown && isLast && answer.getBoundingClientRect().top < innerHeight) break;
      }
      return performance.now() - started;
    },
    { item, last: messages - 1 },
  );
  return { id, readableMs };
}

async function measureOpening(app: Application, page: Page, directory: string): Promise<BenchRow[]> {
  const short: number[] = [];
  const long: number[] = [];
  await openSeeded(app, page, directory, 10); // loads the view's code
  for (let round = 0; round < OPENINGS; round += 1) {
    short.push((await openSeeded(app, page, directory, 20)).readableMs);
    long.push((await openSeeded(app, page, directory, LONG_MESSAGES)).readableMs);
  }
  return [
    row("until the end of 20 messages is readable", median(short), "ms"),
    row(`until the end of ${LONG_MESSAGES} messages is readable`, median(long), "ms"),
    row("opening the long conversation, times the short one", median(long) / median(short), "×", 3),
  ];
}

/** A conversation opens with its latest page only. Searching it brings in all the rest. */
async function loadWhole(page: Page, messages: number): Promise<void> {
  await page.getByTestId("composer-input").blur();
  await page.keyboard.press("ControlOrMeta+f");
  const find = page.locator(".conversation-find-place");
  await find.locator("input").fill("Question");
  await find.getByText(`/${messages / 2}`).waitFor({ timeout: 120_000 });
  await find.locator("input").fill("Question 0");
  await page.getByTestId("msg-user").getByText("Question 0", { exact: true }).waitFor();
  await page.keyboard.press("Escape");
  const jump = page.getByTestId("jump-latest");
  if (await jump.isVisible()) await jump.click();
}

const ANSWER = {
  say: Array.from({ length: PIECES }, (_, index) => (index % 60 === 59 ? "a.\n\n" : PIECE)).join(""),
  cps: PIECES_PER_SECOND * PIECE.length,
};

async function stream(app: Application, page: Page, directory: string, messages: number, isWhole = false) {
  const { id } = await openSeeded(app, page, directory, messages);
  if (isWhole) await loadWhole(page, messages);
  const steps = [{ wait: REST_MS }, ANSWER];
  await app.engine("POST", "/test/steps", { body: { steps, sessionID: id } });
  await sendPrompt(page, "Go on");
  await page.getByTestId("composer-stop").waitFor();
  await page.waitForTimeout(REST_MS / 2);

  const thread = await openMetrics(page);
  const before = await thread.readMs("TaskDuration");
  // Polled by a timer: a look in each frame would make the page draw twice as many frames as it needs.
  const seen = await page.evaluate(
    async ({ sessionID, pauseMs }) => {
      const audit: { threadRendersBySession?: Record<string, number> } = {};
      Object.assign(globalThis, { __ORVANE_PERFORMANCE_AUDIT__: audit });
      const tasks = [0];
      const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries().map((task) => task.duration)));
      observer.observe({ type: "longtask" });
      const started = performance.now();
      while (document.querySelector("[data-testid=composer-stop]")) {
        await new Promise((resolve) => setTimeout(resolve, pauseMs));
      }
      const frames = ((performance.now() - started) / 1000) * 60;
      observer.disconnect();
      return { rendersPerFrame: (audit.threadRendersBySession?.[sessionID] ?? Number.NaN) / frames, tasks };
    },
    { sessionID: id, pauseMs: CALL_MS },
  );
  const pieceMs = ((await thread.readMs("TaskDuration")) - before) / PIECES;
  await thread.close();
  return { pieceMs, rendersPerFrame: seen.rendersPerFrame, longestTaskMs: Math.max(...seen.tasks) };
}

async function measureStreaming(app: Application, page: Page, directory: string): Promise<BenchRow[]> {
  type Stream = Awaited<ReturnType<typeof stream>>;
  const short: Stream[] = [];
  const long: Stream[] = [];
  const whole: Stream[] = [];
  const bare: number[] = [];
  for (let round = 0; round < STREAMS; round += 1) {
    bare.push((await measureBareStream(ANSWER.say, ANSWER.cps)) / PIECES);
    short.push(await stream(app, page, directory, 50));
    long.push(await stream(app, page, directory, LONG_MESSAGES));
    whole.push(await stream(app, page, directory, LONG_MESSAGES, true));
  }
  const usual = (streams: Stream[], figure: keyof Stream) => median(streams.map((one) => one[figure]));
  return [
    row("main thread for a streamed piece, in a page with nothing else", median(bare), "ms"),
    row("main thread for a streamed piece, 50 messages", usual(short, "pieceMs"), "ms"),
    // 2.4 on slow machines: a fast one speeds up the bare page most
    row("streaming, times the page with nothing else", usual(short, "pieceMs") / median(bare), "×", 5),
    row("streaming into the long one, times the short one", usual(long, "pieceMs") / usual(short, "pieceMs"), "×", 1.5),
    row("renders of the view for each frame of 60 a second", usual(long, "rendersPerFrame"), "", 0.1),
    row("longest task of a stream into the long one (0: none reached 50)", usual(long, "longestTaskMs"), "ms", 50),
    row("with all its pages loaded, times the short one", usual(whole, "pieceMs") / usual(short, "pieceMs"), "×", 1.5),
    row("the longest task then, where the turn starts or ends", usual(whole, "longestTaskMs"), "ms"),
  ];
}

/** What the page's own code does each time that a tool call or the end of a turn changes the conversation. */
async function stepMs(app: Application, page: Page, directory: string, messages: number): Promise<number> {
  const { id } = await openSeeded(app, page, directory, messages);
  await loadWhole(page, messages);
  await page.waitForTimeout(REST_MS);
  const call = { tool: "read", input: { filePath: "README.md" }, output: "ok", ms: CALL_MS };
  const steps = [{ wait: 2 * REST_MS }, ...Array.from({ length: CALLS }, () => call), { say: "Done.", cps: 0 }];
  await app.engine("POST", "/test/steps", { body: { steps, sessionID: id } });
  const thread = await openMetrics(page);
  const look = async () => ({ at: performance.now(), scriptMs: await thread.readMs("ScriptDuration") });
  await sendPrompt(page, "Go on");
  await page.getByTestId("composer-stop").waitFor();
  await page.waitForTimeout(REST_MS / 2);
  await page.evaluate(() => Object.assign(globalThis, { __ORVANE_PERFORMANCE_AUDIT__: {} }));
  const waiting = await look();
  await page.waitForTimeout(REST_MS);
  const before = await look();
  // Polled by a timer: a look in each frame would cost the page more than some of the measured changes.
  await page.evaluate(async (pauseMs) => {
    while (document.querySelector("[data-testid=composer-stop]")) {
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
  }, CALL_MS);
  const after = await look();
  await thread.close();
  const changes = await page.evaluate((sessionID) => {
    const audit: unknown = Reflect.get(globalThis, "__ORVANE_PERFORMANCE_AUDIT__");
    return (audit as { threadMetadataBuilds?: Record<string, number> }).threadMetadataBuilds?.[sessionID];
  }, id);
  // Animations run in the window during the whole turn: their share of the script time is taken off.
  const movingMs = (before.scriptMs - waiting.scriptMs) * ((after.at - before.at) / (before.at - waiting.at));
  return (after.scriptMs - before.scriptMs - movingMs) / (changes ?? Number.NaN);
}

async function measureSteps(app: Application, page: Page, directory: string): Promise<BenchRow[]> {
  const short: number[] = [];
  const long: number[] = [];
  for (let round = 0; round < STREAMS; round += 1) {
    short.push(await stepMs(app, page, directory, 50));
    long.push(await stepMs(app, page, directory, LONG_MESSAGES));
  }
  return [
    row("code run for a change of the conversation, 50 messages", median(short), "ms"),
    row(`code run for a change, ${LONG_MESSAGES} messages, all loaded`, median(long), "ms", FRAME_MS),
    row("a change of the long one, times the short one", median(long) / median(short), "×", 1.5),
  ];
}
