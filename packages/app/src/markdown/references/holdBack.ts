/** While the files of a section aren't confirmed, its links to them don't act. Web links always do. */

const FILE_REFERENCE = "[data-file-reference]";
const HELD_BACK = `${FILE_REFERENCE}, [data-workspace-reference-candidate], a`;
const GUARDED_EVENTS = ["click", "auxclick", "dragstart", "contextmenu", "keydown"] as const;

/** The addresses taken off their links for the time being. */
export type LinkStash = Map<Element, string>;

function stashLink(element: Element, stash: LinkStash): void {
  const href = element.getAttribute("href");
  if (href === null) return;
  stash.set(element, href);
  element.removeAttribute("href");
}

export function holdLinksBack(root: Element, isHeld: boolean, stash: LinkStash): void {
  for (const element of root.querySelectorAll(FILE_REFERENCE)) {
    if (isHeld) {
      element.setAttribute("aria-disabled", "true");
      stashLink(element, stash);
    } else {
      element.removeAttribute("aria-disabled");
    }
  }
  if (isHeld) return;
  for (const [element, href] of stash) if (!element.hasAttribute("href")) element.setAttribute("href", href);
  stash.clear();
}

/** Stops events on file links before anyone else sees them. Returns how to end it. */
export function guardHeldLinks(root: HTMLElement, isHeld: () => boolean): () => void {
  const guard = (event: Event) => {
    if (event instanceof KeyboardEvent && event.key !== "Enter" && event.key !== " ") return;
    const element = event.target instanceof Element ? event.target.closest(HELD_BACK) : null;
    if (!element || /^https?:\/\//i.test(element.getAttribute("href") ?? "") || !isHeld()) return;
    event.preventDefault();
    event.stopPropagation();
  };
  for (const name of GUARDED_EVENTS) root.addEventListener(name, guard, true);
  return () => {
    for (const name of GUARDED_EVENTS) root.removeEventListener(name, guard, true);
  };
}
