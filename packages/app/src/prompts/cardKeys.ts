import { type RefObject, useLayoutEffect } from "react";
import { useLatest } from "../ui/hooks";
import { SETTLE_MS } from "../ui/keptFocus";
import { isComposingKey } from "../ui/layers";
import { isApplePlatform, keyCharacter } from "../ui/shortcuts";
import { endTyping, isRepeatedEscape, noteTyping, typedInto } from "../ui/typing";
import { findLetterTaker, findWriter, hasWords } from "../ui/writers";
import {
  areKeysTaken,
  CONVERSATION,
  isControl,
  isField,
  isFocusLost,
  isNowhere,
  leaveCard,
  takeCharacter,
  takePaste,
  watchFocus,
} from "./focus";

/**
 * Decides which card gets a key while cards wait for an answer. An answer may let a command run, so none may be given
 * by accident: a card takes a key exactly while it shows the sign for it. `keysOf` decides both.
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
  /** "panel" takes only keys that are pressed inside it. After a "permission" the focus is free for the next card. */
  readonly kind: "permission" | "question" | "panel";
  /** The newest card of its conversation: it also gets keys that are pressed outside the cards. */
  readonly isNewest: boolean;
  /** What each key does. The card doesn't take the others. */
  readonly keys: Readonly<Record<CardKey, ((digit: number) => void) | undefined>>;
}

interface Card {
  readonly frame: HTMLElement;
  readonly options: RefObject<CardOptions>;
  /** A key or click right after that may be meant for what was there before. */
  changedAt: number;
}

const LOOK_MS = 100;
const EDGE_PX = 6;

const cards = new Set<Card>();
/** When the user came back to the page, from another window or from a layer over it. */
let returnedAt = 0;
/** The last press of the pointer. */
let press:
  | { readonly button: HTMLElement | null; readonly event: MouseEvent; readonly card: Card | undefined }
  | undefined;

function keysOf(card: Card): Keys {
  const { frame, options } = card;
  const { kind, isNewest } = options.current;
  const focus = document.activeElement ?? document.body;
  const isInside = frame.contains(focus);
  const place = isInside && isField(focus) ? focus : frame;
  if (isEarly(card) || areKeysTaken() || !isInView(place)) return "none";
  if (isField(focus) && isInside) return "all but digits";
  // An empty composer that a new question has just covered keeps the focus for letters only.
  if (focus.closest(".question-covered-composer") && frame.closest(".question-dock")) return "all but Enter";
  if (isField(focus) || isFocusLost()) return "none";
  if (isInside && (isNewest || kind === "panel")) return isControl(focus) ? "all but Enter" : "all";
  if (!isNewest) return "none";
  // The user was writing and has clicked into the conversation: Enter is meant for the text, not for the card. And a
  // digit may begin a password.
  const writer = findWriter();
  if (hasWords(writer) || writer?.matches("[type='password']")) return "none";
  return isNowhere(focus) && !findCard(focus) && paneOf(focus) === paneOf(frame) ? "all" : "none";
}

/** Pressed before the card can have been read, or in mid-sentence. */
function isEarly({ frame, changedAt }: Card): boolean {
  const written = typedInto();
  return written ? !frame.contains(written) : performance.now() - Math.max(changedAt, returnedAt) < SETTLE_MS;
}

/** The side panel may show another conversation, which has cards of its own. */
const paneOf = (element: Element) => element.closest("[data-testid='context-aside']");
const findCard = (place: EventTarget | null) =>
  place instanceof Node ? [...cards].find(({ frame }) => frame.contains(place)) : undefined;

/** Of a card that is higher than its conversation, this much of the conversation must be filled by it. */
const TALL_CARD_SHARE = 0.7;

/** As much of the card as fits into its conversation is on show, with the signs at its end, and nothing covers it. */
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
  if (areKeysTaken()) returnedAt = performance.now();
  for (const { frame, changedAt } of cards)
    frame.toggleAttribute("data-new", performance.now() - changedAt < SETTLE_MS);
  for (const card of cards) card.frame.dataset["keys"] = keysOf(card);
}

let looking: ReturnType<typeof setInterval> | undefined;

/**
 * Called when a card comes or goes: that moves the others, but not the question above the composer. Time, scrolling and
 * dialogs change the signs too: an interval looks for that.
 */
function renewCards(): void {
  for (const card of cards) if (!card.frame.closest(".question-dock")) card.changedAt = performance.now();
  clearInterval(looking);
  if (cards.size > 0) looking = setInterval(showKeys, LOOK_MS);
  showKeys();
}

function cardKeyOf({ key, shiftKey }: KeyboardEvent): CardKey | undefined {
  if (key === "Enter") return shiftKey ? "shift+enter" : "enter";
  // The first of several presses has closed something, such as a note for the same card.
  if (key === "Escape") return isRepeatedEscape() ? undefined : "escape";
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
  if (event.repeat) {
    if (isPress) swallow(event);
    return;
  }
  if (event.defaultPrevented || isComposingKey(event)) return;
  if (event.ctrlKey || event.metaKey) {
    if (keyCharacter(event).toLowerCase() === "v" && !isField(target)) takePaste(own?.frame);
    return;
  }
  // On a Mac the Alt key writes characters, such as "@".
  if (event.altKey && !isApplePlatform()) return;
  const name = event.altKey ? undefined : cardKeyOf(event);
  const able = [...cards].filter((each) => name && each.options.current.keys[name]);
  const card = able.find((each) => name && TAKEN[name].includes(keysOf(each)));
  if (name && card) {
    swallow(event);
    endTyping();
    // The next Escape must not stop the agent.
    if (isField(target) && !card.frame.contains(target)) card.frame.focus({ preventScroll: true });
    card.options.current.keys[name]?.(Number(key));
  } else if (isPress && isEarly(own)) swallow(event);
  else if (isField(target)) return;
  else if (able.length === 0) takeCharacter(event, own?.frame);
  else if (name === "digit" && (own || (isFocusLost() && !findLetterTaker()))) {
    // More digits of a number may follow: the window's shortcuts must not get them.
    noteTyping(document.body);
    swallow(event);
  }
}

/** The second half of a double click whose first half has put something else there. */
const isSecondHalf = ({ detail, target }: MouseEvent) =>
  detail > 1 && press?.button?.isConnected === false && Boolean(press.card ?? findCard(target));

function onMouseDown(event: MouseEvent): void {
  const { target } = event;
  const card = findCard(target);
  const isNew = card?.frame.matches("[data-new]") === true;
  if (isNew || isSecondHalf(event)) {
    // The focus stays in the field in which the user writes.
    event.preventDefault();
    if (isNew) press = undefined;
    return;
  }
  press = { button: target instanceof Element ? target.closest("button") : null, event, card };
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
    // The text above the card has grown, and moved the button away from the pointer while it was pressed.
    swallow(event);
    button.click();
  }
}

let isWatching = false;

/** From the first composer or card on: where the focus is must be known before a card comes. */
export function watchKeys(): void {
  if (isWatching) return;
  isWatching = true;
  watchFocus();
  window.addEventListener("keydown", onKeyDown, true);
  window.addEventListener("mousedown", onMouseDown, true);
  window.addEventListener("click", onClick, true);
  window.addEventListener("focusin", showKeys, true);
  window.addEventListener("focusout", showKeys, true);
  window.addEventListener("focus", () => {
    returnedAt = performance.now();
  });
}

/** Lets a card be answered by key. */
export function useCardKeys(ref: RefObject<HTMLElement | null>, options: CardOptions): void {
  const latest = useLatest(options);
  useLayoutEffect(() => {
    const frame = ref.current;
    if (!frame) return;
    const card = { frame, options: latest, changedAt: performance.now() };
    watchKeys();
    cards.add(card);
    renewCards();
    // What stands above the composer moves the cards when it comes or goes.
    const moves = new ResizeObserver(renewCards);
    const view = frame.closest(CONVERSATION);
    if (view) moves.observe(view);
    return () => {
      moves.disconnect();
      cards.delete(card);
      renewCards();
      leaveCard(frame, latest.current.kind === "permission");
    };
  }, [ref, latest]);
}
