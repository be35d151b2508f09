/** Which key does what on the newest permission card. */

export type PermissionShortcut = "block" | "close" | "once" | "always" | "reject";

export interface ShortcutSituation {
  /** The note form is open. */
  readonly editing: boolean;
  /** A reply is under way. */
  readonly pending: boolean;
  /** The key was pressed where one writes. */
  readonly editable: boolean;
  /** On a control of the card, which answers to Enter itself. */
  readonly nativeControl: boolean;
  /** On a control of another card. */
  readonly foreignControl: boolean;
}

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "shiftKey" | "metaKey" | "ctrlKey" | "altKey" | "isComposing" | "defaultPrevented"
>;

export function permissionShortcutAction(
  event: KeyPress,
  situation: ShortcutSituation,
): PermissionShortcut | undefined {
  const { editing, pending, editable, nativeControl, foreignControl } = situation;
  const { key } = event;
  const isEnter = key === "Enter";
  const isEscape = key === "Escape";
  if (event.defaultPrevented || event.isComposing || event.metaKey || event.ctrlKey || event.altKey) return undefined;
  if (foreignControl || (!isEnter && !isEscape)) return undefined;
  if (pending) return "block";
  if (editing) return isEscape ? "close" : undefined;
  if (editable || (nativeControl && !isEscape)) return undefined;
  if (isEscape) return "reject";
  return event.shiftKey ? "always" : "once";
}
