function formulaAround(node: Node): Element | null | undefined {
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest(".katex-display") ?? element?.closest(".katex");
}

function texOf(formula: Element): string {
  const sign = formula.parentElement?.matches(".katex-display") ? "$$" : "$";
  return sign + (formula.querySelector("annotation")?.textContent ?? "") + sign;
}

/**
 * Copies whole formulas as the TeX that they were written in, also where only a part is selected: as drawn they would
 * come out twice, sign below sign.
 */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = document.getSelection();
  if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount || selection.isCollapsed) return;
  const range = selection.getRangeAt(0).cloneRange();
  const { startContainer, endContainer } = range;
  const [first, last] = [formulaAround(startContainer), formulaAround(endContainer)];
  if (first && startContainer === endContainer) return; // a single sign
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);

  const copy = document.createElement("div");
  const { commonAncestorContainer: around } = range;
  // Rows and list items without their table or list would be mere text to other programs.
  const isPart = around instanceof Element && around.matches("table, thead, tbody, tr, ul, ol");
  const frame = isPart && around.closest("table, ul, ol")?.cloneNode();
  (frame ? copy.appendChild(frame) : copy).appendChild(range.cloneContents());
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
