import { abortableWait } from "@ostrel/protocol/async";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { textDigest } from "../../runtime/revision/textDigest";
import { gitStatusDirectory } from "../../runtime/store/gitStatus";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { useStoreValue } from "../../ui/hooks";
import { normalizeWorkspacePathKey } from "../../util/paths";
import { onStorageChange } from "../../util/storage";
import { createStore, perOwner } from "../../util/store";
import { fileEventTouchesPath } from "../diff/diffClient";
import { getEngineFiles } from "../preview/engineFiles";

const DRAFTS_KEY = "ostrel.commitDrafts.v1";
const MAX_CONTENT_BYTES = 4 * 1024 * 1024;
/** After an edit was followed, the file rests for so many times as long: a log is written all the time. */
const PAUSE_PER_READ = 5;

interface UntickedFile {
  /** Tells what it held when it was last listed. */
  readonly content?: string;
  /** It has left the list and still holds that. */
  readonly isCommitted?: boolean;
}

interface CommitDrafts {
  /** Of each project. */
  readonly messages: Readonly<Record<string, string | undefined>>;
  /** By their repository and their path in there. */
  readonly unticked: Readonly<Record<string, UntickedFile | undefined>>;
}

/** Windows writes the same folder in several ways. */
const keyOf = (repository: string, path: string) => `${normalizeWorkspacePathKey(repository)}\0${path}`;
const readDrafts = (): CommitDrafts => ({ messages: {}, unticked: {}, ...asPlainRecord(readStoredJson(DRAFTS_KEY)) });

/** What the user has prepared for the next commits: the same in all windows, and after a restart. */
const commitDrafts = perOwner((runtime: EngineRuntime) => {
  const { api, store } = runtime;
  const drafts = createStore(readDrafts());
  onStorageChange((key) => {
    if (key === DRAFTS_KEY) drafts.set(readDrafts());
  });
  const keep = <K extends keyof CommitDrafts>(kind: K, key: string, value: CommitDrafts[K][string]) => {
    const change = (all: CommitDrafts): CommitDrafts => ({ ...all, [kind]: { ...all[kind], [key]: value } });
    drafts.update(change);
    writeStoredJson(DRAFTS_KEY, change(readDrafts()));
  };

  /**
   * An unticked file gets its tick back with the next change after it was committed elsewhere. Then it has left the list
   * as it was, while a stash, a hook or the user who takes the change back leaves an older text.
   */
  const followFile = async (repository: string, path: string, isListed: boolean) => {
    const readText = async () =>
      textDigest((await getEngineFiles(runtime).fileContent(repository, path, MAX_CONTENT_BYTES)).content);
    const now = await readText();
    const key = keyOf(repository, path);
    const known = readDrafts().unticked[key];
    // What has left the list with another text was put away or taken back.
    if (known?.content === now ? known.isCommitted === !isListed : !isListed) return;
    // The list may be older than the text, and a stash may come and go meanwhile.
    const file = (await api.fileStatus(repository, true)).find((each) => each.path === path);
    if (isListed !== (file !== undefined) || now !== (await readText())) return;
    // By now the user may have ticked it, in any window, or unticked its next change.
    const last = readDrafts().unticked[key];
    const isSame = last?.content === now;
    if (!last || !(isListed || isSame)) return;
    // A file that comes back as a new one was only ignored, and one that comes back as it was is the same change.
    const isAnew = last.isCommitted && file?.status !== "added" && !isSame;
    keep("unticked", key, isAnew ? undefined : { content: now, isCommitted: !isListed });
  };
  /** What can't be read stays unticked until the user ticks it. */
  const follow = (...file: Parameters<typeof followFile>) => followFile(...file).catch(() => {});
  /** Files that are read or rest after an edit. True: there was another one meanwhile. */
  const resting = new Map<string, boolean>();
  const followEdit = async (repository: string, path: string): Promise<void> => {
    const key = keyOf(repository, path);
    if (resting.has(key)) {
      resting.set(key, true);
      return;
    }
    resting.set(key, false);
    const startedAt = performance.now();
    await follow(repository, path, true);
    await abortableWait(PAUSE_PER_READ * (performance.now() - startedAt));
    const isOutdated = resting.get(key);
    resting.delete(key);
    if (isOutdated) void followEdit(repository, path);
  };
  const seenLists = new WeakSet<object>();
  const followFiles = () => {
    const unticked = Object.entries(drafts.getSnapshot().unticked).flatMap(([key, file]) => (file ? [key] : []));
    // Called with each piece that an agent writes.
    if (unticked.length === 0) return;
    const state = store.get();
    for (const [directory, instance] of Object.entries(state.instances)) {
      const files = instance?.fileStatus;
      if (!files) continue;
      const isNew = !seenLists.has(files);
      seenLists.add(files);
      const repository = gitStatusDirectory(state, directory);
      const owner = keyOf(repository, "");
      for (const key of unticked) {
        if (!key.startsWith(owner)) continue;
        const path = key.slice(owner.length);
        const isListed = files.some((each) => each.path === path);
        if (isNew) void follow(repository, path, isListed);
        // A file may also change without changing the list.
        else if (fileEventTouchesPath(runtime, repository, path)) void followEdit(repository, path);
      }
    }
  };
  followFiles();
  store.subscribe(followFiles);
  const setTicked = (repository: string, path: string, isTicked: boolean) => {
    keep("unticked", keyOf(repository, path), isTicked ? undefined : {});
    if (!isTicked) void follow(repository, path, true);
  };
  return { ...drafts, keep, setTicked };
});

export function useCommitMessage(directory: string) {
  const drafts = commitDrafts(useRuntime());
  const message = useStoreValue(drafts).messages[directory] ?? "";
  const setMessage = (next: string) => drafts.keep("messages", directory, next || undefined);
  /** After a commit that failed. What was written meanwhile stays behind it. */
  const giveBack = (failed: string) => {
    const next = drafts.getSnapshot().messages[directory];
    setMessage(next ? `${failed} ${next}` : failed);
  };
  return { message, setMessage, giveBack };
}

/** Every file is ticked until the user unticks it. */
export function useCommitSelection(repository: string) {
  const drafts = commitDrafts(useRuntime());
  useStoreValue(drafts); // draws the view anew after each tick
  const isTicked = (path: string) => !drafts.getSnapshot().unticked[keyOf(repository, path)];
  /** The paths of those that are ticked at the time of the call. */
  const tickedOf = (files: readonly { readonly path: string }[]) => files.map(({ path }) => path).filter(isTicked);
  const toggle = (path: string) => drafts.setTicked(repository, path, !isTicked(path));
  return { tickedOf, toggle };
}
