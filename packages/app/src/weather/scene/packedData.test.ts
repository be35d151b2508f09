import { expect, test } from "vitest";
import { unpackWeatherData } from "./packedData";

const base64 = (...bytes: number[]) => btoa(String.fromCharCode(...bytes));
const codes = (text: string) => [...text].map((character) => character.charCodeAt(0));

/** A container of literals alone. */
function pack(header: string, stride = 0, tail: number[] = []) {
  const bytes = [header.length, 0, 0, 0, stride, ...codes(header), ...tail];
  const runs: number[] = [];
  for (let at = 0; at < bytes.length; at += 128) {
    const run = bytes.slice(at, at + 128);
    runs.push(run.length - 1, ...run);
  }
  return { text: base64(...runs), length: bytes.length };
}

const unpack = ({ text, length }: { text: string; length: number }) => unpackWeatherData(text, length);

test("reads the header, its slices and the filtered tail", () => {
  expect(unpack(pack('{"a":[1,{"$bytes":[0,8,false]}]}', 4, [10, 20, 30, 40, 1, 1, 1, 1]))).toEqual({
    a: [1, [10, 20, 30, 40, 11, 21, 31, 41]],
  });
  expect(unpack(pack('{"$bytes":[3,2,true]}', 0, [1, 2, 3, 4, 5]))).toBe(base64(4, 5));
});

test("a match may repeat what it is writing", () => {
  // A header of 12 bytes: a quote, an x, ten more of it, and the closing quote are 13.
  const start = [13, 0, 0, 0, 0, ...codes('"x')];
  const text = base64(start.length - 1, ...start, 128 + 10 - 3, 1, 0, 0, ...codes('"'));
  expect(unpackWeatherData(text, 18)).toBe("x".repeat(11));
});

test.each<[string, string, number]>([
  ["Invalid weather data length", base64(0, 0), 4],
  ["Invalid weather data length", base64(0, 0), 4_194_305],
  ["Invalid weather data length", base64(0, 0), 5.5],
  ["Truncated weather literals", base64(4, 1, 2), 5],
  ["Truncated weather literals", base64(5, 1, 2, 3, 4, 5, 6), 5],
  ["Truncated weather match", base64(255, 1), 5],
  ["Truncated weather offset", base64(0, 1, 128, 1), 5],
  ["Invalid weather match", base64(0, 1, 128, 0, 0), 5],
  ["Invalid weather match", base64(0, 1, 128, 2, 0), 5],
  ["Incomplete weather data", base64(3, 0, 0, 0, 0), 5],
  ["Invalid weather container", base64(4, 0, 0, 0, 0, 2), 5],
  ["Invalid weather container", base64(4, 9, 0, 0, 0, 0), 5],
])("refuses with %s", (message, text, length) => {
  expect(() => unpackWeatherData(text, length)).toThrow(message);
});

test.each([
  ["Invalid weather byte table", '{"$bytes":[0,2]}'],
  ["Invalid weather byte range", '{"$bytes":[0,2,"yes"]}'],
  ["Invalid weather byte range", '{"$bytes":[1,2,true]}'],
  ["Invalid weather byte range", '{"$bytes":[-1,2,true]}'],
])("refuses a slice with %s", (message, header) => {
  expect(() => unpack(pack(header, 0, [1, 2]))).toThrow(message);
});
