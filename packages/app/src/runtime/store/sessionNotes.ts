import type {
  KnownEngineEvent,
  PublicErrorMetadata,
  SessionGoal,
  SessionStatus,
  TodoItem,
} from "@ostrel/protocol/engine";
import { emptyRecord } from "@ostrel/protocol/records";
import { readPublicErrorMetadata, toErrorMessage } from "../../util/engineErrors";
import { type EventTouching, eventTouches, sessionOfEvent } from "./eventEffects";

type BySession<T> = Record<string, T | undefined>;

/** What the engine has said of conversations beside their records, messages and statuses: the latest word counts. */
export interface SessionNotes {
  errors: BySession<SessionError>;
  activity: BySession<string>;
  todos: BySession<TodoItem[]>;
  goals: BySession<SessionGoal | null>;
}

export interface SessionError {
  message: string;
  time: number;
  publicError?: PublicErrorMetadata;
}

export function createSessionNotes(): SessionNotes {
  return { errors: emptyRecord(), activity: emptyRecord(), todos: emptyRecord(), goals: emptyRecord() };
}

type SessionNote = EventTouching<"notes">;

export function isSessionNote(payload: KnownEngineEvent): payload is SessionNote {
  return eventTouches({ payload: { type: payload.type } }, "notes");
}

export function takeNote(notes: SessionNotes, payload: SessionNote, time: number): void {
  const sessionID = sessionOfEvent({ payload });
  if (sessionID === undefined) return;
  switch (payload.type) {
    case "session.error": {
      const { error } = payload.properties;
      const publicError = readPublicErrorMetadata(error);
      notes.errors[sessionID] = { message: toErrorMessage(error), time, ...(publicError && { publicError }) };
      return;
    }
    case "session.progress":
    case "session.stalled": {
      const { label, phase } = payload.properties;
      const waitedMs = payload.type === "session.stalled" ? payload.properties.waitedMs : undefined;
      const waited = typeof waitedMs === "number" ? ` (waiting ${Math.round(waitedMs / 1000)}s)` : "";
      notes.activity[sessionID] = (label ?? phase ?? "") + waited;
      return;
    }
    case "todo.updated":
    case "session.todo":
      notes.todos[sessionID] = payload.properties.todos ?? Reflect.get(payload.properties, "todo") ?? [];
      return;
    case "session.goal.updated":
    case "session.goal.continued":
    case "session.goal.judging":
    case "session.goal.judged":
      notes.goals[sessionID] = payload.properties.goal;
      return;
    default:
      payload satisfies never;
  }
}

/** Deletes what the session's new status makes untrue. */
export function endNotes(notes: SessionNotes, sessionID: string, status: SessionStatus): void {
  if (status.type === "busy") delete notes.errors[sessionID];
  if (status.type === "idle") delete notes.activity[sessionID];
}
