import { GitFork, RefreshCw } from "lucide-react";
import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useRuntimeBoot, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { capabilityErrorMessage, listSessionTimeline } from "../../session/actions/capabilityClient";
import { findSession } from "../../session/lists/metadataIndex";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import { MessageTime } from "../../ui/MessageTime";
import { Branches } from "./Branches";
import { buildLocalTimelineEntries, mergeTimelineEntries } from "./entries";
import { ensureTimelineMessageLoaded } from "./loadMessage";
import { createTimelineLoader, type TimelineLoader, TimelineStalledError, type TimelineState } from "./pageLoader";
import "./SessionTimelineDialog.css";
import { useRowWindow } from "./useRowWindow";

const SEARCH_DELAY_MS = 250;

export interface SessionTimelineDialogProps {
  readonly sessionID: string;
  readonly onClose: () => void;
  /** Scrolls the conversation to a loaded message; false when it can't. */
  readonly revealMessage: (messageID: string) => Promise<boolean>;
  readonly onSelectSession: (directory: string, sessionID: string) => Promise<unknown>;
  /** Copies the conversation up to this turn and shows the copy. */
  readonly onForkTurn: (messageID: string) => Promise<unknown>;
}

const nextFrame = () => new Promise(requestAnimationFrame);

/** The pages of this question, read anew for each other one. */
function useTimeline(directory: string, sessionID: string, query: string) {
  const { transport } = useRuntime();
  const [round, setRound] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new round begins at the first page
  const loader = useMemo(
    () => createTimelineLoader((request) => listSessionTimeline(transport, directory, sessionID, request), query),
    [transport, directory, sessionID, query, round],
  );
  useEffect(() => {
    const timer = setTimeout(() => void loader.load(), query === "" ? 0 : SEARCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      loader.cancel();
    };
  }, [loader, query]);
  const state = useSyncExternalStore(loader.subscribe, loader.getSnapshot);
  return { loader, state, refresh: () => setRound((last) => last + 1) };
}

/** What the user has said in this conversation: to find it again, or to go on from there in a copy. */
export function SessionTimelineDialog(props: SessionTimelineDialogProps) {
  const { sessionID, onClose, revealMessage, onSelectSession, onForkTurn } = props;
  const { directory } = useRuntimeBoot();
  const runtime = useRuntime();
  const locale = useLocale();
  const searchRef = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const query = text.trim();
  const { loader, state, refresh } = useTimeline(directory, sessionID, query);
  const [isForking, setForking] = useState(false);
  const [selected, setSelected] = useState<string>();
  const [isCopying, setCopying] = useState(false);
  const [error, setError] = useState<string>();

  const revision = useSessionStructureRevision(directory, sessionID);
  const retractedMessageID = useRetractedMessageID(directory, sessionID);
  const instance = runtime.store.get().instances[directory];
  const session = findSession(instance, sessionID);
  const revertMessageID = getRevertMessageID(session);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the revision stands for the messages
  const history = useMemo(
    () => ({
      messages: instance?.messages[sessionID] ?? [],
      parts: instance?.parts ?? {},
      revertMessageID,
      retractedMessageID,
    }),
    [revision, revertMessageID, retractedMessageID],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: some words follow the language
  const entries = useMemo(() => {
    const local = buildLocalTimelineEntries(history);
    if (state.pages > 0) return mergeTimelineEntries(state.items, local, history);
    const wanted = query.toLocaleLowerCase(getLocale());
    return local.filter((entry) => entry.text.toLocaleLowerCase(getLocale()).includes(wanted));
  }, [history, state.pages, state.items, query, locale]);
  const rows = useRowWindow(entries.length);

  // Finding a message in the conversation

  const [locating, setLocating] = useState<AbortController>();
  const stopLocating = useCallback(() => {
    setLocating((last) => {
      last?.abort();
      return undefined;
    });
  }, []);
  useEffect(() => () => locating?.abort(), [locating]);
  const locate = async (messageID: string) => {
    const controller = new AbortController();
    const { signal } = controller;
    setLocating(controller);
    setError(undefined);
    try {
      let isFound = await ensureTimelineMessageLoaded(runtime, directory, sessionID, messageID, signal);
      // The conversation draws it first.
      await nextFrame();
      await nextFrame();
      if (signal.aborted) return;
      isFound &&= await revealMessage(messageID);
      if (!isFound) throw new Error("Message not found");
    } catch {
      if (!signal.aborted) setError(translate("timeline.revealError"));
    } finally {
      setLocating((last) => (last === controller ? undefined : last));
    }
  };

  const ask = (next: string) => {
    setText(next);
    if (next.trim() === query) return;
    stopLocating();
    setSelected(undefined);
    setError(undefined);
    rows.reset();
  };
  const openBranch = async (id: string) => {
    stopLocating();
    try {
      await onSelectSession(directory, id);
      onClose();
    } catch {
      setError(translate("timeline.revealError"));
    }
  };
  const fork = async () => {
    if (selected === undefined || isCopying) return;
    setCopying(true);
    setError(undefined);
    try {
      await onForkTurn(selected);
      onClose();
    } catch (failure) {
      setError(capabilityErrorMessage(failure, translate("fork.error")));
    } finally {
      setCopying(false);
    }
  };

  return (
    <Dialog
      title={translate(isForking ? "fork.title" : "timeline.title")}
      description={translate(isForking ? "fork.subtitle" : "timeline.subtitle")}
      closeLabel={translate("timeline.close")}
      className="timeline-dialog"
      width={640}
      busy={isCopying}
      initialFocusRef={searchRef}
      onClose={onClose}
      data-testid="session-timeline"
      actions={
        isForking &&
        selected !== undefined && (
          <>
            <span className="grow">{translate("fork.confirm")}</span>
            <Button disabled={isCopying} onClick={() => setSelected(undefined)}>
              {translate("fork.cancel")}
            </Button>
            <Button tone="primary" busy={isCopying} tip={translate("fork.tooltip")} onClick={() => void fork()}>
              {translate(isCopying ? "fork.submitting" : "fork.submit")}
            </Button>
          </>
        )
      }
    >
      <div className="timeline-tools">
        <SearchField
          ref={searchRef}
          label={translate("conversation.history.search")}
          placeholder={translate("conversation.history.placeholder")}
          maxLength={500}
          value={text}
          onChange={(event) => ask(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "ArrowDown" || entries.length === 0) return;
            event.preventDefault();
            rows.focusRow(0);
          }}
        />
        <Button
          icon
          tone="quiet"
          aria-label={translate("conversation.history.refresh")}
          tip={translate("conversation.history.refresh")}
          onClick={() => {
            stopLocating();
            setSelected(undefined);
            rows.reset();
            refresh();
          }}
        >
          <RefreshCw className="i" aria-hidden="true" />
        </Button>
        <Button
          pressed={isForking}
          disabled={isCopying}
          tip={translate("fork.tooltip")}
          onClick={() => {
            setForking(!isForking);
            setSelected(undefined);
          }}
        >
          <GitFork className="i" aria-hidden="true" />
          {translate("quickFork.action")}
        </Button>
      </div>
      <Branches
        directory={directory}
        sessionID={sessionID}
        parentID={session?.parentID}
        disabled={isCopying}
        onOpen={(id) => void openBranch(id)}
      />
      <ul ref={rows.listRef} className="timeline-list" onScroll={rows.onScroll}>
        <li aria-hidden="true" style={{ height: rows.space.above }} />
        {entries.slice(rows.start, rows.end).map(({ messageID, preview, created }, at) => {
          const index = rows.start + at;
          const isSelected = messageID === selected;
          return (
            <li key={messageID}>
              <button
                type="button"
                className="timeline-row"
                data-index={index}
                aria-pressed={isForking ? isSelected : undefined}
                disabled={isCopying}
                onKeyDown={(event) => rows.onRowKeyDown(event, index)}
                onClick={() => (isForking ? setSelected(messageID) : void locate(messageID))}
              >
                <span className="timeline-text">{preview || translate("timeline.emptyMessage")}</span>
                <span className="muted">
                  <MessageTime timestamp={created} />
                  {isForking && <b>{translate(isSelected ? "fork.selected" : "fork.select")}</b>}
                </span>
              </button>
            </li>
          );
        })}
        <li aria-hidden="true" style={{ height: rows.space.below }} />
        {entries.length === 0 && <li className="timeline-empty">{emptyText(state, query)}</li>}
      </ul>
      <LoadStatus state={state} loader={loader} query={query} count={entries.length} disabled={isCopying} />
      {locating && (
        <p role="status" className="timeline-status">
          {translate("conversation.history.locating")}
          <Button size="s" tone="quiet" onClick={stopLocating}>
            {translate("conversation.history.cancelLocate")}
          </Button>
        </p>
      )}
      {error !== undefined && (
        <p role="alert" className="timeline-error">
          {error}
        </p>
      )}
    </Dialog>
  );
}

function emptyText({ loading, error, stopped, pages }: TimelineState, query: string): string {
  if (loading || (pages === 0 && !error && !stopped)) return translate("conversation.history.loading");
  if (error) return translate("conversation.history.error");
  if (stopped) return translate("conversation.history.paused");
  return translate(query ? "conversation.history.noMatches" : "timeline.empty");
}

interface LoadStatusProps {
  readonly state: TimelineState;
  readonly loader: TimelineLoader;
  readonly query: string;
  readonly count: number;
  readonly disabled: boolean;
}

/** How much of the history is read, and how to go on. */
function LoadStatus({ state, loader, query, count, disabled }: LoadStatusProps) {
  const { loading, pages, hasMore, stopped, error } = state;
  if (loading) {
    return (
      <p role="status" className="timeline-status">
        {translate(query ? "conversation.history.searchPages" : "conversation.history.loadPages", { n: pages })}
        <Button size="s" tone="quiet" onClick={loader.cancel}>
          {translate("conversation.history.cancel")}
        </Button>
      </p>
    );
  }
  const rest = hasMore ? "conversation.history.loadedRecords" : "conversation.history.allRecords";
  const next = stopped ? "conversation.history.continue" : "conversation.history.earlier";
  const problem =
    error instanceof TimelineStalledError
      ? translate("shell.timelineStalled")
      : capabilityErrorMessage(error, translate("shell.timelineFailed"));
  return (
    <>
      <p role="status" className="timeline-status">
        {translate(stopped ? "conversation.history.pausedRecords" : rest, { n: count })}
        {hasMore && (
          <Button size="s" tone="quiet" disabled={disabled} onClick={() => void loader.load()}>
            {translate(error ? "conversation.history.retry" : next)}
          </Button>
        )}
      </p>
      {error !== undefined && (
        <p role="alert" className="timeline-error">
          {problem}
          {pages === 0 && translate("conversation.history.partial")}
        </p>
      )}
    </>
  );
}
