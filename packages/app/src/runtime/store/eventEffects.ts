import type { EngineEvent, EngineEventType, KnownEngineEvent } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";

/** What an event touches beside the store itself. Ask each question of a new event. */
type EventEffect =
  /** Does only a text grow, or has a file changed? Then lists, states and notices have nothing to do with it. */
  | "detail"
  /** Does it say something of its session that the page keeps? `sessionNotes.ts` takes it. */
  | "notes"
  /** Does it change messages? Only sessions whose messages the page holds take it. */
  | "messages"
  /**
   * Which of its session's counters rise? Views key on them. For messages and changed session records
   * `revisionTracker.ts` decides itself.
   */
  | RevisionCounter
  /** Does the session's record change, which lists show? */
  | "record"
  /** Would the engine list other sessions now? */
  | "listing"
  /** Does its row among the open projects, or their tab, show something else? */
  | "summary"
  /** The same for projects that aren't open. */
  | "overview"
  /** May a turn have begun or ended? */
  | "turn"
  /** Does it carry the session's goal? */
  | "goal"
  /** Have files of the project changed? */
  | "files"
  /** May a text name other files than before? */
  | "references";

export type RevisionCounter = "thread" | "structure" | "outputs" | "questions" | "workflowActivity";

const EVENT_EFFECTS = {
  "server.connected": [],
  "session.created": ["thread", "structure", "record", "listing", "summary"],
  "session.updated": ["record", "listing", "summary", "references"],
  "session.deleted": ["record", "listing", "summary", "overview", "turn", "references"],
  "session.archived": ["listing"],
  "session.unarchived": ["listing"],
  "session.visibility": ["listing"],
  "session.status": ["thread", "summary", "overview", "turn", "references"],
  "session.idle": ["summary", "overview", "turn"],
  "session.error": ["notes", "thread", "summary", "turn"],
  "session.progress": ["notes", "detail", "thread"],
  "session.stalled": ["notes", "detail", "thread"],
  "session.diff": ["thread", "outputs"],
  "session.execution.updated": [],
  "session.goal.updated": ["notes", "goal", "summary"],
  "session.goal.continued": ["notes", "goal", "summary"],
  "session.goal.judging": ["notes", "goal", "summary"],
  "session.goal.judged": ["notes", "goal", "summary"],
  "session.goal.paused": ["goal", "summary"],
  "message.updated": ["messages", "summary", "turn", "references"],
  "message.part.updated": ["messages"],
  "message.part.delta": ["detail"],
  "message.removed": ["messages", "summary", "turn", "references"],
  "message.part.removed": ["messages", "references"],
  "permission.asked": ["thread", "summary", "overview", "references"],
  "permission.updated": ["summary"],
  "permission.replied": ["thread", "summary", "overview", "references"],
  "question.asked": ["questions", "thread", "summary", "overview"],
  "question.updated": ["questions", "summary", "overview"],
  "question.replied": ["questions", "thread", "summary", "overview"],
  "question.rejected": ["questions", "thread", "summary", "overview"],
  "todo.updated": ["notes", "thread", "structure"],
  "session.todo": ["notes", "thread", "structure"],
  "shell.started": ["outputs", "summary"],
  "shell.output": ["detail"],
  "shell.exited": ["outputs", "summary"],
  "pty.created": [],
  "pty.updated": [],
  "pty.exited": [],
  "pty.deleted": [],
  "background_task.started": [],
  "background_task.activity": [],
  "background_task.warning": [],
  "background_task.completed": [],
  "background_task.failed": [],
  "background_task.killed": [],
  "background_task.interrupted": [],
  "workflow.started": [],
  "workflow.updated": [],
  "file.edited": ["files", "detail"],
  // Another branch brings thousands at once.
  "file.watcher.updated": ["files", "detail"],
  "vcs.branch.updated": ["files"],
  "provider.updated": [],
} as const satisfies Record<EngineEventType, readonly EventEffect[]>;

const effects: ReadonlyMap<string, readonly EventEffect[]> = new Map(Object.entries(EVENT_EFFECTS));

type TypeTouching<Effect extends EventEffect> = {
  [Type in EngineEventType]: Effect extends (typeof EVENT_EFFECTS)[Type][number] ? Type : never;
}[EngineEventType];

export type EventTouching<Effect extends EventEffect> = KnownEngineEvent<TypeTouching<Effect>>;

/** Also narrows the event's type: the compiler then wants a `switch` over it to handle every event with this effect. */
export function eventTouches<Effect extends EventEffect>(
  event: EngineEvent,
  effect: Effect,
): event is EngineEvent & { payload: { type: TypeTouching<Effect> } } {
  return effects.get(event.payload.type)?.includes(effect) ?? false;
}

const COUNTERS: readonly RevisionCounter[] = ["outputs", "thread", "structure", "questions"];

export function countersOfEvent(event: EngineEvent): readonly RevisionCounter[] {
  return COUNTERS.filter((counter) => eventTouches(event, counter));
}

/** Lists, states and notices skip it. An update of a part may be the next piece of its text, too. */
export function isStreamingDeltaEvent(event: EngineEvent | undefined): boolean {
  if (!event) return false;
  if (eventTouches(event, "detail")) return true;
  const { type, properties } = event.payload;
  if (type !== "message.part.updated" || typeof properties?.["delta"] !== "string") return false;
  const part = asPlainRecord(properties["part"]);
  return (part?.["type"] === "text" || part?.["type"] === "reasoning") && part["synthetic"] !== true;
}

/** The session that an event is about. Some engines name only the message of a removed part: `findSession` knows it. */
export function sessionOfEvent(
  { directory = "", payload }: EngineEvent,
  findSession?: (directory: string, messageID: string) => string | undefined,
): string | undefined {
  const { type, properties = {} } = payload;
  const info = asPlainRecord(properties["info"]);
  const errorData = asPlainRecord(asPlainRecord(properties["error"])?.["data"]);
  const named = [
    properties["sessionID"],
    type.startsWith("session.") ? info?.["id"] : info?.["sessionID"],
    asPlainRecord(properties["part"])?.["sessionID"],
    errorData?.["sessionID"],
  ].find(isNonBlankText);
  const { messageID } = properties;
  if (named !== undefined || type !== "message.part.removed" || typeof messageID !== "string") return named;
  return findSession?.(directory, messageID);
}

/** The session whose state an event may change. None for one that is gone: whose child it was can't be told any more. */
export function livingSessionOfEvent(
  event: EngineEvent | undefined,
): { readonly directory: string; readonly sessionID: string } | undefined {
  if (!event?.directory || event.payload.type === "session.deleted") return undefined;
  const sessionID = sessionOfEvent(event);
  return sessionID === undefined ? undefined : { directory: event.directory, sessionID };
}
