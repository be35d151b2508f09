import { systemTimers, type Timers } from "@ostrel/protocol/async";

export interface FrameScheduler {
  /** Calls back once at the next display frame. */
  request(callback: () => void): FrameHandle;
  cancel(handle: FrameHandle): void;
}

/** Opaque: hand it back to `cancel`. */
interface FrameHandle {
  readonly cancel: () => void;
}

/**
 * Display frames, or timers where there are none. A hidden page gets no frames either: a callback that waits for one
 * when the page is hidden runs by timer, so that work in the background goes on.
 */
export function getFrameScheduler(timers: Timers = systemTimers): FrameScheduler {
  return {
    request(callback) {
      const page = globalThis.document;
      if (typeof globalThis.requestAnimationFrame !== "function" || !page || page.hidden) {
        return { cancel: timers.after(0, callback) };
      }
      const stop = () => {
        cancelAnimationFrame(frame);
        page.removeEventListener("visibilitychange", run);
      };
      const run = () => {
        stop();
        callback();
      };
      const frame = requestAnimationFrame(run);
      page.addEventListener("visibilitychange", run);
      return { cancel: stop };
    },
    cancel: (handle) => handle.cancel(),
  };
}

export interface FrameCoalescer {
  /** Any number of requests before the next frame run the callback once. */
  request(): void;
  /** Cancels a pending run; later requests do nothing. */
  dispose(): void;
}

export function createFrameCoalescer(
  callback: () => void,
  scheduler: FrameScheduler = getFrameScheduler(),
): FrameCoalescer {
  let pending: FrameHandle | undefined;
  let isDisposed = false;
  return {
    request() {
      if (isDisposed || pending) return;
      pending = scheduler.request(() => {
        pending = undefined;
        callback();
      });
    },
    dispose() {
      isDisposed = true;
      if (pending) scheduler.cancel(pending);
      pending = undefined;
    },
  };
}

/** Subscribes, and tells the listener at most once for each frame. Returns the function that ends it. */
export function subscribePerFrame(subscribe: (listener: () => void) => () => void, listener: () => void): () => void {
  const frames = createFrameCoalescer(listener);
  const stop = subscribe(frames.request);
  return () => {
    stop();
    frames.dispose();
  };
}

/** Runs a step in each of the next frames, with the frame's number from 0. Returns a function that ends it early. */
export function runForFrames(
  frames: number,
  step: (frame: number) => void,
  scheduler: FrameScheduler = getFrameScheduler(),
): () => void {
  let pending: FrameHandle | undefined;
  let isStopped = false;
  const schedule = (frame: number) => {
    if (isStopped || frame >= frames) return;
    pending = scheduler.request(() => {
      pending = undefined;
      step(frame);
      schedule(frame + 1);
    });
  };
  schedule(0);
  return () => {
    isStopped = true;
    if (pending) scheduler.cancel(pending);
  };
}
