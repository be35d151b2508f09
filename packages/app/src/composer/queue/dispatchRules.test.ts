import type { MessageInfo } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test } from "vitest";
import { answerMessage, userMessage } from "../../../test/records";
import { DIRECTORY, makeReady, testMessage, testRuntime, testSession } from "../../../test/runtime";
import { createSendQueueStore } from "../../state/sendQueue";
import { createSendQueueDispatcher } from "./dispatcher";

test("a prompt waits for the whole turn, whatever that holds, and then goes out at once", async () => {
  const sessionID = "ses_1";
  const prompt = testMessage(sessionID, "msg_u", 1, "Go", "user");
  const { runtime, page, send } = testRuntime([
    { get: "/session", reply: [testSession(sessionID)] },
    { get: "/session/status", reply: { [sessionID]: { type: "busy" } } },
    { get: "/session/*/message/page", reply: { messages: [prompt], hasMore: false, nextCursor: null } },
    { post: "/session/*/prompt_async" },
  ]);
  const queue = createSendQueueStore({ now: page.clock.now });
  onTestFinished(createSendQueueDispatcher({ runtime, queue, timers: page.clock }));
  await runtime.actions.hydrate(DIRECTORY, sessionID);
  await makeReady(runtime);
  const parts = [{ type: "text" as const, text: "Next" }];
  queue.enqueue({ directory: DIRECTORY, sessionID, text: "Next", request: { parts } });
  await page.clock.advance(100);
  expect(queue.getSnapshot()).toMatchObject([{ state: "queued", releaseAfterParentID: "msg_u" }]);
  const posts = () => page.engine.requests.filter(({ path }) => path.endsWith("/prompt_async")).length;

  const time = { created: page.clock.now(), completed: page.clock.now() + 60_000 };
  const turn: readonly MessageInfo[] = [
    answerMessage("msg_a", 0, { time, finish: "tool-calls" }),
    answerMessage("msg_b", 0, { time, error: { name: "APIError", data: { message: "Tried again" } } }),
    userMessage("msg_c", time.created, { turn: "control" }),
    answerMessage("msg_d", 0, { time, parentID: "msg_c", summary: true }),
    // A subagent's report has come meanwhile.
    answerMessage("msg_e", 0, { time }),
    answerMessage("msg_f", 0, { time, finish: "tool-calls" }),
  ];
  for (const info of turn) {
    send("message.updated", { info });
    await page.clock.advance(5_000);
    expect([info.id, posts()]).toEqual([info.id, 0]);
  }
  send("session.status", { sessionID, status: { type: "idle" } });
  await page.clock.advance(500);
  expect(posts()).toBe(1);
});
