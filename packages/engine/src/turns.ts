import { setImmediate as nextTurnOfLoop } from "node:timers/promises";
import type {
  MessageEntry,
  MessageError,
  MessageInfo,
  ModelRef,
  PromptPart,
  SessionStatus,
} from "@ostrel/protocol/engine";
import { HttpError } from "./http";
import type { EventHub } from "./hub";
import { createID, createMessageID } from "./ids";
import type { Step } from "./steps";
import { CUT_OFF, closePart, type Session, type Store } from "./store";
import { sumOfChanges, tokensOf, turnDiffs } from "./summary";

export const ABORTED: MessageError = { name: "MessageAbortedError", data: { message: "The operation was aborted." } };
export const DEFAULT_MODEL: ModelRef = { providerID: "standin", modelID: "scripted" };

/** Ends a turn with an error that the reply carries. */
export class TurnFailure extends Error {
  constructor(readonly error: MessageError) {
    super(error.data.message);
  }
}

/** A user message about to be stored. */
interface Prompt {
  messageID?: string;
  parts: (PromptPart | { type: "compaction"; auto: boolean })[];
  info?: Partial<MessageInfo>;
  /** Fields of the messages that answer it. */
  reply?: Partial<MessageInfo>;
  /** What the turn plays; without it the text decides. */
  steps?: Step[];
}

/** One user message being answered. */
export interface Turn {
  session: Session;
  user: MessageInfo;
  steps: Step[] | undefined;
  signal: AbortSignal;
  /** The assistant message that is being written. */
  reply: MessageInfo;
  /** Ends the reply that is being written and begins the next. */
  nextReply(): void;
}

interface Waiting {
  user: MessageInfo;
  reply: Partial<MessageInfo>;
  steps: Step[] | undefined;
}

/** The turns of one session: one plays, the others wait. */
interface Line {
  waiting: Waiting[];
  running: { controller: AbortController; done: Promise<void> } | undefined;
  status: SessionStatus;
}

export interface Turns {
  /** Stores the prompt and lets it play after the turns before it. The same message again changes nothing. */
  accept(session: Session, prompt: Prompt): Promise<MessageInfo>;
  /** Like `accept`, for messages that the engine writes by itself. */
  post(session: Session, prompt: Prompt): void;
  /** Resolves when the session has nothing left to play. */
  settled(session: Session): Promise<void>;
  /** Stops the running turn; resolves when it has ended. */
  abort(session: Session): Promise<void>;
  isBusy(session: Session): boolean;
  status(session: Session): SessionStatus;
  setStatus(session: Session, status: SessionStatus): void;
  /** Takes a prompt out of the line; false when its answer has begun. */
  withdraw(session: Session, messageID: string): boolean;
  /** Stops the running turn and drops the waiting prompts. */
  stop(session: Session): Promise<void>;
}

export interface TurnParts {
  store: Store;
  hub: EventHub;
  play(turn: Turn): Promise<void>;
  /** Closes what the session still asks the user. */
  withdrawRequests(session: Session): void;
  /** Runs after each turn; a stopped one counts as failed. */
  onEnd(session: Session, user: MessageInfo, failed: boolean): void;
}

export function createTurns({ store, hub, play, withdrawRequests, onEnd }: TurnParts): Turns {
  const lines = new WeakMap<Session, Line>();

  function lineOf(session: Session): Line {
    let line = lines.get(session);
    if (!line) {
      line = { waiting: [], running: undefined, status: { type: "idle" } };
      lines.set(session, line);
    }
    return line;
  }

  function setStatus(session: Session, status: SessionStatus): void {
    lineOf(session).status = status;
    hub.publish(session.info.directory, "session.status", { sessionID: session.info.id, status });
  }

  function beginReply(session: Session, user: MessageInfo, fields: Partial<MessageInfo>): MessageInfo {
    const agent = user.agent ?? "build";
    const info: MessageInfo = {
      id: createMessageID(),
      sessionID: session.info.id,
      role: "assistant",
      time: { created: Date.now() },
      parentID: user.id,
      agent,
      mode: agent,
      ...(user.model ?? DEFAULT_MODEL),
      ...(user.variant === undefined ? {} : { variant: user.variant }),
      path: { cwd: session.info.directory, root: session.info.directory },
      cost: 0,
      tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
      ...fields,
    };
    store.putMessage(session, info);
    return info;
  }

  /** Ends a reply, and whatever in it is still open. */
  function endReply(session: Session, reply: MessageInfo, end: Pick<MessageInfo, "finish" | "error">): void {
    const now = Date.now();
    const { messages } = session;
    const position = messages.findLastIndex((message) => message.info.id === reply.id);
    const parts = messages[position]?.parts ?? [];
    for (const part of parts) if (closePart(part, now)) store.putPart(session, part);
    // The last reply with a token count covers all messages before it: only later ones are added.
    const last = messages.findLastIndex(({ info }, index) => index < position && info.tokens !== undefined);
    const { input = 0, output = 0 } = messages[last]?.info.tokens ?? {};
    const added = messages.slice(last + 1, position).reduce((sum, message) => sum + tokensOf(message.parts), 0);
    reply.tokens = {
      input: input + output + added,
      output: tokensOf(parts),
      reasoning: 0,
      cache: { read: 0, write: 0 },
    };
    reply.time.completed = now;
    store.putMessage(session, Object.assign(reply, end));
  }

  async function run(session: Session, { user, reply, steps }: Waiting, signal: AbortSignal) {
    setStatus(session, { type: "busy" });
    const turn: Turn = {
      session,
      user,
      steps,
      signal,
      reply: beginReply(session, user, reply),
      nextReply() {
        endReply(session, turn.reply, { finish: "tool-calls" });
        turn.reply = beginReply(session, user, reply);
      },
    };
    let failure: MessageError | undefined;
    try {
      await play(turn);
      signal.throwIfAborted();
      endReply(session, turn.reply, { finish: "end_turn" });
    } catch (error) {
      failure = signal.aborted ? ABORTED : describeFailure(error);
      withdrawRequests(session);
      endReply(session, turn.reply, { error: failure });
      const { id: sessionID, directory } = session.info;
      hub.publish(directory, "session.error", { sessionID, error: failure, messageID: turn.reply.id });
    }
    user.summary = { diffs: turnDiffs(session, user.id) };
    store.putMessage(session, user);
    session.info.summary = sumOfChanges(session);
    store.touch(session);
    await store.save(session).catch((error) => console.error("A session could not be written:", error));
    return failure;
  }

  function playNext(session: Session): void {
    const line = lineOf(session);
    const next = line.running ? undefined : line.waiting.shift();
    if (!next) return;
    const controller = new AbortController();
    const done = run(session, next, controller.signal).then((failure) => {
      line.running = undefined;
      // Nothing is sent for a session that was deleted meanwhile.
      if (store.sessions.get(session.info.id) !== session) return;
      setStatus(session, { type: "idle" });
      hub.publish(session.info.directory, "session.idle", { sessionID: session.info.id });
      onEnd(session, next.user, failure !== undefined);
      playNext(session);
    });
    line.running = { controller, done };
  }

  function isBusy(session: Session): boolean {
    const { running, waiting } = lineOf(session);
    return running !== undefined || waiting.length + session.arriving.length > 0;
  }

  function withdraw(session: Session, messageID: string): boolean {
    const { waiting } = lineOf(session);
    const index = waiting.findIndex((each) => each.user.id === messageID);
    if (index >= 0) waiting.splice(index, 1);
    return index >= 0;
  }

  async function abort(session: Session): Promise<void> {
    const running = lineOf(session).running;
    running?.controller.abort(new Error("Aborted by the user"));
    await running?.done;
  }

  /** A stored prompt takes its place in the conversation. */
  function arrive(session: Session, { info, parts }: MessageEntry): void {
    if (session.info.revert) dropReverted(store, session);
    info.time.created = Date.now();
    store.putMessage(session, info);
    for (const part of parts) store.putPart(session, part);
  }

  async function accept(session: Session, prompt: Prompt): Promise<MessageInfo> {
    const { messageID = createMessageID(), parts, info, reply = {}, steps } = prompt;
    const { id: sessionID } = session.info;
    const known = session.messages.find((message) => message.info.id === messageID);
    if (known) return known.info;
    if (session.arriving.some((message) => message.info.id === messageID)) {
      await store.save(session);
      return accept(session, prompt);
    }
    const user: MessageInfo = { id: messageID, sessionID, role: "user", time: { created: Date.now() }, ...info };
    const entry = { info: user, parts: parts.map((part) => ({ ...part, id: createID("prt"), sessionID, messageID })) };
    session.arriving.push(entry);
    try {
      await store.save(session);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      throw new HttpError(409, `The prompt could not be stored: ${reason}`);
    } finally {
      session.arriving.splice(session.arriving.indexOf(entry), 1);
    }
    // The session may have been deleted meanwhile.
    store.get(sessionID);
    arrive(session, entry);
    lineOf(session).waiting.push({ user, reply, steps });
    // The request is answered first: the turn may end the program.
    setImmediate(() => playNext(session));
    return user;
  }

  /** A prompt that had just arrived when the program died reads as cut off, too. */
  function settleUnanswered(session: Session): void {
    for (const entry of session.arriving.splice(0)) arrive(session, entry);
    const last = session.messages.at(-1)?.info;
    if (last?.role === "user") endReply(session, beginReply(session, last, {}), { error: CUT_OFF });
  }
  store.sessions.forEach(settleUnanswered);

  return {
    accept,
    post(session, prompt) {
      accept(session, prompt).catch((error) => console.error("A message could not be stored:", error));
    },
    async settled(session) {
      const line = lineOf(session);
      while (isBusy(session)) await (line.running?.done ?? nextTurnOfLoop());
    },
    abort,
    async stop(session) {
      lineOf(session).waiting.length = 0;
      withdrawRequests(session);
      await abort(session);
    },
    isBusy,
    status: (session) => lines.get(session)?.status ?? { type: "idle" },
    setStatus,
    withdraw,
  };
}

function describeFailure(error: unknown): MessageError {
  if (error instanceof TurnFailure) return error.error;
  console.error(error);
  return { name: "UnknownError", data: { message: error instanceof Error ? error.message : String(error) } };
}

/** The first prompt after a revert takes the place of what was reverted. */
function dropReverted(store: Store, session: Session): void {
  const from = session.messages.findIndex((message) => message.info.id === session.info.revert?.messageID);
  const dropped = from < 0 ? [] : session.messages.slice(from).map((message) => message.info.id);
  for (const id of dropped) store.removeMessage(session, id);
  session.changes = session.changes.filter((change) => !dropped.includes(change.messageID));
  session.reverted = [];
  delete session.info.revert;
  store.touch(session);
}
