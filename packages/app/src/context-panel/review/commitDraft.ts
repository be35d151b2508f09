import { useCallback, useEffect, useState } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { reconcileCommitSelection } from "../../thread/models/changes";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import { useStoreValue } from "../../ui/hooks";
import { createStore, perOwner } from "../../util/store";

/**
 * What the user has prepared for the next commit of each project. It waits while the review is closed: a file that was
 * unticked must not be committed because the user looked elsewhere in between.
 */
const commitDrafts = perOwner((_runtime: EngineRuntime) => ({
  messages: createStore<ReadonlyMap<string, string>>(new Map()),
  selections: new Map<string, CommitSelection>(),
}));

interface CommitSelection {
  readonly files: readonly FileChangeEntry[];
  readonly reviewDirectory: string;
  readonly checked: ReadonlySet<string>;
}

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
 * All files are ticked at first. A file that the user unticked stays so as long as it is changed, also while the list
 * of files isn't known.
 */
export function useCommitSelection(
  directory: string,
  files: readonly FileChangeEntry[] | undefined,
  reviewDirectory: string,
) {
  const { selections } = commitDrafts(useRuntime());
  const nothing: CommitSelection = { files: [], reviewDirectory, checked: new Set() };
  const [selection, setSelection] = useState(() => selections.get(directory) ?? nothing);
  let current = selection;
  if (files && (selection.files !== files || selection.reviewDirectory !== reviewDirectory)) {
    const last = selection.reviewDirectory === reviewDirectory ? selection : nothing;
    const previous = last.files.map(({ path }) => path);
    current = { files, reviewDirectory, checked: reconcileCommitSelection(last.checked, previous, files) };
  }
  // Set while rendering, so that no list is ever shown with the ticks of another one.
  if (current !== selection) setSelection(current);
  useEffect(() => {
    selections.set(directory, current);
  }, [selections, directory, current]);
  const toggle = useCallback(
    (path: string) =>
      setSelection((last) => {
        const checked = new Set(last.checked);
        if (!checked.delete(path)) checked.add(path);
        return { ...last, checked };
      }),
    [],
  );
  return { checked: current.checked, toggle };
}
