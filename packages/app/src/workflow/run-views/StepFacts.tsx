import type {
  WorkflowArtifactMetadata,
  WorkflowNode,
  WorkflowNodeStatus,
  WorkflowRun,
} from "@ostrel/protocol/workflow";
import type { ReactNode } from "react";
import { translate } from "../../i18n/translate";
import type { WorkflowConnection } from "../model/connection";
import { summarizeNodeEvidence } from "../model/evidence";
import { describeWorkflowNodeFailure } from "../model/failures";
import { unusualNodeLabels, workflowStatusLabel } from "../model/labels";
import { describeWorkflowNodeDetail } from "../pieces/nodeDetail";
import { WorkflowStatusBadge } from "../pieces/WorkflowStatusBadge";

export interface StepFactsProps {
  readonly run: WorkflowRun;
  readonly node: WorkflowNode;
  readonly connection: WorkflowConnection;
  /** By artifact, where that is already known: how well the results are backed. Nothing is read for it. */
  readonly artifactMetadata?: Readonly<Record<string, WorkflowArtifactMetadata>> | undefined;
  /** In place of the node's own. */
  readonly status?: WorkflowNodeStatus;
  /** In place of the node's own. */
  readonly title?: string;
  readonly traceID?: string | undefined;
  /** At the right edge. */
  readonly children: ReactNode;
}

/** What a row tells of its step: how it stands, what it does, and where it works. */
export function StepFacts(props: StepFactsProps) {
  const { run, node, connection, artifactMetadata, status = node.status, title = node.spec.title } = props;
  const stale = connection !== "synced";
  const attempt = node.attempts.at(-1);
  const hasConversation = attempt?.childSessionID !== undefined && attempt.childSessionID.trim() !== "";
  const activity = [
    (stale ? translate("wb.lastConfirmed") : "") + workflowStatusLabel(status),
    describeWorkflowNodeDetail(node, run),
    !hasConversation && translate(attempt ? "workflow.node.unlinked" : "workflow.node.notStarted"),
  ];
  const evidence = summarizeNodeEvidence(artifactMetadata?.[node.artifactID ?? attempt?.artifactID ?? ""]);
  const context = unusualNodeLabels(run, node);
  return (
    <>
      <WorkflowStatusBadge
        status={status}
        label={false}
        reason={describeWorkflowNodeFailure(node)}
        stale={stale}
        traceID={props.traceID}
      />
      <span className="workflow-step-text">
        <span className="cut" aria-hidden="true">
          {title}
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
      {props.children}
    </>
  );
}
