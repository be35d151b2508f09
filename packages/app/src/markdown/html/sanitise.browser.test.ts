import { expect, test } from "vitest";
import { loadMathRenderer } from "./mathRenderer";
import { renderMarkdown, renderSectionsHtml } from "./render";
import { sanitizeMarkdownHtml } from "./sanitise";
import { renderStreamingHtml } from "./streamingHtml";

test.each([
  ["sandbox:/work/a.pdf", true],
  ["sandbox://work/a.pdf", false],
  ["sandbox:/work/a.pdf?x", false],
  ["file:///work/a.pdf", true],
  ["file:////share/a.pdf", false],
  ["C:\\work\\a.ts:3", true],
  ["C:/work/a.ts#L3", true],
  ["https://example.org/", true],
  ["docs/a.md", true],
  ["javascript:alert(1)", false],
  ["data:text/html,x", false],
])("a link to %j keeps its target: %s", (href, isKept) => {
  const link = document.createElement("a");
  link.setAttribute("href", href);
  expect(sanitizeMarkdownHtml(link.outerHTML).includes("href")).toBe(isKept);
});

test.each([
  ['<p class="backdrop">a</p>', "<p>a</p>"],
  ['<code class="language-ts x">a</code>', '<code class="language-ts">a</code>'],
  ['<b style="color: red">a</b>', '<b style="color: red">a</b>'],
  ['<b style="background: url(x)">a</b>', "<b>a</b>"],
  ['<b style="position: \\66ixed">a</b>', "<b>a</b>"],
  ['<b data-note="1" data-code-action="copy" data-message-id="m">a</b>', '<b data-note="1">a</b>'],
  ['<div role="dialog" aria-modal="true">a</div>', '<div role="dialog">a</div>'],
  // Code is found by its tags in the clean text, so they must never stand inside an attribute.
  ['<b title="<pre><code>">a</b>', '<b title="&lt;pre&gt;&lt;code&gt;">a</b>'],
  ['<button popovertarget="p">a</button><dialog open>b</dialog>', "<button>a</button>b"],
])("%j becomes %j", (html, clean) => {
  expect(sanitizeMarkdownHtml(html)).toBe(clean);
});

test("what streams is as clean as what has ended", () => {
  const text =
    'a <b onclick="x()">b</b> [c](javascript:x) [d](https://e.org "t")\n\n<div>\n\n**e**\n\n</div>\n\n`<f>` "g"';
  expect(renderStreamingHtml(text)).toBe(renderMarkdown(text));
  const plain = "# a\n\n- **b** `<c>`\n\n|a|b|\n|-|:-:|\n|1|2|\n\n```c++\nx\n```";
  expect(renderStreamingHtml(plain)).toBe(renderMarkdown(plain));
});

test("an inert formula keeps its MathML alone, an interactive one its TeX too", async () => {
  const renderer = await loadMathRenderer();
  const segments = [{ kind: "text" as const, text: "$x^2$ and $\\frac{a}{b}$" }];
  const inert = renderSectionsHtml(segments, renderer, true);
  expect(inert.match(/<math/g)?.length).toBe(2);
  expect(inert).not.toMatch(/class=|katex/);
  const interactive = renderSectionsHtml(segments, renderer);
  expect(interactive).toContain('<annotation encoding="application/x-tex">x^2</annotation>');
  expect(interactive).toMatch(/katex-html[\s\S]*vlist/);
  expect(renderSectionsHtml([{ kind: "display-math", text: "\\nonsense{" }], renderer)).toContain("katex-error");
});
