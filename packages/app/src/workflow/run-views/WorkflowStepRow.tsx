import { ChevronRight, Network } from "lucide-react";
import { buildWorkflowChildTarget } from "../../activity/subagents/identity";
import { translate } from "../../i18n/translate";
import { appendTraceIdLine } from "../../session/attempts/failedAttempts";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { describeWorkflowNodeFailure } from "../model/failures";
import { unusualNodeLabels, workflowStatusLabel } from "../model/labels";
import { StepHistoryLoader } from "../pieces/StepHistoryLoader";
import { RetryStepButton } from "./RetryStepButton";
import { StepFacts, type StepFactsProps } from "./StepFacts";
import { WorkflowNodeRelations } from "./WorkflowNodeRelations";
import { recordedUsage } from "./workGroups";

export interface WorkflowStepRowProps extends Pick<StepFactsProps, "run" | "node" | "connection" | "artifactMetadata"> {
  readonly pending: boolean;
  /** By step: whether its dependencies are shown. */
  readonly relationsExpanded?: Readonly<Record<string, boolean>>;
  /** Without it, the row leaves its dependencies out. */
  readonly onRelationsToggle?: (nodeID: string, open: boolean) => void;
  readonly onOpenChild: (target: WorkflowChildTarget) => void;
  readonly onRetry: (nodeID: string) => void;
}

/** One step with its state, what it does, its usage and its dependencies. */
export function WorkflowStepRow(props: WorkflowStepRowProps) {
  const { run, node, connection, pending, relationsExpanded, onRelationsToggle, onOpenChild, onRetry } = props;
  const name = node.spec.title;
  const labels = [workflowStatusLabel(node.status), ...unusualNodeLabels(run, node)].join(" · ");
  const tip = [name, labels, describeWorkflowNodeFailure(node)].filter(Boolean).join("\n");
  const target = buildWorkflowChildTarget(run, node);
  const areRelationsOpen = relationsExpanded?.[node.id] ?? false;
  const usage = recordedUsage(node);
  return (
    <li data-testid="workflow-step" data-node-id={node.id} data-openable={target !== undefined}>
      <div className="workflow-row">
        <StepHistoryLoader run={run} node={node}>
          {({ traceID, load }) => {
            const facts = (
              <StepFacts {...props} traceID={traceID}>
                <span className="muted num" data-tip={usage?.tip ?? translate("workflow.unavailable")}>
                  {usage?.text}
                </span>
              </StepFacts>
            );
            return target ? (
              <button
                type="button"
                className="workflow-step"
                data-tip={appendTraceIdLine(tip, traceID)}
                onPointerEnter={load}
                onFocus={load}
                onClick={() => onOpenChild(target)}
              >
                <span className="sr">{translate("wb.workflow.openAgent", { name })}</span>
                {facts}
                <ChevronRight className="i i-s" aria-hidden="true" />
              </button>
            ) : (
              <div className="workflow-step" data-tip={appendTraceIdLine(tip, traceID)} onPointerEnter={load}>
                <span className="sr">{name}</span>
                {facts}
              </div>
            );
          }}
        </StepHistoryLoader>
        {onRelationsToggle && (
          <Button
            tone="quiet"
            icon
            size="s"
            aria-label={translate("wb.workflow.relations", { name })}
            tip={translate("wb.workflow.relations", { name })}
            aria-expanded={areRelationsOpen}
            onClick={() => onRelationsToggle(node.id, !areRelationsOpen)}
          >
            <Network className="i i-s" />
          </Button>
        )}
        <RetryStepButton run={run} node={node} connection={connection} pending={pending} onRetry={onRetry} />
      </div>
      {areRelationsOpen && (
        <WorkflowNodeRelations run={run} node={node} stale={connection !== "synced"} onOpenChild={onOpenChild} />
      )}
    </li>
  );
}
