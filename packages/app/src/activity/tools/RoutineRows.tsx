import type { ToolPart } from "@ostrel/protocol/engine";
import { Pencil } from "lucide-react";
import { memo, type ReactNode } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { normalizeSafeID, requestOpenDiff } from "../../state/paneRequests";
import { countFileDiffChanges } from "../../thread/models/diffs";
import {
  type ExploredGroup,
  groupPartsForDisplay,
  type ThreadPartItem,
  type ToolItem,
} from "../../thread/models/displayItems";
import { toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { normalizeToolName } from "../../thread/models/toolFamilies";
import { exploreToolResultLabel, type PlainToolView } from "../../thread/models/toolView";
import { DiffCounts } from "../../ui/DiffCounts";
import { stripDirectoryPrefix } from "../../util/paths";
import { actionWords, routinePresentationText } from "../model/actionWords";
import { isWaitingToolPart } from "../model/items";
import { hasOutputSummary, readToolOutputCoverage } from "../model/outputCoverage";
import { plainToolStatus, routineRowPresentation, toolPartStatus } from "../model/routineRows";
import { type ActivityStatus, activityStatusLabel, hasTakenEffect, isLiveActivityStatus } from "../model/status";
import { buildToolCallDiff } from "../model/toolDiffs";
import { toolIcon } from "../output/icons";
import { ToolErrorView, ToolInspector, ToolOutputPayload, ToolOutputSummary } from "../output/ToolOutput";
import { ActivityListRow, ActivityPayload } from "../rows/ActivityRows";
import { ElapsedDuration } from "../rows/ElapsedDuration";
import { OpenFileButton, type PreviewCallback, RoutineRowTitle } from "./RoutineRowTitle";
import { hasSameTools, sourceMessageOf } from "./sameTools";
import { TerminalCommandRow } from "./Terminal";
import "./RoutineGroup.css";

export interface RoutineViewRowsProps {
  readonly view: ThreadPartItem;
  readonly directory: string;
  readonly active?: boolean | undefined;
  readonly sessionID?: string | undefined;
  readonly turnID?: string | undefined;
  readonly sourceMessageIDByPartID?: ReadonlyMap<string, string> | undefined;
  readonly onWorkspacePreview?: PreviewCallback | undefined;
  readonly waitingToolReferences?: ReadonlySet<string> | undefined;
  /** Every row opens and shows its parameters too. */
  readonly inspectable?: boolean | undefined;
}

/** The lines of one display item: a command, a read, a changed file each. */
export const RoutineViewRows = memo(function RoutineViewRows(props: RoutineViewRowsProps) {
  const { view, directory } = props;
  useLocale();
  if (view.type === "terminal-activity") {
    return view.items.map((item) => (
      <TerminalCommandRow
        key={item.id}
        item={item}
        active={props.active}
        sourceMessageID={sourceMessageOf(item.part, props.sourceMessageIDByPartID)}
        waiting={props.waitingToolReferences}
      />
    ));
  }
  const items =
    view.type === "explored" ? view.parts.flatMap((part) => groupPartsForDisplay([part], directory)) : [view];
  return items.map((item) => {
    if (item.type !== "tool" || item.view.kind !== "tool") return null;
    const Rows = item.view.isDiff && item.view.files.length > 0 ? EditRows : ToolRow;
    return <Rows key={item.id} {...props} item={item} toolView={item.view} />;
  });
}, hasSameTools);

function sourceMarks(part: ToolPart, { sourceMessageIDByPartID }: RoutineViewRowsProps) {
  const source = sourceMessageOf(part, sourceMessageIDByPartID);
  return { "data-source-message-id": source, "data-source-message-ids": source };
}

/** How much came back. The title tells the rest, but what waits for the user must catch the eye. */
function rowFact(part: ToolPart, status: ActivityStatus): string | undefined {
  return status === "waiting-approval" ? activityStatusLabel(status) : exploreToolResultLabel(part);
}

function runningTime(part: ToolPart, status: ActivityStatus): ReactNode {
  return status === "running" && <ElapsedDuration start={toolFields(part).start} />;
}

interface ToolItemProps extends RoutineViewRowsProps {
  readonly item: ToolItem;
  readonly toolView: PlainToolView;
}

function statusOfItem({ item, toolView, active = true, waitingToolReferences }: ToolItemProps): ActivityStatus {
  if (isWaitingToolPart(item.part, waitingToolReferences)) return "waiting-approval";
  return plainToolStatus(item.part, toolView.status, active);
}

export interface ToolCallDiffRequest {
  readonly scope: "toolCall";
  readonly sessionID: string;
  readonly turnID: string;
  readonly toolPartID: string;
}

/** How to ask for the call's change in the panel; nothing when the panel couldn't show it. */
export function toolCallDiffRequest(call: {
  readonly part: ToolPart;
  readonly directory: string;
  readonly sessionID?: string | undefined;
  readonly turnID?: string | undefined;
}): ToolCallDiffRequest | undefined {
  const { part, directory } = call;
  const sessionID = normalizeSafeID(call.sessionID);
  const turnID = normalizeSafeID(call.turnID);
  const toolPartID = normalizeSafeID(part.id);
  if (!sessionID || !turnID || !toolPartID || sessionID !== part.sessionID) return undefined;
  return buildToolCallDiff({ directory, sessionID, turnID, part })
    ? { scope: "toolCall", sessionID, turnID, toolPartID }
    : undefined;
}

function EditRows(props: ToolItemProps) {
  const { item, toolView, directory, onWorkspacePreview } = props;
  const { part } = item;
  const status = statusOfItem(props);
  const request = toolCallDiffRequest({ ...props, part });
  const words = actionWords(status, translate("conversation.verb.edit"));
  const error = toolView.error && redactKeyValueSecrets(toolView.error);
  return toolView.files.map((file) => {
    const path = stripDirectoryPrefix(directory, file.file);
    const presentation = { ...words, target: path, previewTarget: { rawTarget: file.file } };
    return (
      <ActivityListRow
        key={file.file}
        status={status}
        title={
          request ? (
            <>
              <RoutineRowTitle presentation={words} />{" "}
              <button
                type="button"
                className="file-link"
                data-testid="apply-patch-summary"
                data-session-id={request.sessionID}
                data-turn-id={request.turnID}
                data-tool-part-id={request.toolPartID}
                aria-label={translate("conversation.tool.readOnlyDiff", { path })}
                onClick={() => requestOpenDiff({ ...request, path })}
              >
                {path}
              </button>
            </>
          ) : (
            <RoutineRowTitle presentation={presentation} onWorkspacePreview={onWorkspacePreview} />
          )
        }
        titleLive={isLiveActivityStatus(status)}
        titleLiveText={routinePresentationText(presentation)}
        leadingIcon={<Pencil className="i" />}
        statusSlot={hasTakenEffect(status) && <DiffCounts {...countFileDiffChanges(file)} />}
        testId="routine-edit-row"
        data-tool-status={toolView.status}
        inlineDetail
        {...sourceMarks(part, props)}
      >
        {error && (
          <ActivityPayload error={status === "error"}>
            <ToolErrorView tool={part.tool} error={error} status={status} />
          </ActivityPayload>
        )}
      </ActivityListRow>
    );
  });
}

function ToolRow(props: ToolItemProps) {
  const { item, toolView, directory, onWorkspacePreview, inspectable = false } = props;
  const { part } = item;
  const status = statusOfItem(props);
  const presentation = routineRowPresentation(part, status, directory, toolView.title);
  const text = routinePresentationText(presentation);
  const coverage = readToolOutputCoverage(part);
  const isSpec = normalizeToolName(part.tool) === "spec";
  const detail = inspectable ? <ToolInspector part={part} status={status} /> : toolRowDetail(props, status);
  const opens = inspectable || (detail !== undefined && !toolView.error);
  return (
    <ActivityListRow
      status={status}
      title={
        <RoutineRowTitle presentation={presentation} onWorkspacePreview={opens ? undefined : onWorkspacePreview} />
      }
      titleLive={isLiveActivityStatus(status)}
      titleLiveText={text}
      subtitle={hasOutputSummary(coverage) && <ToolOutputSummary output={coverage} />}
      leadingIcon={toolIcon(part.tool)}
      statusSlot={rowFact(part, status)}
      durationSlot={runningTime(part, status)}
      headerAction={
        opens && onWorkspacePreview && <OpenFileButton presentation={presentation} onOpen={onWorkspacePreview} />
      }
      testId="routine-tool-row"
      toggleTestId={isSpec ? "spec-operation-toggle" : undefined}
      aria-label={isSpec ? text : undefined}
      autoOpenPolicy={inspectable || isSpec ? "critical-only" : undefined}
      inlineDetail={!opens}
      {...sourceMarks(part, props)}
    >
      {detail}
    </ActivityListRow>
  );
}

function toolRowDetail({ item: { part }, toolView }: ToolItemProps, status: ActivityStatus): ReactNode {
  if (toolView.error) {
    return (
      <ActivityPayload error={status === "error"}>
        <ToolErrorView tool={part.tool} error={redactKeyValueSecrets(toolView.error)} status={status} />
      </ActivityPayload>
    );
  }
  const coverage = readToolOutputCoverage(part);
  const tool = normalizeToolName(part.tool);
  const tellsOutput = coverage !== undefined || tool === "bash_output" || tool === "spec";
  return tellsOutput && toolView.output ? (
    <ToolOutputPayload output={toolView.output} coverage={coverage} />
  ) : undefined;
}

/** A line of an explored group that stands outside a turn's steps. */
export function ExploredCardRow(props: { readonly part: ExploredGroup["parts"][number]; readonly directory: string }) {
  const { part, directory } = props;
  const status = toolPartStatus(part, true);
  return (
    <ActivityListRow
      status={status}
      title={<RoutineRowTitle presentation={routineRowPresentation(part, status, directory)} />}
      subtitle={part.tool}
      leadingIcon={toolIcon(part.tool)}
      statusSlot={exploreToolResultLabel(part)}
    />
  );
}
