import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { createWorkflowStructureMemo } from "../model/phases";
import { NODE_PAGE_SIZE } from "./phaseRows";
import type { WorkflowStepRowProps } from "./WorkflowStepRow";
import { WorkflowSteps } from "./WorkflowSteps";
import { groupCurrentWorkflowWork, type WorkGroup } from "./workGroups";
import "./runViews.css";

export interface WorkflowCurrentWorkProps extends Omit<WorkflowStepRowProps, "node"> {
  /** By group: what the user has opened or closed. */
  readonly expanded: Readonly<Record<string, boolean>>;
  readonly onToggle: (groupID: string, open: boolean) => void;
}

/** The steps of a run by how they stand, each with all that is known about it. */
export function WorkflowCurrentWork(props: WorkflowCurrentWorkProps) {
  useLocale();
  const { run, connection, expanded } = props;
  const [readStructure] = useState(createWorkflowStructureMemo);
  const { groups, stopped, unresolved } = groupCurrentWorkflowWork(run.nodes, readStructure(run.nodes).hierarchy);
  if (run.nodes.length === 0) return <p className="workflow-empty">{translate("workflow.noNodes")}</p>;
  const titleOf = ({ id, title }: WorkGroup) => {
    if (id === "working" && connection !== "synced") return translate("wb.workflow.lastRunning");
    return translate(id === "ended" && stopped === 0 ? "wb.workflow.completed" : title);
  };
  return (
    <div className="workflow-phases">
      {groups
        .filter(({ nodes }) => nodes.length > 0)
        .map((group) => (
          <Group
            key={group.id}
            {...props}
            group={group}
            title={titleOf(group)}
            isOpen={expanded[group.id] ?? group.isOpenByDefault}
          />
        ))}
      {unresolved > 0 && (
        <p className="workflow-row-detail" role="status">
          {translate("wb.workflow.unresolved", { count: unresolved })}
        </p>
      )}
    </div>
  );
}

interface GroupProps extends WorkflowCurrentWorkProps {
  readonly group: WorkGroup;
  readonly title: string;
  readonly isOpen: boolean;
}

function Group({ group, title, isOpen, ...view }: GroupProps) {
  const { id, nodes } = group;
  const [limit, setLimit] = useState(NODE_PAGE_SIZE);
  const count = nodes.length;
  return (
    <section className="workflow-group" data-testid="workflow-work-group" data-group={id}>
      <button
        type="button"
        className="workflow-group-toggle"
        aria-expanded={isOpen}
        onClick={() => view.onToggle(id, !isOpen)}
      >
        <b className="cut">{title}</b>
        <span className="muted num">
          {translate(id === "attention" ? "wb.workflow.items" : "wb.workflow.steps", { count })}
        </span>
        <ChevronRight className="i i-s chev" />
      </button>
      {isOpen && <WorkflowSteps {...view} flat showHeader={false} nodes={nodes.slice(0, limit)} />}
      {isOpen && count > limit && (
        <Button tone="quiet" size="s" onClick={() => setLimit(limit + NODE_PAGE_SIZE)}>
          {translate("wb.workflow.moreSteps", { count: count - limit })}
        </Button>
      )}
    </section>
  );
}
