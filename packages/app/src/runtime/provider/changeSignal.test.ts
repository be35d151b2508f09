import { expect, test, vi } from "vitest";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { requireRevisionTracker } from "../revision/revisionTracker";
import { getRuntimeChangeSignal } from "./changeSignal";

test("changes wake the views at most thirty times a second, and none is lost while nobody listens", () => {
  const { runtime } = testRuntime();
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  const frames = new Set<() => void>();
  vi.stubGlobal("requestAnimationFrame", (call: () => void) => frames.add(call) && call);
  vi.stubGlobal("cancelAnimationFrame", (call: () => void) => frames.delete(call));
  const signal = getRuntimeChangeSignal(runtime);
  const listener = vi.fn();
  const callsAfterFrame = (ms = 30) => {
    now += ms;
    for (const call of [...frames]) call();
    return listener.mock.calls.length;
  };

  const stop = signal.subscribe(listener);
  for (let count = 0; count < 50; count += 1) runtime.store.update(() => {});
  expect(callsAfterFrame()).toBe(1);
  requireRevisionTracker(runtime).bump(DIRECTORY, "ses_1");
  expect(callsAfterFrame(16)).toBe(1);
  expect(callsAfterFrame(16)).toBe(2);

  runtime.store.update(() => {});
  stop();
  expect(callsAfterFrame()).toBe(2);
  signal.subscribe(listener);
  expect(callsAfterFrame()).toBe(3);
});
