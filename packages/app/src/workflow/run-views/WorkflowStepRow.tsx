import { ChevronRight, Network } from "lucide-react";
import { buildWorkflowChildTarget } from "../../activity/subagents/identity";
import { translate } from "../../i18n/translate";
import type { AttemptLoader } from "../../session/attempts/AttemptHistory";
import { appendTraceIdLine } from "../../session/attempts/failedAttempts";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { describeWorkflowNodeFailure } from "../model/failures";
import { unusualNodeLabels, workflowStatusLabel } from "../model/labels";
import { describeWorkflowNodeDetail } from "../pieces/nodeDetail";
import { StepHistoryLoader } from "../pieces/StepHistoryLoader";
import { WorkflowStatusBadge } from "../pieces/WorkflowStatusBadge";
import { RetryStepButton } from "./RetryStepButton";
import { type StepEvidenceInput, useStepEvidence } from "./useStepEvidence";
import { WorkflowNodeRelations } from "./WorkflowNodeRelations";
import { recordedUsage } from "./workGroups";

export interface WorkflowStepRowProps extends StepEvidenceInput {
  readonly pending: boolean;
  /** By step: whether its dependencies are shown. */
  readonly relationsExpanded: Readonly<Record<string, boolean>>;
  readonly onRelationsToggle: (nodeID: string, open: boolean) => void;
  readonly onOpenChild: (target: WorkflowChildTarget) => void;
  readonly onRetry: (nodeID: string) => void;
}

/** One step with its state, what it does, its usage and its dependencies. */
export function WorkflowStepRow(props: WorkflowStepRowProps) {
  const { run, node, connection, pending, relationsExpanded, onRelationsToggle, onOpenChild, onRetry } = props;
  const name = node.spec.title;
  const facts = [workflowStatusLabel(node.status), ...unusualNodeLabels(run, node)].join(" · ");
  const tip = [name, facts, describeWorkflowNodeFailure(node)].filter(Boolean).join("\n");
  const target = buildWorkflowChildTarget(run, node);
  const areRelationsOpen = relationsExpanded[node.id] ?? false;
  return (
    <li data-testid="workflow-step" data-node-id={node.id} data-openable={target !== undefined}>
      <div className="workflow-row">
        <StepHistoryLoader run={run} node={node}>
          {(loader) =>
            target ? (
              <button
                type="button"
                className="workflow-step"
                data-tip={appendTraceIdLine(tip, loader.traceID)}
                onPointerEnter={loader.load}
                onFocus={loader.load}
                onClick={() => onOpenChild(target)}
              >
                <span className="sr">{translate("wb.workflow.openAgent", { name })}</span>
                <StepFacts {...props} loader={loader} />
                <ChevronRight className="i i-s" aria-hidden="true" />
              </button>
            ) : (
              <div
                className="workflow-step"
                data-tip={appendTraceIdLine(tip, loader.traceID)}
                onPointerEnter={loader.load}
              >
                <span className="sr">{name}</span>
                <StepFacts {...props} loader={loader} />
              </div>
            )
          }
        </StepHistoryLoader>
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
        <RetryStepButton run={run} node={node} connection={connection} pending={pending} onRetry={onRetry} />
      </div>
      {areRelationsOpen && (
        <WorkflowNodeRelations run={run} node={node} stale={connection !== "synced"} onOpenChild={onOpenChild} />
      )}
    </li>
  );
}

function StepFacts({ loader, ...step }: WorkflowStepRowProps & { readonly loader: AttemptLoader }) {
  const { run, node, connection } = step;
  const { status, spec, attempts } = node;
  const stale = connection !== "synced";
  const attempt = attempts.at(-1);
  const hasConversation = attempt?.childSessionID !== undefined && attempt.childSessionID.trim() !== "";
  const evidence = useStepEvidence(step);
  const usage = recordedUsage(node);
  const activity = [
    (stale ? translate("wb.lastConfirmed") : "") + workflowStatusLabel(status),
    describeWorkflowNodeDetail(node, run),
    !hasConversation && translate(attempt ? "workflow.node.unlinked" : "workflow.node.notStarted"),
  ];
  const context = unusualNodeLabels(run, node);
  return (
    <>
      <WorkflowStatusBadge
        status={status}
        label={false}
        reason={describeWorkflowNodeFailure(node)}
        stale={stale}
        traceID={loader.traceID}
      />
      <span className="workflow-step-text">
        <span className="cut" aria-hidden="true">
          {spec.title}
        </span>
        <small>{activity.filter(Boolean).join(" · ")}</small>
        {(context.length > 0 || evidence) && (
          <small data-tip={evidence?.title}>
            {context.join(" · ")}
            {context.length > 0 && evidence && " · "}
            {evidence && <span data-severity={evidence.severity}>{evidence.label}</span>}
          </small>
        )}
      </span>
      <span className="muted num" data-tip={usage?.tip}>
        {usage?.text}
      </span>
    </>
  );
}
