import { isFileLikeReferenceIn } from "../../thread/models/references";
import { FILE_EXTENSIONS } from "../../util/fileKinds";

/** File mentions in running text. */

/** The ending of a relative name. An absolute path counts whatever its ending. */
const ENDING = `\\.(?:${[...FILE_EXTENSIONS].join("|")})`;
const LOCATION = "(?:#L\\d+(?:C\\d+)?|:\\d+(?::\\d+)?)?";

/** A name begins where its word begins; tried from every letter, a long word would take ages. */
function pathSource(letters: string, notBefore = ""): string {
  const name = `[${letters}_@+.%#-]`;
  return (
    `(?<![${letters}_@+.%#${notBefore}-])(?:\\.?/)?(?:${name}+[/\\\\])*${name}+${ENDING}` +
    `(?![${letters}_-])(?!\\.[${letters}_@+-])${LOCATION}`
  );
}

const REST_OF_PATH = "[^\\s<>\"'`、。，；！？]+";
const PATH_SOURCE = `(?:[a-z]:[/\\\\]|(?<![a-z\\d_])(?:/|\\\\\\\\))${REST_OF_PATH}|${pathSource("\\p{L}\\p{M}\\p{Nd}", "\\\\")}`;
const WORKSPACE_PATH_PATTERN = new RegExp(PATH_SOURCE, "giu");
const HAN = /\p{Script=Han}/u;
/** Chinese has no blanks between words: "请看docs/notes.md文件". */
const LATIN_PATH_PATTERN = new RegExp(pathSource("a-z\\d", "/\\\\"), "gi");
const SANDBOX_PATTERN = /sandbox:\/(?!\/)[^\s<>"'`]+/gi;
const TRAILING_MARKS = /[),.;!?\]}]+$/;

export interface Mention {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

/** The workspace's own path may hold blanks and quotes, which end any other path. */
function patternFor(directory: string | undefined): RegExp {
  if (directory === undefined || !/[\s<>"'`]/.test(directory)) return WORKSPACE_PATH_PATTERN;
  const root = directory.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
  return new RegExp(`${root}[/\\\\]${REST_OF_PATH}|${PATH_SOURCE}`, "giu");
}

/** Sorted by their beginnings. Some lie within others: of those the first that names a file counts. */
export function findMentions(text: string, directory?: string): Mention[] {
  // Both forms need one of these; most texts have neither.
  if (!text.includes("/") && !text.includes(".") && !text.includes("\\")) return [];
  const mentions = [...text.matchAll(patternFor(directory))].flatMap(({ 0: match, index }): Mention[] => {
    const mention = match.replace(TRAILING_MARKS, "");
    const isMention = text.charAt(index - 1) !== ":" && mention !== "";
    return isMention ? [{ text: mention, start: index, end: index + mention.length }] : [];
  });
  if (!HAN.test(text)) return mentions;
  const known = new Map(mentions.map(({ start, end }) => [start, end]));
  for (const { 0: match, index } of text.matchAll(LATIN_PATH_PATTERN)) {
    const end = index + match.length;
    if (known.get(index) !== end) mentions.push({ text: match, start: index, end });
  }
  return mentions.sort((a, b) => a.start - b.start);
}

/**
 * The file that a link or a piece of code names: of several lines the first one ("a.ts#L3-L7", "a.ts:3,7"), and without
 * the name of a section ("a.md#usage"). Any other text comes back as it is.
 */
export function namedFile(text: string, directory?: string): string {
  const target = text.trim();
  if (isFileLikeReferenceIn(directory, target)) return target;
  const start = target.replace(/(#L|:)L?(\d+(?:C\d+)?)(?:[-–,][-–, LC\d]+)?$/i, "$1$2");
  const file = start === target ? target.replace(/[?#][^?#/\\]*$/, "") : start;
  return isFileLikeReferenceIn(directory, file) ? file : target;
}

export const MAX_REFERENCE_CANDIDATES = 100;

/** Distinct mentions worth to be looked up, in order. */
export function relativeWorkspaceReferenceCandidates(text: string, directory?: string): string[] {
  const found = new Set<string>();
  for (const mention of findMentions(text, directory)) {
    if (found.size >= MAX_REFERENCE_CANDIDATES) return [...found];
    if (isFileLikeReferenceIn(directory, mention.text)) found.add(mention.text);
  }
  for (const [match] of text.matchAll(SANDBOX_PATTERN)) {
    if (found.size >= MAX_REFERENCE_CANDIDATES) break;
    const mention = match.replace(TRAILING_MARKS, "");
    if (mention !== "") found.add(mention);
  }
  return [...found];
}
