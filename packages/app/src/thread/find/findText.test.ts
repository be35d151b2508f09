import { expect, test } from "vitest";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import { conversationFindRows } from "./findRows";
import { findConversationMatches, findTextMatches, nextFindIndex } from "./findText";

test.each([
  ["foo foo bar", "foo bar", ["foo foo bar"]],
  ["bar foo", "foo bar", []],
  ["foo foo bar", "foo", ["foo", "foo"]],
  ["axb a.b", "a.b", ["a.b"]],
  ["ÄPFEL", "äpfel", ["ÄPFEL"]],
  ["foo bar foo", " foo  bar ", ["foo bar"]],
  ["foo", " ", []],
])("in %j the query %j finds %j", (text, query, found) => {
  expect(findTextMatches(text, query).map(({ start, end }) => text.slice(start, end))).toEqual(found);
});

test("steps wrap, and entries of tools aren't searched", () => {
  expect([nextFindIndex(-1, -1, 3), nextFindIndex(2, 1, 3), nextFindIndex(0, 1, 0)]).toEqual([2, 0, -1]);
  const messages = [
    { id: "a", role: "user", text: "x" },
    { id: "b", role: "assistant", text: "x", toolText: undefined },
    { id: "c", role: "system", text: "x" },
  ];
  expect(findConversationMatches(messages, "x").map(({ messageID }) => messageID)).toEqual(["a"]);
  expect(findConversationMatches(messages, "x", 0)).toEqual([]);
});

test("rows hold what the conversation shows", () => {
  const render = () => {
    throw new Error("nothing to render");
  };
  const messages = [userMessage("msg_u", 1), answerMessage("msg_a", 2), answerMessage("msg_b", 3, { summary: true })];
  const parts = {
    ...partsIn("msg_u", textPart("hi"), textPart("hidden", { synthetic: true })),
    ...partsIn("msg_a", toolPart("read")),
  };
  const cached = [{ id: "msg_a", role: "assistant", text: "drawn" }] as const;
  expect(conversationFindRows(messages, parts, cached, render, (text) => `${text}!`)).toEqual([
    { id: "msg_u", role: "user", text: "hi!" },
    cached[0],
  ]);
});
