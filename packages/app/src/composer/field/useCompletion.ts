import { useEffect, useMemo, useState } from "react";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import type { ComposerCore, ComposerState } from "../composerCore";
import { type CompletionEntry, listCompletions, MAX_COMPLETION_ROWS } from "./completion";
import { insertCompletion } from "./completionTrigger";

const FIRST_ASK_DELAY_MS = 120;
const NEXT_ASK_DELAY_MS = 600;
const MAX_FURTHER_ASKS = 6;
const MAX_FILES = 20;

const NO_FILES: readonly string[] = [];

/** The engine's files for a query. A fresh workspace may still be indexing, so an empty answer is asked for again. */
function useFileMatches(core: ComposerCore, query: string | undefined): readonly string[] {
  const [files, setFiles] = useState(NO_FILES);
  useEffect(() => {
    if (query === undefined) {
      setFiles(NO_FILES);
      return;
    }
    const { runtime, directory, timers } = core;
    let isCurrent = true;
    let asksLeft = MAX_FURTHER_ASKS;
    let cancel = () => {};
    const ask = async () => {
      // Without an answer the list stays as it is.
      const found = await runtime.api.findFiles(directory, query, MAX_FILES).catch(() => undefined);
      if (!isCurrent || !found) return;
      setFiles(found);
      if (found.length > 0 || asksLeft === 0) return;
      asksLeft -= 1;
      cancel = timers.after(NEXT_ASK_DELAY_MS, ask);
    };
    cancel = timers.after(FIRST_ASK_DELAY_MS, ask);
    return () => {
      isCurrent = false;
      cancel();
    };
  }, [core, query]);
  return files;
}

export interface Completion {
  readonly entries: readonly CompletionEntry[];
  readonly index: number;
  readonly move: (step: 1 | -1) => void;
  readonly close: () => void;
  /** The marked entry, or the given one. */
  readonly insert: (entry?: CompletionEntry) => void;
}

export function useCompletion(core: ComposerCore, state: ComposerState): Completion {
  const trigger = state.completion;
  const files = useFileMatches(core, trigger?.kind === "file" ? trigger.query : undefined);
  const { directory } = core;
  const catalogue = useRuntimeSelector(({ instances }) => {
    const instance = instances[directory];
    return `${instance?.commands.length}:${instance?.skills.length}`;
  });
  const { mode = "code" } = core.inputs().props;
  const all = useMemo(() => {
    // The lists are replaced as a whole; their lengths tell when.
    const instance = catalogue ? core.instance() : undefined;
    if (!trigger) return [];
    const hasSession = core.sessionID !== "";
    return listCompletions(trigger, {
      files,
      commands: instance?.commands ?? [],
      skills: instance?.skills ?? [],
      mode,
      hasSession,
    });
  }, [core, trigger, files, catalogue, mode]);
  const entries = useMemo(() => all.slice(0, MAX_COMPLETION_ROWS), [all]);
  const index = trigger && trigger.index < entries.length ? trigger.index : 0;
  const close = () => core.update({ completion: undefined });
  return {
    entries,
    index,
    close,
    move(step) {
      if (!trigger || entries.length === 0) return;
      const next = (index + step + entries.length) % entries.length;
      core.update({ completion: { ...trigger, index: next } });
    },
    insert(entry = entries[index]) {
      const { text, mentions } = core.getSnapshot();
      const completed = trigger && entry && insertCompletion(text, trigger, entry.insert);
      close();
      if (!completed) return;
      if (trigger.kind === "file") core.update({ mentions: [...new Set([...mentions, entry.id])] });
      core.setText(completed.text, { caret: completed.caret });
      core.focusField(completed.caret);
    },
  };
}
