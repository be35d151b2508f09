import { expect, test, vi } from "vitest";
import { testRuntime, testSession } from "../../../test/runtime";
import { createQuickFork } from "./quickFork";
import { createSessionNavigation } from "./sessionNavigation";
import { createShellContext } from "./shellContext";
import { createShellPage } from "./shellPage";

test("a conversation of a project that the window hasn't opened is copied, and only once if the copy can't be shown", async () => {
  const directory = "/other";
  const [source, copy] = [testSession("ses_1", { directory }), testSession("ses_2", { directory })];
  const { page, runtime } = testRuntime([
    { get: "/session", reply: [source] },
    { get: "/session/ses_1", reply: source },
    { post: "/session/ses_1/fork", reply: copy },
    { get: "/session/ses_2/message/page", status: 500, reply: {} },
  ]);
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
  for (let tries = 0; tries < 2; tries += 1) {
    await expect(fork(directory, "ses_1")).rejects.toThrow();
    expect(showError).toHaveBeenLastCalledWith(expect.any(String), true);
  }
  const forks = page.engine.requests.filter(({ path }) => path.endsWith("/fork"));
  expect(forks).toHaveLength(1);
});
