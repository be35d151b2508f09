import { type ReactNode, useEffect, useRef, useState } from "react";
import { useContinuationSession } from "../../composer/queue/continuations";
import { Button } from "../../ui/Button";
import { type CloudTaskRecord, cloudTaskHasChanges } from "../model/records";
import { isTerminal, needsCloudReview } from "../model/status";
import type { CloudTraceEntry } from "../model/story";
import "./CloudTaskActions.css";
import { openLocalSession } from "./openSession";
import { QuestionForm } from "./QuestionForm";
import { CloudResultCard } from "./ResultCard";
import { SteerDock } from "./SteerDock";
import { TaskDetails } from "./TaskDetails";
import { type PanelDialog, TaskDialogs } from "./TaskDialogs";
import { TaskMenu } from "./TaskMenu";
import { useScrollKeeper } from "./useScrollKeeper";
import { type TaskActions, useTaskActions } from "./useTaskActions";

export interface CloudTaskActionsProps {
  readonly task: CloudTaskRecord;
  readonly compact?: boolean | undefined;
  /** Whether the compact form shows a finished task's summary. */
  readonly showSummary?: boolean | undefined;
  /** Makes the panel the whole page of its task. */
  readonly header?: ReactNode;
  readonly toolbar?: ReactNode;
  readonly status?: ReactNode;
  readonly intro?: ReactNode;
  readonly children?: ReactNode;
  readonly metadata?: ReactNode;
  readonly trace?: readonly CloudTraceEntry[] | undefined;
  /** Called after every action. */
  readonly onChanged?: (() => unknown) | undefined;
}

/** All that the user can do with one cloud task: answer, steer, pause, stop, take the result back. */
export function CloudTaskActions(props: CloudTaskActionsProps) {
  const { task, compact = false, showSummary = true, header, toolbar, status, intro, children } = props;
  const { metadata, trace, onChanged } = props;
  const actions = useTaskActions(task, onChanged);
  const [dialog, setDialog] = useState<PanelDialog>();
  const menuRef = useRef<HTMLButtonElement>(null);
  const scrollRef = useRef<HTMLDivElement>(null);
  const isPage = header !== undefined;
  const isEnded = isTerminal(task);
  // A question stands above the record: following the end would hide what the agent waits for.
  useScrollKeeper(scrollRef, isPage, isEnded || task.status === "waiting-question");

  const { clearError } = actions;
  const clear = useRef(clearError);
  // The error of an action goes when the task has a new run or commit.
  useEffect(() => clear.current(), [task.head, task.runs]);

  const menu = (
    <TaskMenu
      task={task}
      actions={actions}
      compact={compact}
      triggerRef={menuRef}
      onRefresh={onChanged}
      onOpen={setDialog}
    />
  );
  const error = dialog ? undefined : actions.error;
  const content = (
    <>
      {intro}
      <QuestionForm task={task} actions={actions} />
      {isEnded && compact && showSummary && task.summary && <p className="cloud-summary">{task.summary}</p>}
      {isEnded && (
        <CloudResultCard
          task={task}
          directory={actions.directory}
          compact={compact}
          trace={trace}
          actions={<ResultActions task={task} actions={actions} onRetrieve={() => setDialog("retrieve")} />}
        />
      )}
      {children}
      {!compact && <TaskDetails task={task} metadata={metadata} onOpenSettings={() => setDialog("settings")} />}
    </>
  );

  return (
    <div className={isPage ? "cloud-actions cloud-actions-page" : "cloud-actions"} data-testid="cloud-task-actions">
      {isPage && (
        <header className="cloud-page-header">
          {header}
          <div className="cloud-page-tools">
            {toolbar}
            {menu}
          </div>
        </header>
      )}
      {status}
      {isPage ? (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users must be able to scroll
        <div ref={scrollRef} tabIndex={0} className="cloud-scroll" data-testid="cloud-conversation-scroll">
          <div className="cloud-column">{content}</div>
        </div>
      ) : (
        content
      )}
      {!compact && <SteerDock task={task} actions={actions} error={error} onStop={() => setDialog("stop")} />}
      {compact && error && <p role="alert">{error}</p>}
      {!isPage && <div className="cloud-inline-tools">{menu}</div>}
      <TaskDialogs
        open={dialog}
        task={task}
        actions={actions}
        menuRef={menuRef}
        metadata={metadata}
        onClose={() => setDialog(undefined)}
      />
    </div>
  );
}

interface ResultActionsProps {
  readonly task: CloudTaskRecord;
  readonly actions: TaskActions;
  readonly onRetrieve: () => void;
}

function ResultActions({ task, actions, onRetrieve }: ResultActionsProps) {
  const { directory, isBusy } = actions;
  const continuation = useContinuationSession(directory, task.id);
  const isWhole = task.status === "ready" || needsCloudReview(task);
  return (
    <>
      {continuation && <Button onClick={() => openLocalSession(directory, continuation)}>打开本地对话</Button>}
      {(isWhole || cloudTaskHasChanges(task)) && (
        <Button tone="primary" data-testid="cloud-task-pull" disabled={isBusy} onClick={onRetrieve}>
          {isWhole ? "拿回来用" : "取回已有改动"}
        </Button>
      )}
    </>
  );
}
