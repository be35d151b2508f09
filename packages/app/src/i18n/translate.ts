import { once } from "../util/once";
import { onStorageChange, pageStorage } from "../util/storage";
import { CATALOGUE, type MessageKey, type VariableName } from "./catalogue";
import { PHRASEBOOK } from "./phrasebook";
import { withSingulars } from "./singular";

export type Locale = "zh-CN" | "en";

/** What fills a placeholder. */
export type MessageValue = string | number;

/**
 * The variables of a text. They are required where the key is known and its text has placeholders; a key that is only
 * known as some `MessageKey` takes any.
 */
type Variables<K extends MessageKey, Value> = [MessageKey] extends [K]
  ? [variables?: Readonly<Record<string, Value>> | undefined]
  : [VariableName<K>] extends [never]
    ? [variables?: Readonly<Record<string, Value>> | undefined]
    : [variables: Readonly<Record<VariableName<K>, Value>>];

/** A text that is looked up when it is shown, so that it follows a change of language. */
export interface MessageDescriptor {
  readonly key: MessageKey;
  readonly vars?: Readonly<Record<string, MessageValue | MessageDescriptor>>;
}

const LOCALE_STORAGE_KEY = "ostrel.locale";

const listeners = new Set<() => void>();
let locale: Locale = "zh-CN";

function normalizeLocale(value: unknown): Locale {
  return value === "en" ? "en" : "zh-CN";
}

function readStoredLocale(): Locale {
  return normalizeLocale(pageStorage.read(LOCALE_STORAGE_KEY));
}

function applyLocale(next: Locale): void {
  locale = next;
  if (typeof document !== "undefined") document.documentElement.lang = next;
  for (const listener of [...listeners]) listener();
}

/** The language that the page shows now. */
export function getLocale(): Locale {
  return locale;
}

/** Stores and applies a language. False when it couldn't be stored: then nothing has changed. */
export function setLocale(next: Locale): boolean {
  const chosen = normalizeLocale(next);
  if (!pageStorage.write(LOCALE_STORAGE_KEY, chosen)) return false;
  applyLocale(chosen);
  return true;
}

/** Calls the listener after each change of language; views use `useLocale`. */
export function subscribeLocale(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function textOf(key: string, language: Locale): string {
  const [chinese, english] = CATALOGUE.get(key) ?? [];
  // An empty text is a text: some languages need no word in that place.
  return (language === "en" ? english : chinese) ?? key;
}

function fill(text: string, variables: Readonly<Record<string, MessageValue>> | undefined, language = locale): string {
  if (!variables) return text;
  const counted = language === "en" ? withSingulars(text, variables) : text;
  return counted.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(variables, name) ? String(variables[name]) : placeholder,
  );
}

/** The text of a key that is put together at run time, from a value of the engine for example. An unknown key shows itself. */
export function translateDynamic(key: string, variables?: Readonly<Record<string, MessageValue>>): string {
  return fill(textOf(key, locale), variables);
}

/** The text of a key in the current language, its placeholders filled. */
export function translate<K extends MessageKey>(key: K, ...[variables]: Variables<K, MessageValue>): string {
  return translateDynamic(key, variables);
}

/**
 * The Chinese text of a key, whatever the language: notices are raised, stored and compared by it, and only translated
 * when they are shown (`translateNotice`).
 */
export function chineseText<K extends MessageKey>(key: K, ...[variables]: Variables<K, MessageValue>): string {
  return fill(textOf(key, "zh-CN"), variables, "zh-CN");
}

/** Keeps a text for later: see `resolveMessage`. */
export function makeMessageDescriptor<K extends MessageKey>(
  key: K,
  ...[vars]: Variables<K, MessageValue | MessageDescriptor>
): MessageDescriptor {
  return vars ? { key, vars } : { key };
}

/** A finished text as it is; a descriptor, and those among its variables, in the current language. */
export function resolveMessage(message: string | MessageDescriptor): string {
  if (typeof message === "string") return message;
  if (!message.vars) return translateDynamic(message.key);
  const variables: Record<string, MessageValue> = {};
  for (const [name, value] of Object.entries(message.vars)) {
    variables[name] = typeof value === "object" ? resolveMessage(value) : value;
  }
  return translateDynamic(message.key, variables);
}

/** A text in both languages, where it stands in a table: `inLanguage(...pair)`. */
export type TextPair = readonly [chinese: string, english: string];

/** The one of two texts that fits the current language, for the few that stand in the code and not in the catalogue. */
export function inLanguage(chinese: string, english: string): string {
  return locale === "en" ? english : chinese;
}

/** The English of a finished Chinese text that code or the engine produced, where the phrasebook knows it. */
export function translatePhrase(text: string): string {
  return locale === "en" ? (PHRASEBOOK.get(text) ?? text) : text;
}

/** Chinese text of each composer notice, and its key. Notices are stored and compared by that text. */
const noticeKeys = once(() => {
  const keys = new Map<string, string>();
  for (const [key, [chinese]] of CATALOGUE) {
    if (key.startsWith("conversation.notice.") && chinese && !keys.has(chinese)) keys.set(chinese, key);
  }
  return keys;
});

/** Like `translatePhrase`, but first recognises the composer's notices. */
export function translateNotice(text: string): string {
  if (locale !== "en") return text;
  const key = noticeKeys().get(text);
  return key === undefined ? translatePhrase(text) : textOf(key, "en");
}

applyLocale(readStoredLocale());
onStorageChange((key) => {
  // The value is read again, not taken from the event: so all windows end on the choice that was written last.
  if (key === null || key === LOCALE_STORAGE_KEY) applyLocale(readStoredLocale());
});
