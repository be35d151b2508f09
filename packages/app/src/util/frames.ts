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
function hasDisplayFrames(): boolean {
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

/** Two frames of a usual display. */
const BEAT_MS = 33;
/** Longer than one frame, shorter than two: a frame that is requested after it is the second one. */
const BEAT_REST_MS = 18;
let beatAt = Number.NEGATIVE_INFINITY;
/** The time that animations have in the beat's frame: it stands still until the next one. */
let beatFrame: CSSNumberish | null = null;
/** Drawings that wait for their next frame. */
const animations = new Set<object>();
const afterBeat = new Set<() => void>();

function startBeat(): void {
  beatAt = performance.now();
  beatFrame = globalThis.document?.timeline.currentTime ?? null;
}

function msToBeat(inFrame: boolean): number {
  return hasDisplayFrames() ? Math.max(0, beatAt + (inFrame ? BEAT_REST_MS : BEAT_MS) - performance.now()) : 0;
}

function requestBeat(callback: () => void, inFrame: boolean): FrameHandle {
  let frame: FrameHandle | undefined;
  const run = () => {
    startBeat();
    callback();
    // React has drawn by then what the callback has changed.
    queueMicrotask(() => {
      for (const listener of [...afterBeat]) listener();
    });
  };
  const stopRest = systemTimers.after(msToBeat(inFrame), () => {
    if (inFrame) frame = getFrameScheduler().request(run);
    else run();
  });
  return {
    cancel() {
      stopRest();
      frame?.cancel();
    },
  };
}

/**
 * Thirty times a second, for what changes without end: the words of an answer, the logo while the agent works. The eye is
 * content with that, and the frames between belong to scrolling and typing. All share one beat, since a frame costs hardly
 * more when two things change in it. Words come before their frame, not in it: when they make the view scroll, the browser
 * tells of that in the same frame, and needs no other one for it.
 */
export const beatScheduler: FrameScheduler = {
  request: (callback) => requestBeat(callback, animations.size > 0),
  cancel: (handle) => handle.cancel(),
};

/** Like `beatScheduler`, for a drawing that moves: it has to come evenly, so the frame itself sets its time. */
export const animationScheduler: FrameScheduler = {
  request(callback) {
    const animation = {};
    animations.add(animation);
    const beat = requestBeat(() => {
      animations.delete(animation);
      callback();
    }, true);
    return {
      cancel() {
        animations.delete(animation);
        beat.cancel();
      },
    };
  },
  cancel: (handle) => handle.cancel(),
};

/** Calls when all that a beat has changed stands in the document, before it is painted. Returns the function that ends it. */
export function subscribeAfterBeat(listener: () => void): () => void {
  afterBeat.add(listener);
  return () => afterBeat.delete(listener);
}

/**
 * Runs a change that may come at any moment: now if it is painted with the beat, else with the next one. A beat that is
 * due begins here. Returns a function that withdraws it.
 */
export function runWithBeat(callback: () => void): () => void {
  const isBeat = !hasDisplayFrames() || document.timeline.currentTime === beatFrame;
  if (!isBeat && msToBeat(animations.size > 0) > 0) return beatScheduler.request(callback).cancel;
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

/**
 * Lets the endless animations of all style sheets take thirty steps a second, and begin at a tenth of a second, which is
 * three steps: so all steps fall into the same frames. Else a turning ring has the window drawn as often as the display
 * can show.
 */
export function paceAnimations(): void {
  const { request } = createFrameCoalescer(() => {
    const now = Number(document.timeline.currentTime);
    for (const animation of document.getAnimations()) {
      // A start time would set a paused one going.
      if (!(animation instanceof CSSAnimation && animation.playState === "running")) continue;
      const { duration, iterations } = animation.effect?.getTiming() ?? {};
      if (iterations !== Infinity) continue;
      animation.effect?.updateTiming({ easing: `steps(${Math.round(Number(duration) * 0.03)})` });
      const start = Number(animation.startTime ?? now - Number(animation.currentTime));
      animation.startTime = start - (start % 100);
    }
  });
  document.addEventListener("animationstart", request);
  // No event tells that a paused one goes on.
  new MutationObserver(request).observe(document, {
    subtree: true,
    attributeFilter: ["data-paused", "data-window-foreground"],
  });
}
