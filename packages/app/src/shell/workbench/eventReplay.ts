import { rebuildWindowEvent, WORKBENCH_OPEN_EVENTS } from "../../ui/heldEvents";

export interface EventReplay {
  /** Listens until the returned function is called. */
  start(): () => void;
  /** The workbench is there: it gets what it has missed. */
  ready(): void;
  drop(): void;
  isReplaying(): boolean;
}

/**
 * Holds what asks the workbench to open something while its code is still loading: the last event of each kind, in the
 * order in which the kinds came.
 */
export function createEventReplay(page: EventTarget, onHeld: () => void): EventReplay {
  const held = new Map<string, Event>();
  let isReady = false;
  let replaying = false;
  const hold = (event: Event) => {
    if (isReady || replaying) return;
    held.set(event.type, rebuildWindowEvent(event));
    onHeld();
  };
  return {
    start() {
      for (const name of WORKBENCH_OPEN_EVENTS) page.addEventListener(name, hold);
      return () => {
        for (const name of WORKBENCH_OPEN_EVENTS) page.removeEventListener(name, hold);
      };
    },
    ready() {
      isReady = true;
      const events = [...held.values()];
      held.clear();
      replaying = true;
      try {
        for (const event of events) page.dispatchEvent(event);
      } finally {
        replaying = false;
      }
    },
    drop: () => held.clear(),
    isReplaying: () => replaying,
  };
}
