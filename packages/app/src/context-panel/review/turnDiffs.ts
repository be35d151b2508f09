import type { MessageInfo, TurnFileDiff } from "@ostrel/protocol/engine";
import { buildToolCallDiff, type ToolCallDiff } from "../../activity/model/toolDiffs";
import type { EngineInstance } from "../../runtime/store/engineStore";
import type { OpenChangesRequest } from "../../state/paneRequests";
import { diffsForLatestTurn, diffsForUserTurn, turnChangesFingerprint } from "../../thread/models/changes";
import type { FileChangeEntry } from "../../thread/models/fileChanges";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { getRevertMessageID, visibleMessagesAtRevert } from "../../thread/models/revertPoint";
import { FILE_MUTATION_TOOL_NAMES } from "../../thread/models/toolDiffs";
import { normalizeToolName } from "../../thread/models/toolFamilies";

const NO_DIFFS: readonly TurnFileDiff[] = Object.freeze([]);

export interface TurnChoice {
  readonly directory: string;
  readonly sessionID: string | undefined;
  /** Without one the latest turn is meant. */
  readonly turnID: string | undefined;
  /** The turn was the latest one when it was asked for: the next turn that changes something takes its place. */
  readonly isFollowed?: boolean | undefined;
}

interface TurnSources {
  readonly sessionID: string;
  readonly reverted: boolean;
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
  readonly liveDiff: readonly TurnFileDiff[];
}

function sourcesOf(instance: EngineInstance | undefined, sessionID: string | undefined): TurnSources | undefined {
  if (!instance || !sessionID) return undefined;
  const revertMessageID = getRevertMessageID(instance.sessions.find(({ id }) => id === sessionID));
  return {
    sessionID,
    reverted: revertMessageID !== undefined,
    // Without the message at that point: its turn was taken back, too.
    messages: visibleMessagesAtRevert(instance.messages[sessionID] ?? [], revertMessageID, revertMessageID),
    partsByMessageID: instance.parts,
    liveDiff: instance.sessionDiff[sessionID] ?? NO_DIFFS,
  };
}

export function latestTurnID(instance: EngineInstance | undefined, sessionID: string | undefined): string | undefined {
  return sourcesOf(instance, sessionID)?.messages.findLast(({ role }) => role === "user")?.id;
}

/** Changes when the turn's changes may have changed. */
export function turnDiffsKey(instance: EngineInstance | undefined, choice: TurnChoice): string {
  const sources = sourcesOf(instance, choice.sessionID);
  return sources ? turnChangesFingerprint({ ...sources, directory: choice.directory, turnID: choice.turnID }) : "";
}

/** The files that a turn has changed. What was taken back never counts. */
export function selectTurnDiffs(instance: EngineInstance | undefined, choice: TurnChoice): readonly TurnFileDiff[] {
  const sources = sourcesOf(instance, choice.sessionID);
  if (!sources) return NO_DIFFS;
  const { sessionID, messages, partsByMessageID, reverted, liveDiff } = sources;
  const options = { partsByMessageID, directory: choice.directory };
  const { turnID, isFollowed } = choice;
  if (turnID !== undefined) {
    const asked = messages.findLastIndex(({ id }) => id === turnID);
    const later = isFollowed ? messages.slice(asked + 1) : [];
    const diffsOf = ({ id }: { id: string }) => diffsForUserTurn(sessionID, messages, id, options) ?? NO_DIFFS;
    const latest = later.findLast((message) => diffsOf(message).length > 0);
    return diffsOf(latest ?? { id: turnID });
  }
  return diffsForLatestTurn(sessionID, messages, options) ?? (reverted ? NO_DIFFS : liveDiff);
}

// One call

export type ToolCallRequest = Extract<OpenChangesRequest, { readonly scope: "toolCall" }>;

export interface ToolCallSearch {
  readonly directory: string;
  readonly request: ToolCallRequest;
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
}

/** The recorded changes of the call that is asked for, if its conversation holds it where the request says. */
export function findToolCallDiff(search: ToolCallSearch): ToolCallDiff | undefined {
  const { directory, request, messages, partsByMessageID } = search;
  const { sessionID, turnID, toolPartID } = request;
  for (const message of messages) {
    const part = partsOf(partsByMessageID, message.id).find(({ id }) => id === toolPartID);
    if (!part) continue;
    const isOfTurn = message.role === "assistant" && message.sessionID === sessionID && message.parentID === turnID;
    if (!isOfTurn || part.type !== "tool" || part.messageID !== message.id || part.sessionID !== sessionID)
      return undefined;
    if (part.state.status !== "completed" || !FILE_MUTATION_TOOL_NAMES.has(normalizeToolName(part.tool)))
      return undefined;
    return buildToolCallDiff({ directory, sessionID, turnID, part });
  }
  return undefined;
}

/** The files of a record in its own order. */
export function toolCallFiles(record: ToolCallDiff | undefined): readonly FileChangeEntry[] {
  return (record?.files ?? []).map(({ path, additions, deletions, operation }) => ({
    path,
    additions,
    deletions,
    status: operation === "add" ? "added" : operation === "delete" ? "deleted" : "modified",
  }));
}
