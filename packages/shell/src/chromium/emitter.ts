import type { Events } from "../port";

export interface Emitter<M> extends Events<M> {
  emit<K extends keyof M>(event: K, ...value: M[K] extends void ? [] : [value: M[K]]): void;
  /** How many listen to an event. */
  count(event: keyof M): number;
}

export function createEmitter<M>(): Emitter<M> {
  const listeners = new Map<keyof M, Set<(value: never) => void>>();
  return {
    on(event, listener) {
      const known = listeners.get(event) ?? new Set();
      // A function of its own, so that the same listener may be given twice and stopped once.
      const own = (value: never) => listener(value);
      listeners.set(event, known.add(own));
      return () => known.delete(own);
    },
    emit(event, ...[value]) {
      for (const listener of [...(listeners.get(event) ?? [])]) listener(value as never);
    },
    count: (event) => listeners.get(event)?.size ?? 0,
  };
}
