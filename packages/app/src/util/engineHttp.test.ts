import { describe, expect, test } from "vitest";
import { type EngineAnswer, testStream } from "../../test/engine";
import { testPage } from "../../test/page";
import { callEngine, EngineError, engineRequest, isGone, mayHaveHappened, readBoundedJson } from "./engineHttp";

const long = JSON.stringify({ error: "x".repeat(500) });

test.each([
  ["a text in `error`", 500, '{"error":"Disk full"}', "Disk full", "HTTP 500: Disk full"],
  ["a text in `message`", 409, '{"message":"Busy"}', "Busy", "HTTP 409: Busy"],
  ["an object in `error`", 500, '{"error":{}}', "HTTP 500", 'HTTP 500: {"error":{}}'],
  ["plain text", 502, " Bad gateway ", "HTTP 502:  Bad gateway ", "HTTP 502: Bad gateway"],
  ["no body", 502, "", "HTTP 502: ", "HTTP 502"],
  ["a body that is cut", 500, long, `HTTP 500: ${long.slice(0, 400)}`, `HTTP 500: ${long.slice(0, 400)}`],
])("the message of a refusal with %s", async (_name, status, text, plain, full) => {
  const { engine } = testPage({ engine: [{ get: "/a", status, text }] });
  await expect(callEngine(engine, "/a", { plainMessage: true })).rejects.toMatchObject({ status, message: plain });
  await expect(callEngine(engine, "/a")).rejects.toMatchObject({ status, message: full });
});

describe("a call", () => {
  const answers: readonly EngineAnswer[] = [
    { get: "/empty" },
    { get: "/refused", status: 409, reply: { error: "Busy" }, headers: { "x-orvane-error-code": "SESSION_BUSY" } },
    { get: "/html", text: "<html>" },
    { get: "/cut", reply: "long text", cut: 3 },
    { get: "/down", cut: "before" },
    { get: "/slow", delayMs: 60_000 },
    { get: "/large", reply: "x".repeat(100) },
  ];
  test.each<[string, object | undefined, boolean]>([
    ["/refused", { reason: "refused", status: 409, code: "SESSION_BUSY", detail: "Busy", message: "Busy" }, false],
    ["/missing", { reason: "refused", status: 404 }, false],
    ["/html", { reason: "unreadable", status: undefined }, true],
    ["/large", { reason: "unreadable" }, true],
    ["/cut", { reason: "unreachable" }, true],
    ["/down", { reason: "unreachable" }, true],
    ["/slow", { reason: "timeout" }, true],
  ])("to %s fails for the reason %o", async (path, facts, mayHave) => {
    const { engine, clock } = testPage({ engine: answers });
    const call = callEngine(engine, path, { plainMessage: true, timeoutMs: 1000, maxBytes: 50 }).catch(
      (error: unknown) => error,
    );
    await clock.advance(1000);
    const error = await call;
    expect(error).toBeInstanceOf(EngineError);
    expect(error).toMatchObject(facts ?? {});
    expect(mayHaveHappened(error)).toBe(mayHave);
  });

  test("on Windows gives records the page's text for its folder", async () => {
    const reply = { runs: [{ directory: "c:/Work" }, { directory: "C:/other" }] };
    const { engine } = testPage({ engine: [{ get: "/runs", reply }] });
    const read = { runs: [{ directory: "C:\\work" }, { directory: "C:/other" }] };
    expect(await callEngine(engine, "/runs", { directory: "C:\\work" })).toEqual(read);
  });

  test("takes null for a missing field, but leaves what a tool was given and gave, and names of variants", async () => {
    const state = { status: "completed", input: { limit: null }, metadata: { exitCode: null }, time: { start: 1 } };
    const reply = {
      next: null,
      variants: { high: null },
      permission: { metadata: { command: null } },
      part: { state: { ...state, title: null, time: { start: 1, end: null } } },
    };
    const { engine } = testPage({ engine: [{ get: "/page", reply }] });
    expect(await callEngine(engine, "/page")).toStrictEqual({
      variants: { high: null },
      permission: { metadata: {} },
      part: { state },
    });
  });

  test("without content gives nothing; an abort keeps its own reason", async () => {
    const { engine } = testPage({ engine: answers });
    expect(await callEngine(engine, "/empty")).toBeUndefined();
    const controller = new AbortController();
    const call = callEngine(engine, "/slow", { timeoutMs: 1000, signal: controller.signal }).catch(String);
    controller.abort("left");
    expect(await call).toBe("left");
  });
});

test.each([
  [500, {}, { may: true, gone: false, goneForSure: false }],
  [408, {}, { may: true, gone: false, goneForSure: false }],
  [410, {}, { may: false, gone: true, goneForSure: true }],
  [404, { error: "Not found" }, { may: false, gone: true, goneForSure: false }],
  [404, { data: { message: "Session was not found" } }, { may: false, gone: true, goneForSure: true }],
])("what a refusal with %d and %j means", async (status, reply, expected) => {
  const { engine } = testPage({ engine: [{ post: "/a", status, reply }] });
  const error = await callEngine(engine, "/a", { method: "POST" }).catch((reason: unknown) => reason);
  expect({
    may: mayHaveHappened(error),
    gone: isGone(error),
    goneForSure: isGone(error, { isRouteOptional: true }),
  }).toEqual(expected);
});

describe("requests", () => {
  test("carry workspace and body, and only when there are any", async () => {
    const { engine } = testPage({ engine: [{ post: "/a", reply: 1 }, { get: "/a" }] });
    await engineRequest(engine, "/a", { directory: "/项目", method: "POST", body: { x: 1 } });
    await engineRequest(engine, "/a", { directory: "" });
    expect(engine.requests).toEqual([
      {
        method: "POST",
        path: "/a",
        headers: { "content-type": "application/json", "x-orvane-directory": "%2F%E9%A1%B9%E7%9B%AE" },
        body: { x: 1 },
      },
      { method: "GET", path: "/a", headers: {}, body: undefined },
    ]);
  });
});

test("bounded reading stops at the limit, on abort and at broken text", async () => {
  const { engine } = testPage({
    engine: [
      { get: "/a", reply: "é" },
      { get: "/cut", reply: "long text", cut: 3 },
    ],
  });
  const read = async (path: string, max: number, signal?: AbortSignal) =>
    readBoundedJson(await engineRequest(engine, path), max, signal);
  expect(await read("/a", 4)).toBe("é");
  await expect(read("/a", 3)).rejects.toMatchObject({ name: "ResponseTooLargeError" });
  await expect(read("/cut", 100)).rejects.toThrow("network error");
  await expect(read("/a", 4, AbortSignal.abort("left"))).rejects.toBe("left");
  await expect(readBoundedJson(new Response(new Uint8Array([34, 0xff, 34])), 100)).rejects.toThrow(TypeError);
});

test("an abort ends a read whose body never does, and closes the connection", async () => {
  const stream = testStream();
  const { engine } = testPage({ engine: [{ get: "/open", stream }] });
  const controller = new AbortController();
  const read = readBoundedJson(await engineRequest(engine, "/open"), 100, controller.signal);
  stream.send('"begun');
  controller.abort("left");
  await expect(read).rejects.toBe("left");
  expect(stream.connections).toBe(0);
});

test.each([
  ['{"message":"Session was not found"}', true],
  ['{"data":{"message":"会话 ses_1 已不存在"}}', true],
  ["session  NOT found", true],
  ['{"code":"session_not_found"}', true],
  ['{"message":"not found"}', false],
  ['["session not found"]', false],
])("%s says that the session is gone, not the route: %s", async (text, gone) => {
  const { engine } = testPage({ engine: [{ get: "/a", status: 404, text }] });
  const error = await callEngine(engine, "/a").catch((reason: unknown) => reason);
  expect(isGone(error, { isRouteOptional: true })).toBe(gone);
});
