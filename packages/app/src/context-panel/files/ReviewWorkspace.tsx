import { type ReactNode, useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import { buildChangedFileTree, type FileChangeEntry } from "../../thread/models/fileChanges";
import { SearchField } from "../../ui/Field";
import { ReviewFileTree } from "./ReviewFileTree";
import "./ReviewWorkspace.css";

export interface ReviewWorkspaceProps {
  /** The files of the list, filtered. */
  readonly files: readonly FileChangeEntry[];
  /** All of them. */
  readonly rootFiles?: readonly FileChangeEntry[];
  readonly workspaceName: string;
  readonly workspaceDirectory?: string | undefined;
  /** The workspace of the composer that takes files, when they are listed from a folder above it. */
  readonly composerDirectory?: string | undefined;
  readonly sessionID?: string | undefined;
  readonly activePath: string | undefined;
  readonly query: string;
  readonly checked?: ReadonlySet<string>;
  readonly onQueryChange: (query: string) => void;
  readonly onSelect: (path: string) => void;
  readonly onToggleChecked?: (path: string) => void;
  readonly showDiffCounts?: boolean;
  readonly fileBrowserLabel?: string;
  readonly filterPlaceholder?: string;
  readonly filterLabel?: string;
  readonly filterTestID?: string;
  readonly treeTestID?: string;
  readonly fileTestID?: string;
  readonly fileBrowserVisible?: boolean;
  readonly children: ReactNode;
}

/** Files beside what they hold: the list with its filter, and the area that scrolls. */
export function ReviewWorkspace(props: ReviewWorkspaceProps) {
  const { files, rootFiles = files, workspaceName, query, onQueryChange, children } = props;
  const { fileBrowserLabel = translate("wb.review.files"), fileBrowserVisible = true } = props;
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const nodes = useMemo(() => buildChangedFileTree(files), [files]);
  const toggleDirectory = (path: string) =>
    setCollapsed((last) => {
      const next = new Set(last);
      if (!next.delete(path)) next.add(path);
      return next;
    });
  return (
    <div className="review-body">
      <aside
        className="review-files"
        aria-label={`${fileBrowserLabel} · ${workspaceName}`}
        hidden={!fileBrowserVisible}
        inert={!fileBrowserVisible}
      >
        <SearchField
          label={props.filterLabel ?? translate("wb.review.filter")}
          placeholder={props.filterPlaceholder ?? translate("wb.filterFilesPlaceholder")}
          data-testid={props.filterTestID ?? "review-file-filter"}
          value={query}
          onChange={(event) => onQueryChange(event.currentTarget.value)}
        />
        <ReviewFileTree
          label={translate("wb.review.workspaceFiles", { name: workspaceName, count: rootFiles.length })}
          testID={props.treeTestID ?? "review-file-tree"}
          nodes={nodes}
          activePath={props.activePath}
          checked={props.checked}
          queryActive={query.trim() !== ""}
          collapsed={collapsed}
          onToggleDirectory={toggleDirectory}
          onSelect={props.onSelect}
          onToggleChecked={props.onToggleChecked}
          showDiffCounts={props.showDiffCounts ?? true}
          fileTestID={props.fileTestID ?? "review-tree-file"}
          workspaceDirectory={props.workspaceDirectory}
          composerDirectory={props.composerDirectory ?? props.workspaceDirectory}
          sessionID={props.sessionID}
        />
      </aside>
      <div className="review-feed" data-review-scroll="">
        {children}
      </div>
    </div>
  );
}
