import type { Guest } from "@ostrel/shell/port";

type Command = Pick<Guest, "command">;

/** Bits of the debugging protocol. */
const MODIFIER_BITS: Readonly<Record<string, number>> = {
  alt: 1,
  option: 1,
  control: 2,
  ctrl: 2,
  meta: 4,
  command: 4,
  cmd: 4,
  super: 4,
  shift: 8,
};

interface Key {
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  readonly text?: string;
}

const NAMED_KEYS: Readonly<Record<string, Key>> = {
  enter: { key: "Enter", code: "Enter", keyCode: 13, text: "\r" },
  tab: { key: "Tab", code: "Tab", keyCode: 9 },
  escape: { key: "Escape", code: "Escape", keyCode: 27 },
  space: { key: " ", code: "Space", keyCode: 32, text: " " },
  backspace: { key: "Backspace", code: "Backspace", keyCode: 8 },
  delete: { key: "Delete", code: "Delete", keyCode: 46 },
  insert: { key: "Insert", code: "Insert", keyCode: 45 },
  home: { key: "Home", code: "Home", keyCode: 36 },
  end: { key: "End", code: "End", keyCode: 35 },
  pageup: { key: "PageUp", code: "PageUp", keyCode: 33 },
  pagedown: { key: "PageDown", code: "PageDown", keyCode: 34 },
  arrowup: { key: "ArrowUp", code: "ArrowUp", keyCode: 38 },
  arrowdown: { key: "ArrowDown", code: "ArrowDown", keyCode: 40 },
  arrowleft: { key: "ArrowLeft", code: "ArrowLeft", keyCode: 37 },
  arrowright: { key: "ArrowRight", code: "ArrowRight", keyCode: 39 },
};
const OTHER_NAMES: Readonly<Record<string, string>> = {
  return: "enter",
  esc: "escape",
  " ": "space",
  up: "arrowup",
  down: "arrowdown",
  left: "arrowleft",
  right: "arrowright",
};
/** macOS leaves editing keys to the application; the protocol wants their commands by name. */
const MAC_EDITING_COMMANDS: Readonly<Record<string, string>> = {
  a: "selectAll",
  c: "copy",
  x: "cut",
  v: "paste",
  z: "undo",
};

/** Finds own entries only: a name from outside may be "constructor". */
function entryOf<T>(table: Readonly<Record<string, T>>, name: string): T | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined;
}

/** A key by its name or its one character, or null when there is none such. */
function findKey(name: string): Key | null {
  const lower = name.toLowerCase();
  const named = entryOf(NAMED_KEYS, entryOf(OTHER_NAMES, lower) ?? lower);
  if (named) return named;
  const functionKey = /^f([1-9]|1\d|2[0-4])$/.exec(lower);
  if (functionKey) return { key: name.toUpperCase(), code: name.toUpperCase(), keyCode: 111 + Number(functionKey[1]) };
  const keypad = /^kp_(\d)$/.exec(lower);
  if (keypad?.[1])
    return { key: keypad[1], code: `Numpad${keypad[1]}`, keyCode: 96 + Number(keypad[1]), text: keypad[1] };
  if ([...name].length !== 1) return null;
  const upper = name.toUpperCase();
  if (/^[A-Z]$/.test(upper)) return { key: name, code: `Key${upper}`, keyCode: upper.charCodeAt(0), text: name };
  if (/^\d$/.test(name)) return { key: name, code: `Digit${name}`, keyCode: name.charCodeAt(0), text: name };
  return { key: name, code: "", keyCode: 0, text: name };
}

export async function pressKey(
  guest: Command,
  name: string,
  modifierNames: readonly unknown[],
  platform: string,
): Promise<void> {
  const key = findKey(name);
  const bits = modifierNames.map((modifier) => entryOf(MODIFIER_BITS, String(modifier).toLowerCase()));
  if (!key || bits.includes(undefined)) throw new Error("invalid browser key");
  const modifiers = bits.reduce<number>((all, bit) => all | (bit ?? 0), 0);
  const isShortcut = (modifiers & 7) !== 0;
  const shown = (modifiers & 8) !== 0 && key.text ? key.text.toUpperCase() : key.text;
  const editing = platform === "darwin" && modifiers === 4 ? MAC_EDITING_COMMANDS[key.key.toLowerCase()] : undefined;
  const event = {
    modifiers,
    key: shown && !isShortcut && key.code.startsWith("Key") ? shown : key.key,
    code: key.code,
    windowsVirtualKeyCode: key.keyCode,
    nativeVirtualKeyCode: key.keyCode,
  };
  await guest.command("Input.dispatchKeyEvent", {
    ...event,
    type: shown && !isShortcut ? "keyDown" : "rawKeyDown",
    ...(shown && !isShortcut ? { text: shown, unmodifiedText: key.text } : {}),
    ...(editing ? { commands: [editing] } : {}),
  });
  await guest.command("Input.dispatchKeyEvent", { ...event, type: "keyUp" });
}

export async function clickAt(
  guest: Command,
  { x, y, button = "left", clickCount = 1 }: { x: number; y: number; button?: string; clickCount?: number },
): Promise<void> {
  const name = ["left", "middle", "right"].includes(button) ? button : "left";
  const count = Math.min(3, Math.max(1, Math.trunc(clickCount) || 1));
  await guest.command("Input.dispatchMouseEvent", { type: "mouseMoved", x, y, button: "none" });
  for (let click = 1; click <= count; click += 1) {
    const event = { x, y, button: name, clickCount: click };
    await guest.command("Input.dispatchMouseEvent", { ...event, type: "mousePressed" });
    await guest.command("Input.dispatchMouseEvent", { ...event, type: "mouseReleased" });
  }
}

export async function scrollAt(
  guest: Command,
  { x, y, deltaX = 0, deltaY = 0 }: { x: number; y: number; deltaX?: number; deltaY?: number },
): Promise<void> {
  await guest.command("Input.dispatchMouseEvent", { type: "mouseWheel", x, y, deltaX, deltaY });
}
