import type { TodoItem, TurnFileDiff } from "@ostrel/protocol/engine";
import { memo } from "react";
import { cloudSlots } from "../../cloud/slots";
import type { ComposerProps } from "../../composer/Composer";
import type { OutboxItem } from "../../composer/submission/outbox";
import { LinkedComposer } from "../../knowledge/link/LinkedComposer";
import { GoalDock } from "../../prompts/goal/GoalDock";
import { QuestionDock } from "../../prompts/question-dock/QuestionDock";
import { QueuedMessageTray } from "../../prompts/queued/QueuedMessageTray";
import { ComposerSessionStatus } from "../../prompts/turn-status/ComposerSessionStatus";
import { FloatingPlan } from "../../prompts/turn-status/FloatingPlan";
import { useSseState } from "../../runtime/provider/hooks";
import type { PlacedError } from "../../session/turns/placement";
import type { WorkspaceMode } from "../../state/activeSession";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { WorkingChangesChip } from "../../thread/changes/WorkingChangesChip";
import type { CompactionTurnPhases } from "../../thread/models/compaction";

import "./ComposerStack.css";

export interface ComposerStackProps extends Pick<ComposerProps, "sessionID" | "onLocalCommand" | "onSetGoal"> {
  readonly directory: string;
  readonly mode: WorkspaceMode;
  readonly readOnly: boolean;
  /** Nothing was said yet. */
  readonly isNew: boolean;
  readonly queuedItems: readonly SendQueueEntry[];
  readonly outgoing: readonly OutboxItem[];
  readonly busy: boolean;
  readonly running: boolean;
  readonly activeTurnID: string | undefined;
  /** What the running turn has changed. */
  readonly diffs: readonly TurnFileDiff[];
  readonly planTodos: readonly TodoItem[];
  readonly compaction: CompactionTurnPhases["current"];
  readonly recoveryNotice: PlacedError | undefined;
}

/** Where the user writes, and above it what the agent is doing. It doesn't render again for streamed words. */
export const ComposerStack = memo(function ComposerStack(props: ComposerStackProps) {
  const { directory, sessionID, mode, readOnly, isNew, queuedItems, running } = props;
  const connection = useSseState();
  return (
    <>
      <GoalDock sessionID={sessionID} variant={isNew ? "hero" : "dock"} />
      {!isNew && (
        <>
          <ComposerSessionStatus
            directory={directory}
            sessionID={sessionID}
            connection={connection}
            compaction={props.compaction}
            recoveryNotice={props.recoveryNotice}
          />
          <div className="composer-status composer-column" data-testid="composer-work-status">
            <FloatingPlan key={sessionID} todos={props.planTodos} running={running} />
            <WorkingChangesChip diffs={props.diffs} running={running} turnID={props.activeTurnID} />
          </div>
        </>
      )}
      <QuestionDock directory={directory} sessionID={sessionID}>
        <QueuedMessageTray
          key={`${directory}:${sessionID}`}
          directory={directory}
          sessionID={sessionID}
          items={queuedItems}
          outgoing={props.outgoing}
        />
        <LinkedComposer
          sessionID={sessionID}
          mode={mode}
          busy={props.busy}
          cloud={cloudSlots?.composer}
          readOnly={readOnly}
          variant={isNew ? "hero" : "dock"}
          onLocalCommand={props.onLocalCommand}
          onSetGoal={props.onSetGoal}
        />
      </QuestionDock>
    </>
  );
});
