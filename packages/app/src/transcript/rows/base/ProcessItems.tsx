import type { ReactNode } from "react";
import type { ActivityItem } from "../../../activity/model/items";
import type { ActivityStatus } from "../../../activity/model/status";
import { ActivityContentRow } from "../../../activity/rows/ActivityRows";
import { AssistantPartView } from "../../../activity/tools/AssistantPart";
import {
  BackgroundOutputDisclosure,
  InternalProcessDisclosure,
  TaskStatusObservation,
} from "../../../activity/tools/BackgroundOutput";
import { BatchedProcessItems, RoutineActivityGroup } from "../../../activity/tools/RoutineGroup";
import { TerminalActivityCard } from "../../../activity/tools/Terminal";
import { WorkspaceReferenceSourceContext } from "../../../markdown/references/contexts";
import { isStreamingTextPart, type ThreadPartItem } from "../../../thread/models/displayItems";
import { FILE_MUTATION_TOOL_NAMES } from "../../../thread/models/toolDiffs";
import { combinedRoutineStatus, normalizeToolName, toolEntryStatus } from "../../../thread/models/toolFamilies";
import { normalizeNodeStatus } from "../../timeline/rows";
import { type ImageArtifact, type LiveTodoProjection, partIDsOfItem } from "../../timeline/turnProjections";
import { TurnImageArtifacts } from "./artifacts";
import type { RowSurroundings } from "./surroundings";

/** What the steps of a turn need to know to show themselves. */
export interface ProcessScope {
  readonly surroundings: RowSurroundings;
  readonly turnID: string | undefined;
  /** The turn still runs. */
  readonly active: boolean;
  /** Of the session: words stream only while it is busy. */
  readonly status: string | undefined;
  /** The words that are being written. */
  readonly liveView?: ThreadPartItem | undefined;
  readonly thinkingLabel?: string | undefined;
  readonly sourceMessageIDByPartID: ReadonlyMap<string, string>;
  readonly fallbackSourceID: string | undefined;
  readonly liveTodos?: LiveTodoProjection | undefined;
  /** Pictures that the agent has looked at: they are shown among the steps. */
  readonly images: readonly ImageArtifact[];
}

export function sourcesOf(views: readonly ThreadPartItem[], scope: ProcessScope): readonly string[] {
  const ids = views.flatMap(partIDsOfItem).flatMap((id) => scope.sourceMessageIDByPartID.get(id) ?? []);
  return ids.length > 0 ? [...new Set(ids)] : [scope.fallbackSourceID ?? ""];
}

/** One item of an answer or of a turn's work. */
export function ViewContent({
  view,
  scope,
  inProcess = false,
}: {
  readonly view: ThreadPartItem;
  readonly scope: ProcessScope;
  readonly inProcess?: boolean;
}) {
  const { surroundings, active, status, turnID, liveTodos } = scope;
  const { directory, sessionID, readOnly, workspaceArtifacts, actions } = surroundings;
  if (view.type === "terminal-activity") return <TerminalActivityCard group={view} active={active} />;
  const isTool = view.type === "tool";
  const tool = isTool ? normalizeToolName(view.part.tool) : "";
  const isText = view.type === "text" || view.type === "reasoning";
  return (
    <WorkspaceReferenceSourceContext value={sourcesOf([view], scope)[0]}>
      <AssistantPartView
        view={view}
        directory={directory}
        active={active}
        streaming={isText && isStreamingPart(view, status)}
        onWorkspacePreview={actions.previewWorkspaceTarget}
        onWorkspaceDownload={actions.downloadWorkspaceTarget}
        onWorkspaceContextMenu={actions.openWorkspaceContextMenu}
        workspaceArtifacts={workspaceArtifacts}
        embedded
        allowSubagentPromotion={!readOnly}
        sessionID={sessionID}
        turnID={turnID}
        processSubagent={inProcess && isTool && (view.view.kind === "task" || tool === "task_resume")}
        compactMutation={inProcess && FILE_MUTATION_TOOL_NAMES.has(tool)}
        todoOverride={isTool && view.part.id === liveTodos?.partID ? liveTodos.todos : undefined}
      />
    </WorkspaceReferenceSourceContext>
  );
}

export function isStreamingPart(view: ThreadPartItem, status: string | undefined): boolean {
  if (view.type === "text") return isStreamingTextPart(view.part, status);
  if (view.type !== "reasoning") return false;
  const { time } = view.part;
  return status === "busy" && time !== undefined && time.end === undefined;
}

export function viewStatus(view: ThreadPartItem, scope: ProcessScope): ActivityStatus {
  if (view.type === "explored") return view.failed ? "error" : "completed";
  if (view.type === "terminal-activity") return view.status;
  if (view.type === "tool") return normalizeNodeStatus(toolEntryStatus(view)) ?? "completed";
  return view === scope.liveView ? "running" : "completed";
}

export function ViewRow({ view, scope }: { readonly view: ThreadPartItem; readonly scope: ProcessScope }) {
  const sources = sourcesOf([view], scope);
  const isText = view.type === "text";
  return (
    <ActivityContentRow
      status={viewStatus(view, scope)}
      headerMode="delegated"
      className={isText ? "turn-activity-narration-row" : undefined}
      data-public-narration={isText ? "true" : undefined}
      data-source-message-id={sources[0]}
      data-source-message-ids={sources.join(" ")}
    >
      <ViewContent view={view} scope={scope} inProcess />
    </ActivityContentRow>
  );
}

function GroupRow(props: {
  readonly views: readonly ThreadPartItem[];
  readonly scope: ProcessScope;
  readonly status?: ActivityStatus;
  readonly className?: string;
  readonly children: ReactNode;
}) {
  const { views, scope, status = "completed", className, children } = props;
  const sources = sourcesOf(views, scope);
  return (
    <ActivityContentRow
      status={status}
      headerMode="delegated"
      className={className}
      data-source-message-id={sources[0]}
      data-source-message-ids={sources.join(" ")}
    >
      {children}
    </ActivityContentRow>
  );
}

/** The row or rows of one step. */
export function ProcessItem({ item, scope }: { readonly item: ActivityItem; readonly scope: ProcessScope }) {
  const { surroundings, active, sourceMessageIDByPartID, turnID } = scope;
  const { directory, sessionID, actions, waitingToolReferences } = surroundings;
  if ("view" in item) return <ViewRow view={item.view} scope={scope} />;
  const { id, kind, views } = item;
  const viewRows = views.map((view) => <ViewRow key={view.id} view={view} scope={scope} />);
  switch (kind) {
    case "reasoning-group":
      return viewRows;
    case "internal-process":
      return (
        <GroupRow views={views} scope={scope} status={normalizeNodeStatus(combinedRoutineStatus(views)) ?? "completed"}>
          <InternalProcessDisclosure views={views}>{viewRows}</InternalProcessDisclosure>
        </GroupRow>
      );
    case "background-output":
      return (
        <GroupRow views={views} scope={scope} className="turn-background-output">
          <BackgroundOutputDisclosure views={views} active={active} sourceMessageIDByPartID={sourceMessageIDByPartID} />
        </GroupRow>
      );
    case "task-observation":
      return (
        <GroupRow views={views} scope={scope} className="turn-task-status-observation">
          <TaskStatusObservation views={views} />
        </GroupRow>
      );
    case "routine": {
      const partIDs = new Set(views.flatMap(partIDsOfItem));
      const images = scope.images.filter((image) => partIDs.has(image.sourcePartID));
      return (
        <GroupRow views={views} scope={scope} className="turn-routine-activity-group">
          <RoutineActivityGroup
            id={id}
            inline
            inspectable
            views={views}
            directory={directory}
            sessionID={sessionID}
            turnID={turnID}
            active={active}
            sourceMessageIDByPartID={sourceMessageIDByPartID}
            onWorkspacePreview={actions.previewWorkspaceTarget}
            waitingToolReferences={waitingToolReferences}
            supplementalRows={
              images.length > 0 && (
                <TurnImageArtifacts
                  artifacts={images}
                  directory={directory}
                  sourceMessageIDs={images.flatMap(
                    ({ sourcePartID }) => sourceMessageIDByPartID.get(sourcePartID) ?? [],
                  )}
                />
              )
            }
          />
        </GroupRow>
      );
    }
  }
}

/** The steps of a turn, one below the other. */
export function ProcessItems({
  items,
  scope,
  renderItem = (item) => <ProcessItem key={item.id} item={item} scope={scope} />,
}: {
  readonly items: readonly ActivityItem[];
  readonly scope: ProcessScope;
  readonly renderItem?: ((item: ActivityItem) => ReactNode) | undefined;
}) {
  const { surroundings, active, sourceMessageIDByPartID, turnID, liveView, thinkingLabel, liveTodos, images } = scope;
  const inputsOf = (views: readonly ThreadPartItem[]) => {
    const partIDs = new Set(views.flatMap(partIDsOfItem));
    return [
      surroundings,
      scope.status,
      liveView && views.includes(liveView),
      liveTodos && partIDs.has(liveTodos.partID) && liveTodos.fingerprint,
      ...images.filter(({ sourcePartID }) => partIDs.has(sourcePartID)).map(({ key }) => key),
    ];
  };
  return (
    <BatchedProcessItems
      items={items}
      renderItem={renderItem}
      inputsOf={inputsOf}
      directory={surroundings.directory}
      sessionID={surroundings.sessionID}
      turnID={turnID}
      active={active}
      sourceMessageIDByPartID={sourceMessageIDByPartID}
      onWorkspacePreview={surroundings.actions.previewWorkspaceTarget}
      waitingToolReferences={surroundings.waitingToolReferences}
      liveReasoningID={liveView?.type === "reasoning" ? liveView.id : undefined}
      thinkingLabel={thinkingLabel}
    />
  );
}
