import { Tokenizer, type Tokens } from "marked";

/**
 * A model that got stuck writes the same signs a thousand times. Read as Markdown they nest deeper than anything could
 * draw, or each of them looks for its partner in all that follows. So such a text is shown as written.
 */

/** So many quotes and lists that begin in one line. */
const STUCK_LINE = /^(?:[ \t]*(?:[>*+-]|\d{1,9}[.)])){32}/;
const MAX_MARK_DEPTH = 10;
const MAX_SEARCHED_CHARS = 1_000_000;
const MAX_OPEN_TAGS = 20;
const TAG = /<\/?[a-z][^<>]*>/gi;
/** They hold nothing, or end where the next one begins. */
const UNNESTED_TAG =
  /^<\/?(?:area|br|col|dd|dt|embed|hr|img|input|li|link|meta|option|p|param|source|t[dhr]|tbody|thead|track|wbr)\b|\/>$/i;

/** What is known of a text while it is read. */
interface Reading {
  readonly by: unknown;
  /** Of the marks that are being read, one inside the other. */
  depth: number;
  searchedChars: number;
  openTags: number;
  /** From now on, marks are text. */
  isStuck: boolean;
}

export class StuckTextTokenizer extends Tokenizer {
  #lastReading: Reading | undefined;

  get #reading(): Reading {
    if (this.#lastReading?.by !== this.lexer) {
      this.#lastReading = { by: this.lexer, depth: 0, searchedChars: 0, openTags: 0, isStuck: false };
    }
    return this.#lastReading;
  }

  override blockquote(source: string): Tokens.Blockquote | undefined {
    return STUCK_LINE.test(source) ? undefined : super.blockquote(source);
  }

  override list(source: string): Tokens.List | undefined {
    return STUCK_LINE.test(source) ? undefined : super.list(source);
  }

  override html(source: string): Tokens.HTML | undefined {
    return this.#unlessTooDeep(super.html(source));
  }

  override tag(source: string): Tokens.Tag | undefined {
    return this.#unlessTooDeep(super.tag(source));
  }

  #unlessTooDeep<T extends Tokens.Generic>(token: T | undefined): T | undefined {
    const reading = this.#reading;
    let open = reading.openTags;
    for (const [tag] of token?.raw.matchAll(TAG) ?? []) {
      if (UNNESTED_TAG.test(tag)) continue;
      open = Math.max(0, open + (tag.startsWith("</") ? -1 : 1));
      if (open > MAX_OPEN_TAGS) return undefined;
    }
    reading.openTags = open;
    return token;
  }

  override emStrong(source: string, masked: string, before = ""): Tokens.Em | Tokens.Strong | undefined {
    return /^[*_]/.test(source) ? this.#readMarks(source, () => super.emStrong(source, masked, before)) : undefined;
  }

  override del(source: string, masked: string, before = ""): Tokens.Del | undefined {
    return source.startsWith("~") ? this.#readMarks(source, () => super.del(source, masked, before)) : undefined;
  }

  #readMarks<T extends Tokens.Generic>(source: string, read: () => T | undefined): T | undefined {
    const reading = this.#reading;
    if (reading.isStuck) return undefined;
    reading.depth += 1;
    const token = reading.depth > MAX_MARK_DEPTH ? undefined : read();
    reading.searchedChars += (token?.raw ?? source).length;
    reading.isStuck ||= reading.depth > MAX_MARK_DEPTH || reading.searchedChars > MAX_SEARCHED_CHARS;
    reading.depth -= 1;
    // The marks around the place are text, too.
    return reading.isStuck ? undefined : token;
  }
}
