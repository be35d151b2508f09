import { Unplug } from "lucide-react";
import { joinLabel } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { dispatchOpenWorkflow, openTasksPane } from "../../state/paneRequests";
import { Button } from "../../ui/Button";
import { type MarkState, StateMark } from "../../ui/StateMark";
import type { BackgroundActivity } from "../background/activity";
import type { BackgroundActivityState } from "../background/states";
import "../composerColumn.css";
import "./BackgroundActivityStrip.css";
import type { BackgroundProgressExcerpt } from "./progressExcerpt";
import { describeStrip } from "./stripText";

export interface BackgroundActivityStripProps {
  readonly activity: BackgroundActivity;
  readonly directory: string;
  readonly sessionID: string;
  /** The call that launched a task of the strip; without one its details can't be opened yet. */
  readonly taskTarget: object | undefined;
  readonly progress?: BackgroundProgressExcerpt | undefined;
  /** Of the session's workflows. */
  readonly connection: string;
  /** The line under the last answer says the state already. */
  readonly statusInFooter?: boolean | undefined;
}

const MARKS: Readonly<Record<BackgroundActivityState, MarkState>> = {
  "needs-action": "asking",
  running: "running",
  pausing: "running",
  cancelling: "running",
  failed: "error",
  interrupted: "paused",
  paused: "paused",
  cancelled: "paused",
  "processing-result": "running",
  "waiting-result": "waiting",
  unknown: "unknown",
};

/** What still runs in the background, in one line above the composer. */
export function BackgroundActivityStrip(props: BackgroundActivityStripProps) {
  const { activity, directory, sessionID, taskTarget, connection, statusInFooter = false } = props;
  useLocale();
  const { state, openRunID, taskCount } = activity;
  if (state === undefined) return null;
  const strip = describeStrip(activity, connection, statusInFooter);
  const { label, details, nodeNames, isStale, isDisconnected, isDelivery } = strip;
  const progress = props.progress?.sessionID === sessionID ? props.progress : undefined;
  const progressLabel = translate(isStale ? "shell.progressLast" : "shell.progressLatest");
  const hint = isDisconnected && translate("shell.progressDisconnected");
  return (
    <div
      className="background-strip composer-column"
      data-testid="background-activity-bar"
      data-state={state}
      data-stale={isStale}
      data-presentation={isDelivery ? "workflow-delivery" : undefined}
    >
      <div className="background-strip-line">
        <div
          className="background-strip-status"
          role="status"
          aria-live="polite"
          aria-atomic="true"
          title={[label, ...details, nodeNames].filter(Boolean).join(" · ")}
        >
          {isDisconnected ? <Unplug className="i i-s" /> : <StateMark state={isStale ? "unknown" : MARKS[state]} />}
          <span className="cut">{[label, ...details].join(" · ")}</span>
        </div>
        {openRunID !== undefined && (
          <Button
            tone="quiet"
            size="s"
            data-testid="background-activity-open-workflow"
            onClick={() => dispatchOpenWorkflow({ directory, sessionID, runID: openRunID })}
          >
            {translate("backgroundActivity.openWorkflow")}
          </Button>
        )}
        {taskCount > 0 &&
          (taskTarget ? (
            <Button tone="quiet" size="s" data-testid="background-activity-open-tasks" onClick={openTasksPane}>
              {translate("backgroundActivity.openTasks")}
            </Button>
          ) : (
            <span className="background-strip-missing">{translate("backgroundActivity.taskDetailUnavailable")}</span>
          ))}
      </div>
      {(progress || hint || nodeNames) && (
        <p className="background-strip-context cut">
          {hint}
          {progress ? (
            <span
              role="note"
              aria-label={progressLabel}
              data-testid="background-progress"
              data-message-id={progress.messageID}
            >
              {hint && " · "}
              <span data-testid="background-progress-text">
                {joinLabel(progressLabel, progress.text.replace(/\s+/g, " "))}
              </span>
            </span>
          ) : (
            nodeNames && (hint ? ` · ${nodeNames}` : nodeNames)
          )}
        </p>
      )}
    </div>
  );
}
