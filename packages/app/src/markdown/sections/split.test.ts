import { expect, test } from "vitest";
import { updatePlainMarkdownClassifier } from "./plainText";
import { markdownReferenceDefinitions } from "./references";
import { type MarkdownRenderState, splitMarkdownRenderSections, updateMarkdownRenderState } from "./split";

const paragraph = `${"words ".repeat(180)}\n\n`;

test.each([
  ["a fence", "```\na\n\nb\n```\n"],
  ["a fence inside a list", "- a\n  ```\n  b\n\n  c\n  ```\n\n  d\n"],
  ["a list below its lead-in", "Steps:\n1. a\n\n2. b\n\n   c\n"],
  ["a list with text under it", "- a\n\n  b\n\n- c\n"],
  ["a quote", "> a\n\n> b\n"],
  ["HTML up to its end", "<div>\n\n<div>a</div>\n\n</div>\n"],
  ["a comment", "<!-- a\n\nb -->\n"],
  ["indented code", "    a\n\n    b\n"],
])("never cuts through %s", (_name, block) => {
  const { chunks } = splitMarkdownRenderSections(`${paragraph}${block}\n${paragraph}`, false, 256);
  expect(chunks.join("")).toBe(`${paragraph}${block}\n${paragraph}`);
  expect(chunks.some((chunk) => chunk.includes(block.trimEnd()))).toBe(true);
});

test("gathers small blocks, and keeps the open end apart while the text grows", () => {
  expect(splitMarkdownRenderSections("a\n\nb", false)).toEqual({ chunks: ["a\n\nb"], tail: "" });
  expect(splitMarkdownRenderSections("a\n\nb", true)).toEqual({ chunks: [], tail: "a\n\nb" });
  expect(splitMarkdownRenderSections(`${paragraph}b`, true)).toEqual({ chunks: [paragraph], tail: "b" });
  // A closing fence without its line feed may still grow.
  expect(splitMarkdownRenderSections("```\na\n```", true).chunks).toEqual([]);
  expect(splitMarkdownRenderSections("```\na\n```\nb", true).chunks).toEqual(["```\na\n```\n"]);
});

test("an append looks at the new characters only, and leaves finished sections as they are", () => {
  const text = `${paragraph}- 🦉 a\n- b\n\n${paragraph.repeat(3)}End`;
  let state: MarkdownRenderState | undefined;
  let extra = 0;
  for (let end = 1; end <= text.length; end += 1) {
    const before = state;
    const update = updateMarkdownRenderState(state, text.slice(0, end), true);
    state = update.state;
    if (before && update.scannedChars !== 1) extra += 1;
    else if (before) expect(state.chunks).toBe(before.chunks);
    expect(state.chunks.join("") + state.tail).toBe(text.slice(0, end));
  }
  // More is looked at only where a block has ended.
  expect(extra).toBeLessThan(8);
  expect(state?.chunks.length).toBeGreaterThan(2);
});

test("when a stream ends its sections stay, and code is a section of its own from its first line on", () => {
  const text = `Intro:\n\n\n\`\`\`ts\na\n\n\nb\n\`\`\`\n\n\n${paragraph}\n\n\n${paragraph}\n\nEnd`;
  let state: MarkdownRenderState | undefined;
  const starts = new Set<number>();
  for (let end = 1; end <= text.length; end += 1) {
    state = updateMarkdownRenderState(state, text.slice(0, end), true).state;
    starts.add(end - state.tail.length);
  }
  const { chunks } = updateMarkdownRenderState(state, text, false).state;
  expect(chunks.join("")).toBe(text);
  expect(chunks.slice(0, state?.chunks.length)).toEqual(state?.chunks);
  expect(starts).toContain(text.indexOf("```ts"));
});

test("a list stays one list while its next marker is typed", () => {
  const start = `${paragraph}- ${"a ".repeat(600)}\n\n`;
  let { state } = updateMarkdownRenderState(undefined, start, true);
  for (const end of ["-", "- ", "- b"]) state = updateMarkdownRenderState(state, start + end, true).state;
  expect([state.chunks, state.tail]).toEqual([[paragraph], `${start}- b`.slice(paragraph.length)]);
});

test("a section gets the definitions that it refers to", () => {
  const text = "[Docs]: x 'T'\n[badge]: <b c>\n[link]: l\n```\n[code]: y\n```\n";
  expect(markdownReferenceDefinitions(text, "see [docs]")).toBe('[docs]: <x> "T"');
  expect(markdownReferenceDefinitions(text, "[![alt][badge]][link]").split("\n").length).toBe(2);
  expect(markdownReferenceDefinitions(text, "[docs](a) [link]: b `[badge]` [code]")).toBe("");
});

test.each(["a\n---\nb", "a\n\nb", "a\n  \tb", "    a", "a\n===", "&lt;div&gt;", "&#123;"])(
  "%j isn't plain text",
  (text) => {
    expect(updatePlainMarkdownClassifier(undefined, text, false).plain).toBe(false);
  },
);

test("a growing text is examined where it grew, until it isn't plain", () => {
  let { state, plain } = updatePlainMarkdownClassifier(undefined, "Plain words", true);
  expect(plain).toBe(true);
  const next = updatePlainMarkdownClassifier(state, "Plain words www.", true);
  expect([next.plain, next.scannedChars]).toEqual([false, "Plain words www.".length]);
  ({ state } = next);
  expect(updatePlainMarkdownClassifier(state, "Plain words www. and more", true)).toMatchObject({
    plain: false,
    scannedChars: 0,
  });
});
