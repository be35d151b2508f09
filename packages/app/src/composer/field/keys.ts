interface EnterKey {
  readonly key: string;
  /** The completion menu lists something. */
  readonly completionOpen: boolean;
  readonly isComposing: boolean;
  readonly shiftKey: boolean;
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly apple: boolean;
}

/** What Enter does. "native" leaves the key to the field; an input method's Enter is always its own. */
function composerEnterAction(event: EnterKey): "native" | "completion" | "newline" | "send" {
  const { key, completionOpen, isComposing, shiftKey, altKey, ctrlKey, metaKey, apple } = event;
  if (key !== "Enter" || isComposing) return "native";
  if (completionOpen) return "completion";
  if (shiftKey || (apple && (altKey || metaKey) && !ctrlKey)) return "newline";
  return altKey || ctrlKey || metaKey ? "native" : "send";
}

export interface ComposerKeyTarget {
  /** The word at the caret can be completed. */
  readonly isCompleting: boolean;
  /** There are completions for it, or they are still being looked for. */
  readonly canComplete: boolean;
  readonly isBusy: boolean;
  /** "/spec" or "/unspec" alone. */
  readonly isBareSpecSwitch: boolean;
  /** A recalled prompt stands in the field. */
  readonly isRecalling: boolean;
}

export type ComposerKeyAction =
  | "submit"
  | "stop"
  | "insert-line-break"
  | "close-completion"
  | "next-completion"
  | "previous-completion"
  | "insert-completion"
  /** Only if there is something to recall; else the key moves the caret. */
  | "recall-previous"
  | "recall-next"
  | "restore-draft"
  /** The key itself goes on to the field. */
  | "end-recall"
  /** The key has no effect, not even in the field. */
  | "ignore";

const COMPLETION_KEYS: ReadonlyMap<string, ComposerKeyAction> = new Map([
  ["ArrowDown", "next-completion"],
  ["ArrowUp", "previous-completion"],
  ["Enter", "insert-completion"],
  ["Tab", "insert-completion"],
]);

/** A held key does none of these again: it has done one already, or was pressed for something else. */
const ONCE: ReadonlySet<ComposerKeyAction | undefined> = new Set([
  "submit",
  "stop",
  "insert-completion",
  "restore-draft",
]);

export interface ComposerKey extends Omit<EnterKey, "completionOpen"> {
  /** It was pressed a while ago and is still held. */
  readonly repeat: boolean;
}

/** What a key in the text field does. `undefined` leaves the key to the field. */
export function composerKeyAction(event: ComposerKey, target: ComposerKeyTarget): ComposerKeyAction | undefined {
  const action = firstAction(event, target);
  return event.repeat && ONCE.has(action) ? "ignore" : action;
}

/** The first rule that fits. */
function firstAction(event: ComposerKey, target: ComposerKeyTarget): ComposerKeyAction | undefined {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event;
  if (event.isComposing) return undefined;
  const isModified = shiftKey || altKey || ctrlKey || metaKey;
  if (key === "Escape") {
    if (target.isCompleting) return "close-completion";
    if (target.isBusy) return "stop";
    return target.isRecalling ? "restore-draft" : undefined;
  }
  const isSpecEnter = key === "Enter" && target.isBareSpecSwitch;
  if (isSpecEnter && !isModified) return "submit";
  // With a modifier Enter means a line break or nothing, also while the menu shows the command.
  const completionOpen = target.isCompleting && target.canComplete && !isSpecEnter;
  const completion = completionOpen ? COMPLETION_KEYS.get(key) : undefined;
  if (completion) return completion;
  // Nothing fits. The focus stays: on "Send" the next blank would press it.
  if (key === "Tab" && target.isCompleting && !shiftKey) return "ignore";
  // A held key goes up to the first line, and no further.
  if (key === "ArrowUp") return event.repeat && !target.isRecalling ? undefined : "recall-previous";
  if (key === "ArrowDown") return "recall-next";
  if (key !== "Enter") return target.isRecalling ? "end-recall" : undefined;
  const action = composerEnterAction({ ...event, completionOpen });
  if (action === "send") return "submit";
  if (action === "native") return "ignore";
  // On Shift+Enter the field breaks the line by itself.
  return shiftKey ? undefined : "insert-line-break";
}
