import type { SubQuestion } from "@ostrel/protocol/engine";

/** Half-given answers, by the position of the sub-question. */
export interface GivenAnswers {
  readonly selected: readonly (readonly string[])[];
  /** In the user's own words. Of a secret only `hasSecret` tells. */
  readonly custom: readonly string[];
  readonly hasSecret: readonly boolean[];
}

export function noAnswers(questions: readonly SubQuestion[]): GivenAnswers {
  return { selected: questions.map(() => []), custom: questions.map(() => ""), hasSecret: questions.map(() => false) };
}

export function hasAnswer({ selected, custom, hasSecret }: GivenAnswers, index: number): boolean {
  return (selected[index] ?? []).length > 0 || (custom[index] ?? "").trim() !== "" || hasSecret[index] === true;
}

export function withoutAnswer({ selected, custom, hasSecret }: GivenAnswers, index: number): GivenAnswers {
  return {
    selected: selected.with(index, []),
    custom: custom.with(index, ""),
    hasSecret: hasSecret.with(index, false),
  };
}

/** A single choice is either one of the options or the user's own words: the last one counts. */
export function chooseOption(
  given: GivenAnswers,
  questions: readonly SubQuestion[],
  index: number,
  label: string,
): GivenAnswers {
  const { selected } = given;
  if (!questions[index]?.multiple) return { ...withoutAnswer(given, index), selected: selected.with(index, [label]) };
  const chosen = selected[index] ?? [];
  const next = chosen.includes(label) ? chosen.filter((each) => each !== label) : [...chosen, label];
  return { ...given, selected: selected.with(index, next) };
}

export function typeAnswer(
  { selected, custom, hasSecret }: GivenAnswers,
  questions: readonly SubQuestion[],
  index: number,
  text: string,
): GivenAnswers {
  const { multiple, secret = false } = questions[index] ?? {};
  return {
    selected: multiple ? selected : selected.with(index, []),
    custom: custom.with(index, secret ? "" : text),
    hasSecret: hasSecret.with(index, secret && text !== ""),
  };
}

export function answersToSend(
  { selected, custom }: GivenAnswers,
  questions: readonly SubQuestion[],
  readSecret: (index: number) => string,
): string[][] {
  return questions.map(({ secret }, index) => {
    const text = secret ? readSecret(index) : (custom[index] ?? "").trim();
    return [...(selected[index] ?? []), ...(text === "" ? [] : [text])];
  });
}
