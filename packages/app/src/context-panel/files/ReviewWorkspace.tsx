import { type KeyboardEvent, type ReactNode, useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import { buildChangedFileTree, type FileChangeEntry } from "../../thread/models/fileChanges";
import { SearchField } from "../../ui/Field";
import { nextListIndex } from "../../ui/List";
import { ReviewFileTree } from "./ReviewFileTree";
import "./ReviewWorkspace.module.css";

export interface ReviewWorkspaceProps {
  /** The files of the list, filtered. */
  readonly files: readonly FileChangeEntry[];
  /** All of them. */
  readonly rootFiles?: readonly FileChangeEntry[];
  readonly workspaceName: string;
  readonly workspaceDirectory?: string | undefined;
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

/** Arrows, Home and End lead through the rows of the tree. */
function moveTreeFocus(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="treeitem"]')];
  const current = rows.findIndex((row) => row.matches(":focus"));
  const next = current < 0 ? undefined : nextListIndex(event.key, current, rows.length);
  if (next === undefined) return;
  event.preventDefault();
  rows[next]?.focus();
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
  const hasActive = files.some(({ path }) => path === props.activePath);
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
        <div
          role="tree"
          className="review-tree"
          data-testid={props.treeTestID ?? "review-file-tree"}
          aria-label={translate("wb.review.workspaceFiles", { name: workspaceName, count: rootFiles.length })}
          // Without a selected row the tree itself takes the focus and hands it on.
          tabIndex={hasActive || nodes.length === 0 ? -1 : 0}
          onFocus={(event) => {
            if (event.target !== event.currentTarget) return;
            event.currentTarget.querySelector<HTMLElement>('[role="treeitem"]')?.focus();
          }}
          onKeyDown={moveTreeFocus}
        >
          <ReviewFileTree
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
            sessionID={props.sessionID}
          />
        </div>
      </aside>
      <div className="review-feed" data-review-scroll="">
        {children}
      </div>
    </div>
  );
}
