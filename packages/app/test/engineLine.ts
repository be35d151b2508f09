import { connect, createServer, type Socket } from "node:net";

export const STREAM_REQUEST = /^GET \/global\/event/;

/** A line to the engine on which a test decides when and in what pieces answers arrive, and cuts the event stream. */
export interface EngineLine {
  /** Stands for the engine's address. */
  readonly url: string;
  /** How many event streams are open. */
  readonly streams: number;
  /** Ends the streams at once, or after this share of the next piece that the engine sends. */
  cut(share?: number): void;
  /** While true, no new stream comes about. */
  refuse(isRefusing: boolean): void;
  /** From now on keeps back what the engine answers to the request that begins so. One request at a time. */
  hold(request: RegExp): HeldAnswer;
  /** Writes into the streams, while they are quiet, what the engine itself would never send. */
  inject(text: string): void;
  close(): void;
}

interface HeldAnswer {
  /** What is kept back, with one character for each byte. */
  readonly waiting: string;
  /** Lets so many bytes through, in one piece. */
  pass(bytes: number): void;
  /** Lets the rest through, in one piece, and all that follows. */
  release(): void;
}

export async function openEngineLine(engineUrl: string): Promise<EngineLine> {
  const sockets = new Set<Socket>();
  const streams = new Set<Socket>();
  let isRefusing = false;
  let cutShare: number | undefined;
  let held: { readonly request: RegExp; waiting: string; page?: Socket } | undefined;

  const server = createServer({ noDelay: true }, (page) => {
    const engine = connect({ host: "127.0.0.1", port: Number(new URL(engineUrl).port), noDelay: true });
    let request = "";
    sockets.add(page);
    page.on("data", (bytes) => {
      request = bytes.toString("latin1");
      if (isRefusing && STREAM_REQUEST.test(request)) page.destroy();
      else engine.write(bytes);
    });
    engine.on("data", (bytes) => {
      if (held?.request.test(request)) {
        held.page = page;
        held.waiting += bytes.toString("latin1");
        return;
      }
      if (cutShare === undefined || !streams.has(page)) {
        if (STREAM_REQUEST.test(request)) streams.add(page);
        page.write(bytes);
        return;
      }
      page.write(bytes.subarray(0, Math.floor(bytes.length * cutShare)));
      engine.destroy();
    });
    // Ignored here: the page and the engine notice a failure at their own ends.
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
    hold(request) {
      const answer: NonNullable<typeof held> = { request, waiting: "" };
      held = answer;
      function pass(bytes: number): void {
        answer.page?.write(answer.waiting.slice(0, bytes), "latin1");
        answer.waiting = answer.waiting.slice(bytes);
      }
      return {
        get waiting() {
          return answer.waiting;
        },
        pass,
        release() {
          held = undefined;
          pass(answer.waiting.length);
        },
      };
    },
    inject(text) {
      // The stream's body is sent in chunks, each behind its length.
      for (const stream of streams) stream.write(`${Buffer.byteLength(text).toString(16)}\r\n${text}\r\n`);
    },
    close() {
      for (const socket of sockets) socket.destroy();
      server.close();
    },
  };
}
