import { type RefObject, useEffect } from "react";
import { useLatest } from "../ui/layers";
import { isShortcutOverlayOpen, isTextEntryElement } from "../ui/shortcuts";

/** Controls that mean their own keys. Whatever else has the focus leaves the keys to the newest card. */
const OWN_KEYS = [
  "a[href]",
  "button",
  "summary",
  "label",
  "[contenteditable]",
  "[role='button']",
  "[role='option']",
  "[role='tab']",
  "[role='treeitem']",
  "[role='separator']",
  "[role^='menuitem']",
].join(",");

export function isTextEntryTarget(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && isTextEntryElement(target.tagName, target.isContentEditable);
}

export function isInside(target: EventTarget | null, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null;
}

/**
 * Keys for the newest card that waits. A key that somebody pressed on a control elsewhere, in a text, or while a menu or
 * dialog is open was never meant as an answer, least of all as a permission.
 */
export function usePromptKeys(
  enabled: boolean,
  card: RefObject<HTMLElement | null>,
  handle: (event: KeyboardEvent) => void,
): void {
  const latest = useLatest(handle);
  useEffect(() => {
    if (!enabled) return;
    const listen = (event: KeyboardEvent) => {
      const { target } = event;
      const isOwn = target instanceof Node && card.current?.contains(target) === true;
      if (!isOwn && (isTextEntryTarget(target) || isInside(target, OWN_KEYS) || isShortcutOverlayOpen())) return;
      latest.current(event);
    };
    window.addEventListener("keydown", listen, true);
    return () => window.removeEventListener("keydown", listen, true);
  }, [enabled, card, latest]);
}
