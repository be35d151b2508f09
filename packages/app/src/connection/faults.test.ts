import { systemTimers, type Timers } from "@ostrel/protocol/async";
import { expect, test, vi } from "vitest";
import { createBusyUser } from "../../test/busyUser";
import { runFaults } from "../../test/faultRun";
import { openTestWindow } from "../../test/sessionWindow";

/** Waits before another try are a tenth as long; time-outs stay, since a busy machine answers late. */
const impatientTimers: Timers = {
  now: systemTimers.now,
  after: (delayMs, call) => systemTimers.after(delayMs < 5000 ? delayMs / 10 : delayMs, call),
};

// The long form of this, in a browser and at its real pace, is in the runtime's benchmark.
test("after a row of faults the window knows what the engine knows", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { held, fresh, prompts, askedTwice } = await runFaults({
    cuts: 25,
    maxLifeMs: 80,
    openWindow: async (url, password, directory) =>
      createBusyUser(openTestWindow({ url, password }, { timers: impatientTimers }).runtime, directory),
  });
  expect(held).toEqual(fresh);
  expect(fresh.permissions).not.toEqual([]);
  expect(fresh.questions).not.toEqual([]);
  expect(prompts).toBeGreaterThan(3);
  expect(askedTwice).toBe(0);
});
