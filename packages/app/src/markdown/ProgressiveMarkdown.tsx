import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { SelectionPreservingBoundary } from "./dom/SelectionPreservingBoundary";
import type { MarkdownProps } from "./markdownProps";
import { PlainMarkdownView } from "./PlainMarkdownView";
import { RichMarkdownSection } from "./RichSection";
import { createWorkspaceDecorationState } from "./references/decorationState";
import { groupSections, useSettledCount } from "./sections/groups";
import { type PlainClassifierState, updatePlainMarkdownClassifier } from "./sections/plainText";
import { definitionsUsedBy, referenceDefinitionLines } from "./sections/references";
import { markdownRichStreamingTailIntervalMs } from "./sections/scheduler";
import { MARKDOWN_RICH_CHUNK_CHARS, type MarkdownRenderState, updateMarkdownRenderState } from "./sections/split";
import { useThrottledStreamingTail } from "./sections/useThrottledStreamingTail";
import { useUpgrades } from "./sections/useUpgrades";

const HISTORY_CHUNK_CHARS = 2048;
const SMALL_TEXT_CHARS = 4096;
const EMPTY_LINE = /(?:^|\n)\r?\n/;

export interface ProgressiveMarkdownProps extends MarkdownProps {
  readonly streaming: boolean;
  readonly inert: boolean;
  readonly preserveStructure: boolean;
}

/** A stretch of the text that is drawn by itself. */
interface MarkdownSection {
  /** Where it begins: so a tail that becomes a chunk keeps its element. */
  readonly key: number;
  readonly text: string;
  readonly isRich: boolean;
  /** Definitions from other sections that it refers to. */
  readonly definitions: string | undefined;
}

/** What the last render put on the page; all numbers are offsets in the text. */
interface DrawnText {
  readonly richKeys: ReadonlySet<number>;
  readonly tailKey: number;
  /** The end of the tail when that was rich, else its start. */
  readonly richEnd: number;
  readonly length: number;
}

const NOTHING_DRAWN: DrawnText = { richKeys: new Set(), tailKey: 0, richEnd: 0, length: 0 };

/** Shows a text section by section: each plain at first, then rich, one section per frame in the whole page. */
export function ProgressiveMarkdown(props: ProgressiveMarkdownProps) {
  const { text, streaming, preserveStructure, className } = props;
  const [maxChars] = useState(streaming ? MARKDOWN_RICH_CHUNK_CHARS : HISTORY_CHUNK_CHARS);
  const container = useRef<HTMLDivElement>(null);

  // These only spare work: whatever a discarded render has left in them is noticed and replaced.
  const renderState = useRef<MarkdownRenderState>(undefined);
  const tailClass = useRef<PlainClassifierState>(undefined);
  const drawn = useRef(NOTHING_DRAWN);
  const { chunks, tail } = useMemo(() => {
    renderState.current = updateMarkdownRenderState(renderState.current, text, streaming, maxChars).state;
    return renderState.current;
  }, [text, streaming, maxChars]);

  const isSmall = !streaming && text.length <= SMALL_TEXT_CHARS;
  const waitsForMath = !streaming && /[$\\[]/.test(text);
  const richUntil = useUpgrades(chunks, isSmall, waitsForMath, container);

  const definitions = useMemo(() => {
    if (streaming || chunks.length < 2) return undefined;
    const lines = referenceDefinitionLines(text);
    return lines.size === 0 ? undefined : chunks.map((chunk) => definitionsUsedBy(lines, chunk) || undefined);
  }, [text, streaming, chunks]);

  const classified = updatePlainMarkdownClassifier(tailClass.current, tail, streaming);
  tailClass.current = classified.state;
  // An empty line is higher than the gap between paragraphs: the answer would shrink when that tail turned rich.
  const isTailRich = streaming && tail !== "" && (!classified.plain || EMPTY_LINE.test(tail));
  const isThrottled = isTailRich && markdownRichStreamingTailIntervalMs(tail.length) > 0;
  const shownTail = useThrottledStreamingTail(tail, streaming, isThrottled);

  const hasTail = tail !== "" || streaming;
  const sections = useMemo(() => {
    const { richKeys, tailKey, richEnd, length } = drawn.current;
    // A tail may become several chunks, and one piece may bring a whole code block: none may flash up as source.
    const added = chunks.reduce((sum, chunk) => sum + chunk.length, 0) - length;
    const liveEnd = preserveStructure && added <= SMALL_TEXT_CHARS ? length + SMALL_TEXT_CHARS : richEnd;
    let key = 0;
    return chunks.map((chunk, index): MarkdownSection => {
      const isRich = index < richUntil || richKeys.has(key) || (key >= tailKey && key < liveEnd);
      const section = { key, text: chunk, isRich };
      key += chunk.length;
      return { ...section, definitions: definitions?.[index] };
    });
  }, [chunks, richUntil, definitions, preserveStructure]);
  const tailKey = text.length - tail.length;
  const richKeys = useMemo(() => new Set(sections.flatMap(({ key, isRich }) => (isRich ? [key] : []))), [sections]);
  useLayoutEffect(() => {
    drawn.current = { richKeys, tailKey, richEnd: isTailRich ? text.length : tailKey, length: text.length };
  });

  const common = useCommonProps(props);
  const chunkViews = useMemo(
    () =>
      sections.map((section, index) => {
        const isLast = !hasTail && index === sections.length - 1;
        const view = { text: section.text, streaming: false, preserveStructure: preserveStructure && isLast };
        return section.isRich ? (
          <RichMarkdownSection
            key={section.key}
            {...common}
            {...view}
            className="markdown-progressive-chunk"
            referenceDefinitions={section.definitions}
          />
        ) : (
          <PlainMarkdownView key={section.key} {...view} className="markdown-progressive-tail" />
        );
      }),
    [sections, common, hasTail, preserveStructure],
  );
  const settled = useSettledCount(streaming, richUntil);
  const grouped = useMemo(() => groupSections(chunkViews, settled), [chunkViews, settled]);

  const [onlyChunk] = chunks;
  if (isSmall && chunks.length === 1 && !hasTail && !preserveStructure && onlyChunk !== undefined) {
    return <RichMarkdownSection {...props} text={onlyChunk} streaming={false} />;
  }

  const tailProps = { streaming, preserveStructure, className: "markdown-progressive-tail" };
  const tailView = isTailRich ? (
    <RichMarkdownSection key={tailKey} {...common} {...tailProps} text={shownTail} />
  ) : (
    <PlainMarkdownView key={tailKey} {...tailProps} text={tail} />
  );
  const isHistory = !streaming && !preserveStructure;
  const isPreparing = isHistory && sections.some(({ isRich }) => !isRich);
  const containerClass = ["markdown-progressive", isHistory && "markdown-history", className].filter(Boolean).join(" ");
  return (
    // Upgrades happen in here, out of sight of the boundary around the whole text.
    <SelectionPreservingBoundary identity="sections">
      <div
        ref={container}
        className={containerClass}
        data-testid="markdown-progressive"
        data-markdown-preparing={isPreparing ? "true" : undefined}
        aria-busy={isPreparing || undefined}
      >
        {grouped(hasTail ? tailView : undefined)}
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
