import { expect, test } from "vitest";
import { processorTimeOf } from "../../../test/processorTime";
import { escapeHtmlMarkup } from "./lexing";
import { hasMathFormula, normalizeBlockquoteDisplayMath, splitBareDisplayMathBlocks } from "./math";
import { createMathMarkdownRenderer, loadMathRenderer } from "./mathRenderer";
import { findInlineMath } from "./mathSpans";

const math = createMathMarkdownRenderer((text, display) => `<m${display ? " d" : ""}>${escapeHtmlMarkup(text)}</m>`);

test.each([
  ["a $x^2$ b", "x^2"],
  ["$$a\nb$$", "a\nb"],
  ["\\(a\\) and", "a"],
  ["\\\\[a\n\\\\]", "a"],
  ["$5 and $6 each", undefined],
  ["cost $5 $6 $7", undefined],
  ["$5 and then $x$", "x"],
  ["Set $HOME and $PATH first, pay $5-$10", undefined],
  ["$attrs and $slots, $20/$200, US$5 and US$6, $parent/$root", undefined],
  ["$5 each: $x$", "x"],
  ["the $n$th of $m$", "n"],
  ["公式$x_1$的值", "x_1"],
  ["$ x $ and", "x"],
  ["$ a, b $ and $ n - 1 $", "a, b"],
  ["若 $ AB = AC $，则", "AB = AC"],
  ["走了 $ 10 km $ 后", "10 km"],
  ["定义域为 $[-2, 0) \\cup (0, 2]$。", "[-2, 0) \\cup (0, 2]"],
  ["| Input ($/1M tokens [cached]) | Output ($/1M tokens) | Total ($) |", undefined],
  ["| 单价（$） | 总价（$） | Revenue in $ | Cost in $ |", undefined],
  ["| 5 $ | 6 $ |", undefined],
  ["It costs $ 5 and $ 6 a day", undefined],
  ["between 5 $ and 6 $", undefined],
  ["$k$-means ($O(n)$)", "k"],
  ["\\$5 and $6", undefined],
  ["a \\\\$x$", "x"],
  ["$a\nb$", undefined],
  ["$$ and \\(\\)", undefined],
  ["\\(a \\(b\\)", "b"],
  ["\\[Bug\\], \\[1, 2\\] and \\[[#1](https://a.example/1)\\]", undefined],
])("%j holds the formula %j", (text, formula) => {
  expect(findInlineMath(text)?.text).toBe(formula);
});

test.each([
  ["[\n\\frac{a}{b} = 1\n]", true],
  ["[\nplain words here\n]", false],
  ["[\nsee the \\LaTeX manual for more\n]", false],
  ["[\n\\frac{1}{2} [a](b)\n]", false],
  ["```\n[\n\\frac{1}{2}\n]\n```", false],
  ["`$x$` and <code>$x$</code>", false],
  ["<div>$x$</div>", true],
  ["[$x$](a) costs", true],
])("%j is math: %s", (text, expected) => {
  expect(hasMathFormula(text)).toBe(expected);
});

test("a display formula between brackets ends a paragraph, and the text around it keeps its links", () => {
  const text = "See [a]\n[\n\\frac{1}{2}\n]\nand [a]\n\n[a]: x";
  const segments = splitBareDisplayMathBlocks(text);
  expect(segments.map(({ kind }) => kind)).toEqual(["text", "display-math", "text"]);
  expect(segments.map(({ links }) => links?.["a"]?.href)).toEqual(["x", undefined, "x"]);
});

test.each([
  ["", "1. a\n\n   [\n   \\frac{1}{2}\n   ]\n2. b"],
  [" in a quote", "> 1. a\n>\n>    [\n>    \\frac{1}{2}\n>    ]\n> 2. b"],
])("a display formula in a list%s stays in it", (_, text) => {
  const [segment, ...others] = splitBareDisplayMathBlocks(normalizeBlockquoteDisplayMath(text));
  expect(others).toEqual([]);
  expect(math.renderMarkdown(segment?.text ?? "")).toMatch(/<ol>.*<m d>.*<\/li>\n<li>.*<\/ol>\n/s);
});

test("a display formula in a quote stays in it", () => {
  const quoted = normalizeBlockquoteDisplayMath("> a\n> [\n> \\frac{1}{2}\n> ]\n> b\n");
  expect(quoted).toBe("> a\n>\n> $$\n> \\frac{1}{2}\n> $$\n>\n> b\n");
  expect(math.renderMarkdown(quoted)).toContain("<m d>\\frac{1}{2}</m>");
  const fenced = "> ```\n> [\n> \\frac{1}{2}\n> ]\n> ```\n";
  expect(normalizeBlockquoteDisplayMath(fenced)).toBe(fenced);
});

test("formulas are typeset in text, tables and HTML, not in code or names of images", () => {
  const html = math.renderMarkdown(
    "a\n$$\nx\n$$\nb $y$ `$n$`\n\n| a | b |\n|---|---|\n| $a|b$ | \\| |\n\n<div>\n<i>$h$</i> <code>$c$</code>\n</div>\n\n![$i$](p.png)",
  );
  expect([...html.matchAll(/<m[^>]*>([^<]*)<\/m>/g)].map(([, text]) => text)).toEqual(["x", "y", "a|b", "h"]);
  expect(html).toContain('alt="$i$"');
  expect(html.match(/<td>/g)?.length).toBe(2);
});

test.each(["US$/h | HK$/h", "Price [$] | Cost [$]", "单价$|总价$"])(
  "the head of a table may hold prices: %s",
  (head) => {
    const html = math.renderMarkdown(`|${head}|\n|---|---|\n|$P(A|B)$|$ 5 |`);
    expect(html.match(/<th>/g)?.length).toBe(2);
    expect(html).toContain("<m>P(A|B)</m>");
  },
);

test.each(["\\", "\\[", "\\(", "$a", "> \\[\n"])("%j again and again takes no time", (sign) => {
  const text = sign.repeat(5000);
  expect(processorTimeOf(() => expect(hasMathFormula(text)).toBe(false))).toBeLessThan(5000);
});

test("formulas without end are shown as written from where a page has no room for them", () => {
  const renderer = createMathMarkdownRenderer(() => "m".repeat(10_000));
  const html = renderer.renderMarkdown(`${"$a$ ".repeat(1000)}\n`);
  expect(html.length).toBeLessThan(4_000_000);
  expect(html).toContain("$a$ $a$");
  expect(renderer.renderMarkdown("$a$")).toContain("mm");
});

test("a formula that calls itself is given up at once", async () => {
  const { renderDisplayMath } = await loadMathRenderer();
  expect(processorTimeOf(() => renderDisplayMath(String.raw`\def\a#1{\a{#1#1}}\a x`))).toBeLessThan(2000);
});
