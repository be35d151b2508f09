import { all, child, make, prefixedAttribute } from "./xml";

/** A place in the text with this name, a width and a height tells the size of its page and those after it. */
const SIZE_MARK = "page-size";
const TWIPS_PER_POINT = 20;

export const isContent = ({ localName, textContent }: Element) =>
  localName === "t" ? textContent !== "" : localName === "drawing" || localName === "pict";

const precedes = (one: Node, other: Node) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) > 0;

/**
 * The renderer cuts a paragraph in which a page ends, and numbers both halves. So pages begin with whole paragraphs; only
 * a break that was set between words stays.
 */
export function turnPages(body: Element): void {
  const blocks = [...body.children].filter(({ localName }) => localName === "p" || localName === "tbl");
  const sections = beginSections(body, blocks);
  const beginning = new Set(sections);
  for (const [index, block] of blocks.entries()) {
    if (block.localName !== "p") continue;
    const content = all(block, "*").filter(isContent);
    const breaks = all(block, "br").filter((each) => prefixedAttribute(each, "type")?.value === "page");
    const marks = all(block, "lastRenderedPageBreak");
    const [mark] = marks;
    if (index > 0 && mark && !breaks.some((each) => precedes(each, mark))) beginning.add(block);
    for (const each of marks) each.remove();
    for (const each of breaks) {
      const hasBefore = content.some((part) => precedes(part, each));
      const hasAfter = content.some((part) => precedes(each, part));
      const first = hasAfter ? block : blocks[index + 1];
      if ((hasBefore && hasAfter) || first?.localName !== "p") continue;
      beginning.add(first);
      each.remove();
    }
  }
  for (const paragraph of beginning) {
    const properties = child(paragraph, "pPr") ?? make(paragraph, "pPr");
    properties.append(make(paragraph, "pageBreakBefore"));
    paragraph.prepend(properties);
    // Without a paragraph of its own, the page's end would have the format of the section before. Where that ends, it
    // should, with its footer.
    if (!sections.has(paragraph)) paragraph.before(make(paragraph, "p"));
  }
}

/** The first paragraphs of the sections that begin a page. The renderer would draw them on the page before. */
function beginSections(body: Element, blocks: readonly Element[]): ReadonlySet<Element> {
  const sections = all(body, "sectPr").filter(({ parentElement }) => parentElement?.localName !== "sectPrChange");
  const sizes = sections.map((section) => sizeOf(child(section, "pgSz")));
  const beginnings = new Set<Element>();
  for (const [index, section] of sections.entries()) {
    const before = sections[index - 1];
    const last = before?.closest("p");
    if (!before || !last) continue;
    inheritMargins(section, before);
    // The renderer turns the page after the first words in another size, not before them. So it knows of one size only.
    child(section, "pgSz")?.remove();
    section.append(child(before, "pgSz")?.cloneNode() ?? "");
    const next = blocks[blocks.indexOf(last) + 1];
    const type = prefixedAttribute(child(section, "type"), "val")?.value ?? "";
    if (!next || (/^(continuous|nextColumn)$/.test(type) && sizes[index] === sizes[index - 1])) continue;
    const first = next.localName === "p" ? next : make(next, "p");
    if (first !== next) next.before(first);
    first.append(make(first, "bookmarkStart"));
    first.lastElementChild?.setAttribute("name", `${SIZE_MARK} ${sizes[index]}`);
    beginnings.add(first);
  }
  return beginnings;
}

function sizeOf(size: Element | undefined): string {
  const lengths = ["w", "h"].map((name) => Number(prefixedAttribute(size, name)?.value));
  return lengths.map((length) => `${length / TWIPS_PER_POINT}pt`).join(" ");
}

/** A section without a header or footer of its own has that of the section before. */
function inheritMargins(section: Element, before: Element): void {
  const nameOf = (element: Element) => `${element.localName} ${prefixedAttribute(element, "type")?.value}`;
  const own = new Set([...section.children].map(nameOf));
  for (const each of before.children) {
    if (/^(header|footer)Reference$/.test(each.localName) && !own.has(nameOf(each))) section.prepend(each.cloneNode());
  }
}

/** Gives the drawn pages the sizes of their sections. */
export function sizePages(pages: readonly HTMLElement[]): void {
  let size = {};
  for (const page of pages) {
    const mark = page.querySelector(`[id^="${SIZE_MARK} "]`);
    const [, width, minHeight] = mark?.id.split(" ") ?? [];
    if (mark) size = { width, minHeight };
    Object.assign(page.style, size);
  }
}
