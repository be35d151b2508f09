import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { classifyPromotionFailure, promoteBackgroundTask, promoteBackgroundTaskOnce } from "./promotion";

const ROUTE = "/background-task/*/promote";
const PROMOTED = {
  id: "task 1",
  sessionID: "ses_2",
  parentSessionID: "ses_1",
  mode: "background",
  status: "running",
};

function engineWith(answer: EngineAnswer) {
  const clock = testClock();
  return { clock, engine: testEngine([{ post: ROUTE, ...answer }], clock) };
}

test("two clicks ask the engine once", async () => {
  const { engine } = engineWith({ reply: PROMOTED });
  const ask = () => promoteBackgroundTaskOnce(engine, "/work", "task 1", "ses_1");
  await expect(Promise.all([ask(), ask()])).resolves.toEqual([PROMOTED, PROMOTED]);
  expect(engine.requests.map(({ path, body }) => [path, body])).toEqual([
    ["/background-task/task%201/promote", { parentSessionID: "ses_1" }],
  ]);
});

test("a task that is in the background already counts as moved", async () => {
  const { engine } = engineWith({ status: 409, reply: { message: "Task is already running in background mode" } });
  await expect(promoteBackgroundTask(engine, "/work", "task 1", "ses_1")).resolves.toMatchObject({ id: "task 1" });
});

test.each<[string, EngineAnswer]>([
  ["permission", { status: 409, reply: { message: "Task has a pending permission request" } }],
  ["not-running", { status: 409, reply: { error: "Task is not running" } }],
  ["not-found", { status: 404 }],
  ["unsupported", { status: 501 }],
  ["unknown", { reply: { ...PROMOTED, id: "task 2" } }],
])("a refusal says why: %s", async (reason, answer) => {
  const { engine } = engineWith(answer);
  const error: unknown = await promoteBackgroundTask(engine, "/work", "task 1", "ses_1").catch((each) => each);
  expect(classifyPromotionFailure(error)).toBe(reason);
});

test("an engine that doesn't answer isn't waited for longer than said", async () => {
  const { engine, clock } = engineWith({ reply: PROMOTED, delayMs: 60_000 });
  const moved = promoteBackgroundTask(engine, "/work", "task 1", "ses_1").catch((error) => error);
  await clock.advance(30_000);
  expect(classifyPromotionFailure(await moved)).toBe("timeout");
});
