/** What a select keeps of its own look while its list is open. */
const OWN_LOOK = ["font", "color", "background", "border", "border-radius", "padding", "width", "height"];

/**
 * The list of a select is a window of its own, which no picture of a guest shows. So the page draws it, which also changes
 * the look of the select: only while it is open, since pages are built and judged by what is seen here.
 */
export function drawSelects(): void {
  const sheet = new CSSStyleSheet();
  const draw = (event: Event) => {
    if (event instanceof KeyboardEvent && event.key === "Tab") return; // the next select would get this one's look
    const path = event.composedPath();
    if (path.some((node) => node instanceof HTMLSelectElement && node.matches(":open"))) return;
    sheet.replaceSync("");
    const [target] = path;
    if (!(target instanceof HTMLSelectElement) || target.multiple || target.size > 1) return;
    const style = getComputedStyle(target);
    if (style.appearance === "base-select") return; // the site draws it itself
    const look = OWN_LOOK.map((name) => `${name}: ${style.getPropertyValue(name)} !important;`).join(" ");
    const icon = style.appearance === "none" ? "none" : "block";
    const drawAll = (select: string) =>
      sheet.replaceSync(`${select}, ${select}::picker(select) { appearance: base-select !important }
        ${select} { ${look} min-width: 0 !important; min-height: 0 !important; overflow: hidden; white-space: nowrap; align-items: center }
        ${select}::picker-icon { display: ${icon} }`);
    const { adoptedStyleSheets } = target.getRootNode() as Document | ShadowRoot;
    if (!adoptedStyleSheets.includes(sheet)) adoptedStyleSheets.push(sheet);
    drawAll(`select:is(:open, ${event.type === "keydown" ? ":focus" : ":active"})`);
    // By then it is open, or stays closed and looks as before.
    setTimeout(drawAll, 0, "select:open");
  };
  addEventListener("pointerdown", draw, { capture: true });
  addEventListener("keydown", draw, { capture: true });
}
