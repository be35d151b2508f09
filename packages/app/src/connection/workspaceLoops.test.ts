import { expect, test } from "vitest";
import { DIRECTORY, testRuntime } from "../../test/runtime";
import { startFileStatusRefresh } from "./workspaceLoops";

test("who comes back from an editor has the changed files at once, however short the last look is ago", async () => {
  const { runtime, page } = testRuntime();
  const project = { id: "p", worktree: DIRECTORY, vcs: "git", sandboxes: [] };
  Object.assign(runtime.actions.ensureInstance(DIRECTORY), { project });
  await page.clock.advance(0);
  let comeBack = () => {};
  const attention = {
    isVisible: () => true,
    onChange(listener: () => void) {
      comeBack = listener;
      return () => {};
    },
  };
  const parts = { runtime, directory: DIRECTORY, page: attention, timers: page.clock, isCurrent: () => true };
  const stop = startFileStatusRefresh(parts);
  await page.clock.advance(500);
  const countReads = () => page.engine.requests.filter(({ path }) => path === "/file/status").length;
  expect(countReads()).toBe(1);
  comeBack();
  await page.clock.advance(0);
  expect(countReads()).toBe(2);
  // The next read is slow, and misses what is saved meanwhile.
  page.engine.answer({ get: "/file/status", reply: [], delayMs: 2_000 });
  await page.clock.advance(4_000);
  expect(countReads()).toBe(3);
  comeBack();
  await page.clock.advance(2_000);
  expect(countReads()).toBe(4);
  stop();
});
