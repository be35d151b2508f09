import { htmlEscape } from "@ostrel/protocol/text";
import { lastWordBlock, startOfEndTags } from "../html/htmlTags";
import { decodeHtmlEntities } from "../html/lexing";
import { NOTHING_SETTLED, parseHtml, parseOpenEnd, type SettledHtml } from "./openEnd";
import { preserveSelectionDuring } from "./selection";

/**
 * Brings a live element up to date with new HTML by changing only what differs, so that text nodes, selection and
 * decorations survive.
 */

export interface PatchRecord {
  /** The HTML applied last. */
  readonly html: string;
  /** The same, parsed, without its settled beginning; kept while a text streams. */
  readonly template?: DocumentFragment | undefined;
  readonly settled?: SettledHtml | undefined;
  /** The last line got longer, and that was all. */
  readonly isLineGrown?: boolean;
}

const REFERENCES = "[data-file-reference], [data-workspace-reference-candidate]";

function holdsReferences(node: Node): boolean {
  return node instanceof Element && (node.matches(REFERENCES) || node.querySelector(REFERENCES) !== null);
}

/**
 * `preserveReferences`: subtrees with links to files are patched even when their HTML is the same, which takes the
 * decoration off them, so that they can be decorated anew.
 */
export function applyHtmlPatch(
  element: Element,
  html: string,
  previous: PatchRecord | undefined,
  preserveReferences = false,
  keepTemplate = true,
): PatchRecord {
  // The element was created with this HTML.
  if (!previous) return { html };
  if (previous.html === html && !(preserveReferences && holdsReferences(element))) {
    return keepTemplate ? previous : { html };
  }
  const { template, settled = NOTHING_SETTLED } = previous;
  if (template && keepTemplate && !preserveReferences) {
    const words = appendWords(previous.html, html, [element, template]);
    if (words) return { ...previous, html, isLineGrown: !words.includes("\n") };
    if (patchLastBlock(element, template, previous, html)) return { ...previous, html, isLineGrown: true };
  }
  const openEnd = keepTemplate && template ? parseOpenEnd(html, settled) : undefined;
  if (template && openEnd) {
    const patch = () => patchChildren(element, template, openEnd.template, preserveReferences, settled.skipped);
    preserveSelectionDuring(element, patch);
    return { html, template: openEnd.template, settled: openEnd.settle() };
  }
  const next = parseHtml(html);
  const whole = settled === NOTHING_SETTLED ? template : undefined;
  const before = whole ?? (previous.html === html ? next : parseHtml(previous.html));
  preserveSelectionDuring(element, () => patchChildren(element, before, next, preserveReferences));
  return keepTemplate ? { html, template: next } : { html };
}

/**
 * Most appends only add words to the last text. Then these go into the page and into the template, and nothing has to be
 * parsed or compared. Answers the words, if it was so.
 */
function appendWords(before: string, html: string, roots: readonly Node[]): string | undefined {
  const end = before.slice(0, startOfEndTags(before)).trimEnd().length;
  const endTags = before.slice(end);
  if (!html.startsWith(before.slice(0, end)) || !html.endsWith(endTags)) return undefined;
  const added = html.slice(end, html.length - endTags.length);
  const last = before.slice(before.lastIndexOf(">", end - 1) + 1, end);
  if (last === "" || added.includes("<")) return undefined;
  const texts = roots.map(lastText);
  if (!texts.every((text) => text && htmlEscape(text.data.trimEnd()) === last)) return undefined;
  const words = decodeHtmlEntities(added);
  for (const text of texts) text?.insertData(text.data.trimEnd().length, words);
  return words;
}

/** Tags of blocks, and of elements around which the section puts a frame or the like. */
const MORE_THAN_WORDS = /<(?:\/?(?:p|li|ul|ol|h[1-6]|pre|table|blockquote|div)\b|img)/;

/** Most other appends change the last paragraph, heading or item alone: then only that is parsed and compared. */
function patchLastBlock(
  element: Element,
  template: DocumentFragment,
  { html: before, settled = NOTHING_SETTLED }: PatchRecord,
  html: string,
): boolean {
  const block = lastWordBlock(html);
  if (!block || !before.startsWith(block.before) || !before.endsWith(block.behind)) return false;
  const old = before.slice(block.before.length, before.length - block.behind.length);
  if (MORE_THAN_WORDS.test(old) || MORE_THAN_WORDS.test(block.content)) return false;
  const depth = block.behind.split("</").length - 1;
  const [live, previous] = [lastElement(element, depth), lastElement(template, depth)];
  if (!live || live.localName !== previous?.localName || block.before.length <= settled.html.length) return false;
  const next = parseHtml(block.content);
  preserveSelectionDuring(element, () => patchChildren(live, previous, next, false));
  previous.replaceChildren(next);
  return true;
}

/** The last element so many levels down, found by always taking the last child. */
function lastElement(root: Element | DocumentFragment, depth: number): Element | undefined {
  const last = root.lastElementChild ?? undefined;
  return last && depth > 1 ? lastElement(last, depth - 1) : last;
}

/** The last text that isn't blank, if nothing else stands behind it. */
function lastText(root: Node): Text | undefined {
  let node: Node | null = root.lastChild;
  while (node) {
    if (node instanceof Text && node.data.trim() !== "") return node;
    node = node instanceof Text ? node.previousSibling : node.lastChild;
  }
  return undefined;
}

function patchNode(
  live: Node,
  previous: Node,
  next: Node,
  preserveReferences: boolean,
  skipped: readonly number[] = [],
): void {
  if (previous.isEqualNode(next) && !(preserveReferences && holdsReferences(live))) return;
  const framed = previous.nodeName === next.nodeName ? framedContent(live, previous.nodeName) : undefined;
  if (framed) {
    patchNode(framed, previous, next, preserveReferences, skipped);
    return;
  }
  if (
    live.nodeType !== previous.nodeType ||
    live.nodeName !== previous.nodeName ||
    previous.nodeName !== next.nodeName
  ) {
    live.parentNode?.replaceChild(next.cloneNode(true), live);
  } else if (live instanceof Text) {
    patchText(live, next.nodeValue ?? "");
  } else if (live instanceof Element && next instanceof Element) {
    patchAttributes(live, next);
    patchChildren(live, previous, next, preserveReferences, skipped);
  } else if (live.nodeValue !== next.nodeValue) {
    live.nodeValue = next.nodeValue;
  }
}

function patchText(live: Text, text: string): void {
  const old = live.data;
  if (old === text) return;
  if (text.startsWith(old)) {
    live.appendData(text.slice(old.length));
    return;
  }
  let same = 0;
  while (same < old.length && old.charCodeAt(same) === text.charCodeAt(same)) same += 1;
  live.replaceData(same, old.length - same, text.slice(same));
}

function patchAttributes(live: Element, next: Element): void {
  for (const name of live.getAttributeNames()) if (!next.hasAttribute(name)) live.removeAttribute(name);
  for (const { name, value } of next.attributes) if (live.getAttribute(name) !== value) live.setAttribute(name, value);
}

/** `skipped`: how many first children the templates leave out, here and on the way down through each first child. */
function patchChildren(
  live: Node,
  previous: Node,
  next: Node,
  preserveReferences: boolean,
  [skip = 0, ...skippedBelow]: readonly number[] = [],
): void {
  const liveChildren: ChildNode[] = [];
  for (let child: ChildNode | null = live.childNodes.item(skip); child; child = child.nextSibling) {
    liveChildren.push(child);
  }
  const previousChildren = [...previous.childNodes];
  const nextChildren = [...next.childNodes];
  if (liveChildren.length !== previousChildren.length) {
    // Decoration has added or removed some: the children can't be matched any more, and are all replaced.
    for (const child of liveChildren.splice(0)) child.remove();
  }
  for (let index = 0; index < Math.max(liveChildren.length, nextChildren.length); index += 1) {
    const liveChild = liveChildren[index];
    const previousChild = previousChildren[index];
    const nextChild = nextChildren[index];
    if (liveChild && previousChild && nextChild) {
      patchNode(liveChild, previousChild, nextChild, preserveReferences, index === 0 ? skippedBelow : []);
    } else if (liveChild) liveChild.remove();
    else if (nextChild) live.appendChild(nextChild.cloneNode(true));
  }
}

/** What the section itself has put a frame around: the frame stays. */
function framedContent(live: Node, name: string): Element | undefined {
  if (name === "PRE") return framedCode(live);
  if (name !== "TABLE" || !(live instanceof Element) || !live.matches("div.prose-table-scroll")) return undefined;
  const [table, ...others] = live.childNodes;
  return table instanceof HTMLTableElement && others.length === 0 ? table : undefined;
}

/** The code inside a block that has got its frame and toolbar, if this is one and nothing else was put in. */
function framedCode(live: Node): Element | undefined {
  if (!(live instanceof Element) || !live.matches("figure.code-block[data-code-index]")) return undefined;
  const parts = elementsOnly(live);
  const [bar, body, expand] = parts ?? [];
  if (
    !parts ||
    parts.length > 3 ||
    !bar?.matches("figcaption.code-block-bar") ||
    !body?.matches("div.code-block-body")
  ) {
    return undefined;
  }
  const [label, actions, ...others] = elementsOnly(bar) ?? [];
  const isBar = label?.matches("span.code-block-lang") && actions?.matches("span.code-block-actions");
  if (!isBar || others.length > 0 || (expand && !expand.matches("button.code-block-expand"))) return undefined;
  const [code, ...more] = elementsOnly(body) ?? [];
  return code?.localName === "pre" && more.length === 0 ? code : undefined;
}

function elementsOnly(parent: Element): Element[] | undefined {
  return parent.childElementCount === parent.childNodes.length ? [...parent.children] : undefined;
}
