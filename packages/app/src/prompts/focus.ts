import { useEffect } from "react";
import { isFocusFree, isGone, moveFocus, SETTLE_MS } from "../ui/keptFocus";
import { isTextEntryElement } from "../ui/shortcuts";
import { noteTyping, typedInto } from "../ui/typing";
import { hasWords, isTextField } from "../ui/writers";

/** Where the focus is while cards come and go, and where words go that are typed into nothing. */

const COMPOSER = "[data-testid='composer-input']";
export const CONVERSATION = "[data-testid='transcript']";
const CONTROL = "a[href],button,summary,iframe,[role]:not([role='region']),[data-testid='question-detail'] *";
/** Of a card: where its question is answered, or a note written. */
const OWN_FIELD = ":is(input,textarea):read-write:not(.question-block:not([data-current]) *)";
/** Of a question without choices. It gets the focus itself: an input method can begin a word only in a field. */
const ONLY_FIELD = "input[type='password'],[data-current]:not(:has(.choices)) input";
/** They have the keys while they are open. */
const LAYER = "[data-shortcut-overlay='true'],[data-testid='conversation-find']";

/**
 * What had the focus last; `document.body` after a click on nothing. "next card": a permission was answered, and the next
 * card may take keys. "lost": see `isFocusLost`.
 */
let holder: Element | "next card" | "lost" | undefined;

export const isField = (place: EventTarget | null): place is HTMLElement =>
  place instanceof HTMLElement && isTextEntryElement(place.tagName, place.isContentEditable);
export const isControl = (element: Element): boolean => element.matches(CONTROL);
export const areKeysTaken = (): boolean => document.querySelector(LAYER) !== null;
/** The focus is on the page or in the text of the conversation: a key is meant for whoever wants it. */
export const isNowhere = (focus: Element): boolean =>
  focus === document.body || (focus.closest(CONVERSATION) !== null && !isControl(focus));
/** Until the next click nobody knows what a key is meant for. */
export const isFocusLost = (): boolean => holder === "lost" || (holder instanceof Element && isGone(holder));

const findComposer = () => document.querySelector<HTMLElement>(COMPOSER);
export const findDockPanel = () => document.querySelector<HTMLElement>(".question-dock .question-panel");

/** Writing goes on in the composer, or in the question that covers it, unless something else has the focus. */
export function focusComposer(): void {
  const composer = findComposer();
  if (!composer || !(isFocusFree() || document.activeElement?.closest("[inert]"))) return;
  const written = typedInto();
  // Its field has gone: the rest of a password must not land here.
  if (written && !written.isConnected) return;
  const panel = findDockPanel();
  if (!composer.closest("[inert]")) moveFocus(composer);
  // The user may write on without looking up, and the next key would answer the question.
  else if (hasWords(composer)) holder = "lost";
  else (panel?.querySelector<HTMLElement>(ONLY_FIELD) ?? panel)?.focus();
}

/** A field that has just come takes the focus only when nobody has it, or a button of its card. */
export function offerFocus(place: HTMLElement | null): void {
  const { activeElement } = document;
  const isFree = activeElement?.contains(place) || place?.closest(".prompt")?.contains(activeElement);
  if (place && isFree && !isTextField(activeElement) && !typedInto()) moveFocus(place);
}

/** A card goes. After a permission the next one may have the focus, after a question the composer has it. */
export function leaveCard(card: HTMLElement, isPermission: boolean): void {
  const { activeElement, body } = document;
  const isInside = card.contains(activeElement);
  if (isInside && (!isPermission || isField(activeElement))) queueMicrotask(focusComposer);
  else if (isPermission && (isInside || activeElement === body) && !isFocusLost()) holder = "next card";
}

/** When the turn has ended no card comes any more, but those of tasks in the background may still wait. */
export function useTurnEnd(isRunning: boolean): void {
  useEffect(() => {
    if (!isRunning) return;
    return () => {
      setTimeout(() => {
        if (holder === "next card" && !document.querySelector(".prompt[data-keys]")) focusComposer();
      }, SETTLE_MS);
    };
  }, [isRunning]);
}

/** A character that no card takes. It begins a word in the field of the card that has the focus, else in the composer. */
export function takeCharacter(event: KeyboardEvent, card: HTMLElement | undefined): void {
  if (!/^\S$/u.test(event.key)) return;
  // The window has keys of its own, which people try one by one, but not in mid-sentence.
  const isOfWindow = /[\d?]/.test(event.key);
  const isInWords = typedInto() !== undefined;
  const composer = findComposer();
  const field = card?.querySelector<HTMLElement>(OWN_FIELD) ?? (isOfWindow && !hasWords(composer) ? null : composer);
  if (!isInWords && beginWord(field, card)) {
    event.stopPropagation();
    return;
  }
  if (isOfWindow && (card || isInWords || isComposerCovered())) event.preventDefault();
  if (!isOfWindow || card || isInWords) noteTyping(document.body);
  holder = "lost";
}

function isComposerCovered(): boolean {
  const composer = findComposer();
  return hasWords(composer) && composer?.closest("[inert]") !== null;
}

/** The letter goes where the focus is by the time it is written. */
function beginWord(field: HTMLElement | null, card: HTMLElement | undefined): boolean {
  if (areKeysTaken() || !(card || isNowhere(document.activeElement ?? document.body))) return false;
  if (!field || !isTextField(field) || isGone(field)) return false;
  field.focus({ preventScroll: true });
  return true;
}

export function watchFocus(): void {
  const noteStray = ({ target }: Event) => {
    if (!isField(target)) holder = "lost";
  };
  window.addEventListener("paste", noteStray, true);
  window.addEventListener("drop", noteStray, true);
  window.addEventListener(
    "mousedown",
    () => {
      holder = document.body;
    },
    true,
  );
  window.addEventListener(
    "focusin",
    ({ target }) => {
      if (target instanceof Element) holder = target;
    },
    true,
  );
}
