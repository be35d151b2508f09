/**
 * What the agent does to a guest while the user writes in the page around it. Both have one focus: the debugger gives
 * text and keys to whatever field of the window has it, and each press of the mouse moves it into the guest.
 */
import type { Debugger, KeyboardInputEvent, WebContents } from "electron";

interface Press {
  readonly type?: string;
  readonly key?: string;
  readonly code?: string;
  readonly text?: string;
  readonly modifiers?: number;
  readonly commands?: readonly string[];
}

/** These commands reach the guest's own page, whichever element of the window has the focus. */
const OWN_WAYS: Readonly<Record<string, (contents: WebContents, press: Press) => Promise<void>>> = {
  "Input.insertText": (contents, { text = "" }) => contents.insertText(text),
  "Input.dispatchKeyEvent": pressKey,
};

/** Sends a command of the debugging protocol, or does the same in another way. */
export async function sendToGuest(contents: WebContents, method: string, params: Press = {}): Promise<unknown> {
  const { debugger: guest } = contents;
  const send = () => guest.sendCommand(method, params);
  if (!method.startsWith("Input.")) return send();
  // The site keeps a focus of its own: a page that never had one takes no keys, and a menu closes as soon as it goes.
  // Not awaited: the answer may come only with the next page, and the second click of two would land there.
  guest.sendCommand("Emulation.setFocusEmulationEnabled", { enabled: true }).catch(() => {}); // the page has gone
  if (params.type === "mousePressed") return keepFocus(contents, send);
  const own = OWN_WAYS[method];
  if (!own) return send();
  const sessionId = await openInnerSite(contents);
  if (!sessionId) return own(contents, params);
  await guest.sendCommand(method, params, sessionId);
  return guest.sendCommand("Target.detachFromTarget", { sessionId });
}

/**
 * The field may lie in a frame of another site, which may hold one of a third. Each has a process of its own, and the
 * ways above end a page whose focus lies in another one. The debugger gets there, by a session with that frame.
 */
async function openInnerSite({ debugger: guest }: WebContents): Promise<string | undefined> {
  let sessionId: string | undefined;
  let entered: string | undefined;
  try {
    for (;;) {
      const targetId = await findInnerSite(guest, sessionId);
      if (!targetId || targetId === entered) return sessionId;
      await guest.sendCommand("Target.getTargets"); // a frame that was never listed counts as unknown
      const inner = await guest.sendCommand("Target.attachToTarget", { targetId, flatten: true });
      if (sessionId) await guest.sendCommand("Target.detachFromTarget", { sessionId });
      ({ sessionId } = inner);
      entered = targetId;
    }
  } catch {
    return sessionId; // the frame has just gone
  }
}

/** The frame of another process that has the focus. No script gets into every shadow root and frame above it. */
async function findInnerSite(guest: Debugger, sessionId?: string): Promise<string | undefined> {
  const ask = (method: string, params: object) => guest.sendCommand(method, params, sessionId);
  let { result } = await ask("Runtime.evaluate", { expression: "document.activeElement" });
  while (result.objectId) {
    const { node } = await ask("DOM.describeNode", { objectId: result.objectId });
    const inner = node.contentDocument ?? node.shadowRoots?.[0];
    if (!inner) return node.frameId;
    const { object } = await ask("DOM.resolveNode", { backendNodeId: inner.backendNodeId });
    const functionDeclaration = "function () { return this.activeElement; }";
    ({ result } = await ask("Runtime.callFunctionOn", { objectId: object.objectId, functionDeclaration }));
  }
  return undefined;
}

const MODIFIERS = [
  [1, "alt"],
  [2, "control"],
  [4, "meta"],
  [8, "shift"],
] as const;

/** A key of the debugging protocol as Electron wants it. */
export function keyEventsOf({ type, key = "", code = "", text, modifiers: bits = 0 }: Press): KeyboardInputEvent[] {
  const modifiers = MODIFIERS.flatMap(([bit, name]) => (bits & bit ? [name] : []));
  // "ArrowUp" is called "Up", and the 5 of the number pad "num5".
  const keyCode = code.startsWith("Numpad") ? `num${key}` : key.replace(/^Arrow/, "");
  if (type === "keyUp") return [{ type, keyCode, modifiers }];
  // What a key writes is an event of its own, and holds the text itself: "Enter" would write "Ent".
  return [
    { type: "keyDown", keyCode, modifiers },
    ...(text ? [{ type: "char" as const, keyCode: text, modifiers }] : []),
  ];
}

async function pressKey(contents: WebContents, press: Press): Promise<void> {
  for (const event of keyEventsOf(press)) contents.sendInputEvent(event);
  // A key that the site has no use for goes on to the application's menu: Ctrl+W would close the user's window.
  contents.setIgnoreMenuShortcuts(true);
  contents.once("before-input-event", () => contents.setIgnoreMenuShortcuts(false));
  for (const command of press.commands ?? []) await edit(contents, command);
}

/** Not by `contents.selectAll()` and its like: they, too, go to the field that has the focus. */
async function edit(contents: WebContents, command: string): Promise<void> {
  if (command === "paste") {
    const { clipboard } = await import("electron");
    return contents.insertText(await clipboard.readText()); // a page may not read it by itself
  }
  const expression = `document.execCommand(${JSON.stringify(command)})`;
  await contents.debugger.sendCommand("Runtime.evaluate", { expression, userGesture: true });
}

/** A world of the window's page in which none of its own scripts run. */
const WORLD = 1000;
const WATCH_COMPOSING = `for (const type of ["compositionstart", "compositionupdate", "compositionend"]) {
  addEventListener(type, () => (globalThis.isComposing = type !== "compositionend"), true);
}`;
/** First the user chooses the word that is being composed: without the focus it would stay as the letters typed. */
const REMEMBER_FOCUS = `new Promise((done) => {
  if (!globalThis.isComposing) return done();
  addEventListener("compositionend", () => setTimeout(done), { once: true, capture: true });
  setTimeout(done, 5000);
}).then(() => {
  globalThis.isComposing = false;
  globalThis.focused = document.activeElement;
})`;
/** `body` can't take the focus: if no element had it before, it is enough to blur the guest's element. */
const RETURN_FOCUS = `if (document.activeElement !== focused) {
  document.activeElement.blur();
  focused.focus({ preventScroll: true });
}`;

const runAround = async (contents: WebContents, code: string) =>
  contents.hostWebContents?.executeJavaScriptInIsolatedWorld(WORLD, [{ code }]);

/** Begins to note whether the user composes a word in the page around a new guest. */
export function watchComposing(contents: WebContents): void {
  runAround(contents, WATCH_COMPOSING).catch(() => {}); // the window is closing
}

/** Leaves the focus where it was in the page around the guest, also while another program is in front. */
async function keepFocus(contents: WebContents, press: () => Promise<unknown>): Promise<unknown> {
  await runAround(contents, REMEMBER_FOCUS);
  try {
    return await press();
  } finally {
    await runAround(contents, RETURN_FOCUS);
  }
}
