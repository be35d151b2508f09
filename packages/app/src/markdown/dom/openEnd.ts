/**
 * A list, table or code block that grows for a long time changes at its end only. Its beginning is left out of the
 * templates, so that an append parses and compares a few rows and not all of them.
 */

/** The beginning of some HTML that stands on the page already, and where it ends in the tree. */
export interface SettledHtml {
  readonly html: string;
  /** Start tags of the elements that are still open there, outermost first. */
  readonly openTags: readonly string[];
  /** For the root and each of these elements: how many of its first child nodes are left out. */
  readonly skipped: readonly number[];
}

export const NOTHING_SETTLED: SettledHtml = { html: "", openTags: [], skipped: [] };

export interface OpenEnd {
  /** What follows the settled beginning, inside copies of the open elements. */
  readonly template: DocumentFragment;
  /** Takes all but the last rows out of the template, once they are on the page. Answers what is settled then. */
  settle(): SettledHtml;
}

/** Shorter HTML is parsed as a whole: that is faster than keeping account of what is settled. */
const MIN_SETTLED_CHARS = 4096;
/** The last characters, which may still change. */
const OPEN_CHARS = 512;
const ROW_TAGS = ["<li>", "<tr>", "<p>", "<div>"];
/**
 * Elements in which the cut may lie: after their start tag alone, the parser goes on just as after all of their
 * content.
 */
const CONTAINERS = "div, details, blockquote, ul, ol, li, table, tbody, pre, code";
const CUT = "<!--cut-->";

export function parseHtml(html: string): DocumentFragment {
  const template = document.createElement("template");
  template.innerHTML = html;
  return template.content;
}

function startTagOf(element: Element): string {
  const holder = element.ownerDocument.createElement("div");
  holder.append(element.cloneNode(false));
  return holder.innerHTML.slice(0, -`</${element.localName}>`.length);
}

/** Nothing when the HTML doesn't go on from what was settled. */
export function parseOpenEnd(html: string, settled: SettledHtml): OpenEnd | undefined {
  if (!html.startsWith(settled.html)) return undefined;
  const opening = settled.openTags.join("");
  const from = settled.html.length;
  const cut = Math.max(...ROW_TAGS.map((tag) => html.lastIndexOf(tag, html.length - OPEN_CHARS)));
  // The parser itself tells where in the tree the cut lies: a comment marks it.
  const isFurther = cut > Math.max(from, MIN_SETTLED_CHARS);
  const marked = isFurther ? parseHtml(opening + html.slice(from, cut) + CUT + html.slice(cut)) : undefined;
  const row = marked && takeCut(marked);
  const template = marked && row ? marked : parseHtml(opening + html.slice(from));
  if (!beginsWithElements(template, settled.openTags)) return undefined;
  return { template, settle: () => (row ? settleBefore(row, html.slice(0, cut), settled) : settled) };
}

/** Removes the mark. Answers the elements that lead to the row behind it, the row last. */
function takeCut(template: DocumentFragment): Element[] | undefined {
  const mark = document.createTreeWalker(template, NodeFilter.SHOW_COMMENT).nextNode();
  const row = mark?.nextSibling;
  if (!(mark instanceof Comment) || !(row instanceof Element)) return undefined;
  mark.remove();
  const path = [row];
  for (let parent = row.parentElement; parent; parent = parent.parentElement) {
    if (!parent.matches(CONTAINERS)) return undefined;
    path.unshift(parent);
  }
  return path;
}

/** What has no place in a table is put before it, and then the template no longer lines up with the page. */
function beginsWithElements(template: DocumentFragment, tags: readonly string[]): boolean {
  let parent: Node = template;
  for (const tag of tags) {
    if (!(parent.firstChild instanceof Element) || startTagOf(parent.firstChild) !== tag) return false;
    parent = parent.firstChild;
  }
  return true;
}

function settleBefore(path: readonly Element[], html: string, before: SettledHtml): SettledHtml {
  let isSameParent = true;
  const skipped = path.map((element, depth) => {
    const earlier = isSameParent ? (before.skipped[depth] ?? 0) : 0;
    let count = 0;
    for (; element.previousSibling; count += 1) element.previousSibling.remove();
    if (count > 0) isSameParent = false;
    return earlier + count;
  });
  return { html, openTags: path.slice(0, -1).map(startTagOf), skipped };
}
