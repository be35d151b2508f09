import { Check as CheckIcon, ChevronRight } from "lucide-react";
import {
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { writeWorkspaceFileDragData } from "../../composer/files/workspaceFiles";
import { translate } from "../../i18n/translate";
import type { ChangedDirectoryNode, ChangedFileNode, ChangedFileTreeNode } from "../../thread/models/fileChanges";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { nextListIndex } from "../../ui/List";
import { isComposingKey } from "../../ui/layers";
import { changeLetter, changeStatusLabel } from "./changeStatus";
import { showFileMenuWithAddToChat, workspaceFileRecord } from "./fileMenu";
import { ROW_PX, useRowWindow } from "./useRowWindow";
import "../../ui/Choice.css";
import "../../ui/List.css";
import "./ReviewWorkspace.css";

export interface ReviewFileTreeProps {
  readonly label: string;
  readonly testID: string;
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
  readonly composerDirectory?: string | undefined;
  readonly sessionID?: string | undefined;
}

/** Names that fit without being cut. Chinese letters are twice as wide. */
const SHORT_NAME = /^[^\u2e80-\uffff]{0,19}$/;
/**
 * The room for the end of a name, in narrow letters. A longer end would be cut itself, and the end tells the files
 * apart.
 */
const END_ROOM = 12;
const FIRST_WIDE_LETTER = 0x2e80;
const ASCII = /^[ -~]*$/;
/** Made at its first use: it takes half a frame, and most names need none. */
let letters: Intl.Segmenter | undefined;

/** Where the end of a long name begins: at most half of it, and never inside a character such as an emoji. */
function startOfEnd(name: string): number {
  if (ASCII.test(name)) return Math.max(Math.ceil(name.length / 2), name.length - END_ROOM);
  letters ??= new Intl.Segmenter();
  let start = name.length;
  let room = END_ROOM;
  for (const { segment, index } of [...letters.segment(name)].reverse()) {
    room -= segment.charCodeAt(0) < FIRST_WIDE_LETTER ? 1 : 2;
    if (room < 0 || index < name.length / 2) break;
    start = index;
  }
  return start;
}

/** A long name loses its middle: its end tells the files apart. */
function MiddleTruncatedLabel({ name }: { readonly name: string }) {
  if (SHORT_NAME.test(name)) {
    return <span title={name}>{name}</span>;
  }
  const middle = startOfEnd(name);
  return (
    <span className="tree-name" title={name}>
      <span className="tree-name-start">{name.slice(0, middle)}</span>
      <span>{name.slice(middle)}</span>
    </span>
  );
}

type TreeRow = {
  readonly key: string;
  readonly label: string;
  readonly depth: number;
} & (
  | { readonly node: ChangedFileNode; readonly isOpen?: undefined }
  | { readonly node: ChangedDirectoryNode; readonly isOpen: boolean }
);

/** The rows that open folders show, in their order. A folder that holds only another one shares its row. */
function listRows(
  nodes: readonly ChangedFileTreeNode[],
  isOpenAt: (path: string) => boolean,
  depth = 0,
  rows: TreeRow[] = [],
): readonly TreeRow[] {
  for (const given of nodes) {
    let node = given;
    let label = node.name;
    while (node.type === "directory" && node.children.length === 1 && node.children[0]?.type === "directory") {
      node = node.children[0];
      label += `/${node.name}`;
    }
    if (node.type === "file") {
      rows.push({ key: node.path, label, depth, node });
      continue;
    }
    const isOpen = isOpenAt(node.path);
    rows.push({ key: `${node.path}/`, label, depth, node, isOpen });
    if (isOpen) listRows(node.children, isOpenAt, depth + 1, rows);
  }
  return rows;
}

/** The changed files by folder. However many there are, only the rows in view are rendered, and the one with the focus. */
export function ReviewFileTree(props: ReviewFileTreeProps) {
  const { nodes, collapsed, queryActive, activePath } = props;
  const tree = useRef<HTMLDivElement>(null);
  const [focusedKey, setFocusedKey] = useState<string>();
  const rows = useMemo(
    () => listRows(nodes, (path) => queryActive || !collapsed.has(path)),
    [nodes, collapsed, queryActive],
  );
  const { start, end, onScroll } = useRowWindow(tree, rows.length);
  const indexOf = (wanted: string | undefined) => rows.findIndex(({ key }) => key === wanted);
  const focused = indexOf(focusedKey);
  // The one row that the Tab key reaches.
  const tabStop = focused >= 0 ? focused : Math.max(0, indexOf(activePath));

  const moveFocus = (event: KeyboardEvent) => {
    const next = focused < 0 ? undefined : nextListIndex(event.key, focused, rows.length);
    if (next === undefined) return;
    event.preventDefault();
    flushSync(() => setFocusedKey(rows[next]?.key));
    tree.current?.querySelector<HTMLElement>('[role="treeitem"][tabindex="0"]')?.focus();
  };
  return (
    <div
      ref={tree}
      role="tree"
      className="review-tree"
      data-testid={props.testID}
      aria-label={props.label}
      onScroll={onScroll}
      onFocus={({ target }) => {
        const row = target.closest<HTMLElement>("[data-tree-row]");
        if (row) setFocusedKey(row.dataset["treeRow"]);
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) setFocusedKey(undefined);
      }}
      onKeyDown={moveFocus}
    >
      <div className="review-tree-rows" style={{ height: rows.length * ROW_PX }}>
        {rows.map((row, index) => {
          if (index !== tabStop && (index < start || index >= end)) return null;
          const place: RowPlace = {
            "aria-level": row.depth + 1,
            "data-tree-row": row.key,
            style: { "--depth": row.depth, top: index * ROW_PX },
          };
          const shared = { ...props, label: row.label, place, isTabStop: index === tabStop };
          return row.isOpen === undefined ? (
            <FileRow key={row.key} {...shared} node={row.node} />
          ) : (
            <DirectoryRow key={row.key} {...shared} node={row.node} isOpen={row.isOpen} />
          );
        })}
      </div>
    </div>
  );
}

interface RowPlace {
  readonly "aria-level": number;
  readonly "data-tree-row": string;
  readonly style: CSSProperties;
}

interface RowProps<Node> extends ReviewFileTreeProps {
  readonly node: Node;
  readonly label: string;
  readonly place: RowPlace;
  readonly isTabStop: boolean;
}

function DirectoryRow(props: RowProps<ChangedDirectoryNode> & { readonly isOpen: boolean }) {
  const { node, label, place, isTabStop, isOpen, showDiffCounts = true, queryActive, onToggleDirectory } = props;
  const toggle = () => {
    if (!queryActive) onToggleDirectory(node.path);
  };
  return (
    <div
      role="treeitem"
      className="tree-row"
      tabIndex={isTabStop ? 0 : -1}
      aria-expanded={isOpen}
      aria-selected={false}
      data-tree-directory={node.path}
      onClick={toggle}
      onKeyDown={(event) => {
        if (isComposingKey(event.nativeEvent)) return;
        const wants = event.key === "ArrowRight" ? !isOpen : event.key === "ArrowLeft" ? isOpen : isPress(event);
        if (!wants) return;
        event.preventDefault();
        event.stopPropagation();
        toggle();
      }}
      {...place}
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

function FileRow(props: RowProps<ChangedFileNode>) {
  const {
    node,
    label,
    place,
    isTabStop,
    activePath,
    checked,
    onSelect,
    onToggleChecked,
    showDiffCounts = true,
  } = props;
  const { fileTestID, workspaceDirectory, composerDirectory = "", sessionID } = props;
  const { path, status } = node;
  const isActive = path === activePath;
  const isChecked = checked?.has(path);
  const record = workspaceDirectory ? workspaceFileRecord(workspaceDirectory, path) : undefined;
  const drag = record && {
    draggable: true,
    onDragStart: (event: DragEvent) => writeWorkspaceFileDragData(event.dataTransfer, record),
    onContextMenu: (event: MouseEvent) => {
      event.preventDefault();
      void showFileMenuWithAddToChat({ directory: composerDirectory, sessionID, file: record });
    },
  };
  return (
    <div
      role="treeitem"
      className="tree-row"
      tabIndex={isTabStop ? 0 : -1}
      data-testid={fileTestID}
      data-tree-file={path}
      aria-selected={isActive}
      aria-current={isActive || undefined}
      aria-checked={isChecked}
      aria-label={path}
      onClick={() => onSelect(path)}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || isComposingKey(event.nativeEvent) || !isPress(event)) return;
        event.preventDefault();
        if (event.key === " " && onToggleChecked) onToggleChecked(path);
        else onSelect(path);
      }}
      {...drag}
      {...place}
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
}
