import { expect, onTestFinished, test, vi } from "vitest";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { requireRevisionTracker } from "../revision/revisionTracker";
import { getRuntimeChangeSignal } from "./changeSignal";

test("changes wake the views at most thirty times a second, and none is lost while nobody listens", () => {
  const { runtime } = testRuntime();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.stubGlobal("requestAnimationFrame", () => {});
  vi.stubGlobal("cancelAnimationFrame", () => {});
  vi.stubGlobal("document", Object.assign(new EventTarget(), { hidden: false, timeline: { currentTime: 0 } }));
  const signal = getRuntimeChangeSignal(runtime);
  const listener = vi.fn();
  const callsAfterFrame = () => {
    vi.advanceTimersByTime(16);
    return listener.mock.calls.length;
  };

  const stop = signal.subscribe(listener);
  for (let count = 0; count < 50; count += 1) runtime.store.update(() => {});
  expect(callsAfterFrame()).toBe(1);
  requireRevisionTracker(runtime).bump(DIRECTORY, "ses_1");
  expect(callsAfterFrame()).toBe(1);
  expect(callsAfterFrame()).toBe(2);

  runtime.store.update(() => {});
  stop();
  expect([callsAfterFrame(), callsAfterFrame()]).toEqual([2, 2]);
  signal.subscribe(listener);
  expect(callsAfterFrame()).toBe(3);
});
