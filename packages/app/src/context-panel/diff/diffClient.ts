import { systemTimers, withTimeout } from "@ostrel/protocol/async";
import { createLruCache } from "@ostrel/protocol/collections";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { isCommandEnd } from "../../markdown/references/invalidation";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { currentRuntimeEvent } from "../../runtime/revision/revisionTracker";
import { callEngine, EngineError, type RequestTransport } from "../../util/engineHttp";
import { isAbsoluteWorkspacePath, isEquivalentPath, joinWorkspacePath } from "../../util/paths";
import { perOwner } from "../../util/store";
import { type BoundedDiffPreview, validateBoundedDiffPreview } from "./boundedPreview";
import { createSlots } from "./slots";

export const DIFF_PREVIEW_MAX_BYTES = 128 * 1024;
const DIFF_PREVIEW_CACHE_ENTRIES = 16;
const DIFF_PREVIEW_CACHE_BYTES = 2 * 1024 * 1024;
const DIFF_PREVIEW_CACHE_TTL_MS = 3000;
const MAX_ACTIVE_READS = 2;
/** More than the feed ever renders: on a high screen dozens of short files are in view at a time. */
const MAX_WAITING_READS = 32;
/** From when the engine is asked: a file that only waits for others, on a busy machine, hasn't failed. */
const READ_TIMEOUT_MS = 10_000;

/** The engine is too old to show changes of the working tree. */
export class DiffPreviewUnsupportedError extends Error {
  override readonly name = "DiffPreviewUnsupportedError";
}

export interface DiffPreviewClient {
  /** Each caller gets a copy of the answer. `revisionKey` names the state of the file that is asked for. */
  read(directory: string, path: string, revisionKey: string, signal?: AbortSignal): Promise<BoundedDiffPreview>;
  invalidate(directory: string, path: string): void;
  invalidateMatching(isChanged: (directory: string, path: string) => boolean): void;
  stats(): { readonly active: number; readonly queued: number; readonly retained: number; readonly entries: number };
}

/** Kept as text, so that each caller gets a copy of its own. */
interface CachedPreview {
  readonly directory: string;
  readonly path: string;
  readonly json: string;
}

/** Reads changes file by file. However many files are on show, the engine is asked for two at a time. */
export function createDiffPreviewClient(transport: RequestTransport): DiffPreviewClient {
  const timers = transport.timers ?? systemTimers;
  const cache = createLruCache<string, CachedPreview>({
    entries: DIFF_PREVIEW_CACHE_ENTRIES,
    weight: DIFF_PREVIEW_CACHE_BYTES,
    weigh: ({ json }) => 2 * json.length,
    maxAge: DIFF_PREVIEW_CACHE_TTL_MS,
    now: timers.now,
  });
  const slots = createSlots(MAX_ACTIVE_READS, MAX_WAITING_READS, "Diff preview queue is full");
  let generation = 0;

  const fetchPreview = async (directory: string, path: string, signal: AbortSignal): Promise<BoundedDiffPreview> => {
    const query = new URLSearchParams({ path });
    const options = { directory, signal, maxBytes: DIFF_PREVIEW_MAX_BYTES };
    const preview = await callEngine(transport, `/file/diff?${query}`, options).catch((error: unknown) => {
      const status = error instanceof EngineError ? error.status : undefined;
      throw status === 404 || status === 501 ? new DiffPreviewUnsupportedError() : error;
    });
    return validateBoundedDiffPreview(preview, path);
  };

  const invalidateMatching: DiffPreviewClient["invalidateMatching"] = (isChanged) => {
    generation += 1;
    for (const [key, { directory, path }] of cache.entries()) if (isChanged(directory, path)) cache.delete(key);
  };

  return {
    async read(directory, path, revisionKey, signal) {
      signal?.throwIfAborted();
      const key = JSON.stringify([directory, path, revisionKey]);
      const cached = cache.get(key);
      if (cached) return JSON.parse(cached.json);
      const release = await slots.acquire(signal);
      try {
        const started = generation;
        const fetchNow = (limit: AbortSignal) => fetchPreview(directory, path, limit);
        const preview = await withTimeout(fetchNow, { timeoutMs: READ_TIMEOUT_MS, signal, timers });
        // The file may have changed while the engine was reading it.
        if (generation === started) cache.set(key, { directory, path, json: JSON.stringify(preview) });
        return preview;
      } finally {
        release();
      }
    },
    invalidate: (directory, path) =>
      invalidateMatching((otherDirectory, otherPath) => otherDirectory === directory && otherPath === path),
    invalidateMatching,
    stats: () => ({ active: slots.active, queued: slots.queued, retained: cache.weight, entries: cache.size }),
  };
}

/** Which files an event may have changed; nothing for an event that changes none. */
function filesTouchedBy(event: EngineEvent | undefined): ((directory: string, path: string) => boolean) | undefined {
  const { type, properties } = event?.payload ?? {};
  if (type === "vcs.branch.updated" || isCommandEnd(event, event?.directory ?? "")) return () => true;
  const file = properties?.["file"];
  if ((type !== "file.edited" && type !== "file.watcher.updated") || typeof file !== "string") return undefined;
  const changed = isAbsoluteWorkspacePath(file) ? file : joinWorkspacePath(event?.directory ?? "", file);
  return (directory, path) => isEquivalentPath(joinWorkspacePath(directory, path), changed);
}

/** Whether the event that the store is applying may have changed this file. */
export function fileEventTouchesPath(runtime: EngineRuntime, directory: string, path: string): boolean {
  return filesTouchedBy(currentRuntimeEvent(runtime))?.(directory, path) ?? false;
}

/** One client for each runtime, which forgets what the engine reports as changed. */
export const getDiffPreviewClient = perOwner<EngineRuntime, DiffPreviewClient>((runtime) => {
  const client = createDiffPreviewClient(runtime.transport);
  runtime.store.subscribe(() => {
    const isTouched = filesTouchedBy(currentRuntimeEvent(runtime));
    if (isTouched) client.invalidateMatching(isTouched);
  });
  return client;
});
