import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { resolveMarkdownImagePath, resolveRelativeImagePath } from "./images";
import { applyHtmlPatch, type PatchRecord } from "./patch";
import { captureSelection, isSelectionActive, preserveSelectionDuring, restoreSelection } from "./selection";
import { runWhenSettledVisible } from "./settledVisible";
import { createStreamingFade, fadeStart } from "./streamingFade";

let host: HTMLElement;
beforeEach(() => {
  host = document.createElement("div");
  document.body.append(host);
});
afterEach(() => {
  vi.useRealTimers();
  host.remove();
  getSelection()?.removeAllRanges();
});

function section(html: string): HTMLElement {
  const element = document.createElement("div");
  element.innerHTML = html;
  host.append(element);
  return element;
}

const textOf = (element: Element, selector: string): Node => {
  const node = element.querySelector(selector)?.firstChild;
  if (!node) throw new Error(`no text in ${selector}`);
  return node;
};

test("a patch keeps what is the same, and grows text in place", () => {
  const element = section("<p>one</p><p>two</p>");
  let record: PatchRecord | undefined = applyHtmlPatch(element, element.innerHTML, undefined);
  const [first, second] = [...element.children].map((child) => child.firstChild);
  record = applyHtmlPatch(element, "<p>one</p><p>two and more <b>b</b></p><ul><li>x</li></ul>", record);
  expect([element.children[0]?.firstChild, element.children[1]?.firstChild]).toEqual([first, second]);
  expect(element.innerHTML).toBe("<p>one</p><p>two and more <b>b</b></p><ul><li>x</li></ul>");
  applyHtmlPatch(element, "<h2>one</h2>", record);
  expect(element.innerHTML).toBe("<h2>one</h2>");
});

test("a selection over two sections keeps both ends when both are drawn anew", () => {
  const [above, below] = [section("<p>first words</p>"), section("<p>second words</p>")];
  getSelection()?.setBaseAndExtent(textOf(below, "p"), 6, textOf(above, "p"), 6);
  const snapshots = [captureSelection(above), captureSelection(below)];
  above.innerHTML = "<h2>first <b>words</b></h2>";
  below.innerHTML = "<p>sec<i>ond</i> words and more</p>";
  restoreSelection(above, snapshots[0]);
  restoreSelection(below, snapshots[1]);
  expect(getSelection()?.toString().replace(/\s+/g, " ")).toBe("words second");
  // The selection was made upwards, and stays so.
  expect(below.contains(getSelection()?.anchorNode ?? null)).toBe(true);
});

test("toolbars and the second copy of a formula don't shift a selection", () => {
  const element = section("<p>a</p><pre>code</pre>");
  getSelection()?.setBaseAndExtent(textOf(element, "pre"), 1, textOf(element, "pre"), 3);
  preserveSelectionDuring(element, () => {
    element.innerHTML =
      '<p>a<span class="katex-mathml">xyz</span></p><div class="code-block-bar">Copy</div><pre>code</pre>';
  });
  expect(getSelection()?.toString()).toBe("od");
  expect(isSelectionActive(document)).toBe(true);
});

test("new text fades in, in public texts only and not while something is selected", async () => {
  const names = () => [...CSS.highlights.keys()].filter((name) => name === "ostrel-streaming-text").length;
  const grow = (className: string, select = false) => {
    host.className = className;
    const element = section("<p>one</p>");
    element.className = "prose";
    const fade = createStreamingFade(element);
    fade.update("one", true);
    if (select) getSelection()?.selectAllChildren(element);
    const text = textOf(element, "p");
    text.nodeValue = "one two";
    fade.update("one two", true);
    const shown = names();
    fade.dispose();
    return [shown, names()];
  };
  expect(grow("assistant-final-answer")).toEqual([1, 0]);
  expect(grow("assistant-final-answer reasoning")).toEqual([0, 0]);
  expect(grow("")).toEqual([0, 0]);
  await Promise.resolve();
  expect(grow("assistant-final-answer", true)).toEqual([0, 0]);
  expect([fadeStart("a ", "a b"), fadeStart("ab", "ac d"), fadeStart("a", "a ")]).toEqual([2, undefined, undefined]);
});

test.each([
  ["docs", "../img/A.PNG", "img/A.PNG"],
  ["docs", "../../a.png", undefined],
  ["docs", "a.svg", undefined],
  ["docs", "%252e%252e/a.png", "a.png"],
  ["docs", "a.png?x", undefined],
  ["", "https://example.org/a.png", undefined],
])("in %j the picture %j is %j", (folder, source, path) => {
  expect(resolveRelativeImagePath(folder, source)).toBe(path);
});

test("a picture's path is written as its workspace writes paths", () => {
  const context = { workspaceDirectory: "C:\\work", markdownPath: "C:\\work\\docs\\a.md" };
  expect(resolveMarkdownImagePath({ ...context, source: "img/b.png" })?.absolutePath).toBe(
    "C:\\work\\docs\\img\\b.png",
  );
  expect(resolveMarkdownImagePath({ ...context, markdownPath: "D:\\a.md", source: "b.png" })).toBeNull();
});

test("work on a section waits in a conversation until it has been in view for a moment", async () => {
  const element = section("<p>a</p>");
  let calls = 0;
  runWhenSettledVisible(element, () => {
    calls += 1;
  });
  expect(calls).toBe(1);

  host.className = "transcript";
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const cancelled = runWhenSettledVisible(element, () => {
    calls += 1;
  });
  cancelled();
  const work = vi.fn();
  runWhenSettledVisible(element, work);
  while (vi.getTimerCount() === 0) await new Promise(requestAnimationFrame);
  vi.advanceTimersByTime(399);
  host.dispatchEvent(new Event("scroll"));
  vi.advanceTimersByTime(399);
  expect(work).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect([calls, work.mock.calls.length]).toEqual([1, 1]);
});
