import type { FileContent, TurnFileDiff } from "@ostrel/protocol/engine";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { findSession } from "../../session/lists/metadataIndex";
import { callEngine, EngineError } from "../../util/engineHttp";
import { collectTurnDiffsByAnswer } from "../models/changes";
import { getRevertMessageID, visibleMessagesAtRevert } from "../models/revertPoint";

const TIMEOUT_MS = 10_000;

/**
 * The files that were changed from a prompt on and hold something else by now: what somebody has written there since is
 * lost when the conversation goes back to that prompt. Only a file whose whole text was recorded can be compared.
 */
export async function findLaterChanges(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  messageID: string,
): Promise<readonly string[]> {
  const hasChanged = async ({ file, after, hunks }: TurnFileDiff) => {
    if (after === undefined || hunks) return false;
    const query = new URLSearchParams({ path: file });
    const options = { directory, timeoutMs: TIMEOUT_MS };
    const { content, encoding } = await callEngine<FileContent>(runtime.transport, `/file/content?${query}`, options);
    return encoding !== "base64" && content.trim() !== after.trim();
  };
  const hasChangedIfKnown = (diff: TurnFileDiff) =>
    hasChanged(diff).catch((error: unknown) => {
      // A file that the engine can't read holds nothing that could be lost. Without an answer it isn't known.
      if (error instanceof EngineError && ["timeout", "unreachable"].includes(error.reason)) throw error;
      return false;
    });
  const diffs = lastDiffsFrom(runtime, directory, sessionID, messageID);
  const answers = await Promise.all(diffs.map(hasChangedIfKnown));
  return diffs.filter((_, index) => answers[index]).map(({ file }) => file);
}

/** Where several turns have changed a file, the last one says what it should hold. */
function lastDiffsFrom(
  { store }: EngineRuntime,
  directory: string,
  sessionID: string,
  messageID: string,
): readonly TurnFileDiff[] {
  const instance = store.get().instances[directory];
  // What was taken back already stands in no file.
  const revertID = getRevertMessageID(findSession(instance, sessionID));
  const messages = visibleMessagesAtRevert(instance?.messages[sessionID] ?? [], revertID, revertID);
  const turns = messages.slice(messages.findIndex(({ id }) => id === messageID));
  const diffs = [...collectTurnDiffsByAnswer(turns, { partsByMessageID: instance?.parts, directory }).values()].flat();
  return [...new Map(diffs.map((diff) => [diff.file, diff])).values()];
}
