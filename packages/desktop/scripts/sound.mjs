// Writes the sound of a finished task, as macOS plays it with a notification: two soft tones, one after the other.
//   node packages/desktop/scripts/sound.mjs
import { writeFileSync } from "node:fs";
import { join } from "node:path";

const RATE = 22_050;
const SECONDS = 0.45;
/** A fifth upwards. The second tone begins while the first fades. */
const TONES = [
  { start: 0, hertz: 587.33 },
  { start: 0.11, hertz: 880 },
];

function levelAt(time) {
  let level = 0;
  for (const { start, hertz } of TONES) {
    const age = time - start;
    if (age < 0) continue;
    const envelope = Math.min(1, age / 0.008) * Math.exp(-age * 11);
    level += envelope * (Math.sin(2 * Math.PI * hertz * age) + 0.2 * Math.sin(4 * Math.PI * hertz * age));
  }
  const fade = Math.min(1, (SECONDS - time) / 0.05);
  return 0.28 * level * fade;
}

const frames = Math.round(RATE * SECONDS);
const samples = Buffer.alloc(frames * 2);
for (let frame = 0; frame < frames; frame += 1)
  samples.writeInt16BE(Math.round(levelAt(frame / RATE) * 32767), frame * 2);

const chunk = (name, body) => {
  const head = Buffer.alloc(8);
  head.write(name, "latin1");
  head.writeUInt32BE(body.length, 4);
  return Buffer.concat([head, body]);
};
const common = Buffer.alloc(18);
common.writeUInt16BE(1, 0); // channels
common.writeUInt32BE(frames, 2);
common.writeUInt16BE(16, 6); // bits
// The rate as an 80-bit float: an exponent, then the mantissa with its leading one.
const exponent = Math.floor(Math.log2(RATE));
common.writeUInt16BE(16_383 + exponent, 8);
common.writeUInt32BE(RATE * 2 ** (31 - exponent), 10);

const form = Buffer.concat([
  Buffer.from("AIFF", "latin1"),
  chunk("COMM", common),
  chunk("SSND", Buffer.concat([Buffer.alloc(8), samples])),
]);
writeFileSync(join(import.meta.dirname, "..", "build", "task-complete.aiff"), chunk("FORM", form));
