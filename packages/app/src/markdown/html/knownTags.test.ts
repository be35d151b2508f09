import { expect, test } from "vitest";
import { createMarkdownInstance } from "./lexing";

const parse = (text: string) => createMarkdownInstance().parse(text, { async: false });

test("tags that are never closed don't nest without end", () => {
  const html = parse(`a ${"<b>".repeat(3000)}\n\nThen **all** is well`);
  expect(html).toContain("<strong>all</strong>");
  expect(html.match(/<b>/g)?.length).toBeLessThan(200);
  expect(html.match(/&lt;b&gt;/g)?.length).toBeGreaterThan(2800);
});

test.each([
  ["b", "<b>a</b><br>\n".repeat(400)],
  ["li", `<ul>${"<li>a".repeat(400)}</ul>`],
  ["a", '<a name="a">\n\n## A\n\n'.repeat(400)],
  ["pre", `<pre>\n${"Map<string, List<T>> a;\n".repeat(400)}</pre>`],
])("what people write keeps its tags: <%s>", (tag, text) => {
  expect(parse(text)).not.toContain(`&lt;${tag}`);
});
