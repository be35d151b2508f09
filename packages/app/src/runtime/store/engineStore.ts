import type {
  Agent,
  AutoModeState,
  EngineCommand,
  EngineEvent,
  Fields,
  FileStatusEntry,
  MessageEntry,
  MessageInfo,
  MessagePart,
  PermissionReply,
  PermissionRequest,
  ProjectInfo,
  PromptRequest,
  ProviderInventory,
  Pty,
  QuestionRecord,
  SessionInfo,
  SessionStatus,
  ShellRecord,
  Skill,
  TurnFileDiff,
} from "@ostrel/protocol/engine";
import { emptyRecord } from "@ostrel/protocol/records";
import type { ObservableState } from "./observableState";
import { createSessionNotes, type SessionNotes } from "./sessionNotes";

export interface EngineState {
  /** By workspace directory, spelled as the page spells it. Made on first use and never removed. */
  readonly instances: Record<string, EngineInstance | undefined>;
}

type BySession<T> = Record<string, T | undefined>;

/**
 * What the page holds of one workspace. It is changed in place, so the identity of a list or record says nothing:
 * see `ObservableState`.
 */
export interface EngineInstance extends SessionNotes {
  /** Whether the list of sessions has been loaded. */
  hydration: "none" | "loading" | "ready";
  hydrationError?: string;
  /** Sorted by id. */
  sessions: SessionInfo[];
  /** A session without a status is idle, once they are known. */
  statuses: BySession<SessionStatus>;
  statusesKnown?: true;
  /** Only of held sessions; sorted by time, then id. */
  messages: BySession<MessageInfo[]>;
  /** By message; sorted by id. */
  parts: Record<string, MessagePart[] | undefined>;
  /** The held sessions: their messages are loaded, and events keep them up to date. */
  hydrated: BySession<true>;
  deleting: BySession<true>;
  /** In the order in which they came. */
  permissions: BySession<PermissionRequest[]>;
  /** The open ones whose answer isn't under way. */
  questions: BySession<QuestionRecord[]>;
  /** Why the messages of a session couldn't be loaded. */
  hydrationErrors: BySession<{ message: string; time: number; cause: unknown }>;
  ptys: Pty[];
  sessionDiff: BySession<TurnFileDiff[]>;
  shells: ShellRecord[];
  /** By shell: the end of its output. */
  shellOutput: Record<string, string | undefined>;
  /** The shell of each session that failed or was stopped last. */
  shellNotices: BySession<ShellNotice>;
  autoModes: BySession<AutoModeState>;
  /** Missing until git has answered, and when it refuses. */
  fileStatus?: FileStatusEntry[];
  /** Settles once `fileStatus` has what the agent has edited last: git may take seconds. */
  editsListed?: Promise<void>;
  /** Why the last read of a missing `fileStatus` failed. */
  fileStatusError?: unknown;
  agents: Agent[];
  commands: EngineCommand[];
  skills: Skill[];
  /** Missing until loaded, and while the account changes. */
  providers?: ProviderInventory;
  config?: Fields;
  vcs?: { branch?: string };
  project?: ProjectInfo;
}

export interface ShellNotice {
  shellID: string;
  command: string;
  description: string;
  status: ShellRecord["status"];
  exitCode?: number;
  termination?: ShellRecord["termination"];
}

/** What views and other modules may do with the store. */
export interface StoreActions {
  dispatch(event: EngineEvent): void;
  applyEvents(events: readonly EngineEvent[]): void;
  ensureInstance(directory: string): EngineInstance;
  /** Loads the workspace and, if one is named, a session. */
  hydrate(directory: string, sessionID?: string): Promise<void>;
  hydrateInstance(directory: string): Promise<void>;
  /** Loads the newest messages of a session. */
  hydrateSession(directory: string, sessionID: string): Promise<void>;
  upsertSession(directory: string, session: SessionInfo): void;
  /** Puts a message with its parts into a held session, in its place by time and id. */
  insertMessage(directory: string, entry: MessageEntry): void;
  refreshSessions(directory: string): Promise<void>;
  refreshQuestions(directory: string): Promise<void>;
  /** All statuses of the workspace, as they are now. */
  applyStatuses(directory: string, statuses: Readonly<Record<string, SessionStatus | undefined>>): void;
  /** True when the result was stored. */
  refreshProviders(
    directory: string,
    options?: { readonly load?: (() => Promise<ProviderInventory>) | undefined },
  ): Promise<boolean>;
  invalidateProviders(directory: string): void;
  /** Reads the commands and skills again. What can't be read stays as it was. */
  refreshCommands(directory: string): void;
  /** Returns the engine's answer. The store may know of a later change by then. */
  refreshAutoMode(directory: string, sessionID: string): Promise<AutoModeState | undefined>;
  /** The store follows once the engine has confirmed it: the page never says "manual" while tools run unasked. */
  setAutoMode(directory: string, sessionID: string, active: boolean): Promise<void>;
  setTrustMode(directory: string, sessionID: string, active: boolean): Promise<AutoModeState>;
  revertToMessage(directory: string, sessionID: string, messageID: string): Promise<void>;
  unrevertSession(directory: string, sessionID: string): Promise<void>;
  createSession(directory: string, title?: string): Promise<SessionInfo>;
  deleteSession(directory: string, sessionID: string): Promise<void>;
  /** Returns once the engine has accepted it; messages and answer come as events. */
  sendPrompt(directory: string, sessionID: string, request: PromptRequest): Promise<void>;
  stop(directory: string, sessionID: string): Promise<void>;
  /** True when the reply took effect, false when there was nothing to reply to any more. */
  replyPermission(
    directory: string,
    sessionID: string,
    request: PermissionRequest,
    reply: PermissionReply,
    message?: string,
  ): Promise<boolean>;
  replyQuestion(
    directory: string,
    sessionID: string,
    question: QuestionRecord,
    answers: readonly (readonly string[])[],
  ): Promise<void>;
  rejectQuestion(directory: string, sessionID: string, question: QuestionRecord): Promise<void>;
}

export interface EngineStore extends StoreActions {
  readonly store: ObservableState<EngineState>;
  /** Inside an update: marks a session as held and drops the least recently held ones, which it returns. */
  holdSession(directory: string, sessionID: string): readonly string[];
  isDeleted(directory: string, sessionID: string): boolean;
  /**
   * Reads statuses, requests, sessions, shells and files again. What events change meanwhile wins. False when something
   * couldn't be read.
   */
  refreshLists(directory: string, options?: ListRefreshOptions): Promise<boolean>;
  /** Settles all that waits for the user in a stopped session. */
  cancelRequests(directory: string, sessionID: string): void;
  dispose(): void;
}

export interface ListRefreshOptions {
  /** Whether the list of changed files is still of interest. */
  readonly isWanted?: () => boolean;
  /** By session: a number that moves when the engine's requests may have changed without an event in the store. */
  readonly requestRevisions?: () => ReadonlyMap<string, number>;
}

export function createEngineState(): EngineState {
  return { instances: emptyRecord() };
}

/** Its records have no prototype, since ids from outside are their keys. */
export function createEngineInstance(): EngineInstance {
  return {
    ...createSessionNotes(),
    hydration: "none",
    sessions: [],
    statuses: emptyRecord(),
    messages: emptyRecord(),
    parts: emptyRecord(),
    hydrated: emptyRecord(),
    deleting: emptyRecord(),
    permissions: emptyRecord(),
    questions: emptyRecord(),
    hydrationErrors: emptyRecord(),
    ptys: [],
    sessionDiff: emptyRecord(),
    shells: [],
    shellOutput: emptyRecord(),
    shellNotices: emptyRecord(),
    autoModes: emptyRecord(),
    agents: [],
    commands: [],
    skills: [],
  };
}
