import type { FileEntry } from "@ostrel/protocol/engine";
import { ArrowUp, Folder, RefreshCw } from "lucide-react";
import { Fragment, useEffect, useLayoutEffect, useRef, useState } from "react";
import { writeWorkspaceFileDragData } from "../../composer/files/workspaceFiles";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { isCommandEnd } from "../../markdown/references/invalidation";
import { useRuntime } from "../../runtime/provider/hooks";
import { currentRuntimeEvent } from "../../runtime/revision/revisionTracker";
import { eventTouches } from "../../runtime/store/eventEffects";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { SearchField } from "../../ui/Field";
import { useElementSize } from "../../ui/hooks";
import { Row } from "../../ui/List";
import { Spinner } from "../../ui/StateMark";
import { isGone } from "../../util/engineHttp";
import { pathBaseName, workspaceRelativePath } from "../../util/paths";
import { searchable } from "../../util/text";
import { showFileMenuWithAddToChat, workspaceFileRecord } from "./fileMenu";
import { ROW_PX, useRowWindow } from "./useRowWindow";
import "./FilesPanel.css";

/** Builds and installations change files all the time. */
const REREAD_DELAY_MS = 1000;

export interface FilesPanelProps {
  readonly directory: string;
  readonly sessionID?: string | undefined;
  /** Relative to the workspace. */
  readonly onPreview: (path: string) => void;
}

interface Listing {
  readonly key: string;
  readonly nodes: readonly FileEntry[];
  readonly isFailed: boolean;
}

/** The folder that was last on show in each workspace: the panel is built anew after each look at another conversation. */
const lastPaths = new Map<string, string>();

/** As file managers do: "part2" stands before "part10". */
function sortNodes(nodes: readonly FileEntry[]): FileEntry[] {
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return [...nodes].sort((a, b) => (a.type === b.type ? compare(a.name, b.name) : a.type === "directory" ? -1 : 1));
}

function parentOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

/** The workspace, folder by folder. */
export function FilesPanel({ directory, sessionID, onPreview }: FilesPanelProps) {
  useLocale();
  const runtime = useRuntime();
  const { api } = runtime;
  const [location, setLocation] = useState({ directory, path: lastPaths.get(directory) ?? "" });
  const [revision, setRevision] = useState(0);
  const [changes, setChanges] = useState(0);
  const [listing, setListing] = useState<Listing>();
  const [query, setQuery] = useState("");
  const list = useRef<HTMLDivElement>(null);
  const path = location.directory === directory ? location.path : (lastPaths.get(directory) ?? "");
  if (location.directory !== directory) {
    setLocation({ directory, path });
    setQuery("");
  }

  // Reads the list again when the agent or another program has changed files.
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = runtime.store.subscribe(() => {
      const event = currentRuntimeEvent(runtime);
      const isReported = event?.directory === directory && eventTouches(event, "files");
      if (timer !== undefined || !(isReported || isCommandEnd(event, directory))) return;
      timer = setTimeout(() => {
        timer = undefined;
        setChanges((count) => count + 1);
      }, REREAD_DELAY_MS);
    });
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [runtime, directory]);

  const key = [directory, path, revision].join("\0");
  // `changes` rises when files may have changed.
  useEffect(() => {
    let isWanted = true;
    api.listFiles(directory, path).then(
      (nodes) => isWanted && setListing({ key, nodes: sortNodes(nodes), isFailed: false }),
      (error: unknown) => {
        if (!isWanted) return;
        // The list on show outlasts a read that fails, unless the folder itself is gone.
        setListing((old) => (old?.key === key && !isGone(error) ? old : { key, nodes: [], isFailed: true }));
      },
    );
    return () => {
      isWanted = false;
    };
  }, [api, directory, path, key, changes]);

  const shown = listing?.key === key ? listing : undefined;
  const folderName = pathBaseName(directory);
  const wanted = searchable(query.trim());
  const nodes = (shown?.nodes ?? []).filter(({ name }) => searchable(name).includes(wanted));
  const { start, end, onScroll } = useRowWindow(list, nodes.length);
  const navigate = (next: string) => {
    lastPaths.set(directory, next);
    setLocation({ directory, path: next });
    setQuery("");
  };
  const open = (node: FileEntry) => {
    const target = workspaceRelativePath(directory, node.path);
    if (target === undefined) return;
    if (node.type === "directory") navigate(target);
    else onPreview(target);
  };

  return (
    <div className="files-panel" data-testid="files-panel">
      <div className="files-toolbar">
        <Button
          tone="quiet"
          icon
          aria-label={translate("wb.files.up")}
          tip={translate("wb.files.up")}
          disabled={path === ""}
          onClick={() => navigate(parentOf(path))}
        >
          <ArrowUp className="i" aria-hidden="true" />
        </Button>
        <Button
          tone="quiet"
          className="files-root"
          aria-label={translate("wb.files.root")}
          title={directory}
          onClick={() => navigate("")}
        >
          <span className="cut">{folderName}</span>
        </Button>
        <span className="grow" />
        <Button
          tone="quiet"
          icon
          aria-label={translate("tb.refresh")}
          tip={translate("tb.refresh")}
          busy={!shown}
          onClick={() => setRevision((count) => count + 1)}
        >
          <RefreshCw className="i" aria-hidden="true" />
        </Button>
      </div>
      {path !== "" && <Breadcrumbs folderName={folderName} path={path} onNavigate={navigate} />}
      <SearchField
        label={translate("files.search")}
        placeholder={translate("files.search")}
        value={query}
        onChange={(event) => {
          setQuery(event.currentTarget.value);
          list.current?.scrollTo(0, 0);
        }}
      />
      <div
        ref={list}
        role="group"
        className="files-list"
        onScroll={onScroll}
        aria-label={translate("wb.files.named", { name: folderName })}
        aria-busy={!shown}
      >
        {!shown && (
          <p className="files-note" role="status">
            <Spinner /> {translate("wb.files.loading")}
          </p>
        )}
        {shown?.isFailed && (
          <p className="files-note" role="alert">
            {translate("wb.files.readFailed")}
          </p>
        )}
        {nodes.length > 0 && (
          <div className="files-rows" style={{ height: nodes.length * ROW_PX, paddingTop: start * ROW_PX }}>
            {nodes.slice(start, end).map((node) => (
              <FileNode key={node.path} node={node} directory={directory} sessionID={sessionID} onOpen={open} />
            ))}
          </div>
        )}
        {shown && !shown.isFailed && nodes.length === 0 && (
          <p className="files-note">{translate(wanted === "" ? "files.empty" : "wb.files.noMatches")}</p>
        )}
      </div>
    </div>
  );
}

interface FileNodeProps {
  readonly node: FileEntry;
  readonly directory: string;
  readonly sessionID: string | undefined;
  readonly onOpen: (node: FileEntry) => void;
}

function FileNode({ node, directory, sessionID, onOpen }: FileNodeProps) {
  const { name, type, ignored } = node;
  const record = type === "file" ? workspaceFileRecord(directory, node.path) : undefined;
  return (
    <Row
      kind="tree-row"
      data-kind={type}
      data-ignored={ignored || undefined}
      title={name}
      // The second click of a double click on a folder would open what stands there now.
      onClick={({ detail }) => detail <= 1 && onOpen(node)}
      draggable={record !== undefined}
      onDragStart={record && ((event) => writeWorkspaceFileDragData(event.dataTransfer, record))}
      onContextMenu={
        record &&
        ((event) => {
          event.preventDefault();
          void showFileMenuWithAddToChat({ directory, sessionID, file: record });
        })
      }
    >
      {type === "directory" ? (
        <Folder className="i files-folder" aria-hidden="true" />
      ) : (
        <DocumentFileIcon name={name} variant="tree" />
      )}
      <span className="grow cut">{name}</span>
    </Row>
  );
}

interface BreadcrumbsProps {
  readonly folderName: string;
  readonly path: string;
  readonly onNavigate: (path: string) => void;
}

function Breadcrumbs({ folderName, path, onNavigate }: BreadcrumbsProps) {
  const strip = useRef<HTMLElement>(null);
  const size = useElementSize(strip);
  // The end of the path names the folder on show: it stays in view when the path or its room changes.
  useLayoutEffect(() => {
    strip.current?.scrollTo({ left: strip.current.scrollWidth });
  }, [path, size]);
  const segments = path.split("/");
  return (
    <nav
      ref={strip}
      className="files-crumbs"
      data-testid="files-breadcrumbs"
      aria-label={translate("wb.files.current")}
    >
      <button type="button" onClick={() => onNavigate("")}>
        {folderName}
      </button>
      {segments.map((segment, index) => {
        const target = segments.slice(0, index + 1).join("/");
        const isLast = index === segments.length - 1;
        return (
          <Fragment key={target}>
            <span aria-hidden="true">/</span>
            <button type="button" aria-current={isLast ? "location" : undefined} onClick={() => onNavigate(target)}>
              {segment}
            </button>
          </Fragment>
        );
      })}
    </nav>
  );
}
