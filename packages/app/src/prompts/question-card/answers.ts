import type { SubQuestion } from "@ostrel/protocol/engine";
import { SSH_HOST_KEY_HEADER } from "./sshHostKey";

/** What the user has given so far, by the position of the sub-question. */
export interface CardAnswers {
  readonly selected: Readonly<Record<number, readonly string[]>>;
  readonly typed: Readonly<Record<number, string>>;
  /** The secret itself stays in its field. */
  readonly hasSecret: Readonly<Record<number, boolean>>;
}

export const NO_ANSWERS: CardAnswers = Object.freeze({ selected: {}, typed: {}, hasSecret: {} });

export function allowsTyping(question: SubQuestion): boolean {
  return question.secret !== true && question.custom !== false;
}

export function hasAnswer(question: SubQuestion, index: number, { selected, typed, hasSecret }: CardAnswers): boolean {
  if ((selected[index]?.length ?? 0) > 0) return true;
  if (question.secret) return hasSecret[index] === true;
  return allowsTyping(question) && (typed[index] ?? "").trim() !== "";
}

function needsAnswer(question: SubQuestion): boolean {
  const hasOnlyTyping = question.options.length === 0 && question.custom !== false;
  return question.secret === true || hasOnlyTyping || question.header === SSH_HOST_KEY_HEADER;
}

export function canSubmit(questions: readonly SubQuestion[], answers: CardAnswers): boolean {
  const isAnswered = questions.map((question, index) => hasAnswer(question, index, answers));
  return isAnswered.some(Boolean) && questions.every((question, index) => isAnswered[index] || !needsAnswer(question));
}

/** One click is the whole answer. */
export function isSingleChoice(questions: readonly SubQuestion[]): boolean {
  const [question] = questions;
  return (
    questions.length === 1 &&
    question?.multiple !== true &&
    question?.secret !== true &&
    (question?.options.length ?? 0) > 0
  );
}

/** A single choice is either one of the options or the user's own words: the last one counts. */
export function chooseOption(
  answers: CardAnswers,
  questions: readonly SubQuestion[],
  index: number,
  label: string,
): CardAnswers {
  const { selected, typed, hasSecret } = answers;
  if (!questions[index]?.multiple) {
    return {
      selected: { ...selected, [index]: [label] },
      typed: { ...typed, [index]: "" },
      hasSecret: { ...hasSecret, [index]: false },
    };
  }
  const chosen = selected[index] ?? [];
  const next = chosen.includes(label) ? chosen.filter((each) => each !== label) : [...chosen, label];
  return { ...answers, selected: { ...selected, [index]: next } };
}

/** Notes what was typed. Of a secret it notes only that there is one. */
export function typeAnswer(
  answers: CardAnswers,
  questions: readonly SubQuestion[],
  index: number,
  text: string,
): CardAnswers {
  const question = questions[index];
  const { selected, typed, hasSecret } = answers;
  return {
    selected: question?.multiple ? selected : { ...selected, [index]: [] },
    typed: question?.secret ? typed : { ...typed, [index]: text },
    hasSecret: question?.secret ? { ...hasSecret, [index]: text !== "" } : hasSecret,
  };
}

export function answersToSend(
  questions: readonly SubQuestion[],
  answers: CardAnswers,
  readSecret: (index: number) => string,
): string[][] {
  return questions.map((question, index) => {
    const text = question.secret
      ? readSecret(index)
      : allowsTyping(question)
        ? (answers.typed[index] ?? "").trim()
        : "";
    return [...(answers.selected[index] ?? []), ...(text === "" ? [] : [text])];
  });
}
