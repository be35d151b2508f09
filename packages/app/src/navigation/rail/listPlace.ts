import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { perOwner } from "../../util/store";

interface ListPlace {
  readonly scrollTop: number;
  /** Where each row was. */
  readonly rows: ReadonlyMap<string, number>;
}

/** How the lists of conversations looked when they were last on show: a change of project mounts them anew. */
export const listMemoryOf = perOwner((_runtime: EngineRuntime) => ({
  places: new Map<string, ListPlace>(),
  /** How far the list of projects is unfolded. */
  projectPages: 1,
}));

const topOf = (element: Element) => element.getBoundingClientRect().top;

/** A conversation may stand in the list twice: among the recent ones and in its project. */
const keyOf = (row: HTMLElement) => JSON.stringify([row.closest("section")?.dataset["dir"], row.dataset["sessionId"]]);

/** Brings a list back to its place, and remembers that when the returned function is called. */
export function bindListPlace(list: HTMLElement, places: Map<string, ListPlace>, name: string): () => void {
  const findRows = (mark: string) => [...list.querySelectorAll<HTMLElement>(`[data-session-id]${mark}`)];
  const place = places.get(name);
  if (place) {
    list.scrollTop = place.scrollTop;
    // The opened conversation is marked only after the whole window has rendered.
    queueMicrotask(() => showOpened(list, findRows("[aria-current]"), place));
  }
  return () => {
    places.set(name, {
      scrollTop: list.scrollTop,
      rows: new Map(findRows("").map((row) => [keyOf(row), topOf(row)])),
    });
  };
}

function showOpened(list: HTMLElement, opened: readonly HTMLElement[], { rows }: ListPlace): void {
  // The row that was clicked stays under the pointer, even if rows above it have gone.
  const known = opened.find((row) => rows.has(keyOf(row)));
  if (known) list.scrollTop += topOf(known) - (rows.get(keyOf(known)) ?? 0);
  const { top, bottom } = list.getBoundingClientRect();
  const isInView = (row: HTMLElement) => row.getBoundingClientRect().bottom > top && topOf(row) < bottom;
  // A conversation that was chosen elsewhere may be far away in the list.
  if (opened[0] && !opened.some(isInView)) list.scrollTop += topOf(opened[0]) - (top + bottom) / 2;
}
