import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, textPart, toolPart, userMessage } from "../../../test/records";
import { buildTurnOwnership } from "../../session/turns/messageTurns";
import type { PartsByMessage } from "../../thread/models/records";
import { compactConversationMessages, filterTimelineMessages } from "./messages";
import type { TranscriptRow } from "./rows";
import { buildTranscriptTimeline } from "./timeline";

type Entry = readonly [message: MessageInfo, ...parts: MessagePart[]];

function timelineOf(entries: readonly Entry[], activeTurnID?: string) {
  const messages = entries.map(([message]) => message);
  const parts: PartsByMessage = Object.fromEntries(
    entries.map(([{ id: messageID }, ...own]) => [
      messageID,
      own.map((part, index) => ({ ...part, id: `${messageID}-${index}`, messageID })),
    ]),
  );
  const ownership = buildTurnOwnership(messages, parts);
  return buildTranscriptTimeline({
    messages: filterTimelineMessages(messages, messages, parts),
    parts,
    ownership,
    activeTurnID,
    pendingTurnIDs: new Set(),
    continuousTurnIDs: new Set(),
    verifiedFinalMessageIDs: new Set(),
  });
}

/** "u" for a prompt, "work(…)" with its parts, "answer(…)" with its text. */
function outline(rows: readonly TranscriptRow[]): string[] {
  return rows.map((row) => {
    if (row.kind === "activity-turn") return `work(${row.nodes.map(({ part }) => part.type).join(" ")}) ${row.status}`;
    const text = row.parts.map((part) => (part.type === "text" ? part.text : part.type)).join(" ");
    return `${row.message.role === "user" ? "prompt" : "answer"}(${text})`;
  });
}

const thought = (text: string): MessagePart => ({ ...textPart(text), type: "reasoning", time: { start: 1, end: 2 } });

const prompt: Entry = [userMessage("msg_u", 1), textPart("Why?")];

test("a turn is a prompt, one row for its work, and its answer", () => {
  const { rows, presentationRowIDByMessageID, finalMessageIDs } = timelineOf([
    prompt,
    [answerMessage("msg_a", 2, { finish: "tool-calls" }), thought("Let me see"), toolPart("read")],
    [answerMessage("msg_b", 4), textPart("Because.")],
  ]);
  expect(outline(rows)).toEqual(["prompt(Why?)", "work(reasoning tool) completed", "answer(Because.)"]);
  expect(presentationRowIDByMessageID.get("msg_a")).toBe(rows[1]?.id);
  expect([...finalMessageIDs]).toEqual(["msg_b"]);
});

test("what the agent said last is the answer of a turn that is over, even if it called tools meanwhile", () => {
  const said = [textPart("Fixed."), toolPart("todowrite"), textPart("All tests pass.")];
  const step: Entry = [answerMessage("msg_b", 4, { finish: "tool-calls" }), ...said];
  const earlier: Entry = [answerMessage("msg_a", 2), textPart("Half of it is done.")];
  expect(outline(timelineOf([prompt, step], "msg_u").rows)).toEqual(["prompt(Why?)", "work(text tool text) running"]);
  expect(outline(timelineOf([prompt, earlier, step]).rows)).toEqual([
    "prompt(Why?)",
    "work(text tool) completed",
    "answer(Fixed. All tests pass.)",
  ]);
  // A compaction in mid-turn: more follows.
  const compaction: Entry = [userMessage("msg_c", 6), { ...textPart(""), type: "compaction", auto: true }];
  const { rows } = timelineOf([prompt, step, compaction, [answerMessage("msg_d", 7), textPart("All done.")]]);
  expect(outline(rows).filter((row) => row.startsWith("answer"))).toEqual(["answer(All done.)"]);
  // A letter that came in meanwhile: more follows, or only a last call.
  const letter = textPart("Hello", { synthetic: true, metadata: { kind: "peer-message", body: "Hello" } });
  const answersAfterLetter = (...last: Entry) =>
    outline(timelineOf([prompt, step, [userMessage("msg_c", 6), letter], last]).rows).filter((row) =>
      row.startsWith("answer"),
    );
  expect(answersAfterLetter(answerMessage("msg_d", 7), textPart("All done."))).toEqual(["answer(All done.)"]);
  expect(answersAfterLetter(answerMessage("msg_d", 7, { finish: "tool-calls" }), toolPart("todowrite"))).toEqual([
    "answer(Fixed. All tests pass.)",
  ]);
});

test("an answer holds no thoughts and none of the system's words", () => {
  const { rows } = timelineOf([
    prompt,
    [answerMessage("msg_a", 2), thought("Hm"), textPart("Because."), textPart("hidden", { synthetic: true })],
  ]);
  expect(outline(rows).at(-1)).toBe("answer(Because.)");
});

test("an answer stays when a result of earlier background work arrives after it", () => {
  const report = "<!-- orvane-background-task-reminder: -->\nbackground task tool_1 (Research) completed.";
  const { rows } = timelineOf([
    prompt,
    [answerMessage("msg_a", 2), textPart("Because.")],
    [userMessage("msg_v", 3, { turn: "continuation" }), textPart(report, { synthetic: true })],
    [answerMessage("msg_b", 4, { parentID: "msg_v" }), textPart("The research says so, too.")],
  ]);
  expect(outline(rows).filter((row) => row.startsWith("answer"))).toEqual([
    "answer(Because.)",
    "answer(The research says so, too.)",
  ]);
});

test("a turn that has only begun is just its prompt", () => {
  const { finish: _, ...openAnswer } = answerMessage("msg_a", 2, { time: { created: 2 } });
  const { rows } = timelineOf([prompt, [openAnswer]], "msg_u");
  expect(outline(rows)).toEqual(["prompt(Why?)"]);
});

test.each(["error", "failed"])("one call with the status %s marks the work of its turn", (status) => {
  const { rows } = timelineOf([
    prompt,
    [answerMessage("msg_a", 2, { finish: "tool-calls" }), toolPart("read"), toolPart("bash", { status, error: "no" })],
    [answerMessage("msg_b", 4), textPart("It failed.")],
  ]);
  expect(outline(rows)[1]).toBe("work(tool tool) error");
});

test("replies to nothing belong to no turn, and stand alone", () => {
  const { parentID: _, ...lost } = answerMessage("msg_a", 2, { finish: "tool-calls" });
  const { rows } = timelineOf([[lost, toolPart("read")], prompt, [{ ...lost, id: "msg_b" }, toolPart("bash")]]);
  expect(outline(rows)).toEqual(["answer(tool)", "prompt(Why?)", "answer(tool)"]);
});

test("a conversation without a prompt gets the one that it was started with", () => {
  const reply = answerMessage("msg_a", 5);
  const input = { sessionID: "ses_1", partsByMessageID: {}, fallbackUserPrompt: "Count the stations" };
  const { messages, partsByMessageID } = compactConversationMessages({ ...input, messages: [reply] });
  expect(messages.map(({ role }) => role)).toEqual(["user", "assistant"]);
  expect(partsByMessageID[messages[0]?.id ?? ""]).toMatchObject([{ type: "text", text: "Count the stations" }]);
  const withPrompt = compactConversationMessages({ ...input, messages: [userMessage("msg_u", 1), reply] });
  expect(withPrompt.messages.map(({ id }) => id)).toEqual(["msg_u", "msg_a"]);
});
