import { ChevronRight, CircleStop } from "lucide-react";
import { joinLabel, joinPhrases } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { dispatchOpenWorkflow, type WorkflowChildTarget } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { isFinishedWorkflowRun } from "../../workflow/model/rules";
import { pickVisibleAgentNodes } from "../../workflow/pieces/agents";
import { WorkflowAgentPill } from "../../workflow/pieces/WorkflowAgentPill";
import { WorkflowDeadlineCountdown } from "../../workflow/pieces/WorkflowDeadlineCountdown";
import { describeWorkflowCard, shownCardPhase } from "./cardText";
import { useCardExpansion } from "./expansion";
import type { WorkflowCardEntry, WorkflowCardPhase } from "./lifecycle";
import { useWorkflowCardControls } from "./WorkflowCardControls";
import "./WorkflowCards.css";

const MARKS: Readonly<Record<WorkflowCardPhase, MarkState>> = {
  running: "running",
  pausing: "running",
  cancelling: "running",
  "waiting-delivery": "running",
  summarizing: "running",
  retrying: "running",
  paused: "paused",
  interrupted: "paused",
  failed: "error",
  completed: "done",
  cancelled: "idle",
  unknown: "unknown",
};

export interface WorkflowRunCardProps {
  readonly entry: WorkflowCardEntry;
  /** Above the composer while the run is current; then beside the answer about its results, or where it was started. */
  readonly variant: "dock" | "completion" | "history";
}

/** A workflow run in the conversation. */
export function WorkflowRunCard({ entry, variant }: WorkflowRunCardProps) {
  useLocale();
  const { run, phase } = entry;
  const { directory, sessionID, id: runID } = run;
  const controls = useWorkflowCardControls();
  const key = JSON.stringify([directory, sessionID, runID, variant]);
  const [isExpanded, setExpanded] = useCardExpansion(key, variant !== "completion");
  const isStale = entry.stale || controls.connection !== "synced";
  const text = describeWorkflowCard(entry, isStale, controls.connection === "disconnected");
  const agents = pickVisibleAgentNodes(run);
  const open = () => dispatchOpenWorkflow({ directory, sessionID, runID });
  return (
    <Card
      className="workflow-card"
      data-testid="workflow-chat-card"
      data-run-id={runID}
      data-status={run.status}
      data-phase={phase}
      data-variant={variant}
      data-stale={isStale || undefined}
      data-expanded={isExpanded}
    >
      <header>
        <button type="button" className="workflow-card-title" data-testid="workflow-chat-summary-open" onClick={open}>
          <StateMark state={isStale ? "unknown" : MARKS[shownCardPhase(entry)]} />
          <span className="sr">{joinLabel(translate("workflow.open"), joinPhrases([run.title, text.phase]))}</span>
          <b className="cut" aria-hidden="true" data-testid="workflow-chat-title">
            {run.title}
          </b>
        </button>
        <span className="muted num" data-testid="workflow-chat-meta" data-tip={translate("workflow.node.countNote")}>
          {text.count}
        </span>
        <span className="card-actions">
          {variant !== "completion" && !isFinishedWorkflowRun(run) && <StopButton entry={entry} isStale={isStale} />}
          <Button size="s" data-testid="workflow-chat-open" onClick={open}>
            {translate("workflow.open")}
          </Button>
          {agents.total > 0 && (
            <Button
              tone="quiet"
              size="s"
              icon
              aria-expanded={isExpanded}
              aria-label={translate(isExpanded ? "wb.workflow.collapseTasks" : "wb.workflow.expandTasks")}
              data-testid="workflow-chat-toggle"
              onClick={() => setExpanded(!isExpanded)}
            >
              <ChevronRight className="i i-s chev" />
            </Button>
          )}
        </span>
      </header>
      <div className="workflow-card-facts">
        <p role={variant === "dock" ? "status" : undefined} data-testid="workflow-chat-activity" data-tip={text.states}>
          {text.activity}
        </p>
        {run.deadline !== undefined && (
          <WorkflowDeadlineCountdown deadline={run.deadline} status={run.status} testID="workflow-budget" />
        )}
      </div>
      {isExpanded && agents.total > 0 && (
        <div className="agents" data-testid="workflow-card-roster">
          {agents.nodes.map((node) => (
            <WorkflowAgentPill key={node.id} run={run} node={node} stale={isStale} onOpenChild={openChild} />
          ))}
          {agents.hidden > 0 && (
            <Button
              tone="quiet"
              size="s"
              data-testid="workflow-card-more"
              tip={translate("wb.workflow.moreTasks", { count: agents.hidden })}
              onClick={open}
            >
              {translate("wb.workflow.more", { count: agents.hidden })}
            </Button>
          )}
        </div>
      )}
    </Card>
  );
}

function StopButton({ entry: { run }, isStale }: { readonly entry: WorkflowCardEntry; readonly isStale: boolean }) {
  const { canCancel, isCancelling, requestCancel } = useWorkflowCardControls();
  const isBusy = isCancelling(run);
  const label = translate(isBusy ? "wb.workflow.stopping" : "workflow.cancel");
  return (
    <Button
      tone="quiet"
      size="s"
      icon
      busy={isBusy}
      aria-label={label}
      tip={label}
      disabledReason={isStale ? translate("wb.workflow.stopUnavailable") : undefined}
      disabled={!isBusy && !isStale && !canCancel(run)}
      data-testid="workflow-chat-cancel"
      onClick={() => requestCancel(run)}
    >
      <CircleStop className="i i-s" />
    </Button>
  );
}

function openChild(child: WorkflowChildTarget): void {
  const { directory, parentSessionID: sessionID, runID, nodeID } = child;
  dispatchOpenWorkflow({ directory, sessionID, runID, nodeID, child });
}
