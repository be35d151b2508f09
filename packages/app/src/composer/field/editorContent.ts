import {
  $createLineBreakNode,
  $createParagraphNode,
  $createRangeSelection,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isRangeSelection,
  $isTextNode,
  $setSelection,
  type LexicalNode,
  type PointType,
} from "lexical";
import type { EditorSelection } from "./editorHandle";
import { $createLinkNode, $isLinkNode } from "./linkNode";
import { type ComposerLinkMatch, detectComposerLinks } from "./links";

/**
 * The editor's content as one text, in which a link counts with its whole source. These functions run inside the
 * editor's reads and updates.
 */

/** Long texts stand in several runs: each keystroke then costs one of them, not the whole draft. */
const MAX_RUN_CHARS = 4_096;

interface Piece {
  readonly node: LexicalNode;
  readonly text: string;
  readonly start: number;
}

export interface Content {
  readonly text: string;
  readonly pieces: readonly Piece[];
}

export function $readContent(): Content {
  const pieces: Piece[] = [];
  let text = "";
  const add = (node: LexicalNode, own: string) => {
    pieces.push({ node, text: own, start: text.length });
    text += own;
  };
  for (const [index, paragraph] of $getRoot().getChildren().entries()) {
    if (index > 0) add(paragraph, "\n");
    for (const node of $isElementNode(paragraph) ? paragraph.getChildren() : []) {
      add(node, $isLinkNode(node) ? node.link.raw : $isLineBreakNode(node) ? "\n" : node.getTextContent());
    }
  }
  return { text, pieces };
}

function $createRuns(text: string): LexicalNode[] {
  // A line feed at the very end of a run wouldn't show as an empty line.
  const endsLine = text.endsWith("\n");
  const body = endsLine ? text.slice(0, -1) : text;
  const nodes: LexicalNode[] = [];
  for (let start = 0; start < body.length; ) {
    let end = Math.min(body.length, start + MAX_RUN_CHARS);
    // The two halves of a character stay together.
    if (end < body.length && /[\ud800-\udbff]/.test(body[end - 1] ?? "")) end -= 1;
    const run = $createTextNode(body.slice(start, end));
    nodes.push(body.length > MAX_RUN_CHARS ? run.toggleUnmergeable() : run);
    start = end;
  }
  return endsLine ? [...nodes, $createLineBreakNode()] : nodes;
}

export function $buildNodes(text: string, links: readonly ComposerLinkMatch[] = []): LexicalNode[] {
  const nodes: LexicalNode[] = [];
  let at = 0;
  for (const link of links) {
    nodes.push(...$createRuns(text.slice(at, link.start)), $createLinkNode(link, text.slice(link.start, link.end)));
    at = link.end;
  }
  return [...nodes, ...$createRuns(text.slice(at))];
}

export function $writeContent(text: string, withLinks: boolean): void {
  const links = withLinks ? detectComposerLinks(text) : [];
  $getRoot()
    .clear()
    .append($createParagraphNode().append(...$buildNodes(text, links)));
}

/** Whether the tokens are just the links of the text. */
export function $hasRightTokens({ text, pieces }: Content, withLinks: boolean): boolean {
  const tokens = pieces.filter(({ node }) => $isLinkNode(node));
  const links = withLinks ? detectComposerLinks(text) : [];
  return (
    tokens.length === links.length &&
    links.every(({ start, end }, index) => {
      const token = tokens[index];
      return token?.start === start && token.start + token.text.length === end;
    })
  );
}

// Selection

type Bias = "start" | "end" | "nearest";

function offsetOfPoint({ text, pieces }: Content, point: PointType, bias: Bias): number {
  if (point.type === "element") {
    const element = point.getNode();
    const child = $isElementNode(element) ? element.getChildAtIndex(point.offset) : null;
    const own = pieces.find(({ node }) => node.is(child));
    if (own) return own.start;
    // After the last child: where the next paragraph begins, or the end.
    const next = element.getNextSibling();
    return pieces.find(({ node }) => node.is(next))?.start ?? text.length;
  }
  const piece = pieces.find(({ node }) => node.getKey() === point.key);
  if (!piece) return text.length;
  if (!$isLinkNode(piece.node)) return piece.start + point.offset;
  const labelLength = piece.node.getTextContentSize();
  const end = piece.start + piece.text.length;
  if (point.offset <= 0) return piece.start;
  if (point.offset >= labelLength || bias === "end") return end;
  return bias === "nearest" && point.offset * 2 >= labelLength ? end : piece.start;
}

export function $readSelection(content: Content): EditorSelection {
  const selection = $getSelection();
  const end = content.text.length;
  if (!$isRangeSelection(selection)) return { start: end, end, direction: "none" };
  const { anchor, focus } = selection;
  if (selection.isCollapsed()) {
    const offset = offsetOfPoint(content, anchor, "nearest");
    return { start: offset, end: offset, direction: "none" };
  }
  const isBackward = selection.isBackward();
  const [first, last] = isBackward ? [focus, anchor] : [anchor, focus];
  return {
    start: offsetOfPoint(content, first, "start"),
    end: offsetOfPoint(content, last, "end"),
    direction: isBackward ? "backward" : "forward",
  };
}

/** Whether one end lies inside a link's source, which a token doesn't show. */
export function cutsLink({ pieces }: Content, start: number, end: number): boolean {
  return pieces.some(
    ({ node, text, start: from }) =>
      $isLinkNode(node) && [start, end].some((offset) => offset > from && offset < from + text.length),
  );
}

function setPoint({ pieces }: Content, point: PointType, offset: number, bias: Bias): void {
  const piece = pieces.find(({ node, text, start }) => {
    const end = start + text.length;
    return offset < end || (offset === end && $isTextNode(node));
  });
  if (!piece) {
    const last = $getRoot().getLastChild();
    if ($isElementNode(last)) point.set(last.getKey(), last.getChildrenSize(), "element");
    return;
  }
  const { node, start, text } = piece;
  if ($isLinkNode(node)) {
    const isEnd = offset === start + text.length || (bias === "end" && offset > start);
    point.set(node.getKey(), isEnd ? node.getTextContentSize() : 0, "text");
  } else if ($isTextNode(node)) {
    point.set(node.getKey(), offset - start, "text");
  } else if ($isElementNode(node)) {
    point.set(node.getKey(), 0, "element");
  } else {
    const parent = node.getParentOrThrow();
    point.set(parent.getKey(), node.getIndexWithinParent() + (offset > start ? 1 : 0), "element");
  }
}

export function $placeSelection(start: number, end: number, direction: EditorSelection["direction"] = "none"): void {
  const content = $readContent();
  const clamp = (offset: number) => Math.max(0, Math.min(offset, content.text.length));
  const [from, to] = [clamp(Math.min(start, end)), clamp(Math.max(start, end))];
  const selection = $createRangeSelection();
  const [first, last] =
    direction === "backward" ? [selection.focus, selection.anchor] : [selection.anchor, selection.focus];
  setPoint(content, first, from, from === to ? "end" : "start");
  setPoint(content, last, to, "end");
  $setSelection(selection);
}
