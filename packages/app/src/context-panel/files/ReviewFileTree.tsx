import { Check as CheckIcon, ChevronRight } from "lucide-react";
import { type DragEvent, type KeyboardEvent, type MouseEvent, memo } from "react";
import { writeWorkspaceFileDragData } from "../../composer/files/workspaceFiles";
import { translate } from "../../i18n/translate";
import type { ChangedDirectoryNode, ChangedFileNode, ChangedFileTreeNode } from "../../thread/models/fileChanges";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { isComposingKey } from "../../ui/layers";
import { changeLetter, changeStatusLabel } from "./changeStatus";
import { showFileMenuWithAddToChat, workspaceFileRecord } from "./fileMenu";
import "../../ui/Choice.module.css";
import "../../ui/List.module.css";
import "./ReviewWorkspace.module.css";

export interface ReviewFileTreeProps {
  readonly nodes: readonly ChangedFileTreeNode[];
  readonly activePath: string | undefined;
  readonly checked?: ReadonlySet<string> | undefined;
  /** While a filter is set every folder is open. */
  readonly queryActive: boolean;
  readonly collapsed: ReadonlySet<string>;
  readonly onToggleDirectory: (path: string) => void;
  readonly onSelect: (path: string) => void;
  readonly onToggleChecked?: ((path: string) => void) | undefined;
  readonly showDiffCounts?: boolean;
  readonly fileTestID: string;
  /** Files can be dragged into the composer and have a menu. */
  readonly workspaceDirectory?: string | undefined;
  readonly sessionID?: string | undefined;
  readonly depth?: number;
}

const SPLIT_NAME_CHARS = 20;

/** A long name loses its middle: its end tells the files apart. */
export function MiddleTruncatedLabel({ name }: { readonly name: string }) {
  if (name.length < SPLIT_NAME_CHARS) {
    return (
      <span className="tree-name" title={name}>
        {name}
      </span>
    );
  }
  const middle = Math.ceil(name.length / 2);
  return (
    <span className="tree-name" title={name}>
      <span className="tree-name-start">{name.slice(0, middle)}</span>
      <span>{name.slice(middle)}</span>
    </span>
  );
}

/** A folder with a single entry shares the row of that entry. */
function joinSingleEntries(node: ChangedFileTreeNode): { readonly node: ChangedFileTreeNode; readonly label: string } {
  let shown = node;
  let label = node.name;
  while (shown.type === "directory" && shown.children.length === 1 && shown.children[0]) {
    shown = shown.children[0];
    label += `/${shown.name}`;
  }
  return { node: shown, label };
}

export function ReviewFileTree(props: ReviewFileTreeProps) {
  const { nodes, collapsed, queryActive, depth = 0 } = props;
  return nodes.map((given) => {
    const { node, label } = joinSingleEntries(given);
    if (node.type === "file") return <FileRow key={node.path} {...props} node={node} label={label} depth={depth} />;
    const isOpen = queryActive || !collapsed.has(node.path);
    return [
      <DirectoryRow key={`${node.path}/`} {...props} node={node} label={label} depth={depth} isOpen={isOpen} />,
      isOpen && <ReviewFileTree key={node.path} {...props} nodes={node.children} depth={depth + 1} />,
    ];
  });
}

function DirectoryRow(
  props: ReviewFileTreeProps & {
    readonly node: ChangedDirectoryNode;
    readonly label: string;
    readonly depth: number;
    readonly isOpen: boolean;
  },
) {
  const { node, label, depth, isOpen, showDiffCounts = true, queryActive, onToggleDirectory } = props;
  const toggle = () => {
    if (!queryActive) onToggleDirectory(node.path);
  };
  return (
    <div
      role="treeitem"
      className="tree-row"
      tabIndex={-1}
      aria-level={depth + 1}
      aria-expanded={isOpen}
      aria-selected={false}
      data-tree-directory={node.path}
      style={{ "--depth": depth }}
      onClick={toggle}
      onKeyDown={(event) => {
        if (isComposingKey(event.nativeEvent)) return;
        const wants = event.key === "ArrowRight" ? !isOpen : event.key === "ArrowLeft" ? isOpen : isPress(event);
        if (!wants) return;
        event.preventDefault();
        event.stopPropagation();
        toggle();
      }}
    >
      <ChevronRight className="i i-s chev" aria-hidden="true" />
      <span className="grow cut" title={label}>
        {label}
      </span>
      {showDiffCounts && node.status && (
        <span className={`change-dot ${node.status}`} role="img" aria-label={changeStatusLabel(node.status)} />
      )}
    </div>
  );
}

function isPress({ key }: KeyboardEvent): boolean {
  return key === "Enter" || key === " ";
}

const FileRow = memo(function FileRow(
  props: ReviewFileTreeProps & { readonly node: ChangedFileNode; readonly label: string; readonly depth: number },
) {
  const { node, label, depth, activePath, checked, onSelect, onToggleChecked, showDiffCounts = true } = props;
  const { fileTestID, workspaceDirectory, sessionID } = props;
  const { path, status } = node;
  const isActive = path === activePath;
  const isChecked = checked?.has(path);
  const record = workspaceDirectory ? workspaceFileRecord(workspaceDirectory, path) : undefined;
  const drag = record && {
    draggable: true,
    onDragStart: (event: DragEvent) => writeWorkspaceFileDragData(event.dataTransfer, record),
    onContextMenu: (event: MouseEvent) => {
      event.preventDefault();
      void showFileMenuWithAddToChat({ directory: workspaceDirectory ?? "", sessionID, file: record });
    },
  };
  return (
    <div
      role="treeitem"
      className="tree-row"
      data-testid={fileTestID}
      data-tree-file={path}
      tabIndex={isActive ? 0 : -1}
      aria-level={depth + 1}
      aria-selected={isActive}
      aria-current={isActive || undefined}
      aria-checked={isChecked}
      aria-label={path}
      style={{ "--depth": depth }}
      onClick={() => onSelect(path)}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || isComposingKey(event.nativeEvent) || !isPress(event)) return;
        event.preventDefault();
        if (event.key === " " && onToggleChecked) onToggleChecked(path);
        else onSelect(path);
      }}
      {...drag}
    >
      {checked && onToggleChecked && (
        <button
          type="button"
          className="check"
          tabIndex={-1}
          aria-pressed={isChecked}
          aria-label={translate("git.toggleFile", { path })}
          onClick={(event) => {
            event.stopPropagation();
            onToggleChecked(path);
          }}
        >
          <CheckIcon className="i" aria-hidden="true" />
        </button>
      )}
      <DocumentFileIcon name={path} variant="tree" />
      <span className="grow cut">
        <MiddleTruncatedLabel name={label} />
      </span>
      {showDiffCounts && status && (
        <span className={`change ${status}`} role="img" aria-label={changeStatusLabel(status)}>
          {changeLetter(status)}
        </span>
      )}
    </div>
  );
});
