import type { MessageInfo } from "@ostrel/protocol/engine";
import { foldActivityStatus } from "../../activity/model/status";
import { partsOf } from "../../thread/models/records";
import { uniqueItemId } from "../../util/ids";
import { type FirstPassRow, groupTurnActivity } from "./firstPass";
import { type ActivityTurnRow, activityNodeOfPart, isActivityContentPart, type TranscriptRow } from "./rows";
import { collectConversationFacts, isBoundaryMessage, type TimelineInput } from "./turnFacts";
import { consolidateTurn, groupByTurn, type Stretch } from "./turnGroups";

export interface TranscriptTimeline {
  readonly rows: readonly TranscriptRow[];
  /** The last row that shows a message. */
  readonly presentationRowIDByMessageID: ReadonlyMap<string, string>;
  readonly ownerTurnIDByRowID: ReadonlyMap<string, string>;
  /** Turns whose work goes on over several messages or answers. */
  readonly groupedTurnIDs: ReadonlySet<string>;
  /** Replies that are shown as a turn's answer. */
  readonly finalMessageIDs: ReadonlySet<string>;
  /** The last message that separates work: nothing before it is gathered with what follows. */
  readonly boundaryID: string | undefined;
}

/**
 * The engine's messages as rows: prompts, one row for the work of each turn, and its answers. Compactions and letters
 * from other conversations stand between them, and nothing is gathered across them.
 */
export function buildTranscriptTimeline(input: TimelineInput): TranscriptTimeline {
  const { messages, parts, activeTurnID } = input;
  const conversation = collectConversationFacts(input);
  const rows: TranscriptRow[] = [];
  const usedIDs = new Map<string, number>();
  const rowIDByMessage = new Map<string, string>();
  const ownerTurnIDByRowID = new Map<string, string>();
  const groupedTurnIDs = new Set<string>();
  const finalMessageIDs = new Set<string>();

  function emit(row: TranscriptRow, owner?: string): TranscriptRow {
    const id = uniqueItemId(row.id, usedIDs);
    const emitted = id === row.id ? row : { ...row, id };
    rows.push(emitted);
    for (const messageID of row.sourceMessageIDs) rowIDByMessage.set(messageID, id);
    if (owner !== undefined) ownerTurnIDByRowID.set(id, owner);
    return emitted;
  }

  function emitMessage(message: MessageInfo): void {
    emit({
      kind: "message",
      id: message.id,
      message,
      parts: partsOf(parts, message.id),
      sourceMessageIDs: [message.id],
    });
  }

  function emitStretch(stretchMessages: readonly MessageInfo[], stretch: Stretch): void {
    if (stretchMessages.length === 0) return;
    const firstRows = groupTurnActivity(stretchMessages, parts, stretch.isLast ? activeTurnID : undefined);
    const { groups, ownerOfRow } = groupByTurn(stretchMessages, firstRows, stretch.isLast, input, conversation);
    const turns = new Map(
      [...groups].map(([owner, group]) => [owner, consolidateTurn(group, stretch, input, conversation)]),
    );
    const ownersWithRows = new Set(firstRows.map(ownerOfRow));
    const emittedOwners = new Set<string>();

    function emitTurn(owner: string): boolean {
      const turn = turns.get(owner);
      const group = groups.get(owner);
      if (!turn || !group) return false;
      if (emittedOwners.has(owner)) return true;
      emittedOwners.add(owner);
      const emitted = turn.rows.map((row) => emit(row, owner));
      if (turn.isGrouped) groupedTurnIDs.add(owner);
      for (const id of turn.finalMessageIDs) finalMessageIDs.add(id);
      // Replies without a row of their own lead to the turn's work.
      const home = turn.isSplit ? emitted.at(-1) : emitted[0];
      if (!home) return true;
      for (const { id } of group.replies) if (!rowIDByMessage.has(id)) rowIDByMessage.set(id, home.id);
      for (const id of group.continuationIDs) {
        if (!turn.isSplit || !rowIDByMessage.has(id)) rowIDByMessage.set(id, home.id);
      }
      return true;
    }

    for (const row of firstRows) {
      const owner = ownerOfRow(row);
      if (owner !== undefined && emitTurn(owner)) continue;
      emit(plainRowOf(row));
      if (row.kind !== "message" || row.message.role !== "user") continue;
      const own = conversation.ownerOf(row.message.id);
      if (!ownersWithRows.has(own)) emitTurn(own);
    }
  }

  function plainRowOf(row: FirstPassRow): TranscriptRow {
    if (row.kind === "message") return { ...row, sourceMessageIDs: [row.message.id] };
    return plainActivityRow(row.id, row.turnID, row.messages);
  }

  function plainActivityRow(id: string, turnID: string, replies: readonly MessageInfo[]): ActivityTurnRow {
    const segments = replies.map((reply) => ({
      id: `activity-segment-${reply.id}`,
      sourceMessageID: reply.id,
      nodes: partsOf(parts, reply.id)
        .filter(isActivityContentPart)
        .map((part) => activityNodeOfPart(part, reply.id)),
    }));
    const nodes = segments.flatMap((segment) => segment.nodes);
    const sourceMessageIDs = replies.map((reply) => reply.id);
    const status = foldActivityStatus(nodes.map((node) => node.status));
    return { kind: "activity-turn", id, turnID, sourceMessageIDs, messages: replies, segments, nodes, status };
  }

  let stretchStart = 0;
  let letters = 0;
  let boundaryID = input.previousBoundaryID;
  for (const [index, message] of messages.entries()) {
    const boundary = isBoundaryMessage(message, parts);
    if (!boundary) continue;
    emitStretch(messages.slice(stretchStart, index), { isLast: false, letters, boundaryID });
    emitMessage(message);
    if (boundary === "letter") letters += 1;
    boundaryID = message.id;
    stretchStart = index + 1;
  }
  emitStretch(messages.slice(stretchStart), { isLast: true, letters, boundaryID });

  return {
    rows,
    presentationRowIDByMessageID: rowIDByMessage,
    ownerTurnIDByRowID,
    groupedTurnIDs,
    finalMessageIDs,
    boundaryID,
  };
}
