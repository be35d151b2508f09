import { type RefObject, useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { SETTLE_MS, unsettle } from "./place";
import { typing } from "./typing";

/** The focus when a card comes and goes: it is never lost, and never taken from somebody who writes. */

const findComposer = () => document.querySelector<HTMLElement>("[data-testid='composer-input']");

/** Nobody has the focus, or something that can't be used any more. */
function isFocusFree(): boolean {
  const { activeElement, body } = document;
  return !activeElement || activeElement === body || activeElement.closest("[inert]") !== null;
}

/** Writing goes on in the composer, at the end of the draft. */
function focusComposer(): void {
  const field = findComposer();
  if (!field || !isFocusFree()) return;
  field.focus();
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

/** The card that got the focus without being asked for, and its field if that has it. */
let offered: { readonly frame: HTMLElement; readonly field: HTMLElement | null; readonly at: number } | undefined;

export function focusOfferedAt(frame: HTMLElement): number {
  return offered?.frame === frame ? offered.at : Number.NEGATIVE_INFINITY;
}

/** Whether a key was pressed before the field can have been noticed. Then the field loses the focus again. */
export function refusesText(field: Element): boolean {
  if (offered?.field !== field || performance.now() - offered.at > SETTLE_MS) return false;
  offered.frame.focus();
  return true;
}

function offerFocus(frame: HTMLElement, isAnswering: boolean): void {
  const composer = findComposer();
  const isDraftEmpty = !composer?.textContent?.trim();
  const secret = frame.querySelector<HTMLElement>("input[type='password']");
  const isSecretNext = secret !== null && isDraftEmpty && document.activeElement === composer;
  if (!isFocusFree() && !isSecretNext) return;
  if (isAnswering) {
    // The next page of the same question: where there is nothing to choose from, one writes.
    const hasChoices = frame.querySelector(".choices") !== null;
    (secret ?? (hasChoices ? frame : (frame.querySelector("input") ?? frame))).focus();
    return;
  }
  const field = isDraftEmpty ? secret : null;
  (field ?? frame).focus();
  offered = { frame, field, at: performance.now() };
  unsettle(frame);
}

export interface PromptFocusOptions {
  /** An answer is on its way: its buttons and fields are disabled, and lose the focus. */
  readonly isBusy: boolean;
  /** With another occasion the card asks for a focus that is free; without one it never does. */
  readonly occasion?: string | undefined;
}

/** When a card leaves under the user's fingers, the composer gets the focus; when the answer fails, the card has it again. */
export function usePromptFocus(frame: RefObject<HTMLElement | null>, { isBusy, occasion }: PromptFocusOptions): void {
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
      if (focused.current) queueMicrotask(() => afterTyping(focusComposer));
    };
  }, [frame]);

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
    if (frame.current) offerFocus(frame.current, focused.current !== undefined);
  }, [frame, occasion, mustWait]);
}
