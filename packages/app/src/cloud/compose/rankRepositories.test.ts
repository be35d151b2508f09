/*
 * Checks that a name written with a space finds its hyphenated folder, and that a common word
 * recommends nothing.
 */
import { expect, test } from "vitest";
import { rankChildGitReposForPrompt } from "./rankRepositories";

test.each([
  ["fix the Login Service timeout", "services/login-service", "services/login-service"],
  ["tidy the worktrees", undefined, "web"],
])("for “%s” the recommendation is %s", (prompt, recommended, first) => {
  // In the second case the last two tie at 2 points, so "web" stays ahead.
  const all = [".worktrees/x-worktrees", "web", "services/login-service"];
  const { repositories, matched } = rankChildGitReposForPrompt(
    all.map((name) => ({ name, directory: name, relativePath: name })),
    prompt,
  );
  expect([matched?.name, repositories[0]?.name]).toEqual([recommended, first]);
});
