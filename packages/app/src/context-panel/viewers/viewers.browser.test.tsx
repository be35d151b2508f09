import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLocale } from "../../i18n/translate";
import { computeHunksInWorker } from "../diff/workerHunks";
import { CodePreview } from "./CodePreview";
import HtmlPreview from "./HtmlPreview";
import { type LoadedPdf, PdfPageCanvas } from "./PdfPageCanvas";
import { scrollToPdfViewport } from "./pdfLayout";

let place: HTMLElement;
let root: Root;
const find = <T extends Element = HTMLElement>(selector: string) => place.querySelector<T>(selector);

beforeEach(() => {
  setLocale("en");
  place = document.createElement("div");
  place.style.cssText = "width:600px;height:400px";
  document.body.append(place);
  root = createRoot(place);
});
afterEach(() => {
  root.unmount();
  place.remove();
});
const show = (view: ReactNode) => root.render(view);

test("a source file shows the wanted line, before and after it gets its colours", async () => {
  const content = Array.from({ length: 300 }, (_, index) => `const line${index + 1} = "${index + 1}";`).join("\n");
  const target = () => find("[data-target-line]")?.textContent?.trim();
  const isInView = () => {
    const line = find("[data-target-line]")?.getBoundingClientRect();
    const view = place.getBoundingClientRect();
    return line !== undefined && line.top >= view.top && line.bottom <= view.bottom;
  };
  show(<CodePreview name="a.ts" content={content} line={200} />);
  await expect.poll(target).toBe('const line200 = "200";');
  expect(isInView()).toBe(true);
  await expect.poll(() => find("[data-preview-renderer]")).not.toBeNull();
  await expect.poll(target).toBe('const line200 = "200";');
  expect(isInView()).toBe(true);
  // After an edit the text stays where the reader is; one that is read for the first time scrolls to the wanted line.
  for (const [added, keepsPlace] of [[1, true] as const, [2, false] as const]) {
    find(".code-preview")?.scrollTo(0, 0);
    show(<CodePreview name="a.ts" content={"\n".repeat(added) + content} line={200} keepsPlace={keepsPlace} />);
    await expect.poll(target).toBe(`const line${200 - added} = "${200 - added}";`);
    expect(isInView()).toBe(!keepsPlace);
  }
  show(<CodePreview name="a.ts" content={content} line={9999} />);
  await expect.poll(target).toBe('const line300 = "300";');
  show(<CodePreview name="a.ts" content={content} line={1.5} />);
  await expect.poll(target).toBeUndefined();
});

test("a source file that is shown again stands where the reader left it, also after a link to a line", async () => {
  const content = Array.from({ length: 300 }, (_, index) => `const line${index + 1} = 1;`).join("\n");
  const view = () => find(".code-preview");
  const isColoured = () => expect.poll(() => find("[data-preview-renderer]")).not.toBeNull();
  const open = async (revealKey: string) => {
    show(null);
    await expect.poll(view).toBeNull();
    show(<CodePreview name="a.ts" path="/p/a.ts" content={content} line={200} revealKey={revealKey} />);
    await isColoured();
    return view()?.scrollTop ?? 0;
  };
  const line200 = await open("first");
  expect(line200).toBeGreaterThan(1000);
  view()?.scrollTo(0, 300);
  await new Promise(requestAnimationFrame);
  expect(await open("first")).toBe(300);
  expect(await open("second")).toBe(line200);
  // An edit changes the colours at once, without a moment in black.
  let wasPlain = false;
  const changes = new MutationObserver(() => {
    wasPlain ||= find("[data-preview-renderer]") === null;
  });
  changes.observe(place, { childList: true, subtree: true });
  show(<CodePreview name="a.ts" path="/p/a.ts" content={`let added = 1;\n${content}`} line={200} revealKey="second" />);
  await expect.poll(() => view()?.textContent).toContain("added");
  changes.disconnect();
  expect(wasPlain).toBe(false);
});

test("a long text keeps its blank lines, also a wanted one, and the line after that stands below it", async () => {
  const content = Array.from({ length: 5_000 }, (_, index) => (index % 400 === 399 ? "" : `${index}`)).join("\n");
  show(<CodePreview name="a.txt" content={content} line={400} />);
  await expect.poll(() => find("[data-target-line]")?.offsetHeight).toBeGreaterThan(0);
  const left = (index: number) => place.querySelectorAll(".line")[index]?.getBoundingClientRect().left;
  expect(left(400)).toBe(left(399));
  expect(find(".code-preview")?.scrollWidth).toBe(place.clientWidth);
  show(<CodePreview name="a.txt" content={content} />);
  await expect.poll(() => find(".line")).toBeNull();
  getSelection()?.selectAllChildren(find("pre") ?? place);
  expect(getSelection()?.toString().split("\n")).toHaveLength(5_000);
});

test("of a million characters only those near the view are laid out, and no piece of text is long", async () => {
  const isLaidOut = (text: Element | null) => text?.checkVisibility({ contentVisibilityAuto: true });
  const shownLength = () => find(".code-preview")?.textContent.length;
  show(<CodePreview name="a.txt" content={`${"0123456789 ".repeat(9)}\n`.repeat(10_000)} />);
  await expect.poll(shownLength).toBeGreaterThan(900_000);
  await expect.poll(() => isLaidOut(find(".text-piece > span"))).toBe(true);
  expect(isLaidOut(find(".text-piece:nth-last-child(3) > span"))).toBe(false);

  show(<CodePreview name="a.txt" content={"x".repeat(1_100_000)} />);
  await expect.poll(shownLength).toBe(1_100_000);
  const pieces = [...(find("pre")?.childNodes ?? [])].map(({ textContent }) => textContent?.length ?? 0);
  expect(Math.max(...pieces)).toBeLessThan(10_000);
});

test("a page runs its own scripts, follows links within itself, and reaches neither the application nor the network", async () => {
  const report = new Promise<unknown>((resolve) =>
    addEventListener("message", ({ data }) => data?.report && resolve(data.report)),
  );
  const script = `(async () => {
    const attempt = async (act) => { try { await act(); return "open"; } catch { return "closed"; } };
    parent.postMessage({ report: [
      await attempt(() => parent.document.title),
      await attempt(() => localStorage.length),
      await attempt(() => fetch(${JSON.stringify(location.origin)})),
      location.hash,
    ].join() }, "*");
  })()`;
  show(
    <HtmlPreview
      title="Page"
      html={`<a href="#part">Hi</a><script>document.links[0].click();${script}</script><img src="https://example.com/a.png">`}
    />,
  );
  await expect(report).resolves.toBe("closed,closed,closed,#part");
  expect(find('[role="note"]')?.textContent).toContain("blocked external resources");
});

test("large texts are compared by a real worker", async () => {
  const hunks = await computeHunksInWorker("a", "1\n2\n3\n", "1\n4\n3\n");
  expect(hunks[0]?.lines).toEqual([" 1", "-2", "+4", " 3"]);
});

test("scrolled back to the beginning, a PDF shows the room above its first page", async () => {
  show(
    <div id="pane" style={{ height: 80, overflow: "auto", paddingTop: 12 }}>
      <div data-page-number="1" style={{ height: 300 }} />
    </div>,
  );
  await expect.poll(() => find("#pane")).not.toBeNull();
  const pane = find("#pane") as HTMLElement;
  const placeAt = (offsetY: number) => {
    scrollToPdfViewport(pane, { page: 1, offsetX: 0, offsetY, zoom: 1 });
    return pane.scrollTop;
  };
  expect([placeAt(40), placeAt(0)]).toEqual([52, 0]);
});

test("pages of a PDF are drawn one by one, the tallest too, and only the latest keep what they were drawn from", async () => {
  const kept = new Set<number>();
  const drawn: string[] = [];
  const getPage = async (number: number) => ({
    getViewport: ({ scale }: { scale: number }) => ({
      width: 390 * scale,
      height: (number === 1 ? 14_400 : 10) * scale,
    }),
    render() {
      kept.add(number);
      drawn.push(`begin ${number}`);
      const promise = new Promise((resolve) => setTimeout(resolve)).then(() => drawn.push(`end ${number}`));
      return { promise, cancel() {} };
    },
    cleanup: () => kept.delete(number),
  });
  const document = { getPage, getPermissions: async () => null };
  const loaded = { document, ratios: Array(12).fill(0.01) } as unknown as LoadedPdf;
  show(
    loaded.ratios.map((_, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a page is its number
      <PdfPageCanvas key={index} loaded={loaded} pageNumber={index + 1} width={1920} viewport={{ current: place }} />
    )),
  );
  await expect.poll(() => place.querySelectorAll("[data-painted=true]")).toHaveLength(12);
  expect(find<HTMLCanvasElement>("canvas")?.height).toBeLessThan(65_536);
  expect(kept.size).toBe(10);
  expect(drawn).toEqual(loaded.ratios.flatMap((_, index) => [`begin ${index + 1}`, `end ${index + 1}`]));
});
