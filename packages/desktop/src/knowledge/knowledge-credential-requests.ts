import { KnowledgeError } from "./knowledge-error";

/** Runs the operation once the earlier one has settled, however it ended. */
export async function afterCredentialWork<T>(
  previous: Promise<unknown>,
  operation: () => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  await previous.catch(() => {}); // the earlier caller gets this failure
  if (signal?.aborted) throw new KnowledgeError("cancelled", "Cancelled");
  return operation();
}

interface Running {
  readonly controller: AbortController;
  readonly settled: Promise<unknown>;
}

/** Credential actions by window and request id, so that a page can cancel its own. */
export function createCredentialRequestRegistry() {
  const running = new Map<number, Map<string, Running>>();
  const abortAll = (requests: Iterable<Running>) => {
    for (const { controller } of requests) controller.abort();
  };

  return {
    async run<T>(pageId: number, requestID: string, task: (signal: AbortSignal) => Promise<T>): Promise<T> {
      const requests = running.get(pageId) ?? new Map<string, Running>();
      if (requests.has(requestID)) throw new KnowledgeError("invalid_request", "Credential request id in use");
      const controller = new AbortController();
      const work = task(controller.signal);
      running.set(pageId, requests.set(requestID, { controller, settled: work.catch(() => {}) }));
      try {
        return await work;
      } finally {
        requests.delete(requestID);
        if (requests.size === 0 && running.get(pageId) === requests) running.delete(pageId);
      }
    },
    /** Resolves once the cancelled action has settled. */
    async cancel(pageId: number, requestID: string): Promise<void> {
      const request = running.get(pageId)?.get(requestID);
      request?.controller.abort();
      await request?.settled;
    },
    release(pageId: number): void {
      abortAll(running.get(pageId)?.values() ?? []);
    },
    abort(): void {
      for (const requests of running.values()) abortAll(requests.values());
    },
  };
}
