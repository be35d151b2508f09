import type { SessionGoal } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { type GoalReadPhase, startGoalRead } from "./goalRead";

const goal = (objective: string): SessionGoal => ({
  sessionID: "ses_1",
  objective,
  status: "active",
  turns: 0,
  maxTurns: 10,
  time: { created: 1, updated: 1 },
});

async function read(reply: unknown, delayMs = 100) {
  const { runtime, page } = testRuntime([{ get: "/goal?sessionID=ses_1", reply, delayMs }]);
  await runtime.actions.hydrateInstance(DIRECTORY);
  const phases: GoalReadPhase[] = [];
  const stop = startGoalRead({
    runtime,
    directory: DIRECTORY,
    sessionID: "ses_1",
    onPhase: (phase) => phases.push(phase),
    onGoal: () => {},
  });
  return { page, phases, runtime, stop, stored: () => runtime.store.get().instances[DIRECTORY]?.goals["ses_1"] };
}

test("an answer that comes late doesn't undo a newer goal", async () => {
  const { page, phases, runtime, stored } = await read(goal("Old"));
  runtime.store.update((state) => {
    const instance = state.instances[DIRECTORY];
    if (instance) instance.goals["ses_1"] = goal("New");
  });
  await page.clock.advance(200);
  expect(stored()?.objective).toBe("New");
  expect(phases).toEqual(["loading", "ready"]);
});

test("a goal is read, missing, or can't be read", async () => {
  for (const [reply, delayMs, phase] of [
    [goal("Every gauge agrees"), 0, "ready"],
    [null, 0, "empty"],
    [{ sessionID: "ses_other" }, 0, "error"],
    [null, 20_000, "error"],
  ] as const) {
    const { page, phases, stop } = await read(reply, delayMs);
    await page.clock.advance(10_000);
    expect(phases).toEqual(["loading", phase]);
    stop();
  }
});
