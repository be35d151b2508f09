import type { SubQuestion } from "@ostrel/protocol/engine";

/** Half-given answers, by the position of the sub-question. */
export interface GivenAnswers {
  readonly selected: readonly (readonly string[])[];
  /** In the user's own words. Of a secret only `hasSecret` tells. */
  readonly custom: readonly string[];
  readonly hasSecret?: readonly boolean[] | undefined;
}

export function noAnswers(questions: readonly SubQuestion[]): GivenAnswers {
  return { selected: questions.map(() => []), custom: questions.map(() => "") };
}

export function replaceAt<T>(list: readonly T[], index: number, value: T): readonly T[] {
  const next = [...list];
  next[index] = value;
  return next;
}

export function hasAnswer({ selected, custom, hasSecret }: GivenAnswers, index: number): boolean {
  return (selected[index] ?? []).length > 0 || (custom[index] ?? "").trim() !== "" || hasSecret?.[index] === true;
}

export function withoutAnswer({ selected, custom, hasSecret }: GivenAnswers, index: number): GivenAnswers {
  return {
    selected: replaceAt(selected, index, []),
    custom: replaceAt(custom, index, ""),
    ...(hasSecret && { hasSecret: replaceAt(hasSecret, index, false) }),
  };
}

/** A single choice is either one of the options or the user's own words: the last one counts. */
export function chooseOption<T extends GivenAnswers>(
  given: T,
  questions: readonly SubQuestion[],
  index: number,
  label: string,
): T {
  const { selected } = given;
  if (!questions[index]?.multiple) {
    return { ...given, ...withoutAnswer(given, index), selected: replaceAt(selected, index, [label]) };
  }
  const chosen = selected[index] ?? [];
  const next = chosen.includes(label) ? chosen.filter((each) => each !== label) : [...chosen, label];
  return { ...given, selected: replaceAt(selected, index, next) };
}

export function typeAnswer<T extends GivenAnswers>(
  given: T,
  questions: readonly SubQuestion[],
  index: number,
  text: string,
): T {
  const { selected, custom, hasSecret = questions.map(() => false) } = given;
  const { multiple, secret } = questions[index] ?? {};
  return {
    ...given,
    selected: multiple ? selected : replaceAt(selected, index, []),
    custom: replaceAt(custom, index, secret ? "" : text),
    ...(secret && { hasSecret: replaceAt(hasSecret, index, text !== "") }),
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
