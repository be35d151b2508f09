import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { expect, test, vi } from "vitest";
import { testPage } from "../../../test/page";
import { onStorageChange } from "../../util/storage";
import { completedGoalStorageKey, createCompletedGoalMemory, findCompletedGoalForMessage } from "./completedGoals";

const goal = (completed: number, fields: object = {}) => ({
  sessionID: "ses_1",
  objective: "Ship it",
  status: "done",
  turns: 1,
  maxTurns: 5,
  time: { created: 1, updated: completed, completed },
  ...fields,
});
const createMemory = (page: ReturnType<typeof testPage>) =>
  createCompletedGoalMemory({ storage: page.storage, onChange: onStorageChange });

test("remembers each goal once, the latest 50 of them, and only what is sound", () => {
  const memory = createMemory(testPage());
  const read = () => memory.read("/w", "ses_1");
  for (const bad of [null, goal(2, { status: "active" }), goal(2, { objective: "x".repeat(20_001) }), goal(0)]) {
    memory.remember("/w", "ses_1", bad);
  }
  expect(read()).toEqual([]);
  memory.remember("/w", "ses_1", goal(2));
  memory.remember("/w", "ses_1", goal(2, { time: { created: 1, updated: 9, completed: 2 }, reason: "all green" }));
  expect(read()).toMatchObject([{ reason: "all green" }]);
  for (let completed = 3; completed <= 52; completed += 1) memory.remember("/w", "ses_1", goal(completed));
  expect(read()).toHaveLength(50);
  expect(read()[0]?.time.completed).toBe(3);
});

test("other windows see it, and a full storage loses nothing in this one", () => {
  const page = testPage();
  const memory = createMemory(page);
  const listener = vi.fn();
  const stop = memory.subscribe("/w", "ses_1", listener);
  page.writeElsewhere(completedGoalStorageKey("/w", "ses_1"), { version: 1, goals: [goal(2)] });
  expect(memory.read("/w", "ses_1")).toHaveLength(1);
  page.storage.refuseWrites();
  memory.remember("/w", "ses_1", goal(3));
  expect(memory.read("/w", "ses_1")).toHaveLength(2);
  memory.clear("/w", "ses_1");
  expect(memory.read("/w", "ses_1")).toEqual([]);
  expect(listener).toHaveBeenCalledTimes(3);
  stop();
});

test("finds the answer that completed a goal only when there is no doubt", () => {
  const message = (id: string, created: number, fields: Partial<MessageInfo> = {}): MessageInfo => ({
    id,
    sessionID: "ses_1",
    role: "assistant",
    parentID: "ask",
    finish: "stop",
    time: { created, completed: created },
    ...fields,
  });
  const ask = message("ask", 2, { role: "user" });
  const parts = (id: string): MessagePart[] => [
    { id: "p", sessionID: "ses_1", messageID: id, type: "text", text: "Done" },
  ];
  const find = (answers: MessageInfo[], fields: object = {}) =>
    findCompletedGoalForMessage({
      goal: goal(10, fields),
      messages: [ask, ...answers],
      partsByMessageID: Object.fromEntries(answers.map((answer) => [answer.id, parts(answer.id)])),
    })?.messageID;
  expect(find([message("a", 3)])).toBe("a");
  expect(find([message("a", 3), message("b", 4)])).toBeUndefined();
  expect(find([message("a", 3), message("b", 4, { finish: "length" })], { lastJudgedMessageID: "b" })).toBe("b");
  expect(find([message("a", 3, { finish: "tool-calls" })])).toBeUndefined();
  expect(find([message("a", 11)])).toBeUndefined();
});
