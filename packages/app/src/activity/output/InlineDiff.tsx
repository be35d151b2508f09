import type { DiffHunk } from "@ostrel/protocol/engine";
import { Fragment, memo, useMemo } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { type CodeHighlighter, useCodeHighlighter } from "../../markdown/highlight/useCodeHighlighter";
import {
  countFileDiffChanges,
  type DiffRow,
  expandDiffHunk,
  stripNoNewlineMarkers,
  type ToolFileDiff,
} from "../../thread/models/diffs";
import { DiffCounts } from "../../ui/DiffCounts";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { stripDirectoryPrefix } from "../../util/paths";
import {
  collapseUnchangedHunks,
  compactHunkLabel,
  type DiffGap,
  type DiffToken,
  diffFileLanguage,
  diffReviewTheme,
  diffTokenStyle,
  highlightDiffRows,
  unchangedLineGaps,
} from "./diffRows";
import "./InlineDiff.css";

type HunkHeaderMode = "raw" | "compact" | "hidden";

interface InlineDiffFile extends ToolFileDiff {
  /** Lines of the new file: tells how many follow the last hunk. */
  readonly newLineCount?: number | undefined;
}

export interface InlineDiffProps {
  readonly files: readonly InlineDiffFile[];
  readonly directory: string;
  readonly onWorkspacePreview?: ((request: { readonly rawTarget: string }) => void) | undefined;
  readonly onWorkspaceContextMenu?: ((path: string) => void) | undefined;
  readonly showFileHeader?: boolean | undefined;
  readonly hunkHeader?: HunkHeaderMode | undefined;
  readonly syntaxHighlight?: boolean | undefined;
  /** Fold what stays the same into lines that say how much it is. */
  readonly collapseUnchanged?: boolean | undefined;
}

/** A whole paragraph may stand in one line. */
const PROSE_FILE = /\.(?:md|markdown|mdown|mkd|mdx|txt|tex|rst|adoc)$/i;

/** The changes of files, one line below the other. */
export function InlineDiff(props: InlineDiffProps) {
  const { files, directory, showFileHeader = true, hunkHeader = "raw" } = props;
  useLocale();
  const isColoured = props.syntaxHighlight === true && files.some(({ hunks }) => hunks.length > 0);
  const languages = [...new Set(files.map(({ file }) => diffFileLanguage(file)))];
  const syntax = useCodeHighlighter(isColoured, { languages, reviewThemes: true });
  return (
    <div className="inline-diff">
      {files.map((file, index) => (
        <div
          className={PROSE_FILE.test(file.file) ? "diff-file-block is-prose" : "diff-file-block"}
          // biome-ignore lint/suspicious/noArrayIndexKey: one call may change a file twice
          key={`${index}:${file.file}`}
        >
          {showFileHeader && (
            <DiffFileHeader {...props} file={file} path={stripDirectoryPrefix(directory, file.file)} />
          )}
          <DiffFileBody
            file={file}
            hunkHeader={hunkHeader}
            syntax={syntax}
            collapseUnchanged={props.collapseUnchanged === true}
          />
        </div>
      ))}
    </div>
  );
}

function DiffFileHeader(
  props: Pick<InlineDiffProps, "onWorkspacePreview" | "onWorkspaceContextMenu"> & {
    readonly file: InlineDiffFile;
    readonly path: string;
  },
) {
  const { file, path, onWorkspacePreview, onWorkspaceContextMenu } = props;
  const target = file.file;
  return (
    <div className="diff-file-header">
      {onWorkspacePreview ? (
        <button
          type="button"
          className="diff-file-link ostrel-path-hover"
          data-testid="workspace-diff-file-link"
          data-workspace-target={target}
          data-path-tooltip={path}
          aria-label={translate("conversation.openFile", { path })}
          onClick={() => onWorkspacePreview({ rawTarget: target })}
          onContextMenu={
            onWorkspaceContextMenu &&
            ((event) => {
              event.preventDefault();
              onWorkspaceContextMenu(target);
            })
          }
        >
          <DocumentFileIcon name={path} variant="inline" className="diff-file-icon" />
          <span className="diff-file-link-label">{path}</span>
        </button>
      ) : (
        <span className="diff-file-name ostrel-path-hover" data-path-tooltip={path}>
          {path}
        </span>
      )}
      <DiffCounts {...countFileDiffChanges(file)} />
    </div>
  );
}

interface DiffFileBodyProps {
  readonly file: InlineDiffFile;
  readonly hunkHeader: HunkHeaderMode;
  readonly syntax: CodeHighlighter | null;
  readonly collapseUnchanged: boolean;
}

function DiffFileBody({ file, hunkHeader, syntax, collapseUnchanged }: DiffFileBodyProps) {
  const { hunks: given, newLineCount } = file;
  const hunks = useMemo(() => (collapseUnchanged ? collapseUnchangedHunks(given) : given), [given, collapseUnchanged]);
  const gaps = collapseUnchanged ? unchangedLineGaps(hunks, newLineCount) : undefined;
  if (given.length === 0) return <div className="diff-note">{file.note ?? "No textual changes"}</div>;
  const starts = new Set<number>();
  return (
    <>
      {hunks.map((hunk, index) => {
        // By its old line a hunk stays the same when lines come above it, and the browser keeps the reader's place.
        const key = starts.has(hunk.oldStart) ? `${index}:` : hunk.oldStart;
        starts.add(hunk.oldStart);
        const gap = gaps?.before[index];
        // A short header shares the row of the lines that were left out. The top of a file needs none.
        const isHidden = hunkHeader === "compact" && (gap !== undefined || (index === 0 && hunk.newStart <= 1));
        return (
          <Fragment key={key}>
            {gap && <DiffContextGap gap={gap} nearLine={isHidden ? hunk.newStart : undefined} />}
            <DiffHunkRows
              hunk={hunk}
              hunkHeader={isHidden ? "hidden" : hunkHeader}
              language={diffFileLanguage(file.file)}
              syntax={syntax}
            />
          </Fragment>
        );
      })}
      {gaps?.after && <DiffContextGap gap={gaps.after} />}
    </>
  );
}

interface DiffHunkRowsProps {
  readonly hunk: DiffHunk;
  readonly hunkHeader?: HunkHeaderMode | undefined;
  readonly language: string;
  readonly syntax: CodeHighlighter | null;
}

const DiffHunkRows = memo(function DiffHunkRows(props: DiffHunkRowsProps) {
  const { hunk, hunkHeader = "raw", language, syntax } = props;
  useLocale();
  const rows = useMemo(() => expandDiffHunk(stripNoNewlineMarkers(hunk)), [hunk]);
  const tokens = useMemo(
    () => syntax && highlightDiffRows(rows, syntax.highlighter, language, diffReviewTheme(syntax.theme)),
    [rows, syntax, language],
  );
  const keys = useMemo(() => lineKeys(rows), [rows]);
  return rows.map((row, index) => (
    <DiffLine key={keys[index]} row={row} hunkHeader={hunkHeader} tokens={tokens?.[index]} />
  ));
});

/**
 * By these a line stays the same when others come above it: the last text that stands there only once, and how far. The
 * header says how long the hunk is, so it changes with each line; a long text would be copied for each line after it.
 */
function lineKeys(rows: readonly DiffRow[]): string[] {
  const counts = new Map<string, number>();
  for (const { text } of rows) counts.set(text, (counts.get(text) ?? 0) + 1);
  let last = "\n"; // no line's text
  let distance = 0;
  return rows.map(({ kind, text }) => {
    distance += 1;
    if (kind !== "hunk" && text.length < 200 && counts.get(text) === 1) [last, distance] = [text, 0];
    return `${distance}:${last}`;
  });
}

const SIGNS = { add: "+", del: "−", ctx: "" } as const;

interface DiffLineProps {
  readonly row: DiffRow;
  readonly hunkHeader?: HunkHeaderMode | undefined;
  readonly tokens?: readonly DiffToken[] | undefined;
}

function DiffLine({ row, hunkHeader = "raw", tokens }: DiffLineProps) {
  const { kind, text, oldLine, newLine } = row;
  if (kind === "hunk") {
    if (hunkHeader === "hidden") return null;
    const isCompact = hunkHeader === "compact";
    return (
      <div className={isCompact ? "diff-hunk is-compact" : "diff-hunk"}>
        {isCompact ? compactHunkLabel(text) : text}
      </div>
    );
  }
  const hasTwoNumbers = oldLine !== undefined && newLine !== undefined && oldLine !== newLine;
  return (
    <div className={`diff-row diff-${kind}`}>
      <span
        className="diff-ln"
        data-old-line={oldLine}
        data-new-line={newLine}
        title={hasTwoNumbers ? translate("conversation.tool.lines", { old: oldLine, new: newLine }) : undefined}
      >
        {newLine ?? oldLine}
      </span>
      <span className="diff-sign">{SIGNS[kind]}</span>
      <span className="diff-text" data-syntax-highlighted={tokens ? "true" : undefined}>
        {tokens
          ? tokens.map((token, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: pieces of one line, in their order
              <span className="diff-token" key={index} style={diffTokenStyle(token)}>
                {token.content}
              </span>
            ))
          : text}
        {/* Without it an empty line isn't copied. */}
        {text === "" && <br />}
      </span>
    </div>
  );
}

interface DiffContextGapProps {
  readonly gap: DiffGap;
  /** Where the change below begins. */
  readonly nearLine?: number | undefined;
}

function DiffContextGap({ gap: { count, start, end }, nearLine }: DiffContextGapProps) {
  const label = `${count} unmodified ${count === 1 ? "line" : "lines"}`;
  return (
    <div
      className="diff-context-gap"
      data-testid="diff-context-gap"
      role="separator"
      aria-label={label}
      data-unmodified-lines={count}
      data-gap-count={count}
      data-gap-start={start}
      data-gap-end={end}
    >
      <span className="diff-context-gap-words">
        <span className="diff-context-gap-label">{label}</span>
        {nearLine !== undefined && (
          <span className="diff-hunk is-compact">{translate("conversation.tool.nearLine", { n: nearLine })}</span>
        )}
      </span>
    </div>
  );
}
