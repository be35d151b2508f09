import { systemTimers, type Timers } from "@ostrel/protocol/async";

/** Spreads the cost of making text rich over frames. */

/** How much text turns rich in one frame, in the whole page together. */
export const MARKDOWN_RICH_CHARS_PER_FRAME = 16_384;
const MARKDOWN_RICH_STREAMING_TAIL_INTERVAL_MS = 0;
const LONG_TAIL_CHARS = 24_576;
const LONG_TAIL_INTERVAL_MS = 64;
const FRAME_FALLBACK_MS = 16;
/** How many runs in a row go to what is visible, before the oldest task has its turn. */
const MAX_VISIBLE_RUNS = 3;

export interface FrameRequests<Handle> {
  request(callback: () => void): Handle;
  cancel(handle: Handle): void;
}

/** Takes about as many characters of text as it is given, at least one piece, and answers how many they were. */
type FrameWork = (chars: number) => number;

interface FrameWorkScheduler {
  /** Returns a function that withdraws the work. */
  enqueue(run: FrameWork, visible?: () => boolean): () => void;
  /** Runs the work at once, unless this frame has no room left. */
  runNow(run: FrameWork): boolean;
}

interface FrameTask {
  readonly run: FrameWork;
  readonly visible: () => boolean;
}

export function createFrameWorkScheduler<Handle>({ request, cancel }: FrameRequests<Handle>): FrameWorkScheduler {
  const tasks = new Set<FrameTask>();
  let frame: { readonly handle: Handle } | undefined;
  let visibleRuns = 0;
  let room = MARKDOWN_RICH_CHARS_PER_FRAME;

  const isIdle = () => tasks.size === 0 && room === MARKDOWN_RICH_CHARS_PER_FRAME;

  function requestFrame(): void {
    if (isIdle() || frame) return;
    frame = { handle: request(runFrame) };
  }

  function runFrame(): void {
    frame = undefined;
    // Work that was run at once since the last frame is painted with this one, and has used up some of its room.
    try {
      while (room > 0 && tasks.size > 0) spend(takeNextTask().run);
    } finally {
      room = MARKDOWN_RICH_CHARS_PER_FRAME;
      requestFrame();
    }
  }

  function takeNextTask(): FrameTask {
    const all = [...tasks];
    const visible = visibleRuns < MAX_VISIBLE_RUNS ? all.find((task) => task.visible()) : undefined;
    visibleRuns = visible ? visibleRuns + 1 : 0;
    const task = visible ?? all[0];
    if (!task) throw new Error("no work");
    tasks.delete(task);
    return task;
  }

  function spend(run: FrameWork): void {
    const left = room;
    // No room while it runs: work that it starts itself has to wait.
    room = 0;
    room = Math.max(0, left - Math.max(1, run(left)));
  }

  return {
    enqueue(run, visible = () => true) {
      const task = { run, visible };
      tasks.add(task);
      requestFrame();
      return () => {
        tasks.delete(task);
        if (!isIdle() || !frame) return;
        cancel(frame.handle);
        frame = undefined;
      };
    },
    runNow(run) {
      if (room === 0) return false;
      spend(run);
      requestFrame();
      return true;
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
