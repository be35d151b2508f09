// Writes the packed data that src/weather/scene/packedData.ts reads: its length in six digits, then a JSON header and a
// delta-filtered tail of bytes, compressed with back references.
const LONGEST_MATCH = 130 + 65_535;
const WINDOW = 65_535;
const TRIES = 48;

/** Bytes to go into the tail; `asBase64` gives the reader a text instead of a list of numbers. */
export const packedBytes = (bytes, asBase64) => ({ bytes: Buffer.from(bytes), asBase64 });

export function packWeatherData(value, stride) {
  const slices = [];
  const offsets = new Map();
  let length = 0;
  const header = Buffer.from(
    JSON.stringify(value, (_key, entry) => {
      // A Buffer inside has become JSON before it gets here, so look at the wrapper's own field.
      if (!entry || typeof entry !== "object" || !("asBase64" in entry)) return entry;
      const bytes = Buffer.from(entry.bytes.data ?? entry.bytes);
      const name = bytes.toString("latin1");
      let offset = offsets.get(name);
      if (offset === undefined) {
        offset = length;
        offsets.set(name, offset);
        slices.push(bytes);
        length += bytes.length;
      }
      return { $bytes: [offset, bytes.length, entry.asBase64] };
    }),
  );
  const tail = Buffer.concat(slices);
  const filtered = Buffer.from(tail);
  if (stride > 0) for (let at = stride; at < tail.length; at += 1) filtered[at] = (tail[at] - tail[at - stride]) & 255;
  const start = Buffer.alloc(5);
  start.writeUInt32LE(header.length);
  start[4] = stride;
  const plain = Buffer.concat([start, header, filtered]);
  return Buffer.concat([Buffer.from(String(plain.length).padStart(6, "0")), compress(plain)]);
}

function compress(input) {
  const output = [];
  const newest = new Map();
  const older = new Int32Array(input.length).fill(-1);
  let literalFrom = 0;
  const flushLiterals = (end) => {
    for (let from = literalFrom; from < end; from += 128) {
      const run = input.subarray(from, Math.min(end, from + 128));
      output.push(run.length - 1, ...run);
    }
  };
  const remember = (at) => {
    if (at + 2 >= input.length) return;
    const key = (input[at] << 16) | (input[at + 1] << 8) | input[at + 2];
    older[at] = newest.get(key) ?? -1;
    newest.set(key, at);
  };
  let at = 0;
  while (at < input.length) {
    remember(at);
    let best = 0;
    let offset = 0;
    let candidate = older[at];
    for (let tries = 0; tries < TRIES && candidate >= 0 && at - candidate <= WINDOW; tries += 1) {
      let size = 0;
      while (size < LONGEST_MATCH && at + size < input.length && input[candidate + size] === input[at + size])
        size += 1;
      if (size > best) [best, offset] = [size, at - candidate];
      candidate = older[candidate];
    }
    if (best < 4) {
      at += 1;
      continue;
    }
    flushLiterals(at);
    if (best <= 129) output.push(128 + best - 3);
    else output.push(255, (best - 130) & 255, (best - 130) >> 8);
    output.push(offset & 255, offset >> 8);
    for (let next = at + 1; next < at + best; next += 1) remember(next);
    at += best;
    literalFrom = at;
  }
  flushLiterals(at);
  return Buffer.from(output);
}
