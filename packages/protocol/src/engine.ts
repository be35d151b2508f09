/**
 * The engine's records and events, as they arrive. Fields that aren't named here are kept and passed on. These types
 * only say what to expect: code that depends on a field checks it itself.
 */
import type { DelegationMetadata, DelegationPreferences } from "./delegation";

/** Milliseconds since the epoch. */
export type Ms = number;
export type Fields = Record<string, unknown>;

export interface ModelRef {
  providerID: string;
  modelID: string;
}

// Sessions

export interface SessionInfo {
  /** "ses_" and 1 to 180 letters, digits, "_" or "-"; a workflow step's session begins "ses_workflow_". */
  id: string;
  slug: string;
  projectID: string;
  /** The workspace as the client spelled it. */
  directory: string;
  title: string;
  version: string;
  time: { created: Ms; updated: Ms; archived?: Ms };
  /** Only child sessions have one. */
  parentID?: string;
  revert?: { messageID: string };
  autoMode?: AutoModeState;
  /** On the root session. */
  ultraMode?: boolean;
  summary?: { files: number; additions: number; deletions: number };
  permission?: unknown;
  share?: unknown;
  cloud?: unknown;
}

export interface AutoModeState {
  active: boolean;
  optIn: boolean;
  trust?: boolean;
  trustOptIn?: boolean;
}

/** A session without a status is idle. */
export type SessionStatus =
  | { type: "idle" }
  | { type: "busy" }
  | { type: "retry"; attempt: number; next: Ms; message: string; recovery?: RecoveryAction };

// Messages

export interface MessageInfo {
  /** "msg_" and further characters. */
  id: string;
  sessionID: string;
  role: "user" | "assistant";
  time: { created: Ms; completed?: Ms };
  /** The agent and mode; "compaction" marks a compaction summary. */
  agent?: string;
  mode?: string;
  variant?: string;
  /** User: {`diffs`}, the turn's changes. Assistant: true for a compaction summary. */
  summary?: { diffs: TurnFileDiff[] } | true;

  // Only on user messages
  model?: ModelRef;
  system?: string;
  tools?: Fields;
  delegationPreferences?: DelegationPreferences;
  turn?: "intent" | "control" | "continuation";
  turnOwner?: { messageID: string; sessionID?: string };

  // Only on assistant messages
  /** The user message that it answers. */
  parentID?: string;
  /** Missing while the reply is being written. */
  finish?: MessageFinish;
  error?: MessageError;
  providerID?: string;
  modelID?: string;
  path?: Fields;
  cost?: number;
  tokens?: TokenUsage;
  /** 32 lower-case hex digits, not all zero. */
  diagnostic?: { traceID: string };
}

export type MessageFinish = "stop" | "tool-calls" | "end_turn" | "length" | "content-filter" | "other" | "unknown";

export interface TokenUsage {
  input: number;
  output: number;
  reasoning: number;
  cache: { read: number; write: number };
}

export interface TurnFileDiff {
  file: string;
  before?: string;
  after?: string;
  additions?: number;
  deletions?: number;
  hunks?: DiffHunk[];
  status?: "added" | "deleted" | "modified";
}

export interface DiffHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  lines: string[];
}

export interface MessageError {
  name: string;
  /** `metadata` counts for the name "APIError" only. */
  data: { message: string; metadata?: PublicErrorMetadata };
}

export interface PublicErrorMetadata {
  /** 1 to 128 letters, digits, ".", "_", ":" or "-". */
  requestID?: string;
  reason?: ModelErrorReason;
  action?: ModelErrorAction;
  recoveryAction?: RecoveryAction;
  /** The engine recovers by itself. */
  recovery?: "continuing";
}

export type RecoveryAction = "fix_input" | "restore_state" | "resume_from_output" | "check_result";
export type ModelErrorAction = "retry" | "stop" | "wait_existing_request" | RecoveryAction;
export type ModelErrorReason =
  | "unsupported_image_format"
  | "invalid_image_data"
  | "image_limits_exceeded"
  | "unsupported_audio_format"
  | "invalid_audio_data"
  | "media_duration_exceeded"
  | "unsupported_file_type"
  | "unreadable_or_encrypted_file"
  | "attachment_unavailable"
  | "attachment_url_expired"
  | "unsupported_modality"
  | "context_window_exceeded"
  | "request_body_too_large"
  | "invalid_tool_history"
  | "unavailable_conversation_state"
  | "malformed_json"
  | "missing_required_parameter"
  | "unsupported_parameter"
  | "invalid_output_token_limit"
  | "invalid_parameter"
  | "content_policy_rejected"
  | "model_busy"
  | "no_healthy_route"
  | "model_unavailable"
  | "model_connection_failed"
  | "response_timeout"
  | "stream_protocol_invalid"
  | "model_response_invalid"
  | "stream_interrupted"
  | "tool_delivery_uncertain"
  | "unclassified_model_error";

// Parts

export interface PartKey {
  id: string;
  sessionID: string;
  messageID: string;
}

export interface TextPart extends PartKey {
  type: "text";
  text: string;
  /** Written by the system, never shown as an answer. */
  synthetic?: boolean;
  ignored?: boolean;
  metadata?: Fields;
  time?: { start: Ms; end?: Ms };
}

export interface ReasoningPart extends PartKey {
  type: "reasoning";
  text: string;
  time: { start: Ms; end?: Ms };
}

export interface ToolPart extends PartKey {
  type: "tool";
  tool: string;
  callID: string;
  state: ToolState;
}

export interface FilePart extends PartKey {
  type: "file";
  mime: string;
  url: string;
  filename?: string;
  source?: { type: "file"; path: string };
}

export interface PatchPart extends PartKey {
  type: "patch";
  files: string[];
}

export interface CompactionPart extends PartKey {
  type: "compaction";
  auto?: boolean;
}

export interface MarkerPart extends PartKey {
  type: "step-start" | "step-finish" | "snapshot" | "retry";
}

/** Engines may send further kinds: keep them, and let a `switch` have a default. */
export type MessagePart = TextPart | ReasoningPart | ToolPart | FilePart | PatchPart | CompactionPart | MarkerPart;

/** `output` and `error` count in their own status only. */
export type ToolState =
  | { status: "pending"; input: Fields; raw?: string }
  | { status: "running"; input: Fields; title?: string; metadata?: Fields; time: { start: Ms } }
  | {
      status: "completed";
      input: Fields;
      output: string | Fields;
      title: string;
      metadata: Fields;
      time: { start: Ms; end: Ms; compacted?: Ms };
      attachments?: ToolAttachment[];
    }
  | { status: "error"; input: Fields; error: string; metadata?: Fields; time: { start: Ms; end: Ms; compacted?: Ms } };

export interface ToolAttachment {
  mime: string;
  /** Images come as `data:` URLs. */
  url: string;
  filename?: string;
}

export interface MessageEntry {
  info: MessageInfo;
  parts: MessagePart[];
}

export interface TodoItem {
  id: string;
  content: string;
  status: "pending" | "in_progress" | "completed" | "cancelled";
  priority?: string;
}

// Requests to the user

export interface ToolCallRef {
  messageID: string;
  callID: string;
}

export interface PermissionRequest {
  id: string;
  sessionID: string;
  /** The tool's name or an action. */
  permission: string;
  patterns: string[];
  /** Empty: "always" is not offered. */
  always: string[];
  tool?: ToolCallRef;
  metadata: PermissionMetadata;
}

export interface PermissionMetadata {
  diff?: string;
  filepath?: string;
  command?: string;
  cwd?: string;
  workdir?: string;
  target?: string;
  host?: string;
  username?: string;
  port?: number;
  sshSessionId?: string;
  to?: string;
  message?: string;
  summary?: string;
  notify_when_idle?: boolean;
  safetyCheck?: { reason: string; critical?: boolean; suppressAlwaysAllow?: boolean };
}

export type PermissionReply = "once" | "always" | "reject";

export interface QuestionRecord {
  id: string;
  sessionID: string;
  kind: "ordinary" | "control";
  tool?: ToolCallRef;
  status?: "waiting" | "answered" | "cancelled" | "timed-out";
  /** Orders the updates of one question. An engine that has sent it once sends it always. */
  revision?: number;
  deadline?: Ms;
  /** "never": the agent waits for the answer. */
  autoReply?: string;
  recovery?: string;
  serverTime?: Ms;
  /** One list for each of `questions`. */
  answers?: string[][];
  questions: SubQuestion[];
}

export interface SubQuestion {
  header: string;
  question: string;
  options: QuestionOption[];
  multiple?: boolean;
  custom?: boolean;
  secret?: boolean;
  detail?: string;
  defaultOptionIds?: string[];
}

export interface QuestionOption {
  id?: string;
  label: string;
  description?: string;
}

// Shells, terminals, goals

export interface ShellRecord {
  id: string;
  sessionID: string;
  type: "shell" | "monitor";
  command: string;
  description?: string;
  status: "running" | "exited" | "killed";
  exitCode?: number;
  startedAt: Ms;
  exitedAt?: Ms;
  termination?: "timeout" | "user" | "session";
}

export interface Pty {
  id: string;
  title?: string;
  status: "running" | "exited";
}

export interface SessionGoal {
  sessionID: string;
  objective: string;
  status: "active" | "paused" | "done";
  turns: number;
  maxTurns: number;
  time: { created: Ms; updated: Ms; completed?: Ms };
  reason?: string;
  lastJudgedMessageID?: string;
}

// What a page sends

export type PromptPart =
  | { type: "text"; text: string; synthetic?: boolean; metadata?: Fields }
  | { type: "file"; mime: string; url: string; filename?: string };

export interface PromptRequest {
  parts: PromptPart[];
  /** "build", "plan", "spec" or a custom one. */
  agent?: string;
  model?: ModelRef;
  variant?: string;
  system?: string;
  delegationPreferences?: DelegationPreferences;
  /** The user message's id; set when the prompt is sent. */
  messageID?: string;
}

export interface SessionCommandRequest {
  command: string;
  arguments: string;
  agent?: string;
  /** "provider/model" */
  model?: string;
  variant?: string;
  delegationPreferences?: DelegationPreferences;
}

// History

export interface HistoryPage {
  messages: MessageEntry[];
  hasMore: boolean;
  /** A text exactly when there is more. */
  nextCursor: string | null;
}

/** At most 200 messages and 8 MiB. */
export interface BoundedHistoryPage extends HistoryPage {
  version: 1;
  view: "bounded-v1";
  incomplete: boolean;
  /** At most 3,400. */
  deferred: DeferredHistoryRecord[];
  /** Every covered message once, loaded or deferred. */
  window: { id: string; created: Ms }[];
}

export interface DeferredHistoryRecord {
  kind: "message" | "part" | "parts";
  messageID: string;
  partID?: string;
  /** 64 hex digits. */
  revision: string;
  bytes: number;
  created: Ms;
  cursor?: string;
}

/** At most 16 records of kind "part" and 64 KiB. */
export interface HistoryPartsPage {
  version: 1;
  revision: string;
  records: DeferredHistoryRecord[];
  nextCursor: string | null;
}

export type FieldPath = (string | number)[];

/** At most 128 KiB. */
export interface HistoryContentSlice {
  version: 1;
  mode: "raw" | "text";
  messageID: string;
  partID?: string;
  revision: string;
  bytes: number;
  offset: number;
  nextOffset?: number;
  /** Mode "raw": base64 of at most 65,538 bytes, whole UTF-8 characters. */
  data?: string;
  /** Mode "text": at most 8,192 characters of one field, and 24 fields. */
  text?: string;
  totalChars?: number;
  field?: FieldPath;
  fields?: { path: FieldPath; chars: number }[];
  fieldsOffset?: number;
  nextFieldsOffset?: number;
}

// Background tasks, executions, peers

export interface BackgroundTask {
  /** "tool_", 12 lower-case hex digits and 14 letters or digits. */
  id: string;
  directory?: string;
  sessionID: string;
  parentSessionID: string;
  parentMessageID: string;
  parentPartID: string;
  parentCallID: string;
  status: "running" | "warning" | "completed" | "failed" | "killed" | "interrupted" | "unknown";
  mode: "foreground" | "background";
  delivery?: "pending" | "tool" | "reminder" | "workflow";
  attempt: number;
  startedAt: Ms;
  lastActivityAt?: Ms;
  completedAt?: Ms;
  agent?: string;
  description?: string;
  currentActivity?: string;
  warning?: string;
  result?: string;
  partial?: string;
  error?: string;
  resultTruncated?: boolean;
  partialTruncated?: boolean;
  resumedFrom?: string;
  replacementRunID?: string;
  delegation?: DelegationMetadata;
  workflow?: { runID: string; nodeID: string; attemptID: string; fingerprint: string };
}

export type ExecutionPhase = "checking" | "preparing" | "executing" | "waiting" | "finished";
export type ExecutionSource = "user" | "question-recovery" | "question-answer" | "continuation" | "compaction";

export interface ExecutionRecord {
  protocolVersion: 1;
  executionID: string;
  projectID: string;
  directory: string;
  sessionID: string;
  turnID?: string;
  inputID?: string;
  /** "cmp_", the execution's id, "_" and the message's id. */
  completionID?: string;
  ownerEpoch: number;
  revision: number;
  step: number;
  created: Ms;
  updated: Ms;
  workRevision: number;
  workComplete: boolean;
  source: ExecutionSource;
  phase: ExecutionPhase;
  outcome?: "succeeded" | "failed" | "cancelled" | "superseded" | "noop";
  result?: { messageID: string; parentID: string; completed: Ms; failed: boolean; finish?: string };
  /** At most 256. */
  work: ExecutionWork[];
}

export interface ExecutionWork {
  id: string;
  incarnation: string;
  sessionID?: string;
  ownerExecutionID: string;
  ownerTurnID?: string;
  kind: "background" | "workflow" | "child" | "permission" | "question" | "goal" | "shell";
  status: "running" | "waiting" | "succeeded" | "failed" | "cancelled" | "unknown";
}

export interface ExecutionReference {
  protocolVersion: 1;
  sessionID: string;
  executionID: string;
  turnID?: string;
  ownerEpoch: number;
  step?: number;
  sessionRevision: number;
  phase: ExecutionPhase;
  source: ExecutionSource;
  status: SessionStatus;
}

export interface Peer {
  id: string;
  kind: "peer" | "subagent";
  status: "idle" | "busy" | "retry";
  directory: string;
  name?: string;
  slug?: string;
  ref?: string;
}

// Files and projects

export interface FileEntry {
  name: string;
  /** Relative to the workspace, with "/". */
  path: string;
  absolute: string;
  type: "file" | "directory";
  ignored?: boolean;
}

export interface FileContent {
  content: string;
  encoding?: "base64";
  mimeType?: string;
}

export interface FileStatusEntry {
  path: string;
  status: "added" | "deleted" | "modified";
  added: number | null;
  removed: number | null;
}

export interface ProjectInfo {
  /** "global" outside git. */
  id: string;
  worktree: string;
  vcs?: "git";
  sandboxes: string[];
  workspaceScope?: { directory: string; oversized: boolean; reason?: "root" | "home" | "desktop" | "temp" | "mount" };
}

// Models, account, memory, skills, connectors

export interface ProviderInventory {
  connected: string[];
  /** From provider to model. */
  default: Record<string, string>;
  all: ProviderInfo[];
}

export interface ProviderInfo {
  id: string;
  name?: string;
  options?: { enterprise?: boolean };
  models: Record<string, ModelInfo>;
}

export interface ModelInfo {
  id: string;
  name?: string;
  consumptionTier?: "low" | "medium" | "high" | "very_high";
  variants?: Record<string, object>;
  capabilities?: { input?: { text: boolean }; output?: { text: boolean }; toolcall?: boolean };
  limit?: ModelLimit;
}

export interface ModelLimit {
  context: number;
  input?: number;
  output: number;
}

export interface AuthStatusSnapshot {
  status: "ready" | "missing" | "expired" | "disabled" | "network_error" | "superseded";
  user?: AccountUser;
}

export interface AccountUser {
  id?: string;
  name?: string;
  employeeId?: string;
  department?: string;
  orgId?: string;
  role?: string;
  accountId?: string;
  email?: string;
}

export type Quota =
  | { status: "unavailable"; reason: string }
  | {
      status: "ready";
      enabled: boolean;
      /** null: not synced yet. */
      quota: QuotaDetails | null;
    };

export interface QuotaDetails {
  display_unit?: "points" | "usd" | "cny";
  points_per_cny?: number;
  /** `date` is today in UTC+8. */
  quota: {
    date: string;
    unit?: string;
    daily_limit_usd: number;
    used_usd: number;
    remaining_usd?: number;
    unlimited?: boolean;
  };
  group_caps?: { group_key: string; enabled: boolean; max_percent: number; limit_usd: number }[];
  usage_by_group?: {
    group_key: string;
    is_dormant: boolean;
    status: string;
    max_percent: number;
    limit_usd: number;
    used_usd: number;
    remaining_usd: number;
    reset_at: string;
  }[];
}

export type UsageReport =
  | { status: "unavailable"; reason: string; httpStatus?: number }
  | {
      status: "ready";
      from: string;
      to: string;
      summary: { totalCost: number; totalTokens: number; totalRequests: number; cumulativeTokens: number };
      trend: UsageDay[];
      heatmap: UsageDay[];
      models: { model: string; tokens: number; requests: number; cost?: number }[];
    };

export interface UsageDay {
  date: string;
  tokens: number;
  requests: number;
  cost?: number;
}

export interface ProjectMemory {
  version: number;
  updated: Ms;
  entries: ProjectMemoryEntry[];
}

export interface ProjectMemoryEntry {
  id: string;
  key: string;
  content: string;
  files: string[];
  /** 0 to 1. */
  confidence: number;
  category: "architecture" | "convention" | "solution" | "preference";
  source: { sessionID: string; timestamp: Ms; chunkID?: string };
}

export interface PersonalMemory {
  scope: "personal";
  summary: string;
  state: { sourceCount?: number; enabled?: boolean; use?: boolean };
}

export interface MemorySource {
  /** "rollout_summaries/NAME.md", at most 200 characters. */
  filename: string;
  title?: string;
  directory?: string;
  projectID?: string;
  sessionID?: string;
  updated?: Ms;
  revision?: string;
  lineStart?: number;
  excerpt?: string;
}

export interface Skill {
  name: string;
  description: string;
  location: string;
  assets?: string[];
}

export interface Agent {
  name: string;
  mode: "primary" | "subagent" | "all";
  hidden?: boolean;
  description?: string;
  useWhen?: string;
  cost?: string;
  triggers?: string[];
  model?: ModelRef;
  category?: "exploration" | "coding" | "review" | "documentation" | "infrastructure" | "general";
}

export interface EngineCommand {
  name: string;
  description?: string;
  agent?: string;
  template?: string;
  hints?: string[];
}

export type McpConfig =
  | { type: "local"; command: string[]; enabled: true }
  | { type: "remote"; url: string; enabled: true };

/** Known statuses are "connected", "disabled" and "failed". */
export type McpMap = Record<string, { status: string }>;

export interface ContextUsage {
  agent: string;
  model: ModelRef & { limit: ModelLimit };
  total: number;
  source: "api" | "estimate";
  estimated: number;
  calibration: number;
  categories: {
    id: "system" | "tools" | "rules" | "skills" | "mcp" | "subagents" | "conversation";
    tokens: number;
    items: { name: string; tokens: number }[];
  }[];
  compaction: { auto: boolean; count: number; threshold: number };
}

// Events

type SessionEvent = { sessionID: string };

/** What each event carries in `properties`. */
export interface EngineEventProperties {
  "server.connected": Fields;
  "session.created": { info: SessionInfo };
  "session.updated": { info: SessionInfo };
  "session.deleted": { info: { id: string } };
  "session.archived": { info: SessionInfo };
  "session.unarchived": { info: SessionInfo };
  "session.visibility": { info: SessionInfo };
  /** Engines with executions add the fields of an `ExecutionReference`. */
  "session.status": SessionEvent & { status: SessionStatus } & Partial<
      Omit<ExecutionReference, "sessionID" | "status">
    >;
  "session.idle": SessionEvent;
  "session.error": SessionEvent & { error: MessageError; messageID?: string; diagnostic?: { traceID: string } };
  "session.progress": SessionEvent & { phase?: string; label?: string };
  "session.stalled": SessionEvent & { phase?: string; label?: string; waitedMs: number };
  "session.diff": SessionEvent & { diff: TurnFileDiff[] };
  "session.execution.updated": SessionEvent & { execution: ExecutionRecord; current?: ExecutionReference };
  "session.goal.updated": SessionEvent & { goal: SessionGoal | null };
  "session.goal.continued": SessionEvent & { goal: SessionGoal | null };
  "session.goal.judging": SessionEvent & { goal: SessionGoal | null };
  "session.goal.judged": SessionEvent & { goal: SessionGoal | null };
  "session.goal.paused": SessionEvent & { goal: SessionGoal | null };
  "message.updated": { info: MessageInfo };
  /** The part has its whole text so far; `delta` is what is new in it. */
  "message.part.updated": { part: MessagePart; delta?: string };
  "message.part.delta": PartDelta;
  "message.removed": SessionEvent & { messageID: string };
  "message.part.removed": SessionEvent & { messageID: string; partID: string };
  "permission.asked": PermissionRequest;
  "permission.updated": PermissionRequest;
  "permission.replied": SessionEvent & { requestID: string; reply: PermissionReply };
  "question.asked": QuestionRecord;
  "question.updated": QuestionRecord;
  "question.replied": SessionEvent & { requestID: string };
  "question.rejected": SessionEvent & { requestID: string };
  "todo.updated": SessionEvent & { todos: TodoItem[] };
  "session.todo": SessionEvent & { todos: TodoItem[] };
  "shell.started": { info: ShellRecord };
  "shell.output": { id: string; delta: string };
  "shell.exited": SessionEvent & Pick<ShellRecord, "id" | "exitCode" | "status" | "termination">;
  "pty.created": { info: Pty };
  "pty.updated": { info: Pty };
  "pty.exited": { id: string };
  "pty.deleted": { id: string };
  "background_task.started": BackgroundTaskEvent;
  "background_task.activity": BackgroundTaskEvent;
  "background_task.warning": BackgroundTaskEvent;
  "background_task.completed": BackgroundTaskEvent;
  "background_task.failed": BackgroundTaskEvent;
  "background_task.killed": BackgroundTaskEvent;
  "background_task.interrupted": BackgroundTaskEvent;
  "workflow.started": SessionEvent & { runID: string };
  "workflow.updated": SessionEvent & { runID: string };
  "file.edited": { file?: string };
  "file.watcher.updated": { file?: string };
  "vcs.branch.updated": { branch?: string };
  "provider.updated": Fields;
}

export interface PartDelta {
  sessionID: string;
  messageID: string;
  partID: string;
  field?: string;
  delta: string;
}

export type BackgroundTaskEvent = BackgroundTask & { timestamp: Ms; message?: string; reason?: string };

export type EngineEventType = keyof EngineEventProperties;

/** The payload of one kind, or of any known kind: `switch (payload.type)` tells its properties. */
export type KnownEngineEvent<T extends EngineEventType = EngineEventType> = {
  [K in T]: { type: K; properties: EngineEventProperties[K] };
}[T];

/** One frame of the event stream. Its type may be one that nobody here knows, so its properties are unchecked. */
export interface EngineEvent {
  /** Missing for events of the whole engine. */
  directory?: string;
  payload: { type: string; properties?: Fields };
}
