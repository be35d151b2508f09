import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { SelectionPreservingBoundary } from "./dom/SelectionPreservingBoundary";
import type { MarkdownProps } from "./markdownProps";
import { RichMarkdownSection } from "./RichSection";
import { createWorkspaceDecorationState } from "./references/decorationState";
import { groupSections, useSettledCount } from "./sections/groups";
import { createOpenTail, type OpenTail } from "./sections/openTail";
import { definitionsUsedBy, referenceDefinitionLines } from "./sections/references";
import {
  MARKDOWN_RICH_CHUNK_CHARS,
  type MarkdownRenderState,
  type MarkdownSections,
  updateMarkdownRenderState,
} from "./sections/split";
import { useRichSections } from "./sections/useRichSections";
import { heightOfWaiting, rememberHeights, WAITING_CLASS } from "./sections/waitingSections";

const HISTORY_CHUNK_CHARS = 2048;
const SMALL_TEXT_CHARS = 4096;

/** The keys of the texts on show that were seen growing. */
const grownKeys = new Set<string>();

export interface ProgressiveMarkdownProps extends MarkdownProps {
  readonly streaming: boolean;
  readonly inert: boolean;
  readonly preserveStructure: boolean;
  /** Identifies the text. */
  readonly textKey: string;
}

/** Cuts a text into sections. Whatever only lengthens the open end goes straight to its section. */
export function ProgressiveMarkdown(props: ProgressiveMarkdownProps) {
  const { text, streaming } = props;
  const [maxChars] = useState(streaming ? MARKDOWN_RICH_CHUNK_CHARS : HISTORY_CHUNK_CHARS);
  // This only spares work: whatever a discarded render has left in it is noticed and replaced.
  const renderState = useRef<MarkdownRenderState>(undefined);
  const { chunks, tail } = useMemo(() => {
    renderState.current = updateMarkdownRenderState(renderState.current, text, streaming, maxChars).state;
    return renderState.current;
  }, [text, streaming, maxChars]);

  const [openTail] = useState(createOpenTail);
  useLayoutEffect(() => {
    if (streaming) openTail.grow(tail);
    else openTail.stop();
  }, [openTail, tail, streaming]);
  useEffect(() => openTail.stop, [openTail]);
  return <Sections {...props} {...{ chunks, tail, openTail }} />;
}

interface SectionsProps extends ProgressiveMarkdownProps, MarkdownSections {
  readonly openTail: OpenTail;
}

function isTailAloneChanged(before: SectionsProps, next: SectionsProps): boolean {
  if (!next.streaming || !next.openTail.isShown()) return false;
  const names = Object.keys(next) as (keyof SectionsProps)[];
  return names.every((name) => name === "text" || name === "tail" || before[name] === next[name]);
}

/**
 * Shows a text section by section, each keyed by where it begins: so the open end that becomes a section keeps its
 * element. Sections turn rich over some frames. A growing text leaves out those that aren't rich yet, since it would
 * get shorter when they turn; a finished text keeps room for them.
 */
const Sections = memo(function Sections(props: SectionsProps) {
  const { text, textKey, streaming, preserveStructure, className, chunks, tail, openTail } = props;
  const container = useRef<HTMLDivElement>(null);

  // At the end of a turn its answer moves to another row. Drawn bit by bit there, it would vanish while it is read.
  const [isMoving] = useState(() => grownKeys.has(textKey));
  const hasGrown = preserveStructure || isMoving;
  useLayoutEffect(() => {
    if (!hasGrown) return undefined;
    grownKeys.add(textKey);
    return () => void grownKeys.delete(textKey);
  }, [textKey, hasGrown]);

  const isSmall = !streaming && text.length <= SMALL_TEXT_CHARS;
  const rich = useRichSections(chunks, { isSmall: isSmall || isMoving, isLive: preserveStructure }, container);
  const isPreparing = rich.size < chunks.length;
  const hasTail = streaming && !isPreparing;

  const definitions = useMemo(() => {
    if (streaming || chunks.length < 2) return undefined;
    const lines = referenceDefinitionLines(text);
    return lines.size === 0 ? undefined : chunks.map((chunk) => definitionsUsedBy(lines, chunk) || undefined);
  }, [text, streaming, chunks]);

  const common = useCommonProps(props);
  const sections = useMemo(() => {
    let key = 0;
    return chunks.slice(0, preserveStructure ? rich.size : undefined).map((chunk, index) => {
      const start = key;
      key += chunk.length;
      if (!rich.has(index)) {
        const isBlank = chunk.trim() === "";
        return (
          <div key={start} className={WAITING_CLASS} hidden={isBlank} style={{ height: heightOfWaiting(chunk) }} />
        );
      }
      const isLast = !hasTail && index === chunks.length - 1;
      return (
        <RichMarkdownSection
          key={start}
          {...common}
          text={chunk}
          streaming={false}
          preserveStructure={preserveStructure && isLast}
          className="markdown-progressive-chunk"
          referenceDefinitions={definitions?.[index]}
        />
      );
    });
  }, [chunks, rich, definitions, common, hasTail, preserveStructure]);
  const settled = useSettledCount(streaming, rich.size);
  const grouped = useMemo(() => groupSections(sections, settled), [sections, settled]);

  const isWhole = !streaming && !isPreparing && !isSmall;
  useLayoutEffect(() => {
    if (!isWhole) return undefined;
    return () => {
      // As it goes, since the window or a column may have changed after it was drawn.
      const sections = container.current?.getElementsByClassName("markdown-progressive-chunk");
      if (sections) rememberHeights(chunks, sections);
    };
  }, [isWhole, chunks]);

  const [onlyChunk] = chunks;
  if (isSmall && chunks.length === 1 && !preserveStructure && onlyChunk !== undefined) {
    return <RichMarkdownSection {...props} text={onlyChunk} streaming={false} />;
  }

  const tailView = hasTail ? (
    <RichMarkdownSection
      key={text.length - tail.length}
      {...common}
      {...{ streaming, preserveStructure, openTail }}
      text={tail}
      className="markdown-progressive-tail"
    />
  ) : undefined;
  const isHidden = isPreparing && !preserveStructure && rich.size === 0;
  const containerClass = ["markdown-progressive", !preserveStructure && "markdown-history", className];
  return (
    // Sections turn rich by renders in here, which the boundary around the whole text doesn't notice.
    <SelectionPreservingBoundary identity={`sections\0${textKey}`}>
      <div
        ref={container}
        className={containerClass.filter(Boolean).join(" ")}
        data-testid="markdown-progressive"
        data-markdown-preparing={isHidden ? "true" : undefined}
        aria-busy={isPreparing || undefined}
      >
        {grouped(tailView)}
      </div>
    </SelectionPreservingBoundary>
  );
}, isTailAloneChanged);

/** What all sections get, the same object as long as nothing of it changes: so an append leaves the chunks alone. */
function useCommonProps(props: ProgressiveMarkdownProps) {
  const [workspaceDecorationState] = useState(createWorkspaceDecorationState);
  const { textKey, inert, fetchesFromWeb } = props;
  const { workspaceDirectory, workspaceFilePath, workspaceImageCacheKey, workspaceImageLoader } = props;
  const { workspaceArtifacts, onWorkspacePreview, onWorkspaceDownload, onWorkspaceContextMenu, onOpenURL } = props;
  return useMemo(
    () => ({
      textKey,
      inert,
      fetchesFromWeb,
      workspaceDirectory,
      workspaceFilePath,
      workspaceImageCacheKey,
      workspaceImageLoader,
      workspaceArtifacts,
      workspaceDecorationState,
      onWorkspacePreview,
      onWorkspaceDownload,
      onWorkspaceContextMenu,
      onOpenURL,
    }),
    [
      textKey,
      inert,
      fetchesFromWeb,
      workspaceDirectory,
      workspaceFilePath,
      workspaceImageCacheKey,
      workspaceImageLoader,
      workspaceArtifacts,
      workspaceDecorationState,
      onWorkspacePreview,
      onWorkspaceDownload,
      onWorkspaceContextMenu,
      onOpenURL,
    ],
  );
}
