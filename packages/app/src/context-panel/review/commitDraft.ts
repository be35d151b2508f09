import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { gitStatusDirectory } from "../../runtime/store/gitStatus";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { useStoreValue } from "../../ui/hooks";
import { createStore, perOwner } from "../../util/store";

const DRAFTS_KEY = "ostrel.commitDrafts.v1";
/** Hooks put away what isn't committed while they run. What is gone for longer was committed or discarded. */
const LONGEST_HOOKS_MS = 60_000;

interface CommitDrafts {
  /** Of each project. */
  readonly messages: Readonly<Record<string, string>>;
  /** Each unticked file by its repository and its path in there. If it isn't changed any more: since when, else 0. */
  readonly unticked: Readonly<Record<string, number | undefined>>;
}

const keyOf = (repository: string, path: string) => `${repository}\0${path}`;

/**
 * What the user has prepared for the next commits. It waits while the review is closed and when the window loads anew, as
 * it does after the engine has ended: a file that was unticked must not be committed because of that.
 */
const commitDrafts = perOwner(({ store }: EngineRuntime) => {
  const kept = asPlainRecord(readStoredJson(DRAFTS_KEY, globalThis.sessionStorage));
  const drafts = createStore<CommitDrafts>({ messages: {}, unticked: {}, ...kept });
  drafts.subscribe(() => writeStoredJson(DRAFTS_KEY, drafts.getSnapshot(), globalThis.sessionStorage));
  const mark = (key: string, goneAt: number | undefined) =>
    drafts.update((all) => ({ ...all, unticked: { ...all.unticked, [key]: goneAt } }));

  let commits = 0;
  /** The user's own commits may have slower hooks: while one runs, no file counts as gone. */
  const duringCommit = <T>(commit: Promise<T>): Promise<T> => {
    commits += 1;
    return commit.finally(() => {
      commits -= 1;
    });
  };

  const seenLists = new WeakSet<object>();
  const followFiles = () => {
    if (commits > 0) return;
    const state = store.get();
    for (const [directory, instance] of Object.entries(state.instances)) {
      const files = instance?.fileStatus;
      if (!files || seenLists.has(files)) continue;
      seenLists.add(files);
      const repository = keyOf(gitStatusDirectory(state, directory), "");
      const changed = new Set(files.map(({ path }) => repository + path));
      for (const [key, goneAt] of Object.entries(drafts.getSnapshot().unticked)) {
        if (!key.startsWith(repository)) continue;
        if (goneAt === 0 && !changed.has(key)) mark(key, Date.now());
        if (goneAt && changed.has(key)) mark(key, Date.now() - goneAt > LONGEST_HOOKS_MS ? undefined : 0);
      }
    }
  };
  followFiles();
  store.subscribe(followFiles);
  return { ...drafts, mark, duringCommit };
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
 * elsewhere.
 */
export function useCommitSelection(repository: string) {
  const drafts = commitDrafts(useRuntime());
  useStoreValue(drafts); // draws the view anew after each tick
  const isTicked = (path: string) => drafts.getSnapshot().unticked[keyOf(repository, path)] === undefined;
  /** The paths of those that are ticked at the time of the call. */
  const tickedOf = (files: readonly { readonly path: string }[]) => files.map(({ path }) => path).filter(isTicked);
  const toggle = (path: string) => drafts.mark(keyOf(repository, path), isTicked(path) ? 0 : undefined);
  return { tickedOf, toggle, duringCommit: drafts.duringCommit };
}
