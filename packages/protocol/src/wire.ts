/**
 * A workspace directory as value of the header `x-orvane-directory`: as it is when it is printable ASCII, else encoded
 * whole. A header can't hold the line break that a folder's name may hold, and loses a blank at its end.
 */
export function encodeDirectoryHeader(directory: string): string {
  return /[^\u0020-\u007e]| $/.test(directory) ? encodeURIComponent(directory) : directory;
}

/** The directory of a header value. Only an encoded one holds no separator at all. */
export function decodeDirectoryHeader(value: string): string {
  if (/[/\\:]/.test(value)) return value;
  try {
    return decodeURIComponent(value);
  } catch {
    // Never encoded: a relative path with a percent sign of its own.
    return value;
  }
}

/** Largest frame that is delivered: 32 MiB. */
export const SSE_MAX_FRAME_BYTES = 33_554_432;

export interface SseFrameSplitter {
  /** Takes the next decoded piece and calls back for every frame that is complete now, in order. */
  push(text: string, onFrame: (frame: string) => void): void;
}

/** Most bytes that one unit of a text takes in UTF-8. */
const MAX_BYTES_PER_UNIT = 3;
const CR = 13;
const LF = 10;

/** Splits the text of an event stream into frames, wherever the pieces were cut. */
export function createSseFrameSplitter(
  maxFrameBytes: number = SSE_MAX_FRAME_BYTES,
  onSkip?: (bytes: number) => void,
): SseFrameSplitter {
  let carried = "";
  let pieces: string[] = [];
  let units = 0;
  /** Counted only once the frame may be too large: counting takes longer than all else here. */
  let bytes: number | undefined;
  let skipping = false;

  function add(text: string): void {
    if (text === "") return;
    units += text.length;
    if (!skipping) pieces.push(text);
    if (units * MAX_BYTES_PER_UNIT <= maxFrameBytes) return;
    bytes = bytes === undefined ? pieces.reduce((sum, piece) => sum + utf8Length(piece), 0) : bytes + utf8Length(text);
    if (bytes <= maxFrameBytes) return;
    skipping = true;
    pieces = [];
  }

  function finish(onFrame: (frame: string) => void): void {
    const frame = pieces.join("");
    const skippedBytes = skipping ? bytes : undefined;
    pieces = [];
    units = 0;
    bytes = undefined;
    skipping = false;
    if (skippedBytes === undefined) onFrame(frame);
    else onSkip?.(skippedBytes);
  }

  return {
    push(piece, onFrame) {
      const text = carried + piece;
      let position = 0;
      for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) {
        const next = text.charCodeAt(at + 1) === CR ? at + 2 : at + 1;
        if (text.charCodeAt(next) !== LF) continue;
        const hasReturn = at > position && text.charCodeAt(at - 1) === CR;
        add(text.slice(position, hasReturn ? at - 1 : at));
        position = next + 1;
        at = next;
        finish(onFrame);
      }
      const rest = text.slice(position);
      // What may be the first half of a boundary waits for the next piece.
      carried = /(?:\r\n\r|\r\n|\n\r|\r|\n)$/.exec(rest.slice(-3))?.[0] ?? "";
      add(rest.slice(0, rest.length - carried.length));
    },
  };
}

/** The data lines of a frame, trimmed and joined: with nothing for the engine's stream, with a line feed elsewhere. */
export function readFrameData(frame: string, joiner: "" | "\n"): string {
  // The usual frame is one line, and may be many megabytes long.
  const lines = frame.includes("\n") ? frame.split(/\r?\n/) : [frame];
  return lines
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice("data:".length).trim())
    .join(joiner);
}

/** Bytes of a text in UTF-8; a lone surrogate counts as the three bytes of its replacement. */
export function utf8Length(text: string): number {
  let bytes = text.length;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) continue;
    if (unit < 0x800) bytes += 1;
    else if (unit >= 0xd800 && unit < 0xdc00 && isLowSurrogate(text.charCodeAt(index + 1))) {
      bytes += 2;
      index += 1;
    } else bytes += 2;
  }
  return bytes;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit < 0xe000;
}
