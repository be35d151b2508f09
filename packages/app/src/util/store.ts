import { createEmitter } from "@ostrel/protocol/collections";

/** What a view reads with `useSyncExternalStore`. An unchanged snapshot stays the same object. */
export interface Store<T> {
  getSnapshot(): T;
  subscribe(listener: () => void): () => void;
}

export interface WritableStore<T> extends Store<T> {
  /** Replaces the snapshot and tells the listeners, unless it is the same one. */
  set(next: T): void;
  /** Like `set`, with a function of the current snapshot; returning that snapshot changes nothing. */
  update(change: (current: T) => T): void;
}

/** Holds one frozen snapshot. Listeners are called at once, in the order in which they came. */
export function createStore<T>(initial: T): WritableStore<T> {
  let snapshot = Object.freeze(initial);
  const changes = createEmitter();
  const set = (next: T) => {
    if (Object.is(next, snapshot)) return;
    snapshot = Object.freeze(next);
    changes.emit();
  };
  return {
    getSnapshot: () => snapshot,
    subscribe: changes.on,
    set,
    update: (change) => set(change(snapshot)),
  };
}

/** For `update`: changes some fields. Where they have these values already, nobody is told. */
export const withFields =
  <T extends object>(change: Partial<T>) =>
  (current: T): T => {
    const isNew = Object.keys(change).some((key) => !Object.is(current[key as keyof T], change[key as keyof T]));
    return isNew ? { ...current, ...change } : current;
  };

/** One value for each owner, made at first use. It is held weakly and goes with its owner. */
export function perOwner<K extends object, V>(make: (owner: K) => V): (owner: K) => V {
  const values = new WeakMap<K, { readonly value: V }>();
  return (owner) => {
    const known = values.get(owner);
    if (known) return known.value;
    const value = make(owner);
    values.set(owner, { value });
    return value;
  };
}
