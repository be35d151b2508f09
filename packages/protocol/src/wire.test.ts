import { expect, test } from "vitest";
import {
  createSseFrameSplitter,
  decodeDirectoryHeader,
  encodeDirectoryHeader,
  readFrameData,
  utf8Length,
} from "./wire";

test.each([
  ["/home/u/my project", "/home/u/my project"],
  ["/home/项目", "%2Fhome%2F%E9%A1%B9%E7%9B%AE"],
  ["/home/a\nb", "%2Fhome%2Fa%0Ab"],
  ["/home/a ", "%2Fhome%2Fa%20"],
  ["C:\\Work\\100%", "C:\\Work\\100%"],
])("a directory survives its header: %j", (directory, header) => {
  expect(encodeDirectoryHeader(directory)).toBe(header);
  expect(new Headers({ "x-orvane-directory": header }).get("x-orvane-directory")).toBe(header);
  expect(decodeDirectoryHeader(header)).toBe(directory);
});

const STREAM =
  'data: {"a":"你好 😀"}\n\ndata: one\ndata: two\r\n\r\n: comment\n\r\ndata: \rlast\r\n\ndata: unfinished\n';
const FRAMES = ['data: {"a":"你好 😀"}', "data: one\ndata: two", ": comment", "data: \rlast"];

test("frames come out the same wherever the stream is cut", () => {
  const bytes = new TextEncoder().encode(STREAM);
  for (let first = 0; first <= bytes.length; first += 1) {
    for (const size of [1, 2, 3, bytes.length]) {
      const splitter = createSseFrameSplitter();
      const decoder = new TextDecoder();
      const frames: string[] = [];
      const push = (piece: Uint8Array) =>
        splitter.push(decoder.decode(piece, { stream: true }), (frame) => frames.push(frame));
      push(bytes.subarray(0, first));
      for (let at = first; at < bytes.length; at += size) push(bytes.subarray(at, at + size));
      expect(frames, `cut at ${first}, then every ${size}`).toEqual(FRAMES);
    }
  }
});

test("a frame above the limit is skipped with its size, and the next one arrives", () => {
  const frames: string[] = [];
  const skipped: number[] = [];
  const splitter = createSseFrameSplitter(10, (bytes) => skipped.push(bytes));
  for (const piece of ["0123456789\n\n", "012345678", "é😀x", "\n", "\nnext\n\n"]) {
    splitter.push(piece, (frame) => frames.push(frame));
  }
  expect(frames).toEqual(["0123456789", "next"]);
  expect(skipped).toEqual([9 + 2 + 4 + 1]);
});

test("data lines are joined as the caller says", () => {
  const frame = 'event: x\r\ndata: {"a":\r\nid: 1\r\ndata:1}  ';
  expect(readFrameData(frame, "")).toBe('{"a":1}');
  expect(readFrameData(frame, "\n")).toBe('{"a":\n1}');
});

test("UTF-8 length is that of the encoder", () => {
  for (const text of ["", "abc", "é", "你", "😀😀", "a\ud83d", "\ude00\ud83dx"]) {
    expect(utf8Length(text)).toBe(new TextEncoder().encode(text).length);
  }
});

test("the engine's limit is 33,554,432 bytes", () => {
  const lengths: number[] = [];
  const skipped: number[] = [];
  const splitter = createSseFrameSplitter(undefined, (bytes) => skipped.push(bytes));
  const largest = "x".repeat(33_554_432);
  for (const piece of [largest, "\n", "\n", largest, "x\n\nnext\n\n"]) {
    splitter.push(piece, (frame) => lengths.push(frame.length));
  }
  expect([lengths, skipped]).toEqual([[33_554_432, 4], [33_554_433]]);
});
