import type { ToolPart } from "@ostrel/protocol/engine";
import { ListTodo, SquareTerminal, Workflow } from "lucide-react";
import type { ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { focusBackgroundTask } from "../../state/paneRequests";
import { describeToolFailure } from "../../thread/models/activityVisibility";
import type { ThreadPartItem } from "../../thread/models/displayItems";
import { toolFields } from "../../thread/models/records";
import {
  mergeTaskStatusSummaries,
  parseTaskStatusToolResult,
  summarizeTaskStatusResult,
  type TaskStatusItem,
} from "../../thread/models/tasks/reminders";
import { combinedRoutineStatus } from "../../thread/models/toolFamilies";
import {
  backgroundOutputReadStatus,
  combinedOutputCoverage,
  groupBackgroundOutputReads,
  hasOutputSummary,
  readToolOutputCoverage,
} from "../model/outputCoverage";
import { isLiveActivityStatus } from "../model/status";
import { ToolErrorView, ToolOutputDetails, ToolOutputSummary, ToolOutputText } from "../output/ToolOutput";
import { ActivityDisclosure } from "../rows/ActivityDisclosure";
import { ActivityHistoryViewport } from "../rows/ActivityHistoryViewport";
import { ActivityListRow, ActivityPayload, ActivityTimeline } from "../rows/ActivityRows";
import "./BackgroundOutput.css";

// Reads of a background command's output

export interface BackgroundOutputDisclosureProps {
  readonly views: readonly ThreadPartItem[];
  readonly active?: boolean | undefined;
  readonly sourceMessageIDByPartID?: ReadonlyMap<string, string> | undefined;
}

export function BackgroundOutputDisclosure(props: BackgroundOutputDisclosureProps) {
  const { views, active = true, sourceMessageIDByPartID } = props;
  useLocale();
  const { parts, status, readCount, attentionCount } = groupBackgroundOutputReads(views, active);
  const isReading = isLiveActivityStatus(status);
  const heading = translate(isReading ? "backgroundOutput.reading" : "backgroundOutput.title");
  const facts = [heading, translate("backgroundOutput.reads", { n: readCount })];
  if (attentionCount > 0) facts.push(translate("backgroundOutput.attention", { n: attentionCount }));
  const title = facts.join(" · ");
  const coverage = combinedOutputCoverage(parts);
  return (
    <ActivityDisclosure
      status={status}
      title={title}
      aria-label={title}
      subtitle={coverage?.omitted && <ToolOutputSummary coverage={coverage} />}
      leadingIcon={<SquareTerminal className="i" />}
      toggleTestId="background-output-toggle"
      detailTestId="background-output-detail"
      autoOpenPolicy="critical-only"
      showChevron
    >
      <ActivityHistoryViewport testId="background-output-viewport" label={heading} followLatest={isReading}>
        <ActivityTimeline variant="flat" aria-label={heading}>
          {parts.map((part, index) => (
            <BackgroundOutputReadRow
              // biome-ignore lint/suspicious/noArrayIndexKey: the number is part of the row
              key={`${part.id}:${index}`}
              part={part}
              index={index}
              active={active}
              sourceMessageID={sourceMessageIDByPartID?.get(part.id)}
            />
          ))}
        </ActivityTimeline>
      </ActivityHistoryViewport>
    </ActivityDisclosure>
  );
}

function BackgroundOutputReadRow(props: {
  readonly part: ToolPart;
  readonly index: number;
  readonly active?: boolean | undefined;
  readonly sourceMessageID?: string | undefined;
}) {
  const { part, index, active = true, sourceMessageID = part.messageID } = props;
  const status = backgroundOutputReadStatus(part, active);
  const failure = describeToolFailure(part);
  const coverage = readToolOutputCoverage(part);
  const { status: stateStatus, output } = toolFields(part);
  return (
    <ActivityListRow
      status={status}
      title={translate("backgroundOutput.record", { n: index + 1 })}
      subtitle={hasOutputSummary(coverage) && <ToolOutputSummary output={coverage} />}
      leadingIcon={<SquareTerminal className="i" />}
      testId="background-output-read"
      autoOpenPolicy="critical-only"
      data-source-message-id={sourceMessageID}
      data-source-message-ids={sourceMessageID}
    >
      {(failure || stateStatus === "completed") && (
        <ActivityPayload>
          {failure ? (
            <ToolErrorView tool={part.tool} error={failure} status={status} />
          ) : (
            <ToolOutputText output={output} testId="tool-output-body" empty={translate("conversation.noOutput")} />
          )}
          <ToolOutputDetails output={coverage} />
        </ActivityPayload>
      )}
    </ActivityListRow>
  );
}

// Looks at background tasks

const TASK_STATUS_KEYS: Readonly<Record<string, MessageKey>> = {
  running: "conversation.output.running",
  completed: "conversation.completed",
  failed: "conversation.output.failed",
  interrupted: "conversation.output.interrupted",
  killed: "conversation.output.interrupted",
  warning: "conversation.output.attention",
};

function taskOutputStatusLabel(status: string): string {
  const key = Object.hasOwn(TASK_STATUS_KEYS, status) ? TASK_STATUS_KEYS[status] : undefined;
  return translateDynamic(key ?? "conversation.unknown");
}

export function TaskStatusObservation({ views }: { readonly views: readonly ThreadPartItem[] }) {
  useLocale();
  const results = views.flatMap((view) => (view.type === "tool" ? (parseTaskStatusToolResult(view.part) ?? []) : []));
  const merged = mergeTaskStatusSummaries(results);
  const summary = summarizeTaskStatusResult(merged);
  return (
    <ActivityDisclosure
      status={summary.status}
      title={summary.text}
      aria-label={summary.text}
      leadingIcon={<ListTodo className="i" />}
      toggleTestId="task-status-observation"
      detailTestId="task-status-observation-detail"
      autoOpenPolicy="critical-only"
      showChevron
    >
      <ActivityPayload error={summary.status === "error"}>
        {merged.queryError ?? merged.items.map((item) => <ObservedTask key={item.identity} task={item} />)}
      </ActivityPayload>
    </ActivityDisclosure>
  );
}

function ObservedTask({ task }: { readonly task: TaskStatusItem }) {
  const { taskId } = task;
  const activity = task.currentActivity ?? task.error ?? task.partial ?? task.result;
  const line = (
    <>
      <b className="cut">{task.description ?? taskId ?? task.sessionId ?? translate("conversation.tool.subtask")}</b>
      {activity && <span className="cut muted">{activity}</span>}
      <small>{task.stalled ? translate("conversation.tool.stalled") : taskOutputStatusLabel(task.status)}</small>
    </>
  );
  if (!taskId) {
    return (
      <div className="observed-task" data-testid="task-status-observation-item">
        {line}
      </div>
    );
  }
  return (
    <button
      type="button"
      className="observed-task"
      data-testid="task-status-observation-item"
      data-task-id={taskId}
      onClick={() => focusBackgroundTask(taskId)}
    >
      {line}
    </button>
  );
}

// Calls that steer workflows

export interface InternalProcessDisclosureProps {
  readonly views: readonly ThreadPartItem[];
  readonly children?: ReactNode;
}

const COORDINATION_KEYS = {
  running: "conversation.tool.coordinating",
  pending: "conversation.tool.coordinating",
  completed: "conversation.tool.coordination",
  unknown: "conversation.tool.coordinationUnknown",
} as const;

export function InternalProcessDisclosure(props: InternalProcessDisclosureProps) {
  const { views, children } = props;
  useLocale();
  const status = combinedRoutineStatus(views);
  const title = translate(COORDINATION_KEYS[status]);
  const records = translate("conversation.tool.coordinationRecords");
  return (
    <ActivityDisclosure
      status={status}
      title={title}
      statusSlot={translate("conversation.output.count", { n: views.length })}
      aria-label={translate("conversation.tool.records", { title, n: views.length })}
      leadingIcon={<Workflow className="i" />}
      testId="internal-process-disclosure"
      toggleTestId="internal-process-toggle"
      detailTestId="internal-process-detail"
      autoOpenPolicy="critical-only"
      showChevron
    >
      <ActivityHistoryViewport
        testId="internal-process-viewport"
        label={records}
        followLatest={isLiveActivityStatus(status)}
      >
        <ActivityTimeline variant="flat" aria-label={records}>
          {children}
        </ActivityTimeline>
      </ActivityHistoryViewport>
    </ActivityDisclosure>
  );
}
