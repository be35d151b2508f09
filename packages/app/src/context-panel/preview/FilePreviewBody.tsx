import { abortableWait } from "@ostrel/protocol/async";
import { lazy, type ReactNode, type RefObject, Suspense, useCallback, useEffect, useRef, useState } from "react";
import { type MessageDescriptor, resolveMessage, translate } from "../../i18n/translate";
import { findAnchor, findLine } from "../../markdown/dom/anchors";
import { Markdown } from "../../markdown/Markdown";
import { WorkspaceReferenceVerifierContext } from "../../markdown/references/contexts";
import { useWorkspaceReferenceVerifier } from "../../markdown/references/useWorkspaceReferenceVerifier";
import { useRuntime, useRuntimeBoot } from "../../runtime/provider/hooks";
import { useLatest } from "../../ui/hooks";
import { Spinner } from "../../ui/StateMark";
import { getDesktopBridge } from "../../util/bridge";
import { plainMimeType } from "../../util/fileKinds";
import { fileEventTouchesPath } from "../diff/diffClient";
import { CodePreview } from "../viewers/CodePreview";
import { useKeptPlace } from "../viewers/keptPlace";
import { getEngineFiles } from "./engineFiles";
import { isMissingOrRefusedError, isPassingError, previewErrorMessage } from "./loadError";
import {
  canUseLocalFileAccess,
  choosePreviewView,
  type LoadedFile,
  loadMarkdownImage,
  loadPreviewFile,
  localFileInput,
  PREVIEW_CONTENT_CACHE,
  previewContentCacheKey,
  UnsafePreviewPathError,
} from "./loader";
import type { MarkdownMode, PreviewEntry, PreviewSelection, ReadingOwner } from "./records";
import "./FilePreview.css";

const HtmlPreview = lazy(() => import("../viewers/HtmlPreview"));
const PdfFilePreview = lazy(() => import("../viewers/PdfFilePreview"));
const OfficeDocumentPreview = lazy(() => import("../office/OfficeDocumentPreview"));

export interface FilePreviewBodyProps {
  readonly entry: PreviewEntry;
  readonly selection: PreviewSelection;
  /** Whether an answer for this selection may still be shown. */
  readonly isCurrent: (selection: PreviewSelection, generation: number) => boolean;
  readonly invalidated: boolean;
  readonly isMarkdown: boolean;
  readonly markdownMode: MarkdownMode;
  /** A link of a rendered text to another file, as its absolute path. */
  readonly onWorkspacePreview: (reference: string) => void;
  readonly onClose?: (() => void) | undefined;
  readonly expanded: boolean;
  readonly onRestore: () => void;
  readonly readingOwner?: ReadingOwner | undefined;
}

interface Shown {
  readonly loadKey: string;
  readonly relativePath: string;
  readonly file: LoadedFile;
  /** The file had been read for the same request before, and was edited since. */
  readonly isReread: boolean;
}

interface Failure {
  readonly loadKey: string;
  readonly message: string | MessageDescriptor;
}

/** Reads a file and shows it in the view that fits it. */
export function FilePreviewBody(props: FilePreviewBodyProps) {
  const { entry, selection, invalidated } = props;
  const { file, failure, loadKey, isReread } = useFile(props);
  if (failure) {
    return (
      <p className="preview-notice" role="alert">
        {resolveMessage(failure)}
      </p>
    );
  }
  if (!file) return invalidated ? <Notice text={translate("preview.cancelled")} /> : <PreviewLoading />;
  return (
    <Suspense fallback={<PreviewLoading />}>
      <FileView
        {...props}
        key={`${selection.directory}\0${entry.absolutePath}`}
        file={file}
        loadKey={loadKey}
        isReread={isReread}
      />
    </Suspense>
  );
}

function PreviewLoading() {
  return (
    <p className="preview-notice" role="status">
      <Spinner /> {translate("preview.loading")}
    </p>
  );
}

function Notice({ text, children }: { readonly text: string; readonly children?: ReactNode }) {
  return (
    <p className="preview-notice">
      {text}
      {children}
    </p>
  );
}

/** The file as far as it is known. What comes back for an older request never replaces a newer one. */
function useFile(props: FilePreviewBodyProps) {
  const { entry, selection } = props;
  const { directory, workspaceGeneration, request, invalidationRequestID, scope } = selection;
  const { relativePath } = entry;
  const loadKey = [directory, workspaceGeneration, request.requestID, invalidationRequestID, relativePath].join("\0");
  const runtime = useRuntime();
  const engine = getEngineFiles(runtime);
  const { directory: currentDirectory } = useRuntimeBoot();
  const latest = useLatest(props);
  const generation = useRef(0);
  const [shown, setShown] = useState<Shown>();
  const rested = useRef<Promise<void>>(undefined);
  const folder = scope === "external" ? entry.absolutePath.slice(0, -relativePath.length) : directory;
  const edits = useEditCount(folder, relativePath, rested);
  const lastReadKey = useRef<string>(undefined);
  const [failure, setFailure] = useState<Failure>();

  // `edits` rises with each edit of the file: it is read again.
  useEffect(() => {
    generation.current += 1;
    const started = generation.current;
    const { entry: wanted, selection: wantedSelection } = latest.current;
    const cacheKey = previewContentCacheKey(wantedSelection, wanted);
    const isReread = lastReadKey.current === loadKey;
    const cached = isReread ? undefined : PREVIEW_CONTENT_CACHE.get(cacheKey);
    if (cached) setShown({ loadKey, relativePath: wanted.relativePath, file: cached, isReread: false });
    setFailure((last) => (last?.loadKey === loadKey ? last : undefined));
    let isWanted = true;
    const isCurrent = () =>
      isWanted && generation.current === started && latest.current.isCurrent(wantedSelection, started);
    const readers = { engine, bridge: getDesktopBridge(), currentDirectory };
    const startedAt = performance.now();
    const read = loadPreviewFile(wantedSelection, wanted, readers);
    const rest = () => abortableWait(PAUSE_PER_READ * (performance.now() - startedAt));
    rested.current = read.then(rest, rest);
    read.then(
      (file) => {
        if (!isCurrent()) return;
        lastReadKey.current = loadKey;
        PREVIEW_CONTENT_CACHE.set(cacheKey, file);
        setShown({ loadKey, relativePath: wanted.relativePath, file, isReread });
        setFailure(undefined);
      },
      (error: unknown) => {
        // The text on show outlasts a read that fails for another reason.
        if (!isCurrent() || (isReread && isPassingError(error))) return;
        // A conversation may name a file that never existed: its tab is closed again.
        const isGone = isMissingOrRefusedError(error) || error instanceof UnsafePreviewPathError;
        if (wantedSelection.source === "assistant" && isGone && !isReread) latest.current.onClose?.();
        else setFailure({ loadKey, message: previewErrorMessage(error) });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [loadKey, engine, currentDirectory, latest, edits]);

  const isSameFile = scope !== "external" && shown?.relativePath === relativePath;
  const file = shown && (shown.loadKey === loadKey || isSameFile) ? shown.file : undefined;
  const isReread = shown?.loadKey === loadKey && shown.isReread;
  return { file, failure: failure?.loadKey === loadKey ? failure.message : undefined, loadKey, isReread };
}

/**
 * How long after an edit the file is read again: a log may grow all the time, and a file that is replaced is gone for a
 * moment. After each read it rests for so many times as long: prompts take the same way.
 */
const EDITS_PAUSE_MS = 250;
const PAUSE_PER_READ = 5;

/** Counts the edits of the file while it is on show. Those that come before the last read has rested count once. */
function useEditCount(directory: string, path: string, rested: Readonly<RefObject<Promise<void> | undefined>>): number {
  const runtime = useRuntime();
  const [count, setCount] = useState(0);
  useEffect(() => {
    let isCounting = false;
    const countOnce = async () => {
      if (isCounting) return;
      isCounting = true;
      await abortableWait(EDITS_PAUSE_MS);
      await rested.current;
      isCounting = false;
      setCount((last) => last + 1);
    };
    const stopListening = runtime.store.subscribe(() => {
      if (fileEventTouchesPath(runtime, directory, path)) void countOnce();
    });
    // The user may have changed it in another program.
    window.addEventListener("focus", countOnce);
    return () => {
      stopListening();
      window.removeEventListener("focus", countOnce);
    };
  }, [runtime, directory, path, rested]);
  return count;
}

interface FileViewProps extends FilePreviewBodyProps {
  readonly file: LoadedFile;
  readonly loadKey: string;
  readonly isReread: boolean;
}

function FileView(props: FileViewProps) {
  const { file, loadKey, entry, selection, isMarkdown, markdownMode, expanded, onRestore, onClose } = props;
  const { relativePath, absolutePath } = entry;
  const name = file.name?.trim() || relativePath;
  const view = choosePreviewView(file, relativePath, isMarkdown && markdownMode === "preview");
  const { directory } = useRuntimeBoot();
  const openLocalFile = getDesktopBridge()?.openLocalFile;
  const openWithSystem =
    openLocalFile && canUseLocalFileAccess(selection, directory)
      ? () => {
          // The host tells the user by itself when it can't open a file.
          openLocalFile(localFileInput(selection, absolutePath)).catch(() => {});
        }
      : undefined;
  switch (view.kind) {
    case "notice":
      return <Notice text={translate(view.key)} />;
    case "pdf":
      return (
        <PdfFilePreview
          key={loadKey}
          content={file.content}
          title={name}
          file={absolutePath}
          expanded={expanded}
          onRestore={onRestore}
          readingOwner={props.readingOwner}
          onOpenWithSystem={openWithSystem}
        />
      );
    case "office":
      return (
        <OfficeDocumentPreview
          name={name}
          mime={file.mimeType ?? ""}
          file={absolutePath}
          base64={file.content}
          onOpenWithSystem={openWithSystem}
          onClose={onClose}
        />
      );
    case "image":
      return <Picture name={name} source={`data:${plainMimeType(file.mimeType ?? "")};base64,${file.content}`} />;
    case "html":
      return (
        <HtmlPreview html={file.content} title={relativePath} openPath={absolutePath} sessionID={selection.sessionID} />
      );
    case "markdown":
      return <MarkdownFile {...props} />;
    case "code":
      return (
        <CodePreview
          name={name}
          path={absolutePath}
          content={file.content}
          line={selection.request.line}
          revealKey={loadKey}
          keepsPlace={props.isReread}
        />
      );
  }
}

function Picture({ name, source }: { readonly name: string; readonly source: string }) {
  const [damaged, setDamaged] = useState<string>();
  if (damaged === source) return <Notice text={translate("preview.loadFailed")} />;
  return (
    <div className="preview-image">
      <img src={source} alt={name} onError={() => setDamaged(source)} />
    </div>
  );
}

interface LinkedPlace extends Pick<FileViewProps, "selection" | "loadKey"> {
  readonly file: string;
  readonly source: string;
}

/** Leads to the line or section that a link names, once the text is drawn; else to where the reader was. */
function useLinkedPlace(view: RefObject<HTMLElement | null>, { file, source, selection, loadKey }: LinkedPlace): void {
  const { line, section } = selection.request;
  const isLinked = line !== undefined || section !== undefined;
  const wasHere = useKeptPlace(view, { file, request: isLinked ? loadKey : undefined });
  const latest = useLatest(source);
  useEffect(() => {
    if (!isLinked || wasHere) return undefined;
    let frame = 0;
    const lead = () => {
      const text = view.current?.querySelector(".markdown-progressive, .prose");
      if (!text || view.current?.querySelector("[aria-busy=true]")) {
        frame = requestAnimationFrame(lead);
        return;
      }
      const place = line === undefined ? findAnchor(text, `#${section}`) : findLine(text, latest.current, line);
      place?.scrollIntoView();
    };
    lead();
    return () => cancelAnimationFrame(frame);
  }, [view, loadKey, isLinked, wasHere, line, section, latest]);
}

const NO_PATHS: readonly string[] = [];

function MarkdownFile({ file, loadKey, entry, selection, onWorkspacePreview }: FileViewProps) {
  const engine = getEngineFiles(useRuntime());
  const { directory, scope, workspaceGeneration, invalidationRequestID } = selection;
  const documentPath = scope === "external" ? undefined : entry.absolutePath;
  const verifier = useWorkspaceReferenceVerifier(directory, NO_PATHS, loadKey, { documentPath });
  const view = useRef<HTMLDivElement>(null);
  useLinkedPlace(view, { file: `${entry.absolutePath}\0markdown`, source: file.content, selection, loadKey });
  const loadImage = useCallback((path: string) => loadMarkdownImage(engine, directory, path), [engine, directory]);
  const workspace =
    documentPath === undefined
      ? {}
      : {
          workspaceDirectory: directory,
          workspaceFilePath: documentPath,
          workspaceImageCacheKey: `${workspaceGeneration}\0${invalidationRequestID}`,
          workspaceImageLoader: loadImage,
          onWorkspacePreview,
        };
  return (
    <WorkspaceReferenceVerifierContext value={verifier}>
      <div
        ref={view}
        className="preview-document"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: long texts scroll here, so the keyboard must reach it
        tabIndex={0}
        role="document" // in a region the space bar scrolls, also after half a prompt
        aria-label={entry.relativePath}
      >
        <Markdown
          text={file.content}
          streamingKey={entry.absolutePath}
          className="preview-markdown"
          fetchesFromWeb
          {...workspace}
        />
      </div>
    </WorkspaceReferenceVerifierContext>
  );
}
