import { type FindMatch, findTextMatches } from "./findText";

/**
 * Marks matches in the conversation as it is drawn. The text belongs to React: its nodes stay where they are and only
 * lend their words to the marks beside them. Rows that are still written into are left alone, since words would stand
 * there twice until the marks are made anew.
 */

interface TextSegment {
  readonly node: Text;
  readonly start: number;
  readonly end: number;
}

const HIGHLIGHT = 'mark[data-conversation-find-highlight="true"]';
const PEER_MESSAGE = '[data-testid="peer-message"]';
/** The texts of messages. What the closed line of a recorded answer shows stands inside once more. */
const TEXTS = `[data-testid="msg-assistant"], [data-testid="msg-user"], [data-conversation-find-text],
  .question-reply-stack summary > b, .record-stack dt:not(.sr), .record-stack dd`;
/** A subagent's words belong to its own conversation. */
const FOREIGN_TEXT = ".subagent-transcript, .subagent-final-answer";
/** Toolbars aren't text, and the index leaves formulas out. */
const NOT_SEARCHED = `${HIGHLIGHT}, [aria-hidden="true"], [hidden], .code-block-bar, .code-block-expand, .katex`;
/** The blanks between these elements aren't shown: a mark there would stand in the table like a cell of its own. */
const WITHOUT_WORDS = "table, thead, tbody, tfoot, tr, ul, ol, dl";
const BUSY_TEXT = ".markdown-progressive[aria-busy]";
/** A single letter may have ten thousand matches: marking them all would hold up the next letter for seconds. */
const MARKED_AROUND = 500;
const READER_INPUTS = ["wheel", "pointerdown", "keydown"] as const;
const STREAMING = '[data-streaming="true"], [data-live-activity-row="true"]';

function collectFindText(texts: readonly Element[]): {
  readonly text: string;
  readonly segments: readonly TextSegment[];
} {
  const segments: TextSegment[] = [];
  let text = "";
  for (const [index, source] of texts.entries()) {
    if (index > 0) text += "\n";
    for (const node of listTextNodes(source)) {
      if (node.data === "") continue;
      segments.push({ node, start: text.length, end: text.length + node.data.length });
      text += node.data;
    }
  }
  return { text, segments };
}

function listTextNodes(source: Element): Text[] {
  const nodes: Text[] = [];
  const walker = source.ownerDocument.createTreeWalker(source, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text && !node.parentElement?.closest(NOT_SEARCHED)) nodes.push(node);
  }
  return nodes;
}

/** By message, in the order of the page: one message may stand in several rows, as its work and as its answer. */
function listTextsByMessage(root: Element): ReadonlyMap<string, readonly Element[]> {
  const texts = new Map<string, Element[]>();
  for (const text of root.querySelectorAll(TEXTS)) {
    const messageID = text.closest(FOREIGN_TEXT) ? undefined : messageOf(text);
    if (!messageID) continue;
    const known = texts.get(messageID);
    if (known) known.push(text);
    else texts.set(messageID, [text]);
  }
  return texts;
}

function messageOf(text: Element): string | null | undefined {
  const part = text.closest("[data-source-message-id]");
  if (part) return part.getAttribute("data-source-message-id");
  return text.closest(".thread-message")?.getAttribute("data-source-message-ids");
}

/** What a text node has lent to the marks after it. */
interface LentText {
  readonly node: Text;
  readonly text: string;
  /** What the node has kept. */
  readonly head: string;
  readonly added: readonly ChildNode[];
}

const lentTexts = new WeakMap<Element, LentText>();

function clearFindHighlights(root: Element): void {
  for (const letter of root.querySelectorAll("[data-find-expanded]")) letter.removeAttribute("data-find-expanded");
  for (const lent of new Set([...root.querySelectorAll(HIGHLIGHT)].map((mark) => lentTexts.get(mark)))) {
    if (!lent) continue;
    for (const node of lent.added) node.remove();
    // Anything else is new text that React has written meanwhile.
    if (lent.node.data === lent.head) lent.node.data = lent.text;
  }
}

interface MarkedPiece {
  readonly start: number;
  readonly end: number;
  readonly index: number;
}

/**
 * Marks matches until the returned function is called, also in rows that are drawn later or anew: files turn into
 * links, and a very long text gets its middle over some frames. Matches that the page doesn't show stay without a mark;
 * the count still names them. The page is scrolled to the current match unless `place` says that it has been.
 */
export function keepFindHighlights(
  root: Element,
  query: string,
  matches: readonly FindMatch[],
  currentIndex: number,
  place = { isShown: false },
): () => void {
  const draw = () => {
    markMatches(root, query, matches, currentIndex);
    // Only when the whole text has been drawn it is certain which match is the current one.
    if (!place.isShown) place.isShown = showCurrentMatch(root) && !root.querySelector(BUSY_TEXT);
    observer.takeRecords();
  };
  const observer = new MutationObserver(draw);
  observer.observe(root, { childList: true, characterData: true, subtree: true });
  // A match in a running answer is drawn only at its end, when the reader may have gone elsewhere.
  const leave = () => {
    place.isShown = true;
  };
  for (const input of READER_INPUTS) root.addEventListener(input, leave, { passive: true });
  draw();
  return () => {
    for (const input of READER_INPUTS) root.removeEventListener(input, leave);
    observer.disconnect();
    clearFindHighlights(root);
  };
}

function markMatches(root: Element, query: string, matches: readonly FindMatch[], currentIndex: number): void {
  clearFindHighlights(root);
  if (query.trim() === "") return;
  const byMessage = new Map<string, number[]>();
  for (const [index, { messageID }] of matches.entries()) {
    const indices = byMessage.get(messageID);
    if (indices) indices.push(index);
    else byMessage.set(messageID, [index]);
  }
  const isStreaming = (text: Element) => Boolean(text.closest(STREAMING) ?? text.querySelector(STREAMING));
  for (const [messageID, texts] of listTextsByMessage(root)) {
    const indices = byMessage.get(messageID);
    if (!indices || texts.some(isStreaming)) continue;
    for (const text of texts) text.closest(PEER_MESSAGE)?.setAttribute("data-find-expanded", "true");
    markMessage(texts, query, indices, currentIndex);
  }
}

function showCurrentMatch(root: Element): boolean {
  const current = root.querySelector('[data-conversation-find-current="true"]');
  // A collapsed code block is expanded first: else scrolling to the match would push the code's beginning out of reach.
  current?.closest(".code-block[data-collapsed]")?.querySelector<HTMLElement>(".code-block-expand")?.click();
  for (let fold = current?.closest("details"); fold; fold = fold.parentElement?.closest("details")) fold.open = true;
  current?.scrollIntoView({ block: "center", inline: "nearest" });
  // The browser tells of it only in the next frame: until then, whatever grows would take the view back to the end.
  if (current) root.dispatchEvent(new Event("scroll"));
  // Its row may still be hidden.
  return current?.checkVisibility() === true;
}

function markMessage(texts: readonly Element[], query: string, indices: readonly number[], currentIndex: number): void {
  const { text, segments } = collectFindText(texts);
  const ranges = findTextMatches(text, query).slice(0, indices.length);
  // Segments and matches both come in the order of the text, so one walk pairs them.
  let order = 0;
  for (const { node, start, end } of segments) {
    const pieces: MarkedPiece[] = [];
    for (let range = ranges[order]; range && range.start < end; range = ranges[order]) {
      const index = indices[order] ?? -1;
      if (Math.abs(index - currentIndex) < MARKED_AROUND)
        pieces.push({ start: Math.max(range.start, start) - start, end: Math.min(range.end, end) - start, index });
      if (range.end > end) break;
      order += 1;
    }
    if (pieces.length > 0 && !node.parentElement?.matches(WITHOUT_WORDS)) markText(node, pieces, currentIndex);
  }
}

/** The pieces come in their order and don't overlap. */
function markText(node: Text, pieces: readonly MarkedPiece[], currentIndex: number): void {
  const text = node.data;
  const page = node.ownerDocument;
  const added: ChildNode[] = [];
  let at = pieces[0]?.start ?? text.length;
  const lent: LentText = { node, text, head: text.slice(0, at), added };
  for (const { start, end, index } of pieces) {
    if (start > at) added.push(page.createTextNode(text.slice(at, start)));
    const mark = createMark(page, index, index === currentIndex);
    mark.textContent = text.slice(start, end);
    lentTexts.set(mark, lent);
    added.push(mark);
    at = end;
  }
  if (at < text.length) added.push(page.createTextNode(text.slice(at)));
  node.data = lent.head;
  const fragment = page.createDocumentFragment();
  for (const each of added) fragment.append(each);
  node.after(fragment);
}

function createMark(page: Document, index: number, isCurrent: boolean): HTMLElement {
  const mark = page.createElement("mark");
  mark.className = isCurrent ? "conversation-find-highlight current" : "conversation-find-highlight";
  mark.dataset["conversationFindHighlight"] = "true";
  mark.dataset["conversationFindIndex"] = String(index);
  mark.dataset["testid"] = "conversation-find-highlight";
  if (isCurrent) mark.dataset["conversationFindCurrent"] = "true";
  return mark;
}
