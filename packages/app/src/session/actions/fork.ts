import type { MessageEntry, MessageInfo, MessagePart, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { EngineInstance } from "../../runtime/store/engineStore";
import { isOwnPart, partsOf, sortMessages } from "../../thread/models/records";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { isEquivalentPath } from "../../util/paths";
import type { KeyValueStorage } from "../../util/storage";

/** A fork copies whole turns only: never one that runs, a reply without an end, or a tool call without a result. */

export type ForkTarget =
  /** Copies what lies before this user message. */
  { readonly kind: "boundary"; readonly messageID: string } | { readonly kind: "full" };

/** An error whose message is the text to show. */
export function forkError(key: MessageKey, variables?: Readonly<Record<string, string>>): Error {
  return new Error(translate(key, variables));
}

/** The messages in order, without those that have no time. */
export function orderHistoryForFork(messages: readonly MessageInfo[]): MessageInfo[] {
  return sortMessages(messages.filter(({ time }) => Number.isFinite(time?.created)));
}

const OPEN_FINISHES: ReadonlySet<string> = new Set(["tool-calls", "unknown", "error", "length"]);

function endsTurn({ finish }: MessageInfo): boolean {
  return Boolean(finish) && !OPEN_FINISHES.has(finish ?? "");
}

function isSettledPart(part: MessagePart, { role }: MessageInfo): boolean {
  if (part.type === "tool") return part.state.status === "completed" || part.state.status === "error";
  if (part.type === "reasoning") return part.time?.end !== undefined;
  return part.type !== "text" || role === "user" || part.time?.end !== undefined;
}

interface Turn {
  readonly prompt: MessageInfo;
  readonly replies: MessageInfo[];
  /** The user message that begins the next turn. */
  next?: MessageInfo;
}

/**
 * Splits messages into turns, up to the point to which the session was taken back. Gives none when the first message
 * begins no turn.
 */
function splitTurns(messages: readonly MessageInfo[], revertID: string | undefined): readonly Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) {
    const open = turns.at(-1);
    if (message.role === "user") {
      if (open) open.next = message;
      if (message.id === revertID) break;
      turns.push({ prompt: message, replies: [] });
    } else if (open) open.replies.push(message);
    else break;
  }
  return turns;
}

/** Where to cut so that the turn of the target message is the last one copied; without one, as late as possible. */
export function chooseForkTarget(
  entries: readonly MessageEntry[],
  targetMessageID: string | undefined,
  revertMessageID: string | undefined,
  allowOpenLastTurn: boolean,
): ForkTarget | undefined {
  const messages = orderHistoryForFork(entries.map(({ info }) => info));
  const partsByID = new Map(entries.map(({ info, parts }) => [info.id, parts]));
  const isWhole = messages.length === entries.length && partsByID.size === entries.length;
  const hasRevertPoint = messages.some(({ id, role }) => id === revertMessageID && role === "user");
  if (!isWhole || (revertMessageID && !hasRevertPoint)) return undefined;

  const isComplete = ({ prompt, replies }: Turn) => {
    const last = replies.at(-1);
    return (
      last !== undefined &&
      endsTurn(last) &&
      replies.every((reply) => reply.parentID === prompt.id && reply.time.completed !== undefined && !reply.error) &&
      [prompt, ...replies].every((each) => partsByID.get(each.id)?.every((part) => isSettledPart(part, each)))
    );
  };
  let latest: ForkTarget | undefined;
  for (const turn of splitTurns(messages, revertMessageID)) {
    if (!turn.next && !allowOpenLastTurn && !isComplete(turn)) break;
    latest = turn.next ? { kind: "boundary", messageID: turn.next.id } : { kind: "full" };
    if (targetMessageID && [turn.prompt, ...turn.replies].some(({ id }) => id === targetMessageID)) return latest;
  }
  return targetMessageID ? undefined : latest;
}

interface ForkSource {
  readonly instance: EngineInstance;
  readonly session: SessionInfo;
  readonly messages: readonly MessageInfo[];
}

function findForkSource(runtime: EngineRuntime, directory: string, sessionID: string): ForkSource | undefined {
  const { instances } = runtime.store.get();
  const instance =
    instances[directory] ?? Object.entries(instances).find(([known]) => isEquivalentPath(known, directory))?.[1];
  const session = instance?.sessions.find(({ id }) => id === sessionID);
  if (!instance || !session || !isEquivalentPath(session.directory, directory)) return undefined;
  return { instance, session, messages: instance.messages[sessionID] ?? [] };
}

/** The messages of a running session after which it can be forked. */
export function forkableMessageIds(runtime: EngineRuntime, directory: string, sessionID: string): ReadonlySet<string> {
  const forkable = new Set<string>();
  const source = findForkSource(runtime, directory, sessionID);
  if (!source) return forkable;
  const { instance, session, messages } = source;
  const ordered = orderHistoryForFork(messages);
  const isWhole = ordered.length === messages.length && new Set(messages.map(({ id }) => id)).size === messages.length;
  const revertID = getRevertMessageID(session);
  const hasRevertPoint = messages.some(({ id, role }) => id === revertID && role === "user");
  if (!isWhole || messages.some((each) => each.sessionID !== sessionID) || (revertID && !hasRevertPoint))
    return forkable;

  const isSettled = (message: MessageInfo) =>
    (message.role === "user" || message.time.completed !== undefined || message.error !== undefined) &&
    partsOf(instance.parts, message.id).every((part) => isOwnPart(part, message) && isSettledPart(part, message));
  const lastReplies = new Map(ordered.map((message) => [message.parentID, message]));
  for (const { prompt, replies, next } of splitTurns(ordered, revertID)) {
    // A turn that isn't settled may still change, and with it all that follows.
    if (![prompt, ...replies].every(isSettled)) break;
    const last = replies.at(-1);
    const isComplete =
      last !== undefined &&
      endsTurn(last) &&
      replies.every((reply) => reply.time.completed !== undefined && !reply.error && reply.parentID === prompt.id) &&
      lastReplies.get(prompt.id) === last;
    if (next && isComplete) for (const { id } of [prompt, ...replies]) forkable.add(id);
  }
  return forkable;
}

/** Where to cut, by what the page knows. Throws an error whose message is the text to show. */
export function resolveForkTarget(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  messageID?: string,
  busy = false,
): { readonly session: SessionInfo; readonly target: ForkTarget } {
  const source = findForkSource(runtime, directory, sessionID);
  if (!source) throw forkError("fork.historyUnavailable");
  const { instance, session, messages } = source;
  const status = instance.statuses[sessionID]?.type;
  const isRunning = busy || status === "busy" || status === "retry";
  const revertID = getRevertMessageID(session);
  if (messageID === undefined) {
    if (revertID) return { session, target: { kind: "boundary", messageID: revertID } };
    if (isRunning) throw forkError("fork.noBoundary");
    return { session, target: { kind: "full" } };
  }

  const ordered = orderHistoryForFork(messages);
  const message = ordered.find(({ id }) => id === messageID);
  const promptID = message?.role === "user" ? message.id : message?.parentID;
  const promptAt = ordered.findIndex(({ id, role }) => id === promptID && role === "user");
  if (message?.sessionID !== sessionID || promptAt === -1) throw forkError("fork.noBoundary");
  const entries = ordered.slice(promptAt).map((info) => ({ info, parts: [...partsOf(instance.parts, info.id)] }));
  const isOwn = ({ info, parts }: MessageEntry) =>
    info.sessionID === sessionID && parts.every((part) => isOwnPart(part, info));
  if (!entries.every(isOwn)) throw forkError("fork.historyUnavailable");
  const target = chooseForkTarget(entries, messageID, revertID, !isRunning);
  if (!target) throw forkError("fork.noCompleteTurn");
  if (isRunning && target.kind === "full") throw forkError("fork.noBoundary");
  if (isRunning && !forkableMessageIds(runtime, directory, sessionID).has(messageID)) {
    throw forkError("fork.noCompleteTurn");
  }
  return { session, target };
}

/** The fork goes on with the same model and agent. True when there was something to copy. */
export function copySessionPrefsToFork(
  storage: KeyValueStorage | undefined,
  sourceSessionID: string | undefined,
  forkSessionID: string | undefined,
): boolean {
  if (!storage || !sourceSessionID || !forkSessionID || sourceSessionID === forkSessionID) return false;
  try {
    const prefs: unknown = JSON.parse(storage.getItem(`ostrel.prefs.${sourceSessionID}`) ?? "null");
    if (!isPlainRecord(prefs)) return false;
    const copied = ["model", "agent", "variant"].filter((key) => typeof prefs[key] === "string");
    const next = Object.fromEntries(copied.map((key) => [key, prefs[key]]));
    storage.setItem(`ostrel.prefs.${forkSessionID}`, JSON.stringify(next));
    return true;
  } catch {
    return false;
  }
}
