import "../ui/tokens.css";
import "../ui/base.css";
import { Lexer } from "marked";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { getLocale, setLocale } from "../i18n/translate";
import { onPageEvent } from "../util/pageEvents";
import { findLine } from "./dom/anchors";
import { Markdown } from "./Markdown";
import type { MarkdownProps } from "./markdownProps";
import { WorkspaceReferenceVerifierContext } from "./references/contexts";
import type { WorkspaceReferenceVerifier } from "./references/verifier";

let host: HTMLElement;
let root: Root;
const locale = getLocale();

beforeEach(() => {
  setLocale("en");
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
  setLocale(locale);
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const show = (props: MarkdownProps) => flushSync(() => root.render(<Markdown {...props} />));
const type = (text: string, from = 0) => {
  for (let end = from + 1; end <= text.length; end += 1) {
    show({ text: text.slice(0, end), streaming: true, streamingKey: "part" });
  }
};
const find = (selector: string) => {
  const element = host.querySelector<HTMLElement>(selector);
  if (!element) throw new Error(`nothing matches ${selector} in ${host.innerHTML}`);
  return element;
};

test("text that is written letter by letter ends as bold, and a selection above it stays", () => {
  const above = "A first paragraph with *some* words.\n\n";
  type(above);
  const selected = find("p").firstChild;
  getSelection()?.setBaseAndExtent(selected as Node, 2, selected as Node, 7);
  type(`${above}**a** and on.\n\n${"More words follow here. ".repeat(60)}\n\nEnd`, above.length);
  expect(find("strong").textContent).toBe("a");
  expect(getSelection()?.toString()).toBe("first");
  show({ text: `${above}**a** and on.`, streamingKey: "part" });
  expect(getSelection()?.toString()).toBe("first");
});

test("words between two beats wait for the next one, but neither in a hidden page nor when the answer ends", async () => {
  const grow = (text: string) => {
    show({ text: `**a** ${text}`, streaming: true, streamingKey: "part" });
    return host.textContent.trim();
  };
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 33);
  const frame = vi.spyOn(document.timeline, "currentTime", "get").mockReturnValue(-1);
  expect([grow("b"), grow("b c")]).toEqual(["a b", "a b c"]);
  frame.mockReturnValue(-2);
  expect(grow("b c d")).toBe("a b c");
  await expect.poll(() => host.textContent.trim()).toBe("a b c d");
  frame.mockReturnValue(-3);
  expect(grow("b c d e")).toBe("a b c d");
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  expect(grow("b c d e f")).toBe("a b c d e f");
  hidden.mockRestore();
  expect(grow("b c d e f g")).toBe("a b c d e f");
  show({ text: "**a** end", streamingKey: "part" });
  expect(host.textContent.trim()).toBe("a end");
});

test("a selection in plain text stays when the text becomes rich", () => {
  const text = "Plain words. ".repeat(400);
  show({ text, streaming: true, streamingKey: "part" });
  const plain = find(".prose-plain").firstChild;
  getSelection()?.setBaseAndExtent(plain as Node, 6, plain as Node, 11);
  show({ text: `${text}\n\n**b**`, streaming: true, streamingKey: "part" });
  expect(host.querySelector(".prose-plain")).toBeNull();
  expect(getSelection()?.toString()).toBe("words");
});

test("a selection under text that is rewritten goes away instead of moving to other words", () => {
  show({ text: "**one** two", streamingKey: "part", streaming: true });
  const text = find("strong").firstChild;
  getSelection()?.setBaseAndExtent(text as Node, 0, text as Node, 3);
  show({ text: "**six** two", streamingKey: "part", streaming: true });
  expect(getSelection()?.toString()).toBe("");
});

test.each(["forwards", "backwards"])("texts that move take a selection over both along: %s", async (way) => {
  const showIn = (place: string) =>
    flushSync(() =>
      root.render(
        <section key={place}>
          <Markdown text="It **begins** here." streamingKey="first" />
          <Markdown text="It **ends** here." streamingKey="last" />
        </section>,
      ),
    );
  showIn("turn");
  await Promise.resolve(); // the reader selects in a later task
  const [begins, ends] = [...host.querySelectorAll("strong")].map(({ firstChild }) => firstChild as Node);
  const [from, to] = way === "forwards" ? [begins, ends] : [ends, begins];
  getSelection()?.setBaseAndExtent(from as Node, 2, to as Node, 3);
  const selected = getSelection()?.toString();
  showIn("answer");
  expect(begins?.isConnected).toBe(false);
  expect(selected).toContain(" here.");
  expect(getSelection()?.toString()).toBe(selected);
});

test("scripts in links and handlers do nothing, and quoted HTML neither covers nor fakes the application", () => {
  show({
    text: `[x](javascript:alert(1)) <img src="data:," onerror="alert(1)"><style>body{display:none}</style>
<form action="/"><b style="position: fixed; top: 0">b</b></form>

<div class="backdrop" data-markdown-math-pending="true" data-testid="local-file-link">quoted</div>`,
  });
  const html = host.innerHTML;
  expect(html).not.toMatch(/javascript:|onerror|<style|<form|fixed|backdrop|math-pending|local-file-link/);
  expect(host.textContent).toContain("quoted");
});

test("quoted HTML that is moved out of its section covers nothing", () => {
  host.style.paddingTop = "60px";
  show({ text: '<div style="position: relative; top: -50px; height: 200px; background: red">cover</div>' });
  const { left, top } = find(".prose").getBoundingClientRect();
  expect(document.elementFromPoint(left + 10, top - 20)).toBe(host);
});

test("prices stay text, formulas are typeset after the stream, also with a pipe in a table", async () => {
  const text = "$5 and $6 each, $x^2$\n\n| a | b |\n|---|---|\n| $a|b$ | \\(2 \\times $5 = 10$\\) |";
  type(text);
  expect([find("p").textContent, find("td").textContent]).toEqual(["$5 and $6 each, $x^2$", "$a|b$"]);
  show({ text, streamingKey: "part" });
  await expect.poll(() => host.querySelectorAll(".katex").length).toBe(3);
  expect(host.querySelector(".katex-error")).toBeNull();
  expect(host.textContent).toContain("$5 and $6 each");
  expect(find("tbody tr").children.length).toBe(2);
  expect(find("tbody td annotation").textContent).toBe("a|b");
});

test("long code starts collapsed; copy says so for a moment", async () => {
  const code = (lines: number) => `\`\`\`ts\n${"x\n".repeat(lines)}\`\`\`\n`;
  show({ text: `${code(28)}\n${code(29)}` });
  const [short, long] = host.querySelectorAll(".code-block");
  expect(short?.querySelector(".code-block-expand")).toBeNull();
  const expand = long?.querySelector<HTMLElement>(".code-block-expand");
  expect([long?.getAttribute("data-collapsed"), expand?.textContent]).toEqual(["true", "Expand all (29 lines)"]);
  expand?.click();
  expect([long?.hasAttribute("data-collapsed"), expand?.textContent]).toEqual([false, "Collapse"]);

  const write = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  const copy = find('[data-code-action="copy"]');
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  copy.click();
  await vi.advanceTimersByTimeAsync(1499);
  expect([copy.textContent, write.mock.calls]).toEqual(["Copied", [["x\n".repeat(28).trimEnd()]]]);
  await vi.advanceTimersByTimeAsync(1);
  expect(copy.textContent).toBe("Copy");
  write.mockRejectedValue(new Error("no permission"));
  copy.click();
  await vi.advanceTimersByTimeAsync(5000);
  expect(copy.textContent).toBe("Copy failed");
  flushSync(() => setLocale("zh-CN"));
  expect([copy.textContent, copy.getAttribute("aria-label")]).toEqual(["复制", "复制这段代码"]);
});

test("a code block keeps its toolbar while the code in it grows", () => {
  const text = "```ts\nconst a = 1;\n";
  type(text);
  const figure = find(".code-block");
  type(`${text}const b = 2;\n`, text.length);
  expect(find(".code-block")).toBe(figure);
  expect(find("pre").textContent).toContain("const b = 2;");
});

test("code is coloured when it has ended, in the page's theme, unless its section is very long", async () => {
  const text = "```ts\nconst a = 1;\n```";
  const tooLong = `\`\`\`ts\n${"let b;\n".repeat(2400)}\`\`\``;
  const keyword = () => host.querySelector<HTMLElement>(".line > span")?.style.color;
  show({ text: `${text}\n\n${tooLong}`, streamingKey: "part" });
  await expect.poll(() => host.querySelectorAll(".code-block").length).toBe(2);
  await expect.poll(keyword).toBe("rgb(135, 48, 223)");
  expect(host.querySelectorAll(".shiki").length).toBe(1);
  expect(find(".shiki").style.backgroundColor).toBe("");
  document.documentElement.dataset["theme"] = "mono";
  await expect.poll(keyword).toBe("rgb(201, 156, 255)");
  delete document.documentElement.dataset["theme"];
});

const ANSWER = `Plain words first, then **bold** ones.

## A heading

| Language | Files |
|:--|--:|
| TypeScript | 128 |
| CSS | 21 |

\`\`\`ts
function greet(name) {
  return name;
}
\`\`\`

1. A list
   - with a list inside
2. and a second entry

~~~~
more code
~~~~

- one
- two

> A quotation.

\`\`\`
a
\`\`\`

Plain words again.

And *more*:

\`\`\`
b
\`\`\`
`;

// A conversation that follows its end moves back whenever the text gets shorter.
test.each([1, 7, 40, 90, 200])("an answer that comes in pieces of %i characters never gets shorter", (size) => {
  const shrunkAt: string[] = [];
  let height = 0;
  const measure = (end: number) => {
    if (host.offsetHeight < height - 1) shrunkAt.push(ANSWER.slice(Math.max(0, end - 20), end));
    height = host.offsetHeight;
  };
  for (let end = size; end < ANSWER.length + size; end += size) {
    show({ text: ANSWER.slice(0, end), streaming: true, streamingKey: "part" });
    measure(end);
    expect(host.querySelector(".prose-plain")?.textContent ?? "").not.toContain("```");
  }
  show({ text: ANSWER, streamingKey: "part" });
  measure(ANSWER.length);
  expect(shrunkAt).toEqual([]);
});

test("the sections of a long answer keep their room while they are out of sight", async () => {
  const text = `${"Some **words**.\n\n```\ncode\n```\n\n".repeat(40)}End`;
  host.style.marginTop = "10000px";
  show({ text, streaming: true, streamingKey: "part" });
  const isSkipped = (code: Element) => !code.checkVisibility({ contentVisibilityAuto: true });
  await expect.poll(() => [...host.querySelectorAll("pre")].filter(isSkipped).length).toBe(32);
  await expect.poll(() => host.querySelectorAll("pre").length).toBe(40);
  const height = host.offsetHeight;
  show({ text, streamingKey: "part" });
  await expect.poll(() => [...host.querySelectorAll("pre")].filter(isSkipped)).toEqual([]);
  expect(host.offsetHeight).toBe(height);
});

test("what was rich never shows as source again, and a task that grows stays a task", () => {
  const text = "- [x] a task\n\nThe **code**:\n\n```ts\nconst a = 1;\n```\n";
  for (let end = "- [x] a".length; end <= text.length; end += 1) {
    show({ text: text.slice(0, end), streaming: true, streamingKey: "part" });
    expect([...host.querySelectorAll(".prose-plain")].filter(({ textContent }) => textContent !== "")).toEqual([]);
    expect(find("li").className).toBe("task-item");
  }
  expect(find("input").ariaLabel).toBe("a task");
});

test("an append lexes and changes the open end alone, and a text that is opened again isn't lexed", async () => {
  const text = Array.from({ length: 20 }, (_, at) => `**${at}** ${"Some words. ".repeat(90)}\n\n`).join("");
  const isRich = () => host.querySelector(".prose-plain, [aria-busy]") === null;
  show({ text: `${text}**end**`, streaming: true, streamingKey: "part" });
  await expect.poll(isRich).toBe(true);
  const tail = find(".markdown-progressive-tail");
  const changed: Node[] = [];
  const changes = new MutationObserver((records) => changed.push(...records.map(({ target }) => target)));
  changes.observe(host, { subtree: true, childList: true, characterData: true, attributes: true });
  const lex = vi.spyOn(Lexer.prototype, "lex");
  const lexInline = vi.spyOn(Lexer.prototype, "inlineTokens");
  show({ text: `${text}**end** more`, streaming: true, streamingKey: "part" });
  await expect.poll(() => tail.textContent).toContain("more");
  expect([lex.mock.calls, lexInline.mock.calls.map(([source]) => source)]).toEqual([[], ["**end** more", "end"]]);
  expect(changed.map((node) => tail.contains(node))).toEqual([true]);

  show({ text: `${text}**end** more`, streamingKey: "part" });
  expect([tail.isConnected, tail.className]).toEqual([true, expect.stringContaining("markdown-progressive-chunk")]);
  lex.mockClear();
  show({ text: `${text}**end** more`, streamingKey: "again" });
  await expect.poll(isRich).toBe(true);
  expect([host.querySelectorAll("strong").length, lex.mock.calls]).toEqual([21, []]);
});

test("a text is as high in the sections in which it grew as it is at once", () => {
  const words = `${"Some words. ".repeat(40)}\n\n`;
  const blocks = [
    "# One\n\n",
    "### Three\n\n",
    "---\n\n",
    "- a\n- b\n\n",
    "> a\n\n",
    "```ts\na\n```\n\n",
    "|a|\n|-|\n|b|\n\n",
  ];
  for (const block of blocks) {
    const text = `${words}${block}${words}${words}${block}Some more.`;
    for (const end of [text.length / 2, text.length]) {
      show({ text: text.slice(0, end), streaming: true, streamingKey: `grown ${block}` });
    }
    show({ text, streamingKey: `grown ${block}` });
    const height = host.offsetHeight;
    show({ text, streamingKey: `at once ${block}` });
    expect([block, host.offsetHeight]).toEqual([block, height]);
  }
});

test("a reference link finds its definition at the other end of a long text, also below a note", async () => {
  const text = `See [the docs][d].\n\n${"Some words that fill a paragraph.\n\n".repeat(300)}[d]: https://example.org/docs\n`;
  show({ text, streaming: true, streamingKey: "part" });
  expect(host.querySelector("a")).toBeNull();
  show({ text, streamingKey: "part" });
  await expect.poll(() => host.querySelector("a")?.getAttribute("href")).toBe("https://example.org/docs");
  show({ text: text.replace("[d]: ", "[^1]: 张三，《方法论》。\n[d]: "), streamingKey: "noted" });
  await expect.poll(() => host.querySelector("a")?.getAttribute("href")).toBe("https://example.org/docs");
});

test("clicks on web links open them in the panel, other addresses do nothing, and the page never navigates", () => {
  const opened: unknown[] = [];
  const stop = onPageEvent("ostrel:open-detail", (detail) => opened.push(detail));
  const address = location.href;
  show({ text: "[web](https://example.org/) [mail](mailto:a@example.org) [part](#part)" });
  for (const link of host.querySelectorAll("a")) link.click();
  expect(opened).toEqual([{ kind: "url", url: "https://example.org/" }]);
  expect(location.href).toBe(address);
  stop();
});

test("a formula is copied once, as it was written, and the lines around it stay", async () => {
  show({ text: "Area $\\pi r^2$, and\n\n$$x^2$$\n\n| a | b |\n|---|---|\n| $y$ | 2 |" });
  await expect.poll(() => host.querySelectorAll(".katex")).toHaveLength(3);
  const copied = (from: Element, to = from) => {
    getSelection()?.setBaseAndExtent(from, 0, to, to.childNodes.length);
    const clipboardData = new DataTransfer();
    from.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
    return { text: clipboardData.getData("text/plain").split(/\n+/), html: clipboardData.getData("text/html") };
  };
  expect(copied(host).text).toEqual(["Area $\\pi r^2$, and", "$$x^2$$", "a\tb", "$y$\t2"]);
  expect(copied(find(".katex-display .mathnormal"), find(".katex-display .msupsub")).text).toEqual(["$$x^2$$"]);
  expect(copied(find("th"), find("td")).html).toMatch(/^<table><thead>.*<td>\$y\$<\/td>.*<\/table>$/s);
});

test("a short column of a table keeps its words in one line beside a wide one", () => {
  host.style.width = "500px";
  show({ text: `| 文件数 | 占比 | x |\n|---|---|---|\n| 128 | 82 % | ${"long words ".repeat(40)} |` });
  const heights = [...host.querySelectorAll("th")].map((cell) => cell.offsetHeight);
  expect(Math.max(...heights)).toBeLessThan(36);
});

test("an Arabic sentence runs from the right, around its code as well, and an English one beside it doesn't", () => {
  show({ text: "مرحبا **بالعالم** `code` نص\n\n- A **b** `c`" });
  const isToTheRight = [...host.querySelectorAll("code")].map((code) => {
    const before = code.parentElement?.querySelector("strong")?.getBoundingClientRect().left ?? 0;
    return before > code.getBoundingClientRect().left;
  });
  expect(isToTheRight).toEqual([true, false]);
});

test("in an Arabic list boxes stand before the words, and code keeps its order", () => {
  show({ text: "- [x] راجع `%1$s`\n- Done\n  ```\n  a;\n  ```" });
  const leftOf = (text: Node | null | undefined, index: number) => {
    const sign = new Range();
    sign.setStart(text ?? host, index);
    sign.setEnd(text ?? host, index + 1);
    return sign.getBoundingClientRect().left;
  };
  const code = find("code").firstChild;
  const places = [leftOf(code, 0), leftOf(code, 3), leftOf(find("input").nextSibling, 1), leftOf(find("li"), 0)];
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  expect(leftOf(find("li + li").firstChild, 0)).toBeGreaterThan(host.offsetWidth / 2);
  const block = find("pre code").firstChild;
  expect(leftOf(block, 0)).toBeLessThan(leftOf(block, 1));
});

test("a table of contents leads to its headings", () => {
  const headings = "# What's new?\n\n## Usage\n\n## Usage\n\n## 用法 (CLI)\n\n<a name='end'></a>";
  show({ text: `[a](#whats-new) [b](#usage-1) [c](#%E7%94%A8%E6%B3%95-cli) [d](#end) [e](#none)\n\n${headings}` });
  const scrolled: string[] = [];
  vi.spyOn(Element.prototype, "scrollIntoView").mockImplementation(function (this: Element) {
    scrolled.push(`${this.localName} ${[...host.querySelectorAll("h2")].indexOf(this as HTMLHeadingElement)}`);
  });
  for (const link of host.querySelectorAll<HTMLElement>("a[href]")) link.click();
  expect(scrolled).toEqual(["h1 -1", "h2 1", "h2 2", "a -1"]);
});

test("a line of the source is found in the text, also in coloured code", async () => {
  const table = "| a | b |\n|---|---|\n| `c` | **d e** f |";
  const text = `# Uses\n\nSee [Uses](#uses) of $x$\n\n## Uses\n\n${table}\n\n\`\`\`js\nlet uses = 1\n\`\`\`\n`;
  show({ text });
  await expect.poll(() => host.querySelectorAll("pre span[style]").length).toBeGreaterThan(1);
  const found = [1, 2, 3, 5, 8, 9, 12].map((line) => findLine(host, text, line)?.localName);
  expect(found).toEqual(["h1", "h1", "a", "h2", "th", "strong", "span"]);
});

test.each([
  ["a drawing", '<svg><a xlink:href="#away"><text>a</text></a></svg>', "svg a"],
  ["an image map", '<map name="m"><area href="#away" shape="default"></map>', "area"],
])("a link in %s doesn't navigate either", (_name, text, link) => {
  show({ text });
  const click = new MouseEvent("click", { bubbles: true, cancelable: true });
  find(link).dispatchEvent(click);
  expect(click.defaultPrevented).toBe(true);
});

const answers = new Map();
beforeEach(() => answers.clear());

function verifierOf(files: Record<string, string>, basis = "same"): WorkspaceReferenceVerifier {
  const verify = async (targets: readonly string[]) =>
    new Map(targets.flatMap((target) => (files[target] ? [[target, files[target]] as const] : [])));
  return Object.assign(verify, { continuity: { answers, basis: () => basis } });
}

const FILES = { "src/a.ts": "/work/src/a.ts" };

function showVerified(verifier: WorkspaceReferenceVerifier, onWorkspacePreview: (target: string) => void): void {
  flushSync(() =>
    root.render(
      <WorkspaceReferenceVerifierContext value={verifier}>
        <Markdown
          text="Look at src/a.ts and `src/none.ts`, not at none.pdf."
          workspaceDirectory="/work"
          onWorkspacePreview={onWorkspacePreview}
        />
      </WorkspaceReferenceVerifierContext>,
    ),
  );
}

test("the numbers of a list have room, also when it grows beyond 99", () => {
  type("98. a\n99. b\n100. c\n\n     1. d\n", 10);
  const sign = document.createElement("span");
  for (const [item, number] of [
    ["ol", "100."],
    ["ol ol", "1."],
  ] as const) {
    const list = find(item);
    sign.textContent = number;
    list.append(sign);
    const room = Number.parseFloat(getComputedStyle(list).paddingLeft) - sign.getBoundingClientRect().width;
    sign.remove();
    // Some room is left between the number and the words.
    expect(room, number).toBeGreaterThan(0);
    expect(room, number).toBeLessThan(16);
  }
});

test("only a file that exists becomes a link, and it stays clickable while a new verifier answers", async () => {
  const opened: string[] = [];
  const onPreview = (target: string) => opened.push(target);
  showVerified(verifierOf(FILES), onPreview);
  expect(host.querySelector(".workspace-path-link")).toBeNull();
  await expect.poll(() => host.querySelectorAll(".workspace-path-link").length).toBe(1);
  const link = () => find(".workspace-path-link");
  expect(link().getAttribute("aria-label")).toBe("Open /work/src/a.ts");
  expect(find("[data-workspace-reference-candidate]").textContent).toBe("src/none.ts");
  link().click();

  const busy = Object.assign(() => new Promise<Map<string, string>>(() => {}), verifierOf(FILES));
  showVerified(busy, onPreview);
  link().click();
  expect(opened).toEqual(["src/a.ts", "src/a.ts"]);
  // The same text in another row.
  flushSync(() => root.render(null));
  showVerified(busy, onPreview);
  await expect.poll(() => host.querySelectorAll(".workspace-path-link").length).toBe(1);

  flushSync(() => setLocale("zh-CN"));
  expect(link().getAttribute("aria-label")).toBe("打开 /work/src/a.ts");
  flushSync(() => setLocale("en"));
  expect(link().getAttribute("aria-label")).toBe("Open /work/src/a.ts");

  // An answer no longer counts when what it was based on has changed.
  showVerified(verifierOf(FILES, "other"), onPreview);
  expect(host.querySelector(".workspace-path-link")).toBeNull();
  await expect.poll(() => host.querySelectorAll(".workspace-path-link").length).toBe(1);
  link().focus();
  await userEvent.keyboard("{Enter}");
  expect(opened.length).toBe(3);
});

test("a file's name that stands alone in bold or in a cell may hold any sign", async () => {
  const files = { "报告（终稿）.docx": "/work/报告（终稿）.docx", "a (1).pdf": "/work/a (1).pdf" };
  flushSync(() =>
    root.render(
      <WorkspaceReferenceVerifierContext value={verifierOf(files)}>
        <Markdown
          text={"**报告（终稿）.docx**: done, **see a (1).pdf**\n\n| File |\n|---|\n| **a (1).pdf** |"}
          workspaceDirectory="/work"
          onWorkspacePreview={() => {}}
        />
      </WorkspaceReferenceVerifierContext>,
    ),
  );
  const paths = () =>
    [...host.querySelectorAll<HTMLElement>("[data-workspace-path]")].map((link) => link.dataset["workspacePath"]);
  await expect.poll(paths).toEqual(Object.values(files));
  expect(host.querySelector("td strong")?.textContent).toContain("a (1).pdf");
});

test("a link to a file with a Chinese name shows that name, and icons stand in the line of their names", async () => {
  const path = "/work/报告/页面.html";
  const files = { [encodeURI("报告/页面.html")]: path, "report.xlsx": "/work/report.xlsx" };
  // The second answer finds the link that the first one has made.
  for (const verifier of [verifierOf(files), verifierOf(files)]) {
    const watched = vi.fn(verifier);
    flushSync(() =>
      root.render(
        <WorkspaceReferenceVerifierContext value={Object.assign(watched, { continuity: verifier.continuity })}>
          <Markdown
            text="见[页面](报告/页面.html)和`report.xlsx`"
            workspaceDirectory="/work"
            workspaceArtifacts={["report.xlsx"]}
            onWorkspacePreview={() => {}}
          />
        </WorkspaceReferenceVerifierContext>,
      ),
    );
    await expect.poll(() => watched.mock.settledResults[0]?.type).toBe("fulfilled");
    await expect.poll(() => host.querySelector(".workspace-path-link")).not.toBeNull();
  }
  const link = find(".workspace-path-link");
  expect([link.title, link.dataset["promptLinkLabel"]]).toEqual(["报告/页面.html", "页面"]);
  getSelection()?.selectAllChildren(host);
  expect(getSelection()?.toString()).toBe("见页面和report.xlsx");
  for (let width = 30; width < 100; width += 1) {
    host.style.width = `${width}px`;
    for (const { children } of [link, find(".workspace-artifact-card")]) {
      const [icon, name] = [...children].map((each) => each.getClientRects()[0]);
      expect(icon?.bottom, `${width} px`).toBeGreaterThan(name?.top ?? 0);
      expect(icon?.bottom, `${width} px`).toBeLessThanOrEqual((name?.bottom ?? 0) + 1);
    }
  }
});

test("answers that say the same leave the text as it is", async () => {
  const onPreview = () => {};
  for (let round = 0; round < 4; round += 1) {
    const verifier = verifierOf(FILES);
    const watched = vi.fn(verifier);
    showVerified(Object.assign(watched, { continuity: verifier.continuity }), onPreview);
    await expect.poll(() => watched.mock.settledResults[0]?.type).toBe("fulfilled");
    await expect.poll(() => host.querySelector(".workspace-path-link")).not.toBeNull();
  }
  const candidates = [...host.querySelectorAll("[data-workspace-reference-candidate]")];
  expect(candidates.map(({ textContent }) => textContent)).toEqual(["src/none.ts", "none.pdf"]);
});

test("a verifier that fails is asked three more times, ever more slowly", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], now: 0 });
  const askedAt: number[] = [];
  const failing = async () => {
    askedAt.push(Date.now());
    throw new Error("busy");
  };
  showVerified(Object.assign(failing, { continuity: verifierOf({}).continuity }), () => {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askedAt).toEqual([0, 250, 1250, 4250]);
});

test("a document has one card in all sections; a phrase around its name belongs to it, a place in it has a link", async () => {
  const filler = "Some words that fill a paragraph and a section of the text.\n\n".repeat(80);
  const opened: string[] = [];
  show({
    text: `下载：《report.xlsx》 is ready.\n\n${filler}See report.xlsx again, not \`other.xlsx\`, \`notes.md:12\` and [Uses](notes.md#uses).`,
    workspaceDirectory: "/work",
    workspaceArtifacts: ["out/report.xlsx", "notes.md"],
    onWorkspacePreview: (target) => opened.push(target),
  });
  const links = () => [...host.querySelectorAll(".workspace-path-link")].map(({ textContent }) => textContent);
  await expect.poll(links).toEqual(["report.xlsx", "notes.md:12", "Uses"]);
  for (const link of host.querySelectorAll<HTMLElement>(".workspace-path-link")) link.click();
  expect(opened).toEqual(["out/report.xlsx", "notes.md:12", "notes.md#uses"]);
  expect(host.querySelectorAll(".workspace-artifact-card").length).toBe(1);
  expect(find("p").textContent).toBe("report.xlsx is ready.");
});

test("inert text has neither links nor controls", () => {
  show({ text: "[a](https://example.org) ![picture](a.png)\n\n- [x] done\n- [ ] open\n\n```ts\nx\n```", inert: true });
  expect(host.querySelector("a, img, button, input, [data-testid^='code']")).toBeNull();
  expect(host.textContent).toMatch(/a picture\s+\[x\]\s+done\s+\[ \]\s+open/);
});

test("links of a document lead to what lies beside it, never out of the workspace", async () => {
  const opened: string[] = [];
  const links = [
    "[a](table.csv)",
    "[b](../README.md)",
    "[c](more.md#install)",
    "[line](../src/a.ts#L12-L14)",
    "[d](LICENSE)",
    "[e](C%23.md)",
    "[f](../../out.md)",
  ];
  const verifier = verifierOf({ "table.csv": "/work/data/table.csv", "C%23.md": "/work/docs/C#.md" });
  flushSync(() =>
    root.render(
      <WorkspaceReferenceVerifierContext value={verifier}>
        <Markdown
          text={links.join(" ")}
          workspaceDirectory="/work"
          workspaceFilePath="/work/docs/notes.md"
          onWorkspacePreview={(target) => opened.push(target)}
        />
      </WorkspaceReferenceVerifierContext>,
    ),
  );
  await expect.poll(() => host.querySelector("[data-workspace-path]")).not.toBeNull();
  for (const link of host.querySelectorAll<HTMLElement>("a, [data-workspace-path]")) link.click();
  expect(opened).toEqual([
    "/work/data/table.csv",
    "/work/README.md",
    "/work/docs/more.md#install",
    "/work/src/a.ts:12",
    "/work/docs/LICENSE",
    "/work/docs/C%23.md",
  ]);
});

test("links of an answer lead to files without an ending, to folders and to lines", async () => {
  const opened: string[] = [];
  show({
    text: "[a](Makefile) [b](src/) [c](file:///work/src/a.ts#L3-L9) [d](mailto:a@example.org) [e](Makefile#L7)",
    workspaceDirectory: "/work",
    onWorkspacePreview: (target) => opened.push(target),
  });
  await expect.poll(() => host.querySelector("[data-workspace-path]")).not.toBeNull();
  for (const link of host.querySelectorAll("a")) link.click();
  expect(opened).toEqual(["/work/Makefile", "/work/src", "/work/src/a.ts#L3", "/work/Makefile:7"]);
});

test("pictures beside a document come through its loader, each once", async () => {
  const loadImage = vi.fn(async (path: string) => ({
    mime: path.endsWith("b.png") ? "image/svg+xml" : "image/png",
    base64: "AAAA",
  }));
  show({
    text: "![one](../img/a.png) [![two](../img/a.png)](b.md) ![Three tides of the harbour](b.png) ![four](../../../x.png)",
    workspaceDirectory: "/work",
    workspaceFilePath: "/work/docs/guide/readme.md",
    workspaceImageLoader: loadImage,
  });
  const states = () =>
    [...host.querySelectorAll("img")].map((image) => image.getAttribute("data-ostrel-markdown-image-state"));
  await expect.poll(states).toEqual(["loaded", "loaded", "failed", "failed"]);
  expect(loadImage.mock.calls.map(([path]) => path)).toEqual(["/work/docs/img/a.png", "/work/docs/guide/b.png"]);
  expect(find('img[alt="Three tides of the harbour"]').offsetWidth, "with its description").toBeGreaterThan(100);
  find('img[alt="Three tides of the harbour"]').click();
  find('img[alt="one"]').click();
  await expect.element(page.getByRole("dialog", { name: "one" })).toBeInTheDocument();
});

test.each(["top", "end"])(
  "a long history can be read at once, and its %s stays in place while the rest comes",
  async (place) => {
    const text = Array.from(
      { length: 1600 },
      (_, at) => `Line **${at}** of the text.${at % 3 ? "" : "\n\n- and\n- more"}\n\n`,
    ).join("");
    host.style.cssText = "height: 400px; overflow: auto";
    // Another text may have used up this frame.
    await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    show({ text });
    const numbers = () => [...host.querySelectorAll("strong")];
    const ends = [numbers().at(0), numbers().at(-1)];
    expect(ends.map((number) => number?.textContent)).toEqual(["0", "1599"]);
    expect(numbers().length).toBeLessThan(1600);
    if (place === "end") host.scrollTop = host.scrollHeight;
    const seen = place === "end" ? ends[1] : ends[0];
    const tops = new Set<number | undefined>();
    while (numbers().length < 1600) {
      await new Promise(requestAnimationFrame);
      tops.add(seen && Math.round(seen.getBoundingClientRect().top));
    }
    await new Promise(requestAnimationFrame);
    expect([seen?.isConnected, tops.size]).toEqual([true, 1]);
  },
);

test("an answer gets no shorter when much text comes at once, nor when it ends", async () => {
  const text = "Some **words**.\n\n\n\n```ts\ncode\n```\n\n\n- a\n\n\n- b\n\n\n\n".repeat(900);
  const heights: number[] = [];
  const watch = new ResizeObserver(() => heights.push(host.offsetHeight));
  watch.observe(host);
  show({ text: text.slice(0, 100), streaming: true, streamingKey: "part" });
  show({ text, streaming: true, streamingKey: "part" });
  await expect.poll(() => host.querySelectorAll("pre").length).toBe(900);
  const sections = [...host.querySelectorAll(".prose")];
  show({ text, streamingKey: "part" });
  heights.push(host.offsetHeight);
  await expect.poll(() => host.querySelector("[data-markdown-settled]")).toBeNull();
  watch.disconnect();
  expect(heights).toEqual(heights.toSorted((a, b) => a - b));
  expect(sections.filter((section) => !section.isConnected)).toEqual([]);
});

test("a picture of the workspace is a link in an answer, since the page can't read it", () => {
  const text = "![The harbour](docs/a.png) [![badge](b.png)](https://example.org) ![c](https://example.org/c.png)";
  const links = () => [...host.querySelectorAll("a")].map((link) => [link.textContent, link.getAttribute("href")]);
  const expected = [
    ["The harbour", "docs/a.png"],
    ["badge", "https://example.org"],
  ];
  for (const streaming of [true, false]) {
    show({ text, streaming, streamingKey: "part", workspaceDirectory: "/work" });
    expect([links(), host.querySelectorAll("img").length]).toEqual([expected, 1]);
  }
});

describe("pictures on the web", () => {
  const address = new URL("/favicon.ico", location.href).href;
  const shown = () => [...host.querySelectorAll("img[src]")].map((image) => image.getAttribute("alt"));
  const pictures = `![first](${address} "Its title")\n\n# b\n\n<img alt="second" src="//example.invalid/a.png" width="1">`;

  test("a press shows those that stand in its text, and they stay when the text is drawn anew", () => {
    show({ text: pictures, streaming: true, streamingKey: "shown" });
    expect(shown()).toEqual([]);
    expect(find("img").title).toContain(location.host);
    find('img[alt="second"]').click();
    expect(shown()).toEqual(["first", "second"]);
    expect(find("img").title).toBe("Its title");
    const grown = `${pictures}\n\n![later](${address}?secret)`;
    show({ text: grown, streaming: true, streamingKey: "shown" });
    expect(shown()).toEqual(["first", "second"]);
    for (const [streamingKey, alts] of [
      ["another", []],
      [undefined, []],
      ["shown", ["first", "second"]],
    ] as const) {
      show({ text: grown, streamingKey });
      expect(shown()).toEqual(alts);
    }
  });

  test("one in a link is shown first, and only then its link is followed", () => {
    const onOpenURL = vi.fn();
    show({ text: `[![](${address})](https://example.invalid/)`, onOpenURL });
    expect(find("img").offsetWidth).toBeGreaterThan(48);
    find("img").click();
    expect([find("img").hasAttribute("src"), onOpenURL.mock.calls.length]).toEqual([true, 0]);
    find("img").click();
    expect(onOpenURL).toHaveBeenCalledWith("https://example.invalid/");
  });

  test("in a file that the user has opened they show as written", () => {
    show({ text: pictures, fetchesFromWeb: true });
    expect([...host.querySelectorAll("img")].map(({ src, title }) => [src, title])).toEqual([
      [address, "Its title"],
      ["https://example.invalid/a.png", ""],
    ]);
    show({ text: pictures });
    expect(shown()).toEqual([]);
  });
});
