import { systemTimers } from "@ostrel/protocol/async";
import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { preloadMarkdownPresentation } from "../../markdown/html/mathRenderer";
import { type HistoryWindowState, visibleHistoryMessageIds } from "../../runtime/history/historyWindows";
import { EMPTY_LIST, useRuntime } from "../../runtime/provider/hooks";
import { useKeyed } from "../../ui/useKeyed";
import { EngineError } from "../../util/engineHttp";
import { listRows, rowKeyOf } from "../scroll/rowElements";
import type { TranscriptRow } from "../timeline/rows";

const HYDRATE_RETRY_DELAYS_MS = [3000, 6000];
const FINAL_STATUSES: ReadonlySet<number | undefined> = new Set([401, 403, 404, 405, 501]);

/** Whether the page tries again without being asked. */
function isRetryableHydrateError(error: unknown): boolean {
  if (error instanceof EngineError) return error.reason !== "timeout" && !FINAL_STATUSES.has(error.status);
  return !(error instanceof Error && error.name === "AbortError");
}

// For failed requests: the store keeps their errors, and the view shows them.
const ignored = () => {};

export interface HistoryLoading {
  readonly loadOlder: () => void;
  readonly retryHydration: () => void;
  readonly retryHistory: () => void;
}

/** Loads the session's newest messages, and older ones when they are wanted. */
export function useHistoryLoading(input: {
  readonly directory: string;
  readonly sessionID: string;
  readonly isMain: boolean;
  readonly hydrated: boolean;
  readonly window: HistoryWindowState;
}): HistoryLoading {
  const { directory, sessionID, isMain, hydrated, window } = input;
  const { actions, store } = useRuntime();
  const [retries, setRetries] = useState(0);

  useLayoutEffect(() => {
    if (!isMain) return;
    void preloadMarkdownPresentation().catch(ignored);
    actions.selectSessionHistory(directory, sessionID);
  }, [actions, directory, sessionID, isMain]);

  // Messages that the store has kept since the last visit may be out of date.
  const wasHydrated = useRef(hydrated);
  useEffect(() => {
    if (isMain && wasHydrated.current) void actions.hydrateSession(directory, sessionID).catch(ignored);
  }, [actions, directory, sessionID, isMain]);

  // `retries` rises when the user has it loaded again.
  useEffect(() => {
    if (hydrated) return;
    let stop: (() => void) | undefined;
    let isOver = false;
    const attempt = async (count: number) => {
      const mayRetry = await actions.hydrateSession(directory, sessionID).then(() => true, isRetryableHydrateError);
      const delay = HYDRATE_RETRY_DELAYS_MS[count];
      const isLoaded = store.get().instances[directory]?.hydrated[sessionID] === true;
      if (isOver || !mayRetry || isLoaded || delay === undefined) return;
      stop = systemTimers.after(delay, () => void attempt(count + 1));
    };
    void attempt(0);
    return () => {
      isOver = true;
      stop?.();
    };
  }, [actions, store, directory, sessionID, hydrated, retries]);

  useEffect(() => () => actions.cancelSessionHistory(directory, sessionID), [actions, directory, sessionID]);

  const canLoadOlder = hydrated && window.hasOlder && !window.loading && window.error === undefined;
  const loadOlder = useCallback(() => {
    if (canLoadOlder) void actions.loadOlderSessionMessages(directory, sessionID).catch(ignored);
  }, [actions, directory, sessionID, canLoadOlder]);

  const { loading, failedRequest, hasOlder } = window;
  const retryHistory = useCallback(() => {
    if (loading) return;
    const isOlder = (failedRequest ?? (hasOlder ? "older" : "latest")) === "older";
    const load = isOlder ? actions.loadOlderSessionMessages : actions.hydrateSession;
    void load(directory, sessionID).catch(ignored);
  }, [actions, directory, sessionID, loading, failedRequest, hasOlder]);

  return { loadOlder, retryHistory, retryHydration: useCallback(() => setRetries((count) => count + 1), []) };
}

/**
 * Loads the large records of what is drawn, and only those, first where the reader is: not all may find room. Returns the
 * messages that this is about.
 */
export function useVisibleHistory(input: {
  readonly containerRef: RefObject<HTMLElement | null>;
  readonly directory: string;
  readonly sessionID: string;
  readonly hydrated: boolean;
  readonly status: string;
  readonly window: HistoryWindowState;
  readonly rows: readonly TranscriptRow[];
  readonly atStart: boolean;
  readonly atEnd: boolean;
  /** What came later was taken back, and isn't needed. */
  readonly lastTime: number | undefined;
}): readonly string[] {
  const { directory, sessionID, hydrated, status, window, rows, atStart, atEnd, lastTime = 0 } = input;
  const { actions } = useRuntime();
  const { deferred = EMPTY_LIST, nativeErrors } = window;
  const rowsInView = useRowsInView(input.containerRef, rows.map(({ id }) => id).join(" "), deferred.length > 0);
  const places = rows.flatMap(({ id }, place) => (rowsInView.has(id) ? [place] : []));
  const middle = ((places[0] ?? rows.length) + (places.at(-1) ?? rows.length)) / 2;
  const nearest = rows
    .map((row, place) => ({ row, distance: Math.abs(place - middle) }))
    .sort((a, b) => a.distance - b.distance);
  const messages = nearest.map(({ row }) => messagesOf(row));
  const kept = deferred.filter(({ created }) => created <= lastTime);
  const shownIDs = visibleHistoryMessageIds(messages, kept, atStart, atEnd);
  const situation = JSON.stringify([shownIDs, deferred, [...(nativeErrors ?? [])], status]);
  const messageIDs = useKeyed([situation], () => shownIDs);
  useEffect(() => {
    if (!hydrated) return;
    // Called even when nothing is deferred: it also tells the store which loaded records are out of view and may go.
    void actions.hydrateVisibleHistory(directory, sessionID, messageIDs).catch(ignored);
  }, [actions, directory, sessionID, hydrated, messageIDs]);
  return messageIDs;
}

function messagesOf(row: TranscriptRow) {
  const messages = row.kind === "message" ? [row.message] : row.messages;
  return { messages: messages.map(({ id, time }) => ({ id, created: time.created })) };
}

const NO_ROWS: ReadonlySet<string | undefined> = new Set();

/** Watched only while something is missing. */
function useRowsInView(
  containerRef: RefObject<HTMLElement | null>,
  drawnRows: string,
  isWanted: boolean,
): ReadonlySet<string | undefined> {
  const [inView, setInView] = useState(NO_ROWS);
  useEffect(() => {
    const container = containerRef.current;
    if (!container || !isWanted || drawnRows === "") return;
    const drawn = listRows(container);
    const seen = new Set<Element>();
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          if (isIntersecting) seen.add(target);
          else seen.delete(target);
        }
        setInView(new Set(drawn.filter((row) => seen.has(row)).map(rowKeyOf)));
      },
      { root: container },
    );
    for (const row of drawn) observer.observe(row);
    return () => observer.disconnect();
  }, [containerRef, drawnRows, isWanted]);
  return inView;
}
