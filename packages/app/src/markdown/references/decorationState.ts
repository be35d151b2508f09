import { artifactNameKey } from "./labels";

/** What the sections of one text know together: each document gets one card, and bare names follow their file. */

export interface PendingReference {
  control: Element;
  readonly rawTarget: string;
  readonly absolutePath: string;
  readonly label: string;
  verified: boolean;
}

export interface WorkspaceDecorationState {
  /** Files that `sandbox:` links name, with the number of sections that do. */
  readonly inferredArtifacts: Map<string, number>;
  /** The card that stands for a document. */
  readonly renderedCards: Map<string, Element>;
  readonly cardsByRoot: Map<Element, Map<string, Element>>;
  readonly pendingByName: Map<string, Set<PendingReference>>;
  readonly pendingByRoot: Map<Element, Set<PendingReference>>;
  readonly pendingControls: Set<Element>;
  /** Names whose inferred files have come or gone since the last look. */
  readonly changedArtifactNames: Set<string>;
}

export function createWorkspaceDecorationState(): WorkspaceDecorationState {
  return {
    inferredArtifacts: new Map(),
    renderedCards: new Map(),
    cardsByRoot: new Map(),
    pendingByName: new Map(),
    pendingByRoot: new Map(),
    pendingControls: new Set(),
    changedArtifactNames: new Set(),
  };
}

export function knownArtifacts(state: WorkspaceDecorationState, artifacts: readonly string[]): string[] {
  return [...new Set([...artifacts, ...state.inferredArtifacts.keys()])];
}

function addTo<K, V>(sets: Map<K, Set<V>>, key: K, value: V): void {
  const set = sets.get(key);
  if (set) set.add(value);
  else sets.set(key, new Set([value]));
}

export function addPending(
  state: WorkspaceDecorationState,
  root: Element,
  directory: string,
  record: PendingReference,
): void {
  state.pendingControls.add(record.control);
  addTo(state.pendingByName, artifactNameKey(directory, record.rawTarget), record);
  addTo(state.pendingByRoot, root, record);
}

function removePending(state: WorkspaceDecorationState, record: PendingReference): void {
  state.pendingControls.delete(record.control);
  for (const [name, records] of state.pendingByName) {
    if (records.delete(record) && records.size === 0) state.pendingByName.delete(name);
  }
}

/** Adds the files that a section's links name. Returns how to take them back. */
export function addInferredArtifacts(
  state: WorkspaceDecorationState,
  directory: string,
  paths: Iterable<string>,
): () => void {
  const own = new Set(paths);
  for (const path of own) {
    const count = state.inferredArtifacts.get(path) ?? 0;
    if (count === 0) state.changedArtifactNames.add(artifactNameKey(directory, path));
    state.inferredArtifacts.set(path, count + 1);
  }
  return () => {
    for (const path of own) {
      const count = (state.inferredArtifacts.get(path) ?? 0) - 1;
      if (count > 0) {
        state.inferredArtifacts.set(path, count);
        continue;
      }
      state.inferredArtifacts.delete(path);
      state.changedArtifactNames.add(artifactNameKey(directory, path));
    }
  };
}

/** Forgets everything of a section that goes away. */
export function forgetRoot(state: WorkspaceDecorationState, root: Element): void {
  forgetCards(state, root, () => true);
  for (const record of state.pendingByRoot.get(root) ?? []) removePending(state, record);
  state.pendingByRoot.delete(root);
}

/** Forgets cards and mentions that a patch has taken out of the section. */
export function pruneRoot(state: WorkspaceDecorationState, root: Element): void {
  forgetCards(state, root, (card) => !root.contains(card));
  const records = state.pendingByRoot.get(root);
  for (const record of records ?? []) {
    if (root.contains(record.control)) continue;
    records?.delete(record);
    removePending(state, record);
  }
}

function forgetCards(state: WorkspaceDecorationState, root: Element, isGone: (card: Element) => boolean): void {
  const cards = state.cardsByRoot.get(root);
  if (!cards) return;
  for (const [key, card] of cards) {
    if (!isGone(card)) continue;
    cards.delete(key);
    if (state.renderedCards.get(key) === card) state.renderedCards.delete(key);
  }
  if (cards.size === 0) state.cardsByRoot.delete(root);
}
