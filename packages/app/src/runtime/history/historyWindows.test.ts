import type { MessageEntry } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { legacyHistoryLimit, type MergeOptions, mergeHistoryPage, visibleHistoryMessageIds } from "./historyWindows";

const entry = (time: number): MessageEntry => ({
  info: { id: `msg_${time}`, sessionID: "ses_1", role: "user", time: { created: time } },
  parts: [],
});
const entries = (...times: number[]) => times.map(entry);

test.each<[string, number[], number[], Partial<MergeOptions>, number[]]>([
  ["a complete latest page replaces all", [1, 2, 3, 4, 5], [3, 4, 5], { replaceLatest: true }, [3, 4, 5]],
  [
    "one that isn't keeps what is older",
    [1, 2, 3, 4, 5],
    [3, 5],
    { replaceLatest: true, completeLatest: false },
    [1, 2, 3, 5],
  ],
  [
    "what came during the load stays",
    [3, 4, 9],
    [3, 4],
    { replaceLatest: true, baselineIDs: new Set(["msg_3", "msg_4"]) },
    [3, 4, 9],
  ],
  ["an older page goes before", [5, 6], [1, 2], {}, [1, 2, 5, 6]],
  ["a page that overlaps is woven in", [2, 5], [1, 3, 5], {}, [1, 2, 3, 5]],
  [
    "the window tells how far a page reaches",
    [1, 2, 3],
    [3],
    {
      replaceLatest: true,
      completeLatest: false,
      window: [
        { id: "msg_2", created: 2 },
        { id: "msg_3", created: 3 },
      ],
    },
    [1, 3],
  ],
])("%s", (_name, held, page, options, expected) => {
  const messages = entries(...held).map((each) => each.info);
  const merged = mergeHistoryPage(messages, entries(...page), { replaceLatest: false, limit: 100, ...options });
  expect(merged.map((message) => message.time.created)).toEqual(expected);
});

test("a prompt stays although the latest page begins with its reply of the same moment", () => {
  const prompt = { ...entry(1).info, id: "msg_b" };
  const reply: MessageEntry = { info: { ...prompt, id: "msg_a", role: "assistant", parentID: "msg_b" }, parts: [] };
  const options = { replaceLatest: true, completeLatest: false, limit: 1 };
  expect(mergeHistoryPage([prompt, reply.info], [reply], options)).toEqual([prompt, reply.info]);
});

test("an engine without pages is asked for a longer list", () => {
  expect([legacyHistoryLimit(250, true), legacyHistoryLimit(0, true), legacyHistoryLimit(250, false)]).toEqual([
    350, 100, 100,
  ]);
});

test("held-back records are chosen by their time, at the ends of the conversation without a limit", () => {
  const rows = [{ messages: [{ id: "b", created: 2 }] }, { messages: [{ id: "c", created: 3 }] }];
  const record = (messageID: string, created: number) =>
    ({ kind: "message", messageID, created, revision: "", bytes: 1 }) as const;
  const deferred = [record("a", 1), record("x", 2.5), record("d", 4)];
  expect(visibleHistoryMessageIds(rows, deferred, false, false)).toEqual(["b", "c", "x"]);
  expect(visibleHistoryMessageIds(rows, deferred, true, true)).toEqual(["b", "c", "a", "x", "d"]);
});
