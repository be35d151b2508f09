/**
 * Some models write their reasoning into the answer, between markers. Here it is told apart, also while the text still
 * streams and the closing marker hasn't come.
 */
export interface ReasoningSplit {
  readonly reasoning: string;
  /** What remains as answer. */
  readonly text: string;
  /** The last block has no end yet. */
  readonly unclosed: boolean;
}

interface MarkerSyntax {
  /** Matches at the start of a text, up to where the reasoning begins. */
  readonly opener: RegExp;
  readonly closer: string;
}

/** After the opener comes a line break, or nothing yet. */
const MARKER_SYNTAXES: readonly MarkerSyntax[] = [
  { opener: /^\s*\u001c(?:thinking|thought)[ \t]*(?:\r?\n|$)/, closer: "\u001c" },
  { opener: /^\s*<\|channel>thought[ \t]*(?:\r?\n|$)/, closer: "<channel|>" },
  { opener: /^\s*<\|thought\|>(?:thinking[ \t]*\r?\n)?/, closer: "<|thought|>" },
  { opener: /^\s*<thinking>[ \t]*\r?\n/, closer: "</thinking>" },
];

/** Nothing when the text doesn't begin with a marker. */
export function splitReasoningText(text: string): ReasoningSplit | undefined {
  const blocks: string[] = [];
  let rest = text;
  let isMatched = false;
  let unclosed = false;
  while (rest !== "") {
    const block = takeReasoningBlock(rest);
    if (!block) break;
    isMatched = true;
    if (block.reasoning.trim() !== "") blocks.push(block.reasoning.trim());
    unclosed = block.rest === undefined;
    rest = block.rest ?? "";
  }
  if (!isMatched) return undefined;
  return { reasoning: blocks.join("\n\n"), text: rest.trim() === "" ? "" : rest.replace(/^\r?\n/, ""), unclosed };
}

function takeReasoningBlock(text: string): { reasoning: string; rest: string | undefined } | undefined {
  for (const { opener, closer } of MARKER_SYNTAXES) {
    const start = opener.exec(text)?.[0].length;
    if (start === undefined) continue;
    const end = text.indexOf(closer, start);
    if (end === -1) return { reasoning: text.slice(start), rest: undefined };
    return { reasoning: text.slice(start, end), rest: text.slice(end + closer.length) };
  }
  return undefined;
}

/** The text without its reasoning. */
export function stripReasoningMarkers(text: string): string {
  return splitReasoningText(text)?.text ?? text;
}
