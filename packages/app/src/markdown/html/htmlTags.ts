/** Reads the tags of HTML that stands inside Markdown, to know where text is code and not to be touched. */

export interface HtmlTag {
  readonly end: number;
  /** Lower case; nothing for comments and the like. */
  readonly name?: string;
  readonly isClosing: boolean;
  readonly isSelfClosing: boolean;
}

const RAW_TEXT_ELEMENTS = new Set(["code", "pre", "script", "style", "textarea"]);

export function scanHtmlTag(text: string, position: number): HtmlTag | undefined {
  const special = (end: number): HtmlTag => ({ end, isClosing: false, isSelfClosing: false });
  const upTo = (terminator: string) => {
    const at = text.indexOf(terminator, position);
    return special(at < 0 ? text.length : at + terminator.length);
  };
  if (text.startsWith("<!--", position)) return upTo("-->");
  if (text.startsWith("<![CDATA[", position)) return upTo("]]>");
  if (text.startsWith("<!", position)) return special(endOfTag(text, position, ">", true));
  if (text.startsWith("<?", position)) return special(endOfTag(text, position, "?>", false));
  const match = /^<(\/?)([A-Za-z][\w:-]*)/.exec(text.slice(position, position + 64));
  if (!match) return undefined;
  const end = endOfTag(text, position, ">", false);
  return {
    end,
    name: (match[2] ?? "").toLowerCase(),
    isClosing: match[1] === "/",
    isSelfClosing: /\/\s*>$/.test(text.slice(position, end)),
  };
}

/** Just after the first terminator outside quotes (and brackets). */
function endOfTag(text: string, start: number, terminator: string, skipsBrackets: boolean): number {
  let quote = "";
  let depth = 0;
  for (let at = start; at < text.length; at += 1) {
    const character = text.charAt(at);
    if (quote !== "") {
      if (character === quote) quote = "";
    } else if (character === '"' || character === "'") quote = character;
    else if (skipsBrackets && character === "[") depth += 1;
    else if (skipsBrackets && character === "]") depth -= 1;
    else if (depth <= 0 && text.startsWith(terminator, at)) return at + terminator.length;
  }
  return text.length;
}

/** Which raw-text elements are open while HTML pieces are read in order. */
export interface RawTextStack {
  isOpen(): boolean;
  take(tag: HtmlTag): void;
  clear(): void;
}

export function createRawTextStack(): RawTextStack {
  let open: string[] = [];
  return {
    isOpen: () => open.length > 0,
    take({ name, isClosing, isSelfClosing }) {
      if (name === undefined || !RAW_TEXT_ELEMENTS.has(name)) return;
      if (!isClosing) {
        if (!isSelfClosing) open.push(name);
        return;
      }
      const at = open.lastIndexOf(name);
      if (at >= 0) open.splice(at, 1);
    },
    clear() {
      open = [];
    },
  };
}

export type HtmlPiece = { readonly kind: "tag" | "text"; readonly text: string };

/** The tags and the stretches between them, in order. Tags are entered into the stack on the way. */
export function* htmlPieces(html: string, stack: RawTextStack): Generator<HtmlPiece> {
  let textStart = 0;
  let position = html.indexOf("<");
  while (position >= 0) {
    const tag = scanHtmlTag(html, position);
    if (!tag) {
      position = html.indexOf("<", position + 1);
      continue;
    }
    if (position > textStart) yield { kind: "text", text: html.slice(textStart, position) };
    stack.take(tag);
    yield { kind: "tag", text: html.slice(position, tag.end) };
    textStart = tag.end;
    position = html.indexOf("<", textStart);
  }
  if (textStart < html.length) yield { kind: "text", text: html.slice(textStart) };
}

/** Where the end tags begin with which the HTML ends, and the white space between them. */
export function startOfEndTags(html: string): number {
  let start = html.length;
  for (;;) {
    let end = start;
    while (/\s/.test(html.charAt(end - 1))) end -= 1;
    const tag = html.charAt(end - 1) === ">" ? html.lastIndexOf("<", end - 1) : -1;
    if (tag === -1 || html.charAt(tag + 1) !== "/") return start;
    start = tag;
  }
}

export interface WordBlock {
  /** Up to its start tag, its content, and from its end tag on. */
  readonly before: string;
  readonly content: string;
  readonly behind: string;
}

const WORD_BLOCKS = ["p", "li", "h1", "h2", "h3", "h4", "h5", "h6"];

/** The innermost paragraph, item or heading with which the HTML ends, if it has no attributes. */
export function lastWordBlock(html: string): WordBlock | undefined {
  const [start, name = ""] = WORD_BLOCKS.map((each) => [html.lastIndexOf(`<${each}>`), each] as const).reduce(
    (last, each) => (each[0] > last[0] ? each : last),
    [-1, ""],
  );
  const from = start + name.length + 2;
  const to = html.indexOf(`</${name}>`, from);
  if (start === -1 || to === -1 || startOfEndTags(html.slice(to)) !== 0) return undefined;
  return { before: html.slice(0, from), content: html.slice(from, to), behind: html.slice(to) };
}
