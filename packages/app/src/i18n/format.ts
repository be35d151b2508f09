import type { MessageKey } from "./catalogue";
import { getLocale, translateDynamic } from "./translate";

/** "a, b" or "a、b". */
export function joinList(items: readonly string[]): string {
  return items.join(getLocale() === "en" ? ", " : "、");
}

/** "a, b" or "a，b": what belongs to one thing, said in a row. */
export function joinPhrases(phrases: readonly (string | undefined)[]): string {
  return phrases.filter(Boolean).join(getLocale() === "en" ? ", " : "，");
}

/** "Models: a" or "模型：a". */
export function joinLabel(label: string, value: string): string {
  return `${label}${getLocale() === "en" ? ": " : "："}${value}`;
}

export interface AgeStep {
  /** The step serves ages below this, in milliseconds. */
  readonly below: number;
  readonly key: MessageKey;
  /** Length of the unit that the text counts in whole `{n}`. */
  readonly unit?: number;
}

/**
 * An age in words: the first step whose limit lies above it. Nothing beyond the last step, where views show a date; they
 * differ in where that begins.
 */
export function relativeAge(ageMs: number, steps: readonly AgeStep[]): string | undefined {
  const age = Math.max(0, ageMs);
  const step = steps.find(({ below }) => age < below);
  return step && translateDynamic(step.key, step.unit ? { n: Math.floor(age / step.unit) } : undefined);
}
