import { type Links, Tokenizer, type Tokens } from "marked";
import { findInlineMath } from "./mathSpans";
import { overlapsProtected, protectedRanges } from "./protectedRanges";

/** A formula with "|" stays in one cell: its pipes are covered while the table is cut into cells. */

const DELIMITER_ROW = /^[^\n]*\n[ \t]*[|:-][ \t|:-]*(?:\n|$)/;

type TableTokenizer = (this: Tokenizer, source: string) => Tokens.Table | undefined | false;

export function createMathTableTokenizer(linksFor: (lexer: object, table: string) => Links): TableTokenizer {
  return function table(source) {
    if (!DELIMITER_ROW.test(source)) return false;
    const matched = this.rules.block.table.exec(source)?.[0];
    if (matched === undefined || !/[$\\]/.test(matched)) return false;
    const pipe = unusedMark("\ue000", source);
    const backslash = unusedMark("\ue001", source);
    const links = linksFor(this.lexer, matched);
    const lines = matched.split("\n");
    // No formula of the head holds a pipe if the line below has as many: | US$/h | HK$/h |
    const isPlainHead = countPipes(lines[0]) === countPipes(lines[1]);
    const covered = lines
      .map((line, index) => {
        const isPlain = index === 1 || (index === 0 && isPlainHead);
        return isPlain ? line : coverMath(line, links, pipe, backslash);
      })
      .join("\n");
    if (covered === matched) return false;

    const restore = (text: string) => text.replaceAll(pipe, "|").replaceAll(backslash, "\\");
    const token = Tokenizer.prototype.table.call(this, covered + source.slice(matched.length));
    if (!token) return undefined;
    const queued = new Map(this.lexer.inlineQueue.map((entry) => [entry.tokens, entry]));
    for (const cell of [...token.header, ...token.rows.flat()]) {
      cell.text = restore(cell.text);
      const entry = queued.get(cell.tokens);
      if (entry) entry.src = restore(entry.src);
    }
    token.raw = restore(token.raw);
    return token;
  };
}

const countPipes = (line = "") => line.split("|").length - 1;

function unusedMark(character: string, source: string): string {
  let mark = character;
  while (source.includes(mark)) mark += character;
  return mark;
}

function coverMath(line: string, links: Links, pipe: string, backslash: string): string {
  if (!line.includes("|") || !/[$\\]/.test(line)) return line;
  let covered = "";
  let position = 0;
  let ranges: ReturnType<typeof protectedRanges> | undefined;
  for (let span = findInlineMath(line); span; span = findInlineMath(line, span.end)) {
    if (!span.raw.includes("|")) continue;
    ranges ??= protectedRanges(line, false, links);
    if (overlapsProtected(ranges, span.start, span.end)) continue;
    covered += line.slice(position, span.start) + span.raw.replaceAll("\\", backslash).replaceAll("|", pipe);
    position = span.end;
  }
  return covered + line.slice(position);
}
