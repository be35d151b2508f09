import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type {
  BackgroundTask,
  MessageEntry,
  MessageError,
  MessageInfo,
  MessagePart,
  SessionGoal,
  SessionInfo,
  TodoItem,
} from "@ostrel/protocol/engine";
import type { WorkflowArtifact, WorkflowRun, WorkflowSnapshotEvent } from "@ostrel/protocol/workflow";
import { type Call, HttpError, type Routes } from "./http";
import type { EventHub } from "./hub";
import { createID } from "./ids";
import type { Step } from "./steps";
import { untilUnlocked } from "./workspace";

/** While a reply is streamed, its session is written at most this often, and large ones more seldom. */
const SAVE_DELAY_MS = 300;
const SAVE_TIME_SHARE = 0.1;
export const ENGINE_VERSION = "3.4.0";
/** The error of replies that were under way when the program died. */
export const CUT_OFF: MessageError = {
  name: "UnknownError",
  data: { message: "The engine stopped before this reply was complete" },
};

/** A file before and after a tool wrote it; null = there was none. */
interface FileChange {
  messageID: string;
  path: string;
  before: string | null;
  after: string | null;
}

interface SideQuestion {
  id: string;
  sessionID: string;
  question: string;
  answer: string;
  time: { created: number; completed: number };
}

export interface StoredRun {
  run: WorkflowRun;
  history: WorkflowSnapshotEvent[];
  artifacts: WorkflowArtifact[];
  /** Commands that were carried out, so that none runs twice. */
  commands: string[];
  /** The steps that each node of the run plays. */
  steps: Record<string, Step[]>;
  /** The message that tells the session of the result. */
  reportID?: string;
}

/** Everything about one conversation; the content of its file. */
export interface Session {
  info: SessionInfo;
  messages: MessageEntry[];
  /** Prompts that are being saved. They aren't part of the conversation yet, and no event has told of them. */
  arriving: MessageEntry[];
  todos: TodoItem[];
  /** "tool pattern" pairs that the user always allows. */
  allowed: string[];
  changes: FileChange[];
  /** Files as they were before the last revert, to take it back. */
  reverted: FileChange[];
  sideQuestions: SideQuestion[];
  tasks: BackgroundTask[];
  runs: StoredRun[];
  goal: SessionGoal | null;
}

export interface Store {
  readonly sessions: ReadonlyMap<string, Session>;
  get(id: string | undefined): Session;
  inDirectory(directory: string): Session[];
  root(session: Session): Session;
  children(id: string): Session[];
  create(fields: Pick<SessionInfo, "directory" | "projectID"> & Partial<SessionInfo>): Session;
  remove(session: Session): Promise<void>;
  /** Announces and keeps a change of the session's own record. */
  touch(session: Session): void;
  putMessage(session: Session, info: MessageInfo): MessageEntry;
  putPart(session: Session, part: MessagePart, delta?: string): void;
  removeMessage(session: Session, messageID: string): void;
  /** Keeps a change soon. */
  changed(session: Session): void;
  /** Writes the session now; resolves when everything up to this call is on disk. */
  save(session: Session): Promise<void>;
  flush(): Promise<void>;
}

function emptySession(info: SessionInfo): Session {
  return {
    info,
    messages: [],
    arriving: [],
    todos: [],
    allowed: [],
    changes: [],
    reverted: [],
    sideQuestions: [],
    tasks: [],
    runs: [],
    goal: null,
  };
}

export async function writeWhole(path: string, text: string): Promise<void> {
  const temporary = `${path}.${process.pid}.tmp`;
  await writeFile(temporary, text, { mode: 0o600 });
  // A virus scanner may be reading it.
  await untilUnlocked(() => rename(temporary, path));
}

/** Sessions live in memory and in one file each. Every change goes through here, so that readers hear of it. */
export function createStore(folder: string, hub: EventHub): Store {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const sessions = readSessions(folder);
  /** How long the last write took. */
  const costs = new WeakMap<Session, number>();
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const writes = new Map<string, { running: Promise<void>; next: Promise<void> | undefined }>();

  async function write(session: Session): Promise<void> {
    if (sessions.get(session.info.id) !== session) return;
    const started = performance.now();
    await writeWhole(join(folder, `${session.info.id}.json`), JSON.stringify(session));
    costs.set(session, performance.now() - started);
  }

  /** Writes the session. Calls that come before a waiting write begins share that write. */
  function save(session: Session): Promise<void> {
    const { id } = session.info;
    clearTimeout(timers.get(id));
    timers.delete(id);
    const entry = writes.get(id) ?? { running: Promise.resolve(), next: undefined };
    writes.set(id, entry);
    entry.next ??= entry.running
      .catch(() => {}) // the caller of that write has got its failure
      .then(() => {
        entry.next = undefined;
        entry.running = write(session);
        return entry.running;
      });
    return entry.next;
  }

  function changed(session: Session): void {
    const { id } = session.info;
    if (timers.has(id)) return;
    const delay = Math.max(SAVE_DELAY_MS, (costs.get(session) ?? 0) / SAVE_TIME_SHARE);
    const timer = setTimeout(() => {
      save(session).catch((error) => console.error("A session could not be written:", error));
    }, delay);
    timers.set(id, timer);
  }

  return {
    sessions,
    changed,
    save,
    get(id = "") {
      const session = sessions.get(id);
      if (!session) throw new HttpError(404, "Session not found");
      return session;
    },
    inDirectory: (directory) => [...sessions.values()].filter((session) => session.info.directory === directory),
    root(session) {
      let top = session;
      for (let parent = sessions.get(top.info.parentID ?? ""); parent; parent = sessions.get(top.info.parentID ?? "")) {
        top = parent;
      }
      return top;
    },
    children: (id) => [...sessions.values()].filter((session) => session.info.parentID === id),
    create(fields) {
      const id = fields.id ?? createID("ses");
      const now = Date.now();
      const info: SessionInfo = {
        id,
        slug: `session-${id.slice(-6).toLowerCase()}`,
        title: `New session - ${new Date(now).toISOString()}`,
        version: ENGINE_VERSION,
        time: { created: now, updated: now },
        ...fields,
      };
      const session = emptySession(info);
      sessions.set(id, session);
      hub.publish(info.directory, "session.created", { info });
      changed(session);
      return session;
    },
    async remove(session) {
      const { id, directory } = session.info;
      sessions.delete(id);
      clearTimeout(timers.get(id));
      timers.delete(id);
      hub.publish(directory, "session.deleted", { info: { id } });
      const entry = writes.get(id);
      writes.delete(id);
      await Promise.allSettled([entry?.running, entry?.next]);
      await rm(join(folder, `${id}.json`), { force: true });
    },
    touch(session) {
      session.info.time.updated = Date.now();
      hub.publish(session.info.directory, "session.updated", { info: session.info });
      changed(session);
    },
    putMessage(session, info) {
      let entry = session.messages.findLast((message) => message.info.id === info.id);
      if (entry) entry.info = info;
      else {
        entry = { info, parts: [] };
        session.messages.push(entry);
      }
      hub.publish(session.info.directory, "message.updated", { info });
      changed(session);
      return entry;
    },
    putPart(session, part, delta) {
      const entry = session.messages.findLast((message) => message.info.id === part.messageID);
      if (!entry) return;
      const index = entry.parts.findLastIndex((known) => known.id === part.id);
      if (index < 0) entry.parts.push(part);
      else entry.parts[index] = part;
      hub.publish(session.info.directory, "message.part.updated", delta === undefined ? { part } : { part, delta });
      changed(session);
    },
    removeMessage(session, messageID) {
      const index = session.messages.findIndex((message) => message.info.id === messageID);
      if (index < 0) return;
      session.messages.splice(index, 1);
      hub.publish(session.info.directory, "message.removed", { sessionID: session.info.id, messageID });
      changed(session);
    },
    async flush() {
      const waiting = [...timers.keys()].flatMap((id) => sessions.get(id) ?? []);
      await Promise.all(waiting.map(save));
      await Promise.all([...writes.values()].map((entry) => entry.next ?? entry.running));
    },
  };
}

/** Routes whose path names a session. What a request changes in it is on disk before the answer leaves. */
export function sessionBound(store: Store, routes: Record<string, (session: Session, call: Call) => unknown>): Routes {
  return Object.fromEntries(
    Object.entries(routes).map(([route, handler]) => [
      route,
      async (call: Call) => {
        const session = store.get(call.params.id);
        const answer = await handler(session, call);
        if (!route.startsWith("GET ")) await store.save(session);
        return answer;
      },
    ]),
  );
}

function readSessions(folder: string): Map<string, Session> {
  const sessions = new Map<string, Session>();
  for (const name of readdirSync(folder)) {
    if (!name.endsWith(".json")) continue;
    try {
      const stored: Partial<Session> & Pick<Session, "info"> = JSON.parse(readFileSync(join(folder, name), "utf8"));
      const session = { ...emptySession(stored.info), ...stored };
      settleInterrupted(session);
      sessions.set(session.info.id, session);
    } catch (error) {
      // The file stays where it is, so that nobody loses what may still be read by hand.
      console.error(`Left out the unreadable session file ${name}:`, error);
    }
  }
  return sessions;
}

/** What was under way when the program died reads as cut off. */
function settleInterrupted(session: Session): void {
  const now = Date.now();
  for (const { info, parts } of session.messages) {
    for (const part of parts) closePart(part, now);
    if (info.role !== "assistant" || info.time.completed !== undefined) continue;
    info.time.completed = now;
    info.error ??= CUT_OFF;
  }
  for (const task of session.tasks) {
    if (task.status !== "running" && task.status !== "warning") continue;
    task.status = "interrupted";
    task.completedAt = now;
  }
}

/** Ends a text, and a tool call as cut off. Says whether anything changed. */
export function closePart(part: MessagePart, now: number): boolean {
  if (part.type === "tool" && (part.state.status === "running" || part.state.status === "pending")) {
    const start = part.state.status === "running" ? part.state.time.start : now;
    const metadata = part.state.status === "running" ? (part.state.metadata ?? {}) : {};
    part.state = {
      status: "error",
      input: part.state.input,
      error: "Tool execution aborted",
      metadata,
      time: { start, end: now },
    };
    return true;
  }
  if ((part.type === "reasoning" || (part.type === "text" && part.time)) && part.time && part.time.end === undefined) {
    part.time.end = now;
    return true;
  }
  return false;
}
