import type { Modifier, Page } from "../port";
import type { KeyEvent } from "./protocol";

const MODIFIER_BITS: Readonly<Record<Modifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 };

/** Names of Electron's key codes: [key, code, number, text]. */
const NAMED: Readonly<Record<string, readonly [key: string, code: string, number: number, text?: string | undefined]>> =
  {
    enter: ["Enter", "Enter", 13, "\r"],
    return: ["Enter", "Enter", 13, "\r"],
    tab: ["Tab", "Tab", 9],
    escape: ["Escape", "Escape", 27],
    esc: ["Escape", "Escape", 27],
    space: [" ", "Space", 32, " "],
    backspace: ["Backspace", "Backspace", 8],
    delete: ["Delete", "Delete", 46],
    insert: ["Insert", "Insert", 45],
    home: ["Home", "Home", 36],
    end: ["End", "End", 35],
    pageup: ["PageUp", "PageUp", 33],
    pagedown: ["PageDown", "PageDown", 34],
    left: ["ArrowLeft", "ArrowLeft", 37],
    up: ["ArrowUp", "ArrowUp", 38],
    right: ["ArrowRight", "ArrowRight", 39],
    down: ["ArrowDown", "ArrowDown", 40],
    plus: ["+", "Equal", 187, "+"],
    "=": ["=", "Equal", 187, "="],
    "-": ["-", "Minus", 189, "-"],
  };

/** Editing commands of the usual shortcuts, which Chromium doesn't run for keys that come through the protocol. */
const EDITING: Readonly<Record<string, string>> = {
  a: "selectAll",
  c: "copy",
  x: "cut",
  v: "paste",
  z: "undo",
  y: "redo",
};

export function keyEvent({ type, keyCode, modifiers }: Parameters<Page["press"]>[0]): KeyEvent {
  const named = NAMED[keyCode.toLowerCase()] ?? NAMED[keyCode.toLowerCase().replace(/^arrow/, "")];
  const [key, code, number, text] = named ?? characterKey(keyCode, modifiers.includes("shift"));
  const shortcut = modifiers.includes("control") || modifiers.includes("meta");
  const writes = type === "keyDown" && text !== undefined && !shortcut && !modifiers.includes("alt");
  const command = shortcut && type === "keyDown" ? EDITING[key.toLowerCase()] : undefined;
  return {
    type: type === "keyDown" && !writes ? "rawKeyDown" : type,
    key,
    code,
    windowsVirtualKeyCode: number,
    modifiers: modifiers.reduce((bits, name) => bits | MODIFIER_BITS[name], 0),
    ...(writes && { text }),
    ...(command && { commands: [command] }),
  };
}

function characterKey(keyCode: string, shift: boolean): [string, string, number, string | undefined] {
  const functionKey = /^f([1-9]|1\d|2[0-4])$/i.exec(keyCode)?.[1];
  if (functionKey) return [`F${functionKey}`, `F${functionKey}`, 111 + Number(functionKey), undefined];
  const key = keyCode.length === 1 && shift ? keyCode.toUpperCase() : keyCode;
  const upper = keyCode.toUpperCase();
  const code = /^[A-Z]$/.test(upper) ? `Key${upper}` : /^\d$/.test(upper) ? `Digit${upper}` : "";
  return [key, code, code ? upper.charCodeAt(0) : 0, keyCode.length === 1 ? key : undefined];
}
