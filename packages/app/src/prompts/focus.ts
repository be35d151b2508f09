import { useEffect } from "react";
import { isFocusFree, isGone, moveFocus, SETTLE_MS } from "../ui/keptFocus";
import { isTextEntryElement } from "../ui/shortcuts";
import { noteTyping, typedInto } from "../ui/typing";
import { COMPOSER, findLetterTaker, findWriter, hasWords, isTextField } from "../ui/writers";

/** Where the focus is while cards come and go, and where words go that are typed into nothing. */

export const CONVERSATION = "[data-testid='transcript']";
/** What Enter presses. A choice with `data-mark` is one of several: Space chooses it, and Enter sends them all. */
const CONTROL =
  "a[href],button:not([data-mark]),summary,iframe,[role]:not([role='region']),[data-testid='question-detail'] *";
/** Of a card: where its question is answered, or a note written. */
const OWN_FIELD = ":is(input,textarea):read-write:not(.question-block:not([data-current]) *)";
/** Of a question without choices. It gets the focus itself: an input method can begin a word only in a field. */
const ONLY_FIELD = "input[type='password'],[data-current]:not(:has(.choices)) :is(input,textarea)";
/** Dialogs and the conversation's find bar: while one is open, no card takes keys. */
const LAYER = "[data-shortcut-overlay='true'],[data-testid='conversation-find']";
/** What is typed while one opens is meant for it, not for what lies below. */
const MODAL = "[aria-modal='true']";
/** How long Enter doesn't send a begun prompt after a question: it may be meant for the answer just clicked. */
const BEGUN_SETTLE_MS = 1_000;

/**
 * What had the focus last; `document.body` after a click on nothing. "next card": a permission was answered, and the
 * next card may take keys. "lost": see `isFocusLost`.
 */
let holder: Element | "next card" | "lost" | undefined;

export const isField = (place: EventTarget | null): place is HTMLElement =>
  place instanceof HTMLElement && isTextEntryElement(place.tagName, place.isContentEditable);
export const isControl = (element: Element): boolean => element.matches(CONTROL);
export const areKeysTaken = (): boolean => document.querySelector(LAYER) !== null;
/** The focus is on the page or in the text of the conversation: a key may be for a card. */
export const isNowhere = (focus: Element): boolean =>
  focus === document.body || (focus.closest(CONVERSATION) !== null && !isControl(focus));
/** What had the focus is gone, so nobody can tell what a key is meant for. Lasts until the next click or focus. */
export const isFocusLost = (): boolean => holder === "lost" || (holder instanceof Element && isGone(holder));

const findComposer = () => document.querySelector<HTMLElement>(COMPOSER);
export const findDockPanel = () => document.querySelector<HTMLElement>(".question-dock .question-panel");
export const isTypedInComposer = (): boolean => typedInto()?.matches(COMPOSER) === true;

/** Focuses the composer, or the question that covers it, unless something else has the focus. */
export function focusComposer(isAnswered = false): void {
  const composer = findComposer();
  if (!composer || !(isFocusFree() || document.activeElement?.closest("[inert]"))) return;
  const written = typedInto();
  // The field that the user is typing into has gone: the rest of a password must not land in the composer.
  if (written && !written.isConnected) return;
  // After an answer the next letter goes on in another text that was left for it.
  const writer = findWriter();
  if (isAnswered && writer !== composer && hasWords(writer)) return;
  const panel = findDockPanel();
  if (!composer.closest("[inert]")) moveFocus(composer, isAnswered && hasWords(composer) ? BEGUN_SETTLE_MS : undefined);
  else (panel?.querySelector<HTMLElement>(ONLY_FIELD) ?? panel)?.focus();
}

/** What was begun in a field goes on at its end when the field comes back. */
export function moveCaretToEnd(field: HTMLTextAreaElement | null): void {
  const { length } = field?.value ?? "";
  field?.setSelectionRange(length, length);
}

/** Nothing has the focus, or only a button of the same card, and nobody is typing. */
function isFocusFreeFor(place: HTMLElement): boolean {
  const focus = document.activeElement ?? document.body;
  const isNear = focus.contains(place) || place.closest(".prompt")?.contains(focus);
  return isNear === true && !isTextField(focus) && !typedInto();
}

export function offerFocus(place: HTMLElement | null): void {
  if (place && isFocusFreeFor(place)) moveFocus(place);
}

/** Also takes the focus from the composer, and keeps it: no letter of a password may land there. */
export function focusSecret(field: HTMLElement | null): void {
  const isExposed = document.activeElement?.matches(COMPOSER);
  if (field && (isExposed || isFocusFreeFor(field))) field.focus({ preventScroll: true });
}

/**
 * Called when a card goes. After a permission the next card may have the focus, after a question the composer has it.
 */
export function leaveCard(card: HTMLElement, isPermission: boolean): void {
  const { activeElement, body } = document;
  const isInside = card.contains(activeElement);
  if (isInside && (!isPermission || isField(activeElement))) queueMicrotask(() => focusComposer(true));
  else if (isPermission && (isInside || activeElement === body) && !isFocusLost()) holder = "next card";
}

/** At the end of a turn the composer gets the focus that was kept for the next card, unless a card still waits. */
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

/** For a word typed into no field: that of the card with the focus, else the composer, or the answer that covers it. */
function findWordField(card: HTMLElement | undefined, composer = findComposer()): HTMLElement | null {
  const place = card ?? (composer?.closest("[inert]") ? findDockPanel() : undefined);
  return place?.querySelector<HTMLElement>(OWN_FIELD) ?? composer;
}

/** Begins a word with a character that no card takes. */
export function takeCharacter(event: KeyboardEvent, card: HTMLElement | undefined): void {
  if (!/^\S$/u.test(event.key)) return;
  const composer = findComposer();
  const written = typedInto();
  // Digits and "?" are also shortcuts of the window. They go into a composer that holds text, digits also into an empty
  // one that the user has just left.
  const isNumber = /\d/.test(event.key) && composer !== null && [findWriter(), written].includes(composer);
  const isOfWindow = /[?\d]/.test(event.key) && !isNumber;
  // The rest of a word that began nowhere, or in a field that has gone, goes nowhere.
  const isInWords = written !== undefined && (!isTextField(written) || isGone(written));
  const field = findWordField(card, isOfWindow && !hasWords(composer) ? null : composer);
  if (!isInWords && beginWord(field, card)) {
    event.stopPropagation();
    return;
  }
  if (isOfWindow && (card || isInWords)) event.preventDefault();
  if (!isOfWindow || card || isInWords) noteTyping(document.body);
  holder = "lost";
}

/** What is pasted while nothing takes letters goes where a word would: a screenshot, mostly. */
export const takePaste = (card: HTMLElement | undefined): boolean => beginWord(findWordField(card), card);

/** Focuses the field while the key goes down, so that the browser writes the letter there. */
function beginWord(field: HTMLElement | null, card: HTMLElement | undefined): boolean {
  if (document.querySelector(MODAL) || (!card && findLetterTaker())) return false;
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
