import type { ToolPart } from "@ostrel/protocol/engine";
import type { ActivityItem } from "../../../activity/model/items";
import { ToolOutputRow } from "../../../activity/output/ToolOutput";
import { ActivityDisclosure } from "../../../activity/rows/ActivityDisclosure";
import { ActivityHistoryViewport } from "../../../activity/rows/ActivityHistoryViewport";
import { ActivityContentRow, ActivityTimeline } from "../../../activity/rows/ActivityRows";
import { translate } from "../../../i18n/translate";
import type { ThreadPartItem } from "../../../thread/models/displayItems";
import { describeDocToolOperation } from "../../../thread/models/docOperations";
import { normalizeToolName } from "../../../thread/models/toolFamilies";
import { partIDsOfItem } from "../../timeline/turnProjections";
import { TurnImageArtifacts } from "../base/artifacts";
import { type ProcessScope, sourcesOf, ViewRow, viewStatus } from "../base/ProcessItems";
import {
  type DocEntry,
  type DocRun,
  describeDocRun,
  docEntriesOfView,
  docEntryStatus,
  splitDocRuns,
} from "./docOperations";

/** It can still be read. */
const isAnsweredPlan = ({ tool, state }: ToolPart): boolean =>
  normalizeToolName(tool) === "plan_exit" && state.status === "completed";

/** One step of a turn, told as work on documents. */
export function DocItem({ item, scope }: { readonly item: ActivityItem; readonly scope: ProcessScope }) {
  const views = "view" in item ? [item.view] : item.views;
  const isWhole = (view: ThreadPartItem) =>
    item.kind === "reasoning-group" ||
    view.type === "text" ||
    view.type === "file" ||
    (view.type === "tool" && (view.view.kind === "todo" || isAnsweredPlan(view.part)));
  const operations = views.filter((view) => !isWhole(view));
  const entries = operations.flatMap((view) =>
    docEntriesOfView(view, viewStatus(view, scope), scope.surroundings.waitingToolReferences),
  );
  const sources = sourcesOf(operations, scope);
  return (
    <>
      {views.filter(isWhole).map((view) => (
        <ViewRow key={view.id} view={view} scope={scope} />
      ))}
      {item.kind === "routine" ? (
        splitDocRuns(entries).map((run) => (
          <DocRunRows key={run.entries[0]?.operation.id} run={run} views={operations} scope={scope} />
        ))
      ) : (
        <OperationRows entries={entries} sources={sources} />
      )}
    </>
  );
}

interface OperationRowsProps {
  readonly entries: readonly DocEntry[];
  readonly sources: readonly string[];
}

function OperationRows({ entries, sources }: OperationRowsProps) {
  return entries.map((entry) => {
    const { label, kind } = describeDocToolOperation(entry.operation);
    return (
      <ToolOutputRow
        key={entry.operation.id}
        part={entry.part}
        status={docEntryStatus(entry)}
        title={label}
        className={`doc-operation-row doc-operation-row--${kind}`}
        testId="doc-operation-row"
        sourceMessageIDs={sources}
        inspectable
      />
    );
  });
}

/** Work on the web, or with pictures, folds into one line. */
function DocRunRows(props: {
  readonly run: DocRun;
  readonly views: readonly ThreadPartItem[];
  readonly scope: ProcessScope;
}) {
  const { run, scope } = props;
  const { entries, isBrowser } = run;
  const partIDs = new Set(entries.map(({ operation }) => operation.id));
  const views = props.views.filter((view) => partIDsOfItem(view).some((id) => partIDs.has(id)));
  const sources = sourcesOf(views, scope);
  const images = scope.images.filter((image) => partIDs.has(image.sourcePartID));
  const rows = <OperationRows entries={entries} sources={sources} />;
  if (!isBrowser && images.length === 0) return rows;

  const { status, title, active } = describeDocRun(run);
  const key = isBrowser ? "conversation.browserOperations" : "conversation.fileOperations";
  return (
    <ActivityContentRow
      status={status}
      headerMode="delegated"
      className={isBrowser ? "doc-operation-group doc-operation-group--browser" : "doc-operation-group"}
      data-source-message-id={sources[0]}
      data-source-message-ids={sources.join(" ")}
    >
      <ActivityDisclosure
        status={status}
        title={title}
        titleLive={active}
        statusSlot={entries.length}
        className="doc-operation-disclosure"
        toggleTestId="doc-operation-group-toggle"
        autoOpenPolicy="critical-only"
        showChevron
        detailClassName="doc-operation-group-detail"
        detailTestId="doc-operation-group-detail"
        aria-label={translate(key, { label: title, n: entries.length })}
      >
        <ActivityHistoryViewport testId="doc-operation-group-viewport" label={title} followLatest={active}>
          <ActivityTimeline variant="flat" aria-label={title}>
            {rows}
            <TurnImageArtifacts
              artifacts={images}
              directory={scope.surroundings.directory}
              sourceMessageIDs={sources}
            />
          </ActivityTimeline>
        </ActivityHistoryViewport>
      </ActivityDisclosure>
    </ActivityContentRow>
  );
}
