import { all, child, make, prefixedAttribute } from "./xml";

/** Only the program that shows a Word file knows the numbers of its pages. Until they are drawn, a sign stands there. */
const SIGNS: Readonly<Record<string, string>> = { PAGE: "\uF8F0", NUMPAGES: "\uF8F1" };

const signOf = (command: string | null | undefined) => SIGNS[/\w+/.exec(command ?? "")?.[0].toUpperCase() ?? ""];

/** False where numbers begin anew within the document, or aren't written as 1, 2, 3. */
export function countsPlainly(root: Element): boolean {
  return all(root, "pgNumType").every((type, index) => {
    const [start = "1", format = "decimal"] = ["start", "fmt"].map((name) => prefixedAttribute(type, name)?.value);
    return format === "decimal" && start === "1" && (index === 0 || !prefixedAttribute(type, "start"));
  });
}

/** A field shows what its program saw last: of the page one number for all, of their count the right one, or nothing. */
function markField(command: string | null | undefined, place: Element, shown: readonly Element[]): void {
  const sign = signOf(command);
  const isKnown = sign === SIGNS["NUMPAGES"] && shown.some(({ textContent }) => textContent !== "");
  if (!sign || isKnown) return;
  place.replaceWith(make(place, "t", sign));
  for (const text of shown) text.remove();
}

/** Of a header or footer. */
export function markPageNumbers(margin: Element): void {
  for (const field of all(margin, "fldSimple")) {
    const run = child(field, "r") ?? field.appendChild(make(field, "r"));
    const place = all(run, "t")[0] ?? run.appendChild(make(field, "t"));
    markField(prefixedAttribute(field, "instr")?.value, place, all(field, "t"));
  }
  let depth = 0;
  let command: Element | undefined;
  let shown: Element[] = [];
  for (const each of all(margin, "*")) {
    const edge = prefixedAttribute(each, "fldCharType")?.value;
    depth += edge === "begin" ? 1 : edge === "end" ? -1 : 0;
    if (each.localName === "instrText" && depth === 1 && !command) command = each;
    else if (command && each.localName === "t") shown.push(each);
    if (depth > 0 || !command) continue;
    markField(command.textContent, command, shown);
    command = undefined;
    shown = [];
  }
}

export function countPages(pages: readonly Element[]): void {
  for (const [index, page] of pages.entries()) {
    const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      const numbers: Readonly<Record<string, number>> = { "\uF8F0": index + 1, "\uF8F1": pages.length };
      const counted = text.data.replace(/[\uF8F0\uF8F1]/g, (sign) => String(numbers[sign]));
      if (counted !== text.data) text.data = counted;
    }
  }
}
