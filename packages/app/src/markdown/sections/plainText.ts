import { FILE_EXTENSIONS } from "../../util/fileKinds";
import { extendsSnapshot, type SourceSnapshot, sourceSnapshot } from "./snapshot";

/** Tells texts without any Markdown from the rest, since they need no lexer. */

const MARKDOWN_CHARACTER = /[`*_~[\]<>|\\$]/;
const WEB_ADDRESS = /https?:\/\/|www\./i;
const BLOCK_LINE = /^[ \t]{0,3}(?:#{1,6}\s|>|[-+*]\s|\d+[.)]\s)/m;
/** Indented code, a rule or an underline, the gap between two paragraphs. */
const LAYOUT_LINE = /^(?: {0,3}\t| {4}|[ \t]*[-=][-= \t]*$|[ \t]*\r?\n)/m;
const CHARACTER_REFERENCE = /&#?\w+;/;
const MAIL_ADDRESS = /[\p{L}\p{N}._%+-]@[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+/u;
const PATH_START = /(?:^|[\s(])(?:\.{0,2}[/\\]|[A-Za-z]:[/\\])/m;
const FILE_NAME = new RegExp(
  String.raw`[\p{L}\p{N}_@+%#-]\.(?:${[...FILE_EXTENSIONS].join("|")})(?!(?!\p{Script=Han})[\p{L}\p{N}_])`,
  "iu",
);

function isPlainMarkdownText(text: string): boolean {
  if (text === "" || MARKDOWN_CHARACTER.test(text) || WEB_ADDRESS.test(text) || BLOCK_LINE.test(text)) return false;
  if (LAYOUT_LINE.test(text) || CHARACTER_REFERENCE.test(text)) return false;
  if (text.includes("@") && MAIL_ADDRESS.test(text)) return false;
  if (text.includes("/") && PATH_START.test(text)) return false;
  return !text.includes(".") || !FILE_NAME.test(text);
}

export interface PlainClassifierState extends SourceSnapshot {
  readonly plain: boolean;
  /** The end of what was examined last: a mark may straddle it. */
  readonly probeTail: string;
}

export interface PlainClassification {
  readonly plain: boolean;
  readonly scannedChars: number;
  readonly state: PlainClassifierState;
}

const PROBE_CHARS = 256;

/** A growing text is examined only where it grew, and not at all once it isn't plain. */
export function updatePlainMarkdownClassifier(
  previous: PlainClassifierState | undefined,
  text: string,
  streaming: boolean,
): PlainClassification {
  const known = streaming && previous && extendsSnapshot(previous, text) ? previous : undefined;
  if (known && known.sourceLength === text.length) return { plain: known.plain, scannedChars: 0, state: known };
  const probe = known ? known.probeTail + text.slice(known.sourceLength) : text;
  const isKnownRich = known !== undefined && known.sourceLength > 0 && !known.plain;
  const plain = !isKnownRich && isPlainMarkdownText(probe);
  return {
    plain,
    scannedChars: isKnownRich ? 0 : probe.length,
    state: { ...sourceSnapshot(text), plain, probeTail: probe.slice(-PROBE_CHARS) },
  };
}
