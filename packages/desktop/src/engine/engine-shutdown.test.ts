import { type ChildProcess, spawn } from "node:child_process";
import { expect, it } from "vitest";
import { isAlive } from "../util/process";
import { createEmergencyEngineStop, createOwnedEngineShutdown } from "./engine-shutdown";

/** Starts a real process that first runs `code`, and waits until it has done so. */
async function startChild(code: string): Promise<ChildProcess> {
  const child = spawn(process.execPath, ["-e", `${code}; console.log("up"); setInterval(() => {}, 1000)`]);
  await new Promise((resolve) => child.stdout.once("data", resolve));
  return child;
}

function shutdownOf(child: ChildProcess, { owned = true, graceMs = 30_000 } = {}) {
  const cleared: unknown[] = [];
  const ownership = { getEngine: () => child, isOwned: () => owned };
  const shutdown = createOwnedEngineShutdown({
    ...ownership,
    clearOwnedEngine: (gone) => cleared.push(gone),
    graceMs,
    killMs: 30_000,
  });
  return { ...shutdown, ...createEmergencyEngineStop(ownership), cleared };
}

it("asks first, kills what doesn't listen, and forgets it only then", async () => {
  const stubborn = await startChild('process.on("SIGTERM", () => {})');
  const { stopOwnedEngine, cleared } = shutdownOf(stubborn, { graceMs: 50 });
  const first = stopOwnedEngine();
  expect(stopOwnedEngine()).toBe(first);
  expect(cleared).toEqual([]);
  await first;
  expect({ signal: stubborn.signalCode, cleared: cleared.length }).toEqual({ signal: "SIGKILL", cleared: 1 });

  const polite = await startChild("");
  await shutdownOf(polite).stopOwnedEngine();
  expect(polite.signalCode).toBe("SIGTERM");
});

it("leaves an engine alone that isn't the host's", async () => {
  const child = await startChild("");
  const adopted = shutdownOf(child, { owned: false });
  await adopted.stopOwnedEngine();
  expect([adopted.emergencyStopSync(), isAlive(child)]).toEqual([false, true]);
  const gone = new Promise((resolve) => child.once("exit", resolve));
  expect(shutdownOf(child).emergencyStopSync()).toBe(true);
  await gone;
  expect(shutdownOf(child).emergencyStopSync()).toBe(false);
});
