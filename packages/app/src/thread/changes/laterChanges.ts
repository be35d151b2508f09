import type { FileContent, TurnFileDiff } from "@ostrel/protocol/engine";
import { callEngine, EngineError, type RequestTransport } from "../../util/engineHttp";

const TIMEOUT_MS = 10_000;

/**
 * The files of a turn that hold something else by now: whoever has gone on writing there loses it with the turn. Only a
 * file whose whole text was recorded can be compared.
 */
export async function findLaterChanges(
  transport: RequestTransport,
  directory: string,
  diffs: readonly TurnFileDiff[],
): Promise<readonly string[]> {
  const hasChanged = async ({ file, after, hunks }: TurnFileDiff) => {
    if (after === undefined || hunks) return false;
    const query = new URLSearchParams({ path: file });
    const options = { directory, timeoutMs: TIMEOUT_MS };
    const { content, encoding } = await callEngine<FileContent>(transport, `/file/content?${query}`, options);
    return encoding !== "base64" && content.trim() !== after.trim();
  };
  const hasChangedIfKnown = (diff: TurnFileDiff) =>
    hasChanged(diff).catch((error: unknown) => {
      // A file that the engine can't read holds nothing that could be lost. Without an answer nobody knows.
      if (error instanceof EngineError && ["timeout", "unreachable"].includes(error.reason)) throw error;
      return false;
    });
  const answers = await Promise.all(diffs.map(hasChangedIfKnown));
  return diffs.filter((_, index) => answers[index]).map(({ file }) => file);
}
