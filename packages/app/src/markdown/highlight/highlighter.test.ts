import { expect, test, vi } from "vitest";
import { codeBlockLanguages, hasCodeBlock, highlightCodeBlocksInHtml } from "./codeBlocks";
import { getOstrelHighlighter } from "./highlighter";
import { normalizeCodeLanguage } from "./languages";

test("a grammar that can't be loaded leaves only its own code plain", async () => {
  vi.resetModules();
  vi.doMock("@shikijs/langs/svelte", () => Promise.reject(new Error("missing file")));
  vi.spyOn(console, "warn").mockImplementationOnce(() => {});
  const fresh = await import("./highlighter");
  const highlighter = await fresh.getOstrelHighlighter({ languages: ["svelte", "python"], reviewThemes: false });
  vi.doUnmock("@shikijs/langs/svelte");
  const block = (name: string) => `<pre><code class="language-${name}">a = 1</code></pre>`;
  const coloured = highlightCodeBlocksInHtml(highlighter, block("svelte") + block("py"));
  expect(coloured).toContain(`${block("svelte")}<pre data-lang="python"`);
});

test("loads what is asked for, and everything when nothing is named", async () => {
  const highlighter = await getOstrelHighlighter({ languages: ["text", "unknown", "go"], reviewThemes: false });
  expect(highlighter.getLoadedLanguages()).toEqual(["go"]);
  expect(highlighter.getLoadedThemes().sort()).toEqual(["github-dark", "github-light"]);
  expect(await getOstrelHighlighter({})).toBe(highlighter);
  expect(highlighter.getLoadedThemes().length).toBe(6);
  const languages =
    "c css csharp csv diff go html java javascript jsx json jsonc kotlin markdown python rust sass scss shellscript sql svelte swift toml tsx tsv typescript vue yaml";
  for (const lang of languages.split(" ")) {
    expect(highlighter.codeToHtml("a = 1", { lang, theme: "ostrel-source-dark" })).toContain("<pre");
  }
});

test("colours each block by its fence, and leaves what it can't colour", async () => {
  const highlighter = await getOstrelHighlighter({ languages: ["typescript"], reviewThemes: false });
  const html =
    '<p>a</p><pre><code class="language-ts">const a = "&lt;b&gt;";\n</code></pre><pre><code>x &amp; y</code></pre>';
  expect([hasCodeBlock(html), codeBlockLanguages(html)]).toEqual([true, ["typescript", "text"]]);
  const coloured = highlightCodeBlocksInHtml(highlighter, html);
  expect(coloured).toMatch(/^<p>a<\/p><pre data-lang="typescript"/);
  expect(coloured).toContain('<pre data-lang="text"');
  expect(
    coloured
      .replace(/<[^>]+>/g, "")
      .replaceAll("&#x3C;", "&lt;")
      .replaceAll("&gt;", ">"),
  ).toContain('"&lt;b>"');
  const broken = {
    ...highlighter,
    codeToHtml: () => {
      throw new Error("no grammar");
    },
  };
  expect(highlightCodeBlocksInHtml(broken, html)).toBe(html);
});

test.each([
  ["C++", "text"],
  [" CPP ", "c"],
  ["xhtml", "html"],
  [undefined, "text"],
  ["constructor", "text"],
])("a fence named %j is %s", (name, language) => expect(normalizeCodeLanguage(name)).toBe(language));
