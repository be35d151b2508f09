import type { WorkflowNode, WorkflowRun } from "@ostrel/protocol/workflow";
import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { buildWorkflowChildTarget } from "../../activity/subagents/identity";
import { joinLabel, joinPhrases } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { AttemptLoader } from "../../session/attempts/AttemptHistory";
import { appendTraceIdLine } from "../../session/attempts/failedAttempts";
import type { WorkflowChildTarget } from "../../state/paneRequests";
import { StateMark } from "../../ui/StateMark";
import { describeWorkflowNodeFailure } from "../model/failures";
import { workflowStatusLabel } from "../model/labels";
import { isNodeAwaitingApproval, workflowAgentColorIndex } from "./agents";
import { StepHistoryLoader } from "./StepHistoryLoader";
import { WorkflowStatusBadge } from "./WorkflowStatusBadge";
import "./pieces.css";

const QUIET: ReadonlySet<string> = new Set(["pending", "waiting", "cancelled"]);
const OPEN_EYES = "M5.5 6v3M10.5 6v3";
const CLOSED_EYES = "M4.7 8.2h1.6M9.7 8.2h1.6";

/** Sleeps while its agent has nothing to do. */
function WorkflowAgentFace({ status }: { readonly status: string }) {
  const isQuiet = QUIET.has(status);
  return (
    <svg
      className="agent-face"
      viewBox="0 0 16 16"
      width="16"
      height="16"
      aria-hidden="true"
      data-face-state={isQuiet ? "quiet" : "awake"}
    >
      <circle cx="8" cy="8" r="8" />
      <path d={isQuiet ? CLOSED_EYES : OPEN_EYES} />
    </svg>
  );
}

export interface WorkflowAgentPillProps {
  readonly run: WorkflowRun;
  readonly node: WorkflowNode;
  readonly onOpenChild?: ((target: WorkflowChildTarget) => void) | undefined;
  /** What the pill shows may be out of date. */
  readonly stale?: boolean | undefined;
  readonly density?: "card" | "row" | undefined;
  readonly meta?: ReactNode;
}

/** One agent of a run. A press opens the conversation in which it works. */
export function WorkflowAgentPill(props: WorkflowAgentPillProps) {
  return (
    <StepHistoryLoader run={props.run} node={props.node}>
      {(loader) => <Pill {...props} loader={loader} />}
    </StepHistoryLoader>
  );
}

function Pill(props: WorkflowAgentPillProps & { readonly loader: AttemptLoader }) {
  useLocale();
  const { run, node, onOpenChild, stale = false, density = "card", meta, loader } = props;
  const { status, spec } = node;
  const target = buildWorkflowChildTarget(run, node);
  const open = target && onOpenChild ? () => onOpenChild(target) : undefined;
  const isAwaitingApproval = isNodeAwaitingApproval(node);
  const state = isAwaitingApproval ? translate("wb.workflow.approval") : workflowStatusLabel(status);
  const label = joinPhrases([spec.title, (stale ? translate("wb.lastConfirmed") : "") + state]);
  const failure = describeWorkflowNodeFailure(node);
  const about = target ? label : translate("wb.workflow.noExecution", { label });
  const Element = open ? "button" : "span";
  return (
    <Element
      {...(open && { type: "button", onClick: open })}
      className="agent"
      style={{ "--workflow-agent-color": `var(--workflow-agent-${workflowAgentColorIndex(run.id, node.id)})` }}
      data-testid="workflow-agent-pill"
      data-run-id={run.id}
      data-node-id={node.id}
      data-attempt-id={target?.attemptID}
      data-child-session-id={target?.childSessionID}
      data-status={status}
      data-stale={stale || undefined}
      data-density={density}
      data-openable={open !== undefined}
      data-tip={appendTraceIdLine(failure ? joinLabel(about, failure) : about, loader.traceID)}
      onPointerEnter={loader.load}
      onFocus={loader.load}
    >
      <span className="sr">
        {open ? appendTraceIdLine(translate("wb.workflow.openChild", { label }), loader.traceID) : label}
      </span>
      <WorkflowAgentFace status={status} />
      <span className="agent-title" aria-hidden="true">
        {spec.title}
      </span>
      {meta}
      <span className="agent-tail" aria-hidden="true">
        {isAwaitingApproval ? (
          <StateMark state="waiting" />
        ) : (
          <WorkflowStatusBadge status={status} label={false} reason={failure} stale={stale} traceID={loader.traceID} />
        )}
        {open && density === "row" && <ChevronRight className="i i-s" />}
      </span>
    </Element>
  );
}
