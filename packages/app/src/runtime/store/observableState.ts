/** Says of an update that it changed no session record, so that lists of sessions stay as they are. */
export interface UpdateHint {
  readonly directory: string;
  readonly sessionMetadata: "unchanged";
  /** Nothing that a conversation shows has changed either: files, models, catalogues. */
  readonly conversation?: "unchanged";
}

/**
 * A box around a state that is changed in place: nothing may be cached by the identity of what it holds. Use
 * `version`, the runtime's change signal or the revision counters.
 */
export interface ObservableState<T> {
  get(): T;
  /** Number of updates so far. */
  readonly version: number;
  /** The hint of the update whose listeners are being called. */
  readonly updateHint: UpdateHint | undefined;
  update(change: (state: T) => void, hint?: UpdateHint): void;
  subscribe(listener: () => void): () => void;
}

/** After `seal` the state stays as it is: updates that come late do nothing. */
export function createObservableState<T>(state: T): ObservableState<T> & { seal(): void } {
  let isSealed = false;
  let version = 0;
  let updateHint: UpdateHint | undefined;
  const listeners = new Set<{ readonly call: () => void }>();
  return {
    get: () => state,
    get version() {
      return version;
    },
    get updateHint() {
      return updateHint;
    },
    update(change, hint) {
      if (isSealed) return;
      change(state);
      version += 1;
      const outer = updateHint;
      updateHint = hint;
      try {
        for (const listener of [...listeners]) if (listeners.has(listener)) listener.call();
      } finally {
        updateHint = outer;
      }
    },
    subscribe(call) {
      const listener = { call };
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    seal() {
      isSealed = true;
    },
  };
}
