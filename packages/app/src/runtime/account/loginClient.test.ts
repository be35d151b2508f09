import { describe, expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { createLoginClient } from "./loginClient";

const client = (...answers: EngineAnswer[]) => {
  const clock = testClock(Date.parse("2026-01-01T00:00:00Z"));
  return { clock, login: createLoginClient(testEngine(answers, clock), "/w") };
};

describe("an attempt", () => {
  const ok = { ok: true, attemptId: "a" };
  test.each([
    ["an address", { ...ok, url: "https://host/login" }, true],
    ["a refusal", { ok: false, error: "closed" }, true],
    ["an address with a login of its own", { ...ok, url: "https://user:pw@host/" }, false],
    ["something to run", { ...ok, url: "javascript:alert(1)" }, false],
    ["no id", { ok: true, url: "https://host/" }, false],
  ])("that answers with %s", async (_name, reply, isTaken) => {
    const attempt = client({ post: "/auth/login/attempt", reply }).login.attempt();
    if (isTaken) expect(await attempt).toEqual(reply);
    else await expect(attempt).rejects.toThrow("Invalid login response");
  });
});

test.each([
  [2000, "5", 5000],
  [2000, undefined, 2000],
  [undefined, "5", 5000],
  [undefined, "-1", undefined],
  [undefined, "Thu, 01 Jan 2026 00:00:10 GMT", 10_000],
  [undefined, "Wed, 31 Dec 2025 00:00:00 GMT", 0],
])("the wait of a pending exchange: body %s, header %s", async (own, header, expected) => {
  const { login } = client({
    get: "/auth/login/exchange/*",
    reply: { status: "pending", reason: "other", message: "m", retryAfterMs: own },
    headers: header === undefined ? {} : { "retry-after": header },
  });
  const delay = expected === undefined ? {} : { retryAfterMs: expected };
  expect(await login.exchange("a/b")).toEqual({ status: "pending", message: "m", ...delay });
});

test("failures tell what a caller must know", async () => {
  const { login, clock } = client(
    { get: "/auth/status", status: 429, headers: { "retry-after": "2" }, times: 1 },
    { get: "/auth/status", reply: { status: "unknown" }, times: 1 },
    { get: "/auth/status", delayMs: 1_000_000 },
  );
  await expect(login.status()).rejects.toMatchObject({ status: 429, retryAfterMs: 2000 });
  await expect(login.status()).rejects.toThrow("Invalid login response");
  const slow = expect(login.status()).rejects.toMatchObject({ reason: "timeout" });
  await clock.advance(30_000);
  await slow;
  const abort = new AbortController();
  const given = expect(login.status(abort.signal)).rejects.toThrow("enough");
  abort.abort(new Error("enough"));
  await given;
  expect(await login.employeeSupported()).toBe(false);
});
