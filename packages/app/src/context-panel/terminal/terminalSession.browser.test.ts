import { expect, onTestFinished, test, vi } from "vitest";
import { cdp, userEvent } from "vitest/browser";
import { watchKeys } from "../../prompts/cardKeys";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { createObservableState } from "../../runtime/store/observableState";
import { keepFocus } from "../../ui/keptFocus";
import { newTerminals } from "./newTerminals";
import { createTerminalSession } from "./terminalSession";

/** Shows a terminal. `print` is its engine's output, `sent` what the engine gets. */
function showTerminal(ptyID: string) {
  const sent: string[] = [];
  const socket = { readyState: 1, send: (text: string) => sent.push(text), close() {} } as unknown as WebSocket;
  vi.stubGlobal(
    "WebSocket",
    Object.assign(
      vi.fn(function open() {
        return socket;
      }),
      { CONNECTING: 0, OPEN: 1 },
    ),
  );
  const host = document.body.appendChild(document.createElement("div"));
  Object.assign(host.style, { width: "600px", height: "300px" });
  const sseState = createObservableState({ state: "connected" });
  const runtime = { transport: { wsUrl: () => "ws://127.0.0.1:1" }, api: { resizePty: async () => {} }, sseState };
  const session = createTerminalSession({
    host,
    runtime: runtime as unknown as EngineRuntime,
    directory: "/tidewatch",
    ptyID,
    onMenuError() {},
  });
  onTestFinished(() => {
    session.dispose();
    host.remove();
    vi.unstubAllGlobals();
  });
  const print = (data: string) => socket.onmessage?.(new MessageEvent("message", { data }));
  /** All connections of the window have broken. The end of the terminal's may be told late. */
  const wake = (isToldLate: boolean) => {
    const steps = [() => socket.onclose?.(new CloseEvent("close")), () => sseState.update(() => {})];
    for (const step of isToldLate ? steps.reverse() : steps) step();
  };
  session.setActive(true);
  return { host, sent, print, wake };
}

/** Shows a terminal whose engine begins with `pieces`, and returns what it gets for them. */
async function answersTo(ptyID: string, ...pieces: string[]): Promise<string[]> {
  const { host, sent, print } = showTerminal(ptyID);
  for (const piece of pieces) print(piece);
  // The user types on while it is drawn.
  let typed = 0;
  for (; !host.textContent.includes("ready"); typed += 1) {
    globalThis.__ostrelTerm?.input(ALT_BRACKET);
    await new Promise(requestAnimationFrame);
  }
  print("\u001b[5n");
  await expect.poll(() => sent.at(-1)).toBe("\u001b[0n");
  expect(sent.filter((text) => text === ALT_BRACKET)).toHaveLength(typed);
  return sent.slice(0, -1).filter((text) => text !== ALT_BRACKET);
}

/** Begins like the answer to a question for a colour. */
const ALT_BRACKET = "\u001b]";

test("programs get one answer to what they ask, also when their terminal comes back", async () => {
  const questions = "\u001b[c\u001b[>c\u001b[999;999H\u001b[6n\r\u001b]11;?\u001b\\\u001b[?12$p\u001b[?1004h";
  newTerminals.add("pty_new");
  const answers = await answersTo("pty_new", `${questions} ready`);
  expect(answers).toHaveLength(6);
  // Nothing is drawn before the terminal has its own size.
  expect(answers).not.toContain("\u001b[24;80R");
  expect(await answersTo("pty_new", questions, "tide\r\n".repeat(20_000), `${questions} ready`)).toEqual([]);
});

test("a terminal goes on after the computer has slept", async () => {
  const { host, sent, print, wake } = showTerminal("pty_asleep");
  print("Monday ");
  await expect.poll(() => host.textContent).toContain("Monday");
  for (const [isToldLate, day] of [
    [false, "Tuesday"],
    [true, "Wednesday"],
  ] as const) {
    wake(isToldLate);
    print(`Monday ${day}`);
    await expect.poll(() => host.textContent).toContain(day);
    expect(host.textContent.split("Monday")).toHaveLength(2);
  }
  globalThis.__ostrelTerm?.input("git");
  expect(sent).toEqual(["git"]);

  // The engine no longer has the output with which `less` asked for its kind of arrow keys.
  print("\u001b[?1049h\u001b[?1h less");
  await expect.poll(() => host.textContent).toContain("less");
  wake(false);
  print("\u001b[H page 99");
  await expect.poll(() => host.textContent).toContain("page 99");
  expect(globalThis.__ostrelTerm?.modes.applicationCursorKeysMode).toBe(true);
});

test("programs that ask for the mouse in the oldest way get its clicks", async () => {
  const { host, sent, print } = showTerminal("pty_mouse");
  print("\u001b[?1000h ready");
  await expect.poll(() => host.textContent).toContain("ready");
  const screen = host.querySelector(".xterm-screen");
  const { left: clientX = 0, top: clientY = 0 } = screen?.getBoundingClientRect() ?? {};
  screen?.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, clientX, clientY }));
  expect(sent).toContain("\u001b[M !!");
});

test("the wheel moves `less` by three lines a notch, also when it turns faster than the page hears of it", async () => {
  const { host, sent, print } = showTerminal("pty_pager");
  print("\u001b[?1049h ready");
  await expect.poll(() => host.textContent).toContain("ready");
  const turn = (deltaY: number) => {
    host.querySelector(".xterm-screen")?.dispatchEvent(new WheelEvent("wheel", { bubbles: true, deltaY }));
    return sent.splice(0).join("").replaceAll("\u001b[", "");
  };
  // The last two come from a touchpad.
  expect([120, 360, -120, 20, 20].map(turn)).toEqual(["BBB", "BBBBBBBBB", "AAA", "", "B"]);
});

test("the rest of a command doesn't land in the composer when the terminal is covered", async () => {
  onTestFinished(keepFocus());
  watchKeys();
  const composer = document.body.appendChild(document.createElement("textarea"));
  composer.dataset["testid"] = "composer-input";
  onTestFinished(() => composer.remove());
  const { host, sent, print } = showTerminal("pty_covered");
  print("ready");
  await expect.poll(() => host.textContent).toContain("ready");
  globalThis.__ostrelTerm?.focus();
  // The clock stands still, so that all this happens within a second.
  vi.spyOn(performance, "now").mockReturnValue(performance.now());
  onTestFinished(() => void vi.restoreAllMocks());
  await userEvent.keyboard("git");
  host.hidden = true;
  await expect.poll(() => document.activeElement).toBe(document.body);
  await userEvent.keyboard("diff");
  expect([sent.join(""), composer.value]).toEqual(["git", ""]);
});

test("signs and words of an input method arrive whole, also after blanks and selected text", async () => {
  const { host, sent, print } = showTerminal("pty_words");
  print("ready");
  await expect.poll(() => host.textContent).toContain("ready");
  const field = host.querySelector("textarea") as HTMLTextAreaElement;
  field.focus();
  await userEvent.keyboard("git A ");
  expect(field.value).toBe("");
  const press = (key: string, windowsVirtualKeyCode: number, text = "") =>
    cdp().send("Input.dispatchKeyEvent", { type: text ? "keyDown" : "rawKeyDown", windowsVirtualKeyCode, key, text });
  const compose = (text: string) =>
    Promise.all([
      press("Process", 229),
      cdp().send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length }),
    ]);
  const write = (text: string) => cdp().send("Input.insertText", { text });
  await press(",", 188, "，");
  // So the emulator keeps what was selected with the mouse.
  field.value = "ready";
  field.select();
  await compose("chao");
  await Promise.all([write("潮"), compose("shui")]);
  // With "shui," the sign ends the word: both come at once.
  await Promise.all([write("水"), press(",", 188, "，")]);
  // On Windows, Sogou's writes without composing: here the letters that Shift ends.
  await press("Shift", 16);
  await write("git");
  // On Linux, a single character comes with the key that chose it.
  await press("1", 49, "我");
  // Ctrl+A is for the program, and the word goes on.
  await compose("zai");
  await cdp().send("Input.dispatchKeyEvent", { type: "rawKeyDown", windowsVirtualKeyCode: 65, key: "a", modifiers: 2 });
  await write("在");
  await expect.poll(() => sent.join("")).toBe("git A ，潮水，git我\u0001在");
});

test("on Windows, Ctrl+C leaves the marking to the user until a hand lets go of it", async () => {
  document.documentElement.dataset["ostrelPlatform"] = "win32";
  onTestFinished(() => void delete document.documentElement.dataset["ostrelPlatform"]);
  const { host, sent, print } = showTerminal("pty_marked");
  print("ready");
  await expect.poll(() => host.textContent).toContain("ready");
  const terminal = globalThis.__ostrelTerm;
  terminal?.focus();
  const key = { key: "c", code: "KeyC", windowsVirtualKeyCode: 67, modifiers: 2 };
  let timestamp = Date.now() / 1000;
  const send = (type: "rawKeyDown" | "keyUp", autoRepeat = false) =>
    cdp().send("Input.dispatchKeyEvent", { type, ...key, autoRepeat, timestamp });
  for (const [heldMs, marked] of [
    [1, "ready"], // by a program that translates marked text
    [80, ""],
    [700, ""],
  ] as const) {
    terminal?.select(0, 0, 5);
    await send("rawKeyDown");
    timestamp += heldMs / 1000;
    if (heldMs > 500) await send("rawKeyDown", true);
    await send("keyUp");
    expect([heldMs, terminal?.getSelection(), sent]).toEqual([heldMs, marked, []]);
  }
  await send("rawKeyDown");
  expect(sent).toEqual(["\u0003"]);
});

test("earlier output stays in a terminal that gets higher on Windows, whose console draws its screen again", async () => {
  document.documentElement.dataset["ostrelPlatform"] = "win32";
  onTestFinished(() => void delete document.documentElement.dataset["ostrelPlatform"]);
  const { host, print } = showTerminal("pty_higher");
  const lines = Array.from({ length: 60 }, (_, index) => `tide ${index}`);
  print(lines.join("\r\n"));
  await expect.poll(() => host.textContent).toContain("tide 59");
  const terminal = globalThis.__ostrelTerm;
  const screen = lines.slice(-(terminal?.rows ?? 0));
  host.style.height = "500px";
  await expect.poll(() => terminal?.rows).toBeGreaterThan(screen.length);
  print(`\u001b[H${screen.join("\u001b[K\r\n")}\u001b[K\u001b[J ready`);
  await expect.poll(() => host.textContent).toContain("ready");
  terminal?.selectAll();
  expect(terminal?.getSelection().trim()).toBe(`${lines.join("\n")} ready`);
});

test("a long address stays whole on Windows 10, whose console breaks it at the edge", async () => {
  document.documentElement.dataset["ostrelPlatform"] = "win32";
  const getHighEntropyValues = async () => ({ platformVersion: "10.0.0" });
  Object.defineProperty(navigator, "userAgentData", { configurable: true, value: { getHighEntropyValues } });
  onTestFinished(() => {
    delete document.documentElement.dataset["ostrelPlatform"];
    Reflect.deleteProperty(navigator, "userAgentData");
  });
  const { host, print } = showTerminal("pty_long");
  print("ready");
  await expect.poll(() => host.textContent).toContain("ready");
  const terminal = globalThis.__ostrelTerm;
  const row = "https://".padEnd(terminal?.cols ?? 0, "tide");
  print(`\r${row}\r\nflood`);
  await expect.poll(() => host.textContent).toContain("flood");
  terminal?.selectAll();
  expect(terminal?.getSelection().trim()).toBe(`${row}flood`);
});
