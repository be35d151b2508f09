import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { type MarkState, StateMark } from "../../ui/StateMark";
import type { WorkflowConnection } from "../model/connection";
import { createWorkflowStructureMemo } from "../model/phases";
import { describeWorkflowNodeDetail } from "../pieces/nodeDetail";
import { WorkflowAgentPill } from "../pieces/WorkflowAgentPill";
import {
  buildWorkflowPhaseRows,
  isPhaseOpenByDefault,
  NODE_PAGE_SIZE,
  orderPhaseNodes,
  PHASE_PAGE_SIZE,
  type PhaseState,
  phaseState,
  type WorkflowPhaseRow,
  windowPhases,
} from "./phaseRows";
import { RetryStepButton } from "./RetryStepButton";
import "./runViews.css";

const MARKS: Readonly<Record<PhaseState, MarkState>> = {
  unknown: "unknown",
  running: "running",
  failed: "error",
  succeeded: "done",
  pending: "idle",
};

export interface WorkflowPhaseViewProps {
  readonly run: WorkflowRun;
  readonly connection: WorkflowConnection;
  readonly pending: boolean;
  /** By phase: what the user has opened or closed. */
  readonly expanded: Readonly<Record<string, boolean>>;
  readonly onToggle: (phaseID: string, open: boolean) => void;
  readonly onOpenChild: (target: WorkflowChildTarget) => void;
  readonly onRetry: (nodeID: string) => void;
}

/** The steps of a run, phase by phase: those of one phase can run side by side. */
export function WorkflowPhaseView(props: WorkflowPhaseViewProps) {
  useLocale();
  const { run, expanded } = props;
  const [readStructure] = useState(createWorkflowStructureMemo);
  const [size, setSize] = useState(PHASE_PAGE_SIZE);
  const [showEarlier, setShowEarlier] = useState(false);
  const rows = buildWorkflowPhaseRows(readStructure(run.nodes));
  const { earlier, shown, remaining } = windowPhases(rows, size, showEarlier);
  if (rows.length === 0) return <p className="workflow-empty">{translate("wb.workflow.noSteps")}</p>;
  return (
    <div className="workflow-phases">
      {earlier > 0 && (
        <Button tone="quiet" size="s" onClick={() => setShowEarlier(true)}>
          {translate("wb.workflow.earlier", { count: earlier })}
        </Button>
      )}
      {shown.map(({ row, followsGap }) => (
        <Phase
          key={row.id}
          {...props}
          row={row}
          followsGap={followsGap}
          isOpen={expanded[row.id] ?? isPhaseOpenByDefault(row, run)}
        />
      ))}
      {remaining > 0 && (
        <Button tone="quiet" size="s" onClick={() => setSize(size + PHASE_PAGE_SIZE)}>
          {translate("wb.workflow.morePhases", { count: remaining })}
        </Button>
      )}
    </div>
  );
}

interface PhaseProps extends WorkflowPhaseViewProps {
  readonly row: WorkflowPhaseRow;
  readonly followsGap: boolean;
  readonly isOpen: boolean;
}

function Phase({ row, followsGap, isOpen, ...view }: PhaseProps) {
  const { run, connection, pending, onToggle, onOpenChild, onRetry } = view;
  const { id, title, items, unresolved } = row;
  const [limit, setLimit] = useState(NODE_PAGE_SIZE);
  const state = phaseState(row, connection);
  const done = items.filter(({ status }) => status === "succeeded").length;
  const nodes = orderPhaseNodes(row.nodes);
  return (
    <section
      className="workflow-group"
      data-testid="workflow-phase"
      data-state={state}
      data-gap={followsGap || undefined}
    >
      <button
        type="button"
        className="workflow-group-toggle"
        aria-expanded={isOpen}
        data-tip={title}
        onClick={() => onToggle(id, !isOpen)}
      >
        <StateMark state={MARKS[state]} />
        <b className="cut">{title}</b>
        <span className="muted num">
          {done}/{items.length}
        </span>
        <ChevronRight className="i i-s chev" />
      </button>
      {isOpen && (
        <ul className="workflow-rows">
          {nodes.slice(0, limit).map((node) => {
            const isActive = node.status === "running" || node.status === "waiting";
            const detail = isActive ? describeWorkflowNodeDetail(node, run) : undefined;
            return (
              <li key={node.id}>
                <div className="workflow-row">
                  <WorkflowAgentPill
                    run={run}
                    node={node}
                    density="row"
                    stale={connection !== "synced"}
                    onOpenChild={onOpenChild}
                    meta={
                      node.attempts.length > 0 && (
                        <span className="muted num">
                          {translate("wb.workflow.attempts", { count: node.attempts.length })}
                        </span>
                      )
                    }
                  />
                  <RetryStepButton
                    run={run}
                    node={node}
                    connection={connection}
                    pending={pending}
                    onRetry={onRetry}
                    label={translate("wb.workflow.retryTask", { name: node.spec.title })}
                  />
                </div>
                {detail && (
                  <p className="workflow-row-detail cut" data-tip={detail}>
                    {detail}
                  </p>
                )}
              </li>
            );
          })}
        </ul>
      )}
      {isOpen && nodes.length > limit && (
        <Button tone="quiet" size="s" onClick={() => setLimit(limit + NODE_PAGE_SIZE)}>
          {translate("wb.workflow.showMore", { count: nodes.length - limit })}
        </Button>
      )}
      {isOpen && unresolved > 0 && (
        <p className="workflow-row-detail" role="status">
          {translate("wb.workflow.unresolved", { count: unresolved })}
        </p>
      )}
    </section>
  );
}
