import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { foldActivityStatus } from "../../activity/model/status";
import { reportedWorkID } from "../../session/turns/messageTurns";
import { hasFinalError, isFinalAnswerMessage, isVisibleContentPart, partsOf } from "../../thread/models/records";
import type { FirstPassMessage, FirstPassRow } from "./firstPass";
import {
  type ActivitySegment,
  type ActivityTurnRow,
  activityNodeOfPart,
  finiteTime,
  hasAnswerContent,
  isActivityContentPart,
  type MessageRowRecord,
} from "./rows";
import type { ConversationFacts, TimelineInput } from "./turnFacts";

/** The replies of one turn in a stretch of the conversation. */
export interface TurnGroup {
  readonly owner: string;
  readonly replies: readonly MessageInfo[];
  /** User messages that the system wrote to continue the turn. */
  readonly continuationIDs: readonly string[];
  /** Replies that may be answers. */
  readonly candidates: readonly FirstPassMessage[];
  /** The id of its first row of work. */
  readonly activityID?: string | undefined;
}

/** Where the group stands in the conversation. */
export interface Stretch {
  readonly isLast: boolean;
  /** Letters from other conversations before it. */
  readonly letters: number;
  /** The compaction or the letter right before it. */
  readonly boundaryID?: string | undefined;
}

export interface ConsolidatedTurn {
  /** Work and answers in their order. */
  readonly rows: readonly (ActivityTurnRow | MessageRowRecord)[];
  readonly isSplit: boolean;
  /** Its work continues over several messages or answers. */
  readonly isGrouped: boolean;
  readonly finalMessageIDs: readonly string[];
}

interface Answer {
  readonly row: FirstPassMessage;
  readonly parts: readonly MessagePart[];
}

/** Decides what of a turn is its answer; all else is its work, gathered in one row. Nothing when there is neither. */
export function consolidateTurn(
  group: TurnGroup,
  stretch: Stretch,
  input: TimelineInput,
  conversation: ConversationFacts,
): ConsolidatedTurn | undefined {
  const { owner, replies, continuationIDs, candidates } = group;
  const { parts, ownership } = input;
  const facts = conversation.factsOf(owner, stretch.letters);
  const isActive = owner === conversation.activeOwner;
  const isPending = conversation.pendingOwners.has(owner);
  const isLive = stretch.isLast && (isActive || isPending);
  const isContinuous =
    conversation.continuousOwners.has(owner) ||
    continuationIDs.length > 0 ||
    replies.some(({ parentID = "" }) => ownership.continuationUserIDs.has(parentID));
  const hasSeveralAnswers = facts.answerCount > 1;
  const isSimple = !isContinuous && !isPending && !hasSeveralAnswers && candidates.length === 1;

  const candidateOf = (id: string | undefined) => candidates.find((candidate) => candidate.message.id === id);
  const lastWithNews = replies.findLast(
    (reply) => reply.error !== undefined || partsOf(parts, reply.id).some(isActivityContentPart),
  );
  const finalID = facts.verifiedFinalID ?? facts.finalID;

  function newestAnswer(): FirstPassMessage | undefined {
    const last = candidates.at(-1);
    if (!last || facts.verifiedFinalID !== undefined) return undefined;
    const { id, error, finish, time } = last.message;
    if (id !== lastWithNews?.id || id !== facts.liveContentID) return undefined;
    const isBeingWritten = isSimple && !finish && time.completed === undefined;
    const mayStand = isSimple || (!isActive && !isPending);
    // A text that was cut off stays in its place as an answer, where the reader has seen it being written.
    return mayStand && (id === facts.finalID || isBeingWritten || error) ? last : undefined;
  }

  /** Once the turn is over: a model may write its answer before its last calls, or call tools while it writes. */
  function lastWords(): FirstPassMessage | undefined {
    const message = !isActive && !isPending && replies.find(({ id }) => id === conversation.lastWordsOf(owner));
    if (!message) return undefined;
    const { id } = message;
    const words = partsOf(parts, id).filter((part) => hasAnswerContent([part]));
    return candidateOf(id) ?? { kind: "message", id, message: { ...message, finish: "stop" }, parts: words };
  }

  const chosen = candidateOf(facts.verifiedFinalID) ?? newestAnswer();
  const answerRow = chosen ?? lastWords() ?? candidateOf(finalID);
  const frozen = continuationAnswers(group, input);
  const answers = [...frozen.map(({ answer }) => answer)];
  if (answerRow && !answers.some(({ row }) => row.id === answerRow.id)) answers.push(visibleAnswer(answerRow));
  const shownParts = new Set(answers.flatMap((answer) => answer.parts));

  const segments: (ActivitySegment & { readonly reply: MessageInfo })[] = [];
  for (const reply of replies) {
    const nodes = partsOf(parts, reply.id)
      .filter((part) => isActivityContentPart(part) && !shownParts.has(part))
      .map((part) => activityNodeOfPart(part, reply.id));
    if (nodes.length === 0 && !reply.error) continue;
    segments.push({ id: `activity-segment-${reply.id}`, sourceMessageID: reply.id, nodes, reply });
  }

  const finalMessageIDs = frozen.map(({ answer }) => answer.row.message.id);
  if (chosen && chosen.message.id === finalID) finalMessageIDs.push(chosen.message.id);
  const answerRows = answers.map(messageRowOf);
  const hasProcess = segments.length > 0 || (isLive && !isSimple) || continuationIDs.length > 0;
  if (!hasProcess) {
    return answers.length > 0 ? { rows: answerRows, isSplit: false, isGrouped: false, finalMessageIDs } : undefined;
  }

  const baseID = group.activityID ?? `activity-turn-${owner}`;
  const id = stretch.boundaryID === undefined ? baseID : `${baseID}:after-${stretch.boundaryID}`;
  const liveStatus = stretch.isLast && isActive ? "running" : stretch.isLast && isPending ? "pending" : undefined;

  function processRow(piece: {
    readonly id: string;
    readonly continuationID?: string | undefined;
    readonly replies: readonly MessageInfo[];
    readonly continuationIDs: readonly string[];
    readonly isLive: boolean;
  }): ActivityTurnRow {
    const own = new Set(piece.replies.map((reply) => reply.id));
    const shown = segments.filter((segment) => own.has(segment.sourceMessageID));
    const nodes = shown.flatMap((segment) => segment.nodes);
    const span = spanOfReplies(piece.replies, piece.isLive);
    return {
      kind: "activity-turn",
      id: piece.id,
      turnID: owner,
      continuationID: piece.continuationID,
      sourceMessageIDs: [...new Set([...shown.map((segment) => segment.sourceMessageID), ...piece.continuationIDs])],
      messages: shown.map((segment) => segment.reply),
      segments: shown.map(({ reply: _, ...segment }) => segment),
      nodes,
      status: foldActivityStatus([
        ...nodes.map((node) => node.status),
        piece.replies.some(hasFinalError) ? "error" : undefined,
        piece.isLive ? liveStatus : undefined,
      ]),
      ...span,
    };
  }

  const isGrouped = isContinuous || hasSeveralAnswers || isPending;
  if (frozen.length === 0) {
    const row = processRow({ id, replies, continuationIDs, isLive });
    return { rows: [row, ...answerRows], isSplit: false, isGrouped, finalMessageIDs };
  }

  // The turn was continued after an answer: its work and its answers take turns.
  const cuts = [...frozen.map(({ position }) => position), replies.length];
  const rows: (ActivityTurnRow | MessageRowRecord)[] = [];
  let from = 0;
  for (const [range, to] of cuts.entries()) {
    const pieceReplies = replies.slice(from, to);
    const isLastRange = range === cuts.length - 1;
    const own = new Set(pieceReplies.map((reply) => reply.id));
    const hasWork = segments.some((segment) => own.has(segment.sourceMessageID));
    if (hasWork || isLastRange) {
      const continuationID = range === 0 ? undefined : pieceReplies[0]?.parentID;
      const parents = new Set(pieceReplies.map((reply) => reply.parentID));
      rows.push(
        processRow({
          id: continuationID === undefined ? id : `${id}:continuation-${continuationID}`,
          continuationID,
          replies: pieceReplies,
          continuationIDs: continuationIDs.filter((each) => parents.has(each)),
          isLive: isLastRange && isLive,
        }),
      );
    }
    rows.push(...answerRows.filter((row) => own.has(row.message.id)));
    from = to;
  }
  return { rows, isSplit: true, isGrouped, finalMessageIDs };
}

function visibleAnswer(row: FirstPassMessage): Answer {
  return { row, parts: row.parts.filter(isVisibleContentPart) };
}

function messageRowOf({ row: { id, message }, parts }: Answer): MessageRowRecord {
  return { kind: "message", id, message, parts, sourceMessageIDs: [message.id] };
}

function spanOfReplies(
  replies: readonly MessageInfo[],
  isLive: boolean,
): Pick<ActivityTurnRow, "start" | "end" | "durationMs"> {
  const starts = replies.flatMap((reply) => finiteTime(reply.time.created) ?? []);
  const ends = replies.flatMap((reply) => finiteTime(reply.time.completed) ?? []);
  const start = starts.length > 0 ? Math.min(...starts) : undefined;
  const end = !isLive && ends.length > 0 && ends.length === replies.length ? Math.max(...ends) : undefined;
  const durationMs = start !== undefined && end !== undefined && end >= start ? end - start : undefined;
  return { start, end, durationMs };
}

/** Answers that were complete when a report on background work, of this turn or an earlier one, made the agent go on. */
function continuationAnswers(
  { replies, candidates }: TurnGroup,
  { parts, ownership }: TimelineInput,
): { readonly answer: Answer; readonly position: number }[] {
  if (ownership.continuationUserIDs.size === 0) return [];
  const frozen: { answer: Answer; position: number }[] = [];
  const seenParents = new Set<string>();
  let waiting: Answer | undefined;
  for (const [position, reply] of replies.entries()) {
    const { parentID = "" } = reply;
    const isFirstReply = !seenParents.has(parentID);
    seenParents.add(parentID);
    const bringsResult = () => partsOf(parts, parentID).some((part) => reportedWorkID(part) !== undefined);
    if (waiting && isFirstReply && ownership.continuationUserIDs.has(parentID) && bringsResult()) {
      frozen.push({ answer: waiting, position });
      waiting = undefined;
    }
    const candidate = candidates.find((row) => row.message.id === reply.id);
    if (candidate && isFinalAnswerMessage(reply, partsOf(parts, reply.id))) waiting = visibleAnswer(candidate);
  }
  return frozen;
}

/** Sorts the first rows of a stretch by the turns that they belong to. */
export function groupByTurn(
  messages: readonly MessageInfo[],
  rows: readonly FirstPassRow[],
  isLast: boolean,
  { ownership }: TimelineInput,
  { ownerOf, activeOwner, pendingOwners, continuousOwners }: ConversationFacts,
): { readonly groups: ReadonlyMap<string, TurnGroup>; readonly ownerOfRow: (row: FirstPassRow) => string | undefined } {
  const groups = new Map<string, { -readonly [K in keyof TurnGroup]: TurnGroup[K] }>();
  const replies = new Map<string, MessageInfo[]>();
  const continuations = new Map<string, string[]>();
  const candidates = new Map<string, FirstPassMessage[]>();
  const groupOf = (owner: string) => {
    const known = groups.get(owner);
    if (known) return known;
    const lists = { replies: [], continuationIDs: [], candidates: [] };
    replies.set(owner, lists.replies);
    continuations.set(owner, lists.continuationIDs);
    candidates.set(owner, lists.candidates);
    const group = { owner, ...lists };
    groups.set(owner, group);
    return group;
  };

  for (const message of messages) {
    const turnID = message.role === "user" ? message.id : message.parentID;
    if (!turnID) continue;
    const owner = ownerOf(turnID);
    if (message.role === "assistant") {
      groupOf(owner);
      replies.get(owner)?.push(message);
    } else if (ownership.continuationUserIDs.has(message.id)) {
      groupOf(owner);
      continuations.get(owner)?.push(message.id);
    } else if (isLast && continuousOwners.has(owner) && (owner === activeOwner || pendingOwners.has(owner))) {
      groupOf(owner);
    }
  }

  const ownerOfRow = (row: FirstPassRow): string | undefined => {
    if (row.kind === "activity") return ownerOf(row.turnID);
    if (row.message.role === "assistant") return row.message.parentID ? ownerOf(row.message.parentID) : undefined;
    return ownership.continuationUserIDs.has(row.message.id) ? ownerOf(row.message.id) : undefined;
  };
  const seenActivity = new Set<string>();
  for (const row of rows) {
    const owner = ownerOfRow(row);
    const group = owner === undefined ? undefined : groups.get(owner);
    if (!group || owner === undefined) continue;
    if (row.kind === "activity") {
      if (!seenActivity.has(owner) && row.turnID === owner) group.activityID = row.id;
      seenActivity.add(owner);
    } else if (row.message.role === "assistant" && row.message.finish !== "tool-calls" && hasAnswerContent(row.parts)) {
      candidates.get(owner)?.push(row);
    }
  }
  return { groups, ownerOfRow };
}
