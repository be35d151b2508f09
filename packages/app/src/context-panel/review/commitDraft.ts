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
  /** The paths of these files, and those that were unticked before they went. */
  readonly known: readonly string[];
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
 * All files are ticked at first. A file that the user unticked stays so, also when it is gone for a while: hooks put away
 * what isn't committed while they run.
 */
export function useCommitSelection(
  directory: string,
  files: readonly FileChangeEntry[] | undefined,
  reviewDirectory: string,
) {
  const { selections } = commitDrafts(useRuntime());
  const nothing: CommitSelection = { files: [], known: [], reviewDirectory, checked: new Set() };
  const [selection, setSelection] = useState(() => selections.get(directory) ?? nothing);
  let current = selection;
  if (files && (selection.files !== files || selection.reviewDirectory !== reviewDirectory)) {
    const last = selection.reviewDirectory === reviewDirectory ? selection : nothing;
    const unticked = last.known.filter((path) => !last.checked.has(path));
    const known = [...new Set([...unticked, ...files.map(({ path }) => path)])];
    current = { files, known, reviewDirectory, checked: reconcileCommitSelection(last.checked, last.known, files) };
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
