import { expect, test } from "vitest";
import { settle, testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { engineRequest } from "../../util/engineHttp";
import { wrapFetch } from "../wire/transport";
import { createMetadataRequestScheduler } from "./metadataScheduler";

function setUp(answers: readonly EngineAnswer[] = [{ get: "/agent", reply: [], delayMs: 100 }]) {
  const clock = testClock();
  const engine = testEngine(answers, clock);
  const scheduler = createMetadataRequestScheduler(engine.baseUrl, undefined, clock);
  const transport = wrapFetch(engine, scheduler.wrap);
  const read = (directory: string, path = "/agent", signal?: AbortSignal) =>
    engineRequest(transport, path, { directory, signal });
  const running = () => engine.requests.map((request) => request.headers["x-orvane-directory"]);
  return { clock, engine, scheduler, read, running };
}

test("one place is kept for the workspace that the user looks at", async () => {
  const { clock, scheduler, read, running } = setUp();
  const reads = ["/a", "/a", "/a", "/a"].map((directory) => read(directory));
  await settle();
  expect(running()).toEqual(["/a", "/a", "/a"]);
  scheduler.select("/b");
  reads.push(read("/b"));
  await settle();
  expect(running()).toEqual(["/a", "/a", "/a", "/b"]);
  const release = scheduler.prepare("/c");
  reads.push(read("/b"), read("/c"));
  await clock.advance(100);
  expect(running().slice(4)).toEqual(["/c", "/a", "/b"]);
  release();
  await clock.advance(200);
  expect((await Promise.all(reads)).every((response) => response.ok)).toBe(true);
});

test("a workspace that never answers leaves room for the next one", async () => {
  const { scheduler, read, running } = setUp();
  scheduler.select("/gone");
  for (let asked = 0; asked < 6; asked += 1) void read("/gone");
  await settle();
  scheduler.select("/b");
  void read("/b");
  await settle();
  expect(running().at(-1)).toBe("/b");
});

test.each([
  ["no retry-after", undefined, 250, 2],
  ["half a second", "0.5", 500, 2],
  ["five seconds", "5", 0, 1],
])("a list of sessions answered 503 with %s", async (_name, retryAfter, waitMs, attempts) => {
  const headers = retryAfter === undefined ? {} : { "retry-after": retryAfter };
  const { clock, engine, read } = setUp([
    { get: "/session", status: 503, headers, times: 1 },
    { get: "/session", reply: [] },
  ]);
  const response = read("/a", "/session");
  if (waitMs > 0) {
    await clock.advance(waitMs - 1);
    expect(engine.requests).toHaveLength(1);
  }
  await clock.advance(1);
  expect(engine.requests).toHaveLength(attempts);
  expect((await response).status).toBe(attempts === 2 ? 200 : 503);
});

test("other requests pass at once, and a disposed scheduler leaves no request waiting", async () => {
  const { clock, scheduler, read, running } = setUp([
    { get: "/agent", reply: [], delayMs: 100 },
    { get: "/session/*/message", reply: [] },
  ]);
  const reads = ["/a", "/a", "/a", "/a"].map((directory) => read(directory));
  const giveUp = new AbortController();
  const abandoned = expect(read("/a", "/agent", giveUp.signal)).rejects.toThrow("enough");
  giveUp.abort(new Error("enough"));
  await abandoned;
  await read("/m", "/session/ses_1/message");
  expect(running()).toEqual(["/a", "/a", "/a", "/m"]);
  scheduler.dispose();
  for (const each of reads) await expect(each).rejects.toThrow("Ostrel request cancelled");
  const late = read("/a");
  await clock.advance(100);
  expect((await late).ok).toBe(true);
});
