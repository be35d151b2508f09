import { abortableWait, systemTimers, type Timers } from "@ostrel/protocol/async";
import type { EngineEvent } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { createSseFrameSplitter, readFrameData, SSE_MAX_FRAME_BYTES } from "@ostrel/protocol/wire";
import { parseRecords } from "../../util/engineRecords";
import type { EngineTransport } from "./transport";

const SSE_RETRY_BASE_MS = 250;
const SSE_RETRY_MAX_MS = 30_000;
/** About twenty usual events: they take less than `MAX_STRETCH_MS`. */
const SLICE_BYTES = 8 * 1024;
/** Part of an event with a picture: it makes one slice, as far as it has come. */
const LONG_LINE_BYTES = 32 * 1024;
const PIECE_BYTES = 512;
const MAX_STRETCH_MS = 8;
const BYTES_PER_MB = 1024 * 1024;
const LINE_FEED = 10;

/** "connecting" until the first connection stands, "reconnecting" whenever a later one is gone. */
export type EngineStreamState = "connecting" | "connected" | "reconnecting";

export interface EventStreamOptions {
  /** Looks at a frame's text before it is parsed; false drops it. */
  readonly acceptsRawEvent?: (data: string) => boolean;
  readonly onEvent: (event: EngineEvent) => void;
  readonly onState?: (state: EngineStreamState) => void;
  readonly timers?: Timers;
}

/** Follows the engine's one event stream, through every loss of the connection, until it is closed. */
export function openGlobalEventStream(transport: EngineTransport, options: EventStreamOptions): { close(): void } {
  const { acceptsRawEvent, onEvent, onState, timers = systemTimers } = options;
  const controller = new AbortController();
  const { signal } = controller;
  let wasConnected = false;

  function handleFrame(frame: string): void {
    const data = readFrameData(frame, "");
    if (data === "" || signal.aborted) return;
    try {
      if (acceptsRawEvent?.(data) === false) return;
      const event = parseRecords(data);
      if (isEngineEvent(event)) onEvent(event);
    } catch {
      // A broken frame costs that one event, not the connection.
    }
  }

  /** Reads until the connection ends; tells through `onData` that something came. */
  async function connect(onData: () => void): Promise<void> {
    const splitter = createSseFrameSplitter(SSE_MAX_FRAME_BYTES, warnOfSkippedFrame);
    const response = await transport.fetch(`${transport.baseUrl}/global/event`, { signal });
    if (!response.ok || !response.body) throw new Error(`SSE ${response.status}`);
    signal.throwIfAborted();
    wasConnected = true;
    onState?.("connected");
    const decoder = new TextDecoder();
    const reader = response.body.getReader();
    let workedMs = 0;
    while (true) {
      const { done, value } = await reader.read();
      if (done || signal.aborted) return;
      onData();
      for (let at = 0, end = 0; at < value.length; at = end) {
        if (workedMs >= MAX_STRETCH_MS) {
          // Many events have piled up: the window draws and takes keys between two tasks. A timer wouldn't do, which a
          // hidden page gets only once a second.
          await globalThis.scheduler?.postTask(() => {});
          workedMs = 0;
        }
        const started = performance.now();
        const lineEnd = value.indexOf(LINE_FEED, at);
        const lineBytes = (lineEnd < 0 ? value.length : lineEnd) - at;
        end = at + (lineBytes > LONG_LINE_BYTES ? lineBytes : SLICE_BYTES);
        splitter.push(decodeSlice(decoder, value.subarray(at, end)), handleFrame);
        workedMs += performance.now() - started;
      }
    }
  }

  async function follow(): Promise<void> {
    if (signal.aborted) return;
    onState?.("connecting");
    let attempt = 0;
    while (!signal.aborted) {
      let hasData = false;
      try {
        await connect(() => {
          hasData = true;
        });
      } catch (error) {
        if (signal.aborted) return;
        console.warn("[sse] global event stream failed; reconnecting", error);
      }
      if (signal.aborted) return;
      const delay = Math.min(SSE_RETRY_BASE_MS * 2 ** Math.min(attempt, 20), SSE_RETRY_MAX_MS);
      attempt = hasData ? 0 : attempt + 1;
      onState?.(wasConnected ? "reconnecting" : "connecting");
      try {
        await abortableWait(delay, signal, timers);
      } catch {
        // The stream was closed during the wait.
        return;
      }
    }
  }

  // Nothing is reported before the caller has the stream.
  void Promise.resolve().then(follow);
  return { close: () => controller.abort(new DOMException("Event stream closed", "AbortError")) };
}

/**
 * Decodes in short pieces and joins them. The browser keeps longer decoded texts outside the script's heap: in a flood
 * of events it frees hundreds of them at once, and the window stands still for up to a tenth of a second. Only a long
 * line is decoded at once: a picture would have ten thousand pieces.
 */
function decodeSlice(decoder: TextDecoder, bytes: Uint8Array): string {
  const pieceBytes = bytes.length > SLICE_BYTES ? bytes.length : PIECE_BYTES;
  let text = "";
  for (let at = 0; at < bytes.length; at += pieceBytes) {
    text += decoder.decode(bytes.subarray(at, at + pieceBytes), { stream: true });
  }
  return text;
}

function isEngineEvent(value: unknown): value is EngineEvent {
  return isPlainRecord(value) && isPlainRecord(value["payload"]) && typeof value["payload"]["type"] === "string";
}

function warnOfSkippedFrame(bytes: number): void {
  const size = (bytes / BYTES_PER_MB).toFixed(1);
  console.warn(`[sse] skipped one ${size} MB event frame above the ${SSE_MAX_FRAME_BYTES / BYTES_PER_MB} MB limit`);
}
