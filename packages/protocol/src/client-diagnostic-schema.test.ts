import { expect, test } from "vitest";
import { diagnosticEvent } from "./client-diagnostic-schema";

const NOW = 1_800_000_000_000;
const ID = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const event = { id: ID, occurredAt: NOW, operation: "session.send", result: "error", source: "ostrel" };
const read = (change: object) => diagnosticEvent({ ...event, ...change }, NOW);

test.each([
  [{ occurredAt: NOW - 86_400_000 }, true],
  [{ occurredAt: NOW - 86_400_001 }, false],
  [{ occurredAt: NOW + 300_000 }, true],
  [{ occurredAt: NOW + 300_001 }, false],
  [{ id: ID.toUpperCase() }, false],
  [{ operation: "session.peek" }, false],
  [{ source: "page" }, false],
])("%j is recorded: %s", (change, recorded) => {
  expect(read(change) !== undefined).toBe(recorded);
});

test("numbers are rounded and clamped, unknown codes become one", () => {
  expect(read({ durationMs: 1.6, count: 2_000_000, code: "SECRET" })).toMatchObject({
    durationMs: 2,
    count: 1_000_000,
    code: "UNKNOWN_ERROR",
  });
  expect(read({ durationMs: -5, count: 1.5 })).toMatchObject({ durationMs: 0, count: 1 });
  expect(read({ durationMs: "7", count: 0 })).toMatchObject({ durationMs: 0, count: 1 });
});

test("nothing but valid known fields gets through", () => {
  const dropped = {
    owner: "me",
    message: "text",
    requestID: ID.toUpperCase(),
    relatedTraceID: "0".repeat(32),
    platform: "sunos",
    sessionID: `ses_${"x".repeat(121)}`,
    status: 600,
    ostrelVersion: "1.2.3-",
  };
  const kept = { sessionID: "ses_1", status: 503, ostrelVersion: "dev", engineVersion: "3.3.22-beta.3" };
  expect(Object.keys(read(dropped) ?? {})).toEqual(Object.keys(read({}) ?? {}));
  expect(read(kept)).toMatchObject(kept);
});
