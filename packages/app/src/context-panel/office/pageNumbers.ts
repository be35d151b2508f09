import { all, child, make, prefixedAttribute } from "./xml";

/**
 * Only the program that shows a Word file knows the numbers of its pages. Until they are drawn, a sign stands there that no
 * text has.
 */
const SIGNS: Readonly<Record<string, string>> = { PAGE: "\uFDD0", NUMPAGES: "\uFDD1" };

const signOf = (command: string | null | undefined) => SIGNS[/\w+/.exec(command ?? "")?.[0].toUpperCase() ?? ""];

/** False where numbers begin anew within the document, or aren't written as 1, 2, 3. */
export function countsPlainly(root: Element): boolean {
  return all(root, "pgNumType").every((type, index) => {
    const [start = "1", format = "decimal"] = ["start", "fmt"].map((name) => prefixedAttribute(type, name)?.value);
    return (
      /^(decimal|numberInDash)$/.test(format) && start === "1" && (index === 0 || !prefixedAttribute(type, "start"))
    );
  });
}

/** The sign goes before the number that the file's own program saw last, which may have dashes around it. */
function markField(command: string | null | undefined, place: Element, shown: readonly Element[]): void {
  const sign = signOf(command);
  if (!sign) return;
  const seen = shown.map(({ textContent }) => textContent).join("");
  place.replaceWith(make(place, "t", /\d/.test(seen) ? seen.replace(/(?=\d)/, sign) : sign));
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
    markField(command.textContent, shown[0] ?? command, shown);
    command = undefined;
    shown = [];
  }
}

export function countPages(pages: readonly Element[]): void {
  for (const [index, page] of pages.entries()) {
    const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      // A page here may be longer than one on paper: then the file knows their count better.
      const counted = text.data
        .replace(/\uFDD0\d*/g, String(index + 1))
        .replace(/\uFDD1(\d*)/g, (_sign, seen) => String(Math.max(pages.length, Number(seen))));
      if (counted !== text.data) text.data = counted;
    }
  }
}
