import { registerPostInit, registerPreprocessor } from "echarts/core";
import { all, attribute, child, hasMark, isOn, make } from "./xml";

/** Puts names, labels and how values are written where the renderer looks for them. */
export function simplifyChart(chart: Element): void {
  // It reads names of one level, and can't even stack columns without. Some programs write a single level as one of several.
  for (const names of all(chart, "multiLvlStrCache")) {
    const [inner, ...outer] = all(names, "lvl").map((level) => all(level, "pt"));
    const points = new Map(inner?.map((point) => [attribute(point, "idx"), point]));
    for (const group of outer.flat()) {
      child(points.get(attribute(group, "idx")), "v")?.append(`\n${group.textContent?.trim()}`);
    }
    names.parentElement?.replaceWith(make(names, "strCache", ...all(names, "ptCount"), ...points.values()));
  }
  // It gives a piece whose label shows nothing the label of the others.
  for (const label of all(chart, "dLbl")) {
    const isShown = ["showVal", "showPercent", "showCatName", "showSerName"].some((part) => hasMark(label, part));
    if (!isShown) label.append(make(label, "delete"));
  }
  // It writes the names at zero if the axes cross there, onto the columns that hang down.
  for (const crossing of all(chart, "crosses")) crossing.remove();
  // It takes a percent sign that is mere text for a real one, and writes 8000% for 80.
  for (const element of [...all(chart, "numFmt"), ...all(chart, "formatCode")]) {
    const format = element.getAttributeNode("formatCode") ?? element;
    format.textContent = (format.textContent ?? "").replace(/" ?%"|\\%/g, "");
  }
  for (const series of all(chart, "ser")) {
    // It paints columns without a colour, on which the steps of a waterfall stand.
    const look = child(series, "spPr");
    const nothing = child(look, "noFill");
    if (nothing && all(look, "solidFill").length === 0) {
      const color = make(nothing, "srgbClr");
      color.setAttribute("val", "00000000");
      nothing.replaceWith(make(nothing, "solidFill", color));
    }
    // It writes values the way the sheet has them: 0.05 where the label says 4.8 %.
    const labels = child(series, "dLbls") ?? child(series.parentElement ?? undefined, "dLbls");
    const wanted = child(labels, "numFmt");
    const [format] = all(child(series, "val"), "formatCode");
    if (format && wanted && isOn(child(labels, "showVal"), "val") && !isOn(wanted, "sourceLinked")) {
      format.textContent = wanted.getAttribute("formatCode");
    }
  }
}

interface Axis {
  readonly type?: string;
  readonly interval?: number;
}

/** What the renderer hands to ECharts, as far as it is put right here. */
interface ChartOption {
  readonly color?: string[];
  readonly grid?: { readonly containLabel?: boolean; right: number | string };
  readonly legend?: {
    data?: readonly (string | { readonly name: string })[];
    show?: boolean;
    selectedMode?: boolean;
    bottom?: number | string;
  };
  readonly series?: readonly {
    readonly label?: { position?: string };
    readonly stack?: string;
    readonly data: readonly (number | null | { readonly value: number | null })[];
  }[];
  readonly title?: { top?: number | string };
  readonly tooltip?: object;
  readonly xAxis?: Axis & {
    /** The names below the columns. */
    readonly data?: readonly string[];
    readonly axisLabel: { readonly fontSize: number; rotate?: number; hideOverlap?: boolean };
  };
  readonly yAxis?: Axis | readonly Axis[];
}

let chartWidth = 0;
registerPostInit((chart) => {
  chartWidth = chart.getWidth();
  // When the graphics process ends, as after sleep, the canvas comes back empty.
  chart.getDom().addEventListener("contextrestored", () => chart.resize(), true);
});

// Runs for each chart right after the above.
registerPreprocessor((option) => {
  const { color, grid, legend, series, title, tooltip, xAxis, yAxis } = option as ChartOption;
  // The renderer's would take names for HTML: a file could run scripts in the page.
  if (tooltip) Object.assign(tooltip, { renderMode: "richText", formatter: undefined });
  if (legend?.data) {
    // Instead of the renderer's own legend, which has other colours than the pieces of a pie.
    legend.data = legend.data.map((entry) => (typeof entry === "string" ? entry : entry.name));
    legend.show = true;
    legend.selectedMode = false;
    // After the theme's six colours these come, not the same again.
    color?.push("#264478", "#9e480e", "#636363", "#997300", "#255e91", "#43682b");
    if (legend.bottom !== undefined) legend.bottom = 0;
  }
  // Above a legend at the top, not on it.
  if (title) title.top ??= 0;
  // Makes room for the titles of the axes too, which would be cut off at the left or stand in the legend.
  if (grid?.containLabel) Object.assign(grid, { containLabel: false, outerBoundsMode: "same" });
  // Values stand at the end of their bars, which may lie or hang, not on the next bar.
  for (const { label } of series ?? []) if (label?.position === "top") label.position = "outside";
  if ([yAxis].flat()[0]?.type === "category" && typeof grid?.right === "number") grid.right += 40;
  // The renderer ends an axis at the sum of a stack, which cuts its columns if some of them hang below zero.
  const isCut = series?.some(
    ({ stack, data }) => stack && data.some((point) => Number(typeof point === "object" ? point?.value : point) < 0),
  );
  for (const axis of isCut ? [xAxis, yAxis].flat() : []) {
    if (axis?.interval) Object.assign(axis, { min: undefined, max: undefined, interval: undefined });
  }
  if (xAxis?.data) {
    // Names that don't fit below their columns stand aslant, not on each other.
    const room = (chartWidth - 60 - (Number(grid?.right) || 0)) / xAxis.data.length;
    const letters = room / (xAxis.axisLabel.fontSize * 0.55);
    const isWide = (line: string) => line.replace(/[^\0-\xff]/g, "aa").length > letters;
    if (xAxis.data.some((name) => name.split("\n").some(isWide))) {
      Object.assign(xAxis.axisLabel, { rotate: 45, hideOverlap: true });
    }
  }
});
