import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { watchKeys } from "../../prompts/cardKeys";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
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
  const runtime = { transport: { wsUrl: () => "ws://127.0.0.1:1" }, api: { resizePty: async () => {} } };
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
  session.setActive(true);
  return { host, sent, print };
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
