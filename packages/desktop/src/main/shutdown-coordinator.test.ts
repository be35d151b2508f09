import { expect, it } from "vitest";
import { createShutdownCoordinator } from "./shutdown-coordinator";

function setUp(options: { needsCleanUp?: boolean } = {}) {
  const calls: string[] = [];
  const cleanUps: { resolve(): void; reject(error: Error): void }[] = [];
  const coordinator = createShutdownCoordinator({
    hasOwnedEngine: () => options.needsCleanUp ?? true,
    stopOwnedEngine: () => {
      calls.push("clean up");
      return new Promise((resolve, reject) => cleanUps.push({ resolve, reject }));
    },
    quit: () => calls.push("quit"),
    quitAndInstall: (silent, runAfter) => calls.push(`install ${silent} ${runAfter}`),
    onCleanupError: (error) => calls.push(`failed: ${error instanceof Error ? error.message : ""}`),
  });
  const settle = async (error?: Error) => {
    await expect.poll(() => cleanUps).not.toHaveLength(0);
    const cleanUp = cleanUps.shift();
    if (error) cleanUp?.reject(error);
    else cleanUp?.resolve();
  };
  const notice = () => {
    const event = { cancelled: false, cancel: () => (event.cancelled = true) };
    return event;
  };
  return { coordinator, calls, settle, notice };
}

it("cleans up once for a quit, a signal and another quit, and lets the second notice pass", async () => {
  const { coordinator, calls, settle, notice } = setUp();
  const first = notice();
  const all = [coordinator.handleBeforeQuit(first), coordinator.handleSignal(), coordinator.handleBeforeQuit(notice())];
  await settle();
  await Promise.all(all);
  const second = notice();
  await coordinator.handleBeforeQuit(second);
  expect(calls).toEqual(["clean up", "quit"]);
  expect([first.cancelled, second.cancelled]).toEqual([true, false]);
});

it("quits at once while there is nothing to end", async () => {
  const { coordinator, calls, notice } = setUp({ needsCleanUp: false });
  const event = notice();
  await coordinator.handleBeforeQuit(event);
  expect([event.cancelled, calls]).toEqual([false, []]);
});

it("turns a quit into an install that comes meanwhile", async () => {
  const { coordinator, calls, settle, notice } = setUp();
  const quit = coordinator.handleBeforeQuit(notice());
  const install = coordinator.installUpdate();
  await settle();
  await Promise.all([quit, install]);
  expect(calls).toEqual(["clean up", "install false true"]);
  // When the installer has refused, the next install doesn't clean up again.
  expect(coordinator.resetFailedInstall()).toBe(true);
  expect(coordinator.resetFailedInstall()).toBe(false);
  await coordinator.installUpdate();
  expect(calls).toEqual(["clean up", "install false true", "install false true"]);
  expect(coordinator.resetFailedInstall()).toBe(true);
  await coordinator.handleSignal();
  expect(calls.at(-1)).toBe("quit");
  expect(coordinator.resetFailedInstall()).toBe(false);
});

it("quits in spite of a failed clean-up, but doesn't install after one", async () => {
  const quitting = setUp();
  const quit = quitting.coordinator.handleSignal();
  await quitting.settle(new Error("stuck"));
  await quit;
  expect(quitting.calls).toEqual(["clean up", "failed: stuck", "quit"]);

  const installing = setUp();
  const install = installing.coordinator.installUpdate();
  await Promise.all([installing.settle(new Error("stuck")), expect(install).rejects.toThrow("stuck")]);
  const again = installing.coordinator.installUpdate();
  await installing.settle();
  await again;
  expect(installing.calls).toEqual(["clean up", "clean up", "install false true"]);
});
