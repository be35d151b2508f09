import { withTimeout } from "@ostrel/protocol/async";
import type { TimelineItem, TimelinePage } from "../../session/actions/capabilityClient";
import { createStore, type Store } from "../../util/store";
import { compareText } from "../../util/text";

const TIMELINE_PAGE_TIMEOUT_MS = 20_000;

export interface TimelineQuery {
  readonly cursor?: string;
  readonly query?: string;
  readonly signal: AbortSignal;
}

export interface TimelineState {
  /** The newest first. */
  readonly items: readonly TimelineItem[];
  readonly pages: number;
  readonly hasMore: boolean;
  readonly loading: boolean;
  /** The user has stopped a load while there was more. */
  readonly stopped: boolean;
  readonly error?: unknown;
}

export interface TimelineLoader extends Store<TimelineState> {
  /** Goes on from the last page. A search reads all that there is. */
  load(): Promise<void>;
  cancel(): void;
}

/** The engine names the same page again and again. */
export class TimelineStalledError extends Error {}

/** Reads the user's messages of one session, page by page. */
export function createTimelineLoader(
  readPage: (query: TimelineQuery) => Promise<TimelinePage>,
  query: string,
): TimelineLoader {
  const state = createStore<TimelineState>({ items: [], pages: 0, hasMore: true, loading: false, stopped: false });
  const items = new Map<string, TimelineItem>();
  const cursors = new Set<string>();
  let cursor: string | undefined;
  let running: { readonly controller: AbortController; readonly done: Promise<void> } | undefined;

  const readNext = async (signal: AbortSignal): Promise<TimelinePage> => {
    const request = { ...(cursor !== undefined && { cursor }), ...(query !== "" && { query }) };
    const page = await withTimeout((limited) => readPage({ ...request, signal: limited }), {
      signal,
      timeoutMs: TIMELINE_PAGE_TIMEOUT_MS,
    });
    if (signal.aborted || !page.hasMore) return page;
    if (page.nextCursor === null || cursors.has(page.nextCursor)) throw new TimelineStalledError();
    cursor = page.nextCursor;
    cursors.add(cursor);
    return page;
  };

  const run = async (signal: AbortSignal): Promise<void> => {
    state.update(({ error: _error, ...last }) => ({ ...last, loading: true, stopped: false }));
    try {
      for (;;) {
        const page = await readNext(signal);
        if (signal.aborted) return;
        for (const item of page.items) items.set(item.id, item);
        const sorted = [...items.values()].sort((a, b) => b.time.created - a.time.created || compareText(b.id, a.id));
        state.update((last) => ({ ...last, items: sorted, pages: last.pages + 1, hasMore: page.hasMore }));
        if (!page.hasMore || (query === "" && page.items.length > 0)) return;
      }
    } catch (error) {
      if (!signal.aborted) state.update((last) => ({ ...last, error }));
    } finally {
      if (!signal.aborted) {
        running = undefined;
        state.update((last) => ({ ...last, loading: false }));
      }
    }
  };

  return {
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    load() {
      if (running) return running.done;
      if (!state.getSnapshot().hasMore) return Promise.resolve();
      const controller = new AbortController();
      const done = run(controller.signal);
      // A load that has ended at once isn't kept as the running one.
      if (state.getSnapshot().loading) running = { controller, done };
      return done;
    },
    cancel() {
      running?.controller.abort();
      running = undefined;
      state.update((last) => (last.hasMore ? { ...last, loading: false, stopped: true } : last));
    },
  };
}
