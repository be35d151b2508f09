import { expect, test } from "vitest";
import { createMessageID, isSessionId, uniqueItemId } from "./ids";

test("message ids sort by the time they were made, also within a millisecond", () => {
  const ids = [5000, 5000, 5001, 5001].map(createMessageID);
  expect(ids.map((id) => id.slice(0, 16))).toEqual([
    "msg_000001388001",
    "msg_000001388002",
    "msg_000001389001",
    "msg_000001389002",
  ]);
  for (const id of ids) expect(id).toMatch(/^msg_[0-9a-f]{12}[0-9A-Za-z]{14}$/);
  expect(createMessageID(Date.UTC(2026, 0, 1))).toMatch(/^msg_[0-9a-f]{9}001/);
});

test("session ids", () => {
  expect([`ses_${"a".repeat(180)}`, "ses_workflow_A-1"].every(isSessionId)).toBe(true);
  expect(["ses_", "ses_a.b", `ses_${"a".repeat(181)}`, "ses_a\n", 5].some(isSessionId)).toBe(false);
});

test("repeated item ids get the next free number", () => {
  const used = new Map<string, number>();
  expect(["a", "a", "a:3", "a", "a:3"].map((id) => uniqueItemId(id, used))).toEqual([
    "a",
    "a:2",
    "a:3",
    "a:4",
    "a:3:2",
  ]);
});
