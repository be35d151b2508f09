import { GitFork, RefreshCw } from "lucide-react";
import { useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import { isComposingKey } from "../../ui/layers";
import { Branches } from "./Branches";
import { LoadStatus } from "./LoadStatus";
import type { TimelineState } from "./pageLoader";
import "./SessionTimelineDialog.css";
import { TimelineList } from "./TimelineList";
import { type ForkingParts, useForking } from "./useForking";
import { useLocating } from "./useLocating";
import { useTimeline } from "./useTimeline";
import { useTimelineRows } from "./useTimelineRows";

const COPY_LABELS = { idle: "fork.submit", running: "fork.submitting" } as const;
const OPEN_LABELS = { idle: "conversation.history.retryOpen", running: "conversation.history.opening" } as const;

export interface SessionTimelineDialogProps {
  readonly sessionID: string;
  readonly onClose: () => void;
  /** Scrolls the conversation to a loaded message; false when it can't. */
  readonly revealMessage: (messageID: string) => Promise<boolean>;
  readonly onSelectSession: (directory: string, sessionID: string) => Promise<unknown>;
  readonly onForkTurn: ForkingParts["onForkTurn"];
}

/** What the user has said in this conversation: to find it again, or to go on from there in a copy. */
export function SessionTimelineDialog(props: SessionTimelineDialogProps) {
  const { sessionID, onClose, revealMessage, onSelectSession, onForkTurn } = props;
  const { directory } = useRuntimeBoot();
  const searchRef = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const [error, setError] = useState<string>();
  const query = text.trim();
  const { entries, parentID, loader, state, refresh } = useTimeline(directory, sessionID, query);
  const rows = useTimelineRows(entries.length);
  const forking = useForking({ onForkTurn, showError: setError, onDone: onClose });
  const { isCopying, isMade } = forking;
  const locating = useLocating({
    directory,
    sessionID,
    reveal: revealMessage,
    onError: () => setError(translate("timeline.revealError")),
  });

  const startOver = () => {
    locating.stop();
    forking.select(undefined);
    setError(undefined);
    rows.reset();
  };
  const choose = (messageID: string) => {
    setError(undefined);
    if (forking.isOn) forking.select(messageID);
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
  return (
    <Dialog
      title={translate(forking.isOn ? "fork.title" : "timeline.title")}
      description={translate(forking.isOn ? "fork.subtitle" : "timeline.subtitle")}
      closeLabel={translate("timeline.close")}
      className="timeline-dialog"
      width={640}
      busy={isCopying}
      initialFocusRef={searchRef}
      onClose={onClose}
      data-testid="session-timeline"
      actions={
        forking.selected !== undefined && (
          <>
            <span className="grow">{translate(isMade ? "conversation.history.forkCreated" : "fork.confirm")}</span>
            <Button disabled={isCopying} onClick={() => forking.select(undefined)}>
              {translate("fork.cancel")}
            </Button>
            <Button tone="primary" busy={isCopying} tip={translate("fork.tooltip")} onClick={() => void forking.copy()}>
              {translate((isMade ? OPEN_LABELS : COPY_LABELS)[isCopying ? "running" : "idle"])}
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
          onChange={(event) => {
            setText(event.target.value);
            if (event.target.value.trim() !== query) startOver();
          }}
          onKeyDown={(event) => {
            if (event.key !== "ArrowDown" || entries.length === 0 || isComposingKey(event.nativeEvent)) return;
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
            startOver();
            refresh();
          }}
        >
          <RefreshCw className="i" aria-hidden="true" />
        </Button>
        <Button pressed={forking.isOn} disabled={isCopying} tip={translate("fork.tooltip")} onClick={forking.toggle}>
          <GitFork className="i" aria-hidden="true" />
          {translate("quickFork.action")}
        </Button>
      </div>
      <Branches
        directory={directory}
        sessionID={sessionID}
        parentID={parentID}
        disabled={isCopying}
        onOpen={(id) => void openBranch(id)}
      />
      <TimelineList
        entries={entries}
        rows={rows}
        forking={forking}
        emptyText={emptyText(state, query)}
        onChoose={choose}
      />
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
