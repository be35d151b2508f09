import type { ToolPart } from "@ostrel/protocol/engine";
import { FileText, Globe, Pencil, Search, Shapes, SquareTerminal } from "lucide-react";
import {
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { onFocusBackgroundTask, peekFocusedBackgroundTask } from "../../state/paneRequests";
import type { ExploredGroup, ThreadPartItem } from "../../thread/models/displayItems";
import { toolFields } from "../../thread/models/records";
import { redactKeyValueSecrets } from "../../thread/models/redaction";
import { readToolTargetPath } from "../../thread/models/references";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";
import { type ActivityFamily, buildRoutineGroups, isBrowserTool } from "../../thread/models/toolFamilies";
import { describeToolInterruption, resolveToolStatus } from "../../thread/models/toolStatus";
import { useLatest } from "../../ui/hooks";
import { useKeyed } from "../../ui/useKeyed";
import { resolveDocumentFileKind } from "../../util/fileKinds";
import { shownRowText } from "../model/actionWords";
import { isUnsuccessfulExit } from "../model/commandRow";
import {
  type ActivityItem,
  batchProcessItems,
  collectMessageIDs,
  flattenViewParts,
  viewsOfItem,
  viewToolParts,
} from "../model/items";
import { combinedOutputCoverage } from "../model/outputCoverage";
import { combinedViewsStatus, type RoutineCall, routineCalls, routineViewStatus } from "../model/routineRows";
import { type ActivityStatus, activityStatusLabel, type DisclosurePolicy, isLiveActivityStatus } from "../model/status";
import { collectToolActivity, describeFinishedEdits, summarizeToolActivity } from "../model/wording";
import { ToolOutputSummary } from "../output/ToolOutput";
import { ActivityDisclosure } from "../rows/ActivityDisclosure";
import { ActivityHistoryViewport } from "../rows/ActivityHistoryViewport";
import { ActivityContentRow, ActivityPayload, ActivityTimeline } from "../rows/ActivityRows";
import { DisclosureBeforeToggleContext } from "../rows/contexts";
import { hasContent } from "../rows/RowParts";
import { ExploredCardRow, RoutineViewRows } from "./RoutineRows";
import type { PreviewCallback } from "./RoutineRowTitle";

interface GroupScope {
  readonly directory: string;
  readonly sessionID?: string | undefined;
  readonly turnID?: string | undefined;
  readonly active?: boolean | undefined;
  readonly sourceMessageIDByPartID?: ReadonlyMap<string, string> | undefined;
  readonly onWorkspacePreview?: PreviewCallback | undefined;
  readonly waitingToolReferences?: ReadonlySet<string> | undefined;
  /** What the agent thinks right now. */
  readonly thinkingLabel?: string | undefined;
}

export interface RoutineActivityGroupProps extends GroupScope {
  readonly id: string;
  readonly views: readonly ThreadPartItem[];
  /** Stand below the group's own rows. */
  readonly supplementalRows?: ReactNode;
  readonly inspectable?: boolean | undefined;
  /** Only the rows, without a line above them. */
  readonly inline?: boolean | undefined;
  /** Stand in place of the group's own rows. */
  readonly children?: ReactNode;
  /** A run of steps of all kinds. */
  readonly batch?: boolean | undefined;
  /** The rows already stand below a line that titles them. */
  readonly titled?: boolean | undefined;
}

const FAMILY_ICONS: Partial<Record<ActivityFamily, ReactElement>> = {
  files: <FileText className="i" />,
  search: <Search className="i" />,
  web: <Globe className="i" />,
  edits: <Pencil className="i" />,
  terminal: <SquareTerminal className="i" />,
};

function groupIcon(views: readonly ThreadPartItem[], id: string): ReactElement {
  const isBrowserOnly = views.every((view) => {
    if (view.type === "explored") return view.parts.every(({ tool }) => isBrowserTool(tool));
    return view.type === "tool" && isBrowserTool(view.part.tool);
  });
  if (views.length > 0 && isBrowserOnly) return <Globe className="i" />;
  const families = new Set(buildRoutineGroups(views, id).map(({ family }) => family));
  const [family = "other"] = families;
  const icon = families.size === 1 ? FAMILY_ICONS[family] : undefined;
  return icon ?? <Shapes className="i" />;
}

function countCalls(views: readonly ThreadPartItem[]): number {
  return views.reduce((sum, view) => {
    if (view.type === "terminal-activity") return sum + view.items.length;
    return sum + (view.type === "explored" ? view.parts.length : 1);
  }, 0);
}

/** Names a call that is alone, or what several did alike, such as reads of one file. Others are counted. */
function commonTitle([first, ...others]: readonly RoutineCall[]): string | undefined {
  const title = first && shownRowText(first.row);
  return others.every(({ row }) => row.target && shownRowText(row) === title) ? title : undefined;
}

/** Its picture stands below it, and would go when the next call joins them behind one line. */
function showsPicture(part: ToolPart): boolean {
  return isBrowserTool(part.tool) || resolveDocumentFileKind(readToolTargetPath(part) ?? "") === "image";
}

interface GroupModel {
  readonly status: ActivityStatus;
  readonly title: string;
  readonly isTitleLive: boolean;
  readonly count: number;
  /** Only commands failed, and they ran and ended with a failure code. */
  readonly exitOnly: boolean;
}

function routineGroupModel(props: RoutineActivityGroupProps): GroupModel {
  const { views, active = true, thinkingLabel, inspectable = false } = props;
  const parts = flattenViewParts(views);
  const calls = routineCalls(views, props.directory, active, props.waitingToolReferences);
  const isWaiting = calls.some((call) => call.status === "waiting-approval");
  const running = calls.filter((call) => isLiveActivityStatus(call.status));
  const newest = running.at(-1);
  const combined = combinedViewsStatus(views, active);
  const failed = parts.filter((part) => resolveToolStatus(part) === "error");
  const exitOnly = failed.length > 0 && failed.every(isUnsuccessfulExit);
  const thinks = thinkingLabel !== undefined && active;
  // The failure code of a command doesn't hide what goes on after it.
  const present = isWaiting ? "waiting-approval" : thinks ? "running" : newest?.status;
  const status = combined === "error" && !exitOnly ? combined : (present ?? combined);
  const liveTitle =
    inspectable && running.length > 1
      ? translate("conversation.tool.parallel", { n: running.length })
      : newest && shownRowText(newest.row);
  const count = props.batch ? parts.length : countCalls(views);
  const fallback = () =>
    translate("conversation.tool.operations", {
      title: status === "completed" ? translate("conversation.group.general.done") : activityStatusLabel(status),
      n: count,
    });
  return {
    status,
    title:
      liveTitle ??
      // The card with the waiting call stands below the group, so the title names the edits before that call.
      (isWaiting ? describeFinishedEdits(views) || translate("conversation.waitingApproval") : thinkingLabel) ??
      commonTitle(calls) ??
      summarizeToolActivity(collectToolActivity(views, props.directory, active)) ??
      fallback(),
    isTitleLive: liveTitle !== undefined || thinkingLabel !== undefined,
    count,
    exitOnly,
  };
}

/** What the newest running command has just written. */
function lastOutputLine(views: readonly ThreadPartItem[]): string | undefined {
  const items = views.flatMap((view) => (view.type === "terminal-activity" ? view.items : []));
  const running = items.findLast(({ view }) => view.kind === "tool" && view.status === "running");
  return running?.view.kind === "tool" ? running.view.preview : undefined;
}

/** A task's card exists only in an open group: when somebody asks to see the task, its group opens. */
function useGroupPolicy(views: readonly ThreadPartItem[]) {
  const [policy, setPolicy] = useState<DisclosurePolicy>("auto");
  const latest = useLatest(views);
  useEffect(() => {
    const openFor = (taskID: string | undefined) => {
      const launches = (part: ToolPart) => backgroundTaskLaunchFromToolPart(part)?.taskId === taskID;
      if (taskID !== undefined && flattenViewParts(latest.current).some(launches)) setPolicy("user-open");
    };
    openFor(peekFocusedBackgroundTask());
    return onFocusBackgroundTask(openFor);
  }, [latest]);
  return { disclosurePolicy: policy, onDisclosurePolicyChange: setPolicy };
}

/** Routine calls behind one line, which says what goes on, or what was done. */
export function RoutineActivityGroup(props: RoutineActivityGroupProps) {
  const { id, views, batch = false, thinkingLabel, children } = props;
  useLocale();
  const policy = useGroupPolicy(views);
  const beforeToggle = useContext(DisclosureBeforeToggleContext);
  const parts = flattenViewParts(views);
  const isAlone = batch && views.length === 1 && parts.length === 1 && !parts.some(showsPicture);
  /** While a row is open, nothing comes above it or hides it: calls that follow stand below. */
  const [hasOpenRow, setHasOpenRow] = useState(false);
  const isHeadless = isAlone || hasOpenRow || props.titled === true;
  const list = useRef<HTMLOListElement>(null);
  const [, lookAgain] = useReducer((count: number) => count + 1, 0);
  // The page tells: open rows may also go by themselves, or with the one that they stand in.
  useLayoutEffect(() => setHasOpenRow(isHeadless && Boolean(list.current?.querySelector("[aria-expanded='true']"))));
  const beforeRowToggle = (toggle: HTMLElement) => {
    beforeToggle?.(toggle);
    lookAgain();
  };
  const rows = (
    <>
      {hasContent(children)
        ? children
        : views.map((view, index) => (
            <RoutineViewRows
              // biome-ignore lint/suspicious/noArrayIndexKey: an engine may use an id twice
              key={`${id}:${view.id}:${index}`}
              view={view}
              directory={props.directory}
              active={props.active}
              sessionID={props.sessionID}
              turnID={props.turnID}
              sourceMessageIDByPartID={props.sourceMessageIDByPartID}
              onWorkspacePreview={props.onWorkspacePreview}
              waitingToolReferences={props.waitingToolReferences}
              inspectable={props.inspectable}
            />
          ))}
      {props.supplementalRows}
    </>
  );
  if (props.inline) return <ActivityTimeline variant="flat">{rows}</ActivityTimeline>;
  if (batch && parts.length === 0) {
    return (
      <div className="process-thinking-summary" data-testid="process-thinking-summary">
        {thinkingLabel ?? translate("reasoning.done")}
      </div>
    );
  }

  const { status, title, isTitleLive, count, exitOnly } = routineGroupModel(props);
  const coverage = combinedOutputCoverage(parts);
  const isUnknown = views.some(
    (view) =>
      view.type === "terminal-activity" &&
      view.items.some(({ part }) => describeToolInterruption(part)?.outcome === "unknown"),
  );
  const preview = isLiveActivityStatus(status) ? lastOutputLine(views) : undefined;
  const iconViews = batch ? views.filter(({ type }) => type !== "reasoning") : views;
  return (
    <ActivityDisclosure
      status={status}
      title={title}
      subtitle={
        (isUnknown || preview || coverage?.omitted) && (
          <>
            {preview && <span className="terminal-preview">{redactKeyValueSecrets(preview)}</span>}
            {isUnknown && (
              <span className="terminal-verify-first" role="alert">
                {translate("conversation.tool.verifyFirst")}
              </span>
            )}
            {coverage?.omitted && <ToolOutputSummary coverage={coverage} />}
          </>
        )
      }
      testId={batch ? "turn-tool-batch" : undefined}
      toggleTestId="unified-routine-activity-toggle"
      detailTestId="unified-routine-activity-detail"
      autoOpenPolicy={batch || exitOnly ? "manual" : "critical-only"}
      titleLive={isTitleLive}
      titleLiveText={title}
      leadingIcon={groupIcon(iconViews, id)}
      showChevron
      headless={isHeadless}
      aria-label={translate("conversation.tool.operations", { title, n: count })}
      className={exitOnly ? "terminal-exit" : undefined}
      {...policy}
    >
      <ActivityHistoryViewport
        testId={batch ? "turn-tool-batch-viewport" : "unified-routine-activity-viewport"}
        label={title}
        followLatest={isLiveActivityStatus(status) || status === "waiting-approval"}
      >
        <DisclosureBeforeToggleContext value={beforeRowToggle}>
          <ActivityTimeline ref={list} variant="flat" aria-label={title}>
            {rows}
          </ActivityTimeline>
        </DisclosureBeforeToggleContext>
      </ActivityHistoryViewport>
    </ActivityDisclosure>
  );
}

export interface BatchedProcessItemsProps extends GroupScope {
  readonly items: readonly ActivityItem[];
  readonly renderItem: (item: ActivityItem) => ReactNode;
  /** What `renderItem` shows of these views beside their parts: steps render again only when one of both changes. */
  readonly inputsOf: (views: readonly ThreadPartItem[]) => readonly unknown[];
  /** The thought that is being written. */
  readonly liveReasoningID?: string | undefined;
}

interface StepProps {
  readonly inputs: readonly unknown[];
  readonly render: () => ReactNode;
}

/** A turn has hundreds of steps, and only the last ones change. */
function Step({ inputs, render }: StepProps) {
  return useKeyed(inputs, render);
}

/** What changes while a part grows: the part itself stays the same object. */
function contentOfView(view: ThreadPartItem): readonly unknown[] {
  if (view.type === "text" || view.type === "reasoning") return [view.id, view.part.text, view.part.time?.end];
  return [view.id, ...("part" in view ? [view.part] : viewToolParts(view))];
}

const TITLED_KINDS: ReadonlySet<ActivityItem["kind"] | undefined> = new Set([
  "background-output",
  "task-observation",
  "internal-process",
]);

/** The steps of a turn; calls in a row fold into one line. */
export function BatchedProcessItems(props: BatchedProcessItemsProps) {
  const { items, renderItem, inputsOf, liveReasoningID, thinkingLabel: thought, ...group } = props;
  // Which message a part belongs to never changes.
  const { sourceMessageIDByPartID: _, ...changing } = group;
  const scope = [useLocale(), ...Object.values(changing)];
  const renderStep = (item: ActivityItem) => {
    const views = viewsOfItem(item);
    const inputs = [item.kind, ...scope, ...views.flatMap(contentOfView), ...inputsOf(views)];
    return <Step key={item.id} inputs={inputs} render={() => renderItem(item)} />;
  };
  return batchProcessItems(items).map((entry) => {
    if (entry.kind === "entry") return renderStep(entry.item);
    const { id, views } = entry;
    const thinksHere = group.active !== false && views.some((view) => view.id === liveReasoningID);
    const thinkingLabel = thinksHere ? thought : undefined;
    const kinds = entry.items.map(({ kind }) => kind);
    const renderBatch = () => {
      const sources = [...collectMessageIDs(views)];
      return (
        <ActivityContentRow
          status="completed"
          headerMode="delegated"
          data-source-message-id={sources[0]}
          data-source-message-ids={sources.join(" ")}
        >
          <RoutineActivityGroup
            id={id}
            views={views}
            {...group}
            inspectable
            batch
            titled={kinds.length === 1 && TITLED_KINDS.has(kinds[0])}
            thinkingLabel={thinkingLabel}
          >
            {entry.items.map(renderStep)}
          </RoutineActivityGroup>
        </ActivityContentRow>
      );
    };
    const inputs = [thinkingLabel, ...kinds, ...scope, ...views.flatMap(contentOfView), ...inputsOf(views)];
    return <Step key={id} inputs={inputs} render={renderBatch} />;
  });
}

// Looking around, outside a turn's steps

function exploredTitle(view: ExploredGroup, directory: string): string | undefined {
  const inputs = view.parts.map((part) => toolFields(part).input);
  const patterns = new Set(inputs.map(({ pattern }) => pattern));
  const [pattern] = patterns;
  if (patterns.size !== 1 || typeof pattern !== "string") {
    return summarizeToolActivity(collectToolActivity([view], directory, false));
  }
  const places = new Set(inputs.map(({ path, filePath }) => path ?? filePath ?? ""));
  return translate("conversation.tool.searchLocations", { pattern, n: places.size });
}

export function ExploredCard({ view, directory }: { readonly view: ExploredGroup; readonly directory: string }) {
  useLocale();
  const status = routineViewStatus(view, false);
  const title = exploredTitle(view, directory);
  return (
    <div data-testid="explored-card">
      <ActivityDisclosure
        status={status}
        title={title}
        aria-label={title}
        leadingIcon={<Search className="i" />}
        autoOpenPolicy="critical-only"
      >
        <ActivityPayload error={status === "error"}>
          <ActivityTimeline aria-label={title}>
            {view.parts.map((part) => (
              <ExploredCardRow key={part.id} part={part} directory={directory} />
            ))}
          </ActivityTimeline>
        </ActivityPayload>
      </ActivityDisclosure>
    </div>
  );
}
