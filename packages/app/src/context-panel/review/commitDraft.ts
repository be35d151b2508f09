import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { useStoreValue } from "../../ui/hooks";
import { createStore, perOwner } from "../../util/store";

/**
 * What the user has prepared for the next commit of each project. It waits while the review is closed: a file that was
 * unticked must not be committed because the user looked elsewhere in between.
 */
const commitDrafts = perOwner((_runtime: EngineRuntime) => ({
  messages: createStore<ReadonlyMap<string, string>>(new Map()),
  /** Each file by its repository and its path in there. */
  untickedFiles: createStore<ReadonlySet<string>>(new Set()),
}));

export function useCommitMessage(directory: string) {
  const { messages } = commitDrafts(useRuntime());
  const message = useStoreValue(messages).get(directory) ?? "";
  const setMessage = (next: string) => messages.update((all) => new Map(all).set(directory, next));
  /** After a commit that failed. What was written meanwhile stays behind it. */
  const giveBack = (failed: string) => {
    const next = messages.getSnapshot().get(directory);
    setMessage(next ? `${failed} ${next}` : failed);
  };
  return { message, setMessage, giveBack };
}

/**
 * Every file is ticked until the user unticks it. It stays unticked also when it is gone for a while: hooks put away what
 * isn't committed while they run.
 */
export function useCommitSelection(reviewDirectory: string) {
  const { untickedFiles } = commitDrafts(useRuntime());
  useStoreValue(untickedFiles); // draws the view anew after each tick
  const keyOf = (path: string) => `${reviewDirectory}\0${path}`;
  /** The paths of those that are ticked at the time of the call. */
  const tickedOf = (files: readonly { readonly path: string }[]) =>
    files.map(({ path }) => path).filter((path) => !untickedFiles.getSnapshot().has(keyOf(path)));
  const toggle = (path: string) => {
    const next = new Set(untickedFiles.getSnapshot());
    if (!next.delete(keyOf(path))) next.add(keyOf(path));
    untickedFiles.set(next);
  };
  return { tickedOf, toggle };
}
