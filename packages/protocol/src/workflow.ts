/**
 * Workflow protocol, version 1. Every record from the engine passes a validator here before other code sees it, and
 * comes out frozen: so stores and views share it without copies, and the same object means the same content. Fields
 * beyond the named ones are kept.
 */
import {
  type Check,
  countOf,
  hasFields,
  isAmount,
  isFilledText,
  isFlag,
  isText,
  listOf,
  oneOf,
  textOf,
} from "./checks";
import {
  type DelegationMetadata,
  isValidDelegationMetadata,
  WORKFLOW_PROFILES,
  type WorkflowProfile,
} from "./delegation";
import { deepFreeze, isCount, isPlainRecord, type PlainRecord } from "./records";

export const WORKFLOW_MAX_NODES = 4096;
export const WORKFLOW_MAX_CONCURRENCY = 256;
export const WORKFLOW_MAX_AGENTS = 1000;

export const WORKFLOW_RUN_STATUSES = [
  "running",
  "pausing",
  "paused",
  "cancelling",
  "interrupted",
  "succeeded",
  "failed",
  "cancelled",
] as const;
export const WORKFLOW_NODE_STATUSES = [
  "pending",
  "running",
  "waiting",
  "succeeded",
  "failed",
  "cancelled",
  "interrupted",
  "superseded",
] as const;
export const WORKFLOW_ATTEMPT_STATUSES = ["running", "succeeded", "failed", "cancelled", "interrupted"] as const;
const ACTIVITY_PHASES = [
  "thinking",
  "working",
  "tool",
  "awaiting-approval",
  "checking-permission",
  "retrying",
  "waiting",
] as const;
const COMMAND_RECORD_STATUSES = ["pending", "running", "completed", "error"] as const;
const EVIDENCE_FRESHNESS = ["no-commands", "no-commands-after-edit", "commands-after-edit", "unknown"] as const;
const RESULT_FORMATS = ["text", "json"] as const;

export type WorkflowRunStatus = (typeof WORKFLOW_RUN_STATUSES)[number];
export type WorkflowNodeStatus = (typeof WORKFLOW_NODE_STATUSES)[number];
export type WorkflowAttemptStatus = (typeof WORKFLOW_ATTEMPT_STATUSES)[number];
export type WorkflowActivityPhase = (typeof ACTIVITY_PHASES)[number];
export type WorkflowResultFormat = (typeof RESULT_FORMATS)[number];

export interface WorkflowRun {
  readonly protocolVersion: 1;
  readonly id: string;
  readonly sessionID: string;
  readonly directory: string;
  readonly title: string;
  /** Every change of the run gives a higher one. */
  readonly revision: number;
  readonly planVersion: number;
  readonly status: WorkflowRunStatus;
  readonly plan: WorkflowPlan;
  readonly nodes: readonly WorkflowNode[];
  readonly deliveries: readonly WorkflowDelivery[];
  readonly requirements: readonly string[];
  readonly requirementsVersion: number;
  /** How often the engine has made a new plan by itself, if it is a number: the protocol doesn't fix its form. */
  readonly replans?: unknown;
  readonly workspaces?: Readonly<Record<string, { readonly directory: string }>>;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly deadline?: number;
  /** The message that started the run. */
  readonly originMessageID?: string;
  /** Why the run has its status; may be empty. */
  readonly reason: string;
  readonly usage?: WorkflowUsage;
}

export interface WorkflowPlan {
  readonly nodes: readonly WorkflowNodeSpec[];
  readonly concurrency?: number;
  readonly maxNodes?: number;
  readonly maxAgents?: number;
  readonly maxAttempts?: number;
  readonly maxReplans?: number;
  /** 0: no limit. */
  readonly timeoutMs?: number;
}

interface WorkflowSpecBase {
  readonly id: string;
  readonly title: string;
  /** Nodes that must finish first. */
  readonly dependencies?: readonly string[];
  readonly deliver?: boolean;
}

export interface WorkflowAgentSpec extends WorkflowSpecBase {
  readonly kind: "agent";
  readonly prompt: string;
  readonly profile?: WorkflowProfile;
  /** A key of the run's `workspaces`. */
  readonly workspaceRef?: string | null;
  readonly purpose?: "task" | "plan";
  readonly format?: WorkflowResultFormat;
}

/** The engine makes one child node of the template for each entry of the source's result. */
export interface WorkflowExpandSpec extends WorkflowSpecBase {
  readonly kind: "expand";
  readonly source: string;
  readonly key: string;
  readonly template: WorkflowNodeTemplate;
  readonly limit?: number;
}

export interface WorkflowNodeTemplate {
  readonly title: string;
  readonly prompt: string;
  readonly format?: WorkflowResultFormat;
  readonly profile?: WorkflowProfile;
  readonly workspaceRef?: string | null;
}

export type WorkflowNodeSpec = WorkflowAgentSpec | WorkflowExpandSpec;

export interface WorkflowNode {
  readonly id: string;
  readonly spec: WorkflowNodeSpec;
  readonly status: WorkflowNodeStatus;
  readonly planVersion: number;
  /** Oldest first; the last one is the current attempt. */
  readonly attempts: readonly WorkflowAttempt[];
  readonly artifactID?: string;
  readonly error?: string;
  readonly parentID?: string;
  /** The node that this one replaces. */
  readonly supersedes?: string;
  readonly workspace?: "shared" | "isolated";
  readonly children?: readonly string[];
  readonly activity?: WorkflowNodeActivity;
}

export interface WorkflowAttempt {
  readonly id: string;
  readonly number: number;
  readonly status: WorkflowAttemptStatus;
  readonly startedAt: number;
  readonly finishedAt?: number;
  readonly requirementsVersion: number;
  /** The session in which the agent ran. */
  readonly childSessionID?: string;
  readonly artifactID?: string;
  readonly error?: string;
  readonly usage?: WorkflowUsage;
  readonly delegation?: DelegationMetadata;
  readonly retryable?: boolean;
}

export interface WorkflowNodeActivity {
  readonly text: string;
  readonly updatedAt: number;
  readonly attemptID?: string;
  /** Missing counts as 0. */
  readonly version?: number;
  readonly phase?: WorkflowActivityPhase;
  readonly lastActivityAt?: number;
  readonly retryAt?: number;
  readonly warning?: string;
  readonly stalled?: boolean;
}

export interface WorkflowUsage {
  readonly cost: number;
  readonly tokens: {
    readonly input: number;
    readonly output: number;
    readonly reasoning: number;
    readonly cache: { readonly read: number; readonly write: number };
  };
}

/** A result handed back to the session. */
export interface WorkflowDelivery {
  readonly id: string;
  readonly nodeID: string;
  readonly artifactID: string;
  readonly title: string;
  readonly planVersion: number;
  readonly createdAt: number;
  readonly kind: "stage" | "final";
}

export interface WorkflowArtifact {
  readonly id: string;
  readonly runID: string;
  readonly nodeID: string;
  readonly attemptID?: string;
  readonly format: WorkflowResultFormat;
  readonly content: string;
  readonly metadata?: WorkflowArtifactMetadata;
  readonly createdAt: number;
}

/** What a node did, as far as its session's tools show it. */
export interface WorkflowArtifactMetadata {
  readonly changedFiles?: readonly string[];
  readonly diff?: string;
  readonly workspaceRevision?: string;
  readonly commit?: string;
  readonly commands?: readonly WorkflowCommandRecord[];
  readonly tests?: readonly WorkflowCommandRecord[];
  readonly evidence?: WorkflowResultEvidence;
}

export interface WorkflowResultEvidence {
  readonly source: "session-tools";
  readonly scope: "child-session";
  readonly diffScope?: "ordered-tool-patches";
  readonly diffTruncated?: boolean;
  readonly lastEditAt?: number;
  readonly lastCommandAt?: number;
  readonly commandsAfterLastEdit: number;
  readonly successfulCommandsAfterLastEdit: number;
  readonly failedCommands: number;
  readonly unresolvedCommands: number;
  readonly freshness: (typeof EVIDENCE_FRESHNESS)[number];
  readonly issues: readonly string[];
  readonly truncated: boolean;
}

export interface WorkflowCommandRecord {
  readonly command: string;
  readonly exitCode?: number;
  readonly status?: (typeof COMMAND_RECORD_STATUSES)[number];
  readonly toolCallID?: string;
  readonly toolPartID?: string;
  readonly shellId?: string;
  readonly completionToolCallID?: string;
  readonly completionToolPartID?: string;
  readonly completionObservedAt?: number;
  readonly startedAt?: number;
  readonly finishedAt?: number;
  readonly outputTruncated?: boolean;
  readonly output?: string;
  readonly durationMs?: number;
}

export interface WorkflowActivitySummary {
  readonly protocolVersion: 1;
  readonly runs: readonly WorkflowRunSummary[];
  /** Cursor of the next page; missing on the last one. */
  readonly next?: string;
}

export interface WorkflowRunSummary {
  readonly id: string;
  readonly sessionID: string;
  readonly directory: string;
  readonly status: WorkflowRunStatus;
  readonly revision: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly originMessageID?: string;
  /** Results still wait for their delivery to the session. */
  readonly pendingDelivery: boolean;
  readonly reason: string;
}

export interface WorkflowSnapshotEvent {
  readonly protocolVersion: 1;
  readonly runID: string;
  readonly revision: number;
  readonly planVersion: number;
  readonly kind: string;
  readonly reason: string;
  readonly createdAt: number;
  readonly nodeID?: string;
  readonly snapshot: WorkflowRun;
  readonly type?: never;
}

export interface WorkflowHeartbeatEvent {
  readonly protocolVersion: 1;
  readonly type: "workflow.heartbeat";
  readonly headRevision: number;
  readonly snapshot?: never;
}

export interface WorkflowResyncEvent {
  readonly protocolVersion: 1;
  readonly type: "workflow.resync_required";
  readonly reason: string;
  readonly snapshot?: never;
}

export interface WorkflowActivityEvent extends WorkflowNodeActivity {
  readonly protocolVersion: 1;
  readonly type: "workflow.activity";
  readonly runID: string;
  readonly nodeID: string;
  readonly attemptID: string;
  readonly version: number;
  readonly snapshot?: never;
}

/** An event with a `snapshot` is a snapshot event; the others have a `type`. */
export type WorkflowStreamEvent =
  | WorkflowSnapshotEvent
  | WorkflowHeartbeatEvent
  | WorkflowResyncEvent
  | WorkflowActivityEvent;

export type WorkflowCommand =
  | { readonly type: "pause" | "resume" | "cancel" }
  | { readonly type: "continue"; readonly timeoutMs?: number }
  | { readonly type: "retry"; readonly nodeID: string }
  | { readonly type: "requirements.append"; readonly text: string }
  | {
      readonly type: "plan.revise";
      readonly reason: string;
      readonly remove?: readonly string[];
      readonly add?: readonly WorkflowNodeSpec[];
      readonly requirements?: string;
    };

/** A command as it is sent. The command's id lets the engine apply it at most once. */
export type WorkflowWireCommand = WorkflowCommand & {
  readonly runID: string;
  readonly commandID: string;
  readonly expectedRevision: number;
};

// Errors

export type WorkflowErrorKind =
  | "http"
  | "network"
  | "invalid-response"
  | "incompatible"
  | "stale-target"
  | "busy"
  | "disposed";

export interface WorkflowClientErrorDetail {
  readonly kind: WorkflowErrorKind;
  readonly message: string;
  /** The HTTP status. */
  readonly status?: number;
}

export class WorkflowClientError extends Error {
  override readonly name = "WorkflowClientError";
  readonly detail: WorkflowClientErrorDetail;

  constructor(detail: WorkflowClientErrorDetail) {
    super(detail.message);
    this.detail = detail;
  }
}

export function toWorkflowErrorDetail(error: unknown): WorkflowClientErrorDetail {
  if (error instanceof WorkflowClientError) return error.detail;
  return { kind: "network", message: "Workflow request failed; reconnect and confirm the current state." };
}

export function staleWorkflowTargetError(): WorkflowClientError {
  return new WorkflowClientError({
    kind: "stale-target",
    message: "The Workflow selection has changed. Open the current run again.",
  });
}

function invalid(message = "Invalid Workflow response."): WorkflowClientError {
  return new WorkflowClientError({ kind: "invalid-response", message });
}

export function isTerminalWorkflowStatus(status: string): boolean {
  return status === "succeeded" || status === "failed" || status === "cancelled";
}

// Validators

export function validateWorkflowRunSnapshot(value: unknown): WorkflowRun {
  const record = protocolRecord(value);
  if (!isRun(record)) throw invalid();
  return deepFreeze(record);
}

/** Runs of another directory than the asked one void the answer, even when it is only spelled in another way. */
export function validateWorkflowActivitySummary(value: unknown, directory: string): WorkflowActivitySummary {
  const record = protocolRecord(value);
  if (!isActivitySummary(record)) throw invalid();
  const seen = new Set<string>();
  for (const run of record.runs) {
    if (!isRunSummary(run) || run.directory !== directory || seen.has(run.id)) {
      throw invalid("Invalid workspace Workflow activity summary.");
    }
    seen.add(run.id);
  }
  return deepFreeze(record);
}

export function validateWorkflowSnapshotEvent(value: unknown): WorkflowSnapshotEvent {
  const record = protocolRecord(value);
  const snapshot = validateWorkflowRunSnapshot(record["snapshot"]);
  if (!isSnapshotEventOf(record, snapshot)) throw invalid();
  return deepFreeze(record);
}

export function validateWorkflowStreamEvent(value: unknown): WorkflowStreamEvent {
  const record = protocolRecord(value);
  if (Object.hasOwn(record, "snapshot")) return validateWorkflowSnapshotEvent(record);
  if (!isStreamSignal(record)) throw invalid();
  return deepFreeze(record);
}

export function validateWorkflowArtifact(value: unknown, runID: string, artifactID: string): WorkflowArtifact {
  if (!isPlainRecord(value)) throw invalid();
  if (!isArtifact(value) || value.id !== artifactID || value.runID !== runID) {
    throw invalid("Workflow artifact belongs to a different request.");
  }
  return deepFreeze(value);
}

/** The protocol version is looked at first: nothing else of another version has to fit. */
function protocolRecord(value: unknown): PlainRecord {
  if (!isPlainRecord(value)) throw invalid();
  if (value["protocolVersion"] !== 1) {
    throw new WorkflowClientError({ kind: "incompatible", message: "Unsupported Workflow protocol version." });
  }
  return value;
}

const isId = textOf(1, 120);
const isTimeoutMs: Check = (value) => value === 0 || countOf(100, 86_400_000)(value);
const isWorkspaceRef: Check = (value) => value === null || isId(value);

function isRun(value: PlainRecord): value is PlainRecord & WorkflowRun {
  return (
    hasFields(
      value,
      {
        id: isFilledText,
        sessionID: isFilledText,
        directory: isFilledText,
        title: isText,
        revision: isCount,
        planVersion: isCount,
        status: oneOf(WORKFLOW_RUN_STATUSES),
        plan: isValidWorkflowPlan,
        nodes: listOf(isNode, WORKFLOW_MAX_NODES),
        deliveries: listOf(isDelivery),
        requirements: listOf(isText),
        requirementsVersion: isAmount,
        createdAt: isAmount,
        updatedAt: isAmount,
        reason: isText,
      },
      { workspaces: isWorkspaces, deadline: isAmount, originMessageID: isText, usage: isUsage },
    ) && hasUniqueIds(value["nodes"])
  );
}

function hasUniqueIds(nodes: unknown): boolean {
  return Array.isArray(nodes) && new Set(nodes.map((node) => node.id)).size === nodes.length;
}

export function isValidWorkflowPlan(value: unknown): value is WorkflowPlan {
  return hasFields(
    value,
    { nodes: listOf(isValidWorkflowNodeSpec, WORKFLOW_MAX_NODES) },
    {
      concurrency: countOf(1, WORKFLOW_MAX_CONCURRENCY),
      maxNodes: countOf(1, WORKFLOW_MAX_NODES),
      maxAgents: countOf(1, WORKFLOW_MAX_AGENTS),
      maxAttempts: countOf(1, 5),
      maxReplans: countOf(0, 20),
      timeoutMs: isTimeoutMs,
    },
  );
}

const TEMPLATE_FIELDS = { title: textOf(1, 200), prompt: textOf(1, 32_000) };
const TEMPLATE_OPTIONS = {
  format: oneOf(RESULT_FORMATS),
  profile: oneOf(WORKFLOW_PROFILES),
  workspaceRef: isWorkspaceRef,
};

export function isValidWorkflowNodeSpec(value: unknown): value is WorkflowNodeSpec {
  const common = hasFields(
    value,
    { id: isId, title: textOf(1, 200) },
    { dependencies: listOf(isId, WORKFLOW_MAX_NODES), deliver: isFlag },
  );
  if (!common) return false;
  if (value["kind"] === "agent") {
    return hasFields(value, TEMPLATE_FIELDS, { ...TEMPLATE_OPTIONS, purpose: oneOf(["task", "plan"]) });
  }
  return (
    value["kind"] === "expand" &&
    hasFields(
      value,
      {
        source: isId,
        key: textOf(1, 100),
        template: (template) => hasFields(template, TEMPLATE_FIELDS, TEMPLATE_OPTIONS),
      },
      { limit: countOf(1, WORKFLOW_MAX_NODES) },
    )
  );
}

function isNode(value: unknown): boolean {
  return (
    hasFields(
      value,
      {
        id: isFilledText,
        spec: isValidWorkflowNodeSpec,
        status: oneOf(WORKFLOW_NODE_STATUSES),
        planVersion: isAmount,
        attempts: listOf(isAttempt),
      },
      {
        artifactID: isText,
        error: isText,
        parentID: isText,
        supersedes: isText,
        workspace: oneOf(["shared", "isolated"]),
        children: listOf(isId, WORKFLOW_MAX_NODES),
        activity: isNodeActivity,
      },
    ) &&
    isPlainRecord(value) &&
    isPlainRecord(value["spec"]) &&
    value["spec"]["id"] === value["id"]
  );
}

function isAttempt(value: unknown): boolean {
  return hasFields(
    value,
    {
      id: isFilledText,
      number: isAmount,
      status: oneOf(WORKFLOW_ATTEMPT_STATUSES),
      startedAt: isAmount,
      requirementsVersion: isAmount,
    },
    {
      finishedAt: isAmount,
      childSessionID: isText,
      artifactID: isText,
      error: isText,
      usage: isUsage,
      delegation: isValidDelegationMetadata,
      retryable: isFlag,
    },
  );
}

const ACTIVITY_OPTIONS = {
  phase: oneOf(ACTIVITY_PHASES),
  lastActivityAt: isAmount,
  retryAt: isAmount,
  warning: textOf(0, 2000),
  stalled: isFlag,
};

function isNodeActivity(value: unknown): boolean {
  return hasFields(
    value,
    { text: isText, updatedAt: isAmount },
    { attemptID: isText, version: isAmount, ...ACTIVITY_OPTIONS },
  );
}

function isUsage(value: unknown): boolean {
  const isCache: Check = (cache) => hasFields(cache, { read: isAmount, write: isAmount });
  const isTokens: Check = (tokens) =>
    hasFields(tokens, { input: isAmount, output: isAmount, reasoning: isAmount, cache: isCache });
  return hasFields(value, { cost: isAmount, tokens: isTokens });
}

function isWorkspaces(value: unknown): boolean {
  return (
    isPlainRecord(value) &&
    Object.entries(value).every(([id, workspace]) => isId(id) && hasFields(workspace, { directory: isFilledText }))
  );
}

function isDelivery(value: unknown): boolean {
  return hasFields(value, {
    id: isFilledText,
    nodeID: isFilledText,
    artifactID: isFilledText,
    title: isText,
    planVersion: isAmount,
    createdAt: isAmount,
    kind: oneOf(["stage", "final"]),
  });
}

type SummaryCandidate = PlainRecord & { readonly protocolVersion: 1; readonly runs: readonly WorkflowRunSummary[] };

/** Looks at the list only; its entries are checked one by one, with an error of their own. */
function isActivitySummary(value: PlainRecord): value is SummaryCandidate {
  return hasFields(value, { runs: listOf(isPlainRecord, 512) }, { next: textOf(1, 2000) });
}

function isRunSummary(value: unknown): boolean {
  return hasFields(
    value,
    {
      id: isId,
      sessionID: isFilledText,
      directory: isText,
      status: oneOf(WORKFLOW_RUN_STATUSES),
      revision: isCount,
      createdAt: isAmount,
      updatedAt: isAmount,
      pendingDelivery: isFlag,
      reason: textOf(0, 2000),
    },
    { originMessageID: isText },
  );
}

function isSnapshotEventOf(value: PlainRecord, run: WorkflowRun): value is PlainRecord & WorkflowSnapshotEvent {
  return hasFields(
    value,
    {
      runID: (id) => id === run.id,
      revision: (revision) => revision === run.revision,
      planVersion: (version) => version === run.planVersion,
      kind: isText,
      reason: isText,
      createdAt: isAmount,
    },
    { nodeID: isText },
  );
}

function isStreamSignal(
  value: PlainRecord,
): value is PlainRecord & (WorkflowHeartbeatEvent | WorkflowResyncEvent | WorkflowActivityEvent) {
  switch (value["type"]) {
    case "workflow.heartbeat":
      return hasFields(value, { headRevision: isCount });
    case "workflow.resync_required":
      return hasFields(value, { reason: isText });
    case "workflow.activity":
      return hasFields(
        value,
        {
          runID: isText,
          nodeID: isText,
          attemptID: isText,
          text: textOf(0, 2000),
          updatedAt: isAmount,
          version: countOf(1),
        },
        ACTIVITY_OPTIONS,
      );
    default:
      return false;
  }
}

function isArtifact(value: PlainRecord): value is PlainRecord & WorkflowArtifact {
  return hasFields(
    value,
    {
      id: isText,
      runID: isText,
      nodeID: isFilledText,
      format: oneOf(RESULT_FORMATS),
      content: isText,
      createdAt: isAmount,
    },
    { attemptID: isText, metadata: isValidWorkflowArtifactMetadata },
  );
}

export function isValidWorkflowArtifactMetadata(value: unknown): value is WorkflowArtifactMetadata {
  return hasFields(
    value,
    {},
    {
      changedFiles: listOf(textOf(1, 1000), 1000),
      diff: textOf(0, 2_000_000),
      workspaceRevision: textOf(1, 200),
      commit: textOf(1, 200),
      commands: listOf(isValidWorkflowCommandRecord, 200),
      tests: listOf(isValidWorkflowCommandRecord, 200),
      evidence: isEvidence,
    },
  );
}

function isEvidence(value: unknown): boolean {
  return hasFields(
    value,
    {
      source: oneOf(["session-tools"]),
      scope: oneOf(["child-session"]),
      commandsAfterLastEdit: isCount,
      successfulCommandsAfterLastEdit: isCount,
      failedCommands: isCount,
      unresolvedCommands: isCount,
      freshness: oneOf(EVIDENCE_FRESHNESS),
      issues: listOf(textOf(0, 2000), 100),
      truncated: isFlag,
    },
    {
      diffScope: oneOf(["ordered-tool-patches"]),
      diffTruncated: isFlag,
      lastEditAt: isAmount,
      lastCommandAt: isAmount,
    },
  );
}

export function isValidWorkflowCommandRecord(value: unknown): value is WorkflowCommandRecord {
  const isReference = textOf(0, 200);
  return hasFields(
    value,
    { command: textOf(1, 4000) },
    {
      exitCode: countOf(-1, 255),
      status: oneOf(COMMAND_RECORD_STATUSES),
      toolCallID: isReference,
      toolPartID: isReference,
      shellId: isReference,
      completionToolCallID: isReference,
      completionToolPartID: isReference,
      completionObservedAt: isAmount,
      startedAt: isAmount,
      finishedAt: isAmount,
      outputTruncated: isFlag,
      output: textOf(0, 20_000),
      durationMs: isCount,
    },
  );
}

// Canonical forms: known fields only, always in the same order

export function copyWorkflowNodeSpec(spec: WorkflowNodeSpec): WorkflowNodeSpec {
  const common = { id: spec.id, title: spec.title, ...(spec.dependencies && { dependencies: [...spec.dependencies] }) };
  if (spec.kind === "agent") {
    return {
      ...common,
      kind: "agent",
      ...pick(spec, ["profile", "workspaceRef", "purpose"]),
      prompt: spec.prompt,
      ...pick(spec, ["format", "deliver"]),
    };
  }
  const { template } = spec;
  return {
    ...common,
    kind: "expand",
    source: spec.source,
    key: spec.key,
    template: {
      title: template.title,
      prompt: template.prompt,
      ...pick(template, ["format", "profile", "workspaceRef"]),
    },
    ...pick(spec, ["limit", "deliver"]),
  };
}

/** The fields that have a value, in the order given. */
function pick<T extends object, K extends keyof T>(record: T, keys: readonly K[]): Partial<Pick<T, K>> {
  const picked: Partial<Pick<T, K>> = {};
  for (const key of keys) if (record[key] !== undefined) picked[key] = record[key];
  return picked;
}

export function normalizeWorkflowCommand(value: unknown): WorkflowCommand {
  if (!isPlainRecord(value)) throw invalid();
  if (!isCommand(value)) throw invalid("Invalid Workflow command.");
  switch (value.type) {
    case "continue":
      return { type: "continue", ...pick(value, ["timeoutMs"]) };
    case "retry":
      return { type: "retry", nodeID: value.nodeID };
    case "requirements.append":
      return { type: "requirements.append", text: value.text };
    case "plan.revise":
      return {
        type: "plan.revise",
        reason: value.reason,
        ...(value.remove && { remove: [...value.remove] }),
        ...(value.add && { add: value.add.map(copyWorkflowNodeSpec) }),
        ...pick(value, ["requirements"]),
      };
    default:
      return { type: value.type };
  }
}

function isCommand(value: PlainRecord): value is PlainRecord & WorkflowCommand {
  switch (value["type"]) {
    case "pause":
    case "resume":
    case "cancel":
      return true;
    case "continue":
      return hasFields(value, {}, { timeoutMs: isTimeoutMs });
    case "retry":
      return hasFields(value, { nodeID: isId });
    case "requirements.append":
      return hasFields(value, { text: textOf(1, 8000) });
    case "plan.revise":
      return hasFields(
        value,
        { reason: textOf(1, 2000) },
        {
          remove: listOf(isId, WORKFLOW_MAX_NODES),
          add: listOf(isValidWorkflowNodeSpec, WORKFLOW_MAX_NODES),
          requirements: textOf(1, 8000),
        },
      );
    default:
      return false;
  }
}
