import type { GpuTimerStats } from "./protocol";
import { createSampleSummary } from "./quality";

const MOST_PENDING = 4;
/** Measuring costs a little itself: one frame in eight is enough. */
const SAMPLE_EVERY = 8;
const GIVE_UP_MS = 2_000;

// Constants of EXT_disjoint_timer_query_webgl2, which the platform's types leave out.
const TIME_ELAPSED = 0x88bf;
const GPU_DISJOINT = 0x8fbb;

interface TimedFrame {
  readonly query: WebGLQuery;
  readonly time: number;
  readonly eligible: boolean;
}

export interface GpuFrameTimer {
  readonly begin: (frameTime: number, eligible: boolean) => void;
  readonly end: () => void;
  readonly poll: (now: number, onResult: (frameTime: number, durationMs: number, eligible: boolean) => void) => void;
  readonly clearPending: () => void;
  readonly dispose: () => void;
  readonly stats: () => GpuTimerStats;
}

function hasTimerQueries(gl: WebGL2RenderingContext): boolean {
  try {
    return gl.getExtension("EXT_disjoint_timer_query_webgl2") !== null;
  } catch {
    // Some drivers throw in place of answering null.
    return false;
  }
}

/** Asks the GPU how long frames took, and collects the answers later: waiting for one would stall the frame. */
export function createGpuFrameTimer(gl: WebGL2RenderingContext, diagnostics: boolean): GpuFrameTimer {
  const isSupported = hasTimerQueries(gl);
  const summary = createSampleSummary();
  let active: TimedFrame | undefined;
  let pending: TimedFrame[] = [];
  let asked = 0;
  let disjoint = 0;

  const clearPending = () => {
    for (const { query } of pending) gl.deleteQuery(query);
    pending = [];
  };

  return {
    begin(time, eligible) {
      if (!isSupported || active || pending.length >= MOST_PENDING) return;
      const isSampled = diagnostics || asked % SAMPLE_EVERY === 0;
      asked += 1;
      if (!isSampled) return;
      const query = gl.createQuery();
      if (!query) return;
      active = { query, time, eligible };
      gl.beginQuery(TIME_ELAPSED, query);
    },
    end() {
      if (!active) return;
      gl.endQuery(TIME_ELAPSED);
      pending.push(active);
      active = undefined;
    },
    poll(now, onResult) {
      if (!isSupported || pending.length === 0) return;
      if (gl.getParameter(GPU_DISJOINT)) {
        disjoint += 1;
        clearPending();
        return;
      }
      pending = pending.filter(({ query, time, eligible }) => {
        const isDone = Boolean(gl.getQueryParameter(query, gl.QUERY_RESULT_AVAILABLE));
        if (!isDone && now - time <= GIVE_UP_MS) return true;
        const duration = isDone ? Number(gl.getQueryParameter(query, gl.QUERY_RESULT)) / 1_000_000 : Number.NaN;
        gl.deleteQuery(query);
        if (Number.isFinite(duration) && duration >= 0) {
          summary.add(duration);
          onResult(time, duration, eligible);
        }
        return false;
      });
    },
    clearPending,
    dispose() {
      if (active) {
        if (!gl.isContextLost()) gl.endQuery(TIME_ELAPSED);
        gl.deleteQuery(active.query);
        active = undefined;
      }
      clearPending();
    },
    stats() {
      const { last, p95, samples } = summary.stats();
      const hasSamples = samples > 0;
      return {
        supported: isSupported,
        last: hasSamples ? last : null,
        p95: hasSamples ? p95 : null,
        samples,
        pending: pending.length + (active ? 1 : 0),
        disjoint,
      };
    },
  };
}
