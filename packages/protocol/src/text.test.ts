import { expect, test } from "vitest";
import { htmlEscape, sanitizeMarkdownFilename } from "./text";

test("escaped text is safe in quoted attributes", () => {
  expect(htmlEscape(`<a href="x" title='&'>`)).toBe("&lt;a href=&quot;x&quot; title=&#39;&amp;&#39;&gt;");
});

test.each([
  [undefined, "conversation.md"],
  [" .-. ", "conversation.md"],
  ["Notes.MD.md", "Notes.md"],
  ["a..b", "a-b.md"],
  ["a/b:c", "a-b-c.md"],
  ["Ｎｏｔｅ", "Note.md"],
  ["x".repeat(178), `${"x".repeat(176)}.md`],
  ["潮".repeat(100), `${"潮".repeat(79)}.md`],
  [`${"x".repeat(175)}😀😀`, `${"x".repeat(175)}.md`],
])("%j is saved as %j", (title, name) => {
  expect(sanitizeMarkdownFilename(title)).toBe(name);
});
