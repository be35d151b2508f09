import type { DiffHunk } from "@ostrel/protocol/engine";
import type { CSSProperties } from "react";
import { translate } from "../../i18n/translate";
import { COLOURING_LIMITS, type CodeLanguage, normalizeCodeLanguage } from "../../markdown/highlight/languages";
import { type DiffRow, stripNoNewlineMarkers } from "../../thread/models/diffs";
import { pathBaseName } from "../../util/paths";

/** What a diff shows of its hunks: colours, folds and gaps. */

// Folds and gaps

interface NumberedLine {
  readonly text: string;
  readonly oldLine: number;
  readonly newLine: number;
}

const isChange = (line: string) => line.startsWith("+") || line.startsWith("-");

/** Cuts hunks down to their changes with a little around them. */
export function collapseUnchangedHunks(hunks: readonly DiffHunk[], context = 1): DiffHunk[] {
  return hunks.flatMap((given) => {
    const hunk = stripNoNewlineMarkers(given);
    const lines = numberLines(hunk);
    if (!hunk.lines.some(isChange)) return hunk;
    const windows: { start: number; end: number }[] = [];
    for (const [index, { text }] of lines.entries()) {
      if (!isChange(text)) continue;
      const start = Math.max(0, index - context);
      const end = Math.min(lines.length - 1, index + context);
      const last = windows.at(-1);
      if (last && start <= last.end + 1) last.end = end;
      else windows.push({ start, end });
    }
    return windows.map(({ start, end }) => hunkOfLines(lines.slice(start, end + 1)));
  });
}

function numberLines({ lines, oldStart, newStart }: DiffHunk): NumberedLine[] {
  let oldLine = oldStart;
  let newLine = newStart;
  return lines.map((text) => {
    const line = { text, oldLine, newLine };
    if (!text.startsWith("+")) oldLine += 1;
    if (!text.startsWith("-")) newLine += 1;
    return line;
  });
}

function hunkOfLines(lines: readonly NumberedLine[]): DiffHunk {
  const [first] = lines;
  return {
    oldStart: first?.oldLine ?? 0,
    newStart: first?.newLine ?? 0,
    oldLines: lines.filter(({ text }) => !text.startsWith("+")).length,
    newLines: lines.filter(({ text }) => !text.startsWith("-")).length,
    lines: lines.map(({ text }) => text),
  };
}

/** Lines of the new file that no hunk shows. */
export interface DiffGap {
  readonly count: number;
  readonly start: number;
  readonly end: number;
}

/** `before[i]` stands above the i-th hunk. */
export function unchangedLineGaps(
  hunks: readonly DiffHunk[],
  newLineCount?: number,
): { readonly before: readonly (DiffGap | undefined)[]; readonly after: DiffGap | undefined } {
  const gapTo = (end: number) => (end >= cursor ? { count: end - cursor + 1, start: cursor, end } : undefined);
  let cursor = 1;
  const before = hunks.map(({ newStart, newLines }) => {
    const start = Math.max(1, newStart);
    const gap = gapTo(start - 1);
    cursor = Math.max(cursor, start + Math.max(0, newLines));
    return gap;
  });
  return { before, after: newLineCount === undefined ? undefined : gapTo(newLineCount) };
}

export function compactHunkLabel(header: string): string {
  const start = /@@\s+-\d+(?:,\d+)?\s+\+(\d+)(?:,\d+)?\s+@@/.exec(header)?.[1];
  if (start === undefined) return translate("conversation.tool.hunk");
  // A deleted file's new side begins at 0.
  return translate("conversation.tool.nearLine", { n: Math.max(1, Number(start)) });
}

// Colours

export interface DiffToken {
  readonly content: string;
  readonly color?: string | undefined;
  /** 1 italic, 2 bold, 4 underline, 8 strike-through. */
  readonly fontStyle?: number | undefined;
}

/** As much of the highlighter as diffs need. */
export interface LineHighlighter {
  codeToTokensBase(
    code: string,
    options: { readonly lang: string; readonly theme: string },
  ): readonly (readonly DiffToken[])[];
}

/** Beyond this a hunk stays plain: colouring it would hold up the page. */
const DIFF_HIGHLIGHT_CHAR_LIMIT = 180_000;

export function diffFileLanguage(path: string): CodeLanguage {
  return normalizeCodeLanguage(/\.([a-z0-9]+)$/.exec(pathBaseName(path.replaceAll("\\", "/")).toLowerCase())?.[1]);
}

export function diffReviewTheme(theme: string): DiffTheme {
  return theme === "github-dark" ? "dark-plus" : "light-plus";
}

type DiffTheme = "dark-plus" | "light-plus";

function tokenizeLines(
  highlighter: LineHighlighter,
  lines: readonly string[],
  language: string,
  theme: DiffTheme,
): readonly (readonly DiffToken[])[] {
  if (lines.length === 0) return [];
  return highlighter.codeToTokensBase(lines.join("\n"), {
    ...COLOURING_LIMITS,
    lang: language,
    theme,
  });
}

type RowTokens = readonly DiffToken[] | undefined;

/** Old and new side are coloured apart, so that a comment opened on one never spills into the other. */
export function highlightDiffRows(
  rows: readonly DiffRow[],
  highlighter: LineHighlighter,
  language: string,
  theme: DiffTheme,
): readonly RowTokens[] {
  const body = rows.filter(({ kind }) => kind !== "hunk");
  const plain = rows.map(() => undefined);
  if (body.reduce((sum, { text }) => sum + text.length, 0) > DIFF_HIGHLIGHT_CHAR_LIMIT) return plain;
  const textsWithout = (kind: DiffRow["kind"]) => body.filter((row) => row.kind !== kind).map(({ text }) => text);
  try {
    const isUnchanged = body.every(({ kind }) => kind === "ctx");
    const newSide = tokenizeLines(highlighter, textsWithout("del"), language, theme).values();
    const oldSide = (isUnchanged ? [] : tokenizeLines(highlighter, textsWithout("add"), language, theme)).values();
    return rows.map(({ kind }): RowTokens => {
      if (kind === "hunk") return undefined;
      const oldTokens = kind === "add" ? undefined : oldSide.next().value;
      return kind === "del" ? oldTokens : (newSide.next().value ?? oldTokens);
    });
  } catch {
    // A grammar that fails leaves the lines readable.
    return plain;
  }
}

export function diffTokenStyle({ color, fontStyle = 0 }: DiffToken): CSSProperties | undefined {
  const style: CSSProperties = {};
  if (color) style.color = color;
  if (fontStyle > 0) {
    if (fontStyle & 1) style.fontStyle = "italic";
    if (fontStyle & 2) style.fontWeight = 600;
    if (fontStyle & 4) style.textDecoration = "underline";
    if (fontStyle & 8) style.textDecoration = "line-through";
  }
  return Object.keys(style).length > 0 ? style : undefined;
}
