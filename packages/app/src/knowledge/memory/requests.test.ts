import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { listMemorySources, readMemorySwitch, readPersonalMemory, writeMemorySwitch } from "./requests";

const asking = (...script: EngineAnswer[]) => ({ transport: testEngine(script, testClock()), directory: "/w" });
const config = (control: string | undefined, reply: unknown): EngineAnswer => ({
  get: "/config",
  headers: { "x-orvane-memory-beta-default": "on", ...(control && { "x-orvane-memory-beta-control": control }) },
  reply,
});
const beta = (enabled: boolean) => ({ memory: { beta: { enabled } } });

test.each([
  ["ready", {}, "ready true"],
  ["ready", { memory: { enabled: false } }, "ready false"],
  ["blocked", beta(true), "blocked false"],
  ["later", "no record", "unsupported false"],
  [undefined, {}, "ready false"],
  ["ready", { memory: { beta: [] } }, "记忆状态格式异常"],
])("the switch under the header %s with %j", async (control, body, expected) => {
  const fromHost = async () => ({ support: "ready", defaultOn: false }) as const;
  const result = await readMemorySwitch(asking(config(control, body)), fromHost).then(
    ({ support, enabled }) => `${support} ${enabled}`,
    (error) => error.message,
  );
  expect(result).toBe(expected);
});

test.each([
  ["ready", "记忆设置未确认生效，请刷新状态", ["GET", "PATCH", "GET"]],
  ["blocked", "Engine 已禁用记忆", ["GET"]],
])("a change that an engine (%s) doesn't take is a failure", async (control, message, methods) => {
  const request = asking(config(control, beta(false)), { patch: "/config" });
  await expect(writeMemorySwitch(request, true)).rejects.toThrow(message);
  expect(request.transport.requests.map(({ method }) => method)).toEqual(methods);
});

const personal = (state: object) => ({ scope: "personal", summary: "s", state });
test.each([
  [200, personal({ enabled: 1, use: true }), true],
  [200, personal({ enabled: 0 }), false],
  [200, personal({ note: "text" }), "failed"],
  [403, { error: "memory_disabled" }, false],
  [403, {}, "failed"],
  [501, {}, undefined],
])("personal memory answered with %i %j", async (status, reply, enabled) => {
  const result = await readPersonalMemory(asking({ get: "/memory/personal", status, reply })).then(
    (memory) => memory?.enabled,
    () => "failed",
  );
  expect(result).toBe(enabled);
});

test("sources come newest first, and one that leaves its folder fails the list", async () => {
  const list = (...items: object[]) =>
    listMemorySources(asking({ get: "/memory/personal/sources?query=a%26b", reply: { items } }), " a&b ");
  const old = { filename: "rollout_summaries/old.md", sessionID: "other" };
  const recent = { filename: "rollout_summaries/new.md", title: "New", updated: 1 };
  expect(await list(old, recent)).toEqual([recent, { filename: old.filename, title: "old.md" }]);
  await expect(list(old, { filename: "rollout_summaries/a..md" })).rejects.toMatchObject({ kind: "invalid" });
});
