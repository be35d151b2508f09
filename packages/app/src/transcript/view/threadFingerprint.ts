import type { FileStatusEntry, TurnFileDiff } from "@ostrel/protocol/engine";
import type { EngineState } from "../../runtime/store/engineStore";
import { fileStatusFingerprint } from "../../runtime/store/gitStatus";
import { findSession } from "../../session/lists/metadataIndex";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { fnv1a32 } from "../../util/hash";
import { perOwner } from "../../util/store";

/** The store replaces the list as a whole. Without this each streamed word would sort all changed files. */
const hashOfFiles = perOwner((files: readonly FileStatusEntry[]) => fnv1a32(fileStatusFingerprint(files)));

/**
 * Changes with all that a conversation shows besides its messages' content: with `useThreadContentRevision` it tells
 * when the view must look again.
 */
export function threadStateFingerprint({
  state,
  directory,
  sessionID,
}: {
  readonly state: EngineState;
  readonly directory: string;
  readonly sessionID: string;
}): string {
  const instance = state.instances[directory];
  if (!instance) return `missing:${sessionID}`;
  const error = instance.errors[sessionID];
  const loadError = instance.hydrationErrors[sessionID];
  const session = findSession(instance, sessionID);
  const messages = instance.messages[sessionID] ?? [];
  return JSON.stringify([
    sessionID,
    instance.hydrated[sessionID] === true,
    instance.statuses[sessionID]?.type ?? (instance.statusesKnown ? "idle" : ""),
    instance.activity[sessionID] ?? "",
    [error?.message ?? "", error?.time ?? "", error?.publicError ?? null],
    [loadError?.message ?? "", loadError?.time ?? ""],
    instance.vcs?.branch ?? "",
    instance.fileStatus && hashOfFiles(instance.fileStatus),
    session?.title ?? "",
    getRevertMessageID(session) ?? "",
    [messages.length, messages[0]?.id ?? "", messages.at(-1)?.id ?? ""],
    instance.shellNotices[sessionID] ?? "",
    JSON.stringify(instance.todos[sessionID] ?? []),
  ]);
}

/** Changes with the session's changed files. */
export function sessionDiffFingerprint(diffs: readonly TurnFileDiff[]): string {
  const lengthOf = (text: unknown) => (typeof text === "string" ? text.length : -1);
  return JSON.stringify(
    diffs.map(({ file, additions, deletions, before, after }) => [
      file.trim().replaceAll("\\", "/"),
      additions,
      deletions,
      lengthOf(before),
      lengthOf(after),
    ]),
  );
}
