import { useEffect } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { useStoreValue } from "../../ui/hooks";
import { windowStorage } from "../../util/storage";
import { createStore, perOwner } from "../../util/store";

const DRAFTS_KEY = "ostrel.commitDrafts.v1";
/** Hooks put away what isn't committed while they run. What is gone for longer was committed or discarded. */
const LONGEST_HOOKS_MS = 60_000;

interface CommitDrafts {
  /** Of each project. */
  readonly messages: Readonly<Record<string, string>>;
  /** Each file by its repository and its path in there. If it isn't changed any more: since when, else 0. */
  readonly unticked: Readonly<Record<string, number>>;
}

/**
 * What the user has prepared for the next commits. It waits while the review is closed and when the window loads anew, as
 * it does after the engine has ended: a file that was unticked must not be committed because of that.
 */
const commitDrafts = perOwner((_runtime: EngineRuntime) => {
  const kept = JSON.parse(windowStorage.read(DRAFTS_KEY) ?? "{}");
  const drafts = createStore<CommitDrafts>({ messages: {}, unticked: {}, ...kept });
  drafts.subscribe(() => windowStorage.write(DRAFTS_KEY, JSON.stringify(drafts.getSnapshot())));
  return drafts;
});

export function useCommitMessage(directory: string) {
  const drafts = commitDrafts(useRuntime());
  const message = useStoreValue(drafts).messages[directory] ?? "";
  const setMessage = (next: string) =>
    drafts.update((all) => ({ ...all, messages: { ...all.messages, [directory]: next } }));
  /** After a commit that failed. What was written meanwhile stays behind it. */
  const giveBack = (failed: string) => {
    const next = drafts.getSnapshot().messages[directory];
    setMessage(next ? `${failed} ${next}` : failed);
  };
  return { message, setMessage, giveBack };
}

/**
 * Every file is ticked until the user unticks it, and again when it changes anew after it was committed or discarded
 * elsewhere. `files`: the changed ones, if known.
 */
export function useCommitSelection(reviewDirectory: string, files: readonly { readonly path: string }[] | undefined) {
  const drafts = commitDrafts(useRuntime());
  useStoreValue(drafts); // draws the view anew after each tick
  const keyOf = (path: string) => `${reviewDirectory}\0${path}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another list tells that a file has gone or is back
  useEffect(() => {
    if (!files) return;
    const changed = new Set(files.map(({ path }) => keyOf(path)));
    const now = Date.now();
    const follow = ([key, goneAt]: [string, number]): [string, number][] => {
      if (!key.startsWith(keyOf(""))) return [[key, goneAt]];
      if (!changed.has(key)) return [[key, goneAt || now]];
      return goneAt > 0 && now - goneAt > LONGEST_HOOKS_MS ? [] : [[key, 0]];
    };
    drafts.update((all) => ({ ...all, unticked: Object.fromEntries(Object.entries(all.unticked).flatMap(follow)) }));
  }, [files]);
  /** The paths of those that are ticked at the time of the call. */
  const tickedOf = (listed: readonly { readonly path: string }[]) =>
    listed.map(({ path }) => path).filter((path) => !(keyOf(path) in drafts.getSnapshot().unticked));
  const toggle = (path: string) =>
    drafts.update((all) => {
      const { [keyOf(path)]: before, ...unticked } = all.unticked;
      return { ...all, unticked: before === undefined ? { ...unticked, [keyOf(path)]: 0 } : unticked };
    });
  return { tickedOf, toggle };
}
