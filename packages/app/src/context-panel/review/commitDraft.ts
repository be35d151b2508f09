import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { readStoredJson, writeStoredJson } from "../../state/storedJson";
import { useStoreValue } from "../../ui/hooks";
import { normalizeWorkspacePathKey } from "../../util/paths";
import { onStorageChange } from "../../util/storage";
import { createStore, perOwner } from "../../util/store";

const DRAFTS_KEY = "ostrel.commitDrafts.v1";

interface CommitDrafts {
  /** Of each project. */
  readonly messages: Readonly<Record<string, string | undefined>>;
  /** By their repository and their path in there. Whatever happens to a file, it stays until the user ticks it. */
  readonly unticked: Readonly<Record<string, true | undefined>>;
}

/** Windows writes the same folder in several ways. */
const keyOf = (repository: string, path: string) => `${normalizeWorkspacePathKey(repository)}\0${path}`;
const readDrafts = (): CommitDrafts => ({ messages: {}, unticked: {}, ...asPlainRecord(readStoredJson(DRAFTS_KEY)) });

/** What the user has prepared for the next commits: the same in all windows, and after a restart. */
const commitDrafts = perOwner((_runtime: EngineRuntime) => {
  const drafts = createStore(readDrafts());
  onStorageChange((key) => {
    if (key === DRAFTS_KEY) drafts.set(readDrafts());
  });
  const keep = <K extends keyof CommitDrafts>(kind: K, key: string, value: CommitDrafts[K][string]) => {
    const change = (all: CommitDrafts): CommitDrafts => ({ ...all, [kind]: { ...all[kind], [key]: value } });
    drafts.update(change);
    writeStoredJson(DRAFTS_KEY, change(readDrafts()));
  };
  return { ...drafts, keep };
});

export function useCommitMessage(directory: string) {
  const drafts = commitDrafts(useRuntime());
  const message = useStoreValue(drafts).messages[directory] ?? "";
  const setMessage = (next: string) => drafts.keep("messages", directory, next || undefined);
  /** After a commit that failed. What was written meanwhile stays below it. */
  const giveBack = (failed: string) => {
    const next = drafts.getSnapshot().messages[directory];
    setMessage(next ? `${failed}\n${next}` : failed);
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
  const toggle = (path: string) => drafts.keep("unticked", keyOf(repository, path), isTicked(path) || undefined);
  return { tickedOf, toggle };
}
