import { isCount } from "@ostrel/protocol/records";
import type { WorkflowCommand, WorkflowRun, WorkflowUsage } from "@ostrel/protocol/workflow";
import { ChevronRight, ListTree, TableOfContents } from "lucide-react";
import { type ReactNode, type RefObject, useId } from "react";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { WorkflowCommandState } from "../../runtime/core/workflowStates";
import { Button } from "../../ui/Button";
import { StateMark } from "../../ui/StateMark";
import { Tab, TabList } from "../../ui/Tabs";
import { describeWorkflowRunFailure } from "../model/failures";
import { workflowRunProgress } from "../model/progress";
import { listAgentNodes } from "../pieces/agents";
import { workflowContinueAvailability } from "../pieces/continuation";
import { WorkflowDeadlineCountdown } from "../pieces/WorkflowDeadlineCountdown";
import { WorkflowStatusBadge } from "../pieces/WorkflowStatusBadge";
import type { ReadArtifact } from "./useDeliveryArtifact";
import { WorkflowCurrentWork, type WorkflowCurrentWorkProps } from "./WorkflowCurrentWork";
import { WorkflowDeliveries } from "./WorkflowDeliveries";
import { WorkflowPhaseView } from "./WorkflowPhaseView";
import { WorkflowRunControls } from "./WorkflowRunControls";
import { formatCompactTokens } from "./workGroups";
import "./runViews.css";

export interface WorkflowRunRecordProps extends Omit<WorkflowCurrentWorkProps, "onRetry"> {
  readonly isOpen: boolean;
  readonly readArtifact: ReadArtifact;
  readonly onOpenChange: (open: boolean) => void;
  /** The run's last command. */
  readonly commandState: WorkflowCommandState | undefined;
  /** Why nothing can be continued now, apart from the run itself. */
  readonly continuationDisabledReason: string | undefined;
  /** All details of the steps in place of the phases. */
  readonly technical: boolean;
  readonly onTechnicalChange: (technical: boolean) => void;
  readonly headerActions: ReactNode;
  readonly scrollRef: RefObject<HTMLDivElement | null>;
  readonly onScroll: (scrollTop: number) => void;
  readonly onCommand: (command: WorkflowCommand) => void;
  readonly onCancel: () => void;
  readonly onEdit: () => void;
  /** Sends the command whose outcome isn't known once more. */
  readonly onRetryUnknown: () => void;
}

/** One run: how it stands, what can be done with it, and its steps. */
export function WorkflowRunRecord(props: WorkflowRunRecordProps) {
  useLocale();
  const { run, connection, pending, isOpen, technical, commandState } = props;
  const id = useId();
  const isUnconfirmed = commandState?.status === "unknown";
  const busy = pending || isUnconfirmed;
  const failure = describeWorkflowRunFailure(run);
  const retry = (nodeID: string) => props.onCommand({ type: "retry", nodeID });
  const toggleLabel = translate(isOpen ? "workflow.collapseRun" : "workflow.expandRun", { title: run.title });
  return (
    <article className="workflow-record" data-testid="workflow-run" data-run-id={run.id} data-status={run.status}>
      <header>
        <h2>
          <button
            type="button"
            className="workflow-record-toggle"
            aria-label={toggleLabel}
            aria-expanded={isOpen}
            data-tip={run.title}
            onClick={() => props.onOpenChange(!isOpen)}
          >
            <span className="cut">{run.title}</span>
            <ChevronRight className="i i-s chev" />
          </button>
        </h2>
        {isOpen && (
          <WorkflowRunControls
            run={run}
            connection={connection}
            pending={busy}
            onCommand={props.onCommand}
            onCancel={props.onCancel}
            onEdit={props.onEdit}
          />
        )}
        {props.headerActions}
      </header>
      <RunFacts run={run} stale={connection !== "synced"} failure={failure} />
      {isOpen && (
        <>
          <CommandArea {...props} busy={busy} isUnconfirmed={isUnconfirmed} />
          <TabList
            label={translate("wb.workflow.views")}
            className="workflow-views"
            value={technical ? "details" : "phases"}
            onChange={(view) => props.onTechnicalChange(view === "details")}
          >
            <Tab value="phases" id={`${id}-phases`} controls={id} icon={<ListTree className="i i-s" />}>
              {translate("wb.workflow.phaseView")}
            </Tab>
            <Tab value="details" id={`${id}-details`} controls={id} icon={<TableOfContents className="i i-s" />}>
              {translate("wb.executionDetails")}
            </Tab>
          </TabList>
          <div
            ref={props.scrollRef}
            id={id}
            className="workflow-record-body"
            role="tabpanel"
            // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users must be able to scroll
            tabIndex={0}
            aria-labelledby={`${id}-${technical ? "details" : "phases"}`}
            onScroll={(event) => props.onScroll(event.currentTarget.scrollTop)}
          >
            {failure && !technical && (
              <section className="workflow-note">
                <h3>{translate("wb.workflow.runNote")}</h3>
                <p>{failure}</p>
              </section>
            )}
            {technical ? (
              <>
                <WorkflowCurrentWork {...props} pending={busy} onRetry={retry} />
                <WorkflowDeliveries key={run.id} run={run} readArtifact={props.readArtifact} connection={connection} />
              </>
            ) : (
              <WorkflowPhaseView {...props} pending={busy} onRetry={retry} />
            )}
          </div>
        </>
      )}
    </article>
  );
}

interface RunFactsProps {
  readonly run: WorkflowRun;
  readonly stale: boolean;
  readonly failure: string | undefined;
}

function RunFacts({ run, stale, failure }: RunFactsProps) {
  const agents = listAgentNodes(run).length;
  const { planVersion: plan, requirementsVersion: requirements, replans } = run;
  const observedAt = workflowObservedAt(run);
  return (
    <div className="workflow-facts">
      <WorkflowStatusBadge status={run.status} reason={failure} stale={stale} />
      {agents > 0 && <span>{translate("wb.workflow.agents", { count: agents })}</span>}
      <span className="num">{translate("workflow.rowProgress", { ...workflowRunProgress(run) })}</span>
      <span>
        {translate("wb.workflow.versions", { plan, requirements })}
        {isCount(replans) && replans > 0 && translate("wb.workflow.replans", { count: replans })}
      </span>
      <WorkflowRecordedUsage usage={run.usage} />
      <WorkflowDeadlineCountdown deadline={run.deadline} status={run.status} testID="workflow-budget" />
      {observedAt && (
        <span>
          {translate("wb.workflow.observed")}{" "}
          <time dateTime={observedAt.toISOString()}>
            {observedAt.toLocaleTimeString(getLocale(), { hourCycle: "h23" })}
          </time>
        </span>
      )}
    </div>
  );
}

/** When the engine last said something about the run. */
function workflowObservedAt({ updatedAt, nodes }: WorkflowRun): Date | undefined {
  const latest = nodes.reduce((time, { activity }) => Math.max(time, activity?.updatedAt ?? 0), updatedAt);
  const date = new Date(latest);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

function WorkflowRecordedUsage({ usage }: { readonly usage: WorkflowUsage | undefined }) {
  if (!usage) return null;
  const { input, output } = usage.tokens;
  return (
    <span className="num" data-tip={translate("workflow.usageNote")}>
      {`${translate("workflow.input")} ${formatCompactTokens(input)} / ${translate("workflow.output")} ${formatCompactTokens(output)}`}
    </span>
  );
}

interface CommandAreaProps extends WorkflowRunRecordProps {
  readonly busy: boolean;
  readonly isUnconfirmed: boolean;
}

/** What became of the last command, and whether a failed run can go on. */
function CommandArea(props: CommandAreaProps) {
  const { run, connection, pending, busy, isUnconfirmed, onCommand, onRetryUnknown } = props;
  const continuation = workflowContinueAvailability(run);
  const reason = props.continuationDisabledReason ?? continuation.reason;
  const isSynced = connection === "synced";
  return (
    <>
      {continuation.visible && (
        <div className="workflow-strip" data-testid="workflow-continue">
          <p>{reason ?? translate("wb.workflow.continueHint", { count: continuation.remaining })}</p>
          <Button
            disabledReason={reason}
            disabled={!reason && (busy || !isSynced)}
            onClick={() => onCommand({ type: "continue" })}
          >
            {translate(pending ? "wb.workflow.continuing" : "wb.workflow.continue")}
          </Button>
        </div>
      )}
      {pending && (
        <div className="workflow-strip" role="status">
          <p>{translate("workflow.pendingCommand")}</p>
        </div>
      )}
      {isUnconfirmed && (
        <div className="workflow-strip" role="status" data-testid="workflow-command-unknown">
          <StateMark state="waiting" />
          <p>{translate("workflow.commandUnknown")}</p>
          <Button disabled={pending || !isSynced} onClick={onRetryUnknown}>
            {translate("workflow.retryUnknown")}
          </Button>
        </div>
      )}
    </>
  );
}
