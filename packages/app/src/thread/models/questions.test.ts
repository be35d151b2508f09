import type { QuestionRecord } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { speakEnglish } from "../../../test/language";
import { answerMessage, partsIn, textPart, toolPart, userMessage } from "../../../test/records";
import { parsePlanExitQuestion, parsePlanMarkdown } from "./planQuestion";
import { parseQuestionAnswerMessage, questionAnswerSummaryText, questionAnswerTitle } from "./questionAnswers";
import { isBlockingQuestion, isQuestionOpen, questionStatusText } from "./questions";

// Answers as messages

const CLOSING = "Adapt subsequent work to this user answer; do not assume prior external actions can be undone.";
const answered = (body: string, source = "user", synthetic = false) =>
  textPart(`Answer to question q1 (user replied within the response window):\n${body}\n${CLOSING}`, {
    synthetic,
    metadata: { questionID: "q1", source },
  });
const late = (body: string) =>
  textPart(`Reply to question q1:\n${body}\nPlease adapt${CLOSING.slice("Adapt".length)}`, {
    metadata: { questionID: "q1", source: "user" },
  });

test("answers are read back from the message that the agent gets", () => {
  speakEnglish();
  const part = answered('Which colour?\r\nAny shade.\r\nMy answer: ["blue"]\r\nAnd size?\r\nMy answer: []');
  const message = parseQuestionAnswerMessage([part]);
  expect(message?.items).toEqual([
    { question: "Which colour?\nAny shade.", answers: ["blue"] },
    { question: "And size?", answers: [] },
  ]);
  expect(message && questionAnswerTitle(message)).toBe("Answered 1/2 questions");
  expect(questionAnswerSummaryText([part])).toBe(
    "Answered 1/2 questions\n\n1. Which colour?\nAny shade.\nAnswer: blue\n\n2. And size?\nAnswer: Unanswered",
  );
});

test("a message that only looks like it stays a message", () => {
  const refused = [
    answered('Q?\nMy answer: ["a"]', "timeout_default"),
    answered('Q?\nMy answer: ["a"]', "user", true),
    answered("Q?\nMy answer: [1]"),
    answered('Q?\nMy answer: ["a"]\nleft over'),
    late('Q?\nMy answer: ["a"]'),
    late('Q?\nSystem timeout default: ["a"]\nSystem timeout default: ["a"]\nMy answer: ["b"]'),
  ];
  expect(refused.map((part) => parseQuestionAnswerMessage([part]))).toEqual(refused.map(() => undefined));
  const accepted = late('Q?\nSystem timeout default: ["a"]\nMy answer: ["b"]');
  expect(parseQuestionAnswerMessage([accepted])?.items[0]?.previousDefaults).toEqual(["a"]);
});

// Questions that wait

const question = (fields: Partial<QuestionRecord> = {}): QuestionRecord => ({
  id: "q1",
  sessionID: "ses_1",
  kind: "ordinary",
  deadline: 5000,
  tool: { messageID: "msg_a", callID: "call_1" },
  questions: [{ header: "", question: "?", options: [] }],
  ...fields,
});

test("the line under a question tells what will happen", () => {
  speakEnglish();
  expect(questionStatusText(question(), 3800)).toBe("Answer within 2s · Independent tasks continue");
  expect(questionStatusText(question(), 9000)).toContain("Waiting for an Engine update");
  expect(questionStatusText(question({ autoReply: "never" }), 0)).toBe("");
  const timedOut = (answers: string[][]) => questionStatusText(question({ status: "timed-out", answers }), 0);
  expect(timedOut([["a"]])).toContain("used preset answers");
  expect(timedOut([[]])).toContain("remain unresolved");
  expect(isBlockingQuestion(question({ autoReply: "never" }))).toBe(true);
  expect(isBlockingQuestion(question())).toBe(false);
});

test("a question is over when the user has gone on or the turn has ended", () => {
  const asking = answerMessage("msg_a", 2, { finish: "tool-calls" });
  const isOpen = (messages: (typeof asking)[], status: "idle" | "busy", text = "next") =>
    isQuestionOpen(question(), {
      sessions: [],
      messages: { ses_1: [userMessage("msg_u", 1), asking, ...messages] },
      parts: partsIn("msg_v", textPart(text)),
      statuses: { ses_1: { type: status } },
    });
  expect(isOpen([], "busy")).toBe(true);
  expect(isOpen([userMessage("msg_v", 3)], "busy")).toBe(false);
  expect(isOpen([userMessage("msg_v", 3)], "busy", " ")).toBe(true);
  expect(isOpen([answerMessage("msg_b", 3)], "busy")).toBe(true);
  expect(isOpen([answerMessage("msg_b", 3)], "idle")).toBe(false);
});

// Plans

test("a plan is read as title, summary and steps", () => {
  const plan = parsePlanMarkdown(`# Port the *exporter* #
Short and safe.

- [x] Read **all** of \`src/a_b_c.ts\` and <Gauge> & co
- [ ] Write
  with care
- [ ] Test
\`\`\`
- [ ] not a step
\`\`\``);
  expect(plan).toMatchObject({ title: "Port the exporter", completed: 1, total: 3 });
  expect(plan.steps.map(({ title, status, detail }) => [title, status, detail])).toEqual([
    ["Read all of src/a_b_c.ts and <Gauge> & co", "completed", ""],
    ["Write", "in-progress", "with care"],
    ["Test", "pending", ""],
  ]);
  expect(plan.summary).toEqual(["Short and safe.", "```", "- [ ] not a step", "```"]);
});

test("only the agent's own question about its plan counts as one", () => {
  const parts = partsIn("msg_a", toolPart("plan_exit", { status: "running" }));
  const parse = (...labels: string[]) => {
    const options = labels.map((label) => ({ label }));
    const asked = question({ questions: [{ header: "", question: "", custom: false, detail: "# Plan", options }] });
    return parsePlanExitQuestion(asked, "ses_1", parts)?.protocol;
  };
  expect(parse("Manual", "Auto", "Continue planning")).toBe("modern");
  expect(parse("Yes", "No")).toBe("legacy");
  expect(parse("Manual", "Auto")).toBeUndefined();
});
