import { createEmitter } from "@ostrel/protocol/collections";
import { deepFreeze } from "@ostrel/protocol/records";
import { useSyncExternalStore } from "react";
import { isValidKnowledgeSelection, type KnowledgeSelection } from "../../state/knowledgeSelection";
import { directorySessionKey } from "../../util/ids";

/** A composer without a session keeps its selection under this key. */
const NEW_SESSION_KEY = "@new-session";

export function knowledgeSelectionKey(sessionID: string | undefined): string {
  return sessionID || NEW_SESSION_KEY;
}

/**
 * The project that the next prompt of each conversation is to be answered with. It goes with the page. No view offers the
 * choice yet: until one calls `set`, prompts are answered with the project that their workspace or session is linked to.
 */
function createKnowledgeSelectionStore() {
  const selections = new Map<string, KnowledgeSelection>();
  const pending = new Set<string>();
  const changes = createEmitter();
  const keyOf = directorySessionKey;

  return {
    subscribe: changes.on,
    get: (directory: string, key: string) => selections.get(keyOf(directory, key)),
    /** A send with it is being prepared. */
    isPending: (directory: string, key: string) => pending.has(keyOf(directory, key)),

    setPending(directory: string, key: string, isPending: boolean): void {
      const id = keyOf(directory, key);
      if (pending.has(id) === isPending) return;
      if (isPending) pending.add(id);
      else pending.delete(id);
      changes.emit();
    },

    set(directory: string, key: string, selection: KnowledgeSelection): void {
      if (!directory || !key || !isValidKnowledgeSelection(selection)) {
        throw new Error("请选择已有会话与有效知识库项目");
      }
      selections.set(keyOf(directory, key), deepFreeze(structuredClone(selection)));
      changes.emit();
    },

    /** Given a selection, it removes only that very one, and only if it isn't meant to stay. */
    clear(directory: string, key: string, selection?: KnowledgeSelection): void {
      const id = keyOf(directory, key);
      const stored = selections.get(id);
      if (selection && (stored !== selection || stored.contextScope === "session")) return;
      if (selections.delete(id)) changes.emit();
    },

    /** The conversation now exists: its selection moves to it, unless it has one. */
    transfer(directory: string, fromKey: string, toKey: string, selection: KnowledgeSelection): void {
      const from = keyOf(directory, fromKey);
      const to = keyOf(directory, toKey);
      if (!toKey || selections.get(from) !== selection || selections.has(to)) return;
      selections.delete(from);
      selections.set(to, selection);
      if (pending.delete(from)) pending.add(to);
      changes.emit();
    },

    clearAll(): void {
      if (selections.size + pending.size === 0) return;
      selections.clear();
      pending.clear();
      changes.emit();
    },
  };
}

export const knowledgeSelectionStore = createKnowledgeSelectionStore();

export function useKnowledgeSelection(directory: string, sessionID?: string): KnowledgeSelection | undefined {
  return useSyncExternalStore(knowledgeSelectionStore.subscribe, () =>
    knowledgeSelectionStore.get(directory, knowledgeSelectionKey(sessionID)),
  );
}
