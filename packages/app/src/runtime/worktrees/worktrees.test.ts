import type { ProjectInfo } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { testEngine } from "../../../test/engine";
import { testStorage } from "../../../test/storage";
import { environmentModeOf, localDirectoryOf, positionEnvironmentMenu, worktreeLabel } from "./environmentModel";
import { createWorkspaceScopeChecker, normalizeScopeDirectory } from "./workspaceScope";
import { createWorktree, listWorktrees } from "./worktreeClient";

const engine = (...answers: Parameters<typeof testEngine>[0]) => testEngine(answers, testClock());
const ROUTE = "/experimental/worktree";

describe("the menu's model", () => {
  const project: ProjectInfo = { id: "p", worktree: "/repo", sandboxes: ["/trees/a/"] };
  test.each([
    [project, "/repo", "local", "/repo"],
    [project, "/trees/A", "worktree", "/repo"],
    [project, "/elsewhere", "local", "/repo"],
    [{ ...project, id: "global" }, "/trees/a", "local", "/trees/a"],
    [undefined, "/w", "local", "/w"],
  ] as const)("%j in %s: %s, local is %s", (given, directory, mode, local) => {
    const copy = given && { ...given, sandboxes: [...given.sandboxes] };
    expect([environmentModeOf(copy, directory), localDirectoryOf(copy, directory)]).toEqual([mode, local]);
  });

  const viewport = { width: 400, height: 300 };
  test.each([
    [
      "above, with the same right edge",
      { left: 250, right: 350, top: 200, bottom: 220 },
      undefined,
      { left: 150, top: 94, width: 200 },
    ],
    [
      "below when there is no room above",
      { left: 250, right: 350, top: 50, bottom: 70 },
      undefined,
      { left: 150, top: 76, width: 200 },
    ],
    [
      "inside its bounds",
      { left: 0, right: 50, top: 200, bottom: 220 },
      { left: 40, right: 160 },
      { left: 40, top: 94, width: 120 },
    ],
  ])("opens %s", (_name, trigger, bounds, expected) => {
    expect(positionEnvironmentMenu(trigger, { width: 200, height: 100 }, viewport, 12, bounds)).toEqual(expected);
  });

  test("labels", () => expect(["/a/b//", "C:\\x\\y", "/"].map(worktreeLabel)).toEqual(["b", "y", "/"]));
});

test("the engine's worktrees, each once", async () => {
  expect(await listWorktrees(engine({ get: ROUTE, reply: ["/a", "/b", "/a"] }), "/w")).toEqual(["/a", "/b"]);
  await expect(listWorktrees(engine({ get: ROUTE, reply: ["/a", ""] }), "/w")).rejects.toThrow("Invalid worktree list");
});

test.each([
  [{ name: "WorktreeNotGitError" }, "当前目录不是 Git 仓库，无法创建隔离工作树。"],
  [{ data: { message: "Only Supported for Git projects" } }, "当前目录不是 Git 仓库，无法创建隔离工作树。"],
  [{ error: "disk full" }, "HTTP 500: disk full"],
])("a refused worktree %j says %s", async (reply, message) => {
  await expect(createWorktree(engine({ post: ROUTE, status: 500, reply }), "/w")).rejects.toThrow(message);
});

describe("the notice of a folder that is too broad", () => {
  const scope = (directory: string, fields: object = {}) => ({
    get: "/project/current",
    reply: { workspaceScope: { directory, oversized: true, ...fields } },
  });
  const check = (given: ReturnType<typeof engine>, directory: string, storage = testStorage()) =>
    createWorkspaceScopeChecker(storage).check(given, directory, new AbortController().signal, () => true);

  test("shows once, in whatever window and however the folder is written", async () => {
    const storage = testStorage();
    expect(await check(engine(scope("/home/a")), "/home/a", storage)).toBe(true);
    expect(await check(engine(scope("/home/a/../a/")), "/home/a/../a/", storage)).toBe(false);
  });

  test.each([
    ["another spelling", scope("/home/a/")],
    ["a reason that nobody knows", scope("/home/a", { reason: "other" })],
    ["a good size", scope("/home/a", { oversized: false })],
  ])("doesn't for %s", async (_name, answer) => expect(await check(engine(answer), "/home/a")).toBe(false));

  test("one spelling for each folder", () => {
    expect(["/a/./b/../c/", "C:\\Work", "c:/work/", "x"].map(normalizeScopeDirectory)).toEqual([
      "/a/c",
      "c:/work",
      "c:/work",
      "x",
    ]);
  });
});
