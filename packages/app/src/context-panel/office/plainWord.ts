import { strFromU8, strToU8, unzip, zipSync } from "fflate";
import { layBehind, placeBehind } from "./behindText";
import { countsPlainly, markPageNumbers } from "./pageNumbers";
import { isContent, turnPages } from "./pageTurns";
import { commonSign } from "./signs";
import { all, attribute, child, make, numberOf, parseXml, prefixedAttribute } from "./xml";

/**
 * The renderer passes over what it doesn't know, with all its words, and some things end it. So a document is put into
 * plainer words before: wrappers give way to their content, rare elements to common ones.
 */

/** Elements that are replaced by their content. */
const WRAPPERS: ReadonlySet<string> = new Set(
  "sdt sdtContent fldSimple dir bdo customXml smartTag ins moveTo ruby rubyBase acc borderBox phant".split(" "),
);
/** Elements that are dropped: deleted words, how a wrapper looks or is read aloud, a field's command. */
const DROPPED: ReadonlySet<string> = new Set(
  "sdtPr sdtEndPr customXmlPr smartTagPr fldData rt rubyPr accPr borderBoxPr phantPr instrText del".split(" "),
);
/** The renderer breaks off where these lack their properties. */
const WITH_PROPERTIES: ReadonlySet<string> = new Set(["d", "bar", "groupChr"]);
const HIGHLIGHTS: ReadonlyMap<string, string> = new Map([
  ["green", "00FF00"],
  ["darkYellow", "808000"],
]);

/** In a paragraph that runs from right to left, "left" means the side where its lines begin. */
const MIRRORED: ReadonlyMap<string, string> = new Map([
  ["left", "right"],
  ["start", "right"],
  ["right", "left"],
  ["end", "left"],
]);

/** In twentieths of a point, as the document's own lengths. */
const FRAME_MARGIN = "180";
const EMU_PER_TWIP = 635;

/** What stands in the place of an element; nothing when it stays. */
function plainForm(element: Element): readonly Node[] | undefined {
  const { localName, children, parentElement } = element;
  if (DROPPED.has(localName)) return [];
  if (WRAPPERS.has(localName)) return [...children];
  switch (localName) {
    case "p":
      return isDeletedParagraph(element) ? [] : undefined;
    case "tbl":
      applyTableStyle(element);
      return undefined;
    case "r":
      return parentElement?.localName === "r" ? [...children].filter((each) => each.localName !== "rPr") : undefined;
    case "AlternateContent": {
      // The fallback is meant for old programs, such as the renderer. The choice is better if it holds text, or if
      // there is no fallback.
      const [choice, fallback] = [child(element, "Choice"), child(element, "Fallback")];
      const isBetter = !fallback?.childElementCount || all(choice, "txbxContent").length > 0;
      return [...((isBetter ? choice : fallback)?.children ?? [])];
    }
    case "drawing":
    case "pict": {
      if (layBehind(element)) return [];
      const hasText = liftTextBoxes(element);
      return hasText && all(element, "blip").length + all(element, "imagedata").length === 0 ? [] : undefined;
    }
    case "sym": {
      const [font, code] = ["font", "char"].map((name) => prefixedAttribute(element, name)?.value ?? "");
      const sign = commonSign(font ?? "", Number.parseInt(code ?? "", 16));
      return sign === undefined ? undefined : [make(element, "t", sign)];
    }
    case "noBreakHyphen":
      return [make(element, "t", "\u2011")];
    case "fldChar":
      return [make(element, "t", answerOf(element))];
    case "numStyleLink": {
      const name = prefixedAttribute(element, "val")?.value;
      const styles = all(element.ownerDocument.documentElement, "styleLink");
      const source = styles.find((each) => prefixedAttribute(each, "val")?.value === name)?.parentElement;
      return all(source ?? undefined, "lvl").map((level) => level.cloneNode(true));
    }
    case "jc":
      // Where a table or row stands. The renderer would align its texts so.
      return element.matches("trPr > *, tblPrEx > *, style tblPr > *") ? [] : undefined;
    case "cr":
      return [make(element, "br")];
    case "ptab":
      return [make(element, "tab")];
    case "limUpp":
      return [make(element, "limLow", ...children)];
    case "sSubSup": {
      const [base, sub, sup] = ["e", "sub", "sup"].map((name) => child(element, name) ?? make(element, name));
      if (!base || !sub || !sup) return undefined;
      return [make(element, "sSup", make(element, "e", make(element, "sSub", base, sub)), sup)];
    }
    default:
      return undefined;
  }
}

/** What somebody ticked or chose in a form stands among the field's settings. */
function answerOf(field: Element): string {
  const [box] = all(field, "checkBox");
  if (box) return isOn(child(box, "checked") ?? child(box, "default")) ? "☒" : "☐";
  const [list] = all(field, "ddList");
  const chosen = prefixedAttribute(child(list, "result") ?? child(list, "default"), "val")?.value ?? 0;
  return prefixedAttribute(all(list, "listEntry")[Number(chosen)], "val")?.value ?? "";
}

/** Deleted or moved away as a tracked change. Its number would stay behind, alone in its line. */
function isDeletedParagraph(paragraph: Element): boolean {
  const mark = child(child(paragraph, "pPr"), "rPr");
  const isGone = child(mark, "del") !== undefined || child(mark, "moveFrom") !== undefined;
  return isGone && !all(paragraph, "*").some((each) => isContent(each) && !each.closest("del, moveFrom"));
}

/** Text in a drawn shape would lie over the paragraphs, or be missing. It becomes a frame that they flow around. */
function liftTextBoxes(drawing: Element): boolean {
  const boxes = all(drawing, "txbxContent").filter((box) => !box.parentElement?.closest("txbxContent"));
  const paragraph = drawing.closest("p");
  const first = boxes[0];
  if (!first || !paragraph) return false;
  const place = make(first, "tblpPr");
  for (const side of ["rightFromText", "bottomFromText"]) place.setAttribute(side, FRAME_MARGIN);
  const width = make(first, "tblW");
  const shapeWidth = numberOf(all(drawing, "extent")[0], "cx");
  if (shapeWidth) width.setAttribute("w", String(Math.round(shapeWidth / EMU_PER_TWIP)));
  const ground = make(first, "tcPr", make(first, "shd"));
  for (const [name, colour] of groundOf(drawing)) ground.firstElementChild?.setAttribute(name, colour);
  const rows = boxes.map((box) => make(first, "tr", make(first, "tc", ground.cloneNode(true), ...box.children)));
  const frame = make(first, "tbl", make(first, "tblPr", place, width), ...rows);
  paragraph.before(frame);
  simplify(frame);
  return true;
}

/** The colour below the text, without which white letters couldn't be read. */
function groundOf(drawing: Element): readonly (readonly [attribute: string, colour: string])[] {
  const shape = all(drawing, "spPr")[0];
  const style = all(drawing, "fillRef")[0];
  const fill =
    child(shape, "solidFill") ?? (child(shape, "noFill") || attribute(style, "idx") === "0" ? undefined : style);
  const colour = fill?.firstElementChild;
  const value = attribute(colour ?? undefined, "val");
  return value ? [[colour?.localName === "srgbClr" ? "fill" : "themeColor", value]] : [];
}

const isOn = (setting: Element | undefined) =>
  setting !== undefined && !["0", "false", "off"].includes(prefixedAttribute(setting, "val")?.value ?? "");

/** Mends elements that lack what the renderer takes for granted. */
function complete(element: Element): void {
  const { localName } = element;
  if (WITH_PROPERTIES.has(localName) && !child(element, `${localName}Pr`))
    element.append(make(element, `${localName}Pr`));
  if ((localName === "nary" || localName === "rad") && !child(element, "e")) element.append(make(element, "e"));
  if (localName === "pic" && !(child(child(element, "blipFill"), "blip") && child(element, "spPr"))) element.remove();
  if (localName === "shape") placeBehind(element);
  // A paragraph's number stands in the first run, with the letters of the paragraph's mark but for its underline.
  if (localName === "pPr" && element.parentElement?.localName === "p") {
    const letters = child(element, "rPr");
    child(letters, "u")?.remove();
    element.after(make(element, "r", letters ?? ""));
  }
  // Links lead only to places that are named within a paragraph. Programs other than Word name them before it.
  while (localName === "p" && element.previousElementSibling?.localName === "bookmarkStart") {
    element.insertBefore(element.previousElementSibling, child(element, "r")?.nextElementSibling ?? null);
  }
  if (localName === "lvlText") {
    const font = prefixedAttribute(all(element.parentElement ?? undefined, "rFonts")[0], "ascii")?.value ?? "";
    const text = prefixedAttribute(element, "val");
    if (text) text.value = text.value.replace(/./gu, (sign) => commonSign(font, sign.charCodeAt(0)) ?? sign);
  }
  // Reports from databases refer to a style by its name. Without an id the renderer gives it to all text.
  if (localName === "style" && !prefixedAttribute(element, "styleId"))
    element.setAttribute("styleId", prefixedAttribute(child(element, "name"), "val")?.value ?? "-");
  if (localName === "ind") measureIndent(element);
  // A solid pattern hides the colour below it. Without its own, white letters would stand on white.
  if (localName === "shd" && prefixedAttribute(element, "val")?.value === "solid") {
    const colour = prefixedAttribute(element, "color")?.value ?? "auto";
    if (colour !== "auto") element.setAttributeNS(element.namespaceURI, "fill", colour);
  }
  // Without a rule it counts lines, not points: those of a large title would stand on each other.
  if (localName === "spacing" && !prefixedAttribute(element, "lineRule")) element.setAttribute("lineRule", "auto");
  if (localName === "highlight") {
    for (const each of element.attributes) each.value = HIGHLIGHTS.get(each.value) ?? each.value;
  }
  if (localName === "pPr" && isOn(child(element, "bidi"))) {
    const side = prefixedAttribute(child(element, "jc"), "val");
    if (side) side.value = MIRRORED.get(side.value) ?? side.value;
  }
}

/**
 * Chinese texts are indented by letters, given in hundredths of one. The length beside them may be missing, or the largest
 * that there is, which Word passes over: the text would stand outside the page.
 */
function measureIndent(indent: Element): void {
  const [size] = all(indent.closest("p, style") ?? undefined, "sz");
  const halfPoints = Number(prefixedAttribute(size, "val")?.value ?? 21);
  const given = (side: string) => prefixedAttribute(indent, side)?.value;
  const measure = (side: string) => (Number(given(`${side}Chars`) ?? 0) * halfPoints) / 10;
  for (const side of ["left", "right", "firstLine", "hanging"]) {
    const length = given(side);
    // A hanging first line moves the others in, unless only its length is given: then theirs comes from the style.
    const isHung = side === "left" && (length !== undefined || given("hanging") === undefined);
    const letters = measure(side) + (isHung ? measure("hanging") : 0);
    if (length === "31680" || (length === undefined && letters !== 0))
      indent.setAttributeNS(indent.namespaceURI, side, String(letters));
  }
}

/**
 * Word notes at each row and cell which part of the table's style applies, and the renderer looks only there. Other
 * programs leave it to the reader.
 */
function applyTableStyle(table: Element): void {
  const look = child(child(table, "tblPr"), "tblLook");
  if (!look || all(table, "cnfStyle").length > 0) return;
  const flags = Number.parseInt(prefixedAttribute(look, "val")?.value ?? "", 16);
  const has = (name: string, flag: number) => {
    const value = prefixedAttribute(look, name)?.value;
    return value === undefined ? (flags & flag) > 0 : /^(1|true|on)$/.test(value);
  };
  const note = (element: Element, part: string) => {
    const name = `${element.localName}Pr`;
    if (!child(element, name)) element.prepend(make(element, name));
    const style = make(element, "cnfStyle");
    style.setAttribute(part, "1");
    child(element, name)?.append(style);
  };
  const [hasHead, hasBands] = [has("firstRow", 0x20), !has("noHBand", 0x200)];
  const rows = [...table.children].filter(({ localName }) => localName === "tr");
  for (const [index, row] of rows.entries()) {
    if (hasHead && index === 0) {
      note(row, "firstRow");
      continue;
    }
    const isOdd = index % 2 === (hasHead ? 1 : 0);
    if (has("lastRow", 0x40) && index === rows.length - 1) note(row, "lastRow");
    else if (hasBands) note(row, isOdd ? "oddHBand" : "evenHBand");
    const first = child(row, "tc");
    if (first && has("firstColumn", 0x80)) note(first, "firstColumn");
  }
}

function simplify(parent: Element): void {
  let element = parent.firstElementChild;
  while (element) {
    const form = plainForm(element);
    const next: Element | null = element.nextElementSibling;
    if (form) {
      element.replaceWith(...form);
      // The replacement may be a wrapper, too.
      element = (form[0] as Element | undefined) ?? next;
    } else {
      simplify(element);
      complete(element);
      element = next;
    }
  }
}

const SIMPLIFIED_PARTS = /<(?:\w+:)?(?:document|hdr|ftr|footnotes|endnotes|styles|numbering)\s/;

export async function simplifyWord(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const files = await new Promise<Record<string, Uint8Array>>((resolve, reject) => {
    unzip(bytes, (error, unpacked) => (error ? reject(error) : resolve(unpacked)));
  });
  const read = (name: string) => {
    const data = files[name];
    return data && parseXml(new TextDecoder().decode(data));
  };
  const write = (name: string, root: Element) => {
    files[name] = strToU8(new XMLSerializer().serializeToString(root));
  };
  const relationsOf = (name: string) => name.replace(/[^/]+$/, "_rels/$&.rels");
  const links: Element[] = [];
  let main = "";
  const texts = Object.entries(files).flatMap(([name, data]) => {
    const root = SIMPLIFIED_PARTS.test(strFromU8(data.subarray(0, 1000), true)) ? read(name) : undefined;
    return root ? [{ name, root }] : [];
  });
  const hasPlainNumbers = texts.every(({ root }) => countsPlainly(root));
  for (const { name, root } of texts) {
    if (hasPlainNumbers && /^(?:hdr|ftr)$/.test(root.localName)) markPageNumbers(root);
    simplify(root);
    const body = child(root, "body");
    if (body) {
      main = relationsOf(name);
      turnPages(body);
    } else links.push(...takeLinks(root, read(relationsOf(name)), name));
    write(name, root);
  }
  const relations = links.length > 0 ? read(main) : undefined;
  relations?.append(...links);
  if (relations) write(main, relations);
  return zipSync(files, { level: 0 });
}

/** The renderer looks for the address of every link among those of the main text: the notes' own go there too. */
function takeLinks(root: Element, relations: Element | undefined, part: string): readonly Element[] {
  return all(root, "hyperlink").flatMap((link) => {
    const id = prefixedAttribute(link, "id");
    const relation = all(relations, "Relationship").find((each) => attribute(each, "Id") === id?.value);
    if (!id || !relation) return [];
    id.value = `${part} ${id.value}`;
    const copy = relation.cloneNode() as Element;
    copy.setAttribute("Id", id.value);
    return copy;
  });
}
