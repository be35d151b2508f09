import { GitFork, RefreshCw } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { useRetractedMessageID } from "../../composer/drafts/retractRecord";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useRuntimeBoot, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { findSession } from "../../session/lists/metadataIndex";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import { MessageTime } from "../../ui/MessageTime";
import { Branches } from "./Branches";
import { buildLocalTimelineEntries, mergeTimelineEntries } from "./entries";
import { LoadStatus } from "./LoadStatus";
import type { TimelineState } from "./pageLoader";
import "./SessionTimelineDialog.css";
import { useLocating } from "./useLocating";
import { useRowWindow } from "./useRowWindow";
import { useTimeline } from "./useTimeline";

export interface SessionTimelineDialogProps {
  readonly sessionID: string;
  readonly onClose: () => void;
  /** Scrolls the conversation to a loaded message; false when it can't. */
  readonly revealMessage: (messageID: string) => Promise<boolean>;
  readonly onSelectSession: (directory: string, sessionID: string) => Promise<unknown>;
  /** Copies the conversation up to this turn and shows the copy. Says why it can't, then rejects. */
  readonly onForkTurn: (messageID: string, showError: (text: string | undefined) => void) => Promise<unknown>;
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

  const locating = useLocating({
    directory,
    sessionID,
    reveal: revealMessage,
    onError: () => setError(translate("timeline.revealError")),
  });

  const ask = (next: string) => {
    setText(next);
    if (next.trim() === query) return;
    locating.stop();
    setSelected(undefined);
    setError(undefined);
    rows.reset();
  };
  const choose = (messageID: string) => {
    setError(undefined);
    if (isForking) setSelected(messageID);
    else void locating.locate(messageID);
  };
  const openBranch = async (id: string) => {
    locating.stop();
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
    // The dialog says by itself what went wrong.
    const isDone = await onForkTurn(selected, setError).then(
      () => true,
      () => false,
    );
    setCopying(false);
    if (isDone) onClose();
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
            locating.stop();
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
                title={preview}
                tabIndex={index === rows.tabStop ? 0 : -1}
                aria-pressed={isForking ? isSelected : undefined}
                disabled={isCopying}
                onFocus={() => rows.onRowFocus(index)}
                onKeyDown={(event) => rows.onRowKeyDown(event, index)}
                onClick={() => choose(messageID)}
              >
                <span className="cut">{preview || translate("timeline.emptyMessage")}</span>
                <span className="muted">
                  {isForking && <b>{translate(isSelected ? "fork.selected" : "fork.select")}</b>}
                  <MessageTime timestamp={created} />
                </span>
              </button>
            </li>
          );
        })}
        <li aria-hidden="true" style={{ height: rows.space.below }} />
        {entries.length === 0 && <li className="timeline-empty">{emptyText(state, query)}</li>}
      </ul>
      <LoadStatus state={state} loader={loader} query={query} count={entries.length} disabled={isCopying} />
      {locating.isLocating && (
        <p role="status" className="timeline-status">
          {translate("conversation.history.locating")}
          <Button size="s" tone="quiet" onClick={locating.stop}>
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
