import type { Browser, Page } from "playwright-core";

/**
 * What appends cost the main thread, read from the browser's own trace: every task counts, also timers, layout and
 * paint, and by processor time, so that other programs on the machine don't.
 */

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** When the event began. Like `dur` and `tdur` in microseconds. */
  readonly ts: number;
  readonly dur?: number;
  readonly tdur?: number;
}

export interface TracedStretch {
  /** For each append, all work until the next one, in ms. */
  readonly appendsMs: number[];
  longestTaskMs: number;
}

/** The page marks each append with "append", and the end of a stretch of them with "rest". */
export async function traceAppends(browser: Browser, page: Page, act: () => Promise<void>): Promise<TracedStretch[]> {
  await browser.startTracing(page, { categories: ["-*", "toplevel", "blink.user_timing"] });
  await act();
  const events: TraceEvent[] = JSON.parse((await browser.stopTracing()).toString()).traceEvents;
  const marks = events.filter(({ name }) => name === "append" || name === "rest");
  const [main] = marks;
  const tasks = events.filter(
    ({ name, pid, tid }) => name === "ThreadControllerImpl::RunTask" && pid === main?.pid && tid === main.tid,
  );
  if (tasks.length === 0) throw new Error("The trace holds no tasks of the page");

  // Sorted by their ends, since an append belongs to the task in which it is marked.
  const endOf = ({ ts, dur = 0 }: TraceEvent) => ts + dur;
  const stretches: TracedStretch[] = [];
  let open: TracedStretch | undefined;
  for (const { name, tdur = 0 } of [...marks, ...tasks].sort((a, b) => endOf(a) - endOf(b))) {
    if (name === "rest") {
      if (open) stretches.push(open);
      open = undefined;
    } else if (name === "append") {
      open ??= { appendsMs: [], longestTaskMs: 0 };
      open.appendsMs.push(0);
    } else if (open) {
      open.appendsMs.push((open.appendsMs.pop() ?? 0) + tdur / 1000);
      open.longestTaskMs = Math.max(open.longestTaskMs, tdur / 1000);
    }
  }
  return stretches;
}
