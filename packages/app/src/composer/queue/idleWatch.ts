import type { Timers } from "@ostrel/protocol/async";
import type { SendQueueEntry } from "../../state/sendQueueDocument";

export interface IdleWatch {
  /** Since when the entry's session has been seen idle, without a break. */
  noteIdle(entry: SendQueueEntry, status: "idle" | "busy" | "retry"): number | undefined;
  /** Calls `onDue` at that time, once. */
  waitUntil(entry: SendQueueEntry, time: number): void;
  forget(id: string): void;
  /** Forgets all other entries. */
  keepOnly(ids: ReadonlySet<string>): void;
}

export function createIdleWatch(timers: Timers, onDue: () => void): IdleWatch {
  const idleSince = new Map<string, number>();
  const waits = new Map<string, () => void>();

  const forget = (id: string) => {
    idleSince.delete(id);
    waits.get(id)?.();
    waits.delete(id);
  };
  return {
    forget,
    noteIdle({ id }, status) {
      if (status !== "idle") forget(id);
      else if (!idleSince.has(id)) idleSince.set(id, timers.now());
      return idleSince.get(id);
    },
    waitUntil({ id }, time) {
      if (waits.has(id)) return;
      const cancel = timers.after(Math.max(1, time - timers.now()), () => {
        waits.delete(id);
        onDue();
      });
      waits.set(id, cancel);
    },
    keepOnly(ids) {
      for (const id of new Set([...idleSince.keys(), ...waits.keys()])) if (!ids.has(id)) forget(id);
    },
  };
}
