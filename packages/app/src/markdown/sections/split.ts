import {
  closesFence,
  continueHtmlBlock,
  continuesBlock,
  type Fence,
  type HtmlBlock,
  htmlBlockStart,
  isBlank,
  isContainerLine,
  leadingLine,
  mayBecomeListItem,
  openingFence,
} from "./lines";
import { extendsSnapshot, type SourceSnapshot, sourceSnapshot } from "./snapshot";

/**
 * Cuts a text into sections that can be rendered one by one. Finished sections (chunks) never change while the text
 * grows; the open end (the tail) is kept apart.
 */

export const MARKDOWN_RICH_CHUNK_CHARS = 4096;
const MIN_CHUNK_CHARS = 256;
/** Of a growing text, blocks are gathered until a chunk has this length: the less stays open, the less is drawn again. */
const FLUSH_CHARS = 384;

export interface MarkdownSections {
  readonly chunks: readonly string[];
  readonly tail: string;
}

/** Where the scan of a growing tail stands; all offsets count from the tail's start. */
interface TailScannerState {
  readonly offset: number;
  /** The characters of the line that isn't complete yet. */
  readonly lineBuffer: string;
  readonly fence?: Fence | undefined;
  readonly html?: HtmlBlock | undefined;
  readonly blockFirstLine?: string | undefined;
  /** End of the last blank line since the block's last line with text: a boundary, unless the next line continues. */
  readonly pendingBlankEnd?: number | undefined;
}

export interface MarkdownRenderState extends MarkdownSections, SourceSnapshot {
  readonly streaming: boolean;
  readonly tailScanner: TailScannerState;
}

function lineAt(text: string, start: number): { readonly line: string; readonly end: number } {
  const feed = text.indexOf("\n", start);
  const end = feed < 0 ? text.length : feed + 1;
  const stop = feed < 0 ? end : feed;
  return { line: text.slice(start, stop > start && text.charAt(stop - 1) === "\r" ? stop - 1 : stop), end };
}

/** Offsets, all at line ends, after which a section may begin. */
function blockBoundaries(text: string): number[] {
  const boundaries: number[] = [];
  let fence: Fence | undefined;
  let html: HtmlBlock | undefined;
  let first: string | undefined;
  let blankEnds: number[] = [];
  for (let start = 0; start < text.length; ) {
    const { line, end } = lineAt(text, start);
    start = end;
    if (html) {
      html = continueHtmlBlock(html, line);
      continue;
    }
    if (fence) {
      if (!closesFence(line, fence)) continue;
      fence = undefined;
      if (isContainerLine(first)) continue;
      boundaries.push(end);
      first = undefined;
      continue;
    }
    if (isBlank(line)) {
      blankEnds.push(end);
      continue;
    }
    if (blankEnds.length > 0) {
      // Which blank lines end a block is known only now.
      if (!continuesBlock(first, line)) {
        boundaries.push(...blankEnds);
        first = undefined;
      }
      blankEnds = [];
    }
    first = leadingLine(first, line);
    fence = openingFence(line);
    if (!fence) html = htmlBlockStart(line);
  }
  return boundaries;
}

/** The same rules for a text that grows: one complete line at a time, without a look ahead. */
function scanTail(state: TailScannerState, text: string): { boundaries: number[]; state: TailScannerState } {
  const boundaries: number[] = [];
  let { lineBuffer, fence, html, blockFirstLine, pendingBlankEnd } = state;

  const endBlock = (boundary: number) => {
    boundaries.push(boundary);
    fence = undefined;
    html = undefined;
    blockFirstLine = undefined;
    pendingBlankEnd = undefined;
  };
  const decidePending = (line: string) => {
    if (pendingBlankEnd === undefined) return;
    if (continuesBlock(blockFirstLine, line)) pendingBlankEnd = undefined;
    else endBlock(pendingBlankEnd);
  };
  const takeLine = (line: string, start: number, end: number) => {
    if (html) {
      html = continueHtmlBlock(html, line);
    } else if (fence) {
      if (!closesFence(line, fence)) return;
      fence = undefined;
      if (!isContainerLine(blockFirstLine)) endBlock(end);
    } else if (isBlank(line)) {
      pendingBlankEnd = end;
    } else {
      decidePending(line);
      const isFirst = blockFirstLine === undefined;
      blockFirstLine = leadingLine(blockFirstLine, line);
      fence = openingFence(line);
      if (!fence) html = htmlBlockStart(line);
      else if (isFirst && start > 0) boundaries.push(start);
    }
  };

  let start = 0;
  for (let feed = text.indexOf("\n"); feed >= 0; feed = text.indexOf("\n", start)) {
    const line = lineBuffer + text.slice(start, feed);
    const lineStart = state.offset + start - lineBuffer.length;
    lineBuffer = "";
    start = feed + 1;
    takeLine(line.endsWith("\r") ? line.slice(0, -1) : line, lineStart, state.offset + start);
  }
  lineBuffer += text.slice(start);
  // What stands of the open line decides already whether it continues the block.
  if (!fence && !html && !isBlank(lineBuffer) && !mayBecomeListItem(lineBuffer)) decidePending(lineBuffer);
  return {
    boundaries,
    state: { offset: state.offset + text.length, lineBuffer, fence, html, blockFirstLine, pendingBlankEnd },
  };
}

function startTailScan(text: string): TailScannerState {
  return scanTail({ offset: 0, lineBuffer: "" }, text).state;
}

function isCompleteFencedBlock(block: string): boolean {
  const { line, end } = lineAt(block, 0);
  const fence = openingFence(line);
  if (!fence) return false;
  const body = block.trimEnd();
  const lastStart = body.lastIndexOf("\n") + 1;
  return lastStart >= end && closesFence(body.slice(lastStart), fence);
}

/** Gathers whole blocks into chunks. Unless `final`, the last, unfinished chunk comes back as the remainder. */
function assembleSectionChunks(
  text: string,
  maxChars: number,
  final: boolean,
): { chunks: string[]; remainder: string } {
  const chunks: string[] = [];
  const flushSize = Math.min(FLUSH_CHARS, maxChars);
  let gathered = "";
  const flush = () => {
    if (gathered !== "") chunks.push(gathered);
    gathered = "";
  };
  let start = 0;
  for (const end of [...blockBoundaries(text), text.length]) {
    const block = text.slice(start, end);
    start = end;
    if (block === "") continue;
    if (isCompleteFencedBlock(block)) {
      flush();
      // Without its line feed the closing fence may still grow.
      if (!final && !block.endsWith("\n")) gathered = block;
      else chunks.push(block);
      continue;
    }
    if (gathered.length + block.length > maxChars) flush();
    gathered += block;
    if (gathered.length >= flushSize) flush();
  }
  if (final) flush();
  return { chunks, remainder: gathered };
}

/**
 * The pieces of a finished section: those in which it was shown while it grew. So their HTML is known, if it was on the
 * page a moment ago.
 */
export function piecesOfSection(text: string): readonly string[] {
  return text.length <= FLUSH_CHARS ? [text] : assembleSectionChunks(text, MARKDOWN_RICH_CHUNK_CHARS, true).chunks;
}

/** Joins pieces while nothing grows: each further section would only cost time. Code stays alone, for its frame. */
function joinPieces(pieces: readonly string[], maxChars: number): string[] {
  const sections: string[] = [];
  let isOpen = false;
  for (const piece of pieces) {
    const isCode = isCompleteFencedBlock(piece);
    const last = sections.at(-1) ?? "";
    if (isOpen && !isCode && last.length + piece.length <= maxChars) sections[sections.length - 1] = last + piece;
    else sections.push(piece);
    isOpen = !isCode;
  }
  return sections;
}

export function splitMarkdownRenderSections(
  text: string,
  streaming: boolean,
  maxChars: number = MARKDOWN_RICH_CHUNK_CHARS,
): MarkdownSections {
  const limit = Number.isFinite(maxChars) ? Math.max(MIN_CHUNK_CHARS, Math.floor(maxChars)) : MARKDOWN_RICH_CHUNK_CHARS;
  if (!streaming) return { chunks: joinPieces(assembleSectionChunks(text, limit, true).chunks, limit), tail: "" };
  return cutOpenEnd(text, blockBoundaries(text).at(-1) ?? 0, limit);
}

function cutOpenEnd(text: string, stable: number, maxChars: number): MarkdownSections {
  const { chunks, remainder } = assembleSectionChunks(text.slice(0, stable), maxChars, false);
  const rest = text.slice(stable);
  // Code will be a section of its own: so it is one from its first line on, and keeps its element.
  const isCode = remainder !== "" && openingFence(lineAt(rest, 0).line) !== undefined;
  return isCode ? { chunks: [...chunks, remainder], tail: rest } : { chunks, tail: remainder + rest };
}

export interface RenderStateUpdate {
  /** How many characters this call has looked at. */
  readonly scannedChars: number;
  readonly state: MarkdownRenderState;
}

/** When a stream ends, its sections stay: cut anew, they would lose their elements. */
function splitFrom(
  previous: MarkdownRenderState | undefined,
  text: string,
  streaming: boolean,
  maxChars: number,
): MarkdownSections {
  const hasEnded = !streaming && previous?.streaming && extendsSnapshot(previous, text);
  if (!hasEnded) return splitMarkdownRenderSections(text, streaming, maxChars);
  const open = text.slice(previous.sourceLength - previous.tail.length);
  return { chunks: [...previous.chunks, ...splitMarkdownRenderSections(open, false, maxChars).chunks], tail: "" };
}

export function updateMarkdownRenderState(
  previous: MarkdownRenderState | undefined,
  text: string,
  streaming: boolean,
  maxChars: number = MARKDOWN_RICH_CHUNK_CHARS,
): RenderStateUpdate {
  if (!streaming || !previous?.streaming || !extendsSnapshot(previous, text)) {
    const sections = splitFrom(previous, text, streaming, maxChars);
    const state = { ...sourceSnapshot(text), ...sections, streaming, tailScanner: startTailScan(sections.tail) };
    return { scannedChars: text.length, state };
  }
  if (text.length === previous.sourceLength) return { scannedChars: 0, state: previous };

  const added = text.slice(previous.sourceLength);
  const isScanned = previous.tailScanner.offset === previous.tail.length;
  const scan = scanTail(isScanned ? previous.tailScanner : startTailScan(previous.tail), added);
  const open = previous.tail + added;
  const stable = scan.boundaries.at(-1) ?? 0;
  if (stable === 0) {
    const state = {
      ...sourceSnapshot(text),
      chunks: previous.chunks,
      tail: open,
      streaming,
      tailScanner: scan.state,
    };
    return { scannedChars: added.length, state };
  }
  const { chunks, tail } = cutOpenEnd(open, stable, maxChars);
  const state = {
    ...sourceSnapshot(text),
    // The same list while nothing was added: views compare by identity.
    chunks: chunks.length === 0 ? previous.chunks : [...previous.chunks, ...chunks],
    tail,
    streaming,
    tailScanner: startTailScan(tail),
  };
  return { scannedChars: added.length + stable + tail.length, state };
}
