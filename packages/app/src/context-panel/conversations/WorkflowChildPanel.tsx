import { ArrowLeft, Bot, Maximize2, Minimize2 } from "lucide-react";
import { type ReactNode, useLayoutEffect, useState } from "react";
import { describeDelegation } from "../../composer/rules/models";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { AttemptHistoryLoader } from "../../session/attempts/AttemptHistory";
import { AttemptModelInfo } from "../../session/attempts/AttemptModelMetadata";
import type { WorkspaceMode } from "../../state/activeSession";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { TraceDiagnostic } from "../../thread/errors/TraceDiagnostic";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import { classifyWorkflowFailureText } from "../../workflow/model/failures";
import { describeWorkflowNodeDetail } from "../../workflow/pieces/nodeDetail";
import { WorkflowDeadlineCountdown } from "../../workflow/pieces/WorkflowDeadlineCountdown";
import { WorkflowStatusBadge } from "../../workflow/pieces/WorkflowStatusBadge";
import { useSessionWorkflows } from "../../workflow/session-workflows/useSessionWorkflows";
import { ChildThread, type ChildWorkspacePreview } from "./ChildThread";
import "./conversations.css";

export interface WorkflowChildPanelProps {
  readonly target: WorkflowChildTarget;
  readonly mode?: WorkspaceMode;
  /** In place of what the session tells about its model. */
  readonly modelInfo?: ReactNode;
  readonly expanded?: boolean;
  readonly onExpandedChange?: ((expanded: boolean) => void) | undefined;
  readonly onBack?: (() => void) | undefined;
  readonly onPreviewOwnerChange?: ((owner: string | null) => void) | undefined;
  readonly onWorkspacePreview?: ChildWorkspacePreview | undefined;
}

/** The attempt as its run tells it now. Each part may be missing: the run may be gone, or not be loaded yet. */
function useAttempt({ directory, parentSessionID, runID, nodeID, attemptID, ...opened }: WorkflowChildTarget) {
  const { runs } = useSessionWorkflows(directory, parentSessionID);
  const run = runs.find(({ id }) => id === runID);
  const node = run?.nodes.find(({ id }) => id === nodeID);
  const attempt = node?.attempts.find(({ id }) => id === attemptID);
  const status = attempt?.status ?? opened.status;
  const isWorking = status === "running" || status === "waiting";
  // What the step tells may be of a later attempt.
  const isOwnActivity = [undefined, attemptID].includes(node?.activity?.attemptID);
  const progress = run && node && isWorking && isOwnActivity ? describeWorkflowNodeDetail(node, run) : undefined;
  return { run, node, attempt, status, title: node?.spec.title || opened.title, progress };
}

/** One attempt of a workflow's agent: how it stands, and its conversation to read. */
export function WorkflowChildPanel(props: WorkflowChildPanelProps) {
  useLocale();
  const { target, expanded = false, onExpandedChange, onBack, onPreviewOwnerChange } = props;
  const { directory, runID, nodeID, attemptID, childSessionID } = target;
  const { run, node, attempt, status, title, progress } = useAttempt(target);
  const [openDetails, setOpenDetails] = useState<string>();

  const owner = `workflow:${attemptID}\0${childSessionID}\0${directory}`;
  useLayoutEffect(() => {
    onPreviewOwnerChange?.(owner);
    return () => onPreviewOwnerChange?.(null);
  }, [onPreviewOwnerChange, owner]);

  const isFailed = status === "failed" || status === "interrupted";
  const attemptText = translate("wb.workflow.readOnlyAttempt", { count: target.attemptNumber });
  const readingLabel = translate(expanded ? "wb.workflow.collapseReading" : "wb.workflow.wideReading");
  return (
    <AttemptHistoryLoader run={run} node={node} attemptID={attemptID} expectedChildSessionID={childSessionID}>
      {({ load, traceID }) => (
        <section
          className="subagent-panel"
          data-testid="workflow-child-panel"
          data-attempt-id={attemptID}
          data-node-id={nodeID}
          data-run-id={runID}
          aria-label={title}
        >
          {/* biome-ignore lint/a11y/noStaticElementInteractions: reads ahead what its badge will tell */}
          <header className="subagent-panel-header workflow-child-header" onPointerEnter={load} onFocus={load}>
            {onBack && (
              <Button
                tone="quiet"
                icon
                data-testid="workflow-child-back"
                aria-label={translate("wb.workflow.back")}
                tip={translate("wb.workflow.back")}
                onClick={onBack}
              >
                <ArrowLeft className="i" aria-hidden="true" />
              </Button>
            )}
            <Bot className="i" aria-hidden="true" />
            <div className="workflow-child-title">
              <strong className="cut" title={title}>
                {title}
              </strong>
              <small className="cut" title={attemptText}>
                {attemptText}
              </small>
            </div>
            <WorkflowStatusBadge
              status={status}
              reason={isFailed ? classifyWorkflowFailureText(attempt?.error) : undefined}
              traceID={traceID}
            />
            {onExpandedChange && (
              <Button
                tone="quiet"
                icon
                data-testid="workflow-child-expand"
                aria-pressed={expanded}
                aria-label={readingLabel}
                tip={readingLabel}
                onClick={() => onExpandedChange(!expanded)}
              >
                {expanded ? (
                  <Minimize2 className="i" aria-hidden="true" />
                ) : (
                  <Maximize2 className="i" aria-hidden="true" />
                )}
              </Button>
            )}
          </header>
          <TraceDiagnostic traceID={traceID} />
          {progress && (
            <p className="workflow-child-progress" role="status" data-testid="workflow-child-progress">
              {progress}
            </p>
          )}
          <Disclosure
            className="workflow-child-details"
            data-testid="workflow-execution-details"
            summary={translate("wb.executionDetails")}
            toggle={{ "data-testid": "workflow-execution-details-toggle" }}
            open={openDetails === attemptID}
            onToggle={(isOpen) => setOpenDetails(isOpen ? attemptID : undefined)}
          >
            {run && (
              <WorkflowDeadlineCountdown deadline={run.deadline} status={run.status} testID="workflow-child-budget" />
            )}
            <div data-testid="workflow-child-model-info">
              {props.modelInfo ?? (
                <AttemptModelInfo directory={directory} childSessionID={childSessionID} attemptID={attemptID} started />
              )}
            </div>
            <p data-testid="workflow-child-delegation">
              {describeDelegation(attempt?.delegation, status === "failed")}
            </p>
          </Disclosure>
          <div className="subagent-thread">
            <ChildThread
              key={`${attemptID}\0${childSessionID}`}
              directory={directory}
              sessionID={childSessionID}
              mode={props.mode ?? "code"}
              workflowReadOnly
              readingScope={`workflow:${runID}:${nodeID}:${attemptID}`}
              fallbackUserPrompt={target.prompt}
              onWorkspacePreview={props.onWorkspacePreview}
            />
          </div>
        </section>
      )}
    </AttemptHistoryLoader>
  );
}
