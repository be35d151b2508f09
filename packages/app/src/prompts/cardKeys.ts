import { type RefObject, useLayoutEffect } from "react";
import { moveFocus, SETTLE_MS } from "../ui/keptFocus";
import { isComposingKey, useLatest } from "../ui/layers";
import { isTextEntryElement } from "../ui/shortcuts";

/**
 * Who gets a key while cards wait for the user's word. An answer may let a command run, and nobody may give one by
 * accident. So a card takes a key exactly while it shows it: `keysOf` decides both.
 */

export type CardKey = "enter" | "shift+enter" | "escape" | "digit";
type Keys = "all" | "all but Enter" | "all but digits" | "none";

const TAKEN: Readonly<Record<CardKey, readonly Keys[]>> = {
  enter: ["all", "all but digits"],
  "shift+enter": ["all", "all but digits"],
  escape: ["all", "all but Enter", "all but digits"],
  digit: ["all", "all but Enter"],
};

export interface CardOptions {
  /** A panel takes keys only from inside. After a permission the focus is free for the next card. */
  readonly kind: "permission" | "question" | "panel";
  /** The newest of its conversation gets the keys that nobody else wants. */
  readonly isNewest: boolean;
  /** What they do; others pass by. */
  readonly keys: Readonly<Record<CardKey, ((digit: number) => void) | undefined>>;
}

interface Card {
  readonly frame: HTMLElement;
  readonly options: RefObject<CardOptions>;
}

const WRITING_MS = 1_000;
const LOOK_MS = 100;
const EDGE_PX = 6;
const CONVERSATION = "[data-testid='transcript']";
const CONTROL = "a[href],button,summary,iframe,[role]:not([role='region']),[data-testid='question-detail'] *";
/** They have the keys while they are open. */
const LAYER = "[data-shortcut-overlay='true'],[data-testid='conversation-find']";

const cards = new Set<Card>();
/** When a card has come or gone: since then each may stand in the place of another one. */
let changedAt = 0;
/** When the user came back to the page, from another window or from a layer over it. */
let returnedAt = 0;
let letter: { readonly at: number; readonly field?: EventTarget | null } = { at: Number.NEGATIVE_INFINITY };
/** What had the focus last, until a click; and the card around it. */
let focused: { readonly element: Element; readonly frame: HTMLElement | undefined } | undefined;
/** Where the user wrote before the focus went into a card. */
let field: HTMLElement | undefined;
/** Something was typed or pasted while nothing had the focus. */
let isAstray = false;
/** The last press of the pointer; none after a key. */
let press:
  | { readonly button: HTMLElement | null; readonly event: MouseEvent; readonly card: Card | undefined }
  | undefined;
/** The card that the last key has answered, or may have. */
let answered: HTMLElement | undefined;

function keysOf({ frame, options }: Card): Keys {
  const { kind, isNewest } = options.current;
  const focus = document.activeElement ?? document.body;
  const isInside = frame.contains(focus);
  const place = isInside && isField(focus) ? focus : frame;
  if (isEarly(frame) || document.querySelector(LAYER) || !isInView(place)) return "none";
  if (isField(focus)) return isInside ? "all but digits" : "none";
  if (kind === "panel") return isInside ? "all but Enter" : "none";
  if (!isNewest) return "none";
  if (isInside) return focus.matches(CONTROL) ? "all but Enter" : "all";
  const isNowhere =
    focus === document.body || (focus.closest(CONVERSATION) && !focus.matches(CONTROL) && !findCard(focus));
  const isLost = isAstray || (focused && isGone(focused.element));
  return isNowhere && !isLost && paneOf(focus) === paneOf(frame) ? "all" : "none";
}

/** Pressed before the card can have been read, or in mid-sentence. */
function isEarly(frame: HTMLElement): boolean {
  if (isWriting()) return !(letter.field instanceof Node && frame.contains(letter.field));
  return performance.now() - Math.max(changedAt, returnedAt) < SETTLE_MS;
}

export const isWriting = () => performance.now() - letter.at < WRITING_MS;

/** The workbench may show a conversation of its own. */
const paneOf = (element: Element) => element.closest("[data-testid='context-aside']");
const findCard = (place: EventTarget | null) =>
  place instanceof Node ? [...cards].find(({ frame }) => frame.contains(place)) : undefined;
const isField = (place: EventTarget | null): place is HTMLElement =>
  place instanceof HTMLElement && isTextEntryElement(place.tagName, place.isContentEditable);
const isGone = (element: Element) =>
  !element.checkVisibility({ visibilityProperty: true }) || element.matches(":disabled,[inert] *");

/** Of a card that is higher than its conversation, this much of the conversation must be filled by it. */
const TALL_CARD_SHARE = 0.7;

/** As much of the card as fits into its conversation is on show, with the signs at its end, and nothing lies over it. */
function isInView(place: HTMLElement): boolean {
  const { top, right, bottom, left, height } = place.getBoundingClientRect();
  const view = place.closest(CONVERSATION)?.getBoundingClientRect();
  const [from, to] = [Math.max(top, view?.top ?? 0), Math.min(bottom, view?.bottom ?? innerHeight)];
  const least = Math.min(height - EDGE_PX, (view?.height ?? innerHeight) * TALL_CARD_SHARE);
  if (bottom - to > EDGE_PX || to - from < least) return false;
  const xs = [left + EDGE_PX, (left + right) / 2, right - EDGE_PX];
  const ys = [from + EDGE_PX, (from + to) / 2, to - EDGE_PX];
  return xs.every((x) => ys.every((y) => place.contains(document.elementFromPoint(x, y))));
}

/** `data-new` keeps clicks away, `data-keys` shows the signs. */
function showKeys(): void {
  if (document.querySelector(LAYER)) returnedAt = performance.now();
  for (const { frame } of cards) frame.toggleAttribute("data-new", performance.now() - changedAt < SETTLE_MS);
  for (const card of cards) card.frame.dataset["keys"] = keysOf(card);
}

let looking: ReturnType<typeof setInterval> | undefined;

/** Time, scrolling, dialogs, buttons that go away: too much changes the signs to wait for each. */
function renew(): void {
  changedAt = performance.now();
  clearInterval(looking);
  if (cards.size > 0) looking = setInterval(showKeys, LOOK_MS);
  showKeys();
}

function cardKeyOf({ key, shiftKey }: KeyboardEvent): CardKey | undefined {
  if (key === "Enter") return shiftKey ? "shift+enter" : "enter";
  if (key === "Escape") return "escape";
  return /^[1-9]$/.test(key) ? "digit" : undefined;
}

function swallow(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

function onKeyDown(event: KeyboardEvent): void {
  const { target, key } = event;
  const own = findCard(target);
  const isPress = own && !isField(target) && (key === "Enter" || key === " ");
  press = undefined;
  if (event.repeat) {
    if (isPress) swallow(event);
    return;
  }
  answered = isPress ? own.frame : undefined;
  if (event.defaultPrevented || isComposingKey(event) || event.ctrlKey || event.metaKey || event.altKey) return;
  const name = cardKeyOf(event);
  const able = [...cards].filter((each) => name && each.options.current.keys[name]);
  const card = able.find((each) => name && TAKEN[name].includes(keysOf(each)));
  if (name && card) {
    swallow(event);
    letter = { at: Number.NEGATIVE_INFINITY };
    answered = card.frame;
    card.options.current.keys[name]?.(Number(key));
  } else if (isPress && isEarly(own.frame)) swallow(event);
  else if (!isField(target) && /^\S$/u.test(key) && able.length === 0) {
    letter = { at: performance.now() };
    isAstray = true;
  }
}

/** However the words come: an input method or a dictation presses no letters. */
function onInput(event: InputEvent | CompositionEvent): void {
  const isComposing = "isComposing" in event && event.isComposing;
  letter = { at: isComposing ? Number.POSITIVE_INFINITY : performance.now(), field: event.target };
}

/** The second half of a double click whose first half has put something else there. */
const isSecondHalf = ({ detail, target }: MouseEvent) =>
  detail > 1 && press?.button?.isConnected === false && Boolean(press.card ?? findCard(target));

function onMouseDown(event: MouseEvent): void {
  const { target } = event;
  const card = findCard(target);
  const isNew = card?.frame.matches("[data-new]") === true;
  if (isNew || isSecondHalf(event)) {
    // Who writes goes on writing.
    event.preventDefault();
    if (isNew) press = undefined;
    return;
  }
  press = { button: target instanceof Element ? target.closest("button") : null, event, card };
  letter = { at: Number.NEGATIVE_INFINITY };
  // Pressed once more, it gets no focus that would be told.
  if (!(target instanceof Node && focused?.element.contains(target))) focused = undefined;
  isAstray = false;
}

function onClick(event: MouseEvent): void {
  const { button, event: down, card } = press ?? {};
  if (isSecondHalf(event)) {
    swallow(event);
    return;
  }
  if (!button || !down || !card || event.detail === 0) return;
  const isStill = Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY) < EDGE_PX;
  if (isStill && event.target instanceof Node && !button.contains(event.target)) {
    // The text above has grown: the card went on while the button was pressed.
    swallow(event);
    button.click();
  }
  if (card.options.current.kind === "permission") field?.focus();
}

function onFocusIn({ target, relatedTarget }: FocusEvent): void {
  const card = findCard(target);
  if (card && !findCard(relatedTarget)) field = isField(relatedTarget) ? relatedTarget : undefined;
  if (target instanceof Element) focused = { element: target, frame: card?.frame };
  isAstray = false;
  showKeys();
}

let isWatching = false;

/** From the first composer or card on: who writes must be known before a card comes. */
export function watchKeys(): void {
  if (isWatching) return;
  isWatching = true;
  const noteStray = ({ target }: Event) => {
    if (!isField(target)) isAstray = true;
  };
  window.addEventListener("keydown", onKeyDown, true);
  window.addEventListener("beforeinput", onInput, true);
  window.addEventListener("compositionend", onInput, true);
  window.addEventListener("paste", noteStray, true);
  window.addEventListener("drop", noteStray, true);
  window.addEventListener("mousedown", onMouseDown, true);
  window.addEventListener("click", onClick, true);
  window.addEventListener("focusin", onFocusIn, true);
  window.addEventListener("focusout", showKeys, true);
  window.addEventListener("focus", () => {
    returnedAt = performance.now();
  });
}

export const findDockPanel = () => document.querySelector<HTMLElement>(".question-dock .question-panel");

/** Writing goes on in the composer, or in the question that covers it, unless something else has the focus. */
export function focusComposer(): void {
  const { activeElement, body } = document;
  const composer = document.querySelector<HTMLElement>("[data-testid='composer-input']");
  if (!composer || !(activeElement === body || activeElement?.closest("[inert]"))) return;
  if (!composer.closest("[inert]")) {
    moveFocus(composer);
    getSelection()?.selectAllChildren(composer);
    getSelection()?.collapseToEnd();
    return;
  }
  const panel = findDockPanel();
  const secret = panel?.querySelector<HTMLElement>("input[type='password']");
  // Who had begun to write may go on without a look.
  (composer.textContent?.trim() ? panel : (secret ?? panel))?.focus();
}

/** A field that has just come takes the focus only when nobody has it. */
export function offerFocus(place: HTMLElement | null): void {
  if (place && document.activeElement?.contains(place) && !isWriting()) moveFocus(place);
}

/** Lets a card be answered by key, and looks after the focus in it. */
export function useCardKeys(ref: RefObject<HTMLElement | null>, options: CardOptions): void {
  const latest = useLatest(options);
  useLayoutEffect(() => {
    const frame = ref.current;
    if (!frame) return;
    const card = { frame, options: latest };
    watchKeys();
    cards.add(card);
    renew();
    return () => {
      cards.delete(card);
      renew();
      if (!frame.contains(document.activeElement)) return;
      if (latest.current.kind !== "permission") queueMicrotask(focusComposer);
      else if (press) field?.focus();
      else if (answered === frame) focused = undefined;
    };
  }, [ref, latest]);
  useLayoutEffect(() => {
    // Another page has other buttons: the card itself keeps the focus.
    if (focused && focused.frame === ref.current && isGone(focused.element))
      ref.current?.focus({ preventScroll: true });
  });
}
