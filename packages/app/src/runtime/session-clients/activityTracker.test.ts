import type { EngineEvent, MessageInfo } from "@ostrel/protocol/engine";
import { afterEach, expect, test } from "vitest";
import {
  getSessionActivity,
  reconcileSessionActivity,
  resetSessionActivity,
  sessionActivityEventCount,
  trackSessionActivity,
} from "./activityTracker";

afterEach(resetSessionActivity);

const retry = (attempt: number) => ({ type: "retry", attempt, next: 9, message: "busy" }) as const;
const track = (type: string, properties: EngineEvent["payload"]["properties"], message?: Partial<MessageInfo>) =>
  trackSessionActivity(
    { directory: "/w", payload: { type, properties: { sessionID: "ses_1", ...properties } } },
    1,
    () =>
      message ? { id: "msg_1", sessionID: "ses_1", role: "assistant", time: { created: 1 }, ...message } : undefined,
  );
const status = (value: object) => track("session.status", { status: value });
const text = (messageID: string, message?: Partial<MessageInfo>, type = "text") =>
  track("message.part.updated", { part: { type, sessionID: "ses_1", messageID, text: "Hi" } }, message);
const activity = () => getSessionActivity("/w", "ses_1");

test("a retry lasts until the model's answer begins, and isn't shown twice", () => {
  status(retry(1));
  expect(activity()).toMatchObject({ phase: "retrying", retry: { phase: "backoff" } });
  status({ type: "busy" });
  expect(activity()).toMatchObject({ phase: "working", retry: { phase: "awaiting-response" } });
  text("msg_summary", { summary: true });
  text("msg_user", { role: "user" });
  expect(activity().retry).toBeDefined();
  text("msg_1");
  status(retry(1));
  expect(activity()).toEqual({ active: false });
  status(retry(2));
  expect(activity().retry?.attempt).toBe(2);
});

test("a wait ends with the next sign of life", () => {
  track("session.stalled", { phase: "waiting", waitedMs: 5000 });
  expect(activity()).toMatchObject({ phase: "waiting", stalledMs: 5000 });
  text("msg_1", undefined, "reasoning");
  expect(activity()).toEqual({ active: true, phase: "thinking", observedAt: 1 });
  track("session.error", {});
  expect(activity().active).toBe(false);
});

test("a poll counts only when nothing happened meanwhile", () => {
  status(retry(1));
  const before = sessionActivityEventCount("/w");
  status({ type: "busy" });
  reconcileSessionActivity("/w", { ses_1: { type: "idle" } }, 2, before);
  expect(activity().active).toBe(true);
  reconcileSessionActivity("/w", { ses_1: { type: "idle" } }, 2, sessionActivityEventCount("/w"));
  expect(activity().active).toBe(false);
});
