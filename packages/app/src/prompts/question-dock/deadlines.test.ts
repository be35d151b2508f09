import type { QuestionRecord } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, testRuntime, testSession } from "../../../test/runtime";
import { createQuestionActivityReporter, watchQuestionDeadline } from "./deadlines";

const question = (id: string, fields: Partial<QuestionRecord> = {}): QuestionRecord => ({
  id,
  sessionID: "ses_1",
  kind: "ordinary",
  status: "waiting",
  revision: 1,
  deadline: 5000,
  questions: [{ header: "Colour", question: "Which?", options: [] }],
  ...fields,
});

test("questions whose time is up are looked at once, together", async () => {
  const questions = [question("que_1"), question("que_2"), question("que_3")];
  const { page, runtime } = testRuntime([
    { get: "/session", reply: [testSession("ses_1")] },
    { get: "/question", reply: questions, times: 1 },
    {
      get: "/question",
      reply: [questions[0], question("que_2", { status: "timed-out", revision: 2 }), questions[2]],
      delayMs: 100,
    },
  ]);
  await runtime.actions.hydrateInstance(DIRECTORY);
  const asked = () => page.engine.requests.filter(({ path }) => path === "/question").length;
  const before = asked();
  const told: string[] = [];
  const watch = (each: QuestionRecord) =>
    watchQuestionDeadline(runtime, DIRECTORY, each, (state) => told.push(`${each.id} ${state}`), 8000, page.clock);
  const [, , stopThird] = questions.map(watch);
  stopThird?.();
  await page.clock.advance(4999);
  expect([told, asked() - before]).toEqual([[], 0]);
  await page.clock.advance(101);
  // The second question has ended meanwhile. The refreshed list says that, not the check.
  expect(told).toEqual(["que_1 checking", "que_2 checking", "que_1 checked"]);
  expect(asked() - before).toBe(1);
  watch(question("que_1"));
  await page.clock.advance(10_000);
  expect(asked() - before).toBe(1);
});

test("the engine is told that the user works on a question, until it needs no more reports", async () => {
  const results = ["extended", "extended", "settled"];
  const { page, runtime } = testRuntime([
    { post: "/question/que_late/activity", status: 404 },
    { post: "/question/*/activity", reply: () => ({ requestID: "que_1", result: results.shift() }), delayMs: 50 },
  ]);
  const { report } = createQuestionActivityReporter(runtime.transport, { now: page.clock.now, createID: () => "me" });
  const sent = () =>
    page.engine.requests.flatMap(({ path, body }) => (path.endsWith("/activity") ? [[path, body]] : []));
  for (let key = 0; key < 100; key += 1) {
    void report(DIRECTORY, question("que_1"));
    void report(DIRECTORY, question("que_late"));
    void report(DIRECTORY, question("que_calm", { autoReply: "never" }));
    await page.clock.advance(500);
  }
  const beat = (sequence: number) => ["/question/que_1/activity", { clientID: "me", sequence }];
  expect(sent()).toEqual([beat(1), ["/question/que_late/activity", { clientID: "me", sequence: 1 }], beat(2), beat(3)]);
});
