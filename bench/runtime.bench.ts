/** The road of an event from the engine to the store, a long stream, and a long conversation. In a real page. */
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type Server, type ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";
import { type StandIn, startEngine } from "../packages/engine/test/standin";
import { findBrowser } from "../scripts/browser.mjs";
import type { measures as pageMeasures } from "./runtimePage";

export interface BenchRow {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly limit?: number;
  readonly ok?: boolean;
}

declare global {
  var measures: typeof pageMeasures;
}

const RECORDED_EVENTS = 50_000;
const EVENTS_PER_SECOND = 2000;
const STREAM_SECONDS = 30;
/** Until the code has run a while, the heap grows by itself. */
const WARM_UP_SECONDS = 3;
const LONG_SESSION_MESSAGES = 10_000;
const TICK_MS = 10;
const MB = 1024 * 1024;

function row(name: string, value: number, unit: string, limit?: number): BenchRow {
  const rounded = Math.round(value * 100) / 100;
  return limit === undefined
    ? { name, value: rounded, unit }
    : { name, value: rounded, unit, limit, ok: value <= limit };
}

const average = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

async function bundlePage(): Promise<string> {
  const bundle = await build({
    entryPoints: [fileURLToPath(new URL("./runtimePage.ts", import.meta.url))],
    bundle: true,
    write: false,
    format: "iife",
    target: "es2023",
    minify: true,
    define: { "process.env.NODE_ENV": '"production"' },
  });
  return bundle.outputFiles[0]?.text ?? "";
}

/** Serves the page, and an event stream that only this bench fills; the engine answers everything else. */
async function startFront(engine: StandIn, script: string) {
  const streams = new Set<ServerResponse>();
  const server: Server = createServer(async (request, response) => {
    const path = request.url ?? "/";
    if (path === "/page") {
      response.setHeader("content-type", "text/html").end(`<!doctype html><script>${script}</script>`);
      return;
    }
    if (path === "/global/event") {
      response.writeHead(200, { "content-type": "text/event-stream" }).write(": hello\n\n");
      streams.add(response);
      response.on("close", () => streams.delete(response));
      return;
    }
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const headers = Object.fromEntries(
      Object.entries(request.headers).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
    );
    for (const name of ["host", "origin", "connection", "content-length"]) delete headers[name];
    const answer = await fetch(engine.url + path, {
      method: request.method ?? "GET",
      headers,
      ...(chunks.length > 0 && { body: Buffer.concat(chunks) }),
    });
    response.writeHead(answer.status, { "content-type": answer.headers.get("content-type") ?? "application/json" });
    response.end(Buffer.from(await answer.arrayBuffer()));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  const port = typeof address === "object" ? address?.port : undefined;
  return {
    url: `http://127.0.0.1:${port}`,
    send(text: string) {
      for (const stream of streams) stream.write(text);
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

async function heapMegabytes(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return usedSize / MB;
}

/** Sends what a busy engine sends: streamed text in several messages, tools, statuses. */
async function streamEvents(
  send: (text: string) => void,
  directory: string,
  sessionID: string,
  seconds: number,
): Promise<void> {
  const startedAt = performance.now();
  let sent = 0;
  let text = "";
  const total = EVENTS_PER_SECOND * seconds;
  while (sent < total) {
    const due = Math.min(total, Math.floor(((performance.now() - startedAt) / 1000) * EVENTS_PER_SECOND));
    let frames = "";
    for (; sent < due; sent += 1) {
      const turn = Math.floor(sent / 1000);
      const messageID = `msg_${String(turn).padStart(8, "0")}`;
      const time = { created: Date.now() };
      const part = { id: `prt_${messageID}`, sessionID, messageID, type: "text" };
      const wrap = (type: string, properties: object) => {
        frames += `data: ${JSON.stringify({ directory, payload: { type, properties } })}\n\n`;
      };
      if (sent % 1000 === 0) {
        text = "";
        wrap("message.updated", { info: { id: messageID, sessionID, role: "assistant", parentID: "msg_0", time } });
      } else if (sent % 2 === 0) {
        text += "word ";
        wrap("message.part.updated", { part: { ...part, text }, delta: "word " });
      } else wrap("session.progress", { sessionID, phase: "working", label: `${sent}` });
    }
    if (frames) send(frames);
    await sleep(TICK_MS);
  }
}

export async function run(): Promise<BenchRow[]> {
  const directory = await mkdtemp(join(tmpdir(), "ostrel-bench-"));
  const engine = await startEngine();
  let browser: Browser | undefined;
  let front: Awaited<ReturnType<typeof startFront>> | undefined;
  try {
    front = await startFront(engine, await bundlePage());
    const { url } = front;
    const { password } = engine;
    const opened = await chromium.launch({ executablePath: findBrowser() ?? "chromium" });
    browser = opened;
    const openPage = async () => {
      const page = await opened.newPage();
      await page.goto(`${url}/page`);
      return page;
    };
    const create = async () => (await engine.request<{ id: string }>("POST", "/session", { directory, body: {} })).id;

    const replayed = await (await openPage()).evaluate(
      (input) => measures.replay(input.url, input.password, input.directory, input.id, input.count),
      { url, password, directory, id: await create(), count: RECORDED_EVENTS },
    );

    const page = await openPage();
    const open = async (id: string) => {
      const input = { url, password, directory, id };
      await page.evaluate((given) => measures.open(given.url, given.password, given.directory, given.id), input);
      return id;
    };
    await streamEvents(front.send, directory, await open(await create()), WARM_UP_SECONDS);
    const id = await open(await create());
    const before = await heapMegabytes(page);
    await streamEvents(front.send, directory, id, STREAM_SECONDS);
    await sleep(500);
    const longTasks = await page.evaluate(() => measures.longTasks());
    const text = await page.evaluate((input) => measures.heldText(input.directory, input.id), { directory, id });
    const growth = (await heapMegabytes(page)) - text / MB;

    const long = await engine.seed(directory, LONG_SESSION_MESSAGES);
    const paged = await (await openPage()).evaluate(
      (input) => measures.pageBack(input.url, input.password, input.directory, input.id),
      { url, password, directory, id: long.id },
    );
    const tenth = Math.max(1, Math.floor(paged.pages.length / 10));

    return [
      row(`${RECORDED_EVENTS} events: parsing alone`, replayed.parseMs, "ms"),
      row(`${RECORDED_EVENTS} events: into the store`, replayed.pathMs, "ms"),
      row("into the store, against parsing", replayed.pathMs / replayed.parseMs, "times", 3),
      row(`longest task at ${EVENTS_PER_SECOND} events a second`, Math.max(0, ...longTasks), "ms", 50),
      row("heap before it", before, "MB"),
      row("heap after it, without its text, against before", growth / before, "times", 1.1),
      row(`messages paged back`, paged.loaded, "messages"),
      row(
        "a page at the beginning, against one at the end",
        average(paged.pages.slice(-tenth)) / average(paged.pages.slice(0, tenth)),
        "times",
        1.5,
      ),
    ];
  } finally {
    await browser?.close();
    front?.close();
    await engine.stop();
    await rm(directory, { recursive: true, force: true });
  }
}
