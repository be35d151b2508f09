import { expect, it } from "vitest";
import { classifyEngineExit, createEngineLogTail, nextEngineRestart, shouldResetRestartAttempts } from "./engine-exit";

it.each([
  [{ code: 1 }, false, "退出码 1"],
  [{ code: null, signal: "SIGTERM" }, false, "退出码 未知，信号 SIGTERM"],
  [{ signal: "SIGKILL" }, true, "疑似内存耗尽（退出码 未知，信号 SIGKILL）"],
  [{ code: 137, signal: "" }, false, "退出码 137"],
  [{ code: 1, logTail: "FATAL: OUT OF MEMORY" }, true, "疑似内存耗尽（退出码 1）"],
  [{ code: 1, logTail: "oom-kill: task" }, true, "疑似内存耗尽（退出码 1）"],
  [{ code: 134, logTail: "memory allocation of 42 bytes failed" }, true, "疑似内存耗尽（退出码 134）"],
  [{ error: new Error("write EPIPE") }, false, "write EPIPE"],
])("tells why it ended: %o", (facts, oom, reason) => {
  expect(classifyEngineExit(facts)).toMatchObject({ oom, reason });
});

it("waits longer each time, and gives up after the fifth", () => {
  const steps = [0, 1, 2, 3, 4, 5].map((used) => nextEngineRestart(used));
  expect(steps.map((step) => (step.action === "restart" ? step.delayMs : step.action))).toEqual([
    1000,
    2000,
    4000,
    8000,
    16000,
    "manual",
  ]);
});

it("renews the budget after ten good minutes only", () => {
  expect(shouldResetRestartAttempts(1_000, 601_000)).toBe(true);
  expect(shouldResetRestartAttempts(1_000, 600_999)).toBe(false);
  expect(shouldResetRestartAttempts(0, 9e12)).toBe(false);
});

it("keeps the end of the output", () => {
  const log = createEngineLogTail(4);
  log.append("abc");
  log.append(Buffer.from("def"));
  expect(log.tail()).toBe("cdef");
});
