/*
 * Scores each repository by how well the last part of its path matches the prompt, and sorts by
 * that score. Equal scores keep their given order, because the sort is stable.
 */
import type { ChildRepository } from "@ostrel/protocol/bridge";

/**
 * One matching word of the folder name is enough; the 2 points for an undotted path are not.
 */
const RECOMMENDED_SCORE = 25;
/** Words that stand in many folder names and say nothing. */
const COMMON_WORDS = new Set(["orvane", "worktrees"]);

/** Puts the repositories that a task names first. `matched` is the one to recommend. */
export function rankChildGitReposForPrompt(
  repositories: readonly ChildRepository[],
  prompt: string,
): { readonly repositories: readonly ChildRepository[]; readonly matched?: ChildRepository | undefined } {
  const text = prompt.toLowerCase();
  const joined = withoutSeparators(text);
  const ranked = repositories
    .map((repository) => ({ repository, score: score(repository.relativePath, text, joined) }))
    .sort((a, b) => b.score - a.score);
  const [best] = ranked;
  return {
    repositories: ranked.map(({ repository }) => repository),
    matched: best && best.score >= RECOMMENDED_SCORE ? best.repository : undefined,
  };
}

const withoutSeparators = (text: string) => text.replace(/[\s_-]+/g, "");

/**
 * For "fix the login service timeout", "login-service" gets 90 for the joined name, 2 for the
 * undotted path and 50 for two words: 142.
 */
function score(relativePath: string, text: string, joined: string): number {
  const name = (relativePath.split("/").at(-1) ?? "").toLowerCase();
  const joinedName = withoutSeparators(name);
  const words = name.split(/[^a-z0-9]+/).filter((word) => word.length >= 4 && !COMMON_WORDS.has(word));
  return (
    (name.length >= 3 && text.includes(name) ? 120 : 0) +
    (joinedName.length >= 4 && joined.includes(joinedName) ? 90 : 0) +
    (relativePath.startsWith(".") ? 0 : 2) +
    words.filter((word) => text.includes(word)).length * 25
  );
}
