type Levels = readonly {
  readonly level: number;
  readonly start?: number | string | null;
  /** How many of the levels above begin it anew: none where articles count on through all chapters. */
  readonly restart?: number;
}[];

/** What the renderer has read about the lists of a document. */
interface Numbering {
  readonly numberings: readonly { readonly id: string; readonly abstractId: string; readonly overrides: Levels }[];
  readonly abstractNumberings: readonly { readonly id: string; readonly levels: Levels }[];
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
