import { UNSPACED } from "../../thread/models/attachments";

/** The word before the caret that opens the completion menu. */
export interface CompletionTrigger {
  readonly kind: "file" | "command" | "skill";
  /** What follows "@", "/" or "$". */
  readonly query: string;
  /** Where the trigger character stands in the text. */
  readonly start: number;
  /** The caret. */
  readonly end: number;
  /** False for "给方法加上@Test", which may name no file. */
  readonly isSure: boolean;
  /** The entry that the arrow keys have marked since. */
  readonly marked?: string;
}

/** Chinese input methods write "、" for "/". */
const KINDS: Record<string, CompletionTrigger["kind"]> = { "@": "file", "/": "command", "、": "command", $: "skill" };
/** Skills may have a colon in their name. */
const TRIGGER = new RegExp(
  String.raw`(?:^|\s|[${UNSPACED}](?=@))(?:([@/]|^、)([\p{L}\p{N}_./-]*)|(\$)([\p{L}\p{N}_./:-]*))$`,
  "u",
);
const HAS_UNSPACED = new RegExp(`[${UNSPACED}]`, "u");

export function detectCompletionTrigger(text: string, caret: number): CompletionTrigger | undefined {
  const match = TRIGGER.exec(text.slice(0, caret));
  if (!match) return undefined;
  const kind = KINDS[match[1] ?? match[3] ?? ""];
  const query = match[2] ?? match[4] ?? "";
  if (!kind) return undefined;
  const isSure = !/^[^\s@]@[a-z_][\w-]*$/iu.test(match[0]);
  return { kind, query, start: caret - query.length - 1, end: caret, isSure };
}

export interface CompletedText {
  readonly text: string;
  readonly caret: number;
}

/** Replaces the whole word at the caret, also what stands to its right. Nothing when the text has changed meanwhile. */
export function insertCompletion(text: string, trigger: CompletionTrigger, insert: string): CompletedText | undefined {
  const { kind, query, start } = trigger;
  if (KINDS[text.charAt(start)] !== kind || text.slice(start + 1, trigger.end) !== query) return undefined;
  const word = kind === "skill" ? /^[\p{L}\p{N}_./:-]+/u : /^[\p{L}\p{N}_./-]+/u;
  const rest = word.exec(text.slice(trigger.end))?.[0] ?? "";
  // Chinese has no blanks between words: what follows the caret may be the rest of the sentence, so it stays.
  const end = trigger.end + (HAS_UNSPACED.test(rest) ? 0 : rest.length);
  return { text: text.slice(0, start) + insert + text.slice(end), caret: start + insert.length };
}
