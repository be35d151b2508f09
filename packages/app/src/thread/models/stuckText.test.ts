import { Marked } from "marked";
import { expect, test } from "vitest";
import { markdownText } from "./markdownText";
import { StuckTextTokenizer } from "./stuckText";

const TIMES = 3000;
const markdown = new Marked().setOptions({ tokenizer: new StuckTextTokenizer() });

test.each([
  [">", "x", ""],
  ["- ", "x", ""],
  ["1. > * ", "x", ""],
  ["*a **b ", "x", "** *"],
  ["*a _b ", "x", " b_ a*"],
  ["**", "x", "**"],
  ["~~a ", "x", " a~~"],
])("%j again and again is shown as written", (before, middle, after) => {
  const text = before.repeat(TIMES) + middle + after.repeat(TIMES);
  expect(markdownText(text)).toBe(text);
  expect(markdownText(`${text}\n\nThen **all** is well`)).toContain("Then");
  expect(markdownText("Then *all **is** well*")).toBe("Then all is well");
});

test("tags that nobody closes don't nest without end", () => {
  const html = markdown.parse(`a ${"<b>".repeat(TIMES)}\n\nThen **all** is well`, { async: false });
  expect(html).toContain("<strong>all</strong>");
  expect(html.match(/<b>/g)?.length).toBeLessThan(100);
  expect(html.match(/&lt;b&gt;/g)?.length).toBeGreaterThan(TIMES - 100);
});

test.each([
  [`${"> ".repeat(8)}a`, "<blockquote>", 8],
  [Array.from({ length: 12 }, (_, depth) => `${"  ".repeat(depth)}- a`).join("\n"), "<ul>", 12],
  ["A line with **bold** and *slanted* words\n".repeat(400), "<strong>", 400],
  ["<b>a</b><br>\n".repeat(400), "<b>", 400],
  [`<ul>${"<li>a".repeat(400)}</ul>`, "<li>", 400],
  [`2 * 3 * 4 and *.ts, `.repeat(50).concat("**end**"), "<strong>", 1],
])("what people write keeps its marks: %#", (text, tag, count) => {
  expect(markdown.parse(text, { async: false }).split(tag)).toHaveLength(count + 1);
});
