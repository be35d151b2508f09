import { beatScheduler, createFrameCoalescer } from "../../util/frames";
import { watchMediaQuery } from "../../util/visibility";
import { isSelectionActive } from "./selection";

/** Newly streamed text comes up from a lighter tone, in the conversation's public texts only. */

/** From light to full: the style sheet has a colour for each. An animation would style the page anew in each frame. */
const TONES = ["ostrel-streaming-text", "ostrel-streaming-text-2", "ostrel-streaming-text-3"] as const;
const TONE_MS = 40;

const reducedMotion = watchMediaQuery("(prefers-reduced-motion: reduce)");
const CAN_FADE = typeof Highlight === "function" && "highlights" in CSS;
const FADING_TEXTS =
  ".assistant-final-answer, .turn-activity-public-summary, .turn-activity-narration-row, .turn-public-update";
const QUIET_TEXTS = ".reasoning, .preview-markdown";
/** Text with a colour or a purpose of its own. */
const UNFADED =
  'a, code, pre, blockquote, math, .katex, .shiki, button, input, textarea, select, option, summary, [role="button"], [role="link"], [role="textbox"], [role="checkbox"], [role="menuitem"], [contenteditable], [tabindex], [data-file-reference], [data-workspace-reference-candidate], [color]';
const COLOURED = 'svg, [style*="color"]';

/** New text of one moment, and its tone by now. */
interface NewText {
  readonly ranges: readonly AbstractRange[];
  readonly since: number;
  tone: number;
}

/** The texts of all answers share the highlights. */
function setTone(text: NewText, tone: number): void {
  const [from, to] = [TONES[text.tone], TONES[tone]];
  const old = from && CSS.highlights.get(from);
  for (const range of text.ranges) old?.delete(range);
  if (from && old?.size === 0) CSS.highlights.delete(from);
  if (to) {
    const known = CSS.highlights.get(to);
    if (known) for (const range of text.ranges) known.add(range);
    else CSS.highlights.set(to, new Highlight(...text.ranges));
  }
  text.tone = tone;
}

export interface StreamingFade {
  update(source: string, streaming: boolean): void;
  dispose(): void;
}

export function createStreamingFade(element: HTMLElement): StreamingFade {
  const owner = element.ownerDocument;
  const canFade = CAN_FADE && element.closest(FADING_TEXTS) !== null && !element.closest(QUIET_TEXTS);
  let last: { readonly source: string; readonly rendered: string; readonly streaming: boolean } | undefined;
  let fading: NewText[] = [];
  let isDisposed = false;
  // Tones change in the frame that may bring new words as well: each frame that changes one is painted.
  const nextBeat = createFrameCoalescer(brighten, beatScheduler);

  const isSuppressed = () => owner.hidden || reducedMotion.getSnapshot() || isSelectionActive(owner);

  function clear(): void {
    for (const text of fading) setTone(text, TONES.length);
    fading = [];
  }

  function brighten(): void {
    const now = performance.now();
    for (const text of fading) {
      const tone = Math.min(TONES.length, Math.floor((now - text.since) / TONE_MS));
      if (tone > text.tone) setTone(text, tone);
    }
    fading = fading.filter(({ tone }) => tone < TONES.length);
    if (fading.length > 0) nextBeat.request();
  }

  function start(newChars: number): void {
    const ranges = newTextRanges(element, newChars);
    if (ranges.length === 0) return;
    const text = { ranges, since: performance.now(), tone: TONES.length };
    setTone(text, 0);
    fading.push(text);
    brighten();
  }

  function onChange(): void {
    if (isSuppressed()) clear();
  }

  owner.addEventListener("selectionchange", onChange);
  owner.addEventListener("visibilitychange", onChange);
  const stopWatching = reducedMotion.subscribe(onChange);

  return {
    update(source, streaming) {
      if (isDisposed || (last?.source === source && last.streaming === streaming)) return;
      const previous = last;
      const rendered = element.textContent;
      last = { source, rendered, streaming };
      const isGrowing = streaming && previous?.streaming && source.startsWith(previous.source);
      const offset = isGrowing ? fadeStart(previous.rendered, rendered) : undefined;
      if (offset === undefined || isSuppressed()) clear();
      else if (canFade) start(rendered.length - offset);
    },
    dispose() {
      isDisposed = true;
      nextBeat.dispose();
      clear();
      owner.removeEventListener("selectionchange", onChange);
      owner.removeEventListener("visibilitychange", onChange);
      stopWatching();
    },
  };
}

/** Where the new text begins, when nothing but white space was taken away before it. */
export function fadeStart(before: string, after: string): number | undefined {
  if (after.length <= before.length) return undefined;
  let same = 0;
  if (after.startsWith(before)) same = before.length;
  else while (same < before.length && before.charCodeAt(same) === after.charCodeAt(same)) same += 1;
  return before.slice(same).trim() === "" && after.slice(same).trim() !== "" ? same : undefined;
}

function newTextRanges(element: HTMLElement, newChars: number): AbstractRange[] {
  // From the end: what is new is short, what stands before it may be long.
  const ranges: AbstractRange[] = [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let node = lastText(walker);
  let left = newChars;
  while (node && left > 0) {
    const from = Math.max(0, node.length - left);
    if (node.data.slice(from).trim() !== "" && node.parentElement && isOrdinaryText(node.parentElement, element)) {
      ranges.push(
        new StaticRange({ startContainer: node, startOffset: from, endContainer: node, endOffset: node.length }),
      );
    }
    left -= node.length;
    const previous = walker.previousNode();
    node = previous instanceof Text ? previous : undefined;
  }
  return ranges;
}

function lastText(walker: TreeWalker): Text | undefined {
  let last: Node | null = walker.root;
  while (last?.lastChild) last = last.lastChild;
  walker.currentNode = last ?? walker.root;
  const node = last instanceof Text ? last : walker.previousNode();
  return node instanceof Text ? node : undefined;
}

function isOrdinaryText(parent: Element, root: HTMLElement): boolean {
  if (parent.closest(UNFADED) || parent.closest(".prose") !== root) return false;
  const coloured = parent.closest(COLOURED);
  return coloured === null || coloured.contains(root);
}
