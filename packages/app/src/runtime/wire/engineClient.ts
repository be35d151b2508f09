import type {
  Agent,
  EngineCommand,
  Fields,
  FileContent,
  FileEntry,
  FileStatusEntry,
  HistoryPage,
  McpConfig,
  McpMap,
  PermissionReply,
  PermissionRequest,
  ProjectInfo,
  PromptRequest,
  ProviderInventory,
  Pty,
  QuestionRecord,
  SessionCommandRequest,
  SessionGoal,
  SessionInfo,
  SessionStatus,
  ShellRecord,
  Skill,
  TodoItem,
  TurnFileDiff,
} from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { callEngine } from "../../util/engineHttp";
import { createHistoryReads, type HistoryReads } from "./historyReads";
import type { EngineFetch, EngineTransport } from "./transport";

const LIST_PERMISSIONS_TIMEOUT_MS = 15_000;
const REPLY_PERMISSION_TIMEOUT_MS = 30_000;
/** Prompts wait for these answers. */
const PERMISSION_MODE_TIMEOUT_MS = 8000;

interface EngineHealth {
  healthy: boolean;
  version: string;
  capabilities?: { delegationPreferences?: { schemaVersion?: number } };
}

interface PageRequest {
  readonly limit: number;
  readonly cursor?: string | undefined;
}

export type GoalCommand = { readonly objective: string } | { readonly action: "status" | "pause" | "resume" | "clear" };

interface MarketplaceItem {
  name: string;
  source?: string;
  description?: string;
}

/**
 * One operation per route of the engine. Replies are passed on unchecked: code that depends on a field checks it. What
 * a window adds to some of them stands in `createOstrelRuntime`.
 */
export type EngineClient = Readonly<EngineRoutes>;

interface EngineRoutes extends HistoryReads {
  health(): Promise<EngineHealth>;
  /** Whether prompts may carry delegation preferences. Asked once for each connection. */
  delegationPreferencesSupported(): Promise<boolean>;
  invalidateCapabilities(): void;

  listSessions(directory: string, signal?: AbortSignal): Promise<SessionInfo[]>;
  createSession(directory: string, title?: string): Promise<SessionInfo>;
  deleteSession(directory: string, sessionID: string): Promise<void>;
  getSession(directory: string, sessionID: string): Promise<SessionInfo>;
  sessionStatuses(directory: string): Promise<Record<string, SessionStatus>>;
  getMessagesPage(directory: string, sessionID: string, page: PageRequest, signal?: AbortSignal): Promise<HistoryPage>;
  getTodos(directory: string, sessionID: string, signal?: AbortSignal): Promise<TodoItem[]>;
  getSessionDiff(directory: string, sessionID: string): Promise<TurnFileDiff[]>;
  revertMessage(directory: string, sessionID: string, messageID: string): Promise<SessionInfo | undefined>;
  unrevert(directory: string, sessionID: string): Promise<SessionInfo | undefined>;

  promptAsync(directory: string, sessionID: string, request: PromptRequest): Promise<void>;
  abort(directory: string, sessionID: string): Promise<void>;
  sessionQuery(directory: string, sessionID: string, body: object): Promise<unknown>;
  sessionCommand(directory: string, sessionID: string, command: SessionCommandRequest): Promise<unknown>;
  getAutoMode(directory: string, sessionID: string): Promise<unknown>;
  setAutoMode(directory: string, sessionID: string, active: boolean): Promise<unknown>;
  setTrustMode(directory: string, sessionID: string, active: boolean, questionTimeoutMs?: number): Promise<unknown>;
  getGoal(directory: string, sessionID: string): Promise<SessionGoal | null>;
  goalCommand(directory: string, sessionID: string, command: GoalCommand): Promise<{ goal: SessionGoal | null }>;

  listPermissions(directory: string): Promise<PermissionRequest[]>;
  /** The message goes along with "reject" only. */
  replyPermission(directory: string, requestID: string, reply: PermissionReply, message?: string): Promise<unknown>;
  listQuestions(directory: string): Promise<QuestionRecord[]>;
  replyQuestion(
    directory: string,
    requestID: string,
    answers: readonly (readonly string[])[],
    resume?: boolean,
  ): Promise<unknown>;
  rejectQuestion(directory: string, requestID: string): Promise<unknown>;

  listShells(directory: string): Promise<ShellRecord[]>;
  killShell(directory: string, shellID: string): Promise<void>;
  listPty(directory: string): Promise<Pty[]>;
  createPty(directory: string, title?: string): Promise<Pty>;
  resizePty(directory: string, ptyID: string, cols: number, rows: number): Promise<void>;
  deletePty(directory: string, ptyID: string): Promise<void>;

  fileStatus(directory: string, isFresh?: boolean): Promise<FileStatusEntry[]>;
  listFiles(directory: string, path: string): Promise<FileEntry[]>;
  fileContent(directory: string, path: string): Promise<FileContent>;
  /** A second name of `fileContent`. */
  readFile(directory: string, path: string): Promise<FileContent>;
  findFiles(directory: string, query: string, limit?: number, signal?: AbortSignal): Promise<string[]>;
  gitStage(directory: string, paths: readonly string[]): Promise<unknown>;
  gitDiscard(directory: string, paths: readonly string[]): Promise<unknown>;
  gitCommit(directory: string, message: string, paths?: readonly string[]): Promise<{ hash: string }>;
  getVcs(directory: string): Promise<{ branch?: string }>;
  getProject(directory: string): Promise<ProjectInfo>;

  authStatus(directory: string): Promise<unknown>;
  authLoginAttempt(directory: string): Promise<unknown>;
  authLoginExchange(directory: string, attemptId: string): Promise<unknown>;
  oauthAuthorize(directory: string, providerID: string, method?: number): Promise<unknown>;
  oauthCallback(directory: string, providerID: string, code?: string): Promise<unknown>;
  getProviders(directory: string): Promise<ProviderInventory>;

  getConfig(directory: string): Promise<Fields>;
  listAgents(directory: string): Promise<Agent[]>;
  listSkills(directory: string): Promise<Skill[]>;
  listCommands(directory: string): Promise<EngineCommand[]>;
  disposeInstance(directory: string): Promise<unknown>;
  marketplaceList(directory: string): Promise<MarketplaceItem[]>;
  marketplaceAdd(directory: string, source: string): Promise<MarketplaceItem[]>;
  marketplacePlugins(directory: string, name: string): Promise<MarketplaceItem[]>;
  /** The query names a plugin and its market. */
  marketplaceInstall(directory: string, query: string): Promise<unknown>;
  getMcp(directory: string): Promise<McpMap>;
  addMcp(directory: string, name: string, config: McpConfig): Promise<McpMap>;
  mcpConnect(directory: string, name: string): Promise<unknown>;
  mcpDisconnect(directory: string, name: string): Promise<unknown>;
}

interface RouteOptions {
  readonly method?: "GET" | "POST" | "PUT" | "DELETE";
  readonly body?: object;
  readonly signal?: AbortSignal | undefined;
  readonly timeoutMs?: number;
}

export function createEngineClient(transport: EngineTransport): EngineClient {
  let generation = 0;
  let capabilityProbe: Promise<boolean> | undefined;

  const call = <T>(directory: string, path: string, options?: RouteOptions): Promise<T> =>
    callEngine<T>(transport, path, { directory, plainMessage: true, ...options });
  /** The messages of its errors begin with the status. */
  const callStrict = <T>(directory: string, path: string, options?: RouteOptions): Promise<T> =>
    callEngine<T>(transport, path, { directory, ...options });
  const post = <T>(directory: string, path: string, body?: object): Promise<T> =>
    call<T>(directory, path, { method: "POST", ...(body && { body }) });

  const session = (id: string, route = "") => `/session/${encodeURIComponent(id)}${route}`;
  const question = (id: string, route: string) => `/question/${encodeURIComponent(id)}/${route}`;
  const pty = (id: string) => `/pty/${encodeURIComponent(id)}`;
  const mcp = (name: string, route: string) => `/mcp/${encodeURIComponent(name)}/${route}`;
  const oauth = (id: string, route: string) => `/provider/${encodeURIComponent(id)}/oauth/${route}`;
  const health = () => callStrict<EngineHealth>("", "/global/health");
  const fileContent = (directory: string, path: string) =>
    call<FileContent>(directory, `/file/content?path=${encodeURIComponent(path)}`);

  async function probeCapabilities(asked: number): Promise<boolean> {
    const reply: unknown = await health();
    if (asked !== generation) throw new Error("Engine connection changed during capability check");
    if (!isPlainRecord(reply) || reply["healthy"] !== true || typeof reply["version"] !== "string") {
      throw new Error("Invalid Engine health response");
    }
    const capabilities = reply["capabilities"];
    const preferences = isPlainRecord(capabilities) ? capabilities["delegationPreferences"] : undefined;
    return isPlainRecord(preferences) && preferences["schemaVersion"] === 1;
  }

  return {
    ...createHistoryReads(transport),

    health,
    delegationPreferencesSupported() {
      if (capabilityProbe) return capabilityProbe;
      const probe = probeCapabilities(generation).catch((error: unknown) => {
        if (capabilityProbe === probe) capabilityProbe = undefined;
        throw error;
      });
      capabilityProbe = probe;
      return probe;
    },
    invalidateCapabilities() {
      generation += 1;
      capabilityProbe = undefined;
    },

    listSessions: (directory, signal) =>
      call(directory, `/session?directory=${encodeURIComponent(directory)}`, { signal }),
    createSession: (directory, title) => post(directory, "/session", { title }),
    deleteSession: (directory, id) => callStrict(directory, session(id), { method: "DELETE" }),
    getSession: (directory, id) => call(directory, session(id)),
    sessionStatuses: (directory) => call(directory, "/session/status"),
    getMessagesPage(directory, id, { limit, cursor }, signal) {
      const query = `limit=${limit}${cursor ? `&cursor=${encodeURIComponent(cursor)}` : ""}`;
      return callStrict(directory, session(id, `/message/page?${query}`), { signal });
    },
    getTodos: (directory, id, signal) => call(directory, session(id, "/todo"), { signal }),
    getSessionDiff: (directory, id) => call(directory, session(id, "/diff")),
    revertMessage: (directory, id, messageID) => post(directory, session(id, "/revert"), { messageID }),
    unrevert: (directory, id) => post(directory, session(id, "/unrevert"), {}),

    promptAsync: (directory, id, request) => post(directory, session(id, "/prompt_async"), request),
    abort: (directory, id) => post(directory, session(id, "/abort")),
    sessionQuery: (directory, id, body) => post(directory, session(id, "/query"), body),
    sessionCommand: (directory, id, command) => post(directory, session(id, "/command"), command),
    getAutoMode: (directory, id) =>
      callStrict(directory, session(id, "/auto-mode"), { timeoutMs: PERMISSION_MODE_TIMEOUT_MS }),
    setAutoMode: (directory, id, active) =>
      callStrict(directory, session(id, "/auto-mode"), {
        method: "POST",
        body: { active },
        timeoutMs: PERMISSION_MODE_TIMEOUT_MS,
      }),
    setTrustMode: (directory, id, active, questionTimeoutMs) =>
      callStrict(directory, session(id, "/trust-mode"), {
        method: "POST",
        body: { active, ...(questionTimeoutMs === undefined ? {} : { questionTimeoutMs }) },
        timeoutMs: PERMISSION_MODE_TIMEOUT_MS,
      }),
    getGoal: (directory, id) => call(directory, `/goal?sessionID=${encodeURIComponent(id)}`),
    goalCommand: (directory, id, command) => post(directory, "/goal", { sessionID: id, ...command }),

    listPermissions: (directory) => call(directory, "/permission", { timeoutMs: LIST_PERMISSIONS_TIMEOUT_MS }),
    replyPermission(directory, id, reply, message = "") {
      const note = reply === "reject" ? message.trim() : "";
      return callStrict(directory, `/permission/${encodeURIComponent(id)}/reply`, {
        method: "POST",
        body: note === "" ? { reply } : { reply, message: note },
        timeoutMs: REPLY_PERMISSION_TIMEOUT_MS,
      });
    },
    listQuestions: (directory) => call(directory, "/question"),
    replyQuestion: (directory, id, answers, resume = false) =>
      post(directory, question(id, "reply"), resume ? { answers, resume } : { answers }),
    rejectQuestion: (directory, id) => post(directory, question(id, "reject")),

    listShells: (directory) => call(directory, "/shell"),
    killShell: (directory, id) => call(directory, `/shell/${encodeURIComponent(id)}`, { method: "DELETE" }),
    listPty: (directory) => call(directory, "/pty"),
    createPty: (directory, title) => post(directory, "/pty", { title }),
    resizePty: (directory, id, cols, rows) =>
      call(directory, pty(id), { method: "PUT", body: { size: { rows, cols } } }),
    deletePty: (directory, id) => call(directory, pty(id), { method: "DELETE" }),

    fileStatus: (directory) => call(directory, "/file/status"),
    listFiles: (directory, path) => call(directory, `/file?path=${encodeURIComponent(path)}`),
    fileContent,
    readFile: fileContent,
    async findFiles(directory, query, limit = 20, signal) {
      // Names from a Mac hold "ü" as two signs, typed text as one.
      const spellings = new Set([query, query.normalize(), query.normalize("NFD")]);
      const find = (each: string) =>
        call<string[]>(directory, `/find/file?query=${encodeURIComponent(each)}&limit=${limit}`, { signal });
      const found = await Promise.all([...spellings].map(find));
      return [...new Set(found.flat())].slice(0, limit);
    },
    gitStage: (directory, paths) => post(directory, "/experimental/git/stage", { paths }),
    gitDiscard: (directory, paths) => post(directory, "/experimental/git/discard", { paths }),
    gitCommit: (directory, message, paths) =>
      post(directory, "/experimental/git/commit", paths ? { message, paths } : { message }),
    getVcs: (directory) => call(directory, "/vcs"),
    getProject: (directory) => call(directory, "/project/current"),

    authStatus: (directory) => call(directory, "/auth/status"),
    authLoginAttempt: (directory) => post(directory, "/auth/login/attempt", {}),
    authLoginExchange: (directory, id) => call(directory, `/auth/login/exchange/${encodeURIComponent(id)}`),
    oauthAuthorize: (directory, id, method = 0) => post(directory, oauth(id, "authorize"), { method }),
    oauthCallback: (directory, id, code) => post(directory, oauth(id, "callback"), code ? { code } : {}),
    getProviders: (directory) => call(directory, "/provider"),

    getConfig: (directory) => call(directory, "/config"),
    listAgents: (directory) => call(directory, "/agent"),
    listSkills: (directory) => call(directory, "/skill"),
    listCommands: (directory) => call(directory, "/command"),
    disposeInstance: (directory) =>
      post(directory, `/global/instance/dispose?directory=${encodeURIComponent(directory)}`),
    marketplaceList: (directory) => call(directory, "/marketplace"),
    marketplaceAdd: (directory, source) => post(directory, "/marketplace", { source }),
    marketplacePlugins: (directory, name) => call(directory, `/marketplace/plugins?name=${encodeURIComponent(name)}`),
    marketplaceInstall: (directory, query) => post(directory, "/marketplace/install", { query }),
    getMcp: (directory) => call(directory, "/mcp"),
    addMcp: (directory, name, config) => post(directory, "/mcp", { name, config }),
    mcpConnect: (directory, name) => post(directory, mcp(name, "connect")),
    mcpDisconnect: (directory, name) => post(directory, mcp(name, "disconnect")),
  };
}

/** Files are read in the form for viewing. */
export function readContentForView(baseUrl: string): (next: EngineFetch) => EngineFetch {
  const contentUrl = new URL(`${baseUrl}/file/content`);
  return (next) => (input, init) => {
    const url = new URL(input);
    const isContentRead =
      (init?.method ?? "GET").toUpperCase() === "GET" &&
      url.origin === contentUrl.origin &&
      url.pathname === contentUrl.pathname;
    if (!isContentRead) return next(input, init);
    url.searchParams.set("view", "content");
    return next(url, init);
  };
}
