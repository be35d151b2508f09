import { getLocale } from "../../i18n/translate";

/** "a, b" or "a，b": what belongs to one thing, said in a row. */
export function joinPhrases(phrases: readonly (string | undefined)[]): string {
  return phrases.filter(Boolean).join(getLocale() === "en" ? ", " : "，");
}
