import type { MessageInfo, TurnFileDiff } from "@ostrel/protocol/engine";
import type { TurnClock } from "../../activity/model/items";
import { buildResultFooters, type ResultFooters } from "../../session/turns/footers";
import type { TurnOutcome } from "../../session/turns/outcome";
import { activityRowsByTurn, type TurnOwnership } from "../../session/turns/ownership";
import type { ErrorPlacement } from "../../session/turns/placement";
import { isInternalSyntheticTextPart } from "../../thread/models/attachments";
import { collectTurnDiffsByAnswer } from "../../thread/models/changes";
import { type CompactionNotice, compactionNotices } from "../../thread/models/compaction";
import {
  isCompactionSummaryMessage,
  isFinalAnswerMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
  type SessionErrorEntry,
} from "../../thread/models/records";
import { visibleTextOfParts } from "../../thread/models/revertPoint";
import { buildRowMetadata, type RowMetadata } from "../rows/base/geometry";
import { placeTimelineErrors } from "../timeline/errors";
import { dropFailedCompactionSummaries, filterTimelineMessages } from "../timeline/messages";
import { findProgressRowID } from "../timeline/progress";
import { finiteTime, hasToolPart } from "../timeline/rows";
import { buildTranscriptTimeline, type TranscriptTimeline } from "../timeline/timeline";

export interface ThreadRowsInput {
  readonly directory: string;
  readonly sessionID: string;
  readonly workbench: boolean;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly ownership: TurnOwnership;
  readonly turnClocks: ReadonlyMap<string, TurnClock>;
  readonly activeTurnID: string | undefined;
  readonly latestTurnID: string | undefined;
  readonly busy: boolean;
  readonly outcome: TurnOutcome;
  readonly errorHistory: readonly SessionErrorEntry[];
  readonly liveError: SessionErrorEntry | undefined;
  readonly recoveryInStatus: boolean;
  readonly pendingTurnIDs: ReadonlySet<string>;
  readonly verifiedFinalMessageIDs: ReadonlySet<string>;
}

/** The rows of a conversation and what each of them needs to know of the others. Made anew when messages come or go. */
export interface ThreadRows {
  readonly timeline: TranscriptTimeline;
  readonly metadata: RowMetadata;
  readonly conversationMessages: readonly MessageInfo[];
  readonly timelineMessages: readonly MessageInfo[];
  readonly notices: ReadonlyMap<string, CompactionNotice>;
  readonly errors: ErrorPlacement;
  readonly footers: ResultFooters;
  /** By turn, the last row of its work. */
  readonly lastActivityRowByTurn: ReadonlyMap<string, string>;
  readonly activityTurnIDs: ReadonlySet<string>;
  readonly answerStartedTurnIDs: ReadonlySet<string>;
  /** The row that tells what the agent does now. */
  readonly progressRowID: string | undefined;
  /** Messages that the system wrote to go on: they take no room. */
  readonly continuationTurnIDs: ReadonlySet<string>;
  readonly turnDiffsByMessage: ReadonlyMap<string, readonly TurnFileDiff[]>;
  readonly turnDiffsByTurn: ReadonlyMap<string, readonly TurnFileDiff[]>;
}

const DIAGNOSED = ["retrying", "continuing", "confirming"] as const;

export function buildThreadRows(input: ThreadRowsInput): ThreadRows {
  const { messages, parts, ownership, activeTurnID, latestTurnID, outcome, busy } = input;
  const conversationMessages = dropFailedCompactionSummaries(messages);
  const timelineMessages = filterTimelineMessages(messages, conversationMessages, parts);
  const timeline = buildTranscriptTimeline({
    messages: timelineMessages,
    parts,
    ownership,
    activeTurnID,
    pendingTurnIDs: input.pendingTurnIDs,
    continuousTurnIDs: ownership.continuousTurnIDs,
    verifiedFinalMessageIDs: input.verifiedFinalMessageIDs,
  });
  const { rows } = timeline;
  const metadata = buildRowMetadata(rows, messages);

  const answers = rows.flatMap((row) =>
    row.kind === "message" && row.message.role === "assistant" ? [{ ...row, text: visibleTextOfParts(row.parts) }] : [],
  );
  const answerIDs = new Set(answers.map(({ message }) => message.id));
  const successfulFinalMessageIDs = new Set(
    answers
      .filter(({ message, text }) => {
        const { finish, time, error, id } = message;
        const isDone = finish === "stop" && finiteTime(time.completed) !== undefined && !error;
        return isDone && text !== "" && !isCompactionSummaryMessage(message) && !hasToolPart(partsOf(parts, id));
      })
      .map(({ message }) => message.id),
  );
  const answerStartedTurnIDs = new Set(
    answers
      .filter(
        ({ message, text }) => timeline.finalMessageIDs.has(message.id) && message.finish === "stop" && text !== "",
      )
      .flatMap(({ id }) => timeline.ownerTurnIDByRowID.get(id) ?? []),
  );

  const disposition = DIAGNOSED.find((each) => each === outcome.outcome);
  const errors = placeTimelineErrors({
    rows,
    ownership,
    messages,
    history: input.errorHistory,
    liveError: input.liveError,
    activeTurnID: busy ? activeTurnID : undefined,
    activeDiagnostic: disposition && latestTurnID !== undefined ? { turnID: latestTurnID, disposition } : undefined,
    successfulFinalMessageIDs,
    recoveryInStatus: input.recoveryInStatus,
  });

  const finalAnswers = messages.filter((message) => isFinalAnswerMessage(message, partsOf(parts, message.id)));
  const footers = buildResultFooters({
    messages,
    parts,
    ownership,
    resultMessageIDs: new Set([...finalAnswers.map(({ id }) => id), ...answerIDs]),
    visibleResultMessageIDs: answerIDs,
    activeTurnID,
    pendingTurnIDs: input.pendingTurnIDs,
  });

  const turnDiffsByMessage = input.workbench
    ? collectTurnDiffsByAnswer(messages, { partsByMessageID: parts, directory: input.directory, activeTurnID })
    : new Map<string, readonly TurnFileDiff[]>();

  return {
    timeline,
    metadata,
    conversationMessages,
    timelineMessages,
    notices: compactionNotices(messages, parts),
    errors,
    footers,
    lastActivityRowByTurn: activityRowsByTurn(rows, ownership),
    activityTurnIDs: new Set(rows.flatMap((row) => (row.kind === "activity-turn" ? row.turnID : []))),
    answerStartedTurnIDs,
    progressRowID: activeTurnID === undefined ? undefined : findProgressRowID(rows, activeTurnID),
    continuationTurnIDs: new Set(messages.filter((message) => isSilent(message, parts)).map(({ id }) => id)),
    turnDiffsByMessage,
    turnDiffsByTurn: diffsOfWork(turnDiffsByMessage, metadata, ownership),
  };
}

function isSilent(message: MessageInfo, parts: PartsByMessage): boolean {
  if (message.role !== "user" || message.turn === "intent" || message.turn === "control") return false;
  const own = partsOf(parts, message.id);
  return own.length > 0 && own.every((part) => isOwnPart(part, message) && isInternalSyntheticTextPart(part));
}

/** Changes of answers without a row of their own stand under the turn's work. */
function diffsOfWork(
  byMessage: ReadonlyMap<string, readonly TurnFileDiff[]>,
  { messageByID, standaloneMessageIDs }: RowMetadata,
  { turnIDByUserID }: TurnOwnership,
): ReadonlyMap<string, readonly TurnFileDiff[]> {
  const byTurn = new Map<string, readonly TurnFileDiff[]>();
  for (const [id, diffs] of byMessage) {
    const message = messageByID.get(id);
    if (message?.role !== "assistant" || standaloneMessageIDs.has(id)) continue;
    const parentID = message.parentID ?? id;
    const turnID = turnIDByUserID.get(parentID) ?? parentID;
    const merged = new Map([...(byTurn.get(turnID) ?? []), ...diffs].map((diff) => [diff.file, diff]));
    byTurn.set(turnID, [...merged.values()]);
  }
  return byTurn;
}
