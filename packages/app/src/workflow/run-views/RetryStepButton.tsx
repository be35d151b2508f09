import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { RotateCw } from "lucide-react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { isFailedOrInterrupted } from "../../session/attempts/failedAttempts";
import { Button } from "../../ui/Button";
import type { WorkflowConnection } from "../model/connection";
import { getAllowedWorkflowActions, isFinishedWorkflowRun, workflowAttemptLimitMessage } from "../model/rules";

export interface RetryStepButtonProps {
  readonly run: WorkflowRun;
  readonly node: WorkflowNode;
  readonly connection: WorkflowConnection;
  readonly pending: boolean;
  readonly onRetry: (nodeID: string) => void;
  /** Its name for screen readers. Without one: the tooltip and the step's title. */
  readonly label?: string;
}

/** Only a step that has failed can be tried again, and only while the run isn't finished. */
export function RetryStepButton({ run, node, connection, pending, onRetry, label }: RetryStepButtonProps) {
  if (isFinishedWorkflowRun(run) || !isFailedOrInterrupted(node)) return null;
  const limit = workflowAttemptLimitMessage(run, "retry", node.id) ?? undefined;
  const tip = translate("workflow.retryNode");
  return (
    <Button
      tone="quiet"
      icon
      size="s"
      aria-label={label ?? joinLabel(limit ?? tip, node.spec.title)}
      tip={tip}
      disabledReason={limit}
      disabled={!limit && !getAllowedWorkflowActions(run, connection, pending).retry}
      data-testid="workflow-retry-step"
      onClick={() => onRetry(node.id)}
    >
      <RotateCw className="i i-s" />
    </Button>
  );
}
