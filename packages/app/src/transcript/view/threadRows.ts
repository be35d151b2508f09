import type { MessageInfo } from "@ostrel/protocol/engine";
import type { MessageChanges } from "../../runtime/revision/revisionTracker";
import { activityRowsByTurn, type TurnOwnership } from "../../session/turns/messageTurns";
import type { TurnOutcome } from "../../session/turns/outcome";
import type { ErrorPlacement } from "../../session/turns/placement";
import type { SessionErrorEntry } from "../../thread/models/records";
import { joinLookups, type Lookup } from "../../util/joined";
import { buildRowMetadata, type RowMetadata } from "../rows/base/geometry";
import { placeTimelineErrors } from "../timeline/errors";
import { findProgressRowID } from "../timeline/progress";
import { collectTurnRows, joinTurnRows, type TurnRows, type TurnRowsCollector, type TurnRowsInput } from "./turnRows";

export interface ThreadRowsInput extends TurnRowsInput {
  readonly messages: readonly MessageInfo[];
  readonly latestTurnID: string | undefined;
  readonly busy: boolean;
  readonly outcome: TurnOutcome;
  readonly errorHistory: readonly SessionErrorEntry[];
  readonly liveError: SessionErrorEntry | undefined;
  readonly recoveryInStatus: boolean;
  /** When it changes, nothing that was read from the messages before holds any more. */
  readonly contentEpoch: string;
  readonly changedMessages: (since: number | undefined) => MessageChanges;
}

/** The rows of a conversation and what each of them needs to know of the others. Made anew when messages come or go. */
export interface ThreadRows extends TurnRows {
  readonly metadata: RowMetadata;
  readonly errors: Omit<ErrorPlacement, "successfulTurnIDs"> & { readonly successfulTurnIDs: Lookup<string> };
  /** By turn, the last row of its work. */
  readonly lastActivityRowByTurn: ReadonlyMap<string, string>;
  /** The row that tells what the agent does now. */
  readonly progressRowID: string | undefined;
}

/** The turns from the beginning that are over. Their rows are kept, however long the conversation gets. */
interface ClosedTurns {
  readonly contentEpoch: string;
  readonly turns: TurnRowsCollector;
  readonly messages: MessageInfo[];
  readonly turnIDByMessageID: Map<string, string>;
  readonly successfulTurnIDs: Set<string>;
  /** Turns in which something went wrong. */
  readonly failedTurnIDs: Set<string>;
  verifiedIDs: string;
  checkedAt: number;
}

const DIAGNOSED = ["retrying", "continuing", "confirming"] as const;

/**
 * Makes the rows of one conversation. What comes in mostly belongs to its latest turns: only these are looked at again,
 * so that a step costs the same after ten messages and after thousands.
 */
export function createThreadRowsBuilder(): (input: ThreadRowsInput) => ThreadRows {
  let closed: ClosedTurns | undefined;
  let metadata = buildRowMetadata([]);

  return (input) => {
    const { messages, ownership } = input;
    const changes = input.changedMessages(closed?.checkedAt);
    if (closed && !isStillTrue(closed, input, changes)) closed = undefined;
    let cut = closed && findCut(input, closed.messages.length);
    if (cut === undefined) {
      closed = undefined;
      cut = findCut(input, 0) ?? 0;
    }
    closed ??= {
      contentEpoch: input.contentEpoch,
      turns: collectTurnRows(),
      messages: [],
      turnIDByMessageID: new Map(),
      successfulTurnIDs: new Set(),
      failedTurnIDs: new Set(),
      verifiedIDs: "",
      checkedAt: changes.now,
    };
    closed.checkedAt = changes.now;
    if (cut > closed.messages.length) closeTurns(closed, messages.slice(closed.messages.length, cut), input);

    const tail = collectTurnRows(closed.turns.boundaryID);
    const tailMessages = messages.slice(cut);
    tail.add(tailMessages, input);
    const turns = joinTurnRows(closed.turns, tail);
    const { rows } = turns;
    const isSameSequence =
      rows.length === metadata.rowIDs.length && rows.every(({ id }, index) => id === metadata.rowIDs[index]);
    if (!isSameSequence) metadata = buildRowMetadata(rows);
    return {
      ...turns,
      metadata,
      errors: placeErrors(closed, tail, tailMessages, input),
      lastActivityRowByTurn: activityRowsByTurn(rows, ownership),
      progressRowID: input.activeTurnID === undefined ? undefined : findProgressRowID(rows, input.activeTurnID),
    };
  };
}

// Turns that are over

function isStillTrue(closed: ClosedTurns, input: ThreadRowsInput, { messageIDs }: MessageChanges): boolean {
  const { messages, turnIDByMessageID } = closed;
  if (closed.contentEpoch !== input.contentEpoch || !messageIDs) return false;
  // Older messages may have come in, or the conversation was taken back.
  const isSameStretch =
    input.messages[0]?.id === messages[0]?.id && input.messages[messages.length - 1]?.id === messages.at(-1)?.id;
  if (!isSameStretch || closed.verifiedIDs !== verifiedIDsOf(closed, input)) return false;
  return ![...messageIDs].some((id) => turnIDByMessageID.has(id));
}

function verifiedIDsOf({ turnIDByMessageID }: ClosedTurns, { verifiedFinalMessageIDs }: ThreadRowsInput): string {
  return [...verifiedFinalMessageIDs].filter((id) => turnIDByMessageID.has(id)).join(" ");
}

function turnOf({ id, role, parentID }: MessageInfo, { turnIDByUserID }: TurnOwnership): string | undefined {
  const userID = role === "user" ? id : parentID;
  return userID === undefined ? undefined : (turnIDByUserID.get(userID) ?? userID);
}

/**
 * The last place, from `start` on, behind which no message belongs to a turn before it, and before which no turn is open.
 * Nothing when `start` itself is no such place.
 */
function findCut(input: ThreadRowsInput, start: number): number | undefined {
  const { messages, ownership, activeTurnID, latestTurnID, pendingTurnIDs } = input;
  const isLoaded = (id: string | undefined) => id !== undefined && ownership.turnIDByUserID.has(id);
  const open = [activeTurnID, latestTurnID, ...pendingTurnIDs].filter(isLoaded);
  /** Turns that haven't begun yet, seen from the end. */
  const wanted = new Set(open.map((id) => ownership.turnIDByUserID.get(id ?? "")));
  let cut: number | undefined;
  for (let index = messages.length - 1; index >= start; index -= 1) {
    const message = messages[index];
    const turnID = message && turnOf(message, ownership);
    if (turnID === undefined) continue;
    if (message?.id !== turnID) {
      wanted.add(turnID);
      continue;
    }
    wanted.delete(turnID);
    if (wanted.size === 0) cut ??= index;
  }
  if (start === 0) return cut;
  return wanted.size === 0 ? (cut ?? start) : undefined;
}

function closeTurns(closed: ClosedTurns, messages: readonly MessageInfo[], input: ThreadRowsInput): void {
  const { ownership } = input;
  const firstRow = closed.turns.rows.length;
  closed.turns.add(messages, input);
  closed.messages.push(...messages);
  for (const message of messages) {
    const turnID = turnOf(message, ownership) ?? message.id;
    closed.turnIDByMessageID.set(message.id, turnID);
    if (message.error) closed.failedTurnIDs.add(turnID);
  }
  const { successfulTurnIDs } = placeTimelineErrors({
    rows: closed.turns.rows.slice(firstRow),
    messages,
    ownership,
    history: [],
    successfulFinalMessageIDs: closed.turns.successfulMessageIDs,
  });
  for (const id of successfulTurnIDs) closed.successfulTurnIDs.add(id);
  closed.verifiedIDs = verifiedIDsOf(closed, input);
}

// Errors

/** Places the session's errors. Of the turns that are over only those are looked at that an error is about. */
function placeErrors(
  closed: ClosedTurns,
  tail: TurnRows,
  tailMessages: readonly MessageInfo[],
  input: ThreadRowsInput,
): ThreadRows["errors"] {
  const { ownership, activeTurnID, latestTurnID, outcome, errorHistory: history } = input;
  const concerned = concernedTurns(closed, history, ownership);
  const isConcerned = (messageID: string) => concerned.has(closed.turnIDByMessageID.get(messageID) ?? "");
  const disposition = DIAGNOSED.find((each) => each === outcome.outcome);
  const errors = placeTimelineErrors({
    rows: [
      ...(concerned.size === 0 ? [] : closed.turns.rows.filter((row) => row.sourceMessageIDs.some(isConcerned))),
      ...tail.rows,
    ],
    ownership,
    messages: [...(concerned.size === 0 ? [] : closed.messages.filter(({ id }) => isConcerned(id))), ...tailMessages],
    history,
    liveError: input.liveError,
    activeTurnID: input.busy ? activeTurnID : undefined,
    activeDiagnostic: disposition && latestTurnID !== undefined ? { turnID: latestTurnID, disposition } : undefined,
    successfulFinalMessageIDs: joinLookups(closed.turns.successfulMessageIDs, tail.successfulMessageIDs),
    recoveryInStatus: input.recoveryInStatus,
  });
  const untouched = { has: (id: string) => closed.successfulTurnIDs.has(id) && !concerned.has(id) };
  return { ...errors, successfulTurnIDs: joinLookups(untouched, errors.successfulTurnIDs) };
}

function concernedTurns(
  { failedTurnIDs, turnIDByMessageID }: ClosedTurns,
  history: readonly SessionErrorEntry[],
  { turnIDByUserID }: TurnOwnership,
): ReadonlySet<string> {
  // By its trace an error may turn out to be that of any reply.
  const isAnywhere = history.some(({ turnID, messageID, traceID }) => !turnID && !messageID && traceID);
  if (isAnywhere) return new Set(turnIDByMessageID.values());
  const targets = history.flatMap(({ turnID, messageID = "" }) =>
    turnID === undefined ? (turnIDByMessageID.get(messageID) ?? []) : (turnIDByUserID.get(turnID) ?? turnID),
  );
  return new Set([...failedTurnIDs, ...targets]);
}
