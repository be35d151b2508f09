import { expect, test } from "vitest";
import { type TestClock, testClock } from "../../../test/clock";
import { WorkspaceAdmissionError } from "./admissionError";
import { startWorkspaceAuthRecovery } from "./authRecovery";
import { createWorkspaceSwitchController, type WorkspaceSwitchOptions } from "./switchController";

/** A host and a page of which the test says how they behave. */
function setUp(describe: (clock: TestClock) => Partial<WorkspaceSwitchOptions<string>> = () => ({})) {
  const clock = testClock();
  const options = describe(clock);
  let current = "/old";
  const binds: string[] = [];
  const controller = createWorkspaceSwitchController<string>({
    isValid: (directory) => directory.startsWith("/"),
    getCurrent: () => current,
    backgroundPreparation: true,
    prepare: async (directory) => directory,
    valid: () => true,
    admit: () => true,
    commit(directory) {
      current = directory;
    },
    timers: clock,
    ...options,
    invoke: async (directory) => {
      binds.push(directory);
      return options.invoke ? options.invoke(directory) : true;
    },
  });
  return { clock, controller, binds, current: () => current };
}

const answerAfter = (clock: TestClock, ms: number) =>
  new Promise<boolean>((resolve) => {
    clock.after(ms, () => resolve(true));
  });

test("a workspace takes work once the window has moved and it is ready", async () => {
  const { clock, controller, current } = setUp();
  const change = controller.change("/new");
  expect(controller.canDispatch("/new")).toBe(false);
  expect(await change).toBe(true);
  await clock.advance(0);
  expect(current()).toBe("/new");
  expect(controller.getSnapshot()).toMatchObject({ phase: "idle", readiness: { directory: "/new", phase: "ready" } });
  expect(controller.canDispatch("/new")).toBe(true);
});

test("of two changes in a row only the last one reaches the host", async () => {
  const { controller, binds } = setUp();
  expect(await Promise.all([controller.change("/a"), controller.change("/b")])).toEqual([false, true]);
  expect(binds).toEqual(["/b"]);
});

test("a refusal binds the host to the old workspace again", async () => {
  const { clock, controller, binds, current } = setUp(() => ({ invoke: async (directory) => directory === "/old" }));
  expect(await controller.change("/new")).toBe(false);
  await clock.advance(0);
  expect(binds).toEqual(["/new", "/old"]);
  expect(current()).toBe("/old");
  expect(controller.getSnapshot()).toMatchObject({ phase: "failed", failure: "commit", committing: false });
});

test("a host that answers late is bound back before anything goes on", async () => {
  const { clock, controller, binds } = setUp((time) => ({
    invoke: (directory) => (directory === "/new" ? answerAfter(time, 12_000) : Promise.resolve(true)),
  }));
  const change = controller.change("/new");
  await clock.advance(10_000);
  expect(await change).toBe(false);
  expect(controller.getSnapshot()).toMatchObject({ phase: "failed", failure: "commit", committing: true });
  expect(await controller.change("/other")).toBe(false);
  expect(controller.canDispatch("/old")).toBe(false);
  await clock.advance(2000);
  expect(binds).toEqual(["/new", "/old"]);
  expect(controller.getSnapshot()).toMatchObject({ phase: "failed", committing: false });
});

test("when the host can't be bound back, only a repair helps", async () => {
  let isDown = true;
  const { clock, controller, binds } = setUp(() => ({ invoke: async () => !isDown }));
  await controller.change("/new");
  await clock.advance(0);
  expect(controller.getSnapshot().committing).toBe(true);
  isDown = false;
  expect(await controller.retry()).toBe(true);
  expect(binds).toEqual(["/new", "/old", "/old", "/new"]);
  expect(controller.getSnapshot()).toMatchObject({ phase: "idle", committing: false });
});

test("a cancelled change is rolled back when the host has answered", async () => {
  const { clock, controller, current } = setUp((time) => ({ invoke: () => answerAfter(time, 100) }));
  const change = controller.change("/new");
  await clock.advance(50);
  controller.cancel();
  expect(controller.getSnapshot()).toMatchObject({ phase: "committing", committing: true });
  await clock.advance(200);
  expect(await change).toBe(false);
  expect(current()).toBe("/old");
  expect(controller.getSnapshot()).toMatchObject({ phase: "idle", committing: false });
});

test.each([
  ["by itself after 1, 2 and 4 s", false, [0, 1000, 3000, 7000]],
  ["by the sign-in loop after 1, 3 and 10 s", true, [0, 1000, 4000, 14_000]],
])("a workspace that isn't ready is tried again %s", async (_name, isDelegated, expected) => {
  const attempts: number[] = [];
  const { clock, controller } = setUp((time) => ({
    prepare: async () => {
      attempts.push(time.now());
      throw new WorkspaceAdmissionError("timeout");
    },
  }));
  if (isDelegated) {
    const directory = () => "/old";
    const subscribeAuth = () => () => {};
    startWorkspaceAuthRecovery({ controller, directory, auth: () => "ready", subscribeAuth, timers: clock });
  }
  await controller.change("/old");
  await clock.advance(100_000);
  expect(attempts).toEqual(expected);
});

test("an expired sign-in waits for the user", async () => {
  const preparations: string[] = [];
  const { clock, controller } = setUp(() => ({
    prepare: async (directory) => {
      preparations.push(directory);
      throw new WorkspaceAdmissionError("auth", { status: "expired" });
    },
  }));
  await controller.change("/old");
  await clock.advance(100_000);
  expect(preparations).toHaveLength(1);
  expect(controller.getSnapshot().readiness).toMatchObject({ failure: "auth", authentication: "expired" });
});
