import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import type { ClientDiagnosticRecord } from "../../util/diagnostics";
import { engineRequest } from "../../util/engineHttp";
import { wrapFetch } from "../wire/transport";
import { classifyDiagnosticOperation, createRequestDiagnostics } from "./diagnosticsFetch";

function setUp(...answers: EngineAnswer[]) {
  const clock = testClock();
  const engine = testEngine(answers, clock);
  const records: ClientDiagnosticRecord[] = [];
  const { wrap } = createRequestDiagnostics(engine.baseUrl, (record) => records.push(record), clock);
  return { clock, engine: wrapFetch(engine, wrap), requests: engine.requests, records };
}

test("a failed send is reported with its session, and the next good one as its recovery", async () => {
  const { engine, requests, records } = setUp(
    { post: "/session/*/prompt_async", status: 500, text: "secret", times: 1 },
    { post: "/session/*/prompt_async" },
  );
  const send = () =>
    engineRequest(engine, "/session/ses_1/prompt_async", { method: "POST", directory: "/w", body: {} });
  for (let count = 0; count < 3; count += 1) await send();
  expect(records).toMatchObject([
    { operation: "session.send", result: "error", code: "HTTP_ERROR", status: 500, sessionID: "ses_1" },
    { operation: "session.send", result: "recovered", code: "NONE", recoveryOf: records[0]?.id },
  ]);
  expect(JSON.stringify(records)).not.toContain("secret");
  expect(requests[0]?.headers["x-orvane-request-id"]).toBe(records[0]?.requestID);
});

test.each([
  [1999, 0],
  [2500, 1],
])("a page of the history that takes %i ms gives %i reports", async (delayMs, count) => {
  const { engine, clock, records } = setUp({ get: "/session/*/message", reply: [], delayMs });
  const read = engineRequest(engine, "/session/ses_1/message");
  await clock.advance(delayMs);
  await (await read).json();
  expect(records.map((record) => record.result)).toEqual(count ? ["slow"] : []);
});

test("a request that its caller ends is reported once", async () => {
  const { engine, clock, records } = setUp({ get: "/auth/status", reply: {}, delayMs: 1000 });
  const abort = new AbortController();
  const read = engineRequest(engine, "/auth/status", { signal: abort.signal });
  const outcome = expect(read).rejects.toThrow();
  await clock.advance(10);
  abort.abort(new DOMException("late", "TimeoutError"));
  await outcome;
  expect(records.map(({ result, code }) => [result, code])).toEqual([["timeout", "TIMEOUT"]]);
});

test.each([
  ["GET", "/session/status", undefined],
  ["DELETE", "/session/ses_1", "session.delete"],
  ["get", "/session/ses_1/message/page", "history.page"],
  ["POST", "/auth/login/attempt", "login.submit"],
  ["PATCH", "/session/ses_1/ownership/release", "session.ownership"],
])("%s %s is %s", (method, path, operation) => expect(classifyDiagnosticOperation(method, path)).toBe(operation));
