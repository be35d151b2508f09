/**
 * What one line of Markdown says about the blocks around it. No lexer: a few cheap tests that never tear a block apart,
 * and rather keep two blocks together than split one.
 */

export interface Fence {
  readonly marker: string;
  readonly length: number;
}

export type HtmlBlock =
  /** Ends on the first line that contains the terminator. */
  | { readonly kind: "terminator"; readonly terminator: string }
  /** Ends when as many elements of this name are closed as were opened. */
  | { readonly kind: "tag"; readonly tag: string; readonly depth: number };

const TAB = 9;
const SPACE = 32;

export function isBlank(line: string): boolean {
  return line.trim() === "";
}

function indentWidth(line: string): number {
  let width = 0;
  for (let at = 0; at < line.length; at += 1) {
    const code = line.charCodeAt(at);
    if (code === SPACE) width += 1;
    else if (code === TAB) width += 4 - (width % 4);
    else break;
  }
  return width;
}

/** An info string with a backquote makes it inline code that happens to begin the line. */
const FENCE_OPENER = /^[ \t]{0,3}(?:(`{3,})[^`]*$|(~{3,}))/;

export function openingFence(line: string): Fence | undefined {
  const match = FENCE_OPENER.exec(line);
  const run = match?.[1] ?? match?.[2];
  return run === undefined ? undefined : { marker: run.charAt(0), length: run.length };
}

export function closesFence(line: string, fence: Fence): boolean {
  const run = /^[ \t]{0,3}(`{3,}|~{3,})[ \t]*$/.exec(line)?.[1] ?? "";
  return run.length >= fence.length && run.startsWith(fence.marker);
}

const LIST_ITEM = /^([ \t]{0,3})([-+*]|\d+[.)])([ \t]+)/;

/** The column at which a list item's own text begins; nothing for any other line. */
function listContentIndent(line: string): number | undefined {
  const match = LIST_ITEM.exec(line);
  if (!match) return undefined;
  const [, lead = "", marker = "", gap = ""] = match;
  return indentWidth(lead) + marker.length + Math.min(4, Math.max(1, indentWidth(gap)));
}

/** A list marker whose space is still to come. */
export function mayBecomeListItem(line: string): boolean {
  return /^[ \t]{0,3}(?:[-+*]|\d+[.)]?)$/.test(line);
}

function isQuoteLine(line: string): boolean {
  return /^[ \t]{0,3}>/.test(line);
}

/** Whether a fence that closes in this block leaves the block open. */
export function isContainerLine(line: string | undefined): boolean {
  return line !== undefined && (listContentIndent(line) !== undefined || isQuoteLine(line));
}

/** Whether a line after blank ones still belongs to the block that began with `first`. */
export function continuesBlock(first: string | undefined, line: string | undefined): boolean {
  if (first === undefined || line === undefined) return false;
  const contentIndent = listContentIndent(first);
  if (contentIndent !== undefined) return listContentIndent(line) !== undefined || indentWidth(line) >= contentIndent;
  if (isQuoteLine(first)) return isQuoteLine(line);
  return indentWidth(first) >= 4 && indentWidth(line) >= 4;
}

/**
 * The line that decides whether later ones still belong to its block. A list or a quote right below a line of text
 * belongs to the same block, and what follows after a blank line may continue that list.
 */
export function leadingLine(first: string | undefined, line: string): string {
  if (first === undefined) return line;
  const indent = listContentIndent(line);
  if (indent === undefined) return isQuoteLine(line) && !isContainerLine(first) ? line : first;
  const firstIndent = listContentIndent(first);
  return firstIndent === undefined || indent < firstIndent ? line : first;
}

const VOID_ELEMENTS = new Set("area base br col embed hr img input link meta param source track wbr".split(" "));
const TERMINATORS: readonly (readonly [RegExp, string])[] = [
  [/^<!--/, "-->"],
  [/^<!\[CDATA\[/, "]]>"],
  [/^<\?/, "?>"],
  [/^<![A-Z]/, ">"],
];

export function htmlBlockStart(line: string): HtmlBlock | undefined {
  if (!line.includes("<") || indentWidth(line) > 3) return undefined;
  const text = line.trimStart();
  if (!text.startsWith("<") || text.startsWith("</")) return undefined;
  for (const [start, terminator] of TERMINATORS) {
    if (!start.test(text)) continue;
    return text.includes(terminator, terminator.length) ? undefined : { kind: "terminator", terminator };
  }
  const tag = /^<([A-Za-z][A-Za-z0-9-]*)(?=[\s/>]|$)/.exec(text)?.[1]?.toLowerCase();
  if (tag === undefined || VOID_ELEMENTS.has(tag)) return undefined;
  const depth = tagDepthDelta(text, tag);
  return depth > 0 ? { kind: "tag", tag, depth } : undefined;
}

function tagDepthDelta(line: string, tag: string): number {
  if (!line.includes("<")) return 0;
  let delta = 0;
  for (const [whole] of line.matchAll(new RegExp(`</?${tag}(?=[\\s/>])[^>]*>`, "gi"))) {
    if (whole.startsWith("</")) delta -= 1;
    else if (!whole.endsWith("/>")) delta += 1;
  }
  return delta;
}

/** The block after this line, or nothing when it ends here. */
export function continueHtmlBlock(block: HtmlBlock, line: string): HtmlBlock | undefined {
  if (block.kind === "terminator") return line.includes(block.terminator) ? undefined : block;
  const delta = tagDepthDelta(line, block.tag);
  if (delta === 0) return block;
  const depth = block.depth + delta;
  return depth <= 0 ? undefined : { ...block, depth };
}
