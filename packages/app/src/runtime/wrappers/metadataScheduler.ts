import { abortableWait, systemTimers, type Timers, withTimeout } from "@ostrel/protocol/async";
import { decodeDirectoryHeader } from "@ostrel/protocol/wire";
import { perOwner } from "../../util/store";
import type { EngineFetch } from "../wire/transport";
import { getStartupPerformanceCounters, type StartupStage } from "./startupPerformance";

const MAX_RUNNING = 4;
const READ_TIMEOUT_MS = 30_000;
const RETRY_DEFAULT_WAIT_MS = 250;
const RETRY_MAX_WAIT_MS = 1000;
const RETRY_MIN_TIMEOUT_MS = 5000;
const RETRY_STATUSES: ReadonlySet<number> = new Set([500, 502, 503, 504]);

const METADATA_REQUEST_PATHS: ReadonlySet<string> = new Set([
  "/session",
  "/session/status",
  "/permission",
  "/question",
  "/agent",
  "/provider",
  "/config",
  "/command",
  "/skill",
  "/vcs",
  "/shell",
  "/pty",
  "/project/current",
  "/file/status",
  "/workflow/activity",
]);
const WORKFLOW_RUN_PATH = /^\/workflow(?:\/(?!activity$)[^/]+)?$/;

export interface MetadataRequestScheduler {
  readonly wrap: (next: EngineFetch) => EngineFetch;
  /** The workspace that the user looks at: its reads go first. */
  select(directory: string): void;
  /** Reads of a workspace that is about to open go before those, until the returned function is called. */
  prepare(directory: string): () => void;
  dispose(): void;
}

type SendRead = (signal: AbortSignal) => Promise<Response>;

interface QueuedRead {
  readonly directory: string;
  readonly start: () => void;
}

/**
 * Lets a few list reads run at a time, since one engine serves them all. One place is kept for the workspace that the
 * user waits for. No workspace gets all places: its drive may have gone, and the user turn to another one.
 */
export function createMetadataRequestScheduler(
  baseUrl: string,
  concurrency: number = MAX_RUNNING,
  timers: Timers = systemTimers,
): MetadataRequestScheduler {
  const base = new URL(baseUrl);
  const disposal = new AbortController();
  let queue: QueuedRead[] = [];
  /** The workspaces of the reads that run. */
  let running: readonly string[] = [];
  let selected: string | undefined;
  let prepared: { readonly directory: string } | undefined;

  function pump(): void {
    const priority = prepared?.directory ?? selected;
    while (!disposal.signal.aborted && running.length < concurrency) {
      const isFull = running.filter((directory) => directory === priority).length >= concurrency - 1;
      const preferred = isFull ? undefined : queue.find((read) => read.directory === priority);
      const read = preferred ?? (running.length < concurrency - 1 ? queue[0] : undefined);
      if (!read) break;
      queue = queue.filter((each) => each !== read);
      running = [...running, read.directory];
      read.start();
    }
    const counters = getStartupPerformanceCounters();
    if (counters) counters.queued = queue.length;
  }

  /** Waits for a place; a caller that gives up meanwhile never takes one. */
  function takePlace(directory: string, signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        queue = queue.filter((each) => each !== read);
        reject(signal.reason);
        pump();
      };
      const read: QueuedRead = {
        directory,
        start() {
          signal.removeEventListener("abort", leave);
          resolve();
        },
      };
      signal.addEventListener("abort", leave, { once: true });
      queue.push(read);
      pump();
    });
  }

  /** One attempt. The place is held until the body is read, so that a slow one lets no more requests in. */
  function attempt(send: SendRead, signal: AbortSignal, timeoutMs: number) {
    return withTimeout(
      async (limited) => {
        const response = await send(limited);
        const { status, statusText, headers } = response;
        const body = await response.arrayBuffer();
        return new Response(isBodiless(status) ? null : body, { status, statusText, headers });
      },
      { timeoutMs, signal, timers },
    );
  }

  /** Start-up waits for the list of sessions, so an engine that is busy for a moment is asked once more. */
  async function readSessionListWithRetry(send: SendRead, signal: AbortSignal) {
    const startedAt = timers.now();
    let waitMs = RETRY_DEFAULT_WAIT_MS;
    try {
      const response = await attempt(send, signal, READ_TIMEOUT_MS);
      if (!RETRY_STATUSES.has(response.status)) return response;
      const askedMs = readRetryWait(response.headers.get("retry-after"), timers.now());
      if (askedMs === undefined) return response;
      waitMs = askedMs;
    } catch (error) {
      signal.throwIfAborted();
      const isTransient = error instanceof TypeError || (error instanceof Error && error.name === "TimeoutError");
      if (!isTransient) throw error;
    }
    await abortableWait(waitMs, signal, timers);
    const counters = getStartupPerformanceCounters();
    if (counters) counters.sessionReadRetries = (counters.sessionReadRetries ?? 0) + 1;
    const left = Math.ceil(READ_TIMEOUT_MS - (timers.now() - startedAt));
    return attempt(send, signal, Math.max(RETRY_MIN_TIMEOUT_MS, left));
  }

  async function runCounted(directory: string, stage: StartupStage, run: () => Promise<Response>): Promise<Response> {
    const counters = getStartupPerformanceCounters();
    const startedAt = timers.now();
    if (counters) {
      counters.active = running.length;
      counters.peak = Math.max(counters.peak, running.length);
      counters.stages[stage].requests += 1;
    }
    let isOk = false;
    try {
      const response = await run();
      isOk = response.ok;
      return response;
    } finally {
      running = running.toSpliced(running.indexOf(directory), 1);
      if (counters) {
        const elapsed = timers.now() - startedAt;
        counters.active = running.length;
        counters[isOk ? "completed" : "failed"] += 1;
        counters.elapsedMs += elapsed;
        counters.stages[stage].elapsedMs += elapsed;
      }
      pump();
    }
  }

  const wrap =
    (next: EngineFetch): EngineFetch =>
    async (input, init) => {
      const url = new URL(input, base);
      const isRead = (init?.method ?? "GET").toUpperCase() === "GET";
      const isWorkflowRun = WORKFLOW_RUN_PATH.test(url.pathname);
      const counters = getStartupPerformanceCounters();
      if (counters && isRead && isWorkflowRun) counters.fullGraphs += 1;
      const isMetadata = isWorkflowRun || METADATA_REQUEST_PATHS.has(url.pathname);
      if (disposal.signal.aborted || url.origin !== base.origin || !isRead || !isMetadata) return next(input, init);

      const signal = AbortSignal.any([disposal.signal, ...(init?.signal ? [init.signal] : [])]);
      signal.throwIfAborted();
      if (counters) counters.requests += 1;
      const directory = decodeDirectoryHeader(new Headers(init?.headers).get("x-orvane-directory") ?? "");
      await takePlace(directory, signal);
      const send: SendRead = (limited) => next(input, { ...init, signal: limited });
      const isSessionList = url.pathname === "/session";
      return runCounted(directory, stageOf(url.pathname), () =>
        isSessionList ? readSessionListWithRetry(send, signal) : attempt(send, signal, READ_TIMEOUT_MS),
      );
    };

  return {
    wrap,
    select(directory) {
      selected = directory;
      pump();
    },
    prepare(directory) {
      const preparation = { directory };
      prepared = preparation;
      pump();
      return () => {
        if (prepared !== preparation) return;
        prepared = undefined;
        pump();
      };
    },
    dispose: () => disposal.abort(new DOMException("Ostrel request cancelled", "AbortError")),
  };
}

const isBodiless = (status: number) => status === 204 || status === 205 || status === 304;

function stageOf(path: string): StartupStage {
  if (path === "/provider") return "models";
  return path === "/session" ? "sessions" : "metadata";
}

/** How long the engine asks to wait, if that is short enough to do so. */
function readRetryWait(retryAfter: string | null, now: number): number | undefined {
  if (retryAfter === null) return RETRY_DEFAULT_WAIT_MS;
  const text = retryAfter.trim();
  const waitMs = /^\d+(?:\.\d+)?$/.test(text)
    ? Number(text) * 1000
    : /^[A-Za-z]{3},/.test(text)
      ? Date.parse(text) - now
      : Number.NaN;
  return Number.isFinite(waitMs) && waitMs <= RETRY_MAX_WAIT_MS ? Math.max(RETRY_DEFAULT_WAIT_MS, waitMs) : undefined;
}

const schedulers = perOwner<object, { scheduler?: MetadataRequestScheduler }>(() => ({}));

export function registerRequestScheduler(runtime: object, scheduler: MetadataRequestScheduler): void {
  schedulers(runtime).scheduler = scheduler;
}

export function selectSchedulerDirectory(runtime: object, directory: string): void {
  schedulers(runtime).scheduler?.select(directory);
}

export function prepareSchedulerDirectory(runtime: object, directory: string): () => void {
  return schedulers(runtime).scheduler?.prepare(directory) ?? (() => {});
}
