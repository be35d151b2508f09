import type { ToolPart } from "@ostrel/protocol/engine";
import { Check, Circle, FileDiff, Minus } from "lucide-react";
import { useContext } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Markdown } from "../../markdown/Markdown";
import { SHOWN_PLANS } from "../../state/viewMemory";
import type { ToolItem } from "../../thread/models/displayItems";
import { memoryToolActivityLabel } from "../../thread/models/memoryLabels";
import { askedQuestions, formatAnswerList } from "../../thread/models/questionAnswers";
import { toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { describeSubagentTask } from "../../thread/models/tasks/subagents";
import { normalizeToolName, SUBAGENT_TOOL_NAMES } from "../../thread/models/toolFamilies";
import { describeToolInterruption, resolveToolStatus } from "../../thread/models/toolStatus";
import type { PlainToolView, TaskToolView } from "../../thread/models/toolView";
import { DiffCounts } from "../../ui/DiffCounts";
import { Spinner } from "../../ui/StateMark";
import { isWaitingToolPart } from "../model/items";
import { backgroundOutputReadTitle, hasOutputSummary, readToolOutputCoverage } from "../model/outputCoverage";
import { plainToolStatus } from "../model/routineRows";
import {
  type ActivityStatus,
  type AutoOpenPolicy,
  activityStatusLabel,
  hasTakenEffect,
  isCriticalActivityStatus,
  isLiveActivityStatus,
  settleLiveStatus,
} from "../model/status";
import { toolActionTarget, toolTitle } from "../model/wording";
import { InlineDiff } from "../output/InlineDiff";
import { toolIcon } from "../output/icons";
import {
  ToolErrorView,
  ToolInspector,
  ToolOutputDetails,
  ToolOutputSummary,
  ToolOutputText,
} from "../output/ToolOutput";
import { PeerToolCard } from "../peers/PeerToolCard";
import { ActivityCard } from "../rows/ActivityCard";
import { ActivityDisclosure } from "../rows/ActivityDisclosure";
import { ActivityListRow, ActivityPayload, ActivityTimeline } from "../rows/ActivityRows";
import { WaitingToolReferencesContext, WorkflowChildViewContext } from "../rows/contexts";
import { classNames } from "../rows/RowParts";
import type { RenderPart } from "../subagents/SubagentAutoProcessing";
import { SubagentTaskCard } from "../subagents/SubagentTaskCard";
import { PatchSummary, sumFileChanges } from "./PatchSummary";
import type { PreviewCallback } from "./RoutineRowTitle";
import { type TodoEntry, todoActivityStatus, todoItemsOfToolPart, todoStatusLabel } from "./todos";
import "./ToolPart.css";

export interface ToolPartViewProps {
  readonly view: ToolItem;
  readonly directory: string;
  readonly active?: boolean | undefined;
  readonly sessionID?: string | undefined;
  readonly turnID?: string | undefined;
  readonly onWorkspacePreview?: PreviewCallback | undefined;
  readonly onWorkspaceContextMenu?: ((path: string) => void) | undefined;
  /** Newer than what the call itself wrote. */
  readonly todoOverride?: readonly TodoEntry[] | undefined;
  readonly embedded?: boolean | undefined;
  readonly processSubagent?: boolean | undefined;
  readonly allowSubagentPromotion?: boolean | undefined;
  readonly compactMutation?: boolean | undefined;
  readonly activityAutoOpenPolicy?: AutoOpenPolicy | undefined;
  /** Draws a part of another conversation inside a subagent's card. */
  readonly renderPart: RenderPart;
}

/** One tool call that stands on its own. */
export function ToolPartView(props: ToolPartViewProps) {
  const { view: item, directory } = props;
  const { part, view } = item;
  useLocale();
  const isWaiting = isWaitingToolPart(part, useContext(WaitingToolReferencesContext));
  const isWorkflowChild = useContext(WorkflowChildViewContext);
  const tool = normalizeToolName(part.tool);
  if (tool === "send_message" || tool === "list_agents") {
    return <PeerToolCard part={part} directory={directory} waitingApproval={isWaiting} />;
  }
  if (view.kind === "task" || SUBAGENT_TOOL_NAMES.has(tool)) {
    if (isWorkflowChild) return <WorkflowChildRecord part={part} />;
    return (
      <SubagentTaskCard
        view={view.kind === "task" ? view : taskViewOf(part, directory)}
        part={part}
        directory={directory}
        compact={props.embedded}
        processSubagent={props.processSubagent}
        allowSubagentPromotion={props.allowSubagentPromotion}
        renderPart={props.renderPart}
      />
    );
  }
  if (view.kind === "todo") return <TodoList {...props} entries={props.todoOverride ?? todoItemsOfToolPart(item)} />;
  if (tool === "question" && view.title === "Question dismissed") {
    return (
      <div className="question-skipped" data-testid="question-skipped" role="note">
        <span aria-hidden="true">?</span> {translate("question.autoSkipped")}
      </div>
    );
  }
  if (tool === "question") {
    const status = plainToolStatus(part, view.status, props.active ?? true);
    return <AskedQuestions part={part} status={status} error={clean(view.error)} />;
  }
  return <PlainTool {...props} toolView={view} tool={tool} isWaiting={isWaiting} />;
}

interface AskedQuestionsProps {
  readonly part: ToolPart;
  readonly status: ActivityStatus;
  readonly error: string | undefined;
}

/** What the agent has asked the user, and the answers. */
function AskedQuestions({ part, status, error }: AskedQuestionsProps) {
  const asked = askedQuestions(part);
  const { output } = toolFields(part);
  const showsOutput = typeof output === "string" && !asked.some(({ answers, isSecret }) => answers || isSecret);
  const names = clean(asked.map(({ header, question }) => header ?? question).join(" · "));
  const isWaiting = names !== "" && isLiveActivityStatus(status);
  const answersOf = ({ answers }: (typeof asked)[number]) => answers && clean(formatAnswerList(answers));
  return (
    <ActivityCard
      testId="question-record"
      status={status}
      icon={toolIcon(part.tool)}
      statusSlot={isCriticalActivityStatus(status) && activityStatusLabel(status)}
      label={isWaiting ? translate("conversation.response.question") : names || translate("conversation.question")}
      title={asked.flatMap((each) => answersOf(each) ?? []).join(" · ")}
    >
      <dl className="asked-questions">
        {asked.map((each, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: answers belong to positions
          <div key={index}>
            <dt>{clean(each.question ?? each.header)}</dt>
            <dd>{answersOf(each)}</dd>
          </div>
        ))}
      </dl>
      {showsOutput && <ToolOutputText output={output} empty="" />}
      {error && <ToolErrorView tool={part.tool} error={error} status={status} />}
    </ActivityCard>
  );
}

function taskViewOf(part: ToolPart, directory: string): TaskToolView {
  const task = describeSubagentTask(part, directory);
  return {
    kind: "task",
    agent: task?.agent.replace(/^@+/, "") || "subagent",
    label: task?.label || part.tool,
    status: toolFields(part).status,
    ...(task?.sessionId !== undefined && { sessionId: task.sessionId }),
    ...(task?.model && { model: task.model }),
  };
}

/** A step of a workflow can't open the conversations below it: the bare record has to do. */
function WorkflowChildRecord({ part }: { readonly part: ToolPart }) {
  return (
    <details data-testid="workflow-child-tool-record">
      <summary>
        {part.tool} · {toolFields(part).status}
      </summary>
      <ToolInspector part={part} status={resolveToolStatus(part) ?? "completed"} />
    </details>
  );
}

function TodoList(props: ToolPartViewProps & { readonly entries: readonly TodoEntry[] }) {
  const { view: item, active = true, embedded = false, entries } = props;
  const rows = entries.map(({ id, content, status }) => (
    <ActivityListRow
      key={id}
      status={settleLiveStatus(todoActivityStatus(status), active)}
      title={content}
      className={classNames(status === "cancelled" && "todo-cancelled")}
      leadingIcon={todoIcon(settleLiveStatus(todoActivityStatus(status), active))}
      statusSlot={embedded ? undefined : todoStatusLabel(status)}
      data-todo-id={id}
      data-todo-status={status}
    />
  ));
  return (
    <div data-testid="tool-card" data-tool-kind="todo" data-tool-part-id={item.part.id}>
      {embedded ? (
        <ol className="activity-timeline" aria-label="Plan">
          {rows}
        </ol>
      ) : (
        <ActivityTimeline aria-label="Plan">{rows}</ActivityTimeline>
      )}
    </div>
  );
}

function todoIcon(status: ActivityStatus) {
  if (status === "running") return <Spinner />;
  if (status === "completed") return <Check className="i i-s" />;
  return status === "interrupted" ? <Minus className="i i-s" /> : <Circle className="i i-s" />;
}

interface PlainToolProps extends ToolPartViewProps {
  readonly toolView: PlainToolView;
  readonly tool: string;
  readonly isWaiting: boolean;
}

const clean = (text: string | undefined) => (text === undefined ? undefined : redactKeyValueSecrets(text));

function PlainTool(props: PlainToolProps) {
  const { view: item, toolView, tool, isWaiting, active = true, directory, compactMutation = false } = props;
  const { part } = item;
  const { files, isDiff } = toolView;
  const interruption = describeToolInterruption(part);
  const error = clean(toolView.error);
  // A title that only repeats the tool's name says nothing.
  const ownTitle = normalizeToolName(toolView.title) === tool ? undefined : clean(toolView.title);
  const title = ownTitle ?? toolActionTarget(tool, part, toolView);
  const hasFailed = Boolean(error?.trim()) && !interruption;
  const status: ActivityStatus = hasFailed
    ? "error"
    : isWaiting
      ? "waiting-approval"
      : plainToolStatus(part, toolView.status, active);
  const isError = status === "error";
  const counts = isDiff && hasTakenEffect(status) ? <DiffCounts {...sumFileChanges(files)} /> : undefined;
  const errorView = error && <ToolErrorView tool={part.tool} error={error} status={status} />;

  if (tool === "plan_exit") {
    const plan = askedQuestions(part)[0]?.detail ?? SHOWN_PLANS.get(part.id);
    return (
      <ActivityCard
        testId="plan-activity-card"
        status={status}
        error={isError}
        label={interruption?.label ?? planLabel(status, error)}
        preview={title}
        meta={counts}
        icon={toolIcon(tool)}
      >
        {plan && !isLiveActivityStatus(status) && (
          <Markdown text={redactKeyValueSecrets(plan)} workspaceDirectory={directory} />
        )}
        {errorView ||
          (toolView.output !== undefined && <ToolOutputText output={toolView.output} empty="(no output)" />)}
      </ActivityCard>
    );
  }
  if (tool === "apply_patch" || (compactMutation && (tool === "edit" || tool === "write"))) {
    return (
      <PatchSummary
        item={item}
        files={files}
        title={title}
        error={error}
        status={status}
        directory={directory}
        sessionID={props.sessionID}
        turnID={props.turnID}
        compact={compactMutation}
      />
    );
  }
  if (isDiff) {
    return (
      <div data-testid="tool-card">
        <ActivityDisclosure
          status={status}
          title={toolView.tool}
          subtitle={title}
          leadingIcon={<FileDiff className="i" />}
          statusSlot={counts}
          toggleTestId="diff-tool-toggle"
          autoOpenPolicy="critical-only"
        >
          {errorView ? (
            <ActivityPayload error={isError}>{errorView}</ActivityPayload>
          ) : (
            <InlineDiff
              files={files}
              directory={directory}
              onWorkspacePreview={props.onWorkspacePreview}
              onWorkspaceContextMenu={props.onWorkspaceContextMenu}
            />
          )}
        </ActivityDisclosure>
      </div>
    );
  }
  const coverage = readToolOutputCoverage(part);
  const label =
    memoryToolActivityLabel(part, status) ??
    interruption?.label ??
    (tool === "bash_output" ? backgroundOutputReadTitle(status) : toolTitle(part.tool, title, status));
  return (
    <ActivityCard
      testId="tool-card"
      status={status}
      error={isError}
      icon={toolIcon(toolView.tool)}
      label={label}
      title={interruption && title}
      preview={clean(toolView.preview)}
      outputSummary={hasOutputSummary(coverage) && <ToolOutputSummary output={coverage} />}
      statusSlot={isCriticalActivityStatus(status) && activityStatusLabel(status)}
      meta={counts}
      activityAutoOpenPolicy={props.activityAutoOpenPolicy}
    >
      {errorView ||
        (toolView.output !== undefined && (
          <>
            <ToolOutputText output={toolView.output} empty="(no output)" />
            <ToolOutputDetails output={coverage} />
          </>
        ))}
    </ActivityCard>
  );
}

function planLabel(status: ActivityStatus, error: string | undefined): string {
  if (error) return translate("planReview.failed");
  return translate(isLiveActivityStatus(status) ? "planReview.writing" : "planReview.completedPlan");
}
