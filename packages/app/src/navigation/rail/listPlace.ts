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
  list.scrollTop = place?.scrollTop ?? 0;
  // The conversation that was opened stays under the pointer, though the one before may have left the list.
  const opened = findRows("[aria-current]").find((row) => place?.rows.has(keyOf(row)));
  if (opened) list.scrollTop += topOf(opened) - (place?.rows.get(keyOf(opened)) ?? 0);
  return () => {
    places.set(name, {
      scrollTop: list.scrollTop,
      rows: new Map(findRows("").map((row) => [keyOf(row), topOf(row)])),
    });
  };
}
