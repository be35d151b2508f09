/**
 * Workflow protocol, version 1. Every record from the engine passes a validator here before other code sees it, and
 * comes out frozen: so stores and views share it without copies, and the same object means the same content. Fields
 * beyond the named ones are kept.
 */
import {
  anyOf,
  type Check,
  type Checked,
  countOf,
  hasFields,
  isAmount,
  isFilledText,
  isFlag,
  isText,
  listOf,
  mapOf,
  oneOf,
  recordOf,
  textOf,
} from "./checks";
import { isValidDelegationMetadata, WORKFLOW_PROFILES } from "./delegation";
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

// Records, the smaller ones first. The type of each follows from the check below it.

const isId = textOf(1, 120);
const isTimeoutMs = (value: unknown): value is number => value === 0 || countOf(100, 86_400_000)(value);

export interface WorkflowUsage extends Checked<typeof isUsage> {}
const isUsage = recordOf({
  cost: isAmount,
  tokens: recordOf({
    input: isAmount,
    output: isAmount,
    reasoning: isAmount,
    cache: recordOf({ read: isAmount, write: isAmount }),
  }),
});

const TEMPLATE_FIELDS = { title: textOf(1, 200), prompt: textOf(1, 32_000) };
const TEMPLATE_OPTIONS = {
  format: oneOf(RESULT_FORMATS),
  profile: oneOf(WORKFLOW_PROFILES),
  /** A key of the run's `workspaces`. */
  workspaceRef: (value: unknown): value is string | null => value === null || isId(value),
};
const SPEC_OPTIONS = {
  /** Nodes that must finish first. */
  dependencies: listOf(isId, WORKFLOW_MAX_NODES),
  deliver: isFlag,
};

export interface WorkflowNodeTemplate extends Checked<typeof isTemplate> {}
const isTemplate = recordOf(TEMPLATE_FIELDS, TEMPLATE_OPTIONS);

export interface WorkflowAgentSpec extends Checked<typeof isAgentSpec> {}
const isAgentSpec = recordOf(
  { id: isId, kind: oneOf(["agent"]), ...TEMPLATE_FIELDS },
  { ...SPEC_OPTIONS, ...TEMPLATE_OPTIONS, purpose: oneOf(["task", "plan"]) },
);

/** The engine makes one child node of the template for each entry of the source's result. */
export interface WorkflowExpandSpec extends Checked<typeof isExpandSpec> {}
const isExpandSpec = recordOf(
  { id: isId, title: textOf(1, 200), kind: oneOf(["expand"]), source: isId, key: textOf(1, 100), template: isTemplate },
  { ...SPEC_OPTIONS, limit: countOf(1, WORKFLOW_MAX_NODES) },
);

export type WorkflowNodeSpec = WorkflowAgentSpec | WorkflowExpandSpec;
export const isValidWorkflowNodeSpec: Check<WorkflowNodeSpec> = anyOf(isAgentSpec, isExpandSpec);

export interface WorkflowPlan extends Checked<typeof isValidWorkflowPlan> {}
export const isValidWorkflowPlan = recordOf(
  { nodes: listOf(isValidWorkflowNodeSpec, WORKFLOW_MAX_NODES) },
  {
    concurrency: countOf(1, WORKFLOW_MAX_CONCURRENCY),
    maxNodes: countOf(1, WORKFLOW_MAX_NODES),
    maxAgents: countOf(1, WORKFLOW_MAX_AGENTS),
    maxAttempts: countOf(1, 5),
    maxReplans: countOf(0, 20),
    /** 0: no limit. */
    timeoutMs: isTimeoutMs,
  },
);

const ACTIVITY_OPTIONS = {
  phase: oneOf(ACTIVITY_PHASES),
  lastActivityAt: isAmount,
  retryAt: isAmount,
  warning: textOf(0, 2000),
  stalled: isFlag,
};

export interface WorkflowNodeActivity extends Checked<typeof isNodeActivity> {}
const isNodeActivity = recordOf(
  { text: isText, updatedAt: isAmount },
  {
    attemptID: isText,
    /** Missing counts as 0. */
    version: isAmount,
    ...ACTIVITY_OPTIONS,
  },
);

export interface WorkflowAttempt extends Checked<typeof isAttempt> {}
const isAttempt = recordOf(
  {
    id: isFilledText,
    number: isAmount,
    status: oneOf(WORKFLOW_ATTEMPT_STATUSES),
    startedAt: isAmount,
    requirementsVersion: isAmount,
  },
  {
    finishedAt: isAmount,
    /** The session in which the agent ran. */
    childSessionID: isText,
    artifactID: isText,
    error: isText,
    usage: isUsage,
    delegation: isValidDelegationMetadata,
    retryable: isFlag,
  },
);

export interface WorkflowNode extends Checked<typeof isNode> {}
const isNode = recordOf(
  {
    id: isFilledText,
    spec: isValidWorkflowNodeSpec,
    status: oneOf(WORKFLOW_NODE_STATUSES),
    planVersion: isAmount,
    /** Oldest first; the last one is the current attempt. */
    attempts: listOf<WorkflowAttempt>(isAttempt),
  },
  {
    artifactID: isText,
    error: isText,
    parentID: isText,
    /** The node that this one replaces. */
    supersedes: isText,
    workspace: oneOf(["shared", "isolated"]),
    children: listOf(isId, WORKFLOW_MAX_NODES),
    activity: isNodeActivity,
  },
);

/** A result handed back to the session. */
export interface WorkflowDelivery extends Checked<typeof isDelivery> {}
const isDelivery = recordOf({
  id: isFilledText,
  nodeID: isFilledText,
  artifactID: isFilledText,
  title: isText,
  planVersion: isAmount,
  createdAt: isAmount,
  kind: oneOf(["stage", "final"]),
});

export interface WorkflowRun extends Checked<typeof isRun> {}
const isRun = recordOf(
  {
    protocolVersion: oneOf([1]),
    id: isFilledText,
    sessionID: isFilledText,
    directory: isFilledText,
    title: isText,
    /** Every change of the run gives a higher one. */
    revision: isCount,
    planVersion: isCount,
    status: oneOf(WORKFLOW_RUN_STATUSES),
    plan: isValidWorkflowPlan,
    nodes: listOf<WorkflowNode>(isNode, WORKFLOW_MAX_NODES),
    deliveries: listOf<WorkflowDelivery>(isDelivery),
    requirements: listOf(isText),
    requirementsVersion: isAmount,
    createdAt: isAmount,
    updatedAt: isAmount,
    /** Why the run has its status; may be empty. */
    reason: isText,
  },
  {
    /** How often the engine has made a new plan by itself, if it is a number: the protocol doesn't fix its form. */
    replans: () => true,
    workspaces: mapOf(isId, recordOf({ directory: isFilledText })),
    deadline: isAmount,
    /** The message that started the run. */
    originMessageID: isText,
    usage: isUsage,
  },
);

export interface WorkflowResultEvidence extends Checked<typeof isEvidence> {}
const isEvidence = recordOf(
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

const isReference = textOf(0, 200);

export interface WorkflowCommandRecord extends Checked<typeof isValidWorkflowCommandRecord> {}
export const isValidWorkflowCommandRecord = recordOf(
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

/** What a node did, as far as its session's tools show it. */
export interface WorkflowArtifactMetadata extends Checked<typeof isValidWorkflowArtifactMetadata> {}
export const isValidWorkflowArtifactMetadata = recordOf(
  {},
  {
    changedFiles: listOf(textOf(1, 1000), 1000),
    diff: textOf(0, 2_000_000),
    workspaceRevision: textOf(1, 200),
    commit: textOf(1, 200),
    commands: listOf<WorkflowCommandRecord>(isValidWorkflowCommandRecord, 200),
    tests: listOf<WorkflowCommandRecord>(isValidWorkflowCommandRecord, 200),
    evidence: isEvidence,
  },
);

export interface WorkflowArtifact extends Checked<typeof isArtifact> {}
const isArtifact = recordOf(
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

export interface WorkflowRunSummary extends Checked<typeof isRunSummary> {}
const isRunSummary = recordOf(
  {
    id: isId,
    sessionID: isFilledText,
    directory: isText,
    status: oneOf(WORKFLOW_RUN_STATUSES),
    revision: isCount,
    createdAt: isAmount,
    updatedAt: isAmount,
    /** Results still wait for their delivery to the session. */
    pendingDelivery: isFlag,
    reason: textOf(0, 2000),
  },
  { originMessageID: isText },
);

export interface WorkflowActivitySummary {
  readonly protocolVersion: 1;
  readonly runs: readonly WorkflowRunSummary[];
  /** Cursor of the next page; missing on the last one. */
  readonly next?: string;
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

export interface WorkflowHeartbeatEvent extends Checked<typeof isHeartbeat> {}
const isHeartbeat = recordOf({
  protocolVersion: oneOf([1]),
  type: oneOf(["workflow.heartbeat"]),
  headRevision: isCount,
});

export interface WorkflowResyncEvent extends Checked<typeof isResync> {}
const isResync = recordOf({
  protocolVersion: oneOf([1]),
  type: oneOf(["workflow.resync_required"]),
  reason: isText,
});

export interface WorkflowActivityEvent extends Checked<typeof isActivityEvent> {}
const isActivityEvent = recordOf(
  {
    protocolVersion: oneOf([1]),
    type: oneOf(["workflow.activity"]),
    runID: isText,
    nodeID: isText,
    attemptID: isText,
    text: textOf(0, 2000),
    updatedAt: isAmount,
    version: countOf(1),
  },
  ACTIVITY_OPTIONS,
);

/** An event with a `snapshot` is a snapshot event; the others have a `type`. */
export type WorkflowStreamEvent =
  | WorkflowSnapshotEvent
  | WorkflowHeartbeatEvent
  | WorkflowResyncEvent
  | WorkflowActivityEvent;

export type WorkflowCommand = Checked<typeof isCommand>;
const isCommand = anyOf(
  recordOf({ type: oneOf(["pause", "resume", "cancel"]) }),
  recordOf({ type: oneOf(["continue"]) }, { timeoutMs: isTimeoutMs }),
  recordOf({ type: oneOf(["retry"]), nodeID: isId }),
  recordOf({ type: oneOf(["requirements.append"]), text: textOf(1, 8000) }),
  recordOf(
    { type: oneOf(["plan.revise"]), reason: textOf(1, 2000) },
    {
      remove: listOf(isId, WORKFLOW_MAX_NODES),
      add: listOf(isValidWorkflowNodeSpec, WORKFLOW_MAX_NODES),
      requirements: textOf(1, 8000),
    },
  ),
);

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
  if (!isRun(record) || !hasValidIds(record.nodes)) throw invalid();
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
  if (!isHeartbeat(record) && !isResync(record) && !isActivityEvent(record)) throw invalid();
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

/** Each node has the id of its spec, and no two have the same one. */
function hasValidIds(nodes: readonly WorkflowNode[]): boolean {
  return nodes.every(({ id, spec }) => id === spec.id) && new Set(nodes.map(({ id }) => id)).size === nodes.length;
}

type SummaryCandidate = PlainRecord & { readonly protocolVersion: 1; readonly runs: readonly WorkflowRunSummary[] };

/** Looks at the list only; its entries are checked one by one, with an error of their own. */
function isActivitySummary(value: PlainRecord): value is SummaryCandidate {
  return hasFields(value, { runs: listOf(isPlainRecord, 512) }, { next: textOf(1, 2000) });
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
