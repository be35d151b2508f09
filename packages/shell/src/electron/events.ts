import type { Cancellable, Events, Stop } from "../port";

// The listeners of Electron's many objects have no common type.
// biome-ignore lint/suspicious/noExplicitAny: see above
type Listener = (...values: any[]) => void;
export interface Emitter {
  on(event: string, listener: Listener): unknown;
  off(event: string, listener: Listener): unknown;
}

export function listen(target: Emitter, event: string, listener: Listener): Stop {
  target.on(event, listener);
  return () => target.off(event, listener);
}

/** Makes `on` of a table that says how each event is heard. */
export function eventsOf<M>(table: { [K in keyof M]: (take: (value: M[K]) => void) => Stop }): Events<M>["on"] {
  return (event, listener) => table[event](listener);
}

export const cancellable = (take: (event: Cancellable) => void) => (event: { preventDefault(): void }) =>
  take({ cancel: () => event.preventDefault() });
