import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";
import { endOfQuoted, hide, isSensitiveKeyName, type Span } from "./redaction";

/**
 * By a command on show people decide whether it may run. So a value is hidden only where it can't do anything: one plain
 * word, at a place that belongs to a secret, in a command that doesn't take its own words up again. All else stays as it
 * is, even if that shows a secret.
 */
export function redactCommandSecrets(command: string): string {
  const words = readWords(command);
  if (!words || COMPUTES.test(command)) return command;
  const plain = words.map(({ text }) => text).join(" ");
  if (RUNS_WORDS.test(plain)) return command;
  const names = countNames(plain);
  const optionsEnd = words.findIndex(({ text }) => text === "--");
  const secrets = words.flatMap((word, index) => [
    ...findAssigned(word, names),
    ...findInHeader(word),
    ...findInJson(word),
    ...(optionsEnd === -1 || index < optionsEnd ? findAfterFlag(word, words[index + 1], plain) : []),
  ]);
  return hide(command, secrets);
}

/** The command of a tool call's input; empty without one. */
export function commandOfToolInput(input: unknown): string {
  const command = asPlainRecord(input)?.["command"];
  return isNonBlankText(command) ? redactCommandSecrets(command) : "";
}

/** Substitutions, numbered parameters, here-documents: they can use any word of the command again. */
const COMPUTES = /`|\$[(\d@*]|\$_(?!\w)|\$\{(?![a-z]\w*\})|<<|[<>]\(/i;
const CODE_RUNNER = "(?:\\S*/)?(?:python[\\d.]*|node|deno|bun|perl|ruby|php|[gm]?awk|osascript)";
const RUNS_WORDS = new RegExp(
  `(?:^|[\\s;&|(])(?:(?:eval|xargs|read|for \\S+ in)\\s|${CODE_RUNNER} (?:-\\S+ )*-(?:\\w*[cepr]|-eval|-print)\\s)` +
    `|\\|&? *(?:sudo )?(?:${CODE_RUNNER}|(?:\\S*/)?\\w{0,3}sh)(?:\\s|$)`,
);

// Words

interface Word extends Span {
  /** As written. */
  readonly source: string;
  /** As the command gets it. */
  readonly text: string;
}

/** The command's words and the signs between them; nothing when a shell might divide it another way. */
function readWords(command: string): Word[] | undefined {
  const piece = /[^ \t\n'"\\;&|()<>]+|[ \t]+|\\\n|[\s\S]/y;
  const words: Word[] = [];
  let start = 0;
  let text = "";
  const endWord = (end: number) => {
    if (end > start) words.push({ start, end, source: command.slice(start, end), text });
    text = "";
    start = end;
  };
  for (let match = piece.exec(command); match; match = piece.exec(command)) {
    const [read] = match;
    const at = match.index;
    if (read === "'" || read === '"') {
      const end = read === "'" ? command.indexOf("'", at + 1) + 1 : endOfQuoted(command, at);
      if (!end || command[at - 1] === "$") return undefined;
      const inside = command.slice(at + 1, end - 1);
      text += read === "'" ? inside : inside.replace(/\\([\\"$`])/g, "$1");
      piece.lastIndex = end;
    } else if (read === "\\") {
      text += command[at + 1] ?? "";
      piece.lastIndex = at + 2;
    } else if (read === "\\\n" || /^[ \t]/.test(read)) {
      endWord(at);
      start = piece.lastIndex;
    } else if (/^[\n;&|()<>]/.test(read)) {
      endWord(at);
      text = read;
      endWord(piece.lastIndex);
    } else if (read.startsWith("#") && at === start) {
      const lineEnd = command.indexOf("\n", at);
      piece.lastIndex = lineEnd === -1 ? command.length : lineEnd;
      start = piece.lastIndex;
    } else text += read;
  }
  endWord(command.length);
  return words;
}

function countNames(plain: string): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const [name] of plain.matchAll(/\w+/g)) counts.set(name, (counts.get(name) ?? 0) + 1);
  return counts;
}

// Places of secrets

/** Holds no blank, no expansion and no end of a quote. */
const VALUE = "[\\w.~+/=@:%,-]+";
const ASSIGNED = new RegExp(
  `(?<![\\w.-])-*(\\w[\\w.-]*)=((\\\\*["'])${VALUE}\\3|${VALUE})(?=\\\\*["']|[\\s;&|()<>}\\]]|$)`,
  "g",
);
const HEADER = new RegExp(
  `^(?:-H|--header=)?["']?([\\w-]+):([ \\t]*)["']?((?:(?:bearer|basic|token|digest)[ \\t]+)?${VALUE})["']?$`,
  "i",
);
const JSON_PAIR = new RegExp(`(\\\\*")([\\w.-]+)\\1\\s*:\\s*(\\1${VALUE}\\1)`, "g");
const WHOLE_VALUE = new RegExp(`^(["']?)(?![-/~.])${VALUE}\\1$`);

/** `value` stands at the end of what was found, but for a quote. */
function placeOf({ start }: Word, { index, 0: found }: RegExpExecArray, value: string): Span {
  const from = start + index + found.lastIndexOf(value);
  return { start: from, end: from + value.length };
}

/** The value of a variable that is named again may be a part of what runs. */
function findAssigned(word: Word, names: ReadonlyMap<string, number>): Span[] {
  return [...word.source.matchAll(ASSIGNED)].flatMap((match) => {
    const [, name = "", value = ""] = match;
    const variable = /\w*$/.exec(name)?.[0] ?? "";
    return isSensitiveKeyName(name) && (names.get(variable) ?? 0) < 2 ? [placeOf(word, match, value)] : [];
  });
}

function findInHeader(word: Word): Span[] {
  const match = HEADER.exec(word.source);
  const [, name = "", blanks = "", value = ""] = match ?? [];
  // Without a blank it may as well be a host and its folder.
  const isHeader = isSensitiveKeyName(name) && (blanks !== "" || /authorization$/i.test(name));
  return match && isHeader ? [placeOf(word, match, value)] : [];
}

function findInJson(word: Word): Span[] {
  const pairs = [...word.source.matchAll(JSON_PAIR)].filter(([, , name = ""]) => isSensitiveKeyName(name));
  return pairs.length > 0 && holdsJson(word.text) ? pairs.map((pair) => placeOf(word, pair, pair[3] ?? "")) : [];
}

/** Alone or after its flag. What isn't JSON may be a command of its own. */
function holdsJson(text: string): boolean {
  try {
    JSON.parse(text.replace(/^--?[\w-]+=?/, ""));
    return true;
  } catch {
    return false;
  }
}

/** A flag that asks or switches takes no value: the next word is something else, like an address. */
function findAfterFlag({ source }: Word, next: Word | undefined, plain: string): Span[] {
  const name = /^--(?!(?:no|ask|show|use|with)-)([\w.-]+)$/.exec(source)?.[1];
  const isValue = name !== undefined && isSensitiveKeyName(name) && next && WHOLE_VALUE.test(next.source);
  return isValue && !next.source.includes("://") && !/\b(?:mysql|mariadb)/.test(plain) ? [next] : [];
}
