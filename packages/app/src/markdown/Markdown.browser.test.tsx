import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getLocale, setLocale } from "../i18n/translate";
import { onPageEvent } from "../util/pageEvents";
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

test("a selection in plain text stays when that part becomes rich", async () => {
  show({ text: `${"Plain words. ".repeat(100)}\n\n**b**`, streaming: true, streamingKey: "part" });
  const plain = find(".prose-plain").firstChild;
  getSelection()?.setBaseAndExtent(plain as Node, 6, plain as Node, 11);
  await expect.poll(() => host.querySelector(".prose-plain")).toBeNull();
  expect(getSelection()?.toString()).toBe("words");
});

test("a selection under text that is rewritten goes away instead of moving to other words", () => {
  show({ text: "**one** two", streamingKey: "part", streaming: true });
  const text = find("strong").firstChild;
  getSelection()?.setBaseAndExtent(text as Node, 0, text as Node, 3);
  show({ text: "**six** two", streamingKey: "part", streaming: true });
  expect(getSelection()?.toString()).toBe("");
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

test("prices stay text, formulas are typeset, also with a pipe in a table", async () => {
  show({ text: "$5 and $6 each, $x^2$\n\n| a | b |\n|---|---|\n| $a|b$ | c |" });
  await expect.poll(() => host.querySelectorAll(".katex").length).toBe(2);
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
  copy.click();
  await expect.poll(() => copy.textContent).toBe("Copied");
  expect(write).toHaveBeenCalledWith("x\n".repeat(28));
  const copiedAt = performance.now();
  await expect.poll(() => copy.textContent, { timeout: 3000 }).toBe("Copy");
  expect(performance.now() - copiedAt).toBeGreaterThan(1200);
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

test("a reference link finds its definition at the other end of a long text", async () => {
  const text = `See [the docs][d].\n\n${"Some words that fill a paragraph.\n\n".repeat(300)}[d]: https://example.org/docs\n`;
  show({ text, streaming: true, streamingKey: "part" });
  expect(host.querySelector("a")).toBeNull();
  show({ text, streamingKey: "part" });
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

function verifierOf(files: Record<string, string>, key = "same"): WorkspaceReferenceVerifier {
  const verify = async (targets: readonly string[]) =>
    new Map(targets.flatMap((target) => (files[target] ? [[target, files[target]] as const] : [])));
  return Object.assign(verify, { continuity: { owner: files, current: () => true, key: () => key } });
}

const FILES = { "src/a.ts": "/work/src/a.ts" };

function showVerified(verifier: WorkspaceReferenceVerifier, onWorkspacePreview: (target: string) => void): void {
  flushSync(() =>
    root.render(
      <WorkspaceReferenceVerifierContext value={verifier}>
        <Markdown
          text="Look at src/a.ts and `src/none.ts`."
          workspaceDirectory="/work"
          onWorkspacePreview={onWorkspacePreview}
        />
      </WorkspaceReferenceVerifierContext>,
    ),
  );
}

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

  flushSync(() => setLocale("zh-CN"));
  expect(link().getAttribute("aria-label")).toBe("打开 /work/src/a.ts");
});

test("a document has one card in all sections; a phrase around its name belongs to it", async () => {
  const filler = "Some words that fill a paragraph and a section of the text.\n\n".repeat(80);
  show({
    text: `下载：《report.xlsx》 is ready.\n\n${filler}See report.xlsx again, not \`other.xlsx\`.`,
    workspaceDirectory: "/work",
    workspaceArtifacts: ["out/report.xlsx"],
    onWorkspacePreview: () => {},
  });
  await expect.poll(() => host.querySelectorAll(".workspace-path-link").length, { timeout: 5000 }).toBe(1);
  expect(host.querySelectorAll(".workspace-artifact-card").length).toBe(1);
  expect(find("p").textContent).toBe("report.xlsx is ready.");
});

test("inert text has neither links nor controls", () => {
  show({ text: "[a](https://example.org) ![picture](a.png)\n\n- [x] done\n- [ ] open\n\n```ts\nx\n```", inert: true });
  expect(host.querySelector("a, img, button, input, [data-testid^='code']")).toBeNull();
  expect(host.textContent).toMatch(/a picture\s+\[x\]\s+done\s+\[ \]\s+open/);
});

test("pictures beside a document come through its loader, each once", async () => {
  const loadImage = vi.fn(async (path: string) => ({
    mime: path.endsWith("b.png") ? "image/svg+xml" : "image/png",
    base64: "AAAA",
  }));
  show({
    text: "![one](../img/a.png) ![two](../img/a.png) ![three](b.png) ![four](../../../x.png)",
    workspaceDirectory: "/work",
    workspaceFilePath: "/work/docs/guide/readme.md",
    workspaceImageLoader: loadImage,
  });
  const states = () =>
    [...host.querySelectorAll("img")].map((image) => image.getAttribute("data-ostrel-markdown-image-state"));
  await expect.poll(states).toEqual(["loaded", "loaded", "failed", "failed"]);
  expect(loadImage.mock.calls.map(([path]) => path)).toEqual(["/work/docs/img/a.png", "/work/docs/guide/b.png"]);
});

test("history is laid out first and shown when all of it is ready", async () => {
  show({ text: "A **line** of text.\n\n".repeat(400) });
  const container = find(".markdown-history");
  expect(getComputedStyle(container).visibility).toBe("hidden");
  await expect.poll(() => getComputedStyle(container).visibility, { timeout: 5000 }).toBe("visible");
  expect(host.querySelector(".prose-plain")).toBeNull();
});
