import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { useState } from "react";
import { buildWorkflowChildTarget } from "../../activity/subagents/identity";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { WorkflowStatusBadge } from "../pieces/WorkflowStatusBadge";
import { NODE_PAGE_SIZE } from "./phaseRows";
import { type RelatedNode, workflowNodeRelations } from "./workGroups";

export interface WorkflowNodeRelationsProps {
  readonly run: WorkflowRun;
  readonly node: WorkflowNode;
  readonly stale: boolean;
  readonly onOpenChild: (target: WorkflowChildTarget) => void;
}

/** What a step waits for, and what waits for it. */
export function WorkflowNodeRelations(props: WorkflowNodeRelationsProps) {
  const { predecessors, successors } = workflowNodeRelations(props.run.nodes, props.node.id);
  return (
    <div className="workflow-relations" data-testid="workflow-relations">
      <RelationList {...props} title="wb.workflow.predecessors" entries={predecessors} />
      <RelationList {...props} title="wb.workflow.successors" entries={successors} />
    </div>
  );
}

interface RelationListProps extends WorkflowNodeRelationsProps {
  readonly title: MessageKey;
  readonly entries: readonly RelatedNode[];
}

function RelationList({ title, entries, run, stale, onOpenChild }: RelationListProps) {
  const [limit, setLimit] = useState(NODE_PAGE_SIZE);
  return (
    <section>
      <h4>{translate(title)}</h4>
      {entries.length === 0 && <p className="muted">{translate("wb.none")}</p>}
      <ul>
        {entries.slice(0, limit).map(({ id, node }) => (
          <li key={id} data-state={node ? (node.status === "superseded" ? "superseded" : "present") : "missing"}>
            <Relation id={id} node={node} run={run} stale={stale} onOpenChild={onOpenChild} />
          </li>
        ))}
      </ul>
      {entries.length > limit && (
        <Button tone="quiet" size="s" onClick={() => setLimit(limit + NODE_PAGE_SIZE)}>
          {translate("wb.workflow.showMore", { count: entries.length - limit })}
        </Button>
      )}
    </section>
  );
}

function Relation({ id, node, run, stale, onOpenChild }: RelatedNode & Omit<WorkflowNodeRelationsProps, "node">) {
  const name = node?.spec.title || id;
  const target = node && buildWorkflowChildTarget(run, node);
  const state = node ? (
    <WorkflowStatusBadge status={node.status} stale={stale} />
  ) : (
    <span className="muted">{translate("wb.workflow.missingTask")}</span>
  );
  if (!target) {
    return (
      <span className="workflow-relation">
        <span className="cut grow">{name}</span>
        {state}
      </span>
    );
  }
  return (
    <button type="button" className="workflow-relation" onClick={() => onOpenChild(target)}>
      <span className="sr">{translate("wb.workflow.openAgent", { name })}</span>
      <span className="cut grow" aria-hidden="true">
        {name}
      </span>
      {state}
    </button>
  );
}
