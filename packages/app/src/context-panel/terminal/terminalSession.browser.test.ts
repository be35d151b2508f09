import { expect, onTestFinished, test, vi } from "vitest";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { newTerminals } from "./newTerminals";
import { createTerminalSession } from "./terminalSession";

/** Shows a terminal whose engine begins with `output`, and returns what it gets for it. */
async function answersTo(ptyID: string, output: string): Promise<string[]> {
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
  session.setActive(true);
  socket.onmessage?.(new MessageEvent("message", { data: output }));
  await expect.poll(() => host.textContent).toContain("ready");
  socket.onmessage?.(new MessageEvent("message", { data: "\u001b[5n" }));
  await expect.poll(() => sent.at(-1)).toBe("\u001b[0n");
  return sent.slice(0, -1);
}

test("programs get one answer to what they ask, also when their terminal comes back", async () => {
  const output = "\u001b[c\u001b[>c\u001b[6n\u001b]11;?\u001b\\\u001b[?12$p\u001b[?1004h ready";
  newTerminals.add("pty_new");
  expect(await answersTo("pty_new", output)).toHaveLength(6);
  expect(await answersTo("pty_new", output)).toEqual([]);
});
