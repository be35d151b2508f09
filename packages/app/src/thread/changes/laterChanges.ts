import type { FileContent, TurnFileDiff } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { loadSessionHistoryPage } from "../../runtime/history/historyPages";
import { HISTORY_PAGE_SIZE } from "../../runtime/history/historyWindows";
import { findSession } from "../../session/lists/metadataIndex";
import { sessionSubtreeIds } from "../../session/lists/sessionTree";
import { callEngine, EngineError } from "../../util/engineHttp";
import { workspaceRelativePath } from "../../util/paths";
import { changedFilesOfToolPart } from "../models/changedFiles";
import { collectTurnDiffsByAnswer } from "../models/changes";
import { getRevertMessageID, visibleMessagesAtRevert } from "../models/revertPoint";

const TIMEOUT_MS = 10_000;

/**
 * The files that hold what somebody else has written since this prompt: it is lost when the conversation goes back there.
 * After a turn, a file's text tells, if the turn has recorded the whole of it. If not, the other conversations tell, as
 * they do for the time of the turn: its record may have taken in what others wrote.
 */
export async function findLaterChanges(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  messageID: string,
): Promise<readonly string[]> {
  const instance = runtime.store.get().instances[directory];
  const session = findSession(instance, sessionID);
  // What was taken back already stands in no file.
  const revertID = getRevertMessageID(session);
  const messages = visibleMessagesAtRevert(instance?.messages[sessionID] ?? [], revertID, revertID);
  const turns = messages.slice(messages.findIndex(({ id }) => id === messageID));
  // The oldest first.
  const diffs = [...collectTurnDiffsByAnswer(turns, { partsByMessageID: instance?.parts, directory }).values()].flat();
  if (diffs.length === 0) return [];
  // A copied conversation didn't write what it has from its original.
  const from = Math.max(turns[0]?.time.created ?? 0, session?.time.created ?? 0);
  const areTextsKnown = diffs.every(({ after, hunks }) => after !== undefined && !hunks);
  const to = areTextsKnown ? turns.at(-1)?.time.completed : undefined;
  const others = await readFilesOfOthers(runtime, directory, sessionID, from, to);
  const hasChanged = async ({ file, after, hunks }: TurnFileDiff, index: number) => {
    if (others.has(workspaceRelativePath(directory, file))) return true;
    const next = diffs.find((diff, at) => at > index && diff.file === file);
    if (after === undefined || hunks || next?.hunks) return false;
    const text = (next ? next.before : await readText(runtime, directory, file))?.trim();
    return Boolean(text) && text !== after.trim();
  };
  const answers = await Promise.all(diffs.map(hasChanged));
  return [...new Set(diffs.filter((_, index) => answers[index]).map(({ file }) => file))];
}

/** Nothing for a file that is gone or holds no text. */
async function readText({ transport }: EngineRuntime, directory: string, file: string): Promise<string | undefined> {
  const query = new URLSearchParams({ path: file });
  const options = { directory, timeoutMs: TIMEOUT_MS };
  try {
    const { content, encoding } = await callEngine<FileContent>(transport, `/file/content?${query}`, options);
    return encoding === "base64" ? undefined : content;
  } catch (error) {
    // Without an answer it isn't known whether there is a text.
    if (error instanceof EngineError && ["timeout", "unreachable"].includes(error.reason)) throw error;
    return undefined;
  }
}

/** The files that other conversations wrote in this time. Their messages are read anew: the page holds only some. */
async function readFilesOfOthers(
  { api, transport, store }: EngineRuntime,
  directory: string,
  sessionID: string,
  from: number,
  to = Number.POSITIVE_INFINITY,
): Promise<ReadonlySet<string | undefined>> {
  const { sessions = [], statuses = {} } = store.get().instances[directory] ?? {};
  const own = sessionSubtreeIds(sessions, sessionID);
  const isAtWork = (id: string) => (statuses[id]?.type ?? "idle") !== "idle";
  const others = sessions.filter(
    ({ id, time }) => !own.includes(id) && time.created < to && (time.updated > from || isAtWork(id)),
  );
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const reads = others.map(async ({ id, time, revert }) => {
    const request = { limit: HISTORY_PAGE_SIZE, bounded: false };
    const { messages } = await loadSessionHistoryPage(api, transport, directory, id, request, signal);
    // What a copy has from its original is older than itself, and what was taken back stands in no file.
    const since = Math.max(from, time.created);
    const undone = messages.find(({ info }) => info.id === revert?.messageID);
    const until = Math.min(to, undone?.info.time.created ?? to);
    return messages
      .flatMap(({ parts }) => parts.filter((part) => part.type === "tool"))
      .filter(({ state }) => state.status === "completed" && state.time.end > since && state.time.start < until)
      .flatMap((part) => changedFilesOfToolPart(directory, part));
  });
  // One that can't be read holds up nobody.
  const files = await Promise.all(reads.map((read) => read.catch(() => [])));
  return new Set(files.flat().map(({ path }) => path));
}
