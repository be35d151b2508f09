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

/** Whether there are display frames now: a hidden page gets none. */
export function hasDisplayFrames(): boolean {
  return typeof globalThis.requestAnimationFrame === "function" && globalThis.document?.hidden === false;
}

/**
 * Display frames, or timers where there are none. A hidden page gets no frames either: a callback that waits for one
 * when the page is hidden runs by timer, so that work in the background goes on.
 */
export function getFrameScheduler(timers: Timers = systemTimers): FrameScheduler {
  return {
    request(callback) {
      if (!hasDisplayFrames()) return { cancel: timers.after(0, callback) };
      const page = globalThis.document;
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

/** Longer than one frame of a usual display, shorter than two. */
const BEAT_REST_MS = 18;
let beatAt = Number.NEGATIVE_INFINITY;
/** The time that animations have in the beat's frame: it stands still until the next one. */
let beatFrame: CSSNumberish | null = null;

function startBeat(): void {
  beatAt = performance.now();
  beatFrame = globalThis.document?.timeline.currentTime ?? null;
}

/**
 * Every second frame, for what changes without end: the words of an answer, the logo while the agent works. The eye is
 * content with thirty a second, and those between belong to scrolling and typing. All share one beat, since a frame
 * costs hardly more when two things change in it; no frame is asked for before it is due.
 */
export const beatScheduler: FrameScheduler = {
  request(callback) {
    const frames = getFrameScheduler();
    let frame: FrameHandle | undefined;
    const requestFrame = () => {
      frame = frames.request(() => {
        startBeat();
        callback();
      });
    };
    const restMs = hasDisplayFrames() ? beatAt + BEAT_REST_MS - performance.now() : 0;
    if (restMs <= 0) requestFrame();
    const stopRest = restMs > 0 ? systemTimers.after(restMs, requestFrame) : undefined;
    return {
      cancel() {
        stopRest?.();
        frame?.cancel();
      },
    };
  },
  cancel: (handle) => handle.cancel(),
};

/**
 * Changes what may change at any moment: now if that is painted with the beat, else with the next one. A beat that is due
 * begins here. Returns a function that withdraws it.
 */
export function runWithBeat(callback: () => void): () => void {
  const isBeat = !hasDisplayFrames() || document.timeline.currentTime === beatFrame;
  if (!isBeat && performance.now() - beatAt < BEAT_REST_MS) return beatScheduler.request(callback).cancel;
  if (!isBeat) startBeat();
  callback();
  return () => {};
}

/** Subscribes, and tells the listener at most once for each beat. Returns the function that ends it. */
export function subscribePerFrame(subscribe: (listener: () => void) => () => void, listener: () => void): () => void {
  const frames = createFrameCoalescer(listener, beatScheduler);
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
