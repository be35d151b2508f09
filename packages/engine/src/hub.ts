import type { ServerResponse } from "node:http";
import type { EngineEventProperties, EngineEventType } from "@ostrel/protocol/engine";

const HEARTBEAT_MS = 10_000;
/** What may wait for one reader: room for the largest frame, far from filling memory. */
const MAX_WAITING_BYTES = 48 * 1024 * 1024;
const MAX_FRAME_BYTES = 32 * 1024 * 1024;

export interface EventHub {
  publish<T extends EngineEventType>(
    directory: string | undefined,
    type: T,
    properties: EngineEventProperties[T],
  ): void;
  /** Any event, known or not. */
  send(directory: string | undefined, type: string, properties: object): void;
  /** Sends all following events to this response, until it closes or falls too far behind. */
  attach(response: ServerResponse): void;
  close(): void;
}

/** Sends each event to every reader, written once. A reader that doesn't keep up is cut off and comes back by itself. */
export function createEventHub(): EventHub {
  const readers = new Set<ServerResponse>();

  function write(data: Buffer): void {
    for (const reader of readers) {
      reader.write(data);
      if (reader.writableLength > MAX_WAITING_BYTES) {
        readers.delete(reader);
        reader.destroy();
      }
    }
  }

  const heartbeat = setInterval(() => write(Buffer.from(": alive\n\n")), HEARTBEAT_MS);
  heartbeat.unref();

  function send(directory: string | undefined, type: string, properties: object): void {
    if (readers.size === 0) return;
    // Readers look for directory and type at the head of the frame, so the order of the keys counts.
    const event = { ...(directory === undefined ? {} : { directory }), payload: { type, properties } };
    const frame = Buffer.from(`data: ${JSON.stringify(event)}\n\n`);
    if (frame.length <= MAX_FRAME_BYTES) write(frame);
    else console.error(`Left out an event of ${frame.length} bytes (${type})`);
  }

  return {
    publish: send,
    send,
    attach(response) {
      // With the other answers' "no-store" a browser would join the events that wait, and no test would see a page that
      // reads them too slowly.
      const headers = { "content-type": "text/event-stream", "cache-control": "no-cache", connection: "keep-alive" };
      response.writeHead(200, headers);
      response.write(`data: ${JSON.stringify({ payload: { type: "server.connected", properties: {} } })}\n\n`);
      readers.add(response);
      response.on("close", () => readers.delete(response));
    },
    close() {
      clearInterval(heartbeat);
      for (const reader of readers) reader.end();
      readers.clear();
    },
  };
}
