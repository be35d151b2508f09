import type { Timers } from "@ostrel/protocol/async";

/** One answer of the scripted engine. The first one that fits a request and isn't used up is taken. */
export interface EngineAnswer {
  /** The path; with a query it fits only that query. "*" stands for one segment. */
  readonly get?: string;
  readonly post?: string;
  readonly put?: string;
  readonly patch?: string;
  readonly delete?: string;
  /** By default 200, or 204 without a reply. */
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** Sent as JSON. A function gets the request. */
  readonly reply?: unknown;
  /** Sent as it is, in place of `reply`. */
  readonly text?: string;
  /** Stays open; see `testStream`. */
  readonly stream?: TestStream;
  readonly delayMs?: number;
  /** Given only then; see `testGate`. */
  readonly after?: Promise<unknown>;
  /** The connection breaks: before an answer, or after so many bytes of its body. */
  readonly cut?: "before" | number;
  /** How often this answer is given; by default always. */
  readonly times?: number;
}

interface EngineRequestRecord {
  readonly method: string;
  /** With its query. */
  readonly path: string;
  readonly headers: Readonly<Record<string, string>>;
  /** Parsed, when there was one. */
  readonly body: unknown;
}

export interface TestEngine {
  readonly baseUrl: string;
  readonly timers: Timers;
  fetch(input: string | URL, init?: RequestInit): Promise<Response>;
  wsUrl(path: string): string;
  authedUrl(path: string): string;
  /** What was asked so far, in order. */
  readonly requests: readonly EngineRequestRecord[];
  /** Puts answers before all others. */
  answer(...answers: EngineAnswer[]): void;
}

/** For an answer that comes when the test wants it: `after: gate.opened`, and then `gate.open()`. */
export function testGate(): { readonly opened: Promise<void>; readonly open: () => void } {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

const BASE_URL = "http://127.0.0.1:4177";

/** A transport that answers from a script. What the script doesn't know is answered with 404. */
export function testEngine(script: readonly EngineAnswer[], timers: Timers): TestEngine {
  let answers = script.map((answer) => ({ answer, left: answer.times ?? Number.POSITIVE_INFINITY }));
  const requests: EngineRequestRecord[] = [];
  return {
    baseUrl: BASE_URL,
    timers,
    wsUrl: (path) => BASE_URL.replace("http", "ws") + path,
    authedUrl: (path) => BASE_URL + path,
    requests,
    answer(...added) {
      answers = [...added.map((answer) => ({ answer, left: answer.times ?? Number.POSITIVE_INFINITY })), ...answers];
    },
    async fetch(input, init) {
      const url = new URL(input);
      const request: EngineRequestRecord = {
        method: (init?.method ?? "GET").toUpperCase(),
        path: url.pathname + url.search,
        headers: Object.fromEntries(new Headers(init?.headers)),
        body: typeof init?.body === "string" ? JSON.parse(init.body) : undefined,
      };
      requests.push(request);
      const signal = init?.signal ?? undefined;
      signal?.throwIfAborted();
      const entry = answers.find(({ answer, left }) => left > 0 && fits(answer, request));
      if (!entry) {
        return Response.json({ error: `No answer for ${request.method} ${request.path}` }, { status: 404 });
      }
      entry.left -= 1;
      const { answer } = entry;
      if (answer.delayMs) await delay(answer.delayMs, signal, timers);
      if (answer.after) await answer.after;
      if (answer.cut === "before") throw new TypeError("Failed to fetch");
      return respond(answer, request, signal);
    },
  };
}

function fits(answer: EngineAnswer, request: EngineRequestRecord): boolean {
  const paths: Readonly<Record<string, string | undefined>> = {
    GET: answer.get,
    POST: answer.post,
    PUT: answer.put,
    PATCH: answer.patch,
    DELETE: answer.delete,
  };
  const path = paths[request.method];
  if (path === undefined) return false;
  const asked = path.includes("?") ? request.path : (request.path.split("?")[0] ?? "");
  const segments = asked.split("/");
  const wanted = path.split("/");
  return wanted.length === segments.length && wanted.every((each, at) => each === "*" || each === segments[at]);
}

function delay(delayMs: number, signal: AbortSignal | undefined, timers: Timers): Promise<void> {
  return new Promise((resolve, reject) => {
    const cancel = timers.after(delayMs, resolve);
    signal?.addEventListener("abort", () => {
      cancel();
      reject(signal.reason);
    });
  });
}

function respond(answer: EngineAnswer, request: EngineRequestRecord, signal: AbortSignal | undefined): Response {
  const { stream, cut } = answer;
  const reply = typeof answer.reply === "function" ? answer.reply(request) : answer.reply;
  const text = answer.text ?? (reply === undefined ? undefined : JSON.stringify(reply));
  const status = answer.status ?? (text === undefined && !stream ? 204 : 200);
  const init = { status, headers: { "content-type": "application/json", ...answer.headers } };
  if (stream) return new Response(stream.open(signal), init);
  if (typeof cut !== "number") return new Response(status === 204 ? null : (text ?? ""), init);
  const part = new TextEncoder().encode(text).slice(0, cut);
  const broken = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (controller.desiredSize === 1) controller.enqueue(part);
      controller.error(new TypeError("network error"));
    },
  });
  return new Response(broken, init);
}

/** An answer that stays open, as the engine's event stream does. Each request that gets it is told what is sent next. */
interface TestStream {
  readonly connections: number;
  /** Sends text as it is, or an event as one frame. */
  send(content: string | object): void;
  /** Ends all connections, properly or with an error. */
  end(error?: Error): void;
  open(signal?: AbortSignal): ReadableStream<Uint8Array>;
}

export function testStream(): TestStream {
  const open = new Set<ReadableStreamDefaultController<Uint8Array>>();
  return {
    get connections() {
      return open.size;
    },
    send(content) {
      const text = typeof content === "string" ? content : `data: ${JSON.stringify(content)}\n\n`;
      for (const connection of open) connection.enqueue(new TextEncoder().encode(text));
    },
    end(error) {
      for (const connection of open) {
        if (error) connection.error(error);
        else connection.close();
      }
      open.clear();
    },
    open(signal) {
      let connection: ReadableStreamDefaultController<Uint8Array> | undefined;
      const close = () => connection && open.delete(connection);
      return new ReadableStream<Uint8Array>({
        start(controller) {
          connection = controller;
          open.add(controller);
          signal?.addEventListener("abort", () => {
            if (close()) controller.error(signal.reason);
          });
        },
        cancel() {
          close();
        },
      });
    },
  };
}
