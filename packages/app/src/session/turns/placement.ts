import type { MessageInfo, PublicErrorMetadata } from "@ostrel/protocol/engine";
import { joinErrorLines, type TurnDisposition } from "../../thread/models/errorPresentation";
import {
  isCompactionSummaryMessage,
  isMessageAbortedError,
  isUserCancellationError,
  type SessionErrorEntry,
} from "../../thread/models/records";
import { readPublicErrorMetadata, toErrorMessage } from "../../util/engineErrors";
import { bindErrorToTurn, errorTraceId, normalizeErrorText, turnOfMessage } from "./errors";

/** An error with the place in the conversation that it belongs to. */
export interface PlacedError {
  readonly id: string;
  readonly message: string;
  readonly time?: number;
  readonly turnID?: string;
  readonly messageID?: string;
  readonly publicError?: PublicErrorMetadata;
  readonly traceID?: string;
  /** How the turn goes on in spite of it. */
  readonly disposition?: TurnDisposition;
}

export interface ErrorPlacement {
  /** One error at most for each row. */
  readonly byRow: ReadonlyMap<string, readonly PlacedError[]>;
  readonly unbound: readonly PlacedError[];
  /** The unbound errors since the last prompt. */
  readonly currentUnbound: readonly PlacedError[];
  readonly failedTurnIDs: ReadonlySet<string>;
  readonly successfulTurnIDs: ReadonlySet<string>;
  /** For the status line: the engine recovers by itself. */
  readonly recoveryNotice?: PlacedError | undefined;
}

export interface ErrorPlacementInput {
  readonly history: readonly SessionErrorEntry[];
  readonly messages: readonly MessageInfo[];
  readonly rows: readonly {
    readonly id: string;
    readonly turnID?: string | undefined;
    readonly message?: MessageInfo | undefined;
    readonly sourceMessageIDs?: readonly string[] | undefined;
  }[];
  /** The session's own error now. */
  readonly liveError?: SessionErrorEntry | undefined;
  readonly activeTurnID?: string | undefined;
  readonly activeDiagnostic?: { readonly turnID: string; readonly disposition: TurnDisposition } | undefined;
  readonly successfulFinalMessageIDs?: Pick<ReadonlySet<string>, "has"> | undefined;
  /** User messages that the engine wrote to go on: they are no new prompts. */
  readonly continuationUserIDs?: ReadonlySet<string> | undefined;
  readonly recoveryInStatus?: boolean | undefined;
}

const SAME_ERROR_MS = 1000;

/**
 * Shows every known error once: under the row of its turn, or apart when it has none. Errors that a later answer of
 * their turn has made good are left out.
 */
export function placeSessionErrors(input: ErrorPlacementInput): ErrorPlacement {
  const { messages, rows, activeTurnID, activeDiagnostic } = input;
  const replies = readReplies(messages, input.successfulFinalMessageIDs);
  const prompt = messages.findLast(({ id, role }) => role === "user" && !input.continuationUserIDs?.has(id));
  const isCurrent = ({ time }: PlacedError) => !prompt || (time !== undefined && time >= prompt.time.created);
  const errors = collectErrors(input, replies, isCurrent).filter((error) => !isSuperseded(error, replies));

  const rowByTurn = new Map<string, string>();
  const rowByMessage = new Map<string, string>();
  for (const { id, turnID, message, sourceMessageIDs = [] } of rows) {
    const turn = turnID ?? turnOfMessage(message);
    if (turn !== undefined) rowByTurn.set(turn, id);
    for (const messageID of [...sourceMessageIDs, ...(message ? [message.id] : [])]) rowByMessage.set(messageID, id);
  }

  const byRow = new Map<string, readonly PlacedError[]>();
  const unbound: PlacedError[] = [];
  const failedTurnIDs = new Set<string>();
  const successfulTurnIDs = new Set<string>();
  for (const [turnID, turn] of replies.byTurn) {
    if (turnID !== activeTurnID && turn.success && turn.success === turn.last) successfulTurnIDs.add(turnID);
  }

  for (const error of errors.filter((each) => !isContinuing(each))) {
    const { turnID, messageID } = error;
    if (turnID === undefined && messageID === undefined) {
      unbound.push(error);
      continue;
    }
    const isDiagnosed = turnID !== undefined && turnID === activeDiagnostic?.turnID;
    if (turnID !== undefined && turnID === activeTurnID && !isDiagnosed) continue;
    const rowID = turnID === undefined ? rowByMessage.get(messageID ?? "") : rowByTurn.get(turnID);
    if (rowID === undefined) continue;
    const shown = isDiagnosed ? { ...error, disposition: activeDiagnostic.disposition } : error;
    const [known] = byRow.get(rowID) ?? [];
    if (!known || comparePlaced(known, shown, replies) <= 0) byRow.set(rowID, [shown]);
    if (turnID === undefined || (isDiagnosed && turnID === activeTurnID)) continue;
    failedTurnIDs.add(turnID);
    successfulTurnIDs.delete(turnID);
  }

  let recoveryNotice: PlacedError | undefined;
  for (const error of errors.filter(isContinuing)) {
    const { turnID, messageID } = error;
    if (turnID !== undefined && failedTurnIDs.has(turnID)) continue;
    if (input.recoveryInStatus && turnID !== undefined && turnID === activeTurnID) {
      recoveryNotice = error;
      continue;
    }
    if (turnID === undefined && messageID === undefined) {
      unbound.push(error);
      continue;
    }
    const rowID = rowByMessage.get(messageID ?? "") ?? rowByTurn.get(turnID ?? "");
    const [known] = byRow.get(rowID ?? "") ?? [];
    const isFree = !known || (isContinuing(known) && comparePlaced(known, error, replies) <= 0);
    if (rowID !== undefined && isFree) byRow.set(rowID, [error]);
  }
  const currentUnbound = unbound.filter(isCurrent);
  return { byRow, unbound, currentUnbound, failedTurnIDs, successfulTurnIDs, recoveryNotice };
}

// The replies

interface TurnReplies {
  last: MessageInfo;
  success?: MessageInfo;
  /** The compaction summary that succeeded. */
  summary?: MessageInfo;
}

interface Replies {
  readonly byTurn: ReadonlyMap<string, TurnReplies>;
  readonly byID: ReadonlyMap<string, MessageInfo>;
  /** Where a message stands; -1 when unknown. */
  readonly position: (messageID: string | undefined) => number;
}

function readReplies(
  messages: readonly MessageInfo[],
  finalIDs: ErrorPlacementInput["successfulFinalMessageIDs"],
): Replies {
  const byTurn = new Map<string, TurnReplies>();
  const byID = new Map<string, MessageInfo>();
  const positions = new Map(messages.map(({ id }, index) => [id, index]));
  for (const message of messages) {
    if (message.role !== "assistant") continue;
    byID.set(message.id, message);
    if (message.parentID === undefined) continue;
    const turn = byTurn.get(message.parentID) ?? { last: message };
    byTurn.set(message.parentID, turn);
    turn.last = message;
    if (message.finish !== "stop" || message.error || message.time.completed === undefined) continue;
    if (isCompactionSummaryMessage(message)) turn.summary = message;
    else if (finalIDs?.has(message.id) ?? true) turn.success = message;
  }
  return { byTurn, byID, position: (id) => positions.get(id ?? "") ?? -1 };
}

/** Later work of the turn has made the error good. */
function isSuperseded({ turnID, messageID, message, time }: PlacedError, replies: Replies): boolean {
  const turn = replies.byTurn.get(turnID ?? "");
  const reply = replies.byID.get(messageID ?? "");
  const isBefore = (end: MessageInfo) => time !== undefined && time < (end.time.completed ?? 0);
  const isReplyBefore = (end: MessageInfo) =>
    reply !== undefined && replies.position(reply.id) < replies.position(end.id);
  if (turn?.summary && isCompactionSummaryMessage(reply) && reply?.parentID === turnID && isReplyBefore(turn.summary)) {
    const isItsError = reply?.error && normalizeErrorText(toErrorMessage(reply.error)) === message;
    if (isItsError || isBefore(turn.summary)) return true;
  }
  if (!turn?.success) return false;
  return reply?.error && reply.parentID === turnID ? isReplyBefore(turn.success) : isBefore(turn.success);
}

// The errors

function isContinuing({ publicError }: PlacedError): boolean {
  return publicError?.recovery === "continuing";
}

const isOfMessage = ({ id }: PlacedError) => id.startsWith("message:");

/** By the place of the reply, then by time; at last the reply's own error counts more than a report of it. */
function comparePlaced(a: PlacedError, b: PlacedError, replies: Replies): number {
  return (
    replies.position(a.messageID) - replies.position(b.messageID) ||
    (a.time ?? 0) - (b.time ?? 0) ||
    Number(isOfMessage(a)) - Number(isOfMessage(b))
  );
}

/** All errors, each once, oldest first. */
function collectErrors(
  input: ErrorPlacementInput,
  replies: Replies,
  isCurrent: (error: PlacedError) => boolean,
): PlacedError[] {
  const { messages, history, liveError } = input;
  const placed: PlacedError[] = [];

  function merge(error: PlacedError): void {
    const index = placed.findIndex((known) => {
      if (!isSameError(known, error)) return false;
      if (known.turnID !== undefined && known.turnID === error.turnID) return true;
      if (known.messageID !== undefined && known.messageID === error.messageID) return true;
      return !isBound(known) && !isBound(error) && isClose(known, error) && isCurrent(known) === isCurrent(error);
    });
    const known = placed[index];
    if (!known) placed.push(error);
    else if (isOfMessage(known) && isOfMessage(error)) {
      if (replies.position(error.messageID) > replies.position(known.messageID)) placed[index] = error;
    } else {
      const publicError = known.publicError ?? error.publicError;
      const traceID = known.traceID ?? error.traceID;
      placed[index] = { ...known, ...(publicError && { publicError }), ...(traceID && { traceID }) };
    }
  }

  /** A stop by the user is no failure, in whatever report it comes. */
  const isStop = ({ message, messageID }: PlacedError) =>
    isUserCancellationError(message) || isMessageAbortedError(replies.byID.get(messageID ?? "")?.error);
  const withTarget = (error: PlacedError): PlacedError => {
    if (error.turnID !== undefined || (error.messageID === undefined && error.traceID === undefined)) return error;
    return { ...error, ...bindErrorToTurn(messages, error.messageID, undefined, error.traceID) };
  };

  const messageErrors = messages.flatMap(readMessageError);
  const entries = history
    .map((entry, index): PlacedError => {
      const target = entry.turnID ?? entry.messageID ?? "unbound";
      return withTarget({ id: `history:${entry.time}:${target}:${index}`, ...entry });
    })
    .filter((entry) => !isStop(entry));
  for (const error of messageErrors) merge(error);
  for (const entry of entries) merge(isBound(entry) ? entry : bindLike(entry, messageErrors));
  if (liveError) {
    const message = normalizeErrorText(liveError.message);
    const id = `live:${Number.isFinite(liveError.time) ? liveError.time : joinErrorLines(message)}`;
    const live = withTarget({ ...liveError, id, message });
    const nearby = entries.filter((entry) => isClose(entry, live));
    const reported = isBound(live) ? live : bindLike(live, nearby);
    if (!isStop(live)) merge(isBound(reported) ? reported : bindLike(reported, placed));
  }
  return placed.sort((a, b) => (a.time ?? 0) - (b.time ?? 0));
}

function readMessageError(message: MessageInfo): PlacedError[] {
  const { id, role, error, time, parentID } = message;
  if (role !== "assistant" || !error || isMessageAbortedError(error)) return [];
  const publicError = readPublicErrorMetadata(error);
  const traceID = errorTraceId(message);
  return [
    {
      id: `message:${id}`,
      message: normalizeErrorText(toErrorMessage(error)),
      time: time.completed ?? time.created,
      messageID: id,
      ...(parentID !== undefined && { turnID: parentID }),
      ...(publicError && { publicError }),
      ...(traceID && { traceID }),
    },
  ];
}

function isBound({ turnID, messageID }: PlacedError): boolean {
  return turnID !== undefined || messageID !== undefined;
}

function isClose(a: PlacedError, b: PlacedError): boolean {
  return a.time !== undefined && b.time !== undefined && Math.abs(a.time - b.time) < SAME_ERROR_MS;
}

function isSameError(a: PlacedError, b: PlacedError): boolean {
  const agree = (x: string | undefined, y: string | undefined) => x === undefined || y === undefined || x === y;
  return (
    joinErrorLines(a.message) === joinErrorLines(b.message) &&
    agree(a.traceID, b.traceID) &&
    agree(a.publicError?.requestID, b.publicError?.requestID) &&
    isContinuing(a) === isContinuing(b)
  );
}

/**
 * Takes its place from the nearest report of the same error. With two at the same distance, the error stays without
 * one.
 */
function bindLike(error: PlacedError, candidates: readonly PlacedError[]): PlacedError {
  const distance = ({ time }: PlacedError) => Math.abs((time ?? Number.POSITIVE_INFINITY) - (error.time ?? 0));
  const [nearest, second] = candidates
    .filter((candidate) => isBound(candidate) && isSameError(candidate, error))
    .sort((a, b) => distance(a) - distance(b));
  if (!nearest || (second && distance(second) === distance(nearest))) return error;
  const { turnID, messageID } = nearest;
  return { ...error, ...(turnID !== undefined && { turnID }), ...(messageID !== undefined && { messageID }) };
}
