/**
 * Carries the reader's selection across changes of the document, by its place in the visible text. Text that was
 * rewritten under a selection loses it: it never moves to other words.
 */

interface Point {
  readonly node: Node;
  readonly offset: number;
}

/** One end of a selection inside a root. */
interface TextPoint {
  /** Whether the text node that begins or the one that ends at the offset is meant. */
  readonly affinity: "forward" | "backward";
  readonly offset: number;
}

/** All roots that one selection touches in one task share it: each writes its own end. */
interface SelectionGroup {
  anchor: Point;
  focus: Point;
  invalidated: boolean;
}

export interface SelectionSnapshot {
  readonly group: SelectionGroup;
  readonly anchor?: TextPoint | undefined;
  readonly focus?: TextPoint | undefined;
  /** The visible text up to the later inside end. */
  readonly prefix: string;
  /** With the other end below the root: the visible text from the inside end on. */
  readonly suffix?: string | undefined;
  readonly suffixStart?: number | undefined;
}

const groups = new WeakMap<Document, SelectionGroup>();

/** Toolbars, decoration and the second copy of a formula aren't text that a reader selects. */
const EXCLUDED = '.code-block-bar, .code-block-expand, .katex-mathml, [aria-hidden="true"]:not(.katex-html)';

function* visibleTextNodes(root: Element): Generator<Text> {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (node instanceof Text) return NodeFilter.FILTER_ACCEPT;
    return node instanceof Element && node.matches(EXCLUDED) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP;
  });
  for (let node = walker.nextNode(); node; node = walker.nextNode()) if (node instanceof Text) yield node;
}

function nodeLength(node: Node): number {
  return node instanceof CharacterData ? node.length : node.childNodes.length;
}

function rangeAt({ node, offset }: Point): Range {
  const range = document.createRange();
  range.setStart(node, Math.min(offset, nodeLength(node)));
  range.collapse(true);
  return range;
}

/** Documents in which nothing is selected, as found in this task. */
const withoutSelection = new Set<Document>();

/**
 * What is selected, unless it is empty. Asking a page without any selection makes it lay itself out first, so the
 * answer holds for the whole task; and the first question comes before anything has changed.
 */
function selectedRange(owner: Document): Range | undefined {
  if (withoutSelection.has(owner)) return undefined;
  const selection = owner.getSelection();
  const hasSelection = selection?.anchorNode && selection.rangeCount > 0;
  const range = hasSelection ? selection.getRangeAt(0) : undefined;
  if (range && !range.collapsed) return range;
  withoutSelection.add(owner);
  queueMicrotask(() => withoutSelection.delete(owner));
  return undefined;
}

export function captureSelection(root: Element): SelectionSnapshot | undefined {
  const range = selectedRange(root.ownerDocument);
  const selection = root.ownerDocument.getSelection();
  if (!range || !selection?.anchorNode || !selection.focusNode) return undefined;
  const anchor: Point = { node: selection.anchorNode, offset: selection.anchorOffset };
  const focus: Point = { node: selection.focusNode, offset: selection.focusOffset };
  const isAnchorInside = root.contains(anchor.node);
  const isFocusInside = root.contains(focus.node);
  if (!isAnchorInside && !isFocusInside) return undefined;

  const group = groupOf(root.ownerDocument, anchor, focus);
  const inside = isAnchorInside ? anchor : focus;
  const end = isAnchorInside && isFocusInside ? { node: range.endContainer, offset: range.endOffset } : inside;
  const nodes: Text[] = [];
  const endRange = rangeAt(end);
  for (const node of visibleTextNodes(root)) {
    if (node !== end.node && endRange.comparePoint(node, 0) > 0) break;
    nodes.push(node);
  }
  const anchorPoint = isAnchorInside ? textPoint(nodes, anchor) : undefined;
  const focusPoint = isFocusInside ? textPoint(nodes, focus) : undefined;
  const reach = Math.max(anchorPoint?.offset ?? 0, focusPoint?.offset ?? 0);
  const snapshot = {
    group,
    anchor: anchorPoint,
    focus: focusPoint,
    prefix: nodes
      .map(({ data }) => data)
      .join("")
      .slice(0, reach),
  };
  if (isAnchorInside && isFocusInside) return snapshot;
  const outside = isAnchorInside ? focus : anchor;
  const contents = document.createRange();
  contents.selectNodeContents(root);
  if (contents.comparePoint(outside.node, outside.offset) <= 0) return snapshot;
  const text = [...visibleTextNodes(root)].map(({ data }) => data).join("");
  return { ...snapshot, suffix: text.slice(reach), suffixStart: reach };
}

function groupOf(owner: Document, anchor: Point, focus: Point): SelectionGroup {
  const isSame = (a: Point, b: Point) => a.node === b.node && a.offset === b.offset;
  const current = groups.get(owner);
  if (current && !current.invalidated && isSame(current.anchor, anchor) && isSame(current.focus, focus)) return current;
  const group: SelectionGroup = { anchor, focus, invalidated: false };
  groups.set(owner, group);
  queueMicrotask(() => {
    if (groups.get(owner) === group) groups.delete(owner);
  });
  return group;
}

function textPoint(nodes: readonly Text[], point: Point): TextPoint {
  const affinity = point.offset < nodeLength(point.node) ? "forward" : "backward";
  const range = rangeAt(point);
  let offset = 0;
  for (const node of nodes) {
    if (node === point.node) return { affinity, offset: offset + point.offset };
    if (range.comparePoint(node, node.length) > 0) break;
    offset += node.length;
  }
  return { affinity, offset };
}

export function restoreSelection(root: Element, snapshot: SelectionSnapshot | undefined): void {
  const selection = root.ownerDocument.getSelection();
  if (!snapshot || snapshot.group.invalidated || !root.isConnected || !selection) return;
  const { anchor, focus, group, prefix, suffix, suffixStart = 0 } = snapshot;
  const reach = Math.max(anchor?.offset ?? 0, focus?.offset ?? 0);
  const nodes: Text[] = [];
  let text = "";
  for (const node of visibleTextNodes(root)) {
    nodes.push(node);
    text += node.data;
    if (suffix === undefined && text.length > reach) break;
  }
  const isSameText = prefix.length === reach && text.startsWith(prefix);
  const isSameRest = suffix === undefined || (suffixStart <= text.length && text.startsWith(suffix, suffixStart));
  const anchorAt = anchor ? pointAt(nodes, anchor) : group.anchor;
  const focusAt = focus ? pointAt(nodes, focus) : group.focus;
  if (!isSameText || !isSameRest || !anchorAt || !focusAt) {
    invalidateSelectionGroup(root, snapshot);
    return;
  }
  group.anchor = anchorAt;
  group.focus = focusAt;
  const isValid = ({ node, offset }: Point) => node.isConnected && offset <= nodeLength(node);
  if (!isValid(anchorAt) || !isValid(focusAt)) return;
  const isCurrent =
    selection.anchorNode === anchorAt.node &&
    selection.anchorOffset === anchorAt.offset &&
    selection.focusNode === focusAt.node &&
    selection.focusOffset === focusAt.offset;
  if (!isCurrent) selection.setBaseAndExtent(anchorAt.node, anchorAt.offset, focusAt.node, focusAt.offset);
}

function pointAt(nodes: readonly Text[], point: TextPoint): Point | undefined {
  let rest = point.offset;
  for (const node of nodes) {
    if (rest < node.length || (rest === node.length && point.affinity === "backward")) return { node, offset: rest };
    rest -= node.length;
  }
  return undefined;
}

export function invalidateSelectionGroup(root: Element, snapshot: SelectionSnapshot | undefined): void {
  if (!snapshot) return;
  snapshot.group.invalidated = true;
  if (selectedRange(root.ownerDocument)) root.ownerDocument.getSelection()?.removeAllRanges();
}

export function preserveSelectionDuring(root: Element, change: () => void): void {
  const snapshot = captureSelection(root);
  change();
  restoreSelection(root, snapshot);
}

export function isSelectionActive(owner: Document): boolean {
  const group = groups.get(owner);
  return selectedRange(owner) !== undefined || (group !== undefined && !group.invalidated);
}
