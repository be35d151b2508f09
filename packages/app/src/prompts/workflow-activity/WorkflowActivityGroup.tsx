import { ChevronRight } from "lucide-react";
import { type MouseEvent, useContext, useId, useState } from "react";
import { DisclosureBeforeToggleContext } from "../../activity/rows/contexts";
import { AssistantPartView, type AssistantPartViewProps } from "../../activity/tools/AssistantPart";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { groupPartsForDisplay } from "../../thread/models/displayItems";
import {
  describeWorkflowCall,
  summarizeWorkflowActivityRows,
  workflowCallName,
} from "../../thread/models/outputs/workflowCalls";
import { orderWorkflowActivityEntries, type WorkflowActivityRunGroup } from "../../thread/models/outputs/workflowRows";
import { Button } from "../../ui/Button";
import "./WorkflowActivity.css";

export interface WorkflowActivityGroupProps
  extends Pick<
    AssistantPartViewProps,
    | "directory"
    | "sessionID"
    | "onWorkspacePreview"
    | "onWorkspaceDownload"
    | "onWorkspaceContextMenu"
    | "workspaceArtifacts"
  > {
  readonly group?: WorkflowActivityRunGroup | undefined;
  readonly groups?: readonly WorkflowActivityRunGroup[] | undefined;
}

/** What the agent told its workflows, behind one line at the end of a message. */
export function WorkflowActivityGroup({ group, groups = group ? [group] : [], ...parts }: WorkflowActivityGroupProps) {
  useLocale();
  const beforeToggle = useContext(DisclosureBeforeToggleContext);
  const [isOpen, setIsOpen] = useState(false);
  const id = useId();
  const filled = groups.filter(({ entries }) => entries.length > 0);
  const entries = filled.flatMap((each) => each.entries);
  if (entries.length === 0) return null;
  const attention = entries.filter(({ outcome }) => outcome === "attention").length;
  const processing = entries.filter(({ outcome }) => outcome === "running" || outcome === "pending").length;
  const { summary } = summarizeWorkflowActivityRows(entries);
  return (
    <section
      className="workflow-activity"
      data-testid="workflow-activity"
      data-workflow-run-id={filled.length === 1 ? filled[0]?.runID : undefined}
    >
      <button
        type="button"
        className="activity-disclosure-toggle workflow-activity-toggle"
        data-testid="workflow-activity-toggle"
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={(event) => {
          beforeToggle?.(event.currentTarget);
          setIsOpen(!isOpen);
        }}
      >
        <span>{translate("wb.activity.title")}</span>
        <span className="muted">{translate("wb.activity.count", { count: entries.length })}</span>
        {summary && (
          <span className="muted cut" data-testid="workflow-activity-summary">
            {summary}
          </span>
        )}
        {processing > 0 && <span>{translate("wb.activity.processing", { count: processing })}</span>}
        {attention > 0 && (
          <span className="workflow-activity-attention" role="status">
            {translate("wb.activity.attention", { count: attention })}
          </span>
        )}
        <ChevronRight className="i i-s chev" />
      </button>
      <div id={id} hidden={!isOpen}>
        {isOpen && <WorkflowActivityBody groups={filled} {...parts} />}
      </div>
    </section>
  );
}

const WORKFLOW_ACTIVITY_PAGE_SIZE = 30;

const OUTCOME_KEYS = {
  attention: "wb.incomplete",
  done: "wb.activity.done",
  running: "wb.activity.running",
  pending: "wb.activity.pending",
} as const;

function WorkflowActivityBody({ group, groups = group ? [group] : [], ...parts }: WorkflowActivityGroupProps) {
  const beforeToggle = useContext(DisclosureBeforeToggleContext);
  const [limit, setLimit] = useState(WORKFLOW_ACTIVITY_PAGE_SIZE);
  const ordered = orderWorkflowActivityEntries(groups);
  const remaining = ordered.length - limit;
  return (
    <div className="workflow-activity-body" data-testid="workflow-activity-body">
      {ordered.slice(0, limit).map(({ entry, runID }) => (
        <div
          key={entry.key}
          className="workflow-activity-entry"
          data-testid="workflow-activity-entry"
          data-kind={describeWorkflowCall(entry.part).kind}
          data-outcome={entry.outcome}
          data-workflow-run-id={runID}
          data-source-part-id={entry.part.id}
          data-source-message-id={entry.part.messageID}
        >
          <small className="muted" role={entry.outcome === "attention" ? "status" : undefined}>
            {workflowCallName(entry.part)} · {translate(OUTCOME_KEYS[entry.outcome])}
          </small>
          {groupPartsForDisplay([entry.part], parts.directory).map((view) => (
            <AssistantPartView
              key={view.id}
              {...parts}
              view={view}
              streaming={false}
              embedded
              activityAutoOpenPolicy="manual"
            />
          ))}
        </div>
      ))}
      {remaining > 0 && (
        <Button
          size="s"
          data-testid="workflow-activity-more"
          onClick={(event: MouseEvent<HTMLButtonElement>) => {
            beforeToggle?.(event.currentTarget);
            setLimit(limit + WORKFLOW_ACTIVITY_PAGE_SIZE);
          }}
        >
          {translate("wb.activity.more", { count: remaining })}
        </Button>
      )}
    </div>
  );
}
