import { expect, test } from "vitest";
import { type TestClock, testClock } from "../../../test/clock";
import { createWorkspaceSwitchController, type WorkspaceSwitchOptions } from "./switchController";

/** A switch whose host and page behave as `describe` says. */
function setUp(describe: (clock: TestClock) => Partial<WorkspaceSwitchOptions> = () => ({})) {
  const clock = testClock();
  const options = describe(clock);
  let current = "/old";
  const binds: string[] = [];
  const controller = createWorkspaceSwitchController({
    isValid: (directory) => directory.startsWith("/"),
    getCurrent: () => current,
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
  expect(controller.getSnapshot()).toMatchObject({ phase: "failed", committing: false });
});

test("a host that answers late is bound back before anything goes on", async () => {
  const { clock, controller, binds } = setUp((time) => ({
    invoke: (directory) => (directory === "/new" ? answerAfter(time, 12_000) : Promise.resolve(true)),
  }));
  const change = controller.change("/new");
  await clock.advance(10_000);
  expect(await change).toBe(false);
  expect(controller.getSnapshot()).toMatchObject({ phase: "failed", committing: true });
  expect(await controller.change("/other")).toBe(false);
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
