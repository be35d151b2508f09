import { translate } from "../../i18n/translate";

const TERMINAL_OUTPUT_CAPACITY = 2 * 1024 * 1024;
const TERMINAL_DRAIN_BYTES = 64 * 1024;
const LINE_FEED = 10;

export interface AppendResult {
  readonly bufferedBytes: number;
  readonly droppedBytes: number;
  readonly truncated: boolean;
}

const encoder = new TextEncoder();

function toBytes(data: string | ArrayBuffer | ArrayBufferView): Uint8Array {
  if (typeof data === "string") return encoder.encode(data);
  if (data instanceof ArrayBuffer) return new Uint8Array(data.slice(0));
  return new Uint8Array(data.buffer, data.byteOffset, data.byteLength).slice();
}

function encodeNotice(): Uint8Array {
  return encoder.encode(`\r\n\u001b[0m[${translate("wb.terminal.truncated")}]\r\n`);
}

/**
 * Output that waits to be drawn. When there is too much of it, the oldest is dropped, and a notice says so once. What
 * is left begins with a whole line.
 */
export class TerminalOutputBuffer {
  readonly #capacity: number;
  #chunks: Uint8Array[] = [];
  #byteLength = 0;
  /** Waits to be drawn before the rest. */
  #notice: Uint8Array | undefined;
  #noticeState: "none" | "pending" | "delivered" = "none";

  constructor(capacity = TERMINAL_OUTPUT_CAPACITY) {
    if (!Number.isSafeInteger(capacity) || capacity < 0) {
      throw new RangeError("terminal output capacity must be a non-negative safe integer");
    }
    this.#capacity = capacity;
  }

  get byteLength(): number {
    return this.#byteLength;
  }

  get empty(): boolean {
    return this.#byteLength === 0 && this.#noticeState !== "pending";
  }

  append(data: string | ArrayBuffer | ArrayBufferView): AppendResult {
    const chunk = toBytes(data);
    if (chunk.byteLength > 0) this.#chunks.push(chunk);
    this.#byteLength += chunk.byteLength;
    let droppedBytes = Math.max(0, this.#byteLength - this.#capacity);
    if (droppedBytes > 0) {
      this.#take(droppedBytes);
      const first = this.#chunks[0];
      const lineEnd = first?.indexOf(LINE_FEED) ?? -1;
      if (first && lineEnd >= 0 && lineEnd < first.byteLength - 1) {
        this.#take(lineEnd + 1);
        droppedBytes += lineEnd + 1;
      }
      // A copy: a view would keep the dropped part in memory.
      if (this.#chunks[0]) this.#chunks[0] = this.#chunks[0].slice();
      if (this.#noticeState === "none") this.#noticeState = "pending";
    }
    return { bufferedBytes: this.#byteLength, droppedBytes, truncated: droppedBytes > 0 };
  }

  /** The next bytes to draw; nothing when there are none. */
  shift(maxBytes = TERMINAL_DRAIN_BYTES): Uint8Array | undefined {
    if (!Number.isSafeInteger(maxBytes) || maxBytes <= 0) {
      throw new RangeError("terminal output drain size must be a positive safe integer");
    }
    const pieces: Uint8Array[] = [];
    let room = maxBytes;
    if (this.#noticeState === "pending") {
      this.#notice ??= encodeNotice();
      const piece = this.#notice.subarray(0, room);
      pieces.push(piece);
      room -= piece.byteLength;
      this.#notice = this.#notice.subarray(piece.byteLength);
      if (this.#notice.byteLength === 0) this.#noticeState = "delivered";
    }
    pieces.push(...this.#take(room));
    const [only] = pieces;
    if (pieces.length <= 1) return only;
    const joined = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.byteLength, 0));
    let offset = 0;
    for (const piece of pieces) {
      joined.set(piece, offset);
      offset += piece.byteLength;
    }
    return joined;
  }

  clear(): void {
    this.#chunks = [];
    this.#byteLength = 0;
    this.#notice = undefined;
    this.#noticeState = "none";
  }

  /** Removes bytes from the front. */
  #take(bytes: number): Uint8Array[] {
    const taken: Uint8Array[] = [];
    let left = Math.min(bytes, this.#byteLength);
    this.#byteLength -= left;
    while (left > 0) {
      const first = this.#chunks[0];
      if (!first) break;
      const piece = first.subarray(0, left);
      taken.push(piece);
      left -= piece.byteLength;
      if (piece.byteLength === first.byteLength) this.#chunks.shift();
      else this.#chunks[0] = first.subarray(piece.byteLength);
    }
    return taken;
  }
}
