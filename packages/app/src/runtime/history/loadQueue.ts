/** One load at a time for each workspace; the session that the user looks at goes first. */
export interface HistoryLoadQueue {
  select(key: string | undefined): void;
  /** A cancelled entry ends with undefined, without having run. */
  enqueue<T>(directory: string, key: string, run: () => Promise<T>): Promise<T | undefined>;
  cancel(key: string): void;
  dispose(): void;
}

interface PendingLoad {
  readonly key: string;
  readonly start: () => Promise<void>;
  readonly drop: () => void;
}

export function createHistoryLoadQueue(): HistoryLoadQueue {
  const directories = new Map<string, { isRunning: boolean; pending: PendingLoad[] }>();
  let selected: string | undefined;
  let isDisposed = false;

  function pump(directory: string): void {
    const queue = directories.get(directory);
    if (!queue || queue.isRunning || isDisposed) return;
    const index = Math.max(
      0,
      queue.pending.findIndex((entry) => entry.key === selected),
    );
    const [next] = queue.pending.splice(index, 1);
    if (!next) {
      directories.delete(directory);
      return;
    }
    queue.isRunning = true;
    void next.start().then(() => {
      queue.isRunning = false;
      pump(directory);
    });
  }

  return {
    select(key) {
      selected = key;
    },
    enqueue(directory, key, run) {
      if (isDisposed) return Promise.reject(new DOMException("History queue disposed", "AbortError"));
      const queue = directories.get(directory) ?? { isRunning: false, pending: [] };
      directories.set(directory, queue);
      return new Promise((resolve, reject) => {
        const start = () => Promise.resolve().then(run).then(resolve, reject);
        queue.pending.push({ key, start, drop: () => resolve(undefined) });
        pump(directory);
      });
    },
    cancel(key) {
      for (const queue of directories.values()) {
        for (const entry of queue.pending) if (entry.key === key) entry.drop();
        queue.pending = queue.pending.filter((entry) => entry.key !== key);
      }
    },
    dispose() {
      isDisposed = true;
      for (const queue of directories.values()) for (const entry of queue.pending) entry.drop();
      directories.clear();
      selected = undefined;
    },
  };
}
