import { useMemo, useRef, useState } from "react";
import { SelectionPreservingBoundary } from "./dom/SelectionPreservingBoundary";
import type { MarkdownProps } from "./markdownProps";
import { PlainMarkdownView } from "./PlainMarkdownView";
import { RichMarkdownSection } from "./RichSection";
import { createWorkspaceDecorationState } from "./references/decorationState";
import { groupSections, useSettledCount } from "./sections/groups";
import { definitionsUsedBy, referenceDefinitionLines } from "./sections/references";
import { markdownRichStreamingTailIntervalMs } from "./sections/scheduler";
import { MARKDOWN_RICH_CHUNK_CHARS, type MarkdownRenderState, updateMarkdownRenderState } from "./sections/split";
import { useRichCount } from "./sections/useRichCount";
import { useThrottledStreamingTail } from "./sections/useThrottledStreamingTail";

const HISTORY_CHUNK_CHARS = 2048;
const SMALL_TEXT_CHARS = 4096;

export interface ProgressiveMarkdownProps extends MarkdownProps {
  readonly streaming: boolean;
  readonly inert: boolean;
  readonly preserveStructure: boolean;
}

/**
 * Shows a text section by section, each keyed by where it begins: so the open end that becomes a section keeps its
 * element. Sections turn rich from the first one on. Of a live text the others aren't there yet, since it would get
 * shorter again when they turn; a finished one keeps room for them, out of sight.
 */
export function ProgressiveMarkdown(props: ProgressiveMarkdownProps) {
  const { text, streaming, preserveStructure, className, workspaceFilePath } = props;
  const [maxChars] = useState(streaming ? MARKDOWN_RICH_CHUNK_CHARS : HISTORY_CHUNK_CHARS);
  const container = useRef<HTMLDivElement>(null);

  // This only spares work: whatever a discarded render has left in it is noticed and replaced.
  const renderState = useRef<MarkdownRenderState>(undefined);
  const { chunks, tail } = useMemo(() => {
    renderState.current = updateMarkdownRenderState(renderState.current, text, streaming, maxChars).state;
    return renderState.current;
  }, [text, streaming, maxChars]);

  const isSmall = !streaming && text.length <= SMALL_TEXT_CHARS;
  const richCount = useRichCount(text, chunks, { isSmall, isLive: preserveStructure }, container);
  const isPreparing = richCount < chunks.length;
  const hasTail = streaming && !isPreparing;
  const isThrottled = hasTail && markdownRichStreamingTailIntervalMs(tail.length) > 0;
  const shownTail = useThrottledStreamingTail(tail, streaming, isThrottled);

  const definitions = useMemo(() => {
    if (streaming || chunks.length < 2) return undefined;
    const lines = referenceDefinitionLines(text);
    return lines.size === 0 ? undefined : chunks.map((chunk) => definitionsUsedBy(lines, chunk) || undefined);
  }, [text, streaming, chunks]);

  const common = useCommonProps(props);
  const sections = useMemo(() => {
    let key = 0;
    return chunks.slice(0, preserveStructure ? richCount : undefined).map((chunk, index) => {
      const start = key;
      key += chunk.length;
      if (index >= richCount) {
        return <PlainMarkdownView key={start} text={chunk} className="markdown-progressive-waiting" />;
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
  }, [chunks, richCount, definitions, common, hasTail, preserveStructure]);
  const settled = useSettledCount(streaming, richCount);
  const grouped = useMemo(() => groupSections(sections, settled), [sections, settled]);

  const [onlyChunk] = chunks;
  if (isSmall && chunks.length === 1 && !preserveStructure && onlyChunk !== undefined) {
    return <RichMarkdownSection {...props} text={onlyChunk} streaming={false} />;
  }

  const tailView = hasTail ? (
    <RichMarkdownSection
      key={text.length - tail.length}
      {...common}
      {...{ streaming, preserveStructure }}
      text={shownTail}
      className="markdown-progressive-tail"
    />
  ) : undefined;
  // A conversation may be read from its end, and would move with each section above. A document is read from its top.
  const isHidden = isPreparing && !preserveStructure && (workspaceFilePath === undefined || richCount === 0);
  const containerClass = ["markdown-progressive", !preserveStructure && "markdown-history", className];
  return (
    // Sections turn rich in here, out of sight of the boundary around the whole text.
    <SelectionPreservingBoundary identity="sections">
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
}

/** What all sections get, the same object as long as nothing of it changes: so an append leaves the chunks alone. */
function useCommonProps(props: ProgressiveMarkdownProps) {
  const [workspaceDecorationState] = useState(createWorkspaceDecorationState);
  const { inert, workspaceDirectory, workspaceFilePath, workspaceImageCacheKey, workspaceImageLoader } = props;
  const { workspaceArtifacts, onWorkspacePreview, onWorkspaceDownload, onWorkspaceContextMenu, onOpenURL } = props;
  return useMemo(
    () => ({
      inert,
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
      inert,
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
