import { expect, test } from "vitest";
import { type TestStorage, testStorage } from "../../../test/storage";
import { createSessionAttentionStore, sessionAttentionKey } from "./attentionStore";
import type { SessionOutcome } from "./sessionOutcome";

const KEY = sessionAttentionKey("/work", "ses_1");
const done = (id: string) => JSON.stringify(["done", id, []]);
const failed = (...ids: string[]) => JSON.stringify(["error", ids]);

function outcome(fields: Partial<SessionOutcome> = {}): SessionOutcome {
  return {
    directory: "/work",
    sessionID: "ses_1",
    running: false,
    ready: true,
    retiredOutcomeIDs: [],
    ...fields,
  };
}

function open(storage: TestStorage) {
  const store = createSessionAttentionStore(storage);
  const consume = (fields: Partial<SessionOutcome>) => {
    store.consume([outcome(fields)]);
    return store.getSnapshot().has(KEY);
  };
  return { store, consume };
}

test("an outcome is unread only if it comes while the window follows the session", () => {
  const { store, consume } = open(testStorage());
  expect(consume({ outcomeID: done("a1") })).toBe(false);
  expect(consume({ running: true })).toBe(false);
  expect(consume({ outcomeID: done("a2") })).toBe(true);
  store.markRead("/work", "ses_1", done("a1"));
  expect(store.getSnapshot().has(KEY)).toBe(true);
  store.markRead("/work", "ses_1", done("a2"));
  expect(consume({ outcomeID: done("a2") })).toBe(false);
});

test("a failure that was read stays read when another one joins it", () => {
  const { store, consume } = open(testStorage());
  consume({ running: true });
  expect(consume({ outcomeID: failed("x") })).toBe(true);
  store.markRead("/work", "ses_1");
  expect(consume({ outcomeID: failed("x", "y") })).toBe(true);
  store.markRead("/work", "ses_1");
  expect(consume({ outcomeID: failed("y") })).toBe(false);
  consume({ running: true });
  expect(consume({ outcomeID: failed("z") })).toBe(true);
  // The user has sent another prompt.
  expect(consume({ outcomeID: failed("z"), retiredOutcomeIDs: [failed("z")] })).toBe(false);
});

test("what is read in one window is read in the other, and after a restart", () => {
  const storage = testStorage();
  const [here, there] = [open(storage), open(storage)];
  for (const { consume } of [here, there]) {
    consume({ running: true });
    expect(consume({ outcomeID: done("a1") })).toBe(true);
  }
  let changes = 0;
  there.store.subscribe(() => {
    changes += 1;
  });
  here.store.markRead("/work", "ses_1");
  there.store.refresh();
  there.store.refresh();
  expect([there.store.getSnapshot().size, changes]).toEqual([0, 1]);

  there.consume({ running: true });
  there.consume({ outcomeID: done("a2") });
  expect(open(storage).consume({ outcomeID: done("a2") })).toBe(true);
});

test("a full storage changes nothing for this window", () => {
  const storage = testStorage();
  const { store, consume } = open(storage);
  storage.refuseWrites();
  consume({ running: true });
  expect(consume({ outcomeID: done("a1") })).toBe(true);
  store.markRead("/work", "ses_1");
  expect(consume({ outcomeID: done("a1") })).toBe(false);
});

test("the unread list of an earlier version is taken over once", () => {
  const storage = testStorage({ "ostrel.session-attention.v1": { version: 1, unread: [KEY, "junk", 5] } });
  expect(open(storage).consume({ outcomeID: done("a1") })).toBe(true);
});

test("an unread outcome stays while no messages are loaded: in this window, the next one, and after a start", () => {
  const storage = testStorage();
  const { store, consume } = open(storage);
  const unloaded = { ready: false };
  consume({ running: true });
  consume({ outcomeID: done("a1") });
  expect(consume(unloaded)).toBe(true);
  expect(open(storage).store.unreadOutcome("/work", "ses_1")).toBe("done");

  consume({ running: true });
  consume({ outcomeID: failed("message:a2"), retiredOutcomeIDs: [failed("task:old")] });
  const next = open(storage);
  expect([next.store.unreadOutcome("/work", "ses_1"), next.store.unreadOutcomes("/work")]).toEqual([
    "error",
    ["error"],
  ]);
  store.markRead("/work", "ses_1");
  expect(consume(unloaded)).toBe(false);
  expect(next.consume(unloaded)).toBe(false);
});

test("after the user has stopped a turn, nothing from before it is unread", () => {
  const storage = testStorage();
  const { consume } = open(storage);
  consume({ running: true });
  consume({ outcomeID: failed("receipt:5") });
  consume({ running: true });
  expect(consume({ outcomeID: JSON.stringify(["cancelled"]) })).toBe(false);
  expect(open(storage).store.getSnapshot().size).toBe(0);
});

test("of many receipts the read ones go first, and what stands unread never goes", () => {
  const storage = testStorage();
  const { store } = open(storage);
  const end = (sessionID: string, id: string) => {
    store.consume([outcome({ sessionID, running: true })]);
    store.consume([outcome({ sessionID, outcomeID: done(id) })]);
  };
  for (let n = 0; n < 12; n += 1) end(`ses_unread_${n}`, "a");
  for (let n = 0; n < 600; n += 1) {
    end(`ses_${n}`, "a");
    store.markRead("/work", `ses_${n}`);
  }
  for (let n = 0; n < 9; n += 1) end("ses_unread_0", `a${n}`);
  expect(open(storage).store.getSnapshot().size).toBe(12);
  const { receipts } = JSON.parse(storage.getItem("ostrel.session-attention.v2") ?? "");
  expect([receipts.length, receipts.at(-1)[1].length]).toEqual([500, 4]);
});
