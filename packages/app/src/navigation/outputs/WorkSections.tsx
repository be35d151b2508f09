import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { Bot, SquareTerminal } from "lucide-react";
import { shellRunOutcomeLabel } from "../../activity/model/shellRuns";
import { subagentStatusLabel } from "../../activity/subagents/identity";
import { joinPhrases } from "../../i18n/format";
import { inLanguage, translate } from "../../i18n/translate";
import { useRuntimeBoot, useRuntimeSelector } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { dispatchOpenWorkflow, focusTask, openSubagent } from "../../state/paneRequests";
import type { SubagentItemStatus, SubagentOutputItem } from "../../thread/models/outputs/subagentItems";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { formatTaskDuration } from "../../util/text";
import { describeWorkflowRunFailure } from "../../workflow/model/failures";
import { workflowRunProgress } from "../../workflow/model/progress";
import { MoreButton } from "./ExpandToggle";
import { OutputRow } from "./OutputRow";
import type { RunningWork } from "./runningWork";
import { SummarySection } from "./SummarySection";

const SHOWN_ROWS = 3;

const RUN_MARKS: Readonly<Partial<Record<WorkflowRun["status"], MarkState>>> = {
  paused: "paused",
  failed: "error",
  interrupted: "unknown",
};
/** A run that gets into one of these states opens the section. */
const NOTABLE_RUNS: ReadonlySet<string> = new Set([
  "running",
  "pausing",
  "paused",
  "cancelling",
  "failed",
  "interrupted",
]);

const AGENT_STATUS = {
  running: "conversation.output.running",
  completed: "conversation.completed",
  failed: "conversation.output.failed",
  unknown: "conversation.unknown",
  warning: "conversation.output.attention",
  interrupted: "conversation.output.interrupted",
} as const satisfies Record<SubagentItemStatus, string>;

const agentStatusLabel = (status: SubagentItemStatus) => translate(AGENT_STATUS[status]);

function SubagentRow({ item, onOpenDock }: { readonly item: SubagentOutputItem; readonly onOpenDock: () => void }) {
  const { partID, messageID, sessionId, agent, label, status, durationMs } = item;
  const { directory } = useRuntimeBoot();
  const isWaiting = useRuntimeSelector(
    ({ instances }) => Boolean(sessionId && instances[directory]?.permissions[sessionId]?.length),
    [directory, sessionId],
  );
  const statusText = isWaiting ? subagentStatusLabel("waiting-approval") : agentStatusLabel(status);
  const facts = [statusText, durationMs === undefined ? undefined : formatTaskDuration(durationMs)];
  const words = joinPhrases([agent, label, ...facts]);
  return (
    <OutputRow
      icon={<Bot className="i" />}
      title={`${agent} · ${label}`}
      facts={facts}
      running={status === "running" && !isWaiting}
      tone={status === "failed" ? "failed" : isWaiting ? "warning" : undefined}
      tip={words}
      onOpen={() => {
        onOpenDock();
        openSubagent({ partID, messageID, agent, label, status, ...(sessionId && { sessionId }) });
      }}
    />
  );
}

function TaskRow({ task, onOpenTasks }: { readonly task: BackgroundTaskRecord; readonly onOpenTasks: () => void }) {
  const { taskId, agent, description = taskId, status, error, reason, activity } = task;
  const name = agent ? `@${agent.replace(/^@+/, "")}` : translate("conversation.output.tasks");
  const known = status === "killed" ? "interrupted" : status;
  const text = agentStatusLabel(known);
  return (
    <OutputRow
      icon={<Bot className="i" />}
      title={`${name} · ${description}`}
      facts={[text]}
      running={status === "running"}
      tip={error ?? reason ?? activity ?? description}
      onOpen={onOpenTasks}
    />
  );
}

export interface WorkSectionsProps {
  readonly work: RunningWork;
  readonly mode: WorkspaceMode;
  readonly onOpenDock: () => void;
  readonly onOpenTasks: () => void;
}

export function WorkflowSection({ work: { workflows } }: Pick<WorkSectionsProps, "work">) {
  const latest = workflows.at(-1);
  if (!latest) return null;
  const open = ({ directory, sessionID, id }: WorkflowRun) => dispatchOpenWorkflow({ directory, sessionID, runID: id });
  return (
    <SummarySection
      name="workflow"
      title={translate("conversation.output.workflows")}
      count={workflows.length}
      running={workflows
        .filter(({ status }) => NOTABLE_RUNS.has(status))
        .map(({ id }) => id)
        .join("\0")}
    >
      {workflows.slice(-SHOWN_ROWS).map((run) => {
        const failure = describeWorkflowRunFailure(run);
        const status = translate(`workflow.status.${run.status}`);
        const counts = workflowRunProgress(run);
        const label = joinPhrases([run.title, status, translate("workflow.progress", { ...counts }), failure]);
        return (
          <OutputRow
            key={run.id}
            icon={<StateMark state={RUN_MARKS[run.status] ?? "running"} label={status} />}
            title={run.title}
            facts={[translate("workflow.rowProgress", { ...counts }), failure]}
            tone={failure ? "failed" : undefined}
            label={label}
            tip={[
              label,
              translate("workflow.node.completed", { ...counts }),
              translate("workflow.node.countNote"),
            ].join(inLanguage("。", ". "))}
            onOpen={() => open(run)}
          />
        );
      })}
      {workflows.length > SHOWN_ROWS && (
        <MoreButton
          text={translate("conversation.output.allWorkflows")}
          count={workflows.length}
          onClick={() => open(latest)}
        />
      )}
    </SummarySection>
  );
}

export function ProcessSection({ work: { processes }, mode, onOpenTasks }: Omit<WorkSectionsProps, "onOpenDock">) {
  if (processes.length === 0) return null;
  return (
    <SummarySection
      name="processes"
      title={translate("conversation.output.processes")}
      running={processes.map(({ key }) => key).join("\0")}
    >
      {processes.map(({ key, display, displayOutcome, attemptCount }) => (
        <OutputRow
          key={key}
          icon={<SquareTerminal className="i" />}
          title={
            display.description || (mode === "code" && display.command) || translate("conversation.output.background")
          }
          facts={[
            shellRunOutcomeLabel(displayOutcome),
            attemptCount > 1 ? translate("conversation.output.attempts", { n: attemptCount }) : undefined,
          ]}
          running
          tip={display.command}
          onOpen={() => {
            focusTask(key);
            onOpenTasks();
          }}
        />
      ))}
    </SummarySection>
  );
}

export function SubagentSections({ work, onOpenDock, onOpenTasks }: Omit<WorkSectionsProps, "mode">) {
  const { subagents, backgroundAgents, otherTasks, backgroundCount } = work;
  return (
    <>
      {subagents.length > 0 && (
        <SummarySection name="subagents" title={translate("conversation.output.agents")} count={subagents.length}>
          {subagents.slice(0, SHOWN_ROWS).map((item) => (
            <SubagentRow key={item.partID} item={item} onOpenDock={onOpenDock} />
          ))}
          {subagents.length > SHOWN_ROWS && (
            <MoreButton
              text={translate("conversation.output.moreAgents")}
              count={subagents.length - SHOWN_ROWS}
              onClick={onOpenTasks}
            />
          )}
        </SummarySection>
      )}
      {backgroundCount > 0 && (
        <SummarySection name="background" title={translate("conversation.output.tasks")} count={backgroundCount}>
          {backgroundAgents.map((item) => (
            <SubagentRow key={item.partID} item={item} onOpenDock={onOpenDock} />
          ))}
          {otherTasks.map((task) => (
            <TaskRow key={task.taskId} task={task} onOpenTasks={onOpenTasks} />
          ))}
        </SummarySection>
      )}
    </>
  );
}
