const CARDS = ["approval-card", "question-card", "plan-review-card"];
const ATTRIBUTES = ["aria-modal", "data-shortcut-overlay", "data-testid", "class"];

const MODAL_SELECTOR = ['[aria-modal="true"]', ...CARDS.map((card) => `[data-testid="${card}"]`)].join(",");
const WATCHED_SELECTOR = `.home-view,[data-shortcut-overlay="true"],${MODAL_SELECTOR}`;

/** A dialog is open, or the conversation waits for the user. */
export const isModalPresent = (root: ParentNode = document): boolean => root.querySelector(MODAL_SELECTOR) !== null;

const isOverlay = (node: Node): node is Element => node instanceof Element && node.matches(WATCHED_SELECTOR);

const holdsOverlay = (node: Node) =>
  isOverlay(node) || (node instanceof Element && node.querySelector(WATCHED_SELECTOR) !== null);

function concernsOverlay(change: MutationRecord): boolean {
  if (change.type === "childList") return [...change.addedNodes, ...change.removedNodes].some(holdsOverlay);
  const { oldValue } = change;
  return (
    isOverlay(change.target) ||
    oldValue === "true" ||
    (change.attributeName === "class" && oldValue?.split(/\s+/).includes("home-view") === true) ||
    (change.attributeName === "data-testid" && CARDS.includes(oldValue ?? ""))
  );
}

/** Calls back when a dialog, a card that waits for the user, or the home view comes or goes. */
export function watchOverlays(root: Element, onChange: () => void): () => void {
  const observer = new MutationObserver((changes) => {
    if (changes.some(concernsOverlay)) onChange();
  });
  observer.observe(root, { subtree: true, childList: true, attributeFilter: ATTRIBUTES, attributeOldValue: true });
  return () => observer.disconnect();
}
