import type { ReactNode } from "react";
import {
  DisclosureBeforeToggleContext,
  WaitingToolReferencesContext,
  WorkflowChildViewContext,
} from "../../activity/rows/contexts";
import { WorkspaceReferenceVerifierContext } from "../../markdown/references/contexts";
import type { WorkspaceReferenceVerifier } from "../../markdown/references/verifier";
import { MessageRowOwnersContext } from "../../prompts/question-dock/HistoricalQuestions";
import { BackgroundTurnContext } from "../../thread/errors/backgroundTurns";
import { AnswerForkDisabledContext } from "../rows/base/surroundings";
import type { TranscriptScroller } from "../scroll/following";
import type { ThreadModel } from "./useThreadModel";

export interface ThreadContextsProps {
  readonly model: ThreadModel;
  readonly workflowReadOnly: boolean;
  readonly scroller: TranscriptScroller;
  readonly isForkDisabled: (messageID: string) => boolean;
  readonly verifier: WorkspaceReferenceVerifier;
  readonly children: ReactNode;
}

/** What reaches the views inside rows without being handed down. */
export function ThreadContexts(props: ThreadContextsProps) {
  const { model, workflowReadOnly, scroller, isForkDisabled, verifier, children } = props;
  const { background, timeline, waitingToolReferences } = model;
  return (
    <BackgroundTurnContext value={background.errorBackground}>
      <WorkflowChildViewContext value={workflowReadOnly}>
        <MessageRowOwnersContext value={timeline.presentationRowIDByMessageID}>
          <DisclosureBeforeToggleContext value={scroller.beforeDisclosureToggle}>
            <WaitingToolReferencesContext value={waitingToolReferences}>
              <AnswerForkDisabledContext value={isForkDisabled}>
                <WorkspaceReferenceVerifierContext value={verifier}>{children}</WorkspaceReferenceVerifierContext>
              </AnswerForkDisabledContext>
            </WaitingToolReferencesContext>
          </DisclosureBeforeToggleContext>
        </MessageRowOwnersContext>
      </WorkflowChildViewContext>
    </BackgroundTurnContext>
  );
}
