import { Suspense } from "react";
import type { DisclosurePolicy } from "../../activity/model/status";
import { cloudSlots } from "../../cloud/slots";
import type { OutboxItem } from "../../composer/submission/outbox";
import { translate } from "../../i18n/translate";
import { PendingPromptList } from "../../prompts/question-card/PendingPromptList";
import { HistoricalQuestionGate } from "../../prompts/question-dock/HistoricalQuestions";
import { OutgoingMessages, PendingUserMessage } from "../../prompts/queued/PendingUserMessage";
import { ResponseStatus } from "../../prompts/turn-status/ResponseStatus";
import { RetryStatus } from "../../prompts/turn-status/RetryStatus";
import {
  type CompletedGoalMarker,
  findCompletedGoalForMessage,
  useCompletedGoals,
} from "../../runtime/session-clients/completedGoals";
import { useOutcomeReadReceipt } from "../../session/lifecycle/readReceipt";
import { useListedTitle } from "../../session/titles/useListedTitle";
import type { RowWorkflowActivity } from "../../thread/models/outputs/workflowRows";
import { Button } from "../../ui/Button";
import { useKeyed } from "../../ui/useKeyed";
import { HistoryNotices, HydrationLoadingPlaceholder } from "../history/HistoryStates";
import { useFirstVisiblePaint } from "../history/useFirstVisiblePaint";
import { type HistoryLoading, useVisibleHistory } from "../history/useHistoryLoading";
import { HistoryPartialNotice } from "../rows/base/HistoryPartialNotice";
import type { RowSurroundings } from "../rows/base/surroundings";
import type { TranscriptScroll } from "../scroll/useTranscriptScroll";
import { ComposerErrors } from "./ComposerErrors";
import { pendingKey, RowList } from "./RowList";
import type { StatusLine } from "./statusLine";
import type { MessageMarks } from "./useCopyAndFork";
import type { HistoryGaps } from "./useHistoryGaps";
import type { PendingMessages } from "./usePendingMessages";
import type { RowKnowledge } from "./useRowKnowledge";
import type { ThreadModel } from "./useThreadModel";

export interface TranscriptProps {
  readonly model: ThreadModel;
  readonly statusLine: StatusLine;
  readonly surroundings: RowSurroundings;
  readonly isMain: boolean;
  readonly workflowReadOnly: boolean;
  readonly scroll: TranscriptScroll;
  readonly history: HistoryLoading;
  readonly gaps: HistoryGaps;
  readonly pending: PendingMessages;
  readonly outgoing: readonly OutboxItem[];
  readonly policies: ReadonlyMap<string, DisclosurePolicy>;
  readonly workflowActivity: ReadonlyMap<string, RowWorkflowActivity>;
  readonly knowledge: RowKnowledge;
  readonly marks: MessageMarks;
}

/** The part of the view that scrolls: rows around the reader, room for the others, and what waits for the user. */
export function Transcript(props: TranscriptProps) {
  const { model, statusLine, surroundings, isMain, workflowReadOnly, scroll, history, gaps, pending } = props;
  const { directory, sessionID, mode } = surroundings;
  const { hydrated, historyWindow, instance, running, errors, background } = model;
  const title = useListedTitle(directory, sessionID);
  const { window, above, below } = scroll.drawn;
  const rows = model.rows.slice(window.start, window.end);
  const rowCount = model.rows.length + pending.trailing.length;
  const visibleIDs = useVisibleHistory({
    containerRef: scroll.containerRef,
    directory,
    sessionID,
    hydrated,
    status: model.status,
    window: historyWindow,
    rows,
    atStart: window.start === 0,
    atEnd: window.end === model.rows.length,
    lastTime: model.revertMessageID ? model.messagesThroughRevert.at(-1)?.time.created : Number.POSITIVE_INFINITY,
  });
  const isPainted = useFirstVisiblePaint(scroll.containerRef, hydrated, rowCount);
  // Older messages are loaded until there is something to show.
  const isSeeking = rowCount === 0 && historyWindow.hasOlder && historyWindow.error === undefined;
  // Words that still stream in can't have been read to their end.
  const isAtRest = isMain && isPainted && model.status === "idle";
  useOutcomeReadReceipt(scroll.containerRef, directory, sessionID, isAtRest);
  const hydrationError = instance?.hydrationErrors[sessionID];
  const goalsByFooter = useGoalCompletions(model, directory, sessionID);
  const isWaiting = model.hasPendingPermissions || model.hasPendingQuestions;
  const latestStart = model.turnClocks.get(background.logicalActiveTurnID ?? model.currentTurnID ?? "")?.start;
  const hasUnknownHistory =
    !hydrated || historyWindow.loading || historyWindow.hasOlder || historyWindow.incomplete === true;

  // Nothing else stands in the line below the last answer: the answer's buttons can always be shown there.
  const isLineFree =
    statusLine.isFree && errors.currentUnbound.length === 0 && pending.trailing.length + props.outgoing.length === 0;

  return (
    <div className="transcript-place">
      {(!isPainted || isSeeking) && !(hydrationError && !hydrated) && <HydrationLoadingPlaceholder />}
      <section
        ref={scroll.attach}
        className={running ? "transcript streaming-follow" : "transcript"}
        data-testid="transcript"
        aria-label={title}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users must be able to scroll
        tabIndex={0}
      >
        <div className="scroll-shadow" />
        <HistoryNotices
          hydrated={hydrated}
          hydrationError={hydrationError}
          window={historyWindow}
          onRetryHydration={history.retryHydration}
          onRetryHistory={history.retryHistory}
        />
        <div className="transcript-inner" hidden={!hydrated}>
          <div
            className="thread-spacer-top"
            data-testid="thread-spacer-top"
            aria-hidden="true"
            style={{ height: above }}
          />
          {rows.length === 0 && (
            <HistoryPartialNotice directory={directory} sessionID={sessionID} messageIDs={visibleIDs} />
          )}
          <RowList
            model={model}
            surroundings={surroundings}
            isMain={isMain}
            drawn={scroll.drawn}
            statusInFooter={statusLine.tellsBackground}
            readRowID={scroll.readRowID}
            pinnedRowID={isLineFree ? model.rows.at(-1)?.id : undefined}
            pendingByMessageID={pending.inRows}
            onDismissPending={pending.dismiss}
            policies={props.policies}
            workflowActivity={props.workflowActivity}
            knowledge={props.knowledge}
            isPartial={gaps.isPartial}
            lostReplies={gaps.lostReplies}
            goalsByFooter={goalsByFooter}
            marks={props.marks}
          />
          <div
            className="thread-spacer-bottom"
            data-testid="thread-spacer-bottom"
            aria-hidden="true"
            style={{ height: below }}
            hidden={below === 0}
          />
          {pending.trailing.map((each) => (
            <PendingUserMessage key={pendingKey(surroundings, each)} pending={each} onDismiss={pending.dismiss} />
          ))}
          <OutgoingMessages items={props.outgoing} />
          <div className="thread-tail">
            {!isMain && (
              <RetryStatus directory={directory} sessionID={sessionID} recoveryNotice={errors.recoveryNotice} />
            )}
            {workflowReadOnly ? (
              isWaiting && (
                <p className="muted" role="status" data-testid="workflow-child-awaiting-approval">
                  {translate("conversation.parentApproval")}
                </p>
              )
            ) : (
              <>
                <HistoricalQuestionGate
                  directory={directory}
                  sessionID={sessionID}
                  readOnly={surroundings.readOnly}
                  deferUnloaded={hasUnknownHistory || gaps.hasDeferred}
                />
                <PendingPromptList sessionID={sessionID} mode={mode} directory={directory} dockQuestions={isMain} />
              </>
            )}
            <ComposerErrors model={model} mode={mode} />
            {!isMain && hydrated && rows.length === 0 && !gaps.hasDeferred && (
              <p className="muted" data-testid="thread-compact-empty">
                {translate("subagent.empty")}
              </p>
            )}
            {(rowCount > 0 || !statusLine.isFree) && (
              <ResponseStatus
                phase={statusLine.phase}
                detail={statusLine.detail}
                isTold={statusLine.isTold}
                start={latestStart}
                processVisible={running && model.activityTurnIDs.has(background.logicalActiveTurnID ?? "")}
                backgroundState={statusLine.backgroundState}
                backgroundDetail={statusLine.backgroundDetail}
              />
            )}
            {/* Below the status line: the last answer's buttons hang over the line that follows it. */}
            {isMain && cloudSlots && (
              <Suspense fallback={null}>
                <cloudSlots.SessionTasks directory={directory} sessionID={sessionID} />
              </Suspense>
            )}
          </div>
        </div>
        {!scroll.pinned && (
          <div className="jump-place">
            <Button className="jump-latest" data-testid="jump-latest" onClick={scroll.scroller.jumpToLatest}>
              ↓ {translate("thread.jumpToLatest")}
            </Button>
          </div>
        )}
      </section>
    </div>
  );
}

/** A goal that is reached is marked at the answer that reached it. */
function useGoalCompletions(
  { structureKey, viewMessages, viewParts, messageIDsByFooter }: ThreadModel,
  directory: string,
  sessionID: string,
): ReadonlyMap<string, readonly CompletedGoalMarker[]> {
  const goals = useCompletedGoals(directory, sessionID);
  return useKeyed([structureKey, goals, messageIDsByFooter], () => {
    if (goals.length === 0) return new Map();
    const footerOf = new Map([...messageIDsByFooter].flatMap(([id, group]) => group.map((each) => [each, id])));
    const byFooter = new Map<string, CompletedGoalMarker[]>();
    for (const goal of goals) {
      const marker = findCompletedGoalForMessage({ goal, messages: viewMessages, partsByMessageID: viewParts });
      if (!marker) continue;
      const id = footerOf.get(marker.messageID) ?? marker.messageID;
      byFooter.set(id, [...(byFooter.get(id) ?? []), marker]);
    }
    return byFooter;
  });
}
