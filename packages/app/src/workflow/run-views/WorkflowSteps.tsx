import type { WorkflowNode } from "@ostrel/protocol/workflow";
import { ChevronRight } from "lucide-react";
import { useId, useState } from "react";
import { buildWorkflowChildTarget } from "../../activity/subagents/identity";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { appendTraceIdLine } from "../../session/attempts/failedAttempts";
import { describeWorkflowNodeFailure } from "../model/failures";
import { buildWorkflowNodeHierarchy, type WorkflowNodeEntry, type WorkflowNodeHierarchy } from "../model/hierarchy";
import { workflowStatusLabel } from "../model/labels";
import { aggregateProgressCells } from "../model/progress";
import { StepHistoryLoader } from "../pieces/StepHistoryLoader";
import { summarizeExpansion } from "./expansion";
import { RetryStepButton } from "./RetryStepButton";
import { StepFacts } from "./StepFacts";
import { WorkflowStepRow, type WorkflowStepRowProps } from "./WorkflowStepRow";
import "./runViews.css";

export interface WorkflowStepsProps extends Omit<WorkflowStepRowProps, "node"> {
  /** Without them, all of the run. */
  readonly nodes?: readonly WorkflowNode[];
  readonly hierarchy?: WorkflowNodeHierarchy;
  /** Each node for itself. Otherwise an expansion holds what it has made. */
  readonly flat?: boolean;
  readonly showHeader?: boolean;
  /** By expansion: what the user has opened or closed. Without it each remembers that itself. */
  readonly childExpanded?: Readonly<Record<string, boolean>>;
  readonly onChildToggle?: (nodeID: string, open: boolean) => void;
  readonly defaultExpanded?: boolean;
}

/** Steps of a run, each with all that is known about it. */
export function WorkflowSteps(props: WorkflowStepsProps) {
  useLocale();
  const entries = listEntries(props);
  if (entries.length === 0) return <p className="workflow-empty">{translate("workflow.noNodes")}</p>;
  return (
    <>
      {props.showHeader !== false && (
        <div className="workflow-steps-header" aria-hidden="true">
          <span>{translate("workflow.steps")}</span>
          <span data-tip={translate("workflow.usageNote")}>{translate("workflow.recordedIO")}</span>
        </div>
      )}
      <Rows {...props} entries={entries} />
    </>
  );
}

function listEntries({ run, nodes, hierarchy, flat }: WorkflowStepsProps): readonly WorkflowNodeEntry[] {
  if (flat) return (nodes ?? run.nodes).map((node) => ({ node, children: [], missingChildIDs: [] }));
  const { roots, byID } = hierarchy ?? buildWorkflowNodeHierarchy(run.nodes);
  return nodes ? nodes.flatMap(({ id }) => byID.get(id) ?? []) : roots;
}

function Rows({ entries, ...view }: WorkflowStepsProps & { readonly entries: readonly WorkflowNodeEntry[] }) {
  return (
    <ul className="workflow-rows">
      {entries.map((entry) =>
        view.flat || entry.node.spec.kind === "agent" ? (
          <WorkflowStepRow key={entry.node.id} {...view} node={entry.node} />
        ) : (
          <Expansion key={entry.node.id} {...view} entry={entry} />
        ),
      )}
    </ul>
  );
}

function Expansion({ entry, ...view }: WorkflowStepsProps & { readonly entry: WorkflowNodeEntry }) {
  const { run, childExpanded, onChildToggle, defaultExpanded = true, onOpenChild } = view;
  const { node, children, missingChildIDs } = entry;
  const { title } = node.spec;
  const id = useId();
  const [own, setOwn] = useState(defaultExpanded);
  const isOpen = childExpanded?.[node.id] ?? own;
  const { items, status, count } = summarizeExpansion(entry, run);
  const target = buildWorkflowChildTarget(run, node);
  const labels = [workflowStatusLabel(status), count].join(" · ");
  const tip = [title, labels, describeWorkflowNodeFailure(node)].filter(Boolean).join("\n");
  return (
    <li data-testid="workflow-expansion" data-node-id={node.id}>
      {target && (
        <button type="button" className="workflow-expansion-open" onClick={() => onOpenChild(target)}>
          <span className="sr">{translate("workflow.node.open", { title })}</span>
          <span className="cut" aria-hidden="true">
            {title}
          </span>
          <ChevronRight className="i i-s" aria-hidden="true" />
        </button>
      )}
      <div className="workflow-row">
        <StepHistoryLoader run={run} node={node}>
          {({ traceID, load }) => (
            <button
              type="button"
              className="workflow-step"
              data-tip={appendTraceIdLine(tip, traceID)}
              aria-expanded={isOpen}
              aria-controls={id}
              onPointerEnter={load}
              onFocus={load}
              onClick={() => {
                setOwn(!isOpen);
                onChildToggle?.(node.id, !isOpen);
              }}
            >
              <span className="sr">{title}</span>
              <StepFacts
                {...view}
                node={node}
                status={status}
                title={target ? translate("workflow.steps") : title}
                traceID={traceID}
              >
                <span className="workflow-cells" aria-hidden="true">
                  {aggregateProgressCells(items).map((cell) => (
                    <i
                      key={cell.id}
                      data-status={cell.status}
                      data-tip={`${workflowStatusLabel(cell.status)} ${cell.count}`}
                      style={{ flexGrow: cell.count }}
                    />
                  ))}
                </span>
                <span className="muted num">{count}</span>
              </StepFacts>
              <ChevronRight className="i i-s chev" aria-hidden="true" />
            </button>
          )}
        </StepHistoryLoader>
        <RetryStepButton {...view} node={node} />
      </div>
      {/* Closed, it keeps what is open within. */}
      <div id={id} className="workflow-expansion" hidden={!isOpen}>
        <Rows {...view} entries={children} />
        {missingChildIDs.length > 0 && (
          <p className="workflow-row-detail">{translate("workflow.expand.missing", { n: missingChildIDs.length })}</p>
        )}
      </div>
    </li>
  );
}
