import type { Timers } from "@ostrel/protocol/async";

export interface TestClock extends Timers {
  /** Timers that wait. */
  readonly pending: number;
  /** Moves on, calls what is due in its order, and lets promises settle after each call. */
  advance(ms: number): Promise<void>;
}

/** A clock that moves only when told. */
export function testClock(start = 0): TestClock {
  let now = start;
  let order = 0;
  let waiting: { readonly at: number; readonly order: number; readonly callback: () => void }[] = [];
  return {
    now: () => now,
    after(delayMs, callback) {
      const timer = { at: now + Math.max(0, delayMs), order: order++, callback };
      waiting.push(timer);
      return () => {
        waiting = waiting.filter((other) => other !== timer);
      };
    },
    get pending() {
      return waiting.length;
    },
    async advance(ms) {
      const end = now + ms;
      await settle();
      for (;;) {
        const due = waiting.filter((timer) => timer.at <= end).sort((a, b) => a.at - b.at || a.order - b.order)[0];
        if (!due) break;
        waiting = waiting.filter((timer) => timer !== due);
        now = Math.max(now, due.at);
        due.callback();
        await settle();
      }
      now = end;
    },
  };
}

/** Lets everything happen that waits for no clock: promises, streams, messages. */
export function settle(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 0));
}
