import { expect, test } from "vitest";
import { loadMathRenderer } from "./mathRenderer";
import { REMOTE_SOURCE } from "./remoteImages";
import { renderMarkdown, renderSearchableMarkdown, renderSectionsHtml } from "./render";
import { sanitizeMarkdownHtml } from "./sanitise";
import { createStreamingRenderer } from "./streamingHtml";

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
  ["main.ts:42", true],
  ["example.com:8080", false],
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
  ['<b data-right-tab-id="1" data-code-action="copy" title="m">a</b>', '<b title="m">a</b>'],
  [
    '<audio autoplay controls src="a.ogg"></audio><label for="x">a</label>',
    '<audio controls="" src="a.ogg"></audio><label>a</label>',
  ],
  ['<div role="dialog" aria-modal="true">a</div>', '<div role="dialog">a</div>'],
  // Code is found by its tags in the clean text, so they must never stand inside an attribute.
  ['<b title="<pre><code>">a</b>', '<b title="&lt;pre&gt;&lt;code&gt;">a</b>'],
  ['<button popovertarget="p">a</button><dialog open>b</dialog>', "<button>a</button>b"],
  ['<svg><image href="file:///\\\\host\\a.png"></image></svg>', "<svg><image></image></svg>"],
])("%j becomes %j", (html, clean) => {
  expect(sanitizeMarkdownHtml(html)).toBe(clean);
});

test.each([
  ["Promise<string> and vector<int> v", "<p>Promise&lt;string&gt; and vector&lt;int&gt; v</p>"],
  ["make <!nocheck> if a <!b && c> d", "<p>make &lt;!nocheck&gt; if a &lt;!b &amp;&amp; c&gt; d</p>"],
  ["the <Button> in <Suspense fallback={a}>", "<p>the &lt;Button&gt; in &lt;Suspense fallback={a}&gt;</p>"],
  ["<Link to='/a'>\n**b**\n</Link>", "<p>&lt;Link to='/a'&gt;<br><strong>b</strong><br>&lt;/Link&gt;</p>"],
  ["<DIV>\nMap<K, V> or List<T>\n</DIV>", "<div>\nMap&lt;K, V&gt; or List&lt;T&gt;\n</div>"],
  ["H<sub>2</sub>O <!-- a -->", "<p>H<sub>2</sub>O </p>"],
  ["a <title> and\n\n<script> b", "<p>a &lt;title&gt; and</p>\n<p>&lt;script&gt; b</p>"],
  ["not <div> but <p>, as in <code>", "<p>not &lt;div&gt; but &lt;p&gt;, as in <code></code></p><code>\n</code>"],
  ["a <div>b</div>", "<p>a </p><div>b</div><p></p>"],
])("%j shows as %j", (text, html) => {
  const template = document.createElement("template");
  template.innerHTML = renderMarkdown(text);
  expect(template.innerHTML.trim()).toBe(html);
});

test("a search finds words and prices, not formulas", () => {
  expect(renderSearchableMarkdown("a $x^2$ for $5 `$y$`\n\n$$\nz\n$$\n")).not.toMatch(/[xz]/);
  expect(renderSearchableMarkdown("a $x^2$ for $5 `$y$`")).toBe("<p>a  for $5 <code>$y$</code></p>\n");
  expect(renderSearchableMarkdown("![The harbour](a.png)")).toContain("The harbour</a>");
});

test("a text that streams is sanitised like a finished one", () => {
  const text =
    'a <b onclick="x()">b</b> [c](javascript:x) [d](https://e.org "t")\n\n<div>\n\n**e**\n\n</div>\n\n`<f>` "g"';
  expect(createStreamingRenderer()(text)).toBe(renderMarkdown(text));
  const plain = "# a\n\n- **b** `<c>`\n\n|a|b|\n|-|:-:|\n|1|2|\n\n```c++\nx\n```";
  expect(createStreamingRenderer()(plain)).toBe(renderMarkdown(plain));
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

test("nothing is fetched from the web on its own, and links still lead there", () => {
  const address = "https://example.invalid/a.png?words";
  const hostile = [
    `<img src="${address}" srcset="${address} 2x" alt="badge">`,
    `<img src="//example.invalid/a.png"><video src="${address}" poster="${address}"></video>`,
    `<audio><source src="${address}"></audio><table background="${address}"><tr><td>x</td></tr></table>`,
    `<svg><image href="${address}"/><image xlink:href="${address}"/></svg>`,
    `<img src="https:/example.invalid/a.png"><img src="ht&#9;tps://example.invalid"><img src="\\\\example.invalid\\a">`,
    `<b style="background: image-set('${address}' 1x)">a</b><svg><path mask="url(${address})" fill="url(#a)"/></svg>`,
  ];
  const template = document.createElement("template");
  template.innerHTML = sanitizeMarkdownHtml(`${hostile.join("")}<a href="${address}">here</a>`);
  const loading = [...template.content.querySelectorAll("*")].flatMap((element) =>
    [...element.attributes].filter(
      ({ name, value }) => value.includes("example.invalid") && !(element.localName === "a" && name === "href"),
    ),
  );
  expect(new Set(loading.map(({ name }) => name))).toEqual(new Set([REMOTE_SOURCE]));
  expect(template.content.querySelector("a")?.getAttribute("href")).toBe(address);
  expect(template.content.querySelector("path")?.getAttribute("fill")).toBe("url(#a)");
});
