import { expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { listChildGitRepositories } from "./childRepositories";

test("when the host finds no repository, the engine's projects below the workspace are offered", async () => {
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
