import { withTimeout } from "@ostrel/protocol/async";
import { useEffect, useMemo, useRef, useState } from "react";
import { useRecords, useRuntimeSelector } from "../../runtime/provider/hooks";
import type { WorkspaceMode } from "../../state/activeSession";
import { focusedElement, nextFocusIndex } from "../../ui/layers";
import { pathBaseName } from "../../util/paths";
import type { ComposerCore, ComposerState } from "../composerCore";
import { type CompletionEntry, fileEntry, listCompletions, MAX_COMPLETION_ROWS } from "./completion";
import { type CompletionTrigger, insertCompletion } from "./completionTrigger";

const FIRST_ASK_DELAY_MS = 120;
const NEXT_ASK_DELAY_MS = 600;
const MAX_FURTHER_ASKS = 6;
const MAX_FILES = 20;
/** A search that takes longer counts as empty: else Enter could never send. */
const SEARCH_LIMIT_MS = 15_000;
/** How long Enter or Tab waits for the files that fit the word. */
const TAKE_LIMIT_MS = 1500;

interface FoundFiles {
  readonly query?: string;
  readonly files: readonly string[];
}

const NO_FILES: FoundFiles = { files: [] };

/** The engine's files for a query. A fresh workspace may still be indexing, so an empty answer is asked for again. */
function useFileMatches(core: ComposerCore, query: string | undefined) {
  const [found, setFound] = useState(NO_FILES);
  useEffect(() => {
    if (query === undefined) {
      setFound(NO_FILES);
      return;
    }
    const { runtime, directory, timers } = core;
    const current = new AbortController();
    let asksLeft = MAX_FURTHER_ASKS;
    let cancel = () => {};
    const ask = async () => {
      const search = (signal: AbortSignal) => runtime.api.findFiles(directory, query, MAX_FILES, signal);
      const limits = { timeoutMs: SEARCH_LIMIT_MS, signal: current.signal, timers };
      const files = await withTimeout(search, limits).catch(() => undefined);
      if (current.signal.aborted) return;
      setFound({ query, files: files ?? [] });
      if (!files || files.length > 0 || asksLeft === 0) return;
      asksLeft -= 1;
      cancel = timers.after(NEXT_ASK_DELAY_MS, ask);
    };
    cancel = timers.after(FIRST_ASK_DELAY_MS, ask);
    return () => {
      // The next letter's search doesn't wait for this one.
      current.abort();
      cancel();
    };
  }, [core, query]);
  return {
    files: found.files,
    /** The list still answers what was typed before. */
    isPending: query !== undefined && found.query !== query,
  };
}

export interface Completion {
  readonly entries: readonly CompletionEntry[];
  readonly index: number;
  readonly move: (step: 1 | -1) => void;
  readonly close: () => void;
  readonly insert: (entry: CompletionEntry) => void;
  /** The entries still answer what was typed before. */
  readonly isPending: boolean;
  /**
   * Inserts the marked entry, else the first. What is still being looked for is waited for; if there is nothing, or
   * nothing that the word means, `otherwise` happens.
   */
  readonly take: (otherwise?: () => void) => void;
}

/**
 * "看一下@tide" means "src/Tide.ts"; "给方法加上@Test" neither "OrderTest.java" nor "test.js": then no row is marked, and
 * Enter sends the word.
 */
function isMeant({ query, isSure }: CompletionTrigger, path: string): boolean {
  const name = pathBaseName(path);
  return isSure || [name, name.toLowerCase()].some((each) => each.normalize().startsWith(query.normalize()));
}

export function useCompletion(core: ComposerCore, state: ComposerState, mode: WorkspaceMode = "code"): Completion {
  const trigger = state.completion;
  const { files, isPending } = useFileMatches(core, trigger?.kind === "file" ? trigger.query : undefined);
  const { directory, sessionID, runtime } = core;
  const isCommand = trigger !== undefined && trigger.kind !== "file";
  // The user, the agent or another window may have made some since.
  useEffect(() => {
    if (isCommand) runtime.actions.refreshCommands(directory);
  }, [isCommand, runtime, directory]);
  // The lists are replaced as a whole; their names tell when.
  const catalogue = useRuntimeSelector(({ instances }) => {
    const { commands = [], skills = [] } = instances[directory] ?? {};
    return [...commands, ...skills].map(({ name }) => name).join();
  });
  const all = useRecords(
    catalogue,
    ({ instances }) => {
      if (!trigger) return [];
      const { commands = [], skills = [] } = instances[directory] ?? {};
      return listCompletions(trigger, { files, commands, skills, mode, hasSession: sessionID !== "" });
    },
    [directory, sessionID, trigger, files, mode],
  );
  const entries = useMemo(() => all.slice(0, MAX_COMPLETION_ROWS), [all]);
  // The list may change under the user's hand: the mark stays on its entry.
  const marked = entries.findIndex(({ id }) => id === trigger?.marked);
  const index = marked < 0 && trigger ? entries.findIndex(({ label }) => isMeant(trigger, label)) : marked;
  const close = () => core.update({ completion: undefined });
  /** The word for which Enter or Tab was pressed before its files were found. */
  const taking = useRef<CompletionTrigger>(undefined);
  const insert = (entry: CompletionEntry, at = trigger, hasTypedOn = false) => {
    // While an input method composes, its letters aren't in this text: the entry takes their place.
    const { text } = core.getSnapshot();
    core.whenComposed(() => {
      if (at?.start === taking.current?.start) taking.current = undefined;
      const end = hasTypedOn && at ? at.end : text.length;
      const completed = at && insertCompletion(text.slice(0, end), at, entry.insert);
      close();
      if (!completed) return;
      if (at.kind === "file") core.chosenFiles.add(entry.id);
      const typed = hasTypedOn ? (core.editor()?.getSnapshot().selection.end ?? at.end) - at.end : 0;
      const caret = completed.caret + typed;
      core.setText(completed.text + text.slice(end), { caret });
      core.focusField(caret);
    });
  };

  /** Inserts the first file that fits the word as it was when the key was pressed. */
  const takeFound = async (wanted: CompletionTrigger, otherwise?: () => void) => {
    if (taking.current) return;
    taking.current = wanted;
    // Marks the row to be: Enter right behind Tab must not send the word without its file.
    if (!otherwise) core.update({ completion: { ...wanted, isSure: true } });
    const { text: before } = core.getSnapshot();
    const found = await withTimeout(() => core.runtime.api.findFiles(directory, wanted.query, MAX_FILES), {
      timeoutMs: TAKE_LIMIT_MS,
      timers: core.timers,
    }).catch(() => undefined);
    core.whenComposed(() => {
      // The files have been listed meanwhile, and the user has chosen one.
      if (taking.current !== wanted) return;
      taking.current = undefined;
      const { text, completion } = core.getSnapshot();
      const hasTypedOn = text !== before;
      // The user has closed the list.
      if (!hasTypedOn && !completion) return;
      const path = found?.find((each) => isMeant(wanted, each)) ?? (otherwise ? undefined : found?.[0]);
      if (path !== undefined) insert(fileEntry(path), wanted, hasTypedOn);
      // After a failed search for what surely names a file nothing happens: the key can be pressed again.
      else if ((found || !wanted.isSure) && !hasTypedOn) otherwise?.();
    });
  };

  return {
    entries,
    index,
    close,
    move(step) {
      const entry = entries[nextFocusIndex(entries.length, index, step < 0) ?? -1];
      if (trigger && entry) core.update({ completion: { ...trigger, marked: entry.id } });
    },
    insert(entry) {
      insert(entry);
      // Ends the word that an input method is composing: a click doesn't, and the next letters would go into it.
      focusedElement()?.blur();
    },
    isPending,
    take(otherwise) {
      const entry = entries[Math.max(0, index)];
      // What the arrow keys have marked is meant, even if the list still answers what was typed before.
      if (trigger && isPending && marked < 0) void takeFound(trigger, otherwise);
      else if (entry) insert(entry);
    },
  };
}
