import { type ReactNode, useMemo, useState } from "react";
import {
  DisclosureBeforeToggleContext,
  WaitingToolReferencesContext,
  WorkflowChildViewContext,
} from "../../activity/rows/contexts";
import { WorkspaceReferenceVerifierContext } from "../../markdown/references/contexts";
import type { WorkspaceReferenceVerifier } from "../../markdown/references/verifier";
import {
  MessageRowOwnersContext,
  OpenQuestionsContext,
  useHasOpenQuestions,
} from "../../prompts/question-dock/HistoricalQuestions";
import type { WorkflowCardEntry } from "../../prompts/workflow-cards/lifecycle";
import { WorkflowCardControlsProvider } from "../../prompts/workflow-cards/WorkflowCardControls";
import { WorkflowRowCardsContext } from "../../prompts/workflow-cards/WorkflowRowCards";
import { LastChangesContext } from "../../thread/changes/useTurnUndo";
import { BackgroundTurnContext, ShownSinceContext } from "../../thread/errors/backgroundTurns";
import { AnswerForkDisabledContext } from "../rows/base/surroundings";
import type { TranscriptScroller } from "../scroll/following";
import type { ThreadModel } from "./useThreadModel";

export interface ThreadContextsProps {
  readonly directory: string;
  readonly model: ThreadModel;
  readonly workflowReadOnly: boolean;
  readonly readOnly: boolean;
  readonly scroller: TranscriptScroller;
  readonly isForkDisabled: (messageID: string) => boolean;
  readonly verifier: WorkspaceReferenceVerifier;
  readonly children: ReactNode;
}

/** The React contexts for views inside the rows. */
export function ThreadContexts(props: ThreadContextsProps) {
  const { directory, model, workflowReadOnly, readOnly, scroller, isForkDisabled, verifier, children } = props;
  const { background, rowIDByMessageID, waitingToolReferences } = model;
  const { workflowData, workflowCardLifecycle } = background;
  const rowCards = useRowCards(workflowCardLifecycle.history, rowIDByMessageID);
  const hasOpenQuestions = useHasOpenQuestions(directory);
  const [shownSince] = useState(Date.now);
  return (
    <BackgroundTurnContext value={background.errorBackground}>
      <WorkflowChildViewContext value={workflowReadOnly}>
        <MessageRowOwnersContext value={rowIDByMessageID}>
          <DisclosureBeforeToggleContext value={scroller.beforeDisclosureToggle}>
            <WaitingToolReferencesContext value={waitingToolReferences}>
              <AnswerForkDisabledContext value={isForkDisabled}>
                <WorkspaceReferenceVerifierContext value={verifier}>
                  <WorkflowRowCardsContext value={rowCards}>
                    <WorkflowCardControlsProvider
                      readOnly={readOnly}
                      workflows={workflowData}
                      lifecycle={workflowCardLifecycle}
                    >
                      <OpenQuestionsContext value={hasOpenQuestions}>
                        <ShownSinceContext value={shownSince}>
                          <LastChangesContext value={model.lastChangedID}>{children}</LastChangesContext>
                        </ShownSinceContext>
                      </OpenQuestionsContext>
                    </WorkflowCardControlsProvider>
                  </WorkflowRowCardsContext>
                </WorkspaceReferenceVerifierContext>
              </AnswerForkDisabledContext>
            </WaitingToolReferencesContext>
          </DisclosureBeforeToggleContext>
        </MessageRowOwnersContext>
      </WorkflowChildViewContext>
    </BackgroundTurnContext>
  );
}

/** The card of a finished run stands in the row of the answer about its results. */
function useRowCards(
  history: readonly WorkflowCardEntry[],
  rowByMessageID: ReadonlyMap<string, string>,
): ReadonlyMap<string, readonly WorkflowCardEntry[]> {
  return useMemo(() => {
    const cards = new Map<string, WorkflowCardEntry[]>();
    for (const entry of history) {
      const rowID = rowByMessageID.get(entry.messageID ?? "");
      if (rowID !== undefined) cards.set(rowID, [...(cards.get(rowID) ?? []), entry]);
    }
    return cards;
  }, [history, rowByMessageID]);
}
