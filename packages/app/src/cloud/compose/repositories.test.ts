/*
 * Covers the way from finding child repositories to ranking them: first the fallback to the
 * engine's project list, then the recommendation for a prompt.
 */
import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { listChildGitRepositories } from "../../runtime/worktrees/childRepositories";
import { rankChildGitReposForPrompt } from "./rankRepositories";

test("when the host finds no repository, the engine's projects below the workspace are offered", async () => {
  // "C:\Work\a" and "C:/Work/A/" are one folder in two spellings and must appear once.
  // "C:/Workshop/x" merely begins with the same letters as the workspace and isn't below it. The
  // project named "global" and the one under "hg" are left out.
  const projects = [
    { id: "1", worktree: "c:/work/a/b", sandboxes: ["C:\\Work\\a", "C:/Work/A/", "C:/Work/a/b/c", "C:/Workshop/x"] },
    { id: "global", worktree: "C:/Work/global" },
    { id: "2", vcs: "hg", worktree: "C:/Work/hg" },
  ];
  const { engine } = testPage({
    bridge: { listChildGitRepos: () => Promise.reject(new Error("refused")) },
    engine: [{ get: "/project", reply: projects }],
  });
  const found = await listChildGitRepositories(engine, "C:/Work");
  expect(found.map(({ relativePath }) => relativePath)).toEqual(["a", "a/b"]);
});

test.each([
  ["fix the Login Service timeout", "services/login-service", "services/login-service"],
  ["tidy the worktrees", undefined, "web"],
])("for “%s” the recommendation is %s", (prompt, recommended, first) => {
  const all = [".worktrees/x-worktrees", "web", "services/login-service"];
  const { repositories, matched } = rankChildGitReposForPrompt(
    all.map((name) => ({ name, directory: name, relativePath: name })),
    prompt,
  );
  expect([matched?.name, repositories[0]?.name]).toEqual([recommended, first]);
});
