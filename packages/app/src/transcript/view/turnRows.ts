import type { MessageInfo, TurnFileDiff } from "@ostrel/protocol/engine";
import { type TurnClock, turnClocksByUserMessage } from "../../activity/model/items";
import { buildResultFooters } from "../../session/turns/footers";
import type { TurnOwnership } from "../../session/turns/messageTurns";
import { isInternalSyntheticTextPart } from "../../thread/models/attachments";
import { collectTurnDiffsByAnswer } from "../../thread/models/changes";
import { type CompactionNotice, compactionNotices } from "../../thread/models/compaction";
import {
  isCompactionSummaryMessage,
  isCompactionSummaryWithoutError,
  isFinalAnswerMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
} from "../../thread/models/records";
import { visibleTextOfParts } from "../../thread/models/revertPoint";
import { WORKFLOW_TOOL_NAMES } from "../../thread/models/toolFamilies";
import { joinLookups, joinMaps, type Lookup } from "../../util/joined";
import { dropFailedCompactionSummaries, filterTimelineMessages } from "../timeline/messages";
import {
  finiteTime,
  hasCompactionPart,
  hasToolPart,
  type MessageRowRecord,
  type TranscriptRow,
} from "../timeline/rows";
import { buildTranscriptTimeline } from "../timeline/timeline";

export interface TurnRowsInput {
  readonly directory: string;
  readonly isMain: boolean;
  readonly parts: PartsByMessage;
  readonly ownership: TurnOwnership;
  readonly activeTurnID: string | undefined;
  readonly pendingTurnIDs: ReadonlySet<string>;
  readonly verifiedFinalMessageIDs: ReadonlySet<string>;
}

/** What a stretch of the conversation shows. It holds whole turns, so what comes before or after doesn't matter. */
export interface TurnRows {
  readonly rows: readonly TranscriptRow[];
  /** Messages that call a workflow, with the prompts that they answer. */
  readonly workflowMessages: readonly MessageInfo[];
  readonly compactionRows: readonly MessageRowRecord[];
  /** By summary of the conversation. */
  readonly notices: ReadonlyMap<string, CompactionNotice>;
  /** By user message. */
  readonly turnClocks: ReadonlyMap<string, TurnClock>;
  /** The last row that shows a message. */
  readonly rowIDByMessageID: ReadonlyMap<string, string>;
  readonly ownerTurnIDByRowID: ReadonlyMap<string, string>;
  /** Turns in which the agent has done something. */
  readonly activityTurnIDs: Lookup<string>;
  readonly groupedTurnIDs: Lookup<string>;
  readonly finalMessageIDs: Lookup<string>;
  /** Answers that have ended well. */
  readonly successfulMessageIDs: Lookup<string>;
  readonly answerStartedTurnIDs: Lookup<string>;
  /** Messages that the system wrote to go on: they take no room. */
  readonly continuationTurnIDs: Lookup<string>;
  readonly messageIDsByFooter: ReadonlyMap<string, readonly string[]>;
  readonly turnIDByMessageID: ReadonlyMap<string, string>;
  readonly continuationMessageIDs: Lookup<string>;
  readonly turnDiffsByMessage: ReadonlyMap<string, readonly TurnFileDiff[]>;
  readonly turnDiffsByTurn: ReadonlyMap<string, TurnChanges>;
  /** The user message whose card has the latest changes. */
  readonly lastChangedID: string | undefined;
}

/** Changes that stand under a turn's work, with the user message to go back to when they are undone. */
interface TurnChanges {
  readonly userID: string;
  readonly diffs: readonly TurnFileDiff[];
}

export interface TurnRowsCollector extends TurnRows {
  /** The last message that separates what follows it from what was before. */
  readonly boundaryID: string | undefined;
  /** Adds the next turns. */
  add(messages: readonly MessageInfo[], input: TurnRowsInput): void;
}

export function collectTurnRows(previousBoundaryID?: string): TurnRowsCollector {
  const rows: TranscriptRow[] = [];
  const workflowMessages: MessageInfo[] = [];
  const compactionRows: MessageRowRecord[] = [];
  const notices = new Map<string, CompactionNotice>();
  const turnClocks = new Map<string, TurnClock>();
  const rowIDByMessageID = new Map<string, string>();
  const ownerTurnIDByRowID = new Map<string, string>();
  const activityTurnIDs = new Set<string>();
  const groupedTurnIDs = new Set<string>();
  const finalMessageIDs = new Set<string>();
  const successfulMessageIDs = new Set<string>();
  const answerStartedTurnIDs = new Set<string>();
  const continuationTurnIDs = new Set<string>();
  const messageIDsByFooter = new Map<string, readonly string[]>();
  const turnIDByMessageID = new Map<string, string>();
  const continuationMessageIDs = new Set<string>();
  const turnDiffsByMessage = new Map<string, readonly TurnFileDiff[]>();
  const turnDiffsByTurn = new Map<string, TurnChanges>();
  let lastChangedID: string | undefined;
  let boundaryID = previousBoundaryID;

  function addRows(messages: readonly MessageInfo[], input: TurnRowsInput): readonly TranscriptRow[] {
    const { parts, ownership } = input;
    const timeline = buildTranscriptTimeline({
      ...input,
      messages: filterTimelineMessages(messages, dropFailedCompactionSummaries(messages), parts),
      continuousTurnIDs: ownership.continuousTurnIDs,
      previousBoundaryID: boundaryID,
    });
    boundaryID = timeline.boundaryID;
    rows.push(...timeline.rows);
    addEntries(rowIDByMessageID, timeline.presentationRowIDByMessageID);
    addEntries(ownerTurnIDByRowID, timeline.ownerTurnIDByRowID);
    for (const id of timeline.groupedTurnIDs) groupedTurnIDs.add(id);
    for (const id of timeline.finalMessageIDs) finalMessageIDs.add(id);
    return timeline.rows;
  }

  /** Returns the answers. */
  function addAnswers(newRows: readonly TranscriptRow[], parts: PartsByMessage): ReadonlySet<string> {
    const answerIDs = new Set<string>();
    for (const row of newRows) {
      if (row.kind !== "message" || row.message.role !== "assistant") continue;
      const { id, finish, time, error } = row.message;
      answerIDs.add(id);
      if (finish !== "stop" || visibleTextOfParts(row.parts) === "") continue;
      const owner = ownerTurnIDByRowID.get(row.id);
      if (owner !== undefined && finalMessageIDs.has(id)) answerStartedTurnIDs.add(owner);
      const isDone = finiteTime(time.completed) !== undefined && !error;
      const isAnswer = !isCompactionSummaryMessage(row.message) && !hasToolPart(partsOf(parts, id));
      if (isDone && isAnswer) successfulMessageIDs.add(id);
    }
    return answerIDs;
  }

  function addFooters(messages: readonly MessageInfo[], answerIDs: ReadonlySet<string>, input: TurnRowsInput): void {
    const { parts } = input;
    const finalAnswers = messages.filter((message) => isFinalAnswerMessage(message, partsOf(parts, message.id)));
    const footers = buildResultFooters({
      ...input,
      messages,
      resultMessageIDs: new Set([...finalAnswers.map(({ id }) => id), ...answerIDs]),
      visibleResultMessageIDs: answerIDs,
    });
    addEntries(messageIDsByFooter, footers.messageIDsByFooter);
    addEntries(turnIDByMessageID, footers.turnIDByMessageID);
    for (const id of footers.continuationMessageIDs) continuationMessageIDs.add(id);
  }

  function addDiffs(messages: readonly MessageInfo[], input: TurnRowsInput, newRows: readonly TranscriptRow[]): void {
    const { parts: partsByMessageID, directory, activeTurnID, ownership } = input;
    const diffs = collectTurnDiffsByAnswer(messages, { partsByMessageID, directory, activeTurnID });
    addEntries(turnDiffsByMessage, diffs);
    // Changes of answers without a row of their own stand under the turn's work.
    const shown = new Set(newRows.flatMap((row) => (row.kind === "message" ? row.message.id : [])));
    for (const { id, role, parentID = id } of messages) {
      const own = diffs.get(id);
      if (role !== "assistant" || !own) continue;
      if (shown.has(id)) {
        lastChangedID = parentID;
        continue;
      }
      const turnID = ownership.turnIDByUserID.get(parentID) ?? parentID;
      const earlier = turnDiffsByTurn.get(turnID);
      // Going back to earlier changes would also undo those of an answer between them, which has a card of its own.
      if (!earlier || earlier.userID !== lastChangedID) lastChangedID = parentID;
      const merged = new Map([...(earlier?.diffs ?? []), ...own].map((diff) => [diff.file, diff]));
      turnDiffsByTurn.set(turnID, { userID: lastChangedID, diffs: [...merged.values()] });
    }
  }

  return {
    rows,
    workflowMessages,
    compactionRows,
    notices,
    turnClocks,
    rowIDByMessageID,
    ownerTurnIDByRowID,
    activityTurnIDs,
    groupedTurnIDs,
    finalMessageIDs,
    successfulMessageIDs,
    answerStartedTurnIDs,
    continuationTurnIDs,
    messageIDsByFooter,
    turnIDByMessageID,
    continuationMessageIDs,
    turnDiffsByMessage,
    turnDiffsByTurn,
    get lastChangedID() {
      return lastChangedID;
    },
    get boundaryID() {
      return boundaryID;
    },
    add(messages, input) {
      workflowMessages.push(...findWorkflowMessages(messages, input.parts));
      addEntries(turnClocks, turnClocksByUserMessage(messages));
      addEntries(notices, compactionNotices(messages, input.parts));
      for (const message of messages) if (isSilent(message, input.parts)) continuationTurnIDs.add(message.id);
      const newRows = addRows(messages, input);
      for (const row of newRows) {
        if (row.kind === "activity-turn") activityTurnIDs.add(row.turnID);
        else if (isCompactionRow(row)) compactionRows.push(row);
      }
      addFooters(messages, addAnswers(newRows, input.parts), input);
      if (input.isMain) addDiffs(messages, input, newRows);
    },
  };
}

function findWorkflowMessages(messages: readonly MessageInfo[], parts: PartsByMessage): readonly MessageInfo[] {
  const calls = messages.filter(({ id }) =>
    partsOf(parts, id).some((part) => part.type === "tool" && WORKFLOW_TOOL_NAMES.has(part.tool)),
  );
  const wanted = new Set(calls.flatMap(({ id, parentID }) => [id, parentID]));
  return calls.length === 0 ? [] : messages.filter(({ id }) => wanted.has(id));
}

function isCompactionRow({ message, parts }: MessageRowRecord): boolean {
  return message.role === "user" ? hasCompactionPart(parts) : isCompactionSummaryWithoutError(message);
}

function isSilent(message: MessageInfo, parts: PartsByMessage): boolean {
  if (message.role !== "user" || message.turn === "intent" || message.turn === "control") return false;
  const own = partsOf(parts, message.id);
  return own.length > 0 && own.every((part) => isOwnPart(part, message) && isInternalSyntheticTextPart(part));
}

function addEntries<K, V>(to: Map<K, V>, from: ReadonlyMap<K, V>): void {
  for (const [key, value] of from) to.set(key, value);
}

export function joinTurnRows(older: TurnRows, newer: TurnRows): TurnRows {
  return {
    rows: [...older.rows, ...newer.rows],
    workflowMessages: [...older.workflowMessages, ...newer.workflowMessages],
    compactionRows: [...older.compactionRows, ...newer.compactionRows],
    notices: joinMaps(older.notices, newer.notices),
    turnClocks: joinMaps(older.turnClocks, newer.turnClocks),
    rowIDByMessageID: joinMaps(older.rowIDByMessageID, newer.rowIDByMessageID),
    ownerTurnIDByRowID: joinMaps(older.ownerTurnIDByRowID, newer.ownerTurnIDByRowID),
    activityTurnIDs: joinLookups(older.activityTurnIDs, newer.activityTurnIDs),
    groupedTurnIDs: joinLookups(older.groupedTurnIDs, newer.groupedTurnIDs),
    finalMessageIDs: joinLookups(older.finalMessageIDs, newer.finalMessageIDs),
    successfulMessageIDs: joinLookups(older.successfulMessageIDs, newer.successfulMessageIDs),
    answerStartedTurnIDs: joinLookups(older.answerStartedTurnIDs, newer.answerStartedTurnIDs),
    continuationTurnIDs: joinLookups(older.continuationTurnIDs, newer.continuationTurnIDs),
    messageIDsByFooter: joinMaps(older.messageIDsByFooter, newer.messageIDsByFooter),
    turnIDByMessageID: joinMaps(older.turnIDByMessageID, newer.turnIDByMessageID),
    continuationMessageIDs: joinLookups(older.continuationMessageIDs, newer.continuationMessageIDs),
    turnDiffsByMessage: joinMaps(older.turnDiffsByMessage, newer.turnDiffsByMessage),
    turnDiffsByTurn: joinMaps(older.turnDiffsByTurn, newer.turnDiffsByTurn),
    lastChangedID: newer.lastChangedID ?? older.lastChangedID,
  };
}
