import { X } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntimeBoot } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { isOutputPopoverOpen } from "../../state/paneRequests";
import { useWorkspaceChangeSummary } from "../../thread/changes/useWorkspaceChangeSummary";
import { normalizeLink } from "../../thread/models/outputs/answerLinks";
import { Button } from "../../ui/Button";
import { ImageLightbox } from "../../ui/ImageLightbox";
import { bumpPerformanceAuditCount } from "../../util/audit";
import { BrowserPages } from "./BrowserPages";
import { type BrowserActivityItem, useBrowserActivity } from "./browserActivity";
import { Documents, useSessionDocuments } from "./Documents";
import "./OutputPopover.css";
import { Repository } from "./Repository";
import { useRunningWork } from "./runningWork";
import { SourceFiles } from "./SourceFiles";
import { useSessionOutputs } from "./useSessionOutputs";
import { ProcessSection, SubagentSections, WorkflowSection } from "./WorkSections";

export interface OutputPopoverProps {
  readonly open: boolean;
  /** The summary has its own room beside the conversation; else it lies over it. */
  readonly beside: boolean;
  readonly sessionID: string | undefined;
  readonly mode: WorkspaceMode;
  /** Opens the panel at the right. */
  readonly onOpenDock: () => void;
  readonly onOpenPane: (pane: "files" | "tasks") => void;
  readonly onClose: () => void;
}

/** What one conversation has produced, and what still runs for it. */
export function OutputPopover({ open, beside, sessionID, ...rest }: OutputPopoverProps) {
  useLocale();
  const { directory } = useRuntimeBoot();
  const isOpen = isOutputPopoverOpen(sessionID, open);
  const activity = useBrowserActivity(sessionID);
  return (
    <section
      id="ostrel-output-popover"
      className="output-popover floating"
      aria-label={translate("wb.output")}
      hidden={!isOpen}
      data-beside={beside || undefined}
      data-testid="output-popover"
    >
      {isOpen && sessionID && (
        <OutputSummary key={`${directory}\n${sessionID}`} sessionID={sessionID} activity={activity} {...rest} />
      )}
    </section>
  );
}

interface OutputSummaryProps extends Omit<OutputPopoverProps, "open" | "beside" | "sessionID"> {
  readonly sessionID: string;
  readonly activity: readonly BrowserActivityItem[];
}

function OutputSummary(props: OutputSummaryProps) {
  const { sessionID, mode, activity, onOpenDock, onOpenPane, onClose } = props;
  const { directory } = useRuntimeBoot();
  useEffect(() => bumpPerformanceAuditCount("contextSummaryRendersBySession", sessionID));
  const [image, setImage] = useState<{ readonly url: string; readonly name: string }>();

  // What was asked for before the summary was closed, or another conversation was opened, isn't wanted any more.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  const watch = useCallback(() => () => isShown.current, []);

  const { summary, isReady, hasFailed, markers } = useSessionOutputs(directory, sessionID);
  const documents = useSessionDocuments(`${directory}\n${sessionID}`, summary, mode);
  const work = useRunningWork(directory, sessionID, summary, markers);
  const changes = useWorkspaceChangeSummary();
  const shownPages = new Set([
    ...documents.previews.map(({ previewURL }) => normalizeLink(previewURL)),
    ...activity.flatMap(({ url }) => (url ? normalizeLink(url) : [])),
  ]);
  const references = summary.references.filter(({ url }) => !shownPages.has(normalizeLink(url)));

  const hasPages = activity.length + references.length > 0;
  const isEmpty =
    documents.count === 0 &&
    !hasPages &&
    !changes &&
    summary.sourceFiles.length === 0 &&
    work.workflows.length + work.processes.length + work.subagents.length + work.backgroundCount === 0;
  const openTasks = () => onOpenPane("tasks");
  return (
    <>
      <header>
        <h2 className="grow">{translate("conversation.output.summary")}</h2>
        <Button
          icon
          tone="quiet"
          size="s"
          aria-label={translate("conversation.output.collapse")}
          tip={translate("conversation.output.collapseTop")}
          onClick={onClose}
        >
          <X className="i" aria-hidden="true" />
        </Button>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is scrolled with the keys */}
      <section className="output-list" aria-label={translate("conversation.output.list")} tabIndex={0}>
        {documents.count > 0 && (
          <Documents
            documents={documents}
            directory={directory}
            sessionID={sessionID}
            onOpenDock={onOpenDock}
            onOpenFiles={() => onOpenPane("files")}
          />
        )}
        {isEmpty && <EmptySummary isLoading={!isReady || documents.isChecking} hasFailed={!isReady && hasFailed} />}
        <WorkflowSection work={work} />
        <ProcessSection work={work} mode={mode} onOpenTasks={openTasks} />
        <Repository sessionID={sessionID} changes={changes} />
        <SubagentSections work={work} onOpenDock={onOpenDock} onOpenTasks={openTasks} />
        {hasPages && <BrowserPages activity={activity} references={references} onOpenDock={onOpenDock} />}
        {summary.sourceFiles.length > 0 && (
          <SourceFiles
            directory={directory}
            sessionID={sessionID}
            files={summary.sourceFiles}
            watch={watch}
            onOpenDock={onOpenDock}
            onShowImage={(url, name) => setImage({ url, name })}
          />
        )}
      </section>
      {image && <ImageLightbox src={image.url} name={image.name} onClose={() => setImage(undefined)} />}
    </>
  );
}

function EmptySummary({ isLoading, hasFailed }: { readonly isLoading: boolean; readonly hasFailed: boolean }) {
  if (hasFailed) {
    return (
      <p role="alert" className="output-empty">
        {translate("conversation.output.loadError")}
      </p>
    );
  }
  return (
    <p role="status" className="output-empty">
      {translate(isLoading ? "conversation.output.loading" : "conversation.output.empty")}
    </p>
  );
}
