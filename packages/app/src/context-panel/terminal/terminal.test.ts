import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { speakEnglish } from "../../../test/language";
import { TerminalOutputBuffer } from "./outputBuffer";
import { createResizeCoalescer, createTerminalFitGate } from "./sizing";
import { createTerminalContextMenu } from "./terminalMenu";

const decode = (bytes: Uint8Array | undefined) => new TextDecoder().decode(bytes);

test("too much output loses its beginning up to a line, and says so once", () => {
  speakEnglish();
  const buffer = new TerminalOutputBuffer(12);
  expect(buffer.append("first line\n")).toMatchObject({ truncated: false });
  expect(buffer.append("second\nthird")).toEqual({ bufferedBytes: 5, droppedBytes: 18, truncated: true });
  expect(decode(buffer.shift())).toBe("\r\n\u001b[0m[Earlier terminal output was truncated]\r\nthird");
  expect(buffer.empty).toBe(true);
  buffer.append("0123456789abcdef");
  expect(decode(buffer.shift(4))).toBe("4567");
  expect(decode(buffer.shift())).toBe("89abcdef");
  expect(buffer.shift()).toBeUndefined();
});

test("the notice may come in pieces too", () => {
  const buffer = new TerminalOutputBuffer(2);
  buffer.append("abcd");
  let text = "";
  while (!buffer.empty) text += decode(buffer.shift(3));
  expect(text.endsWith("]\r\ncd")).toBe(true);
  expect(() => new TerminalOutputBuffer(-1)).toThrow(RangeError);
  expect(() => buffer.shift(0)).toThrow(RangeError);
});

test("the engine learns the newest size, each once, and a failed one again", async () => {
  const sent: string[] = [];
  let isRefused = true;
  const request = createResizeCoalescer(
    async (cols, rows) => {
      sent.push(`${cols}x${rows}`);
      if (isRefused) throw new Error("no");
    },
    () => true,
  );
  request(80, 24);
  await settle();
  isRefused = false;
  request(80, 24);
  request(90, 24);
  request(100, 24);
  await settle();
  request(100, 24);
  await settle();
  expect(sent).toEqual(["80x24", "80x24", "100x24"]);
});

test("a fit runs when something has changed", () => {
  const gate = createTerminalFitGate();
  let fits = 0;
  const fit = (width: number) => gate.fit(width, 10, 80, 24, () => (fits += 1));
  fit(100);
  fit(100);
  fit(101);
  gate.invalidate();
  fit(101);
  expect(fits).toBe(3);
});

test("what is chosen in the menu counts only while the terminal is on show, and is pasted as plain text", async () => {
  const pasted: string[] = [];
  let isShown = true;
  const menu = createTerminalContextMenu({
    terminal: { getSelection: () => "", selectAll: () => {}, paste: (text) => void pasted.push(text) },
    // A code that ends the paste would have the shell run the rest as typed.
    menu: async () => ({ action: "paste", text: "\u001b[201~\u009b201~\u0003a\tb\r\nc\u007f" }),
    available: () => isShown,
    onError: () => {},
  });
  await menu.open();
  const late = menu.open();
  menu.invalidate();
  await late;
  const hidden = menu.open();
  isShown = false;
  await hidden;
  expect(pasted).toEqual(["[201~201~a\tb\r\nc"]);
});
