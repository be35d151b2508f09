import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { renderMarkdown } from "./html/render";
import { sanitizeMarkdownHtml } from "./html/sanitise";
import { buildSectionHtml } from "./html/sectionHtml";
import { createStreamingRenderer } from "./html/streamingHtml";
import { Markdown } from "./Markdown";
import { RichMarkdownSection } from "./RichSection";
import { markdownReferenceDefinitions } from "./sections/references";
import { splitMarkdownRenderSections } from "./sections/split";

/** Tests the renderer with real texts, and with the examples of the standard. */

const README_FILES = import.meta.glob<string>(
  "../../../../node_modules/{marked,react,vite,vitest,dompurify,katex,playwright,lucide-react,esbuild,diff,tinybench,magic-string,picomatch,postcss,rolldown,semver,streamdown,unified,zod}/{README,readme,Readme}.md",
  { query: "?raw", import: "default", eager: true },
);
const READMES = Object.entries(README_FILES).map(
  ([path, text]) => [path.replace(/^.*node_modules\//, ""), text] as const,
);

const [commonmark = ""] = Object.values(
  import.meta.glob<string>("../../../../node_modules/commonmark-spec/spec.txt", {
    query: "?raw",
    import: "default",
    eager: true,
  }),
);

/** As a finished text is shown: section by section, each with the definitions that it uses. */
function historyHtml(text: string, maxChars = 2048): string {
  const { chunks } = splitMarkdownRenderSections(text, false, maxChars);
  return chunks
    .map((chunk) => {
      const referenceDefinitions = chunks.length > 1 ? markdownReferenceDefinitions(text, chunk) : undefined;
      return buildSectionHtml({ text: chunk, referenceDefinitions, inert: false }, undefined).html;
    })
    .join("");
}

/** The document without what makes no difference to a reader. */
function comparable(html: string): string {
  const template = document.createElement("template");
  template.innerHTML = html;
  const { content } = template;
  for (const line of content.querySelectorAll("br")) line.replaceWith("\n");
  content.normalize();
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!node.parentElement?.closest("pre")) node.nodeValue = (node.nodeValue ?? "").replace(/\s+/g, " ");
  }
  return template.innerHTML
    .replace(/\s*(<\/?(?:p|li|ul|ol|h\d|blockquote|pre|hr|div|table|tr|td|th|thead|tbody)\b[^>]*>)\s*/g, "$1")
    .trim();
}

const EXAMPLES = [...commonmark.matchAll(/^`{32} example\n([\s\S]*?)^\.\n([\s\S]*?)^`{32}$/gm)].map(
  ([, markdown = "", html = ""], index) => ({
    number: index + 1,
    markdown: markdown.replaceAll("→", "\t"),
    html: html.replaceAll("→", "\t"),
  }),
);

/**
 * Examples of the standard that are shown in another way, and why. Two differences hold for all of them: a line break
 * in a paragraph is a line break, and HTML passes the sanitiser.
 */
const DIFFERENCES: Readonly<Record<string, readonly number[]>> = {
  "letters beyond ASCII stand in an address as they are; the browser encodes them when it goes there": [32, 33, 503],
  "addresses become links without brackets around them, as on GitHub": [602, 608, 611, 612],
  "elements that no browser knows stand there as written": [150, 163, 201, 491, 524, 536, 613, 614, 615, 617, 623, 628],
  "what would swallow the text behind it stands there as written, as on GitHub": [170, 171, 172, 173, 176, 178],
  "a picture without a text gets one": [475, 581],
  "a single asterisk inside a word opens no emphasis, as an underscore doesn't": [355, 356, 429],
  "three underscores or more are a blank to fill in": [426, 456, 457, 458, 459, 465, 468],
};

/** Without frames, toolbars, marks and colours. */
function undecorated(html: string): string {
  const template = document.createElement("template");
  template.innerHTML = html;
  const { content } = template;
  for (const frame of content.querySelectorAll("figure.code-block"))
    frame.replaceWith(...frame.querySelectorAll("pre"));
  for (const frame of content.querySelectorAll(".prose-table-scroll")) frame.replaceWith(...frame.childNodes);
  for (const line of content.querySelectorAll("br")) line.replaceWith("\n");
  for (const code of content.querySelectorAll("pre")) code.replaceChildren(code.textContent);
  for (const element of content.querySelectorAll("*")) {
    for (const name of element.getAttributeNames()) {
      if (/^(?:class|style|loading|tabindex|aria-|data-)/.test(name)) element.removeAttribute(name);
    }
  }
  return comparable(template.innerHTML);
}

/** What a reader sees of a live text: sections joined. */
function shownDocument(host: Element): string {
  const sections = [...host.querySelectorAll(".prose")].map((section) =>
    section.matches(".prose-plain") ? `<p>${section.innerHTML}</p>` : section.innerHTML,
  );
  return undecorated(sections.join(""));
}

test("shows the examples of CommonMark as the standard does", () => {
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  const known = Object.values(DIFFERENCES).flat();
  const others = EXAMPLES.filter(({ markdown, html }) => {
    flushSync(() => root.render(<Markdown text={markdown} />));
    return shownDocument(host) !== undecorated(sanitizeMarkdownHtml(html));
  });
  root.unmount();
  host.remove();
  expect(EXAMPLES.length).toBeGreaterThan(600);
  expect(others.map(({ number }) => number)).toEqual(known.toSorted((a, b) => a - b));
});

test.each(READMES)("%s is shown whole, and nothing active survives", (_name, text) => {
  const html = historyHtml(text);
  expect(html).not.toMatch(/<(?:script|style|form|iframe|object|embed)\b/i);
  const template = document.createElement("template");
  template.innerHTML = html;
  for (const element of template.content.querySelectorAll("*")) {
    expect(element.getAttributeNames().filter((name) => name.startsWith("on"))).toEqual([]);
  }
  expect(comparable(html)).toBe(comparable(historyHtml(text, 1_000_000)));
});

function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

const STREAMED_CHARS = 12_000;

test.each(READMES)("%s ends as the same document, streamed in pieces or shown at once", async (name, whole) => {
  const text = whole.slice(0, STREAMED_CHARS);
  const random = createRandom(name.length + text.length);
  const hosts = [document.createElement("div"), document.createElement("div")] as const;
  document.body.append(...hosts);
  const [streamed, atOnce] = [createRoot(hosts[0]), createRoot(hosts[1])];
  for (let end = 0; end < text.length; ) {
    end = Math.min(text.length, end + 1 + Math.floor(random() * 120));
    flushSync(() => streamed.render(<Markdown text={text.slice(0, end)} streaming streamingKey="answer" />));
  }
  flushSync(() => streamed.render(<Markdown text={text} streamingKey="answer" />));
  flushSync(() => atOnce.render(<Markdown text={text} />));
  const isReady = () => document.querySelector("[aria-busy]") === null;
  await expect.poll(isReady).toBe(true);
  expect(shownDocument(hosts[0])).toBe(shownDocument(hosts[1]));
  streamed.unmount();
  atOnce.unmount();
  for (const host of hosts) host.remove();
});

const HARD_ENDS = `Prices: 1. two, www. example www.example.org and a@b.example; &amp, **bold**, _it_s and \\*stars\\*.

1
2. three

- a
- b

  more of b
- [x] done and told

> quoted "words" aren't plain
> - here

| a | b |
|---|---|
| c | d | d

\`\`\`ts
const a = "<b>";


  const c = 'd' && 1;
---
\`\`\`

- in a list:

  \`\`\`
  code
    and more
  \`\`\`

    indented

    code
<div>

words <b>in it</b> and words`;

test.each([...READMES, ["hard ends", HARD_ENDS] as const])(
  "%s looks at every moment as if it had been rendered at once",
  (name, whole) => {
    const text = whole.slice(0, 4000);
    const random = createRandom(name.length);
    const render = createStreamingRenderer();
    for (let end = 0; end < text.length; ) {
      end = Math.min(text.length, end + 1 + Math.floor(random() * 12));
      const shown = text.slice(0, end);
      expect(comparable(render(shown)), JSON.stringify(shown.slice(-60))).toBe(
        comparable(createStreamingRenderer()(shown)),
      );
    }
  },
);

const rows = (count: number, row: (index: number) => string) =>
  Array.from({ length: count }, (_, at) => row(at)).join("");
const LIST = rows(150, (at) => `- item **${at}** with [a link](docs/${at}.md)\n${at % 9 ? "" : "  1. inner\n"}`);
const TABLE = `| a | b |\n|---|--:|\n${rows(250, (at) => `| row *${at}* | "${at}" & b |\n`)}`;
const CODE = `\`\`\`ts\n${rows(300, (at) => `if (a < ${at}) b("<p>");\n${at % 7 ? "" : "\n"}`)}`;

// Of these only the last rows are lexed, parsed and compared again.
test.each([
  ["list", `Above.\n\n${LIST}\nBelow.`],
  ["numbered list with space", rows(200, (at) => `${at + 3}. item **${at}** and some more words\n\n`)],
  ["table", `Above.\n\n${TABLE}\nBelow.\n\n${TABLE}`],
  ["list with other line ends", LIST.replaceAll("\n", "\r\n")],
  ["open fence", `Above.\n\n${CODE}`],
  [
    "unclosed element",
    `<div>\n\n${rows(90, (at) => `## ${at}\n\nWords *and* words.\n\n> A quote\n\n`)}${TABLE}\n</div>\n\nEnd`,
  ],
  [
    "quoted page",
    `<div title="a">\n\n${LIST}\n<table>${rows(200, (at) => `<tr><td onclick="x()">${at}</td></tr>\n`)}stray</table>`,
  ],
])("a very long %s is right at every moment of its growth", (_name, text) => {
  const random = createRandom(text.length);
  const host = document.createElement("div");
  const root = createRoot(host);
  const expected = document.createElement("div");
  const outline = (element: Element) => {
    const tags = [...element.querySelectorAll("p, li, ol, tr, td, table, pre, h2, strong, em, a, [onclick]")];
    const toolbars = [...element.querySelectorAll(".code-block-bar, .code-block-expand")];
    const words = toolbars.reduce((all, { textContent }) => all.replace(textContent, ""), element.textContent);
    return [tags.map((tag) => `${tag.localName}${tag.getAttribute("start") ?? ""}`).join(), words.replace(/\s+/g, " ")];
  };
  for (let end = 4000; end < text.length; ) {
    end = Math.min(text.length, end + 1 + Math.floor(random() * 300));
    const view = { text: text.slice(0, end), streaming: end < text.length, inert: false, preserveStructure: true };
    flushSync(() => root.render(<RichMarkdownSection {...view} textKey="part" />));
    expected.innerHTML = view.streaming ? createStreamingRenderer()(view.text) : renderMarkdown(text);
    expect(outline(host), `at ${end}`).toEqual(outline(expected));
  }
  root.unmount();
});
