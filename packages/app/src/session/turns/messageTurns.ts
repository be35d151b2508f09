import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { isInternalSyntheticTextPart } from "../../thread/models/attachments";
import { workflowRunOfToolPart } from "../../thread/models/outputs/workflowOwners";
import { isCompactionSummaryMessage, isOwnPart, type PartsByMessage, partsOf } from "../../thread/models/records";
import { backgroundTaskLaunchFromToolPart } from "../../thread/models/tasks/launches";
import { backgroundTaskIdFromReminder } from "../../thread/models/tasks/reminders";
import { joinMaps } from "../../util/joined";

/**
 * A turn begins with a user message, but not each user message begins a turn: the engine writes some itself, to bring
 * results or to go on.
 */
export interface TurnOwnership {
  /** By user message: the turn that it belongs to, its own id when it begins one. */
  readonly turnIDByUserID: ReadonlyMap<string, string>;
  readonly continuationUserIDs: ReadonlySet<string>;
  /** By workflow run: the turn that started it. */
  readonly workflowOwnerByRunID: ReadonlyMap<string, string>;
  readonly backgroundOwnerByTaskID: ReadonlyMap<string, string>;
  /** Runs and tasks whose results stand in the conversation: they are over, even if the engine has forgotten them. */
  readonly returnedWorkIDs: ReadonlySet<string>;
  /** Turns with work that outlives their answer. */
  readonly continuousTurnIDs: ReadonlySet<string>;
  /** The turn for which a message acts, where that isn't its own. */
  readonly activeTurnOwnerByUserID: ReadonlyMap<string, string>;
}

export interface TurnOwnershipCollector extends TurnOwnership {
  /** From turn to session. */
  readonly turns: ReadonlyMap<string, string>;
  /** By session: what the user asked for last. */
  readonly intents: ReadonlyMap<string, string>;
  /** Adds the next message. */
  add(message: MessageInfo, parts: PartsByMessage): void;
}

export function buildTurnOwnership(messages: readonly MessageInfo[], parts: PartsByMessage): TurnOwnership {
  const ownership = collectTurnOwnership();
  for (const message of messages) ownership.add(message, parts);
  return ownership;
}

/** Goes on from `older`, which stays as it is. */
export function collectTurnOwnership(older?: TurnOwnershipCollector): TurnOwnershipCollector {
  // These two grow with each turn, so they aren't copied. The others are small.
  const newTurnIDs = new Map<string, string>();
  const newTurns = new Map<string, string>();
  const turnIDByUserID = older ? joinMaps(older.turnIDByUserID, newTurnIDs) : newTurnIDs;
  const turns = older ? joinMaps(older.turns, newTurns) : newTurns;
  const continuationUserIDs = new Set(older?.continuationUserIDs);
  const workflowOwnerByRunID = new Map(older?.workflowOwnerByRunID);
  const backgroundOwnerByTaskID = new Map(older?.backgroundOwnerByTaskID);
  const returnedWorkIDs = new Set(older?.returnedWorkIDs);
  const continuousTurnIDs = new Set(older?.continuousTurnIDs);
  const activeTurnOwnerByUserID = new Map(older?.activeTurnOwnerByUserID);
  const intents = new Map(older?.intents);

  function findOwner(message: MessageInfo, workIDs: readonly string[]): string | undefined {
    if (message.turn === "continuation") {
      const owner = intents.get(message.sessionID) ?? declaredTurnOwner(message, turns);
      if (owner !== undefined) {
        // The owner may stand in a part of the conversation that isn't loaded.
        if (!turns.has(owner)) newTurns.set(owner, message.sessionID);
        return owner;
      }
    }
    const ownerOf = (id: string) => workflowOwnerByRunID.get(id) ?? backgroundOwnerByTaskID.get(id);
    return workIDs.map(ownerOf).find((owner) => owner !== undefined);
  }

  function placeUserMessage(message: MessageInfo, parts: PartsByMessage): void {
    const { id, sessionID, turn } = message;
    const ownParts = partsOf(parts, id);
    const workIDs = ownParts.flatMap((part) => reportedWorkID(part) ?? []);
    for (const workID of workIDs) returnedWorkIDs.add(workID);
    const isInternal = (part: MessagePart) => isInternalSyntheticTextPart(part) && isOwnPart(part, message);
    const isSystemMade =
      turn !== "intent" && turn !== "control" && ownParts.length > 0 && ownParts.every((part) => isInternal(part));
    const owner = isSystemMade ? findOwner(message, workIDs) : undefined;
    if (owner !== undefined && turns.get(owner) === sessionID) {
      newTurnIDs.set(id, owner);
      activeTurnOwnerByUserID.set(id, owner);
      continuationUserIDs.add(id);
      continuousTurnIDs.add(owner);
      return;
    }
    newTurnIDs.set(id, id);
    newTurns.set(id, sessionID);
    if (turn === "control" && ownParts.some((part) => isAutomaticCompaction(part) && isOwnPart(part, message))) {
      const actsFor = intents.get(sessionID) ?? declaredTurnOwner(message, turns);
      if (actsFor !== undefined) activeTurnOwnerByUserID.set(id, actsFor);
    }
    const saysMore = turn !== "continuation" || ownParts.some((part) => !isInternal(part));
    if (!isSystemMade && turn !== "control" && saysMore) intents.set(sessionID, id);
  }

  function noteLaunches(message: MessageInfo, parts: PartsByMessage): void {
    const turnID = turnIDByUserID.get(message.parentID ?? "") ?? message.parentID;
    if (turnID === undefined || turns.get(turnID) !== message.sessionID) return;
    const record = (owners: Map<string, string>, id: string) => {
      if (!owners.has(id)) owners.set(id, turnID);
      continuousTurnIDs.add(turnID);
    };
    for (const part of partsOf(parts, message.id)) {
      if (part.type !== "tool" || !isOwnPart(part, message)) continue;
      const run = part.tool === "workflow_start" ? workflowRunOfToolPart(part) : undefined;
      if (run && run.source !== "input") record(workflowOwnerByRunID, run.runID);
      const launch = backgroundTaskLaunchFromToolPart(part);
      if (launch) record(backgroundOwnerByTaskID, launch.taskId);
    }
  }

  return {
    turnIDByUserID,
    continuationUserIDs,
    workflowOwnerByRunID,
    backgroundOwnerByTaskID,
    returnedWorkIDs,
    continuousTurnIDs,
    activeTurnOwnerByUserID,
    turns,
    intents,
    add(message, parts) {
      if (message.role === "user") placeUserMessage(message, parts);
      else if (!isCompactionSummaryMessage(message)) noteLaunches(message, parts);
    },
  };
}

const WORKFLOW_REPORT = /^<!-- orvane-workflow-report:([^:\s<>]+):\d+ -->\r?\n/;

/** The workflow run or background task whose result the engine hands over in this part. */
export function reportedWorkID(part: MessagePart): string | undefined {
  if (part.type !== "text" || !part.synthetic || part.ignored) return undefined;
  return WORKFLOW_REPORT.exec(part.text)?.[1] ?? backgroundTaskIdFromReminder(part);
}

function isAutomaticCompaction(part: MessagePart): boolean {
  return part.type === "compaction" && part.auto === true;
}

/** The turn that the engine names for a message of its own. */
function declaredTurnOwner(
  message: Pick<MessageInfo, "sessionID" | "turnOwner">,
  turns: ReadonlyMap<string, string>,
): string | undefined {
  const { messageID, sessionID = message.sessionID } = message.turnOwner ?? {};
  if (!messageID || sessionID !== message.sessionID) return undefined;
  return (turns.get(messageID) ?? message.sessionID) === message.sessionID ? messageID : undefined;
}

/** The turn for which a user message acts. */
export function turnOwnerIdForUserMessage(
  ownership: Pick<TurnOwnership, "activeTurnOwnerByUserID" | "turnIDByUserID">,
  userMessageID: string | undefined,
): string | undefined {
  if (!userMessageID) return undefined;
  return (
    ownership.activeTurnOwnerByUserID.get(userMessageID) ?? ownership.turnIDByUserID.get(userMessageID) ?? userMessageID
  );
}

interface OwnedRow {
  readonly id: string;
  readonly kind: string;
  readonly turnID?: string | undefined;
  readonly message?: Pick<MessageInfo, "id"> | undefined;
  readonly parts?: readonly MessagePart[] | undefined;
}

/** For each turn the row that shows its latest work, unless a compaction has ended that work. */
export function activityRowsByTurn(
  rows: readonly OwnedRow[],
  ownership: Pick<TurnOwnership, "activeTurnOwnerByUserID">,
): ReadonlyMap<string, string> {
  const rowByTurn = new Map<string, string>();
  let lastTurnID: string | undefined;
  for (const { id, kind, turnID, message, parts = [] } of rows) {
    if (kind === "activity-turn" && turnID !== undefined) {
      rowByTurn.set(turnID, id);
      lastTurnID = turnID;
    }
    const compaction = parts.find((part) => part.type === "compaction");
    if (!compaction) continue;
    const owner = ownership.activeTurnOwnerByUserID.get(message?.id ?? "");
    const ended = owner ?? (parts.some(isAutomaticCompaction) ? lastTurnID : undefined);
    if (ended !== undefined) rowByTurn.delete(ended);
  }
  return rowByTurn;
}
