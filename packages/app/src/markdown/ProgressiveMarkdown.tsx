import { useLayoutEffect, useMemo, useRef, useState } from "react";
import { SelectionPreservingBoundary } from "./dom/SelectionPreservingBoundary";
import { loadMathRenderer } from "./html/mathRenderer";
import type { MarkdownProps } from "./markdownProps";
import { PlainMarkdownView } from "./PlainMarkdownView";
import { RichMarkdownSection } from "./RichSection";
import { createWorkspaceDecorationState } from "./references/decorationState";
import { type PlainClassifierState, updatePlainMarkdownClassifier } from "./sections/plainText";
import { definitionsUsedBy, referenceDefinitionLines } from "./sections/references";
import {
  advanceMarkdownRichCount,
  markdownFrameScheduler,
  markdownRichStreamingTailIntervalMs,
} from "./sections/scheduler";
import { MARKDOWN_RICH_CHUNK_CHARS, type MarkdownRenderState, updateMarkdownRenderState } from "./sections/split";
import { useThrottledStreamingTail } from "./sections/useThrottledStreamingTail";

const HISTORY_CHUNK_CHARS = 2048;
const SMALL_TEXT_CHARS = 4096;
const VISIBLE_MARGIN = "240px";
const NO_CHUNKS: readonly string[] = [];

export interface ProgressiveMarkdownProps extends MarkdownProps {
  readonly streaming: boolean;
  readonly inert: boolean;
  readonly preserveStructure: boolean;
}

function commonPrefixLength(before: readonly string[], now: readonly string[], limit: number): number {
  if (before === now) return Math.min(limit, now.length);
  let same = 0;
  while (same < limit && same < now.length && before[same] === now[same]) same += 1;
  return same;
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

/** Shows a text section by section: each plain at first, then rich, one section per frame in the whole page. */
export function ProgressiveMarkdown(props: ProgressiveMarkdownProps) {
  const { text, streaming, preserveStructure, className } = props;
  const [maxChars] = useState(streaming ? MARKDOWN_RICH_CHUNK_CHARS : HISTORY_CHUNK_CHARS);
  const container = useRef<HTMLDivElement>(null);

  // These only spare work: whatever a discarded render has left in them is noticed and replaced.
  const renderState = useRef<MarkdownRenderState>(undefined);
  const tailClass = useRef<PlainClassifierState>(undefined);
  const richKeys = useRef<ReadonlySet<number>>(new Set());
  const { chunks, tail } = useMemo(() => {
    renderState.current = updateMarkdownRenderState(renderState.current, text, streaming, maxChars).state;
    return renderState.current;
  }, [text, streaming, maxChars]);

  const isSmall = !streaming && text.length <= SMALL_TEXT_CHARS;
  const waitsForMath = !streaming && /[$\\[]/.test(text);
  const { richCount, seenChunks } = useUpgrades(chunks, isSmall, waitsForMath, container);

  const definitions = useMemo(() => {
    if (streaming || chunks.length < 2) return undefined;
    const lines = referenceDefinitionLines(text);
    return lines.size === 0 ? undefined : chunks.map((chunk) => definitionsUsedBy(lines, chunk) || undefined);
  }, [text, streaming, chunks]);

  const classified = updatePlainMarkdownClassifier(tailClass.current, tail, streaming);
  tailClass.current = classified.state;
  const isTailRich = streaming && tail !== "" && !classified.plain;
  const isThrottled = isTailRich && markdownRichStreamingTailIntervalMs(tail.length) > 0;
  const shownTail = useThrottledStreamingTail(tail, streaming, isThrottled);

  const hasTail = tail !== "" || streaming;
  const richUntil = isSmall ? chunks.length : commonPrefixLength(seenChunks, chunks, richCount);
  const sections = useMemo(() => {
    let key = 0;
    return chunks.map((chunk, index): MarkdownSection => {
      const section = { key, text: chunk, isRich: index < richUntil || richKeys.current.has(key) };
      key += chunk.length;
      return { ...section, definitions: definitions?.[index] };
    });
  }, [chunks, richUntil, definitions]);
  const tailKey = text.length - tail.length;
  useLayoutEffect(() => {
    const keys = sections.flatMap(({ key, isRich }) => (isRich ? [key] : []));
    richKeys.current = new Set(isTailRich ? [...keys, tailKey] : keys);
  }, [sections, isTailRich, tailKey]);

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
        {/* One list, or the tail would lose its element when it becomes a chunk. */}
        {hasTail ? [...chunkViews, tailView] : chunkViews}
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

/** Makes chunks rich, one per frame, the visible texts first. */
function useUpgrades(
  chunks: readonly string[],
  isSmall: boolean,
  waitsForMath: boolean,
  container: { readonly current: HTMLElement | null },
): { richCount: number; seenChunks: readonly string[] } {
  const [richCount, setRichCount] = useState(0);
  const seen = useRef(NO_CHUNKS);
  const latestCount = useRef(0);
  const isVisible = useRef(true);

  useLayoutEffect(() => {
    if (!container.current || typeof IntersectionObserver === "undefined") return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        isVisible.current = entries.at(-1)?.isIntersecting ?? true;
      },
      { rootMargin: VISIBLE_MARGIN },
    );
    observer.observe(container.current);
    return () => observer.disconnect();
  }, [container]);

  useLayoutEffect(() => {
    const advance = (count: number) => {
      latestCount.current = count;
      setRichCount(count);
    };
    const kept = commonPrefixLength(seen.current, chunks, latestCount.current);
    seen.current = chunks;
    advance(isSmall ? chunks.length : kept);
    if (isSmall || kept === chunks.length) return undefined;

    let isCancelled = false;
    let withdraw: (() => void) | undefined;
    const queueStep = () => {
      if (isCancelled) return;
      withdraw = markdownFrameScheduler.enqueue(
        () => {
          if (isCancelled) return;
          advance(advanceMarkdownRichCount(latestCount.current, chunks.length, 1));
          if (latestCount.current < chunks.length) queueStep();
        },
        () => isVisible.current,
      );
    };
    // Each section is drawn once, with its formulas. Without the typesetter it goes on as well.
    if (waitsForMath) loadMathRenderer().then(queueStep, queueStep);
    else queueStep();
    return () => {
      isCancelled = true;
      withdraw?.();
    };
  }, [chunks, isSmall, waitsForMath]);

  return { richCount, seenChunks: seen.current };
}
