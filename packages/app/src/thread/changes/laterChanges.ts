import type { FileContent, MessageInfo, TurnFileDiff } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { findSession } from "../../session/lists/metadataIndex";
import { sessionSubtreeIds } from "../../session/lists/sessionTree";
import { callEngine, EngineError } from "../../util/engineHttp";
import { workspaceRelativePath } from "../../util/paths";
import { changedFilesOfToolPart } from "../models/changedFiles";
import { collectTurnDiffsByAnswer } from "../models/changes";
import { partsOf } from "../models/records";
import { getRevertMessageID, visibleMessagesAtRevert } from "../models/revertPoint";

const TIMEOUT_MS = 10_000;

/**
 * The files that didn't stay as a turn from this prompt on had left them: what somebody has written there since is lost
 * when the conversation goes back to that prompt. Only a file whose whole text was recorded can be compared, and what
 * another conversation wrote during the turn may be recorded as its own: such files count, too.
 */
export async function findLaterChanges(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  messageID: string,
): Promise<readonly string[]> {
  const instance = runtime.store.get().instances[directory];
  const messages = instance ? standingMessages(instance, sessionID) : [];
  const turns = messages.slice(messages.findIndex(({ id }) => id === messageID));
  if (!instance || !turns[0]) return [];
  // The oldest first.
  const diffs = [...collectTurnDiffsByAnswer(turns, { partsByMessageID: instance.parts, directory }).values()].flat();
  /** What the next turn found in a file, or what it holds now. */
  const readNextText = async (file: string, index: number) => {
    const next = diffs.find((diff, at) => at > index && diff.file === file);
    if (next) return next.hunks ? undefined : next.before;
    const query = new URLSearchParams({ path: file });
    const options = { directory, timeoutMs: TIMEOUT_MS };
    const { content, encoding } = await callEngine<FileContent>(runtime.transport, `/file/content?${query}`, options);
    return encoding === "base64" ? undefined : content;
  };
  const hasChanged = async ({ file, after, hunks }: TurnFileDiff, index: number) => {
    if (after === undefined || hunks) return false;
    const text = await readNextText(file, index);
    return text !== undefined && text.trim() !== after.trim();
  };
  const hasChangedIfKnown = (diff: TurnFileDiff, index: number) =>
    hasChanged(diff, index).catch((error: unknown) => {
      // A file that the engine can't read holds nothing that could be lost. Without an answer it isn't known.
      if (error instanceof EngineError && ["timeout", "unreachable"].includes(error.reason)) throw error;
      return false;
    });
  const others = filesOfOthersSince(instance, directory, sessionID, turns[0].time.created);
  const isShared = ({ file }: TurnFileDiff) => others.has(workspaceRelativePath(directory, file));
  const answers = await Promise.all(diffs.map((diff, index) => isShared(diff) || hasChangedIfKnown(diff, index)));
  return [...new Set(diffs.filter((_, index) => answers[index]).map(({ file }) => file))];
}

/** What was taken back already stands in no file. */
function standingMessages(instance: EngineInstance, sessionID: string): readonly MessageInfo[] {
  const revertID = getRevertMessageID(findSession(instance, sessionID));
  return visibleMessagesAtRevert(instance.messages[sessionID] ?? [], revertID, revertID);
}

/** The files that other conversations have written since this time. */
function filesOfOthersSince(
  instance: EngineInstance,
  directory: string,
  sessionID: string,
  since: number,
): ReadonlySet<string | undefined> {
  const own = sessionSubtreeIds(instance.sessions, sessionID);
  const createdAt = findSession(instance, sessionID)?.time.created ?? 0;
  const written = instance.sessions
    .filter(({ id }) => !own.includes(id))
    .flatMap(({ id, time }) => {
      // What a copy has brought along is older than the copy, and the same as in its original.
      const from = Math.max(since, createdAt, time.created);
      return standingMessages(instance, id)
        .flatMap((message) => partsOf(instance.parts, message.id))
        .filter((part) => part.type === "tool")
        .filter(({ state }) => state.status === "completed" && state.time.end > from);
    })
    .flatMap((part) => changedFilesOfToolPart(directory, part));
  return new Set(written.map(({ path }) => path));
}
