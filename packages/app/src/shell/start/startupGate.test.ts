import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { createStartupGate, STARTUP_CONNECTING } from "./startupGate";

test("the screen stays while one holder gives way to the next, and goes after the last", async () => {
  const gate = createStartupGate();
  const shown: (boolean | undefined)[] = [];
  gate.subscribe(() => shown.push(gate.getSnapshot()?.failed));
  const first = gate.acquire(STARTUP_CONNECTING);
  gate.finishInitialCommit();
  await settle();
  first();
  const second = gate.acquire({ failed: false });
  await settle();
  expect(gate.getSnapshot()).toBe(STARTUP_CONNECTING);
  expect(shown).toEqual([]);

  const failed = gate.acquire({ failed: true, reason: "timeout" });
  expect(gate.getSnapshot()).toMatchObject({ reason: "timeout" });
  failed();
  failed();
  await settle();
  expect(gate.getSnapshot()).toBe(STARTUP_CONNECTING);
  second();
  await settle();
  expect(gate.getSnapshot()).toBeUndefined();
  expect(shown).toEqual([true, false, undefined]);

  // Views that only belong to the start don't bring it back; others do.
  gate.acquire(STARTUP_CONNECTING, true);
  expect(gate.getSnapshot()).toBeUndefined();
  gate.acquire(STARTUP_CONNECTING);
  expect(gate.getSnapshot()).toBe(STARTUP_CONNECTING);
});
