import type { PermissionRequest } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { DIRECTORY, testRuntime } from "../../../test/runtime";

const request: PermissionRequest = {
  id: "per_1",
  sessionID: "ses_1",
  permission: "bash",
  patterns: [],
  always: [],
  metadata: {},
};
const REPLY = "/permission/*/reply";
const UNKNOWN = "提交结果尚未确认，说明已保留；恢复连接后重试将先核对请求状态";

async function setUp(...answers: EngineAnswer[]) {
  const { runtime, page, send } = testRuntime(answers);
  await page.clock.advance(0);
  send("permission.asked", request);
  await page.clock.advance(20);
  const reply = async () => {
    const result = runtime.actions.replyPermission(DIRECTORY, "ses_1", request, "reject", "note");
    const outcome = result.catch((error: Error) => error.message);
    await page.clock.advance(100);
    return outcome;
  };
  const isShown = () => (runtime.store.get().instances[DIRECTORY]?.permissions["ses_1"] ?? []).length > 0;
  const asked = () =>
    page.engine.requests.filter((each) => each.path.startsWith("/permission")).map((each) => each.method);
  return { runtime, page, send, reply, isShown, asked };
}

test.each<[string, EngineAnswer[], unknown, boolean]>([
  ["taken", [{ post: REPLY, reply: true }], true, false],
  [
    "refused",
    [
      { post: REPLY, status: 400, reply: { error: "bad" } },
      { get: "/permission", reply: [request] },
    ],
    "HTTP 400: bad",
    true,
  ],
  ["lost, and the request is gone", [{ post: REPLY, cut: "before" }], false, false],
  [
    "lost, and the request still waits",
    [
      { post: REPLY, cut: "before" },
      { get: "/permission", reply: [request] },
    ],
    "Failed to fetch",
    true,
  ],
  [
    "lost, and nobody can tell",
    [
      { post: REPLY, cut: "before" },
      { get: "/permission", status: 503 },
    ],
    UNKNOWN,
    true,
  ],
  [
    "not accepted",
    [
      { post: REPLY, reply: false },
      { get: "/permission", reply: [request] },
    ],
    "引擎未接受此回复，权限请求可能已变化，请核对后重试",
    true,
  ],
])("a reply that is %s", async (_name, answers, outcome, isShownAfter) => {
  const { reply, isShown } = await setUp(...answers);
  expect(await reply()).toBe(outcome);
  expect(isShown()).toBe(isShownAfter);
});

test("after an unknown outcome the list is read before anything is sent again", async () => {
  const { reply, asked, page } = await setUp(
    { post: REPLY, cut: "before", times: 1 },
    { get: "/permission", status: 503, times: 1 },
    { post: REPLY, reply: true },
    { get: "/permission", reply: [request] },
  );
  expect(await reply()).toBe(UNKNOWN);
  expect(await reply()).toBe(true);
  expect(asked()).toEqual(["POST", "GET", "GET", "POST"]);
  expect(page.engine.requests.at(-1)?.body).toEqual({ reply: "reject", message: "note" });
});

test("the engine's event decides over a lost answer", async () => {
  const { page, send, runtime } = await setUp({ post: REPLY, delayMs: 50, cut: "before" });
  const first = runtime.actions.replyPermission(DIRECTORY, "ses_1", request, "once");
  const second = runtime.actions.replyPermission(DIRECTORY, "ses_1", request, "reject");
  await page.clock.advance(10);
  send("permission.replied", { sessionID: "ses_1", requestID: "per_1", reply: "once" });
  await page.clock.advance(100);
  expect(await Promise.all([first, second])).toEqual([true, true]);
});
