import { expect, test, vi } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { testMessage, testRuntime, testSession } from "../../../test/runtime";
import { createQuickFork } from "./quickFork";
import { createSessionNavigation } from "./sessionNavigation";
import { createShellContext } from "./shellContext";
import { createShellPage } from "./shellPage";

function setUp(answers: readonly EngineAnswer[]) {
  const { page, runtime } = testRuntime(answers);
  const context = createShellContext({
    page: createShellPage(),
    directory: "/work",
    runtime,
    changes: { subscribe: () => () => {} },
    changeDirectory: async () => true,
    cancelSwitch: () => {},
    bridge: undefined,
    storage: page.storage,
    timers: page.clock,
  });
  const showError = vi.fn();
  const fork = createQuickFork(context, createSessionNavigation(context), { showError });
  return { page, fork, showError };
}

test("a conversation of a project that the window hasn't opened is copied, and only once if the copy can't be shown", async () => {
  const directory = "/other";
  const [source, copy] = [testSession("ses_1", { directory }), testSession("ses_2", { directory })];
  const { page, fork, showError } = setUp([
    { get: "/session", reply: [source] },
    { get: "/session/ses_1", reply: source },
    { post: "/session/ses_1/fork", reply: copy },
    { get: "/session/ses_2/message/page", status: 500, reply: {} },
  ]);
  for (let tries = 0; tries < 2; tries += 1) {
    await expect(fork(directory, "ses_1")).rejects.toThrow();
    expect(showError).toHaveBeenLastCalledWith(expect.any(String), true);
  }
  const forks = page.engine.requests.filter(({ path }) => path.endsWith("/fork"));
  expect(forks).toHaveLength(1);
});

test("a conversation is copied up to a turn that the page hasn't read yet", async () => {
  const prompt = (id: string, created: number) => testMessage("ses_1", id, created, id, "user");
  const { page, fork } = setUp([
    { get: "/session", reply: [testSession("ses_1")] },
    { get: "/session/ses_1", reply: testSession("ses_1") },
    {
      get: "/session/ses_1/message/page",
      reply: ({ path }: { path: string }) =>
        path.includes("cursor=older")
          ? { messages: [prompt("msg_1", 1)], hasMore: false, nextCursor: null }
          : { messages: [prompt("msg_2", 2)], hasMore: true, nextCursor: "older" },
    },
    { post: "/session/ses_1/fork", reply: testSession("ses_2") },
    { get: "/session/ses_2/message/page", status: 500, reply: {} },
  ]);
  await expect(fork("/work", "ses_1", { messageID: "msg_1" })).rejects.toThrow();
  const [sent] = page.engine.requests.filter(({ path }) => path.endsWith("/fork"));
  expect(sent?.body).toEqual({ messageID: "msg_2" });
});
