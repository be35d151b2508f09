import type { DiffHunk, FileStatusEntry, MessageInfo, ToolPart, TurnFileDiff } from "@ostrel/protocol/engine";
import { fnv1a32 } from "../../util/hash";
import { normalizeChangedFilePath } from "../../util/paths";
import { compareInLanguage } from "../../util/text";
import { workspaceFileDiffsOfToolPart } from "./changedFiles";
import { cachedToolPartFileDiffs } from "./diffCache";
import { countFileDiffChanges } from "./diffs";
import { cleanCount } from "./fileChanges";
import { type PartsByMessage, partsOf } from "./records";
import { FILE_MUTATION_TOOL_NAMES } from "./toolDiffs";

/**
 * What a turn has changed. The engine notes it on the user message; until then, and where the engine doesn't, it is put
 * together from the turn's tool calls.
 */
export interface TurnDiffOptions {
  readonly partsByMessageID?: PartsByMessage | undefined;
  readonly directory?: string | undefined;
}

const NO_DIFFS: readonly TurnFileDiff[] = Object.freeze([]);

function reportedDiffs({ summary }: MessageInfo): readonly TurnFileDiff[] | undefined {
  return typeof summary === "object" && Array.isArray(summary.diffs) ? summary.diffs : undefined;
}

/** Gives the changes that the tool calls of a user message's turn have made. The same list each time. */
export function createTurnDiffCollector(
  messages: readonly MessageInfo[],
  { partsByMessageID, directory }: TurnDiffOptions = {},
): (userMessageID: string) => readonly TurnFileDiff[] {
  if (!partsByMessageID) return () => NO_DIFFS;
  const collected = new Map<string, readonly TurnFileDiff[]>();
  let answers: Map<string, string[]> | undefined;
  return (userMessageID) => {
    const known = collected.get(userMessageID);
    if (known) return known;
    answers ??= indexAnswers(messages);
    const diffs = (answers.get(userMessageID) ?? [])
      .flatMap((id) => partsOf(partsByMessageID, id))
      .flatMap((part) => (part.type === "tool" ? fileDiffsOfEditPart(part, directory) : []));
    const merged = diffs.length > 0 ? mergeTurnFileDiffs(diffs, directory) : NO_DIFFS;
    collected.set(userMessageID, merged);
    return merged;
  };
}

function indexAnswers(messages: readonly MessageInfo[]): Map<string, string[]> {
  const answers = new Map<string, string[]>();
  for (const { id, role, parentID } of messages) {
    if (role !== "assistant" || !parentID) continue;
    const turn = answers.get(parentID);
    if (turn) turn.push(id);
    else answers.set(parentID, [id]);
  }
  return answers;
}

/** The changes of each turn, by the answer that shows them. The running turn has only what the engine has noted. */
export function collectTurnDiffsByAnswer(
  messages: readonly MessageInfo[],
  options: TurnDiffOptions & { readonly activeTurnID?: string | undefined } = {},
): ReadonlyMap<string, readonly TurnFileDiff[]> {
  const collect = createTurnDiffCollector(messages, options);
  const answers = new Map<string, string>();
  const finalAnswers = new Map<string, string>();
  for (const { id, role, parentID, finish } of messages) {
    if (role !== "assistant" || !parentID) continue;
    answers.set(parentID, id);
    if (finish !== "tool-calls") finalAnswers.set(parentID, id);
  }
  const result = new Map<string, readonly TurnFileDiff[]>();
  for (const message of messages) {
    const answer = finalAnswers.get(message.id) ?? answers.get(message.id);
    if (message.role !== "user" || answer === undefined) continue;
    const reported = reportedDiffs(message) ?? NO_DIFFS;
    const isRebuilt = reported.length === 0 && message.id !== options.activeTurnID;
    const diffs = isRebuilt ? collect(message.id) : reported;
    if (diffs.length > 0) result.set(answer, diffs);
  }
  return result;
}

export function diffsForUserTurn(
  sessionID: string,
  messages: readonly MessageInfo[],
  userMessageID: string,
  options: TurnDiffOptions = {},
): readonly TurnFileDiff[] | undefined {
  const index = messages.findLastIndex(({ id }) => id === userMessageID);
  const message = messages[index];
  return message && turnDiffs(sessionID, message, createTurnDiffCollector(messages.slice(index), options));
}

/** The changes of the newest turn that reports any, or reports that there are none. */
export function diffsForLatestTurn(
  sessionID: string,
  messages: readonly MessageInfo[],
  options: TurnDiffOptions = {},
): readonly TurnFileDiff[] | undefined {
  const collect = createTurnDiffCollector(messages, options);
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index];
    const diffs = message && turnDiffs(sessionID, message, collect);
    if (diffs) return diffs;
  }
  return undefined;
}

function turnDiffs(
  sessionID: string,
  message: MessageInfo,
  collect: (userMessageID: string) => readonly TurnFileDiff[],
): readonly TurnFileDiff[] | undefined {
  if (message.role !== "user" || message.sessionID !== sessionID) return undefined;
  const reported = reportedDiffs(message);
  if (reported && reported.length > 0) return reported;
  const collected = collect(message.id);
  return collected.length > 0 ? collected : reported;
}

// From tool calls

interface PartDiffs {
  readonly directory: string | undefined;
  readonly diffs: readonly TurnFileDiff[];
}

/** The store replaces a tool part when it changes, so a part that is the same object has the same diffs. */
const partDiffs = new WeakMap<ToolPart, PartDiffs>();

function fileDiffsOfEditPart(part: ToolPart, directory: string | undefined): readonly TurnFileDiff[] {
  if (part.state.status !== "completed" || !FILE_MUTATION_TOOL_NAMES.has(part.tool)) return NO_DIFFS;
  const known = partDiffs.get(part);
  if (known && known.directory === directory) return known.diffs;
  const files = directory
    ? workspaceFileDiffsOfToolPart(directory, part).map((diff) => ({ ...diff, file: diff.path }))
    : cachedToolPartFileDiffs(part).map((diff) => ({ ...diff, file: normalizeChangedFilePath(diff.file) }));
  const diffs = files
    .filter(({ file }) => file !== "")
    .map((diff): TurnFileDiff => {
      const counted = countFileDiffChanges(diff);
      const { additions = counted.additions, deletions = counted.deletions } = diff;
      return {
        file: diff.file,
        before: joinHunkLines(diff.hunks, "+"),
        after: joinHunkLines(diff.hunks, "-"),
        additions: cleanCount(additions),
        deletions: cleanCount(deletions),
        ...(diff.hunks.length > 0 && { hunks: [...diff.hunks] }),
      };
    });
  partDiffs.set(part, { directory, diffs });
  return diffs;
}

/** One side of a diff: its lines without those that only the other side has. */
function joinHunkLines(hunks: readonly DiffHunk[], otherSide: "+" | "-"): string {
  return hunks
    .map(({ lines }) =>
      lines
        .filter((line) => !line.startsWith(otherSide) && !line.startsWith("\\"))
        .map((line) => line.slice(1))
        .join("\n"),
    )
    .join("\n…\n");
}

/** The changes of one turn add up: each record tells of another edit. */
export function mergeTurnFileDiffs(diffs: readonly TurnFileDiff[], directory?: string): TurnFileDiff[] {
  const byFile = new Map<string, TurnFileDiff>();
  for (const diff of diffs) {
    const file = normalizeChangedFilePath(diff.file, directory);
    if (file === "") continue;
    const earlier = byFile.get(file);
    byFile.set(file, earlier ? mergeFileDiff(earlier, diff) : { ...diff, file });
  }
  return [...byFile.values()].sort((a, b) => compareInLanguage(a.file, b.file));
}

function mergeFileDiff(earlier: TurnFileDiff, later: TurnFileDiff): TurnFileDiff {
  const { hunks: earlierHunks = [], ...fields } = earlier;
  const hunks = [...earlierHunks];
  for (const hunk of later.hunks ?? []) {
    if (!hunks.some((each) => isSameHunk(each, hunk))) hunks.push(hunk);
  }
  const before = earlier.before || later.before;
  const after = later.after || earlier.after;
  return {
    ...fields,
    ...(before !== undefined && { before }),
    ...(after !== undefined && { after }),
    additions: cleanCount(earlier.additions) + cleanCount(later.additions),
    deletions: cleanCount(earlier.deletions) + cleanCount(later.deletions),
    ...(hunks.length > 0 && { hunks }),
  };
}

function isSameHunk(a: DiffHunk, b: DiffHunk): boolean {
  return (
    a.oldStart === b.oldStart &&
    a.oldLines === b.oldLines &&
    a.newStart === b.newStart &&
    a.newLines === b.newLines &&
    hasSameLines(a.lines, b.lines)
  );
}

function hasSameLines(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((line, index) => line === b[index]);
}

/** For the chip of a running turn: the last record of a file counts. */
export function countTurnDiffChanges(diffs: readonly TurnFileDiff[]): {
  readonly changeCount: number;
  readonly additions: number;
  readonly deletions: number;
} {
  const byFile = new Map(diffs.filter(({ file }) => file.trim() !== "").map((diff) => [diff.file.trim(), diff]));
  let additions = 0;
  let deletions = 0;
  for (const diff of byFile.values()) {
    additions += cleanCount(diff.additions);
    deletions += cleanCount(diff.deletions);
  }
  return { changeCount: byFile.size, additions, deletions };
}

// Fingerprints: short texts that change when the data does

interface HunkToken {
  readonly lines: readonly string[];
  readonly token: string;
}

const hunkTokens = new WeakMap<DiffHunk, HunkToken>();

function hunkToken(hunk: DiffHunk): string {
  const known = hunkTokens.get(hunk);
  if (known && hasSameLines(known.lines, hunk.lines)) return known.token;
  const token = hunk.lines.reduce((hash, line) => fnv1a32("\n", fnv1a32(line, hash)), fnv1a32("")).toString(16);
  hunkTokens.set(hunk, { lines: [...hunk.lines], token });
  return token;
}

export function hunksFingerprint(hunks: readonly DiffHunk[] | undefined): string {
  if (!hunks) return "absent";
  if (hunks.length === 0) return "empty";
  return hunks
    .map((hunk, index) => {
      const { oldStart, oldLines, newStart, newLines, lines } = hunk;
      return [index, oldStart, oldLines, newStart, newLines, lines.length, hunkToken(hunk)].join("\0");
    })
    .join("\u0001");
}

interface DiffTextTokens {
  readonly before: string;
  readonly after: string;
}

interface CachedTextTokens extends DiffTextTokens {
  readonly texts: readonly [string | undefined, string | undefined];
}

const textTokens = new WeakMap<TurnFileDiff, CachedTextTokens>();

/** Length and hash of both texts of a diff. */
function diffTextTokens(diff: TurnFileDiff): DiffTextTokens {
  const known = textTokens.get(diff);
  if (known && known.texts[0] === diff.before && known.texts[1] === diff.after) return known;
  const tokens = {
    before: textToken(diff.before),
    after: textToken(diff.after),
    texts: [diff.before, diff.after],
  } as const;
  textTokens.set(diff, tokens);
  return tokens;
}

function textToken(text: string | undefined): string {
  return typeof text === "string" ? `${text.length}:${fnv1a32(text).toString(16)}` : "absent";
}

function diffListFingerprint(diffs: readonly TurnFileDiff[]): string {
  return diffs
    .map((diff) => {
      const { before, after } = diffTextTokens(diff);
      const file = normalizeChangedFilePath(diff.file ?? "");
      return [file, diff.additions, diff.deletions, before, after, hunksFingerprint(diff.hunks)].join("\0");
    })
    .join("\u0002");
}

/** Changes with anything that the changes of a session's turns are made from. */
export function turnChangesFingerprint(input: {
  readonly sessionID?: string | undefined;
  readonly turnID?: string | undefined;
  readonly reverted: boolean;
  readonly directory: string;
  readonly liveDiff: readonly TurnFileDiff[];
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
}): string {
  const { sessionID = "", turnID = "", reverted, directory, liveDiff, messages, partsByMessageID } = input;
  const pieces = [sessionID, turnID, reverted ? "reverted" : "live", directory, diffListFingerprint(liveDiff)];
  for (const message of messages) {
    pieces.push(`${message.id}\0${message.role}`);
    if (message.role !== "user") continue;
    const reported = reportedDiffs(message);
    pieces.push(reported ? diffListFingerprint(reported) : "no-summary");
  }
  for (const { id } of messages) {
    for (const part of partsOf(partsByMessageID, id)) {
      if (part.type === "tool") pieces.push([part.id, part.tool, part.state.status].join("\0"));
    }
  }
  return pieces.join("\u0003");
}

// Commit

/** Keeps what the user has chosen as long as it is changed, and adds what has changed since. @public */
export function reconcileCommitSelection(
  selectedPaths: Iterable<string>,
  previousPaths: Iterable<string>,
  current: readonly Pick<FileStatusEntry, "path">[],
): Set<string> {
  const selected = new Set(selectedPaths);
  const previous = new Set(previousPaths);
  const changed = current.map(({ path }) => path);
  return new Set(changed.filter((path) => selected.has(path) || !previous.has(path)));
}
