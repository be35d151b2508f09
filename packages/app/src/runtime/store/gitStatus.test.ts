import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testEngine } from "../../../test/engine";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { createEngineState } from "./engineStore";
import { createGitStatusRead, gitStatusDirectory, refreshWorkspaceFileStatus } from "./gitStatus";

const project = { id: "p", worktree: "/repo", vcs: "git", sandboxes: [DIRECTORY] } as const;

test("readers of one worktree share a request; after a slow read and after failures the next one waits longer", async () => {
  const file = { path: "a.ts", status: "modified", added: 1, removed: 0 } as const;
  const { runtime, page } = testRuntime([
    { get: "/file/status", reply: [file], delayMs: 2000, times: 1 },
    { get: "/file/status", status: 500 },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  const below = runtime.actions.ensureInstance(`${DIRECTORY}/lib`);
  for (const each of [instance, below]) each.project = { ...project, sandboxes: [DIRECTORY] };
  const refresh = (passive: boolean) =>
    refreshWorkspaceFileStatus(runtime, DIRECTORY, { passive, now: page.clock.now });
  const reads = () => page.engine.requests.filter((request) => request.path === "/file/status").length;

  const all = [refresh(true), runtime.api.fileStatus(`${DIRECTORY}/lib`)];
  await page.clock.advance(2000);
  expect(await Promise.all(all)).toEqual([true, [file]]);
  expect([reads(), instance.fileStatus]).toEqual([1, [file]]);

  expect(await refresh(true)).toBe(false);
  expect(reads()).toBe(1);
  for (const [waitMs, total] of [
    [9999, 1],
    [1, 2],
    [5999, 2],
    [1, 3],
    [11_999, 3],
    [1, 4],
  ] as const) {
    await page.clock.advance(waitMs);
    await refresh(true);
    expect(reads()).toBe(total);
  }
  expect(instance.fileStatus).toEqual([file]);
});

test("another branch shows with the next read of the files, though the engine doesn't tell of it", async () => {
  const { runtime } = testRuntime([{ get: "/vcs", reply: { branch: "ebb" } }]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  Object.assign(instance, { project: { ...project, sandboxes: [DIRECTORY] }, vcs: { branch: "main" } });
  await refreshWorkspaceFileStatus(runtime, DIRECTORY, { passive: true });
  expect(instance).toMatchObject({ vcs: { branch: "ebb" }, fileStatus: [] });
});

test("nobody is told that nothing has changed when git can't say so", async () => {
  const { runtime } = testRuntime([
    { get: "/file/status", reply: [], times: 1 },
    { get: "/file/status", status: 500 },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  instance.project = { ...project, sandboxes: [DIRECTORY] };
  await refreshWorkspaceFileStatus(runtime, DIRECTORY);
  expect(instance.fileStatus).toEqual([]);
  await refreshWorkspaceFileStatus(runtime, DIRECTORY);
  expect(instance.fileStatus).toBeUndefined();
});

test("a clock that is set back doesn't stop the reads of changed files", async () => {
  const { runtime, page } = testRuntime();
  runtime.actions.ensureInstance(DIRECTORY).project = { ...project, sandboxes: [DIRECTORY] };
  const reads = () => page.engine.requests.filter((request) => request.path === "/file/status").length;
  for (const now of [7_200_000, 3_600_000, 3_601_000]) {
    await refreshWorkspaceFileStatus(runtime, DIRECTORY, { passive: true, now: () => now });
  }
  expect(reads()).toBe(2);
});

test("after changes the list is read anew, once for all of them, though a read from before is still running", async () => {
  const file = { path: "a.ts", status: "modified", added: 1, removed: 0 } as const;
  const { runtime, page } = testRuntime([
    { get: "/file/status", reply: [file], delayMs: 2000, times: 1 },
    { get: "/file/status", reply: [] },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  instance.project = { ...project, sandboxes: [] };
  const refresh = (passive: boolean) =>
    refreshWorkspaceFileStatus(runtime, DIRECTORY, { passive, now: page.clock.now });
  const all = [refresh(true), refresh(false), refresh(false)];
  await page.clock.advance(2000);
  await Promise.all(all);
  expect(instance.fileStatus).toEqual([]);
  expect(page.engine.requests.filter(({ path }) => path === "/file/status")).toHaveLength(2);
});

test("two spellings of a folder share a request, which ends when the engine doesn't answer", async () => {
  const clock = testClock();
  const engine = testEngine([{ get: "/file/status", delayMs: 600_000 }], clock);
  const read = createGitStatusRead(engine, createEngineState);
  const first = read("C:\\Repo\\");
  expect(read("c:/repo")).toBe(first);
  const failed = expect(first).rejects.toMatchObject({ reason: "timeout" });
  await clock.advance(15_000);
  await failed;
  expect(read("c:/repo")).not.toBe(first);
});

test.each([
  ["C:\\repo", "C:\\repo"],
  ["D:\\", "D:\\"],
  ["\\\\server\\share\\docs", "\\\\server\\share\\docs"],
  ["C:\\repo\\lib", "C:/repo"],
])('on Windows git writes the folder of a repository with "/": %s', (directory, expected) => {
  const { runtime } = testRuntime();
  const worktree = expected.replaceAll("\\", "/");
  runtime.actions.ensureInstance(directory).project = { ...project, worktree, sandboxes: [] };
  expect(gitStatusDirectory(runtime.store.get(), directory)).toBe(expected);
});
