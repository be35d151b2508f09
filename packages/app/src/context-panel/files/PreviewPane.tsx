import { Maximize2, Minimize2 } from "lucide-react";
import { useEffect } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { filterChangedFiles } from "../../thread/models/fileChanges";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { Row } from "../../ui/List";
import { resolveDocumentFileKind } from "../../util/fileKinds";
import { pathBaseName } from "../../util/paths";
import { FilePreviewBody } from "../preview/FilePreviewBody";
import { isMarkdownPath, isRichPreviewFile } from "../preview/loader";
import type { MarkdownMode, ReadingOwner } from "../preview/records";
import { MarkdownModeToggle } from "../viewers/MarkdownModeToggle";
import { ReviewFileHeader } from "./ReviewFileHeader";
import { ReviewWorkspace } from "./ReviewWorkspace";
import { type PreviewPaneInput, usePreviewPane } from "./usePreviewPane";
import "./PreviewPane.css";

export interface PreviewPaneProps extends PreviewPaneInput {
  readonly readingOwner?: ReadingOwner | undefined;
  readonly emptyMessage?: string | undefined;
  /** Shows the file alone, or beside those that belong to it. */
  readonly hideFileList?: boolean;
  readonly fileBrowserVisible?: boolean;
  readonly onClose?: (() => void) | undefined;
  readonly expanded?: boolean;
  readonly onExpandedChange?: ((expanded: boolean) => void) | undefined;
  readonly onExplicitPreviewChange?: ((isExplicit: boolean) => void) | undefined;
  readonly markdownMode?: MarkdownMode;
  readonly onMarkdownModeChange?: ((mode: MarkdownMode) => void) | undefined;
}

type Layout = "pdf" | "document" | "single" | "browser" | "list";

/** One file, read-only, with what its kind needs around it. */
export function PreviewPane(props: PreviewPaneProps) {
  useLocale();
  const { hideFileList = false, expanded = false, markdownMode = "preview", onExpandedChange } = props;
  const { onMarkdownModeChange, onExplicitPreviewChange, fileBrowserVisible = true } = props;
  const pane = usePreviewPane(hideFileList ? props : { ...props, onOpenPreview: undefined });
  const { current, selection, active } = pane;
  const isExplicit = active !== undefined;
  useEffect(() => onExplicitPreviewChange?.(isExplicit), [onExplicitPreviewChange, isExplicit]);

  const path = current?.relativePath ?? "";
  const isMarkdown = isMarkdownPath(path);
  const toggleExpanded = () => onExpandedChange?.(!expanded);
  const body = current && selection && (
    <div className="preview-body" data-preview-kind={isMarkdown && markdownMode === "preview" ? "markdown" : undefined}>
      <FilePreviewBody
        entry={current}
        selection={selection}
        isCurrent={pane.isCurrent}
        invalidated={pane.invalidated}
        isMarkdown={isMarkdown}
        markdownMode={markdownMode}
        onWorkspacePreview={pane.followReference}
        onClose={props.onClose}
        expanded={expanded}
        onRestore={toggleExpanded}
        readingOwner={props.readingOwner}
      />
    </div>
  );
  const modeToggle = isMarkdown && onMarkdownModeChange && (
    <MarkdownModeToggle mode={markdownMode} onChange={onMarkdownModeChange} />
  );
  const titleLine = (
    <div className="preview-title">
      {current && <DocumentFileIcon name={path} variant="tree" />}
      <span className="grow cut" title={path}>
        {path}
      </span>
      {active && onExpandedChange && <ExpandToggle expanded={expanded} onToggle={toggleExpanded} />}
    </div>
  );
  const emptyNote = !current && <p className="preview-notice">{props.emptyMessage ?? translate("preview.empty")}</p>;

  const layout = chooseLayout(hideFileList, path, selection?.scope === "external");
  return (
    <div className="preview-pane" data-testid="preview-pane" data-expanded={expanded || undefined}>
      {layout === "pdf" && (
        <>
          {titleLine}
          {body}
        </>
      )}
      {layout === "document" && body}
      {layout === "single" && (
        <>
          <div className="preview-title">
            <DocumentFileIcon name={path} variant="tree" />
            <span className="grow cut" title={path}>
              {path}
            </span>
            {modeToggle}
            <span className="muted">{translate("wb.readOnly")}</span>
          </div>
          {body}
        </>
      )}
      {layout === "browser" && (
        <ReviewWorkspace
          files={filterChangedFiles(
            pane.existing.map(({ relativePath }) => ({ path: relativePath })),
            pane.query,
          )}
          workspaceName={pathBaseName(pane.directory)}
          workspaceDirectory={pane.directory}
          sessionID={props.sessionID}
          activePath={path}
          query={pane.query}
          onQueryChange={pane.setQuery}
          onSelect={(picked) => {
            const entry = pane.entries.find(({ relativePath }) => relativePath === picked);
            if (entry) pane.pick(entry);
          }}
          showDiffCounts={false}
          fileBrowserLabel={translate("wb.relatedFiles")}
          filterPlaceholder={translate("wb.filterFilesPlaceholder")}
          filterLabel={translate("wb.filterFiles")}
          fileBrowserVisible={fileBrowserVisible}
        >
          <div className="preview-main">
            {current && <ReviewFileHeader path={path} showFullPath trailing={modeToggle} />}
            {body}
            {emptyNote}
          </div>
        </ReviewWorkspace>
      )}
      {layout === "list" && (
        <>
          {active && titleLine}
          <div className="preview-list">
            {pane.entries.map((entry) => (
              <Row
                key={entry.relativePath}
                kind="tree-row"
                current={entry === current}
                onClick={() => pane.pick(entry)}
              >
                <DocumentFileIcon name={entry.relativePath} variant="tree" />
                <span className="grow cut">{entry.relativePath}</span>
              </Row>
            ))}
          </div>
          {emptyNote}
          {body}
        </>
      )}
    </div>
  );
}

/** By the name alone: the layout must not jump when the file has been read. */
function chooseLayout(hideFileList: boolean, path: string, isExternal: boolean): Layout {
  if (!hideFileList) return "list";
  if (/\.pdf$/i.test(path)) return "pdf";
  if (isRichPreviewFile(path)) return "document";
  return isExternal || resolveDocumentFileKind(path) === "image" ? "single" : "browser";
}

function ExpandToggle({ expanded, onToggle }: { readonly expanded: boolean; readonly onToggle: () => void }) {
  const label = translate(expanded ? "preview.restore" : "preview.expand");
  const Icon = expanded ? Minimize2 : Maximize2;
  return (
    <Button tone="quiet" size="s" icon pressed={expanded} aria-label={label} tip={label} onClick={onToggle}>
      <Icon className="i i-s" aria-hidden="true" />
    </Button>
  );
}
