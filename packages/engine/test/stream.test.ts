import { connect } from "node:net";
import type { MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Step } from "../src/steps";
import { type StandIn, startEngine } from "./standin";
import { makeFolder, PATIENCE } from "./workspace";

let engine: StandIn;

beforeAll(async () => {
  engine = await startEngine();
});
afterAll(() => engine.stop());

/** Plays the steps in a session of their own, whose id it gives. */
async function play(steps: Step[]): Promise<string> {
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory: makeFolder(), body: {} });
  await engine.steps(steps, id);
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "x" }] } });
  return id;
}

test("four readers get 5,000 events within a second or so, in order", async () => {
  const readers = await Promise.all(Array.from({ length: 4 }, () => engine.events()));
  const started = Date.now();
  await play(Array.from({ length: 5_000 }, (_, index): Step => ({ emit: "test.count", properties: { index } })));
  await Promise.all(readers.map((reader) => reader.next("session.idle")));
  expect(Date.now() - started).toBeLessThan(3_000);
  for (const reader of readers) {
    const counts = reader.all.flatMap(({ payload: { type, properties } }) =>
      String(type) === "test.count" && "index" in properties ? [properties.index] : [],
    );
    expect(counts).toEqual(Array.from({ length: 5_000 }, (_, index) => index));
    reader.close();
  }
});

test("a reader that doesn't read is cut off instead of filling memory", async () => {
  const slow = connect(Number(new URL(engine.url).port), "127.0.0.1");
  const login = Buffer.from(`orvane:${engine.password}`).toString("base64");
  slow.write(`GET /global/event HTTP/1.1\r\nhost: localhost\r\nauthorization: Basic ${login}\r\n\r\n`);
  await new Promise((resolve) => slow.once("data", resolve));
  slow.pause();
  const filler = { emit: "test.filler", properties: { filler: "x".repeat(1_000_000) } };
  const id = await play(Array.from({ length: 80 }, () => filler));
  const lastReply = async () => (await engine.request<MessageEntry[]>("GET", `/session/${id}/message`)).at(-1)?.info;
  await expect.poll(lastReply, PATIENCE).toMatchObject({ finish: "stop" });
  const cutOff = new Promise((resolve) => slow.once("close", resolve).once("error", () => {}));
  slow.resume();
  await cutOff;
});

test("a session of 2,000 messages is made in a moment and read page by page", async () => {
  const started = Date.now();
  const { id } = await engine.seed(makeFolder(), 2_000);
  expect(Date.now() - started).toBeLessThan(1_000);
  interface Page {
    messages: { info: { id: string; time: { created: number } } }[];
    hasMore: boolean;
    nextCursor: string | null;
  }
  const times: number[] = [];
  let cursor = "";
  for (let pages = 0; pages < 11; pages += 1) {
    const page = await engine.request<Page>("GET", `/session/${id}/message/page?limit=200&cursor=${cursor}`);
    times.unshift(...page.messages.map(({ info }) => info.time.created));
    expect(page.hasMore).toBe(page.nextCursor !== null);
    if (page.nextCursor === null) break;
    cursor = page.nextCursor;
  }
  expect(times).toHaveLength(2_000);
  expect(times).toEqual([...new Set(times)].sort((a, b) => a - b));
});

test("rules break, delay and lose answers, as often as they say", async () => {
  const directory = makeFolder();
  const list = () => engine.fetch("GET", "/session", { directory });
  await engine.rules([
    { route: "GET /session", status: 503, headers: { "retry-after": "1" }, body: { error: "Busy" }, times: 1 },
    { route: "GET /session", drop: "before", times: 1 },
    { route: "POST /session", drop: "after" },
    { route: "GET /session/*/message/page", body: { messages: [], hasMore: false, nextCursor: null } },
  ]);
  const busy = await list();
  expect([busy.status, busy.headers.get("retry-after"), await busy.json()]).toEqual([503, "1", { error: "Busy" }]);
  await expect(list()).rejects.toThrow();
  await expect(engine.fetch("POST", "/session", { directory, body: { title: "Made" } })).rejects.toThrow();
  expect(await (await list()).json()).toMatchObject([{ title: "Made" }]);
  expect(await engine.request("GET", "/session/any/message/page")).toMatchObject({ messages: [] });
  await engine.rules([]);
  const log = await engine.log();
  expect(log.at(-1)).toMatchObject({ method: "GET", path: "/session/any/message/page", status: 200 });
  expect(log).toContainEqual(expect.objectContaining({ method: "POST", path: "/session", body: { title: "Made" } }));
});
