import { getInstanceByDom } from "echarts/core";
import { strToU8, zipSync } from "fflate";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { setLocale } from "../../i18n/translate";
import { keepFocus } from "../../ui/keptFocus";
import OfficeDocumentPreview from "./OfficeDocumentPreview";
import { extractSheetGrid, XLSX_PREVIEW_LIMITS } from "./sheetGrid";
import { readWorkbook } from "./workbook";

let place: HTMLElement;
let root: Root;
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
  vi.unstubAllGlobals();
});

type Parts = Readonly<Record<string, string>>;

function archive(parts: Parts): Uint8Array<ArrayBuffer> {
  return new Uint8Array(
    zipSync(Object.fromEntries(Object.entries(parts).map(([path, text]) => [path, strToU8(text)]))),
  );
}

function show(name: string, parts: Parts): void {
  const base64 = btoa(Array.from(archive(parts), (byte) => String.fromCharCode(byte)).join(""));
  const file = `${expect.getState().currentTestName}/${name}`;
  // Each file has a view of its own.
  root.render(<OfficeDocumentPreview key={file} name={name} mime="" file={file} base64={base64} />);
}
const find = <T extends Element = HTMLElement>(selector: string) => place.querySelector<T>(selector);

const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const relations = (list: Readonly<Record<string, readonly [type: string, target: string]>>) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${Object.entries(list)
    .map(([id, [type, target]]) => {
      const mode = /^\w+:/.test(target) ? ' TargetMode="External"' : "";
      return `<Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${target}"${mode}/>`;
    })
    .join("")}</Relationships>`;

const WORD = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${OFFICE}"`;
const wordDocument = (body: string, more: Parts = {}) => ({
  "_rels/.rels": relations({ r1: ["officeDocument", "word/document.xml"] }),
  "word/document.xml": `<w:document ${WORD}><w:body>${body}</w:body></w:document>`,
  ...more,
});
const paper = () => find<HTMLIFrameElement>("iframe")?.contentDocument;

test("a hostile Word file reaches neither the application nor the network", async () => {
  const opened: string[] = [];
  vi.stubGlobal("ostrel", { openExternal: async (url: string) => opened.push(url) });
  vi.stubGlobal("wasReached", () => opened.push("the page"));
  const foreign = `${location.origin}/foreign`;
  const breakout = "red } body { display: none } x { color: red";
  const link = (id: string, text: string) => `<w:hyperlink r:id="${id}"><w:r><w:t>${text}</w:t></w:r></w:hyperlink>`;
  show(
    "hostile.docx",
    wordDocument(
      `<w:altChunk r:id="chunk"/>
      <w:p>${link("script", "script")}${link("web", "web")}${link("mail", "mail")}
        <w:hyperlink w:anchor="_Toc1"><w:r><w:t>contents</w:t></w:r></w:hyperlink></w:p>
      <w:bookmarkStart w:id="2" w:name="chapter"/><w:bookmarkStart w:id="3" w:name="last"/>
      <w:p><w:pPr><w:spacing w:before="60000"/></w:pPr><w:bookmarkStart w:id="1" w:name="_Toc1"/>
        <w:r><w:t>Chapter</w:t></w:r></w:p>`,
      {
        "word/_rels/document.xml.rels": relations({
          chunk: ["aFChunk", "chunk.html"],
          styles: ["styles", "styles.xml"],
          script: ["hyperlink", "javascript:wasReached()"],
          web: ["hyperlink", "https://example.com/a"],
          mail: ["hyperlink", "mailto:lin@example.com"],
        }),
        "word/chunk.html": "<script>parent.wasReached()</script>",
        "word/styles.xml": `<w:styles ${WORD}><w:style w:type="paragraph" w:styleId="a" w:default="1"><w:rPr>
          <w:color w:val="${breakout}"/></w:rPr></w:style></w:styles>`,
      },
    ),
  );
  await expect.poll(() => paper()?.body.textContent).toContain("Chapter");
  const address = location.href;
  const links = [...(paper()?.querySelectorAll<HTMLElement>("a") ?? [])];
  expect(links.map(({ textContent }) => textContent)).toEqual(["script", "web", "mail", "contents"]);
  const middle = () => new MouseEvent("auxclick", { button: 1, bubbles: true, cancelable: true });
  for (const each of links) {
    each.click();
    expect(each.dispatchEvent(middle())).toBe(false);
  }
  await expect.poll(() => paper()?.getElementById("_Toc1")?.getBoundingClientRect().top).toBeLessThan(400);
  // Else the link would have moved the panel, too.
  const area = find(".docx-area");
  expect(area?.scrollHeight).toBe(area?.clientHeight);
  expect([...(paper()?.querySelectorAll("p [id]") ?? [])].map(({ id }) => id).sort()).toEqual([
    "_Toc1",
    "chapter",
    "last",
  ]);
  expect(opened).toEqual(["https://example.com/a", "https://example.com/a"]);
  expect(location.href).toBe(address);
  expect(getComputedStyle(document.body).display).not.toBe("none");

  const refused = new Promise((resolve) =>
    paper()?.addEventListener("securitypolicyviolation", ({ blockedURI }) => resolve(blockedURI)),
  );
  const picture = new Image();
  paper()?.body.append(picture);
  picture.src = foreign;
  await expect(refused).resolves.toBe(foreign);
});

test("a Word file keeps all its words, whatever they are wrapped in", async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const box = (text: string) => `<w:txbxContent><w:p>${run(text)}</w:p></w:txbxContent>`;
  const math = (text: string) => `<m:e><m:r><m:t>${text}</m:t></m:r></m:e>`;
  const inline = [
    `<w:fldSimple w:instr="SEQ">${run("one")}</w:fldSimple>`,
    '<w:r><w:fldChar w:fldCharType="begin"/><w:instrText>no</w:instrText><w:t>two</w:t></w:r>',
    `<w:dir>${run("three")}</w:dir><w:moveTo>${run("four")}</w:moveTo><w:moveFrom>${run("no")}</w:moveFrom>`,
    `<w:r><w:ruby><w:rt>${run("no")}</w:rt><w:rubyBase>${run("five")}</w:rubyBase></w:ruby></w:r>`,
    `<w:hyperlink w:anchor="a"><w:ins>${run("six")}</w:ins></w:hyperlink>`,
    "<w:r><w:t>se</w:t><w:noBreakHyphen/><w:t>ven</w:t></w:r>",
    `<w:sdt><w:sdtContent><w:sdt><w:sdtContent>${run("eight")}</w:sdtContent></w:sdt></w:sdtContent></w:sdt>`,
    '<w:r><w:sym w:font="Wingdings" w:char="F0FC"/></w:r>',
    `<m:oMath><m:d>${math("nine")}</m:d><m:sSubSup>${math("ten")}<m:sub/><m:sup/></m:sSubSup></m:oMath>`,
    "<w:r><w:drawing><wp:inline><a:graphic><a:graphicData><pic:pic/></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>",
  ];
  const shapes = [
    `<w:r><w:pict><v:group><v:roundrect><v:textbox>${box("zero")}</v:textbox></v:roundrect></v:group></w:pict></w:r>`,
    `<w:r><mc:AlternateContent><mc:Choice><w:drawing>${box("start")}</w:drawing></mc:Choice></mc:AlternateContent></w:r>`,
  ];
  const spaces = ["a", "m", "mc", "pic", "v", "wp"].map((prefix) => `xmlns:${prefix}="${prefix}"`).join(" ");
  const row = `<w:tr><w:sdt><w:sdtContent><w:tc><w:p>${run("last")}</w:p></w:tc></w:sdtContent></w:sdt></w:tr>`;
  const document = wordDocument(
    `<w:p ${spaces}>${[...shapes, ...inline].join("")}</w:p><w:tbl><w:sdt><w:sdtContent>${row}</w:sdtContent></w:sdt></w:tbl>`,
    {
      "word/_rels/document.xml.rels": relations({ s: ["styles", "styles.xml"] }),
      "word/styles.xml": `<w:styles ${WORD}><w:style><w:name w:val="Tiny"/><w:rPr><w:sz w:val="2"/></w:rPr></w:style></w:styles>`,
    },
  );
  show("words.docx", document);
  await expect
    .poll(() => paper()?.querySelector("section")?.textContent)
    .toBe("zerostartonetwothreefourfivesixse\u2011veneight✓(nine)tenlast");
  // Signs side by side, not one above the other.
  expect(paper()?.querySelectorAll("math :is(mn, mo) > *")).toHaveLength(0);
  // A style is only for what refers to it.
  expect(getComputedStyle(paper()?.querySelector("td span") ?? place).fontSize).toBe("16px");
});

test("Chinese paragraphs are indented by as many letters as in Word", async () => {
  const cases: readonly (readonly [indent: string, first: number, others: number])[] = [
    ['w:firstLineChars="200" w:firstLine="31680"', 2, 0],
    ['w:firstLineChars="200"', 2, 0],
    ['w:firstLineChars="0" w:firstLine="320"', 1, 0],
    ['w:hangingChars="200"', 0, 2],
    ['w:hangingChars="200" w:hanging="640"', -2, 0],
    ['w:left="31680" w:hangingChars="400" w:firstLine="31680"', 0, 4],
    ['w:leftChars="100" w:left="31680" w:hangingChars="300" w:hanging="960"', 1, 4],
  ];
  const text = "现将有关事项通知如下".repeat(5);
  const run = `<w:r><w:rPr><w:sz w:val="32"/></w:rPr><w:t>${text}</w:t></w:r>`;
  show("a.docx", wordDocument(cases.map(([indent]) => `<w:p><w:pPr><w:ind ${indent}/></w:pPr>${run}</w:p>`).join("")));
  await expect.poll(() => paper()?.querySelector("section")?.dataset["previewScale"]).toBeDefined();
  const letters = (length: string) => Math.round((Number.parseFloat(length) * 3) / 4 / 16);
  const indents = [...(paper()?.querySelectorAll("p") ?? [])].map((paragraph) => {
    const { marginInlineStart, textIndent } = getComputedStyle(paragraph);
    return [letters(marginInlineStart) + letters(textIndent), letters(marginInlineStart)];
  });
  expect(indents).toEqual(cases.map(([, first, others]) => [first, others]));
});

test("lines are as far apart as their letters need, unless the file gives points", async () => {
  const line = (spacing: string) =>
    `<w:p><w:pPr><w:spacing ${spacing}/></w:pPr><w:r><w:rPr><w:sz w:val="60"/></w:rPr><w:t>Title</w:t></w:r></w:p>`;
  show("a.docx", wordDocument(line('w:line="360"') + line('w:line="360" w:lineRule="exact"')));
  await expect.poll(() => paper()?.querySelectorAll("p")).toHaveLength(2);
  const words = [...(paper()?.querySelectorAll("p > span:not(:empty)") ?? [])];
  expect(words.map((word) => getComputedStyle(word).lineHeight)).toEqual(["60px", "24px"]);
});

test("Arabic and Hebrew paragraphs begin at the right", async () => {
  const paragraph = (settings: string) => `<w:p><w:pPr>${settings}</w:pPr><w:r><w:t>שלום</w:t></w:r></w:p>`;
  const settings = ["", '<w:jc w:val="left"/>', '<w:jc w:val="right"/>'].map((jc) => `<w:bidi/>${jc}`);
  show("rtl.docx", wordDocument([...settings, '<w:bidi w:val="0"/><w:jc w:val="left"/>'].map(paragraph).join("")));
  // The pages are there before they are shown, and have no size until then.
  const sides = () => {
    const middle = (paper()?.querySelector("p")?.getBoundingClientRect().width ?? 0) / 2;
    const words = [...(paper()?.querySelectorAll("p span:not(:empty)") ?? [])];
    return words.map((word) => word.getBoundingClientRect().left > middle);
  };
  await expect.poll(sides).toEqual([true, true, false, false]);
});

test("a column is as wide as Word made it, and breaks no text that just fits", async () => {
  // In a narrow pane the borders are wide beside the letters.
  place.style.width = "400px";
  // Four signs of 12 points and two paddings of 5.4.
  const width = 4 * 240 + 2 * 108;
  const sides = (name: string, settings: string) =>
    `<w:${name}>${["left", "right"].map((side) => `<w:${side} ${settings}/>`).join("")}</w:${name}>`;
  const look = `${sides("tblBorders", 'w:val="single" w:sz="4" w:color="auto"')}${sides("tblCellMar", 'w:w="108" w:type="dxa"')}`;
  const cells = [`w:w="${width}" w:type="dxa"`, 'w:w="0" w:type="auto"'].map(
    (size) => `<w:tc><w:tcPr><w:tcW ${size}/></w:tcPr><w:p><w:r><w:t>潮汐水位</w:t></w:r></w:p></w:tc>`,
  );
  const grid = `<w:tblGrid>${cells.map(() => `<w:gridCol w:w="${width}"/>`).join("")}</w:tblGrid>`;
  show("form.docx", wordDocument(`<w:tbl><w:tblPr>${look}</w:tblPr>${grid}<w:tr>${cells.join("")}</w:tr></w:tbl>`));
  const measure = () =>
    [...(paper()?.querySelectorAll("td") ?? [])].map((cell) => [
      Math.round(Number.parseFloat(getComputedStyle(cell).width)),
      cell.querySelector("span:not(:empty)")?.getClientRects().length,
    ]);
  await expect.poll(measure).toEqual(cells.map(() => [Math.round(width / 15), 1]));
});

const SCHEMAS = "http://schemas.openxmlformats.org";
const SLIDE = `xmlns:a="${SCHEMAS}/drawingml/2006/main" xmlns:r="${OFFICE}" xmlns:p="${SCHEMAS}/presentationml/2006/main"`;
const deck = (shapes: string, links: Parameters<typeof relations>[0], more: Parts = {}): Parts => ({
  "[Content_Types].xml": "<Types/>",
  "ppt/presentation.xml": `<p:presentation ${SLIDE}><p:sldIdLst><p:sldId id="256" r:id="r1"/></p:sldIdLst><p:sldSz cx="9144000" cy="6858000"/></p:presentation>`,
  "ppt/_rels/presentation.xml.rels": relations({ r1: ["slide", "slides/slide1.xml"] }),
  "ppt/slides/slide1.xml": `<p:sld ${SLIDE}><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:sld>`,
  "ppt/slides/_rels/slide1.xml.rels": relations(links),
  ...more,
});

test("a deck fetches nothing from elsewhere, but keeps its links and formulas", async () => {
  const foreign = `${location.origin}/foreign-`;
  const frame = '<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="900000" cy="900000"/></a:xfrm></p:spPr>';
  const picture = (id: string) =>
    `<p:pic><p:nvPicPr><p:cNvPr id="1" name=""/></p:nvPicPr><p:blipFill><a:blip r:link="${id}"/></p:blipFill>${frame}</p:pic>`;
  const colour = `<a:srgbClr val="000),url(${foreign}colour),linear-gradient(#000"/>`;
  const gradient = `<a:gradFill><a:gsLst><a:gs pos="0">${colour}</a:gs><a:gs pos="100000">${colour}</a:gs></a:gsLst></a:gradFill>`;
  const run = `<a:r><a:rPr>${gradient}<a:hlinkClick r:id="web"/></a:rPr><a:t>link</a:t></a:r>`;
  const bullet = '<a:pPr><a:buFont typeface="Wingdings"/><a:buChar char="Ø"/></a:pPr>';
  const text = `<p:sp><p:nvSpPr><p:cNvPr id="2" name=""/></p:nvSpPr>${frame}<p:txBody><a:p>${bullet}${run}</a:p></p:txBody></p:sp>`;
  const formula = "<m:oMath><m:r><m:t>mc</m:t></m:r><m:sup><m:r><m:t>2</m:t></m:r></m:sup></m:oMath>";
  const energy = `<p:sp><p:nvSpPr><p:cNvPr id="3" name=""/></p:nvSpPr>${frame}<p:txBody><a:p><a:r><a:t>E=</a:t></a:r><a14:m>${formula}</a14:m></a:p></p:txBody></p:sp>`;
  const choice = `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" xmlns:a14="a14" xmlns:m="m"><mc:Choice Requires="a14">${energy}</mc:Choice></mc:AlternateContent>`;
  show(
    "hostile.pptx",
    deck(`${picture("image")}${picture("disguised")}${text}${choice}`, {
      image: ["image", `${foreign}image`],
      disguised: ["hyperlink", `${foreign}disguised`],
      web: ["hyperlink", "https://example.com/"],
    }),
  );
  const link = () => find<HTMLAnchorElement>(".pptx-stage a")?.href;
  await expect.poll(link).toBe("https://example.com/");
  expect(find(".pptx-stage")?.textContent).toContain("➢");
  expect(find(".pptx-stage")?.textContent).toContain("E=mc2");
  expect(place.innerHTML).not.toContain(foreign);
});

test("texts on a slide that shrink to fit their frames stay large enough to read, and lose no line", async () => {
  const text = (content: string, top: number, width: number, height: number, items = 1) => {
    const frame = `<p:spPr><a:xfrm><a:off x="0" y="${top}"/><a:ext cx="${width}" cy="${height}"/></a:xfrm></p:spPr>`;
    const run = `<a:p><a:r><a:rPr sz="2000"/><a:t>${content}</a:t></a:r></a:p>`;
    const body = `<p:txBody><a:bodyPr anchor="b"><a:normAutofit/></a:bodyPr>${run.repeat(items)}</p:txBody>`;
    return `<p:sp><p:nvSpPr><p:cNvPr id="1" name=""/></p:nvSpPr>${frame}${body}</p:sp>`;
  };
  // Whatever the fonts: some of these titles need slightly more than their frame.
  const titles = Array.from({ length: 20 }, (_, step) =>
    text("In one line", step * 330_000, 1_000_000 + step * 40_000, 320_000),
  );
  show("a.pptx", deck(text("shrink on overflow ".repeat(4), 0, 1_800_000, 900_000) + titles.join(""), {}));
  const list = () => [...place.querySelectorAll<HTMLElement>(".pptx-stage span")];
  await expect.poll(() => list()[0]?.getClientRects().length).toBeGreaterThan(2);
  // Also a title that goes on in a second line is too high.
  const heights = () => list().map((title) => title.getBoundingClientRect().height);
  await expect.poll(() => Math.min(...heights().slice(1)) / Math.max(...heights().slice(1))).toBeGreaterThan(0.6);
  // A long list, each item of which is slightly longer than a line, fills its frame.
  show("b.pptx", deck(text("Each item is longer than its line", 0, 3_500_000, 3_400_000, 12), {}));
  await expect.poll(() => list().length).toBe(12);
  // The renderer measures once more when the slide is on show.
  for (let frame = 0; frame < 5; frame += 1) await new Promise(requestAnimationFrame);
  const items = list().map((item) => item.getBoundingClientRect());
  const frame = list()[0]?.closest("[style*='white-space']")?.getBoundingClientRect();
  expect(((items[11]?.bottom ?? 0) - (items[0]?.top ?? 0)) / (frame?.height ?? 0)).toBeGreaterThan(0.7);
});

test("charts in a deck have their names, values and legend, and names run nothing", async () => {
  const chart = `${SCHEMAS}/drawingml/2006/chart`;
  const frame = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="1" name=""/></p:nvGraphicFramePr><p:xfrm><a:off x="0" y="0"/><a:ext cx="9000000" cy="6000000"/></p:xfrm><a:graphic><a:graphicData uri="${chart}"><c:chart xmlns:c="${chart}" r:id="r1"/></a:graphicData></a:graphic></p:graphicFrame>`;
  const title = (text: string) =>
    `<c:title><c:tx><c:rich><c:p><c:r><c:t>${text}</c:t></c:r></c:p></c:rich></c:tx></c:title>`;
  const axes = `<c:catAx><c:crosses val="autoZero"/></c:catAx><c:valAx>${title("Metres")}</c:valAx>`;
  const showChart = (kind: string, series: string, more = "") =>
    show(
      `${kind}.pptx`,
      deck(
        frame,
        { r1: ["chart", "../charts/chart1.xml"] },
        {
          "ppt/charts/chart1.xml": `<c:chartSpace xmlns:c="${chart}"><c:chart>${title("Tides")}<c:plotArea><c:${kind}><c:ser><c:tx><c:v>&lt;img></c:v></c:tx>${series}</c:ser>${more}</c:${kind}>${axes}</c:plotArea><c:legend><c:legendPos val="t"/></c:legend></c:chart></c:chartSpace>`,
        },
      ),
    );
  const points = (...texts: readonly string[]) =>
    texts.map((text, index) => `<c:pt idx="${index}"><c:v>${text}</c:v></c:pt>`).join("");
  const drawing = () => getInstanceByDom(find(".pptx-stage [_echarts_instance_]") ?? place);

  const names = `<c:lvl>${points("May", "June")}</c:lvl><c:lvl>${points("2026")}</c:lvl>`;
  showChart(
    "barChart",
    `<c:cat><c:multiLvlStrRef><c:multiLvlStrCache>${names}</c:multiLvlStrCache></c:multiLvlStrRef></c:cat><c:val><c:numLit><c:formatCode/>${points("1", "-2")}</c:numLit></c:val><c:dLbls><c:dLbl><c:idx val="1"/></c:dLbl><c:numFmt formatCode="0.0%"/><c:showVal val="1"/></c:dLbls>`,
  );
  await expect
    .poll(() => drawing()?.getOption())
    .toMatchObject({
      // The names stand below both columns.
      xAxis: [{ data: ["May\n2026", "June"], axisLabel: { margin: 8 } }],
      legend: [{ show: true, data: ["<img>"] }],
      series: [{ data: [1, { value: -2, label: { show: false } }] }],
    });
  const label = (value: number) => {
    const bars = drawing()?.getOption()["series"] as { label: { formatter(value: object): string } }[] | undefined;
    return bars?.[0]?.label.formatter({ value });
  };
  expect(label(0.048)).toBe("4.8%");
  expect(find(".pptx-chart-custom-legend")?.checkVisibility()).toBe(false);

  const isDrawnAgain = async () => {
    const canvas = place.querySelector<HTMLCanvasElement>(".pptx-stage canvas");
    const context = canvas?.getContext("2d");
    context?.reset();
    canvas?.dispatchEvent(new Event("contextrestored"));
    for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
    return context?.getImageData(0, 0, canvas?.width ?? 1, canvas?.height ?? 1).data.some(Boolean);
  };
  await expect.poll(isDrawnAgain).toBe(true);

  const value = (number: string) => `<c:val><c:numLit>${points(number)}<c:formatCode/></c:numLit></c:val>`;
  showChart(
    "barChart",
    `<c:spPr><c:noFill/></c:spPr>${value("5")}`,
    `<c:ser>${value("-4")}</c:ser><c:grouping val="stacked"/><c:dLbls><c:numFmt formatCode="#,##0.0\\%"/><c:showVal val="1"/></c:dLbls>`,
  );
  await expect
    .poll(() => drawing()?.getOption())
    .toMatchObject({ series: [{ itemStyle: { color: "#00000000" } }, {}] });
  expect(label(48)).toBe("48.0");
  // The whole column is on show.
  expect(drawing()?.convertToPixel({ yAxisIndex: 0 }, 5)).toBeGreaterThan(0);

  const numbers = ["xVal", "yVal", "bubbleSize"].map(
    (name) => `<c:${name}><c:numLit>${points("1")}</c:numLit></c:${name}>`,
  );
  showChart("bubbleChart", numbers.join(""));
  await expect.poll(() => drawing()?.getOption()).toMatchObject({ series: [{ type: "scatter" }] });
  const texts = drawing()?.getZr().storage.getDisplayList() ?? [];
  const [metres, tides, legend] = ["Metres", "Tides", "<img>"].map((text) =>
    texts.find(({ style }) => style["text"] === text)?.getPaintRect(),
  );
  expect(metres?.x).toBeGreaterThanOrEqual(0);
  // Below the title, whose letters are 14 pixels high.
  expect((legend?.y ?? 0) - (tides?.y ?? 0)).toBeGreaterThan(14);
  drawing()?.dispatchAction({ type: "showTip", seriesIndex: 0, dataIndex: 0 });
  expect(find(".pptx-stage img")).toBeNull();
});

const SHEET = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';
const workbook = (sheet: string, styles = "", texts: readonly string[] = []): Parts => ({
  "_rels/.rels": relations({ r1: ["officeDocument", "xl/workbook.xml"] }),
  "xl/workbook.xml": `<workbook ${SHEET} xmlns:r="${OFFICE}"><sheets><sheet name="Tides" r:id="r1"/></sheets></workbook>`,
  "xl/_rels/workbook.xml.rels": relations({
    r1: ["worksheet", "worksheets/sheet1.xml"],
    r2: ["styles", "styles.xml"],
    r3: ["sharedStrings", "sharedStrings.xml"],
  }),
  "xl/sharedStrings.xml": `<sst ${SHEET}>${texts.map((text) => `<si>${text}</si>`).join("")}</sst>`,
  "xl/styles.xml": `<styleSheet ${SHEET}>${styles}</styleSheet>`,
  "xl/worksheets/sheet1.xml": `<worksheet ${SHEET}>${sheet}</worksheet>`,
});
async function readGrid(parts: Parts) {
  const [sheet] = await readWorkbook(archive(parts), XLSX_PREVIEW_LIMITS);
  if (!sheet) throw new Error("No sheet");
  return extractSheetGrid(await sheet.read());
}
const textsOf = ({ rows }: Awaited<ReturnType<typeof readGrid>>) => rows.map((row) => row.map(({ text }) => text));

test("a workbook is read cell by cell", async () => {
  const styles =
    '<cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="4" fontId="1"/></cellXfs><fonts><font/><font><b/></font></fonts>';
  const sheet = `<sheetViews><sheetView showGridLines="0"><pane state="frozen" ySplit="2.7"/></sheetView></sheetViews>
    <cols><col min="2" max="2" width="100"/></cols><sheetData>
    <row r="1" ht="10"><c r="A1" t="s"><v>0</v></c><c r="B1" t="s"><v>1</v></c><c r="C1" s="1"><v>45356</v></c></row>
    <row r="2"><c r="A2" s="2"><v>1234.5</v></c><c r="B2" t="b"><v>1</v></c><c r="C2" t="e"><v>#N/A</v></c></row>
    <row r="3"><c r="A3"><f t="shared" si="0" ref="A3:A4">B1*2</f><v>4</v></c></row>
    <row r="4"><c r="A4"><f t="shared" si="0"/><v>6</v></c><c r="B4" t="str"><f>""</f><v/></c></row>
    </sheetData><mergeCells><mergeCell ref="B3:D700"/></mergeCells>`;
  const texts = ["<t>Station &amp; bay</t>", "<r><t>rich </t></r><r><t>text</t></r><rPh><t>no</t></rPh>"];
  const grid = await readGrid(workbook(sheet, styles, texts));
  expect(textsOf(grid)).toEqual([
    ["Station & bay", "rich text", "2024/3/5"],
    ["1,234.50", "TRUE", "#N/A"],
    ["4", "", ""],
    ["6", "", ""],
  ]);
  expect(grid.rows[3]?.[0]?.formula).toBe("B2*2");
  expect(grid.rows[1]?.[0]?.style).toEqual({ fontWeight: 700, textAlign: "right" });
  expect(grid.rows[2]?.[1]).toMatchObject({ rowSpan: 2, colSpan: 2 });
  expect(grid).toMatchObject({
    frozenRows: 2,
    showGridLines: false,
    lacksResults: false,
    columnWidths: [96, 360, 96],
    rowHeights: [22, 28, 28, 28],
  });
});

test("white letters can be read, though colours of a theme are unknown", async () => {
  const styles = `<fonts><font><color theme="0"/></font><font><color rgb="FFFFFFFF"/></font>
    <font><color theme="0" tint="-0.5"/></font></fonts>
    <fills><fill/><fill><patternFill patternType="solid"><fgColor theme="4"/></patternFill></fill>
    <fill><patternFill patternType="solid"><fgColor rgb="FF002060"/></patternFill></fill></fills>
    <cellXfs>${[0, 1, 2].map((fill) => [0, 1, 2].map((font) => `<xf fontId="${font}" fillId="${fill}"/>`).join("")).join("")}</cellXfs>`;
  const cells = Array.from({ length: 9 }, (_, style) => `<c s="${style}" t="str"><v>Head</v></c>`).join("");
  const { rows } = await readGrid(workbook(`<sheetData><row r="1">${cells}</row></sheetData>`, styles));
  const white = "#FFFFFF";
  const colours = rows[0]?.map(({ style }) => style?.color);
  expect(colours?.slice(0, 3)).toEqual([undefined, white, undefined]);
  expect(colours?.slice(3, 6)).toEqual([undefined, undefined, undefined]);
  expect(colours?.slice(6)).toEqual([white, white, undefined]);
});

test("numbers and dates read as in the spreadsheet program", async () => {
  const cells: readonly (readonly [stored: string, format: number | string, text: string])[] = [
    ["1.1000000000000001", 0, "1.1"],
    ["7.0000000000000007E-2", 0, "0.07"],
    ["11.666666666666666", 0, "11.66666667"],
    ["45356", 31, "2024年3月5日"],
    ["45356", 57, "2024年3月"],
    ["45356", 58, "3月5日"],
    ["0.6", 34, "下午2时24分"],
    ["12345", "@", "12345"],
    ["100", 'General"元"', "100元"],
    ["1.5", "[h]:mm:ss", "36:00:00"],
    ["0.99998842592592587", "h:mm:ss", "23:59:59"],
    ["-7500", "$#,##0;-$#,##0", "-$7,500"],
    ["1021021", '0,,"M"', "1M"],
    ["12345", "0.00E+00", "1.23E+04"],
    ["1.5", "# ?/?", "1 1/2"],
    ["1", "yyyy/m/d", "1900/1/1"],
    ["45356", "[$-409]yyyy\\/mm\\/dd;@", "2024/03/05"],
    ["1.5", '[Red]0.0" km/h"', "1.5 km/h"],
    ["-1.75", "[h]:mm", "-42:00"],
    ["123456789012", "yyyy/m/d", "1.23457E+11"],
    ["20261231", "yyyy/m/d", "20261231"],
    ["0.47", "# ??/??", "8/17"],
    ["0.94", "# ?/?", "1"],
    ["1234567", "#,##.#", "1,234,567."],
    ["0", "####.####E+#", "0000.E+0"],
    ["3.14159", "#,##0.00e+00", "3.14E+00"],
    ["100012323.5", "[DBNum1][$-804]General", "一亿〇一万二千三百二十三.五"],
    ["230005", '[DBNum2][$-804]General"元整"', "贰拾叁万零伍元整"],
    ["2024", "[DBNum1]0", "二〇二四"],
    ["45580", '[DBNum1][$-804]yyyy"年"m"月"d"日";@', "二〇二四年十月十五日"],
    ["5", "0.0_ ;[Red]!-0.0", "5.0"],
    ["5", "no format at all", "5"],
  ];
  const ids = cells.map(([, format], index) => (typeof format === "number" ? format : 200 + index));
  const custom = cells.flatMap(([, format], index) =>
    typeof format === "number"
      ? []
      : `<numFmt numFmtId="${200 + index}" formatCode="${format.replaceAll('"', "&quot;")}"/>`,
  );
  const styles = `<numFmts>${custom.join("")}</numFmts><cellXfs>${ids.map((id) => `<xf numFmtId="${id}"/>`).join("")}</cellXfs>`;
  const row = cells.map(([stored], index) => `<c s="${index}"><v>${stored}</v></c>`).join("");
  const parts = workbook(`<sheetData><row>${row}</row></sheetData>`, styles);
  expect(textsOf(await readGrid(parts))).toEqual([cells.map(([, , text]) => text)]);

  // In a calendar from 1904 a date is another day, but a duration as long as ever.
  const old = parts["xl/workbook.xml"]?.replace("<sheets>", '<workbookPr date1904="1"/><sheets>') ?? "";
  const [texts] = textsOf(await readGrid({ ...parts, "xl/workbook.xml": old }));
  expect([texts?.[3], texts?.[9]]).toEqual(["2028年3月6日", "36:00:00"]);
});

test("other programs name and write the parts of a workbook in their own way", async () => {
  const cells =
    '<x:c r="B2" t="s"><x:v>0</x:v></x:c><x:c r="C2" t="str"><x:v>a_x000D_b</x:v></x:c><x:c r="D2"><x:f>1+1</x:f><x:v/></x:c>';
  const grid = await readGrid({
    "_rels/.rels": relations({ r1: ["officeDocument", "/Book/Main.xml"] }),
    "BOOK\\main.xml": `<workbook ${SHEET} xmlns:r="${OFFICE}"><sheets><sheet name="A" r:id="a"/></sheets></workbook>`,
    "book/_rels/main.xml.rels": relations({
      a: ["worksheet", "..\\data\\one.xml"],
      b: ["sharedStrings", "/texts.xml"],
    }),
    "data/one.xml": `<x:worksheet xmlns:x="x"><x:sheetData><x:row r="2">${cells}</x:row></x:sheetData></x:worksheet>`,
    "texts.xml": "<x:sst xmlns:x='x'><x:si><x:t>first_x000D_\nsecond _x005F_x000D_</x:t></x:si></x:sst>",
  });
  expect(textsOf(grid)).toEqual([
    ["", "", "", ""],
    ["", "first\nsecond _x000D_", "a\nb", ""],
  ]);
  expect(grid.lacksResults).toBe(true);
});

test.each([
  ["<xdr:twoCellAnchor><xdr:pic/></xdr:twoCellAnchor>", true],
  ["", false],
])("a sheet with the drawing %j has something that isn't shown: %s", async (drawing, expected) => {
  const grid = await readGrid({
    ...workbook("<sheetData/>"),
    "xl/worksheets/_rels/sheet1.xml.rels": relations({ d: ["drawing", "../drawings/drawing1.xml"] }),
    "xl/drawings/drawing1.xml": `<xdr:wsDr xmlns:xdr="x">${drawing}</xdr:wsDr>`,
  });
  expect(grid.hasDrawings).toBe(expected);
});

test("of a sheet with 100,000 rows the first 500 are shown, soon and with a word about it", async () => {
  const rows = Array.from(
    { length: 100_000 },
    (_, row) => `<row r="${row + 1}"><c r="A${row + 1}"><v>${row}</v></c></row>`,
  );
  show("tides.xlsx", workbook(`<sheetData>${rows.join("")}</sheetData>`));
  await expect.poll(() => find('[data-testid="preview-xlsx-truncated"]')?.textContent).toContain("500");
  expect(place.querySelectorAll("tbody tr")).toHaveLength(500);
  place.querySelectorAll<HTMLElement>('[data-testid="preview-xlsx-cell"]')[6]?.click();
  await expect.poll(() => find(".sheet-name-box")?.textContent).toBe("A7");
  // Cells are drawn when they come near the view.
  find("tbody tr:last-child")?.scrollIntoView();
  await expect.poll(() => find("tbody tr:last-child td")?.textContent).toBe("499");
});

test("arrow keys lead from cell to cell, straight through merged ones, and never under a frozen row", async () => {
  const rows = Array.from({ length: 200 }, (_, at) => {
    const cells = ["A", "B", "C"].map((column) => `<c r="${column}${at + 1}"><v>${at + 1}</v></c>`);
    return `<row r="${at + 1}">${cells.join("")}</row>`;
  });
  const panes = '<sheetViews><sheetView><pane state="frozen" ySplit="2"/></sheetView></sheetViews>';
  const merges = ["A3:B4", "C6:C150"].map((range) => `<mergeCell ref="${range}"/>`);
  show("tides.xlsx", workbook(`${panes}<sheetData>${rows.join("")}</sheetData><mergeCells>${merges}</mergeCells>`));
  await expect.poll(() => find("td > button")).not.toBeNull();
  find("td > button[tabindex='0']")?.focus();
  const press = async (...keys: string[]) => {
    for (const key of keys) await userEvent.keyboard(`{Arrow${key}}`);
    const cell = document.activeElement;
    expect(place.querySelectorAll("td > [tabindex='0']")).toHaveLength(1);
    expect(cell?.getAttribute("aria-label")).toBe(`Select cell ${find(".sheet-name-box")?.textContent}`);
    const { top = 0, left = 0 } = cell?.getBoundingClientRect() ?? {};
    const isInSight = document.elementFromPoint(left + 4, top + 4) === cell;
    return [find(".sheet-formula")?.textContent, isInSight];
  };
  expect(await press("Up", "Left")).toEqual(["A1fx1", true]);
  expect(await press("Right", "Down", "Down")).toEqual(["A3fx3", true]);
  expect(await press("Down")).toEqual(["B5fx5", true]);
  expect(await press("Right", "Down", "Down")).toEqual(["C151fx151", true]);
  expect(await press("Left", "Up", "Up")).toEqual(["B149fx149", true]);
  find(".sheet-scroll")?.scrollTo(0, 148 * 28);
  expect(await press("Up")).toEqual(["B148fx148", true]);
});

test("a press anywhere in a cell selects it, and it is what one copies unless its words, or other cells, are marked", async () => {
  const row = '<row r="1" ht="60"><c r="A1" t="str"><v>ebb and flood</v></c><c r="B1"/></row>';
  const merged = '<row r="2"><c r="A2"><v>249.63</v></c><c r="C2"><v>6</v></c></row>';
  const sheet = `<sheetData>${row}${merged}</sheetData><mergeCells><mergeCell ref="A2:B2"/></mergeCells>`;
  show("tides.xlsx", workbook(sheet));
  await expect.poll(() => find("td")).not.toBeNull();
  const [words, empty] = [...place.querySelectorAll("td")].map((cell) => page.elementLocator(cell));
  const above = { x: 40, y: 6 };
  const below = { x: 6, y: 70 };
  const copy = async () => {
    const copied = new Promise<string | undefined>((resolve) => {
      const read = ({ defaultPrevented, clipboardData }: ClipboardEvent) =>
        resolve(defaultPrevented ? clipboardData?.getData("text/plain") : getSelection()?.toString());
      document.addEventListener("copy", read, { once: true });
    });
    await userEvent.keyboard("{Control>}c{/Control}");
    return [find(".sheet-name-box")?.textContent, await copied];
  };
  await empty?.click({ position: above });
  expect(await copy()).toEqual(["B1", ""]);
  await words?.click({ position: above });
  expect(await copy()).toEqual(["A1", "ebb and flood"]);
  await words?.dblClick({ position: below });
  await words?.click({ position: below, button: "right" });
  expect(await copy()).toEqual(["A1", "ebb"]);
  await empty?.click({ position: above });
  expect(await copy()).toEqual(["B1", ""]);
  await words?.dblClick({ position: below });
  await userEvent.keyboard("{ArrowRight}");
  expect(await copy()).toEqual(["B1", ""]);
  const [number, last] = [...place.querySelectorAll("td")].slice(-2).map((cell) => page.elementLocator(cell));
  const heading = page.elementLocator(find("th:nth-child(2)") ?? place);
  for (const [from, to, text] of [
    [words, last, "ebb and flood\t\t\n249.63\t\t6"],
    [number, number, "249.63"],
    [number, heading, "ebb and flood\t\n249.63\t"],
  ] as const) {
    const places = { sourcePosition: { x: 30, y: 10 }, targetPosition: { x: 3, y: 3 } };
    if (from && to) await userEvent.dragAndDrop(from, to, places);
    expect((await copy())[1]).toBe(text);
  }
  // Caps Lock makes it an A.
  for (const key of ["a", "A"]) {
    await words?.click({ position: above });
    await userEvent.keyboard(`{Control>}${key}{/Control}`);
    expect((await copy())[1]).toBe("ebb and flood\t\t\n249.63\t\t6");
  }
});

/** The field in which the user writes beside what is shown. */
function beginSentence(): HTMLTextAreaElement {
  onTestFinished(keepFocus());
  const field = document.createElement("textarea");
  document.body.append(field);
  onTestFinished(() => field.remove());
  return field;
}

test("what is typed or pasted after a look into a document goes on in the begun words", async () => {
  const field = beginSentence();
  show("letter.docx", wordDocument("<w:p><w:r><w:t>ebb</w:t></w:r></w:p>"));
  await expect.poll(() => paper()?.body.textContent).toContain("ebb");
  const letter = page.elementLocator(find("iframe") ?? place);
  await userEvent.click(field);
  await userEvent.keyboard("Half");
  await userEvent.click(letter);
  await userEvent.keyboard(" on");
  expect(field.value).toBe("Half on");
  await userEvent.click(letter);
  paper()
    ?.getSelection()
    ?.selectAllChildren(paper()?.querySelector("p span") ?? place);
  await userEvent.keyboard("{Control>}cv{/Control}");
  await expect.poll(() => field.value).toBe("Half onebb");
  // A picture has no text, and replaces none.
  field.select();
  paper()?.dispatchEvent(new ClipboardEvent("paste", { clipboardData: new DataTransfer() }));
  expect(field.value).toBe("Half onebb");
  // The composer reads by itself what is pasted.
  const pasted: unknown[] = [];
  field.addEventListener("paste", (event) => {
    event.preventDefault();
    pasted.push(event.clipboardData?.getData("text/plain"));
  });
  await userEvent.click(letter);
  await userEvent.keyboard("{Control>}v{/Control}");
  await expect.poll(() => pasted).toEqual(["ebb"]);
  expect(field.value).toBe("Half onebb");
});

test("after a click on a cell a begun sentence goes on, and Shift and a click mark the cells in between", async () => {
  const field = beginSentence();
  show("tides.xlsx", workbook('<sheetData><row r="1"><c r="A1"><v>6</v></c><c r="B1"><v>12</v></c></row></sheetData>'));
  await expect.poll(() => find("td")).not.toBeNull();
  const [first, last] = [...place.querySelectorAll("td")].map((cell) => page.elementLocator(cell));
  await userEvent.click(field);
  await userEvent.keyboard("Half");
  await first?.click();
  await last?.click({ modifiers: ["Shift"] });
  expect(getSelection()?.toString()).toMatch(/6\s+12/);
  await first?.click();
  await userEvent.keyboard(" a day");
  expect(field.value).toBe("Half a day");
});

test("clauses have the numbers that Word gives them, also where a page ends within one", async () => {
  const list = (id: number, more = "") => `<w:num w:numId="${id}"><w:abstractNumId w:val="0"/>${more}</w:num>`;
  const anew = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="5"/></w:lvlOverride>';
  const levels = [["%1."], ["%1.%2"], ["%3", '<w:lvlRestart w:val="0"/>']].map(
    ([text, more = ""], level) =>
      `<w:lvl w:ilvl="${level}"><w:start w:val="1"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`,
  );
  const numbering = `<w:abstractNum w:abstractNumId="0"><w:styleLink w:val="s"/>${levels.join("")}</w:abstractNum><w:abstractNum w:abstractNumId="1"><w:numStyleLink w:val="s"/></w:abstractNum>${list(1)}${list(2)}${list(3, anew)}<w:num w:numId="4"><w:abstractNumId w:val="1"/></w:num>`;
  const clause = ([id, level, content]: readonly [id: number, level: number, content: string]) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${id}"/></w:numPr></w:pPr><w:r>${content}</w:r></w:p>`;
  const [seen, forced] = ["<w:lastRenderedPageBreak/>", '<w:br w:type="page"/>'];
  const clauses = [
    [1, 1, "<w:t>a</w:t>"],
    [2, 0, "<w:t>b</w:t>"],
    [1, 0, `<w:t>c</w:t>${seen}<w:t>d</w:t>`],
    [3, 0, `${forced}${seen}<w:t>e</w:t>`],
    [1, 0, `<w:t>f</w:t>${forced}<w:t/>`],
    [2, 1, `${seen}<w:t>g</w:t>`],
    [4, 0, `<w:t>h</w:t></w:r><w:del><w:r>${forced}</w:r></w:del><w:r>`],
    [2, 2, "<w:t>i</w:t>"],
    [2, 0, "<w:t>j</w:t>"],
    [2, 2, "<w:t>k</w:t>"],
  ] as const;
  const deleted = clause([1, 0, ""]).replace("</w:pPr>", "<w:rPr><w:del/></w:rPr>$&");
  show(
    "contract.docx",
    wordDocument(clauses.map(clause).join(deleted), {
      "word/_rels/document.xml.rels": relations({ n: ["numbering", "numbering.xml"] }),
      "word/numbering.xml": `<w:numbering ${WORD}>${numbering}</w:numbering>`,
    }),
  );
  // Each line adds one to the last of its numbers.
  const numbers = () =>
    [...(paper()?.querySelectorAll("p[class*=num]") ?? [])].map((line) =>
      getComputedStyle(line)
        .getPropertyValue("counter-set")
        .replace(/docx-num-\d-\d /g, ""),
    );
  await expect.poll(numbers).toEqual(["1 0", "1", "2", "4", "5", "6 0", "0", "6 1 0", "6", "7 1 1"]);
  for (const mark of paper()?.querySelectorAll("p[class*=num] > :first-child") ?? []) {
    expect(getComputedStyle(mark, "::before").content).toContain("counter");
  }
  const pages = [...(paper()?.querySelectorAll("section") ?? [])];
  expect(pages.map(({ textContent }) => textContent)).toEqual(["ab", "cd", "ef", "ghijk"]);
});

test("numbers have the letters of their mark, plain texts those of the basic style, and a centred table's keep their side", async () => {
  const numbered = (mark: string) =>
    `<w:p><w:pPr><w:pStyle w:val="1"/><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>${mark}</w:pPr><w:r><w:t>引言</w:t></w:r></w:p>`;
  const centre = '<w:jc w:val="center"/>';
  show(
    "plan.docx",
    wordDocument(
      `${numbered("")}${numbered('<w:rPr><w:sz w:val="30"/></w:rPr>')}<w:tbl><w:tblPr><w:tblStyle w:val="t"/></w:tblPr>
      <w:tr><w:tblPrEx>${centre}</w:tblPrEx><w:trPr>${centre}</w:trPr><w:tc><w:p><w:r><w:t>a</w:t></w:r></w:p></w:tc></w:tr></w:tbl>`,
      {
        "word/_rels/document.xml.rels": relations({
          n: ["numbering", "numbering.xml"],
          s: ["styles", "styles.xml"],
        }),
        "word/numbering.xml": `<w:numbering ${WORD}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:lvlText w:val="%1"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
        "word/styles.xml": `<w:styles ${WORD}><w:docDefaults><w:rPrDefault><w:rPr><w:b/></w:rPr></w:rPrDefault></w:docDefaults>
          <w:style w:type="paragraph" w:styleId="a" w:default="1"><w:name w:val="Normal"/><w:rPr><w:b w:val="0"/></w:rPr></w:style>
          <w:style w:type="paragraph" w:styleId="1"><w:name w:val="heading 1"/><w:rPr><w:sz w:val="60"/></w:rPr></w:style>
          <w:style w:type="table" w:styleId="t"><w:name w:val="t"/><w:tblPr>${centre}</w:tblPr></w:style></w:styles>`,
      },
    ),
  );
  const numbers = () =>
    [...(paper()?.querySelectorAll("p > :first-child") ?? [])].map((mark) => {
      const { content, fontSize, fontWeight } = getComputedStyle(mark, "::before");
      return content.includes("counter") && `${fontSize} ${fontWeight}`;
    });
  await expect.poll(numbers).toEqual(["40px 700", "20px 700", false]);
  const cell = paper()?.querySelector("td span");
  const { textAlign, fontWeight } = getComputedStyle(cell ?? document.body);
  expect({ textAlign, fontWeight }).toEqual({ textAlign: "start", fontWeight: "400" });
});

test("a text stands as far behind its number as Word puts it", async () => {
  const level = (depth: number, layout: string, more = "") =>
    `<w:lvl w:ilvl="${depth}"><w:numFmt w:val="lowerRoman"/><w:lvlText w:val="%${depth + 1}."/>${more}<w:pPr>${layout}</w:pPr></w:lvl>`;
  const levels = [
    level(0, ""),
    level(1, '<w:ind w:left="840" w:hanging="420"/>'),
    level(2, '<w:ind w:left="1260" w:hanging="180"/>', '<w:lvlJc w:val="right"/>'),
    level(3, '<w:tabs><w:tab w:val="left" w:pos="315"/></w:tabs>'),
  ];
  const line = (depth: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="1"/></w:numPr></w:pPr><w:r><w:t>a</w:t></w:r></w:p>`;
  show(
    "plan.docx",
    wordDocument([0, 1, 2, 2, 2, 3].map(line).join(""), {
      "word/_rels/document.xml.rels": relations({
        n: ["numbering", "numbering.xml"],
        s: ["settings", "settings.xml"],
      }),
      "word/settings.xml": `<w:settings ${WORD}><w:defaultTabStop w:val="420"/></w:settings>`,
      "word/numbering.xml": `<w:numbering ${WORD}><w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    }),
  );
  const places = () => {
    const { left = 0 } = paper()?.querySelector("article")?.getBoundingClientRect() ?? {};
    const scale = paper()?.querySelector("article")?.currentCSSZoom ?? 1;
    const texts = [...(paper()?.querySelectorAll("p > :last-child") ?? [])];
    return texts.map((text) => Math.round((text.getBoundingClientRect().left - left) / scale));
  };
  await expect.poll(places).toEqual([28, 56, 84, 84, 84, 21]);
});

test("seals and letterheads in a header or footer lie behind the text, and make no room for themselves", async () => {
  const spaces = ["a", "pic", "v", "wp"].map((prefix) => `xmlns:${prefix}="${prefix}"`).join(" ");
  const side = 2_540_000; // 200 points
  const place = (axis: string) =>
    `<wp:position${axis} relativeFrom="page"><wp:posOffset>0</wp:posOffset></wp:position${axis}>`;
  const picture = (height: number, cut: number) =>
    `<w:drawing><wp:anchor behindDoc="1" relativeHeight="${height}">${place("H")}${place("V")}<wp:extent cx="${side}" cy="${side}"/><wp:wrapNone/>
    <a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip r:embed="i"/><a:srcRect r="${cut}"/></pic:blipFill><pic:spPr/></pic:pic></a:graphicData></a:graphic></wp:anchor></w:drawing>`;
  const old = `<w:pict><v:shape style="position:absolute;left:0;width:200pt;height:200pt;z-index:-2516;mso-position-horizontal:right"><v:imagedata r:id="i"/></v:shape></w:pict>`;
  const words = "<w:r><w:t>Words</w:t></w:r>";
  const margin = (name: string, drawing: string) =>
    `<w:${name} ${WORD} ${spaces}><w:p>${words}<w:r>${drawing}</w:r></w:p></w:${name}>`;
  show(
    "letter.docx",
    wordDocument(
      `<w:p>${words}</w:p><w:sectPr><w:headerReference w:type="default" r:id="h"/><w:footerReference w:type="default" r:id="f"/>
      <w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440" w:header="720" w:footer="720"/></w:sectPr>`,
      {
        "word/_rels/document.xml.rels": relations({ h: ["header", "header.xml"], f: ["footer", "footer.xml"] }),
        "word/header.xml": margin("hdr", old),
        "word/footer.xml": margin("ftr", picture(1, 0) + picture(2, 50_000)),
      },
    ),
  );
  await expect.poll(() => paper()?.querySelectorAll("svg").length).toBe(3);
  const page = paper()?.querySelector("section")?.getBoundingClientRect() ?? new DOMRect();
  const [seal, letterhead] = [...(paper()?.querySelectorAll("svg") ?? [])].map((each) => each.getBoundingClientRect());
  expect(seal?.right).toBeCloseTo(page.right, 0);
  expect([letterhead?.left, letterhead?.top]).toEqual([page.left, page.top]);
  const at = (x: number, y: number) => paper()?.elementFromPoint(x, y)?.localName;
  // The upper one, of which the right half was cut off.
  const upper = paper()?.elementFromPoint(page.left + 5, page.top + 5);
  expect(upper?.localName).toBe("image");
  expect(upper?.getBoundingClientRect().width).toBeCloseTo(2 * (letterhead?.width ?? 0), 0);
  const lines = [...(paper()?.querySelectorAll("header p, article p") ?? [])].map((line) =>
    line.getBoundingClientRect(),
  );
  expect(lines.map(({ left, top }) => at(left + 5, top + 5))).toEqual(["span", "span"]);
  expect(lines[1]?.top).toBeCloseTo(page.top + (page.width * 1440) / 11906, 0);
});

test("each page of a Word file has its own number, unless the file begins to count anew", async () => {
  const edge = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  const page = `${edge("begin")}<w:r><w:instrText> PAGE </w:instrText></w:r>${edge("separate")}<w:r><w:t>- 7 -</w:t></w:r>${edge("end")}`;
  const showWith = (numbers: string, total = "") =>
    show(
      "report.docx",
      wordDocument(
        `<w:p><w:r><w:t>a</w:t><w:br w:type="page"/><w:t>b</w:t></w:r></w:p><w:sectPr><w:footerReference w:type="default" r:id="f"/>${numbers}</w:sectPr>`,
        {
          "word/_rels/document.xml.rels": relations({ f: ["footer", "footer1.xml"] }),
          "word/footer1.xml": `<w:ftr ${WORD}><w:p>${page}<w:fldSimple w:instr="NUMPAGES">${total}</w:fldSimple></w:p></w:ftr>`,
        },
      ),
    );
  const footers = () => [...(paper()?.querySelectorAll("footer") ?? [])].map(({ textContent }) => textContent);
  showWith('<w:pgNumType w:fmt="numberInDash"/>');
  await expect.poll(footers).toEqual(["- 1 -2", "- 2 -2"]);
  // Other programs write any number there, and on paper there may be more pages.
  showWith("", "<w:r><w:t>1</w:t></w:r>");
  await expect.poll(footers).toEqual(["- 1 -2", "- 2 -2"]);
  showWith("", "<w:r><w:t>31</w:t></w:r>");
  await expect.poll(footers).toEqual(["- 1 -31", "- 2 -31"]);
  showWith('<w:pgNumType w:start="5"/>');
  await expect.poll(footers).toEqual(["- 7 -", "- 7 -"]);
});

test("each section has its own footer and size up to its last page", async () => {
  const section = (name: string, width: number, type = "nextPage") =>
    `<w:sectPr><w:footerReference w:type="default" r:id="${name}"/><w:type w:val="${type}"/><w:pgSz w:w="${width}" w:h="3000"/></w:sectPr>`;
  const last = (name: string, width: number, type?: string) =>
    `<w:p/><w:p><w:pPr>${section(name, width, type)}</w:pPr></w:p>`;
  const turn = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>';
  const names = ["cover", "text", "annex", "end"];
  const footer = (words: string) => `<w:ftr ${WORD}><w:p><w:r><w:t>${words}</w:t></w:r></w:p></w:ftr>`;
  show(
    "report.docx",
    wordDocument(
      `${last("cover", 3000)}${turn}${last("text", 3000)}${turn}${last("annex", 6000)}<w:p/>${section("end", 3000, "continuous")}`,
      {
        "word/_rels/document.xml.rels": relations(
          Object.fromEntries(names.map((name) => [name, ["footer", `${name}.xml`] as const])),
        ),
        ...Object.fromEntries(names.map((name) => [`word/${name}.xml`, footer(name)])),
      },
    ),
  );
  const pages = () =>
    [...(paper()?.querySelectorAll<HTMLElement>("section") ?? [])].map(
      (page) => `${page.querySelector("footer")?.textContent} ${page.style.width}`,
    );
  await expect
    .poll(pages)
    .toEqual(["cover 150pt", "text 150pt", "text 150pt", "annex 300pt", "annex 300pt", "end 150pt"]);
});

test("forms keep their answers, notes their formulas, and pages have their own numbers and widths", async () => {
  const field = (command: string, result = "", settings = "") =>
    `<w:r><w:fldChar w:fldCharType="begin">${settings}</w:fldChar><w:instrText>${command}</w:instrText><w:fldChar w:fldCharType="separate"/>${result}<w:fldChar w:fldCharType="end"/></w:r>`;
  const answers = [
    '<w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>',
    '<w:checkBox><w:default w:val="0"/></w:checkBox>',
    '<w:ddList><w:result w:val="1"/><w:listEntry w:val="red"/><w:listEntry w:val="blue"/></w:ddList>',
  ].map((answer) => field("FORM", "", `<w:ffData>${answer}</w:ffData>`));
  const section = (width: number) =>
    `<w:sectPr><w:footerReference w:type="default" r:id="f"/><w:pgSz w:w="${width}" w:h="3000"/></w:sectPr>`;
  const table = "<w:tbl><w:tr><w:tc><w:p><w:r><w:t>wide</w:t></w:r></w:p></w:tc></w:tr></w:tbl>";
  const formula = "<m:oMath><m:sSup><m:e><m:r><m:t>x</m:t></m:r></m:e><m:sup/></m:sSup></m:oMath>";
  const note = '<w:r><w:footnoteReference w:id="5"/></w:r>';
  show(
    "form.docx",
    wordDocument(`<w:p><w:pPr>${section(3000)}</w:pPr>${answers.join("")}${note}</w:p>${table}${section(6000)}`, {
      "word/_rels/document.xml.rels": relations({ f: ["footer", "footer.xml"], n: ["footnotes", "footnotes.xml"] }),
      "word/footer.xml": `<w:ftr ${WORD}><w:p>${field(" PAGE ", "<w:t>7</w:t>")}<w:fldSimple w:instr="NUMPAGES"/></w:p></w:ftr>`,
      "word/footnotes.xml": `<w:footnotes ${WORD} xmlns:m="m"><w:footnote w:id="5"><w:p>${formula}</w:p></w:footnote></w:footnotes>`,
    }),
  );
  const pages = () => [...(paper()?.querySelectorAll<HTMLElement>("section") ?? [])];
  await expect.poll(() => pages().map(({ textContent }) => textContent)).toEqual(["☒☐blue1x12", "wide22"]);
  expect(pages().map(({ style }) => style.width)).toEqual(["150pt", "300pt"]);
});

test("a table looks as its style says, and all its columns stand on the page", async () => {
  const shade =
    '<w:tblStylePr w:type="firstRow"><w:tcPr><w:shd w:val="solid" w:color="0000FF"/></w:tcPr></w:tblStylePr>';
  const settings =
    '<w:tblPr><w:tblStyle w:val="s"/><w:tblW w:w="20000" w:type="dxa"/><w:tblLook w:val="04A0"/></w:tblPr>';
  const amount = "<w:p><w:r><w:t>1,234,567.00</w:t></w:r></w:p>";
  const table = (content: string) => {
    const row = `<w:tr>${`<w:tc>${content}</w:tc>`.repeat(12)}</w:tr>`;
    return `<w:tbl>${settings}${row}${row}</w:tbl>`;
  };
  const lastCells = () => [...(paper()?.querySelectorAll("article > table > tr > td:last-child") ?? [])];
  const grounds = () => lastCells().map((cell) => getComputedStyle(cell).backgroundColor);
  const gap = () => {
    const [page, cell] = [paper()?.querySelector("section"), lastCells()[0]].map((each) =>
      each?.getBoundingClientRect(),
    );
    return (page?.right ?? 0) - (cell?.right ?? 0);
  };
  // Tables within keep their width.
  for (const content of [amount, `${table(amount)}<w:p/>`]) {
    show(
      "table.docx",
      wordDocument(table(content), {
        "word/_rels/document.xml.rels": relations({ s: ["styles", "styles.xml"] }),
        "word/styles.xml": `<w:styles ${WORD}><w:style w:type="table" w:styleId="s">${shade}</w:style></w:styles>`,
      }),
    );
    await expect.poll(() => paper()?.querySelectorAll("table").length).toBe(content === amount ? 1 : 25);
    await expect.poll(grounds).toEqual(["rgb(0, 0, 255)", "rgba(0, 0, 0, 0)"]);
    await expect.poll(gap).toBeGreaterThan(0);
  }
});

test("a document that changes, is shown again or gets larger is read on at the same place", async () => {
  const letter = (word: string) =>
    wordDocument(Array.from({ length: 200 }, (_, line) => `<w:p><w:r><w:t>${word} ${line}</w:t></w:r></w:p>`).join(""));
  show("letter.docx", letter("old"));
  await expect.poll(() => paper()?.body.textContent).toContain("old 199");
  const scroller = () => paper()?.scrollingElement ?? place;
  await expect.poll(() => scroller().scrollHeight).toBeGreaterThan(1_000);
  const scrollTo600 = async () => {
    scroller().scrollTop = 600;
    // The place is known with the next frame.
    await new Promise(requestAnimationFrame);
    return scroller().scrollTop;
  };
  // New pages are fitted once more when their room was measured. A scroll just before that isn't known yet.
  await expect.poll(scrollTo600).toBe(600);
  const view = () => [scroller().scrollTop, paper()?.querySelector("section")?.getBoundingClientRect().width];
  const before = view();
  show("letter.docx", letter("new"));
  // No frame shows it in another size or at another place.
  while (!paper()?.body.textContent.includes("new 199")) await new Promise(requestAnimationFrame);
  expect(view()).toEqual(before);

  const table = (word: string) => {
    const row = (line: number) => `<row r="${line + 1}"><c r="A${line + 1}" t="str"><v>${word} ${line}</v></c></row>`;
    return workbook(`<sheetData>${Array.from({ length: 200 }, (_, line) => row(line)).join("")}</sheetData>`);
  };
  show("tides.xlsx", table("old"));
  await expect.poll(() => find("tbody")?.textContent).toContain("old 3");
  find(".sheet-scroll")?.scrollTo(0, 600);
  place.querySelectorAll<HTMLElement>('[data-testid="preview-xlsx-cell"]')[6]?.click();
  show("tides.xlsx", table("new"));
  await expect.poll(() => find("tbody")?.textContent).toContain("new 3");
  expect([find(".sheet-scroll")?.scrollTop, find(".sheet-name-box")?.textContent]).toEqual([600, "A7"]);

  show("letter.docx", letter("new"));
  await expect.poll(() => scroller().scrollTop).toBe(600);
  find('[aria-label="Zoom in"]')?.click();
  await expect.poll(() => Math.round(scroller().scrollTop)).toBe(660);
  show("tides.xlsx", table("new"));
  await expect.poll(() => find(".sheet-scroll")?.scrollTop).toBe(600);
  find('[aria-label="Zoom in"]')?.click();
  await expect.poll(() => find(".sheet-scroll")?.scrollTop).toBe(660);
  // The place is known with the next frame.
  await new Promise(requestAnimationFrame);
  // The sheet comes back in its first size.
  show("letter.docx", letter("new"));
  await expect.poll(() => find(".sheet-scroll")).toBeNull();
  show("tides.xlsx", table("new"));
  await expect.poll(() => find(".sheet-scroll")?.scrollTop).toBe(600);
});

const pdf = (title: string) => `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Count 3/Kids[3 0 R 4 0 R 5 0 R]/MediaBox[0 0 600 800]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R>> endobj
4 0 obj <</Type/Page/Parent 2 0 R>> endobj
5 0 obj <</Type/Page/Parent 2 0 R>> endobj
6 0 obj <</Title(${title})>> endobj
trailer <</Root 1 0 R/Info 6 0 R>>`;

test("a PDF that was made anew meanwhile is read on at the same place", async () => {
  const render = (title: string) =>
    root.render(<OfficeDocumentPreview key={title} name="a.pdf" mime="" file="/p/a.pdf" base64={btoa(pdf(title))} />);
  const pages = () => find(".pdf-pages");
  render("first");
  await expect.poll(() => pages()?.scrollHeight).toBeGreaterThan(1_500);
  pages()?.scrollTo(0, 900);
  await new Promise(requestAnimationFrame);
  const before = pages();
  render("second");
  await expect.poll(() => pages() !== before && pages()?.scrollTop).toBe(900);
});

test("a PDF is drawn again when the graphics card has lost it", async () => {
  root.render(<OfficeDocumentPreview name="a.pdf" mime="" file="/p/a.pdf" base64={btoa(pdf("lost"))} />);
  const canvas = () => place.querySelector<HTMLCanvasElement>('[data-painted="true"] canvas');
  await expect.poll(canvas).not.toBeNull();
  const context = canvas()?.getContext("2d");
  context?.reset();
  canvas()?.dispatchEvent(new Event("contextrestored"));
  await expect.poll(() => context?.getImageData(0, 0, 1, 1).data[0]).toBe(255);
});

test("frozen rows stand below each other, and a damaged sheet leaves the others in reach", async () => {
  const rows = ["one", "two", "three"].map(
    (text, row) =>
      `<row r="${row + 1}" ht="18"><c r="A${row + 1}" s="1" t="str"><v>${text} ${text} ${text}</v></c></row>`,
  );
  const panes = '<sheetViews><sheetView><pane state="frozen" ySplit="2"/></sheetView></sheetViews>';
  const styles = `<cellXfs><xf/><xf fontId="1"><alignment wrapText="1"/></xf></cellXfs><fonts><font/><font><sz val="30"/></font></fonts>`;
  const parts = workbook(`${panes}<sheetData>${rows.join("")}</sheetData>`, styles);
  const [list = "", links = ""] = [parts["xl/workbook.xml"], parts["xl/_rels/workbook.xml.rels"]];
  show("two.xlsx", {
    ...parts,
    "xl/workbook.xml": list.replace("</sheets>", '<sheet name="Broken" r:id="r9"/></sheets>'),
    "xl/_rels/workbook.xml.rels": links.replace(
      "</Relationships>",
      `<Relationship Id="r9" Type="${OFFICE}/worksheet" Target="broken.xml"/></Relationships>`,
    ),
    "xl/broken.xml": "<worksheet><sheetData",
  });
  await expect.poll(() => place.querySelectorAll("tbody tr")).toHaveLength(3);
  expect([...place.querySelectorAll("tbody tr")].map((row) => row.getBoundingClientRect().height)).toEqual([
    24, 24, 24,
  ]);
  const tabs = place.querySelectorAll<HTMLElement>('[data-testid="preview-xlsx-sheet"]');
  tabs[1]?.click();
  await expect.poll(() => find(".sheet-scroll [role=alert]")).not.toBeNull();
  tabs[0]?.click();
  await expect.poll(() => find("tbody")?.textContent).toContain("one");
});

test.each([
  ["old.doc", "PK", "Legacy Office formats"],
  ["broken.docx", "nothing of an archive", "Document structure is too large or compression is abnormal"],
])("%s never reaches a reader", async (name, content, notice) => {
  root.render(<OfficeDocumentPreview name={name} mime="" file={name} base64={btoa(content)} />);
  await expect.poll(() => find(".preview-notice")?.textContent).toContain(notice);
});

test("on Windows, a document shown large begins below the window's own buttons", async () => {
  await import("../../ui/base.css");
  const { dataset } = document.documentElement;
  dataset["ostrelPlatform"] = "win32";
  onTestFinished(() => {
    delete dataset["ostrelPlatform"];
  });
  show("a.docx", wordDocument("<w:p/>"));
  await page.getByRole("button", { name: "Fullscreen preview" }).click();
  expect(find(".office-frame")?.getBoundingClientRect().top).toBe(32);
});
