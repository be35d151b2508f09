import { isCount } from "@ostrel/protocol/records";

const LARGEST_BYTES = 4 * 1024 * 1024;
const CONTAINER_HEAD_BYTES = 5;
const DELTA_STRIDES: readonly (number | undefined)[] = [0, 1, 4];

/** Reads a file of `scripts/weather/pack.mjs`, given as its data URL. Its first six digits are the length of the data. */
export function readWeatherData(url: string): unknown {
  const base64 = url.slice(url.indexOf(",") + 1);
  // Six bytes are eight characters of base64.
  return unpackWeatherData(base64.slice(8), Number(atob(base64.slice(0, 8))));
}

/**
 * The data are compressed bytes that hold a JSON header and a delta-filtered tail. Each `$bytes` in the header becomes its
 * slice of the tail.
 */
export function unpackWeatherData(text: string, length: number): unknown {
  if (!Number.isInteger(length) || length < CONTAINER_HEAD_BYTES || length > LARGEST_BYTES) {
    throw new Error("Invalid weather data length");
  }
  const bytes = decompress(bytesOfBase64(text), length);
  const headerEnd = CONTAINER_HEAD_BYTES + new DataView(bytes.buffer).getUint32(0, true);
  const stride = bytes[4] ?? 0;
  if (headerEnd > length || !DELTA_STRIDES.includes(stride)) throw new Error("Invalid weather container");
  const tail = bytes.subarray(headerEnd);
  if (stride > 0) {
    for (let at = stride; at < tail.length; at += 1) tail[at] = (tail[at] ?? 0) + (tail[at - stride] ?? 0);
  }
  const header = new TextDecoder().decode(bytes.subarray(CONTAINER_HEAD_BYTES, headerEnd));
  return JSON.parse(header, (_key, value: unknown) =>
    typeof value === "object" && value !== null && "$bytes" in value ? sliceOf(tail, value.$bytes) : value,
  );
}

function bytesOfBase64(text: string): Uint8Array {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

function decompress(input: Uint8Array, length: number): Uint8Array {
  const output = new Uint8Array(length);
  let from = 0;
  let to = 0;
  const readUint16 = (problem: string) => {
    const low = input[from];
    const high = input[from + 1];
    if (low === undefined || high === undefined) throw new Error(problem);
    from += 2;
    return low | (high << 8);
  };
  while (from < input.length) {
    const control = input[from] ?? 0;
    from += 1;
    if (control < 128) {
      const run = control + 1;
      if (from + run > input.length || to + run > length) throw new Error("Truncated weather literals");
      output.set(input.subarray(from, from + run), to);
      from += run;
      to += run;
      continue;
    }
    const size = control === 255 ? 130 + readUint16("Truncated weather match") : control - 128 + 3;
    const offset = readUint16("Truncated weather offset");
    if (offset === 0 || offset > to || to + size > length) throw new Error("Invalid weather match");
    // Byte by byte: a match may reach into what it is just writing, and so repeat it.
    for (let left = size; left > 0; left -= 1, to += 1) output[to] = output[to - offset] ?? 0;
  }
  if (to < length) throw new Error("Incomplete weather data");
  return output;
}

function sliceOf(tail: Uint8Array, range: unknown): number[] | string {
  if (!Array.isArray(range) || range.length !== 3) throw new Error("Invalid weather byte table");
  const [offset, length, asBase64]: unknown[] = range;
  if (!isCount(offset) || !isCount(length) || offset + length > tail.length || typeof asBase64 !== "boolean") {
    throw new Error("Invalid weather byte range");
  }
  const slice = tail.subarray(offset, offset + length);
  if (!asBase64) return [...slice];
  // In pieces: a call takes only so many arguments.
  let text = "";
  for (let at = 0; at < slice.length; at += 8192) text += String.fromCharCode(...slice.subarray(at, at + 8192));
  return btoa(text);
}
