import { strToU8, zipSync } from "fflate";
import type { ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLocale } from "../../i18n/translate";
import { computeHunksInWorker } from "../diff/workerHunks";
import OfficeDocumentPreview from "../office/OfficeDocumentPreview";
import { extractSheetGrids } from "../office/sheetGrid";
import { readWorkbook } from "../office/workbook";
import { CodePreview } from "./CodePreview";
import HtmlPreview from "./HtmlPreview";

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
  await expect.poll(() => find("[data-preview-renderer]"), { timeout: 10_000 }).not.toBeNull();
  await expect.poll(target).toBe('const line200 = "200";');
  expect(isInView()).toBe(true);
  show(<CodePreview name="a.ts" content={content} line={9999} />);
  await expect.poll(target).toBe('const line300 = "300";');
  show(<CodePreview name="a.ts" content={content} line={1.5} />);
  await expect.poll(target).toBeUndefined();
});

test("a text of a million characters is there at once", async () => {
  const lines = `${"0123456789 ".repeat(9)}\n`.repeat(10_000);
  const longLine = "x".repeat(1_000_000);
  for (const content of [lines, longLine]) {
    const start = performance.now();
    show(<CodePreview name="a.txt" content={content} />);
    await expect.poll(() => find(".code-preview")?.textContent?.length).toBeGreaterThan(900_000);
    await new Promise((resolve) => requestAnimationFrame(resolve));
    expect(performance.now() - start).toBeLessThan(1500);
  }
});

test("a page runs its own scripts, and reaches neither the application nor the network", async () => {
  const report = new Promise<unknown>((resolve) =>
    addEventListener("message", ({ data }) => data?.report && resolve(data.report)),
  );
  const script = `(async () => {
    const attempt = async (act) => { try { await act(); return "open"; } catch { return "closed"; } };
    parent.postMessage({ report: [
      await attempt(() => parent.document.title),
      await attempt(() => localStorage.length),
      await attempt(() => fetch(${JSON.stringify(location.origin)})),
    ].join() }, "*");
  })()`;
  show(
    <HtmlPreview title="Page" html={`<h1>Hi</h1><script>${script}</script><img src="https://example.com/a.png">`} />,
  );
  await expect(report).resolves.toBe("closed,closed,closed");
  expect(find('[role="note"]')?.textContent).toContain("blocked external resources");
});

test("large texts are compared by a real worker", async () => {
  const hunks = await computeHunksInWorker("a", "1\n2\n3\n", "1\n4\n3\n");
  expect(hunks[0]?.lines).toEqual([" 1", "-2", "+4", " 3"]);
});

/** A workbook as its parts are written, with what the test needs. */
function workbook(sheet: string, styles = ""): Uint8Array<ArrayBuffer> {
  const main = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';
  const relations = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  const parts = {
    "xl/workbook.xml": `<workbook ${main} xmlns:r="${relations}"><sheets><sheet name="Tides" r:id="r1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/></Relationships>`,
    "xl/sharedStrings.xml": `<sst ${main}><si><t>Station &amp; bay</t></si><si><r><t>rich </t></r><r><t>text</t></r><rPh><t>no</t></rPh></si></sst>`,
    "xl/styles.xml": `<styleSheet ${main}>${styles}</styleSheet>`,
    "xl/worksheets/sheet1.xml": `<worksheet ${main}>${sheet}</worksheet>`,
  };
  const bytes = zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));
  return new Uint8Array(bytes);
}

test("a workbook is read cell by cell", async () => {
  const styles =
    '<cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="4" fontId="1"/></cellXfs><fonts><font/><font><b/></font></fonts>';
  const sheet = `<sheetViews><sheetView showGridLines="0"><pane state="frozen" ySplit="2.7"/></sheetView></sheetViews>
    <cols><col min="2" max="2" width="100"/></cols><sheetData>
    <row r="1" ht="10"><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>1</v></c><c r="C1" s="1"><v>45356</v></c></row>
    <row r="2"><c r="A2" s="2"><v>1234.5</v></c><c r="B2" t="b"><v>1</v></c><c r="C2" t="e"><v>#N/A</v></c></row>
    <row r="3"><c r="A3"><f t="shared" si="0" ref="A3:A4">B1*2</f><v>4</v></c></row>
    <row r="4"><c r="A4"><f t="shared" si="0"/><v>6</v></c></row>
    </sheetData><mergeCells><mergeCell ref="B3:D700"/></mergeCells>`;
  const [grid] = extractSheetGrids(await readWorkbook(workbook(sheet, styles), 500));
  expect(grid?.rows.map((row) => row.map(({ text }) => text))).toEqual([
    ["Station & bay", "rich text", "2024/3/5"],
    ["1,234.50", "TRUE", "#N/A"],
    ["4", "", ""],
    ["6", "", ""],
  ]);
  expect(grid?.rows[3]?.[0]?.formula).toBe("B2*2");
  expect(grid?.rows[1]?.[0]?.style).toEqual({ fontWeight: 700 });
  expect(grid?.rows[2]?.[1]).toMatchObject({ rowSpan: 2, colSpan: 2 });
  expect(grid).toMatchObject({
    frozenRows: 2,
    showGridLines: false,
    columnWidths: [96, 360, 96],
    rowHeights: [22, 28, 28, 28],
  });
});

test("of a sheet with 100,000 rows the first 500 are shown, soon and with a word about it", async () => {
  const rows = Array.from(
    { length: 100_000 },
    (_, row) => `<row r="${row + 1}"><c r="A${row + 1}"><v>${row}</v></c></row>`,
  );
  const base64 = btoa(
    [...workbook(`<sheetData>${rows.join("")}</sheetData>`)].map((byte) => String.fromCharCode(byte)).join(""),
  );
  show(<OfficeDocumentPreview name="tides.xlsx" mime="" base64={base64} />);
  await expect
    .poll(() => find('[data-testid="preview-xlsx-truncated"]')?.textContent, { timeout: 5000 })
    .toContain("500");
  expect(place.querySelectorAll("tbody tr")).toHaveLength(500);
  place.querySelectorAll<HTMLElement>('[data-testid="preview-xlsx-cell"]')[6]?.click();
  await expect.poll(() => find(".sheet-name-box")?.textContent).toBe("A7");
});

test.each([
  ["old.doc", "PK", "Legacy Office formats"],
  ["broken.docx", "nothing of an archive", "Document structure is too large or compression is abnormal"],
])("%s never reaches a reader", async (name, content, notice) => {
  show(<OfficeDocumentPreview name={name} mime="" base64={btoa(content)} />);
  await expect.poll(() => find(".preview-notice")?.textContent).toContain(notice);
});
