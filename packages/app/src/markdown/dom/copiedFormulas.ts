const formulaAround = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest(".katex");

function texOf(formula: Element): string {
  const sign = formula.parentElement?.matches(".katex-display") ? "$$" : "$";
  return sign + (formula.querySelector("annotation")?.textContent ?? "") + sign;
}

/** Copies whole formulas as the TeX that they were written in: as drawn they would come out twice, sign below sign. */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = document.getSelection();
  if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount || selection.isCollapsed) return;
  const range = selection.getRangeAt(0).cloneRange();
  const { startContainer, endContainer, commonAncestorContainer } = range;
  if (formulaAround(commonAncestorContainer)) return;
  const [first, last] = [formulaAround(startContainer), formulaAround(endContainer)];
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);

  const copy = document.createElement("div");
  copy.append(range.cloneContents());
  const formulas = copy.querySelectorAll(".katex");
  if (formulas.length === 0) return;
  for (const formula of formulas) formula.replaceWith(texOf(formula));
  copy.className = "prose";
  copy.style.cssText = "position: fixed; right: 100%";
  document.body.append(copy);
  // As the browser does: labels and buttons among the text aren't part of it.
  for (const each of copy.querySelectorAll("*")) if (getComputedStyle(each).userSelect === "none") each.remove();
  // biome-ignore lint/performance/useDomNodeTextContent: lines and columns come from the layout
  event.clipboardData.setData("text/plain", copy.innerText);
  copy.remove();
  event.clipboardData.setData("text/html", copy.innerHTML);
  event.preventDefault();
}
