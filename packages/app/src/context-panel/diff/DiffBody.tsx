import type { DiffHunk, TurnFileDiff } from "@ostrel/protocol/engine";
import { use, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { InlineDiff } from "../../activity/output/InlineDiff";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useRuntime } from "../../runtime/provider/hooks";
import { computeDiffHunks } from "../../thread/models/diffs";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import { Button } from "../../ui/Button";
import { Spinner } from "../../ui/StateMark";
import { leadFocus } from "../../ui/writers";
import type { BoundedDiffPreview } from "./boundedPreview";
import { DiffPreviewUnsupportedError, fileEventTouchesPath, getDiffPreviewClient } from "./diffClient";
import { ReviewActiveContext } from "./reviewContext";
import { classifyDiffSize, computeHunksInWorker, countTextLines } from "./workerHunks";
import "./DiffBody.css";

export interface FileHunksProps {
  readonly path: string;
  readonly hunks: readonly DiffHunk[];
  readonly additions: number;
  readonly deletions: number;
  readonly newLineCount?: number | undefined;
}

/** The changes of one file below its own header. */
export function FileHunks({ path, hunks, additions, deletions, newLineCount }: FileHunksProps) {
  const files = useMemo(
    () => [{ file: path, hunks, additions, deletions, newLineCount }],
    [path, hunks, additions, deletions, newLineCount],
  );
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: long lines scroll here, so the keyboard must reach it
    <section className="diff-lines fades-x" tabIndex={0} aria-label={path}>
      <InlineDiff
        files={files}
        directory=""
        showFileHeader={false}
        hunkHeader="compact"
        syntaxHighlight
        collapseUnchanged
      />
    </section>
  );
}

function DiffLoading({ text }: { readonly text: string }) {
  return (
    <p className="diff-state diff-expected late" role="status" aria-live="polite">
      <Spinner /> {text}
    </p>
  );
}

// The working tree

export interface WorkingTreeDiffBodyProps {
  readonly path: string;
  readonly additions: number;
  readonly deletions: number;
  readonly status: string | undefined;
  /** The folder that git's paths are relative to. */
  readonly reviewDirectory: string;
}

type PreviewState =
  | { readonly kind: "loading" }
  | { readonly kind: "error"; readonly message: MessageKey }
  | { readonly kind: "ready"; readonly preview: BoundedDiffPreview; readonly isOutdated: boolean };

const LOADING: PreviewState = { kind: "loading" };

/** After most commands a file is still the same, and a long one would take a while to be drawn anew. */
function keepSame(last: PreviewState, next: PreviewState): PreviewState {
  if (last.kind !== "ready" || next.kind !== "ready") return next;
  const isSame = JSON.stringify(last.preview) === JSON.stringify(next.preview);
  return isSame ? { ...next, preview: last.preview } : next;
}

function previewMessage({ binary, reason, truncated }: BoundedDiffPreview): MessageKey | undefined {
  if (binary) return "wb.review.binary";
  if (reason === "unsupported") return "wb.review.previewUnsupportedFile";
  if (truncated) return "wb.review.previewLimited";
  return reason === "missing" ? "wb.review.previewMissing" : undefined;
}

function subscribeVisibility(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}

/** An uncommitted file: read while it can be seen, and again whenever it may have changed. */
export function WorkingTreeDiffBody(props: WorkingTreeDiffBodyProps) {
  const { path, additions, deletions, status, reviewDirectory } = props;
  const runtime = useRuntime();
  const isPageVisible = useSyncExternalStore(subscribeVisibility, () => !document.hidden);
  const mayLoad = use(ReviewActiveContext) && isPageVisible;
  const [state, setState] = useState(LOADING);
  const [invalidations, setInvalidations] = useState(0);
  const [retries, setRetries] = useState(0);
  const generation = useRef(0);

  useEffect(() => {
    const readAgain = () => {
      generation.current += 1;
      getDiffPreviewClient(runtime).invalidate(reviewDirectory, path);
      setInvalidations((count) => count + 1);
    };
    const stopListening = runtime.store.subscribe(() => {
      if (fileEventTouchesPath(runtime, reviewDirectory, path)) readAgain();
    });
    // The user may have changed it in another program.
    window.addEventListener("focus", readAgain);
    return () => {
      stopListening();
      window.removeEventListener("focus", readAgain);
    };
  }, [runtime, reviewDirectory, path]);

  const revisionKey = JSON.stringify([status, additions, deletions, invalidations, retries]);
  useEffect(() => {
    if (!mayLoad) return undefined;
    const controller = new AbortController();
    const started = generation.current;
    const show = (next: PreviewState) => {
      if (!controller.signal.aborted && generation.current === started) setState((last) => keepSame(last, next));
    };
    // What is on show stays until the new answer comes, but isn't passed off as current.
    setState((last) => (last.kind === "ready" ? { ...last, isOutdated: true } : LOADING));
    getDiffPreviewClient(runtime)
      .read(reviewDirectory, path, revisionKey, controller.signal)
      .then(
        (preview) => show({ kind: "ready", preview, isOutdated: false }),
        (error: unknown) => {
          const isOldEngine = error instanceof DiffPreviewUnsupportedError;
          show({ kind: "error", message: isOldEngine ? "wb.review.previewUnsupported" : "wb.review.loadFailed" });
        },
      );
    return () => controller.abort();
  }, [runtime, reviewDirectory, path, revisionKey, mayLoad]);

  if (state.kind === "loading") return <DiffLoading text={translate("wb.review.loading")} />;
  if (state.kind === "error") {
    return (
      <p className="diff-state" role="alert">
        {translate(state.message)}
        <Button
          size="s"
          onClick={({ currentTarget }) => {
            // The button goes while the file is read; its section stays.
            leadFocus(currentTarget.closest<HTMLElement>("[data-review-file-path]"));
            setRetries((count) => count + 1);
          }}
        >
          {translate("wb.retry")}
        </Button>
      </p>
    );
  }
  const { preview, isOutdated } = state;
  const message = previewMessage(preview);
  if (preview.hunks.length === 0) {
    const nothing = status === "deleted" ? "wb.review.deletedDiff" : "wb.review.noDiff";
    return <p className="diff-state">{translate(message ?? nothing)}</p>;
  }
  return (
    // Not `aria-busy`: a `:has()` looks for that, and all lines would get their styles anew.
    <div className="working-tree-diff" data-outdated={isOutdated || undefined}>
      {message && (
        <p className="diff-state" role="status">
          {translate(message)}
        </p>
      )}
      <FileHunks
        path={path}
        hunks={preview.hunks}
        additions={additions}
        deletions={deletions}
        newLineCount={preview.newLineCount}
      />
    </div>
  );
}

// A turn of the conversation

export interface TurnFileDiffBodyProps {
  readonly file: FileChangeEntry;
  readonly fileDiff?: TurnFileDiff | undefined;
}

type WorkerResult =
  | { readonly of: TurnFileDiff; readonly hunks: readonly DiffHunk[] }
  | { readonly of: TurnFileDiff; readonly hunks?: undefined };

const NO_HUNKS: readonly DiffHunk[] = [];

export function TurnFileDiffBody({ file, fileDiff }: TurnFileDiffBodyProps) {
  const { before, after, hunks: stored } = fileDiff ?? {};
  const kind =
    stored === undefined && typeof before === "string" && typeof after === "string"
      ? classifyDiffSize(before, after).kind
      : undefined;
  const inline = useMemo(
    () => stored ?? (kind === "inline" ? computeDiffHunks(file.path, before, after) : NO_HUNKS),
    [stored, kind, file.path, before, after],
  );
  const [computed, setComputed] = useState<WorkerResult>();
  useEffect(() => {
    if (kind !== "worker" || !fileDiff) return undefined;
    let isWanted = true;
    computeHunksInWorker(file.path, fileDiff.before ?? "", fileDiff.after ?? "").then(
      (hunks) => isWanted && setComputed({ of: fileDiff, hunks }),
      () => isWanted && setComputed({ of: fileDiff }),
    );
    return () => {
      isWanted = false;
    };
  }, [kind, fileDiff, file.path]);

  const hasTexts = typeof before === "string" && typeof after === "string";
  if (fileDiff && !stored?.length && !hasTexts) {
    return <p className="diff-state">{translate("wb.review.summaryOnly")}</p>;
  }
  if (kind === "too-large") return <p className="diff-state">{translate("wb.review.tooLarge")}</p>;
  const result = computed?.of === fileDiff ? computed : undefined;
  if (kind === "worker" && !result) return <DiffLoading text={translate("wb.review.computing")} />;
  if (kind === "worker" && !result?.hunks) {
    return (
      <p className="diff-state" role="status">
        {translate("wb.review.computeFailed")}
      </p>
    );
  }
  const hunks = result?.hunks ?? inline;
  if (hunks.length === 0) return <p className="diff-state">{translate("wb.review.noDiff")}</p>;
  return (
    <FileHunks
      path={file.path}
      hunks={hunks}
      additions={file.additions ?? 0}
      deletions={file.deletions ?? 0}
      newLineCount={countTextLines(after)}
    />
  );
}
