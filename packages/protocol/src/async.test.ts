import { expect, test, vi } from "vitest";
import {
  abortableWait,
  createOwnerGeneration,
  serialChain,
  singleFlight,
  type Timers,
  waitWithAbort,
  withTimeout,
} from "./async";

/** Calls back only when told, and counts what still waits. */
function manualTimers() {
  const waiting = new Set<() => void>();
  const timers: Timers = {
    now: () => 0,
    after(_delay, callback) {
      waiting.add(callback);
      return () => waiting.delete(callback);
    },
  };
  const fire = () => {
    for (const callback of [...waiting]) if (waiting.delete(callback)) callback();
  };
  return { timers, waiting, fire };
}

test("a wait ends with its time, or at once with the signal's reason", async () => {
  const { timers, waiting, fire } = manualTimers();
  const controller = new AbortController();
  const waited = abortableWait(5, controller.signal, timers);
  fire();
  await waited;
  const stopped = abortableWait(5, controller.signal, timers);
  controller.abort("enough");
  await expect(stopped).rejects.toBe("enough");
  await expect(abortableWait(5, controller.signal, timers)).rejects.toBe("enough");
  expect(waiting.size).toBe(0);
});

test("an abort wins over an operation that goes on, whose late failure is ignored", async () => {
  const controller = new AbortController();
  const operation = deferred();
  const result = waitWithAbort(operation.promise, controller.signal);
  controller.abort("gone");
  await expect(result).rejects.toBe("gone");
  operation.reject(new Error("late"));
});

function deferred() {
  let reject: (error: unknown) => void = () => {};
  const promise = new Promise<void>((_resolve, fail) => {
    reject = fail;
  });
  return { promise, reject };
}

test("a time-out aborts the operation, rejects and leaves no timer", async () => {
  const { timers, waiting, fire } = manualTimers();
  let signal: AbortSignal | undefined;
  const slow = withTimeout(
    (given) => {
      signal = given;
      return new Promise(() => {});
    },
    { timeoutMs: 5, timers },
  );
  fire();
  await expect(slow).rejects.toMatchObject({ name: "TimeoutError" });
  expect(signal?.aborted).toBe(true);
  await expect(withTimeout(async () => "fast", { timeoutMs: 5, timers })).resolves.toBe("fast");
  await expect(withTimeout(() => Promise.reject("bad"), { timeoutMs: 5, timers })).rejects.toBe("bad");
  expect(waiting.size).toBe(0);
});

test("callers of one key join the running call; a failed one is forgotten", async () => {
  const flight = singleFlight<string, number>();
  const run = vi.fn(async () => 1);
  expect(await Promise.all([flight("a", run), flight("a", run), flight("b", run)])).toEqual([1, 1, 1]);
  expect(run).toHaveBeenCalledTimes(2);
  await expect(flight("a", () => Promise.reject("bad"))).rejects.toBe("bad");
  expect(await flight("a", async () => 2)).toBe(2);
});

test("chained calls run one after another, past a failure", async () => {
  const chain = serialChain();
  const steps: string[] = [];
  const slow = chain(async () => {
    steps.push("first begins");
    await Promise.resolve();
    steps.push("first ends");
    throw new Error("bad");
  });
  const next = chain(() => steps.push("second"));
  await expect(slow).rejects.toThrow("bad");
  await next;
  expect(steps).toEqual(["first begins", "first ends", "second"]);
});

test("a token is current until directory, session or open state change", () => {
  const owner = createOwnerGeneration();
  owner.update("/a", "ses_1", true);
  const token = owner.capture();
  owner.update("/a", "ses_1", true);
  expect(owner.isCurrent(token)).toBe(true);
  owner.update("/a", "ses_1", false);
  owner.update("/a", "ses_1", true);
  expect(owner.isCurrent(token)).toBe(false);
  const next = owner.capture();
  owner.invalidate();
  expect(owner.isCurrent(next)).toBe(false);
});
