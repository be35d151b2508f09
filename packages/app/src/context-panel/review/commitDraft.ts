import type { FileStatusEntry } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { fileStatusFingerprint, gitStatusDirectory } from "../../runtime/store/gitStatus";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { useStoreValue } from "../../ui/hooks";
import { createStore, perOwner } from "../../util/store";

const DRAFTS_KEY = "ostrel.commitDrafts.v1";
/** Hooks and builds put away what isn't committed while they run, and it may come back bit by bit. */
const LONGEST_HOOKS_MS = 60_000;

interface UntickedFile {
  /** How it was last listed. */
  readonly change?: string | undefined;
  /** Since when it isn't changed any more. */
  readonly goneAt?: number;
}

interface CommitDrafts {
  /** Of each project. */
  readonly messages: Readonly<Record<string, string>>;
  /** By their repository and their path in there. */
  readonly unticked: Readonly<Record<string, UntickedFile | undefined>>;
}

const keyOf = (repository: string, path: string) => `${repository}\0${path}`;

/** Nothing while git doesn't tell the lines. A new file that comes back as a new one was never committed, whatever it holds. */
function changeOf(file: FileStatusEntry): string | undefined {
  if (file.status === "added") return file.status;
  return file.added === null ? undefined : fileStatusFingerprint([file]);
}

const readDrafts = (): CommitDrafts => ({ messages: {}, unticked: {}, ...asPlainRecord(readStoredJson(DRAFTS_KEY)) });

/**
 * What the user has prepared for the next commits. It waits while the review is closed, and over a restart: a file that was
 * unticked must not be committed because of that.
 */
const commitDrafts = perOwner(({ store }: EngineRuntime) => {
  const drafts = createStore(readDrafts());
  const keep = <K extends keyof CommitDrafts>(kind: K, key: string, value: CommitDrafts[K][string]) => {
    const change = (all: CommitDrafts): CommitDrafts => ({ ...all, [kind]: { ...all[kind], [key]: value } });
    drafts.update(change);
    // Other windows keep theirs there, too.
    writeStoredJson(DRAFTS_KEY, change(readDrafts()));
  };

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
      const listed = new Map(files.map((file) => [repository + file.path, file]));
      for (const [key, last] of Object.entries(drafts.getSnapshot().unticked)) {
        if (!last || !key.startsWith(repository)) continue;
        const file = listed.get(key);
        const change = (file && changeOf(file)) ?? last.change;
        if (!file) {
          if (!last.goneAt) keep("unticked", key, { ...last, goneAt: Date.now() });
        } else if (last.goneAt || last.change !== change) {
          // What `git stash` has put away comes back as it was, however late. Another change follows a commit.
          const isAnew = last.goneAt && Date.now() - last.goneAt > LONGEST_HOOKS_MS && last.change !== change;
          keep("unticked", key, isAnew && last.change !== undefined ? undefined : { change });
        }
      }
    }
  };
  followFiles();
  store.subscribe(followFiles);
  return { ...drafts, keep, duringCommit };
});

export function useCommitMessage(directory: string) {
  const drafts = commitDrafts(useRuntime());
  const message = useStoreValue(drafts).messages[directory] ?? "";
  const setMessage = (next: string) => drafts.keep("messages", directory, next);
  /** After a commit that failed. What was written meanwhile stays behind it. */
  const giveBack = (failed: string) => {
    const next = drafts.getSnapshot().messages[directory];
    setMessage(next ? `${failed} ${next}` : failed);
  };
  return { message, setMessage, giveBack };
}

/** Every file is ticked until the user unticks it, and again when it changes anew after it was committed elsewhere. */
export function useCommitSelection(directory: string, repository: string) {
  const runtime = useRuntime();
  const drafts = commitDrafts(runtime);
  useStoreValue(drafts); // draws the view anew after each tick
  const isTicked = (path: string) => drafts.getSnapshot().unticked[keyOf(repository, path)] === undefined;
  /** The paths of those that are ticked at the time of the call. */
  const tickedOf = (files: readonly { readonly path: string }[]) => files.map(({ path }) => path).filter(isTicked);
  const toggle = (path: string) => {
    // As the user sees it: other projects in the repository may still hold an older list.
    const file = runtime.store.get().instances[directory]?.fileStatus?.find((each) => each.path === path);
    const untick = { change: file && changeOf(file) };
    drafts.keep("unticked", keyOf(repository, path), isTicked(path) ? untick : undefined);
  };
  return { tickedOf, toggle, duringCommit: drafts.duringCommit };
}
