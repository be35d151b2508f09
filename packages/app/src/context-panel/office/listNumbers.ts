type Levels = readonly {
  readonly level: number;
  readonly start?: number | string | null;
  /** How many of the levels above begin it anew: none where articles count on through all chapters. */
  readonly restart?: number;
  readonly justification?: string;
  readonly paragraphProps?: { readonly tabs?: readonly { readonly position: string }[] };
}[];

/** What the renderer has read about the lists of a document. */
interface Numbering {
  readonly numberings: readonly { readonly id: string; readonly abstractId: string; readonly overrides: Levels }[];
  readonly abstractNumberings: readonly { readonly id: string; readonly levels: Levels }[];
  /** What the styles of paragraphs and their numbers are made of. */
  readonly domNumberings: readonly {
    readonly id: string;
    readonly level: number;
    readonly pStyle: Record<string, string>;
    readonly rStyle: Record<string, string>;
    suff: string;
  }[];
}

const PX_PER_POINT = 4 / 3;

/** The renderer knows neither tab stops nor numbers that end where others begin, such as i, ii and iii. */
export function layOutLists({ numberings, abstractNumberings, domNumberings }: Numbering, tabSize = "36pt"): void {
  for (const list of domNumberings) {
    const { abstractId } = numberings.find(({ id }) => id === list.id) ?? {};
    const levels = abstractNumberings.find(({ id }) => id === abstractId)?.levels;
    const { justification = "", paragraphProps } = levels?.find(({ level }) => level === list.level) ?? {};
    if (/^(?:right|end)$/.test(justification))
      Object.assign(list.rStyle, { display: "inline-flex", width: "0", "justify-content": "end", "text-indent": "0" });
    if (list.suff !== "tab") continue;
    list.suff = "nothing";
    list.rStyle["padding-inline-end"] = "var(--way)";
    const stops = paragraphProps?.tabs?.map(({ position }) => Number.parseFloat(position) * PX_PER_POINT) ?? [];
    Object.assign(list.pStyle, { "tab-size": tabSize, "--stops": stops.join(" ") });
  }
}

/** Behind its number a text goes on at the next tab stop. One is where its further lines begin. */
export function placeTexts(pages: readonly HTMLElement[]): void {
  const numbers = pages.flatMap((page) => [
    ...page.querySelectorAll<HTMLElement>('p[class*="docx-num-"] > :first-child:not([style*="--way"])'),
  ]);
  const ways = numbers.map((number) => {
    const style = getComputedStyle(number.parentElement ?? number);
    const left = Number.parseFloat(style.marginInlineStart);
    const tabSize = Number.parseFloat(style.tabSize);
    const width = number.getBoundingClientRect().width / number.currentCSSZoom;
    // Chinese numbers often end just at a stop, which rounding must not undo: they go on to the next.
    const end = left + Number.parseFloat(style.textIndent) + width + 0.1;
    const stops = [left, ...style.getPropertyValue("--stops").split(" ").map(Number)].filter((stop) => stop > end);
    return (stops.length > 0 ? Math.min(...stops) : Math.ceil(end / tabSize) * tabSize) - end;
  });
  for (const [index, number] of numbers.entries()) number.style.setProperty("--way", `${ways[index]}px`);
}

/**
 * Lists of one template count on from each other until one begins anew, and where a chapter has no number, its clauses
 * begin with 1.1. The renderer counts each list by itself, and from 0.1 there.
 */
export function countLists(pages: HTMLElement, { numberings, abstractNumberings }: Numbering): void {
  const counted = new Map<string, readonly (number | undefined)[]>();
  const begun = new Set<string>();
  for (const line of pages.querySelectorAll<HTMLElement>("article p[class*=docx-num-]")) {
    const [name = "", id, depth] = /docx-num-(\d+)-(\d)\b/.exec(line.className) ?? [];
    const list = numberings.find((each) => each.id === id);
    if (!list) continue;
    const template = abstractNumberings.find((each) => each.id === list.abstractId);
    const find = (levels: Levels | undefined, level: number) => levels?.find((each) => each.level === level);
    const first = (level: number) => Number(find(template?.levels, level)?.start ?? 1);
    const own = Number(depth);
    const before = counted.get(list.abstractId) ?? [];
    const above = Array.from({ length: own }, (_, level) => before[level] ?? first(level));
    const next = (before[own] ?? first(own) - 1) + 1;
    const number = begun.has(name) ? next : Number(find(list.overrides, own)?.start ?? next);
    begun.add(name);
    const kept = before.map((count, level) =>
      own < (find(template?.levels, level)?.restart ?? level) ? undefined : count,
    );
    counted.set(list.abstractId, Object.assign(kept, [...above, number]));
    // The renderer's styles add one to the last.
    const counters = [...above, number - 1].map((count, level) => `docx-num-${id}-${level} ${count}`);
    line.style.setProperty("counter-set", counters.join(" "));
  }
}
