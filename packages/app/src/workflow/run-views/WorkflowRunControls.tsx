import type { WorkflowCommand, WorkflowRun } from "@ostrel/protocol/workflow";
import { CircleStop, type LucideIcon, Pause, Play, SlidersHorizontal } from "lucide-react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import type { WorkflowConnection } from "../model/connection";
import { getAllowedWorkflowActions, isFinishedWorkflowRun, workflowAttemptLimitMessage } from "../model/rules";

export interface WorkflowRunControlsProps {
  readonly run: WorkflowRun;
  readonly connection: WorkflowConnection;
  /** A command is on its way, or its outcome isn't known. */
  readonly pending: boolean;
  readonly onCommand: (command: WorkflowCommand) => void;
  readonly onCancel: () => void;
  readonly onEdit: () => void;
}

/** What can be done with a whole run. */
export function WorkflowRunControls(props: WorkflowRunControlsProps) {
  const { run, connection, pending, onCommand, onCancel, onEdit } = props;
  const { status } = run;
  const allowed = getAllowedWorkflowActions(run, connection, pending);
  const canEdit = connection === "synced" && !pending && status !== "cancelled" && status !== "cancelling";
  const canResume = status === "paused" || status === "pausing" || status === "interrupted";
  const limit = workflowAttemptLimitMessage(run, "resume");
  return (
    <div className="workflow-controls" role="group" aria-label={translate("workflow.title")}>
      <Control icon={SlidersHorizontal} text={translate("workflow.editTitle")} allowed={canEdit} onClick={onEdit} />
      {/* The same button pauses and resumes, so that it keeps the focus in between. */}
      {(status === "running" || canResume) && (
        <Control
          icon={canResume ? Play : Pause}
          text={canResume ? (limit ?? translate("workflow.resume")) : translate("workflow.pause")}
          allowed={canResume ? allowed.resume : allowed.pause}
          onClick={() => onCommand({ type: canResume ? "resume" : "pause" })}
        />
      )}
      {!isFinishedWorkflowRun(run) && (
        <Control icon={CircleStop} text={translate("workflow.cancel")} allowed={allowed.cancel} onClick={onCancel} />
      )}
    </div>
  );
}

interface ControlProps {
  readonly icon: LucideIcon;
  readonly text: string;
  readonly allowed: boolean;
  readonly onClick: () => void;
}

function Control({ icon: Icon, text, allowed, onClick }: ControlProps) {
  return (
    <Button
      tone="quiet"
      icon
      size="s"
      aria-label={text}
      tip={text}
      disabled={!allowed}
      // The second half of a double click on "pause" would resume.
      onClick={({ detail }) => detail <= 1 && onClick()}
    >
      <Icon className="i i-s" />
    </Button>
  );
}
