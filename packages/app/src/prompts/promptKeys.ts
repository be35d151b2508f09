import { type RefObject, useLayoutEffect, useRef } from "react";
import { isComposingKey, useLatest } from "../ui/layers";
import { isShortcutOverlayOpen, isTextEntryElement } from "../ui/shortcuts";
import { isInView, SETTLE_MS, watchPlace } from "./place";
import { acceptFocus, focusOfferedAt, isLentComposer, refusesText } from "./promptFocus";
import { endTyping, isTypingOutside, noteTyping } from "./typing";

/**
 * Who gets a key while something waits for the user. An answer may let a command run, so a key counts only when it was
 * meant as one: not while the user writes, not when it is held down, not for a card that came a moment ago, and not for
 * one that can't be seen.
 */

export interface PromptKey {
  /** "Enter", "Escape" or a digit from 1 to 9. */
  readonly name: string;
  readonly shift: boolean;
  /** Pressed in a text field of the card: only Enter and Escape come from there. */
  readonly isTyped: boolean;
}

export interface PromptOptions {
  /** The newest card of its conversation gets the keys that nobody else wants. */
  readonly isNewest: boolean;
  /** What an answer would be about. The next one must be read before a key or a click counts. */
  readonly subject: string;
  /** True when the key has done its work, or must do no other. */
  readonly onKey: (key: PromptKey) => boolean;
}

interface Prompt {
  readonly frame: HTMLElement;
  readonly options: RefObject<PromptOptions>;
  /** Since when it has asked something else than before. */
  changedAt: number;
}

const ANSWER_KEYS = /^(?:Enter|Escape|[1-9]| )$/;
/** Controls that mean their own Enter. */
const CONTROLS =
  "a[href],button,summary,label,[role='button'],[role='option'],[role='tab'],[role='treeitem'],[role='separator'],[role^='menuitem']";
/** A text to read, with keys of its own to scroll it. */
const READING = "[data-testid='question-detail']";
/** Who goes there has turned away from the text. */
const PROMPTS = ".prompt,.question-dock";
const WORKBENCH = "[data-testid='context-aside']";
/** What Escape closes although it leaves the other keys to the page. */
const CLOSED_BY_ESCAPE = `[data-testid='conversation-find'],${WORKBENCH}[data-expanded]`;

const prompts = new Set<Prompt>();
/** The one card of the page that gets keys from outside; `data-has-keys` marks it once it can have been read. */
let owner: Prompt | undefined;
let marking: ReturnType<typeof setTimeout> | undefined;
let windowFocusedAt = 0;
/** An answer key that went to a card, until it is pressed anew. */
let held: { readonly name: string; readonly field: EventTarget | undefined } | undefined;

const isInside = (target: Element, selector: string) => target.closest(selector) !== null;

function findPrompt(target: EventTarget | null): Prompt | undefined {
  return target instanceof Node ? [...prompts].find(({ frame }) => frame.contains(target)) : undefined;
}

const isField = (target: Element) =>
  target instanceof HTMLElement && isTextEntryElement(target.tagName, target.isContentEditable);

/**
 * The newest card of the conversation that the focus is in; the workbench may show another one than the main sheet.
 * There is none while a field or a control outside the cards has the focus, and with it the keys.
 */
function chooseOwner(): void {
  const target = document.activeElement ?? document.body;
  const hasOwnKeys = isField(target) ? !isLentComposer(target) : isInside(target, CONTROLS);
  const isElsewhere = hasOwnKeys && !findPrompt(target);
  const pane = target.closest(WORKBENCH);
  const prompt = isElsewhere
    ? undefined
    : [...prompts].findLast(({ frame, options }) => options.current.isNewest && frame.closest(WORKBENCH) === pane);
  if (prompt === owner) return;
  clearTimeout(marking);
  delete owner?.frame.dataset["hasKeys"];
  owner = prompt;
  if (!prompt) return;
  marking = setTimeout(() => {
    prompt.frame.dataset["hasKeys"] = "true";
  }, SETTLE_MS);
}

function take(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

function onKeyDown(event: KeyboardEvent): void {
  const { key: name, shiftKey: shift } = event;
  const target = event.target instanceof Element ? event.target : document.body;
  const own = findPrompt(target);
  const isInField = isField(target);
  // One card after the other can be answered, though each gives the focus to the composer.
  const isTyped = isInField && !(name.length > 1 && isLentComposer(target));
  const isAnswerKey = ANSWER_KEYS.test(name);
  if (isTyped && own && name !== "Tab" && refusesText(target)) {
    noteTyping(undefined);
    take(event);
    return;
  }
  if (isTyped) noteTyping(own?.frame, event.isComposing);
  if (event.repeat) {
    // What the first press has answered may have made room for another card, or for the composer.
    const isHeld = held?.name === name && held.field !== target;
    if (isAnswerKey && (isHeld || (own && !isTyped))) take(event);
    return;
  }
  held = undefined;
  if (event.defaultPrevented || isComposingKey(event) || event.metaKey || event.ctrlKey || event.altKey) return;
  if (!isAnswerKey) {
    if (isTyped || name.length > 1) return;
    // A sentence that goes on where its field was is no row of shortcuts.
    if (own && isTypingOutside(own.frame)) take(event);
    noteTyping(undefined);
    return;
  }
  if (isInField && !own && name.length > 1 && isRecent(focusOfferedAt(target))) {
    // The second press on a card that has just given the focus to the composer.
    take(event);
    return;
  }
  const key = { name, shift, isTyped };
  const isTaken = own ? answerInside(own, target, key) : answerFromOutside(key);
  if (own || isTaken) held = { name, field: isTyped ? target : undefined };
  if (!isTaken) return;
  endTyping();
  take(event);
}

function answerInside({ frame, options, changedAt }: Prompt, target: Element, key: PromptKey): boolean {
  const { name, shift, isTyped } = key;
  if (isShortcutOverlayOpen()) return false;
  if (isTyped) return (name === "Escape" || (name === "Enter" && !shift)) && options.current.onKey(key);
  // Meant for what stood here before, or for the text that the user goes on writing.
  if (isEarly(Math.max(changedAt, focusOfferedAt(frame))) || isTypingOutside(frame)) return true;
  if (name !== "Escape" && isInside(target, READING)) return false;
  // The control itself is pressed.
  if (name === " " || (name === "Enter" && isInside(target, CONTROLS))) return false;
  return options.current.onKey(key);
}

function answerFromOutside(key: PromptKey): boolean {
  if (!owner || key.name === " " || key.isTyped || isShortcutOverlayOpen()) return false;
  if (key.name === "Escape" && document.querySelector(CLOSED_BY_ESCAPE)) return false;
  const { frame, options, changedAt } = owner;
  const isReady = frame.dataset["hasKeys"] !== undefined && !isEarly(changedAt);
  return isReady && !isTypingOutside(frame) && isInView(frame) && options.current.onKey(key);
}

const isRecent = (since: number) => performance.now() - since < SETTLE_MS;
/** Keys that come with the focus of the window were meant for another one. */
const isEarly = (since: number) => isRecent(Math.max(since, windowFocusedAt));

function onFocusChange({ type, target }: Event): void {
  if (type === "focusin" && target instanceof Element && isInside(target, PROMPTS)) endTyping();
  chooseOwner();
}

/** However the words come: an input method or a dictation tells no letters before. */
function onInput(event: InputEvent | CompositionEvent): void {
  noteTyping(findPrompt(event.target)?.frame, "isComposing" in event && event.isComposing);
  onFocusAccepted();
}

function onFocusAccepted(): void {
  acceptFocus();
  chooseOwner();
}

function onWindowFocus(): void {
  windowFocusedAt = performance.now();
}

let watchers = 0;
let listening = new AbortController();

/** Listens while anybody needs it: who writes must be known before the first card comes. */
export function watchKeyboard(): () => void {
  watchers += 1;
  if (watchers === 1) {
    listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    window.addEventListener("keydown", onKeyDown, options);
    window.addEventListener("beforeinput", onInput, options);
    window.addEventListener("compositionend", onInput, options);
    window.addEventListener("pointerdown", onFocusAccepted, options);
    window.addEventListener("drop", onFocusAccepted, options);
    window.addEventListener("focusin", onFocusChange, options);
    window.addEventListener("focusout", onFocusChange, options);
    window.addEventListener("focus", onWindowFocus, { signal: listening.signal });
  }
  return () => {
    watchers -= 1;
    if (watchers === 0) listening.abort();
  };
}

/** Lets a card be answered by key and pointer. */
export function usePrompt(frame: RefObject<HTMLElement | null>, options: PromptOptions): void {
  const latest = useLatest(options);
  const { isNewest, subject } = options;
  const prompt = useRef<Prompt>(undefined);
  useLayoutEffect(() => {
    const element = frame.current;
    if (!element) return;
    const mine: Prompt = { frame: element, options: latest, changedAt: Number.NEGATIVE_INFINITY };
    prompt.current = mine;
    prompts.add(mine);
    const stop = watchKeyboard();
    return () => {
      prompts.delete(mine);
      stop();
      chooseOwner();
    };
  }, [frame, latest]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the order of the cards may be another one
  useLayoutEffect(chooseOwner, [isNewest]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another subject it is like a card that has just come
  useLayoutEffect(() => {
    const element = frame.current;
    if (!element) return;
    const stop = watchPlace(element);
    return () => {
      stop();
      if (prompt.current) prompt.current.changedAt = performance.now();
    };
  }, [frame, subject, isNewest]);
}
