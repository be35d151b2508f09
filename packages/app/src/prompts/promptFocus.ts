import { type RefObject, useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { isInConversation, isInView, SETTLE_MS, unsettle } from "./place";
import { typing } from "./typing";

/** The focus when a card comes and goes: it is never lost, and never taken from somebody who writes. */

const findComposer = () => document.querySelector<HTMLElement>("[data-testid='composer-input']");

/** Nobody has the focus, or something that can't be used any more. */
function isFocusFree(): boolean {
  const { activeElement, body } = document;
  return !activeElement || activeElement === body || activeElement.closest("[inert]") !== null;
}

/** Who got the focus without being asked for last, and its field if that has it. */
let offered:
  | { readonly to: HTMLElement; readonly field?: HTMLElement | null; readonly at: number; readonly isLent?: boolean }
  | undefined;

function giveFocus(
  to: HTMLElement,
  how: { readonly field?: HTMLElement | null; readonly isLent?: boolean } = {},
): void {
  offered = { to, at: performance.now(), ...how };
  (how.field ?? to).focus();
}

export function focusOfferedAt(element: Element): number {
  return offered?.to === element ? offered.at : Number.NEGATIVE_INFINITY;
}

/** The composer, while it only has the focus because a permission was given: nobody has begun to write there. */
export function isLentComposer(element: Element): boolean {
  return offered?.isLent === true && offered.to === element && !element.textContent?.trim();
}

/** A click or a letter says that the user knows where the focus is. */
export function acceptFocus(): void {
  offered = undefined;
}

/** Whether a key was pressed before the field can have been noticed. Then the field loses the focus again. */
export function refusesText(field: Element): boolean {
  if (offered?.field !== field || performance.now() - offered.at > SETTLE_MS) return false;
  offered.to.focus();
  return true;
}

/** Writing goes on in the composer, at the end of the draft, unless something else has the focus. */
export function focusComposer(isLent = false): void {
  const field = findComposer();
  if (!field || field.closest("[inert]") || !isFocusFree()) return;
  giveFocus(field, { isLent });
  getSelection()?.selectAllChildren(field);
  getSelection()?.collapseToEnd();
}

/** Words on their way elsewhere must not end in a field that came between: they wait until the user has stopped. */
function afterTyping(act: () => void): void {
  if (!typing.getSnapshot()) {
    act();
    return;
  }
  const stop = typing.subscribe(() => {
    if (typing.getSnapshot()) return;
    stop();
    act();
  });
}

function offerFocus(frame: HTMLElement, isAnswering: boolean): void {
  const composer = findComposer();
  const isDraftEmpty = !composer?.textContent?.trim();
  const secret = frame.querySelector<HTMLElement>("input[type='password']");
  const isSecretNext = secret !== null && isDraftEmpty && document.activeElement === composer;
  const isPageTurned = isAnswering && document.activeElement === frame;
  if (!isFocusFree() && !isSecretNext && !isPageTurned) return;
  if (isAnswering) {
    // The next page of the same question: where there is nothing to choose from, one writes.
    const hasChoices = frame.querySelector(".choices") !== null;
    (secret ?? (hasChoices ? frame : (frame.querySelector("input") ?? frame))).focus();
    return;
  }
  giveFocus(frame, { field: isDraftEmpty ? secret : null });
  unsettle(frame);
}

/** A card of the conversation gets the focus only where the reader sees it, once it has come to rest. */
function offerFocusAtRest(frame: HTMLElement): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const look = () => {
    timer = setTimeout(() => {
      if (frame.dataset["unsettled"] || typing.getSnapshot()) look();
      else if (isInView(frame)) offerFocus(frame, false);
    }, SETTLE_MS);
  };
  look();
  return () => clearTimeout(timer);
}

export interface PromptFocusOptions {
  /** An answer is on its way: its buttons and fields are disabled, and lose the focus. */
  readonly isBusy: boolean;
  /** With another occasion the card asks for a focus that is free; without one it never does. */
  readonly occasion?: string | undefined;
  /** The keys that answered it may answer the next one. Those of a question may still be on their way. */
  readonly handsKeysOn?: boolean;
}

/** When a card leaves under the user's fingers, the composer gets the focus; when the answer fails, the card has it again. */
export function usePromptFocus(frame: RefObject<HTMLElement | null>, options: PromptFocusOptions): void {
  const { isBusy, occasion, handsKeysOn = false } = options;
  const focused = useRef<HTMLElement>(undefined);
  const lastOccasion = useRef<string>(undefined);
  useLayoutEffect(() => {
    const element = frame.current;
    const onFocus = ({ target }: FocusEvent) => {
      focused.current = target instanceof HTMLElement && element?.contains(target) ? target : undefined;
    };
    document.addEventListener("focusin", onFocus);
    return () => {
      document.removeEventListener("focusin", onFocus);
      if (focused.current) queueMicrotask(() => afterTyping(() => focusComposer(handsKeysOn)));
    };
  }, [frame, handsKeysOn]);

  useLayoutEffect(() => {
    if (!isBusy && isFocusFree()) focused.current?.focus();
  }, [isBusy]);

  const mustWait = useSyncExternalStore(
    typing.subscribe,
    () => occasion !== undefined && occasion !== lastOccasion.current && typing.getSnapshot(),
  );
  useLayoutEffect(() => {
    if (mustWait || occasion === undefined || occasion === lastOccasion.current) return;
    lastOccasion.current = occasion;
    const element = frame.current;
    if (!element) return;
    if (isInConversation(element)) return offerFocusAtRest(element);
    offerFocus(element, focused.current !== undefined);
    return undefined;
  }, [frame, occasion, mustWait]);
}
