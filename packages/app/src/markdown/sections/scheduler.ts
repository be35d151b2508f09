import { systemTimers, type Timers } from "@ostrel/protocol/async";

/** Spreads the cost of making text rich: one piece of work per frame in the whole page. */

/** The largest step of `advanceMarkdownRichCount`. */
const MARKDOWN_RICH_CHUNKS_PER_FRAME = 8;
const MARKDOWN_RICH_STREAMING_TAIL_INTERVAL_MS = 0;
const LONG_TAIL_CHARS = 24_576;
const LONG_TAIL_INTERVAL_MS = 64;
const FRAME_FALLBACK_MS = 16;
/** So many runs in a row may go to what is visible; then the oldest has its turn. */
const MAX_VISIBLE_RUNS = 3;

export interface FrameRequests<Handle> {
  request(callback: () => void): Handle;
  cancel(handle: Handle): void;
}

export interface FrameWorkScheduler {
  /** Returns a function that withdraws the work. */
  enqueue(run: () => void, visible?: () => boolean): () => void;
}

interface FrameTask {
  readonly run: () => void;
  readonly visible: () => boolean;
}

export function createFrameWorkScheduler<Handle>({ request, cancel }: FrameRequests<Handle>): FrameWorkScheduler {
  const tasks = new Set<FrameTask>();
  let frame: { readonly handle: Handle } | undefined;
  let visibleRuns = 0;

  function requestFrame(): void {
    if (tasks.size === 0 || frame) return;
    frame = { handle: request(runFrame) };
  }

  function runFrame(): void {
    frame = undefined;
    const [oldest] = tasks;
    if (!oldest) return;
    const visible = visibleRuns < MAX_VISIBLE_RUNS ? [...tasks].find((task) => task.visible()) : undefined;
    visibleRuns = visible ? visibleRuns + 1 : 0;
    const task = visible ?? oldest;
    tasks.delete(task);
    try {
      task.run();
    } finally {
      requestFrame();
    }
  }

  return {
    enqueue(run, visible = () => true) {
      const task = { run, visible };
      tasks.add(task);
      requestFrame();
      return () => {
        tasks.delete(task);
        if (tasks.size > 0 || !frame) return;
        cancel(frame.handle);
        frame = undefined;
      };
    },
  };
}

const hasFrames = typeof globalThis.requestAnimationFrame === "function";

export const markdownFrameScheduler = createFrameWorkScheduler<number | ReturnType<typeof setTimeout>>({
  request: (callback) => (hasFrames ? requestAnimationFrame(callback) : setTimeout(callback, FRAME_FALLBACK_MS)),
  cancel(handle) {
    if (hasFrames && typeof handle === "number") cancelAnimationFrame(handle);
    else clearTimeout(handle);
  },
});

export function advanceMarkdownRichCount(
  current: number,
  total: number,
  step: number = MARKDOWN_RICH_CHUNKS_PER_FRAME,
): number {
  const clamped = Math.min(MARKDOWN_RICH_CHUNKS_PER_FRAME, Math.max(1, step));
  return Math.min(Math.max(0, total), Math.max(0, current) + clamped);
}

export function markdownRichStreamingTailIntervalMs(length: number): number {
  return length > LONG_TAIL_CHARS ? LONG_TAIL_INTERVAL_MS : MARKDOWN_RICH_STREAMING_TAIL_INTERVAL_MS;
}

export interface PublishThrottle<T> {
  push(value: T): void;
  /** Publishes what waits, now. */
  flush(): void;
  /** Drops what waits. */
  dispose(): void;
}

export interface PublishThrottleOptions<T> {
  readonly intervalMs: number | ((value: T) => number);
  readonly publish: (value: T) => void;
  readonly timers?: Timers;
}

/** Publishes at most once per interval; the last value always gets through. */
export function createPublishThrottle<T>(options: PublishThrottleOptions<T>): PublishThrottle<T> {
  const { intervalMs, publish, timers = systemTimers } = options;
  let publishedAt: number | undefined;
  let pending: { readonly value: T } | undefined;
  let timer: { readonly dueAt: number; readonly stop: () => void } | undefined;

  function stopTimer(): void {
    timer?.stop();
    timer = undefined;
  }

  function publishNow(value: T): void {
    stopTimer();
    pending = undefined;
    publishedAt = timers.now();
    publish(value);
  }

  function flush(): void {
    stopTimer();
    if (pending) publishNow(pending.value);
  }

  return {
    flush,
    push(value) {
      const wanted = typeof intervalMs === "function" ? intervalMs(value) : intervalMs;
      const interval = Number.isFinite(wanted) ? Math.max(0, wanted) : 0;
      const elapsed = publishedAt === undefined ? Number.POSITIVE_INFINITY : timers.now() - publishedAt;
      if (elapsed >= interval) {
        publishNow(value);
        return;
      }
      pending = { value };
      const delay = interval - elapsed;
      const dueAt = timers.now() + delay;
      if (timer && timer.dueAt <= dueAt) return;
      stopTimer();
      timer = { dueAt, stop: timers.after(delay, flush) };
    },
    dispose() {
      stopTimer();
      pending = undefined;
    },
  };
}
