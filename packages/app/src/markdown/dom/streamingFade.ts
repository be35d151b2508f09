import { watchMediaQuery } from "../../util/visibility";
import { isSelectionActive } from "./selection";

/** Newly streamed text comes up from a lighter tone, in the conversation's public texts only. */

const ALPHA = "--ostrel-streaming-text-alpha";
const HIGHLIGHT_NAME = "ostrel-streaming-text";
const START_ALPHA = 0.65;
const FADE_MS = 120;

const FADING_TEXTS =
  ".assistant-final-answer, .turn-activity-public-summary, .turn-activity-narration-row, .turn-public-update";
const QUIET_TEXTS = ".reasoning, .preview-markdown";
/** Text with a colour or a purpose of its own. */
const UNFADED =
  'a, code, pre, blockquote, math, .katex, .shiki, button, input, textarea, select, option, summary, [role="button"], [role="link"], [role="textbox"], [role="checkbox"], [role="menuitem"], [contenteditable], [tabindex], [data-file-reference], [data-workspace-reference-candidate], [color]';

/** One highlight paints the new text of all answers of a document. */
const highlights = new WeakMap<Document, Highlight | null>();

function highlightOf(owner: Document): Highlight | null {
  const known = highlights.get(owner);
  if (known !== undefined) return known;
  const highlight = createHighlight();
  highlights.set(owner, highlight);
  return highlight;
}

function createHighlight(): Highlight | null {
  const isSupported =
    typeof Highlight === "function" &&
    "highlights" in CSS &&
    "registerProperty" in CSS &&
    CSS.supports("color", "color-mix(in srgb, black 65%, transparent)");
  if (!isSupported) return null;
  try {
    CSS.registerProperty({ name: ALPHA, syntax: "<number>", inherits: true, initialValue: "1" });
  } catch (error) {
    // Registered by an earlier document's module: as good.
    if (!(error instanceof DOMException && error.name === "InvalidModificationError")) return null;
  }
  return new Highlight();
}

export interface StreamingFade {
  update(source: string, streaming: boolean): void;
  dispose(): void;
}

export function createStreamingFade(element: HTMLElement): StreamingFade {
  const owner = element.ownerDocument;
  const reducedMotion = watchMediaQuery("(prefers-reduced-motion: reduce)");
  let last: { readonly source: string; readonly rendered: string; readonly streaming: boolean } | undefined;
  let ranges: Range[] = [];
  let animations: Animation[] = [];
  let isDisposed = false;

  const isSuppressed = () => owner.hidden || reducedMotion.getSnapshot() || isSelectionActive(owner);

  function clear(): void {
    for (const animation of animations) {
      animation.onfinish = null;
      animation.oncancel = null;
      animation.cancel();
    }
    animations = [];
    if (ranges.length === 0) return;
    const highlight = highlightOf(owner);
    for (const range of ranges) highlight?.delete(range);
    ranges = [];
    if (highlight?.size === 0 && CSS.highlights.get(HIGHLIGHT_NAME) === highlight)
      CSS.highlights.delete(HIGHLIGHT_NAME);
  }

  function onChange(): void {
    if (isSuppressed()) clear();
  }

  function start(newChars: number): void {
    const highlight = highlightOf(owner);
    if (!highlight) return;
    ranges = newTextRanges(element, newChars);
    if (ranges.length === 0) return;
    for (const range of ranges) highlight.add(range);
    CSS.highlights.set(HIGHLIGHT_NAME, highlight);
    try {
      // Not on the section: all that inherits the value is styled anew in each frame, a table of 500 rows too.
      for (const parent of new Set(ranges.map(({ startContainer }) => startContainer.parentElement ?? element))) {
        const animation = parent.animate({ [ALPHA]: [START_ALPHA, 1] }, { duration: FADE_MS, easing: "linear" });
        animation.onfinish = clear;
        animation.oncancel = clear;
        animations.push(animation);
      }
    } catch {
      // Without the animation the text would stay light.
      clear();
    }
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
      clear();
      const isGrowing = streaming && previous?.streaming && source.startsWith(previous.source);
      if (!isGrowing || !element.isConnected || !element.closest(FADING_TEXTS) || element.closest(QUIET_TEXTS)) return;
      if (isSuppressed()) return;
      const offset = fadeStart(previous.rendered, rendered);
      if (offset !== undefined) start(rendered.length - offset);
    },
    dispose() {
      isDisposed = true;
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

function newTextRanges(element: HTMLElement, newChars: number): Range[] {
  const colorOf = (one: Element) => getComputedStyle(one).color;
  const decisions = new Map<Element, boolean>();
  const qualifies = (parent: Element) => {
    const known = decisions.get(parent);
    if (known !== undefined) return known;
    const decision = isOrdinaryText(parent, element) && colorOf(parent) === colorOf(element);
    decisions.set(parent, decision);
    return decision;
  };
  // From the end: what is new is short, what stands before it may be long.
  const ranges: Range[] = [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let node = lastText(walker);
  let left = newChars;
  while (node && left > 0) {
    const from = Math.max(0, node.length - left);
    if (node.data.slice(from).trim() !== "" && node.parentElement && qualifies(node.parentElement)) {
      const range = document.createRange();
      range.setStart(node, from);
      range.setEnd(node, node.length);
      ranges.unshift(range);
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
  for (let at: Element | null = parent; at && at !== root; at = at.parentElement) {
    if (!(at instanceof HTMLElement)) return false;
    if (at.style.color !== "" || at.style.getPropertyValue("-webkit-text-fill-color") !== "") return false;
  }
  return true;
}
