import type { QuestionRecord, SubQuestion } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { commitQuestionAnswer, createQuestionDraftStore, toggleQuestionOption } from "./drafts";
import { hasSecretAnswer, setSecretAnswer } from "./secretAnswers";

const DIRECTORY = "/work";
const COLOUR = { header: "Colour", question: "Which?", options: [{ label: "Red" }, { label: "Blue" }] };

const question = (id: string, questions: readonly Partial<SubQuestion>[] = [COLOUR]): QuestionRecord => ({
  id,
  sessionID: "ses_1",
  kind: "ordinary",
  questions: questions.map((each) => ({ header: "", question: "", options: [], ...each })),
});

test("an answer that doesn't arrive stays, and can be sent again", async () => {
  const drafts = createQuestionDraftStore();
  const request = question("que_1");
  const read = () => drafts.entry(DIRECTORY, request).draft;
  drafts.update(DIRECTORY, request, commitQuestionAnswer(toggleQuestionOption(read(), request, "Blue")));
  const sent: unknown[] = [];
  const lost = drafts.submit(
    DIRECTORY,
    request,
    async (answers) => {
      sent.push(answers);
      throw new Error("offline");
    },
    () => true,
  );
  expect(read().pending).toBe(true);
  // A second submit sends nothing.
  await drafts.submit(
    DIRECTORY,
    request,
    async (answers) => sent.push(answers),
    () => true,
  );
  await lost;
  expect(sent).toEqual([[["Blue"]]]);
  expect(read()).toMatchObject({ selected: [["Blue"]], answered: [true], pending: false, error: "offline" });

  await drafts.submit(
    DIRECTORY,
    request,
    async (answers) => sent.push(answers),
    () => true,
  );
  expect(sent).toEqual([[["Blue"]], [["Blue"]]]);
  expect(read()).toMatchObject({ selected: [[]], error: "" });
});

test("a question answered elsewhere keeps no draft", async () => {
  const drafts = createQuestionDraftStore();
  const request = question("que_1");
  const draft = toggleQuestionOption(drafts.entry(DIRECTORY, request).draft, request, "Red");
  drafts.update(DIRECTORY, request, commitQuestionAnswer(draft));
  await drafts.submit(
    DIRECTORY,
    request,
    () => Promise.reject(new Error("gone")),
    () => false,
  );
  expect(drafts.entry(DIRECTORY, request).draft).toMatchObject({ selected: [[]], error: "" });
});

test("a folded question forgets its secrets and keeps the rest", () => {
  const drafts = createQuestionDraftStore();
  const request = question("que_2", [COLOUR, { question: "Password", secret: true }]);
  const chosen = commitQuestionAnswer(toggleQuestionOption(drafts.entry(DIRECTORY, request).draft, request, "Red"));
  setSecretAnswer(request, 1, "hunter2");
  drafts.update(DIRECTORY, request, { ...chosen, hasSecret: [false, true], answered: [true, true] });
  expect(JSON.stringify(drafts.entry(DIRECTORY, request))).not.toContain("hunter2");

  drafts.update(DIRECTORY, request, { ...drafts.entry(DIRECTORY, request).draft, collapsed: true });
  expect(hasSecretAnswer(request, 1)).toBe(false);
  expect(drafts.entry(DIRECTORY, request).draft).toMatchObject({
    selected: [["Red"], []],
    answered: [true, false],
    hasSecret: [false, false],
  });
});

test("changed wording starts the question anew", () => {
  const drafts = createQuestionDraftStore();
  const request = question("que_3");
  drafts.update(DIRECTORY, request, toggleQuestionOption(drafts.entry(DIRECTORY, request).draft, request, "Red"));
  const changed = question("que_3", [{ ...COLOUR, question: "Which one now?" }]);
  const { draft } = drafts.entry(DIRECTORY, changed);
  expect(draft.selected).toEqual([[]]);
  expect(draft.error).not.toBe("");
});
