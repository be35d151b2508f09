import { expect, test } from "vitest";
import { createMessageOwnershipIndex } from "./messageOwnership";

const ids = (...list: string[]) => list.map((id) => ({ id }));

test("a message belongs to the session that named it last", () => {
  const index = createMessageOwnershipIndex();
  index.replaceDirectory("/a", { ses_1: ids("a", "b"), ses_2: ids("c"), ses_3: undefined });
  index.recordMessage("/a", "ses_2", "a");
  expect(["a", "b", "c"].map((id) => index.lookup("/a", id))).toEqual(["ses_2", "ses_1", "ses_2"]);
  expect(index.lookup("/b", "a")).toBeUndefined();
  index.removeMessage("/a", "ses_1", "a");
  index.removeSession("/a", "ses_1");
  expect(["a", "b"].map((id) => index.lookup("/a", id))).toEqual(["ses_2", undefined]);
});

test("only a list that was cut drops messages", () => {
  const index = createMessageOwnershipIndex();
  index.replaceSession("/a", "ses_1", ids("a", "b", "c"));
  expect(index.reconcileBoundedSession("/a", "ses_1", ids("x", "y", "z"))).toBe(false);
  expect(index.lookup("/a", "a")).toBe("ses_1");
  expect(index.reconcileBoundedSession("/a", "ses_1", ids("b", "c"))).toBe(true);
  expect(["a", "b"].map((id) => index.lookup("/a", id))).toEqual([undefined, "ses_1"]);
});
