import { translate } from "../../i18n/translate";
import { normalizeSafeID, requestOpenDiff } from "../../state/paneRequests";
import { countFileDiffChanges, type ToolFileDiff } from "../../thread/models/diffs";
import type { ToolItem } from "../../thread/models/displayItems";
import { DiffCounts } from "../../ui/DiffCounts";
import { stripDirectoryPrefix } from "../../util/paths";
import { actionStatusText, nameFiles } from "../model/actionWords";
import { routineRowPresentation } from "../model/routineRows";
import { type ActivityStatus, activityStatusLabel, hasTakenEffect, isLiveActivityStatus } from "../model/status";
import { PatchActivityIcon, toolIcon } from "../output/icons";
import { ToolErrorView } from "../output/ToolOutput";
import { ActivityListRow, ActivityPayload, ActivityTimeline } from "../rows/ActivityRows";
import { ActivityMarker, ActivityRowTitle, classNames } from "../rows/RowParts";
import { toolCallDiffRequest } from "./RoutineRows";
import { RoutineRowTitle } from "./RoutineRowTitle";
import "./ToolPart.css";

export interface PatchSummaryProps {
  readonly item: ToolItem;
  readonly files: readonly ToolFileDiff[];
  readonly title: string | undefined;
  readonly error: string | undefined;
  readonly status: ActivityStatus;
  readonly directory: string;
  readonly sessionID?: string | undefined;
  readonly turnID?: string | undefined;
  /** Stands among a turn's steps. */
  readonly compact: boolean;
}

function patchActionText(status: ActivityStatus, isPatch: boolean): string {
  const isUnclear = status === "warning" || status === "unknown";
  const verb = translate(isPatch ? "conversation.verb.patch" : "conversation.verb.edit");
  return actionStatusText(isUnclear ? "interrupted" : status, verb);
}

export function sumFileChanges(files: readonly ToolFileDiff[]): { additions: number; deletions: number } {
  const counts = files.map(countFileDiffChanges);
  return {
    additions: counts.reduce((sum, { additions }) => sum + additions, 0),
    deletions: counts.reduce((sum, { deletions }) => sum + deletions, 0),
  };
}

/** One line for a change of files; a click shows the change in the panel. */
export function PatchSummary(props: PatchSummaryProps) {
  const { item, error, status, directory, compact } = props;
  const { part } = item;
  const files = props.files.map(({ file }) => stripDirectoryPrefix(directory, file));
  // While an edit is being written, its file isn't known yet.
  const fileText = nameFiles(files) ?? (props.title || translate("conversation.activity.editFiles"));
  const counts = hasTakenEffect(status) ? sumFileChanges(props.files) : undefined;
  const isPatch = part.tool.trim().toLowerCase() === "apply_patch";
  const icon = isPatch ? <PatchActivityIcon className="i" /> : toolIcon(part.tool);
  const action = patchActionText(status, isPatch);
  const change = counts ? ` +${counts.additions} −${counts.deletions}` : "";
  const label = `${action} ${fileText}${change}, ${activityStatusLabel(status)}`;
  const request = toolCallDiffRequest({ ...props, part });
  const marks = {
    "data-session-id": normalizeSafeID(props.sessionID),
    "data-turn-id": normalizeSafeID(props.turnID),
    "data-tool-part-id": normalizeSafeID(part.id),
  };
  const content = (
    <>
      <ActivityMarker status={status} icon={icon} />
      <span className="sr">{action}</span>
      <ActivityRowTitle title={fileText} live={isLiveActivityStatus(status)} />
      {counts && <DiffCounts {...counts} className="activity-row-trailing" />}
      {status === "waiting-approval" && (
        <span className="activity-row-trailing patch-summary-waiting">{activityStatusLabel(status)}</span>
      )}
    </>
  );
  return (
    <div
      className={classNames("patch-summary", compact && "patch-summary--compact")}
      data-testid="tool-card"
      {...marks}
    >
      {error ? (
        <ActivityTimeline variant="flat">
          <ActivityListRow
            status={status}
            title={<RoutineRowTitle presentation={routineRowPresentation(part, status, directory)} />}
            leadingIcon={icon}
            toggleTestId="apply-patch-summary"
            autoOpenPolicy="critical-only"
          >
            <ActivityPayload error={status === "error"}>
              <ToolErrorView tool={part.tool} error={error} status={status} />
            </ActivityPayload>
          </ActivityListRow>
        </ActivityTimeline>
      ) : request ? (
        <button
          type="button"
          className="activity-row-header patch-summary-open"
          data-testid="apply-patch-summary"
          data-activity-status={status}
          aria-label={label}
          {...marks}
          onClick={() => requestOpenDiff(request)}
        >
          {content}
        </button>
      ) : (
        <div
          className="activity-row-header"
          data-testid="apply-patch-summary"
          data-activity-status={status}
          role="group"
          aria-label={label}
        >
          {content}
        </div>
      )}
    </div>
  );
}
