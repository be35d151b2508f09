import { isUtf8 } from "node:buffer";
import { once } from "node:events";
import { connect } from "node:net";
import type { BoundedHistoryPage, HistoryContentSlice } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test } from "vitest";
import type { Step } from "../src/steps";
import { shareEngine } from "./session";
import { startEngine } from "./standin";
import { makeFolder } from "./workspace";

const shared = shareEngine();

test("every reader gets every event, in order", async () => {
  const readers = await Promise.all(Array.from({ length: 4 }, () => shared.engine.events()));
  const wanted = Array.from({ length: 500 }, (_, index) => ({ type: "test.count", properties: { index } }));
  const session = await shared.open(makeFolder());
  await session.prompt(wanted.map(({ type, properties }): Step => ({ emit: type, properties })));
  for (const reader of readers) {
    await reader.next("session.idle");
    reader.close();
    expect(reader.all[0]).toEqual({ payload: { type: "server.connected", properties: {} } });
    expect(reader.all.map(({ payload }) => payload).filter(({ type }) => type.startsWith("test."))).toEqual(wanted);
  }
});

test("a reader that doesn't read is cut off instead of filling memory", async () => {
  // An engine of its own: no other reader has to take all this in.
  const engine = await startEngine({ password: "" });
  onTestFinished(() => engine.stop());
  const slow = connect(Number(new URL(engine.url).port), "127.0.0.1");
  slow.write("GET /global/event HTTP/1.1\r\nhost: localhost\r\n\r\n");
  await once(slow, "data");
  slow.pause();
  const { id } = await engine.seed(makeFolder(), 0);
  // Each piece comes with the whole text so far: about 70 MB in all.
  await engine.steps([{ say: "x".repeat(22_000), cps: Number.MAX_SAFE_INTEGER }]);
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "Go" }] } });
  const newest = () => engine.request("GET", `/session/${id}/message?limit=1`);
  await expect.poll(newest).toMatchObject([{ info: { finish: "end_turn" } }]);
  await new Promise((resolve) => slow.once("close", resolve).once("error", resolve).resume());
});

test("a session of 2,000 messages is read page by page", async () => {
  const { engine } = shared;
  const { id } = await engine.seed(makeFolder(), 2_000);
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

test("a page leaves large pictures out, and each can be read piece by piece", async () => {
  const { engine } = shared;
  const { id } = await engine.seed(makeFolder(), 0);
  const picture = (name: string, length: number) => ({
    type: "file",
    mime: "image/png",
    filename: `${name}.png`,
    url: `data:image/png;base64,${name.repeat(length)}`,
  });
  await engine.steps([{ say: "Seen", cps: 0 }], id);
  const parts = [{ type: "text", text: "Look" }, picture("a", 4_000_000), picture("潮", 1_500_000)];
  await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts } });
  const newest = () => engine.request("GET", `/session/${id}/message?limit=1`);
  await expect.poll(newest).toMatchObject([{ info: { finish: "end_turn" } }]);

  const page = await engine.request<BoundedHistoryPage>("GET", `/session/${id}/message/page?view=bounded-v1`);
  expect(page.messages[0]?.parts.map((part) => (part.type === "file" ? part.filename : part.type))).toEqual([
    "text",
    "a.png",
  ]);
  const [{ messageID, partID, revision, bytes } = { messageID: "", bytes: 0 }] = page.deferred;
  const pieces: Buffer[] = [];
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const query = new URLSearchParams({ messageID, partID: `${partID}`, mode: "raw", revision: `${revision}` });
    const path = `/session/${id}/history/content?${query}&offset=${offset}`;
    const slice: HistoryContentSlice = await engine.request("GET", path);
    const piece = Buffer.from(slice.data ?? "", "base64");
    expect(isUtf8(piece)).toBe(true);
    pieces.push(piece);
    offset = slice.nextOffset;
  }
  const content = Buffer.concat(pieces);
  expect(content).toHaveLength(bytes);
  expect(JSON.parse(content.toString())).toMatchObject({ ...picture("潮", 1_500_000), id: partID });
});

test("rules break, delay and lose answers, as often as they say", async () => {
  const { engine } = shared;
  const directory = makeFolder();
  const list = () => engine.fetch("GET", "/session", { directory });
  await engine.rules([
    { route: "GET /session", status: 503, headers: { "retry-after": "1" }, body: { error: "Busy" }, times: 1 },
    { route: "GET /session", drop: "before", times: 1 },
    { route: "POST /session", drop: "after" },
    { route: "GET /session/status", delayMs: 200 },
    { route: "GET /session/*/message/page", body: { messages: [], hasMore: false, nextCursor: null } },
  ]);
  const busy = await list();
  expect([busy.status, busy.headers.get("retry-after"), await busy.json()]).toEqual([503, "1", { error: "Busy" }]);
  await expect(list()).rejects.toThrow();
  await expect(engine.fetch("POST", "/session", { directory, body: { title: "Made" } })).rejects.toThrow();
  expect(await (await list()).json()).toMatchObject([{ title: "Made" }]);
  await engine.request("GET", "/session/status", { directory });
  expect(await engine.request("GET", "/session/any/message/page")).toMatchObject({ messages: [] });
  await engine.rules([]);
  const log = await engine.log();
  expect(log.at(-1)).toMatchObject({ method: "GET", path: "/session/any/message/page", status: 200 });
  expect(log.at(-2)?.ms).toBeGreaterThanOrEqual(190);
  expect(log).toContainEqual(expect.objectContaining({ method: "POST", path: "/session", body: { title: "Made" } }));
});
