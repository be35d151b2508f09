import { connect, createServer, type Socket } from "node:net";

/** A line to the engine on which the event stream can be cut, while all other requests go through. */
export interface EngineLine {
  /** Stands for the engine's address. */
  readonly url: string;
  /** How many event streams are open. */
  readonly streams: number;
  /** Ends the streams at once, or after this share of the next piece that the engine sends. */
  cut(share?: number): void;
  /** While true, no new stream comes about. */
  refuse(isRefusing: boolean): void;
  close(): void;
}

export async function openEngineLine(engineUrl: string): Promise<EngineLine> {
  const sockets = new Set<Socket>();
  const streams = new Set<Socket>();
  let isRefusing = false;
  let cutShare: number | undefined;

  const server = createServer({ noDelay: true }, (page) => {
    const engine = connect({ host: "127.0.0.1", port: Number(new URL(engineUrl).port), noDelay: true });
    let asksForStream = false;
    sockets.add(page);
    page.on("data", (bytes) => {
      asksForStream ||= bytes.toString("latin1").startsWith("GET /global/event");
      if (asksForStream && isRefusing) page.destroy();
      else engine.write(bytes);
    });
    engine.on("data", (bytes) => {
      if (cutShare === undefined || !streams.has(page)) {
        if (asksForStream) streams.add(page);
        page.write(bytes);
        return;
      }
      page.write(bytes.subarray(0, Math.floor(bytes.length * cutShare)));
      engine.destroy();
    });
    // Either end tells its own reader what went wrong.
    for (const socket of [page, engine]) socket.on("error", () => {});
    engine.on("close", () => page.destroySoon());
    page.on("close", () => {
      engine.destroy();
      sockets.delete(page);
      if (streams.delete(page)) cutShare = undefined;
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();

  return {
    url: `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`,
    get streams() {
      return streams.size;
    },
    cut(share) {
      cutShare = share;
      if (share === undefined) for (const stream of streams) stream.destroy();
    },
    refuse(next) {
      isRefusing = next;
    },
    close() {
      for (const socket of sockets) socket.destroy();
      server.close();
    },
  };
}
