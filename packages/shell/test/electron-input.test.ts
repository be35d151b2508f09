import { EventEmitter } from "node:events";
import { createContext, runInContext } from "node:vm";
import type { WebContents } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { keyEventsOf } from "../src/electron/input";
import { pageOf } from "../src/electron/pages";

/**
 * A page with a composer and a guest. As in Chromium they share one focus: a press of the mouse takes it along, what
 * goes through the guest's debugger lands where it is, and so does what the user types.
 */
function openWindow() {
  const texts = { composer: "", body: "", guest: "", innerSite: "" };
  let focused: "composer" | "body" | "guest" = "composer";
  let isInFront = true;
  /** What stands between the page and the field: shadow roots and frames of its own process, and frames of others. */
  let way: readonly ("own" | "site")[] = [];
  const site = { hasMenuOpen: false, believesInFocus: false, wasFocused: false, isLeaving: false };
  const menu = { hearsKeys: true };
  const moveFocus = (to: typeof focused) => {
    focused = to;
    if (to === "guest") site.wasFocused = true;
    // Sites close their menus when the focus leaves.
    else if (!site.believesInFocus) site.hasMenuOpen = false;
  };
  const blur = () => moveFocus("body");
  const elements = {
    composer: { focus: () => moveFocus("composer"), blur },
    body: { focus() {}, blur() {} },
    guest: { focus: () => moveFocus("guest"), blur },
  };
  const events = new EventTarget();
  const page = createContext({
    addEventListener: events.addEventListener.bind(events),
    setTimeout,
    document: {
      hasFocus: () => isInFront && focused !== "guest",
      get activeElement() {
        return elements[focused];
      },
    },
  });
  const write = (text: string) => {
    // A page that never had the focus has no place for text and keys.
    if (site.wasFocused || site.believesInFocus) texts.guest += text;
  };
  const writeBySession = ({ text = "" }: Record<string, string>, session?: string) => {
    if (!session) texts[focused] += text;
    // A frame passes nothing on to one inside of it.
    else if (Number(session) === way.length) texts.innerSite += text;
  };
  let isListed = false;
  // An element's id is its index in `way`, a frame's id that of the element with the focus inside of it.
  const commands: Record<string, (params: Record<string, string>, session?: string) => unknown> = {
    "Input.insertText": writeBySession,
    "Input.dispatchKeyEvent": writeBySession,
    "Input.dispatchMouseEvent"({ type }) {
      if (type !== "mousePressed") return;
      moveFocus("guest");
      site.hasMenuOpen = true;
    },
    "Emulation.setFocusEmulationEnabled"() {
      site.believesInFocus ||= !site.isLeaving;
      // While the page is being replaced it answers nothing.
      return site.isLeaving ? new Promise(() => {}) : {};
    },
    "Runtime.evaluate"({ expression }, session = "0") {
      if (expression === 'document.execCommand("cut")') texts.guest = "";
      return { result: { objectId: session } };
    },
    "DOM.describeNode"({ objectId }) {
      const step = way[Number(objectId)];
      const inside = String(Number(objectId) + 1);
      if (step === "own") return { node: { shadowRoots: [{ backendNodeId: inside }] } };
      return { node: step === "site" ? { frameId: inside } : {} };
    },
    "DOM.resolveNode": ({ backendNodeId }) => ({ object: { objectId: backendNodeId } }),
    "Runtime.callFunctionOn": ({ objectId }) => ({ result: { objectId } }),
    "Target.getTargets": () => (isListed = true),
    "Target.attachToTarget"({ targetId }) {
      if (!isListed || !targetId) throw new Error("No target with given id found");
      return { sessionId: targetId };
    },
  };
  const contents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler() {},
    setIgnoreMenuShortcuts: (ignore: boolean) => (menu.hearsKeys = !ignore),
    hostWebContents: {
      // As in Electron: a promise is awaited, and only values that can be copied come back, no elements.
      executeJavaScriptInIsolatedWorld: async (_world: number, [script]: { code: string }[]) =>
        structuredClone(await runInContext(script?.code ?? "", page)),
    },
    debugger: {
      isAttached: () => true,
      sendCommand: async (method: string, params: Record<string, string>, session?: string) =>
        commands[method]?.(params, session) ?? {},
    },
    async insertText(text: string) {
      if (way.includes("site")) throw new Error("The page's process has ended");
      write(text);
    },
    sendInputEvent({ type, keyCode }: { type: string; keyCode: string }) {
      if (type === "char") write(keyCode.slice(0, 3));
      else contents.emit("before-input-event", {}, { type });
    },
  });
  const guest = pageOf(contents as unknown as WebContents);
  return {
    texts,
    menu,
    site,
    guest,
    async agentClicks() {
      for (const type of ["mousePressed", "mouseReleased"]) await guest.command("Input.dispatchMouseEvent", { type });
    },
    userTypes(text: string) {
      if (focused === "guest") contents.emit("before-input-event", {}, { type: "keyDown" });
      texts[focused] += text;
    },
    userComposes: (step: "start" | "end") => events.dispatchEvent(new Event(`composition${step}`)),
    userClicks: moveFocus,
    userLeaves: () => (isInFront = false),
    focusInside: (next: typeof way) => (way = next),
  };
}

test("the agent writes into its page and the user into the composer, at the same time", async () => {
  const { texts, menu, site, guest, agentClicks, ...user } = openWindow();
  const press = (key: object) => guest.command("Input.dispatchKeyEvent", key);
  user.userTypes("a");
  await guest.command("Input.insertText", { text: "my " });
  await agentClicks();
  expect(site.hasMenuOpen).toBe(true);
  user.userTypes("b");
  await guest.command("Input.insertText", { text: "name" });
  await press({ type: "keyDown", key: "Enter", text: "\r" });
  user.userTypes("c");
  expect(texts).toEqual({ composer: "abc", body: "", guest: "my name\r", innerSite: "" });

  await press({ type: "rawKeyDown", key: "x", modifiers: 4, commands: ["cut"] });
  expect(texts.guest).toBe("");
  expect(menu.hearsKeys).toBe(false);
  user.userClicks("guest");
  user.userTypes("d");
  expect(menu.hearsKeys).toBe(true);

  user.focusInside(["site"]);
  await guest.command("Input.insertText", { text: "card" });
  await press({ type: "keyDown", key: "1", text: "1" });
  expect(texts).toEqual({ composer: "abc", body: "", guest: "d", innerSite: "card1" });
});

test.each([[["own", "site"]], [["own", "own", "site"]], [["site", "site"]], [["site", "own", "site"]]] as const)(
  "the agent writes into a field behind %j",
  async (way) => {
    const { texts, guest, focusInside } = openWindow();
    focusInside(way);
    await guest.command("Input.insertText", { text: "card" });
    expect(texts.innerSite).toBe("card");
  },
);

test.each(["composer", "body", "guest"] as const)("a click of the agent leaves the focus to the %s", async (place) => {
  const { texts, agentClicks, ...user } = openWindow();
  user.userClicks(place);
  await agentClicks();
  user.userTypes("a");
  user.userLeaves();
  await agentClicks();
  await agentClicks();
  user.userTypes("b");
  expect(texts[place]).toBe("ab");
});

test("a click of the agent waits until the user has chosen the word that is being composed", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { site, agentClicks, userComposes } = openWindow();
  const isClicked = async () => {
    await new Promise(setImmediate);
    return site.hasMenuOpen;
  };
  for (const endComposing of [() => userComposes("end"), () => vi.advanceTimersByTime(5000)]) {
    site.hasMenuOpen = false;
    userComposes("start");
    const clicks = [agentClicks(), agentClicks()];
    expect(await isClicked()).toBe(false);
    endComposing();
    vi.advanceTimersByTime(1);
    await Promise.all(clicks);
    // A word that was being composed counts as finished, even without a `compositionend`.
    site.hasMenuOpen = false;
    await agentClicks();
    expect(site.hasMenuOpen).toBe(true);
  }
});

test("the second of two clicks doesn't wait for the page to which the first has led", async () => {
  const { site, agentClicks } = openWindow();
  await agentClicks();
  site.isLeaving = true;
  await agentClicks();
});

test.each([
  [{ type: "keyDown", key: "Enter", code: "Enter", text: "\r" }, ["keyDown Enter", "char \r"]],
  [{ type: "keyDown", key: "A", code: "KeyA", text: "A", modifiers: 8 }, ["keyDown shift+A", "char shift+A"]],
  [{ type: "keyDown", key: " ", code: "Space", text: " " }, ["keyDown  ", "char  "]],
  [{ type: "keyDown", key: "é", code: "", text: "é" }, ["keyDown é", "char é"]],
  [{ type: "keyDown", key: "5", code: "Numpad5", text: "5" }, ["keyDown num5", "char 5"]],
  [{ type: "rawKeyDown", key: "a", code: "KeyA", modifiers: 2 }, ["keyDown control+a"]],
  [{ type: "rawKeyDown", key: "ArrowUp", code: "ArrowUp", modifiers: 13 }, ["keyDown alt+meta+shift+Up"]],
  [{ type: "keyUp", key: "PageDown", code: "PageDown" }, ["keyUp PageDown"]],
])("the key %o is for Electron %j", (key, events) => {
  const said = keyEventsOf(key).map(
    ({ type, keyCode, modifiers = [] }) => `${type} ${[...modifiers, keyCode].join("+")}`,
  );
  expect(said).toEqual(events);
});
