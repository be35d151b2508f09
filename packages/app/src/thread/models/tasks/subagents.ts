import type { MessageInfo, MessagePart, ModelRef, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, type PlainRecord } from "@ostrel/protocol/records";
import { fnv1a32 } from "../../../util/hash";
import { firstFilledText, type PartsByMessage, partsOf, toolFields, toolOutputRecord } from "../records";
import { redactAndTruncateText, redactedHead, redactKeyValueSecrets } from "../redaction";
import { normalizeToolName, SUBAGENT_TOOL_NAMES } from "../toolFamilies";
import { buildToolView } from "../toolView";
import { backgroundTaskLaunchFromToolPart } from "./launches";
import type { BackgroundTaskRecord } from "./taskRecord";

/** What cards, lists and panels show of a subagent's tool call. */
export interface SubagentTaskDescriptor {
  readonly part: ToolPart;
  /** With one "@" in front. */
  readonly agent: string;
  readonly label: string;
  readonly status: string;
  /** The session that does the work. */
  readonly sessionId?: string;
  readonly launch?: BackgroundTaskRecord;
  readonly model?: ModelRef;
  /** Of a team's worker. */
  readonly workerDirectory?: string;
}

const AGENT_MAX_CHARS = 599;
const LABEL_MAX_CHARS = 600;
const MODEL_MAX_CHARS = 256;

interface SubagentTaskView {
  readonly agent: string;
  readonly label: string;
  readonly status: string;
  readonly sessionId?: string | undefined;
  readonly workerDirectory?: string | undefined;
  readonly model?: ModelRef | undefined;
}

/** The call as reported, with its secrets. */
function readSubagentTaskView(part: ToolPart, directory?: string): SubagentTaskView | undefined {
  const tool = normalizeToolName(part.tool);
  if (!SUBAGENT_TOOL_NAMES.has(tool)) return undefined;
  if (tool === "task") {
    const view = buildToolView(part, directory);
    return view.kind === "task" ? view : undefined;
  }
  const { input, metadata, title, status, output: rawOutput } = toolFields(part);
  const output = toolOutputRecord(rawOutput);
  const team = readTeamSpawnStatus(part);
  return {
    agent: firstFilledText(input["subagent_type"], input["agent"], input["role"]) ?? "subagent",
    label: firstFilledText(input["description"], input["prompt"], title) ?? (team ? "Delegated task" : "Resumed task"),
    status: team?.status ?? (status.trim() || "pending"),
    sessionId:
      team?.sessionId ??
      firstFilledText(metadata["sessionId"], metadata["sessionID"], output["sessionId"], output["sessionID"]),
    workerDirectory: team?.directory,
    model: taskModelRef(metadata),
  };
}

/** Nothing for other tools. */
export function describeSubagentTask(part: ToolPart, directory?: string): SubagentTaskDescriptor | undefined {
  const view = readSubagentTaskView(part, directory);
  if (!view) return undefined;
  const { metadata, output: rawOutput } = toolFields(part);
  const output = toolOutputRecord(rawOutput);
  const launch = backgroundTaskLaunchFromToolPart(part);
  const sessionId =
    launch?.sessionId ?? firstFilledText(view.sessionId) ?? firstFilledText(output["sessionId"], output["sessionID"]);
  const model = taskModelRef(metadata);
  return {
    part,
    agent: `@${redactAndTruncateText(view.agent.replace(/^@+/, ""), AGENT_MAX_CHARS).text}`,
    label: redactAndTruncateText(view.label, LABEL_MAX_CHARS).text,
    status: view.status,
    ...(sessionId !== undefined && { sessionId }),
    ...(launch && { launch }),
    ...(model && { model }),
    ...(view.workerDirectory !== undefined && { workerDirectory: view.workerDirectory }),
  };
}

function taskModelRef(metadata: PlainRecord): ModelRef | undefined {
  const model = asPlainRecord(metadata["model"]);
  const read = (value: unknown) =>
    isNonBlankText(value)
      ? redactKeyValueSecrets(value.slice(0, 3 * MODEL_MAX_CHARS))
          .trim()
          .slice(0, MODEL_MAX_CHARS)
      : "";
  const providerID = read(model?.["providerID"]);
  const modelID = read(model?.["modelID"]);
  return providerID && modelID ? { providerID, modelID } : undefined;
}

// A team's worker

export interface TeamSpawnStatus {
  readonly role: string;
  readonly status: "running" | "failed" | "interrupted" | "completed";
  readonly sessionId?: string;
  readonly directory?: string;
  readonly activity?: string;
  readonly result?: string;
  readonly error?: string;
}

export function readTeamSpawnStatus(part: ToolPart): TeamSpawnStatus | undefined {
  if (normalizeToolName(part.tool) !== "team_spawn") return undefined;
  const fields = toolFields(part);
  const { input, metadata, title } = fields;
  const output = toolOutputRecord(fields.output);
  const phase = normalizeToolName(metadata["phase"]) || normalizeToolName(output["phase"]);
  const word = normalizeToolName(metadata["status"]) || normalizeToolName(output["status"]);
  const status = teamStatus(fields.status, phase, word);
  const texts = {
    sessionId: firstFilledText(metadata["sessionId"], metadata["sessionID"], output["sessionId"], output["sessionID"]),
    directory: firstFilledText(metadata["directory"], output["directory"]),
    activity: firstFilledText(metadata["lastToolAction"], status === "running" ? title : undefined),
    result: firstFilledText(output["output"], status === "completed" ? fields.output : undefined),
    error: firstFilledText(fields.error, output["error"]),
  };
  return {
    role: firstFilledText(metadata["role"], output["role"], input["role"], input["agent"]) ?? "worker",
    status,
    ...(texts.sessionId !== undefined && { sessionId: texts.sessionId }),
    ...(texts.directory !== undefined && { directory: texts.directory }),
    ...(texts.activity !== undefined && { activity: texts.activity }),
    ...(texts.result !== undefined && { result: texts.result }),
    ...(texts.error !== undefined && { error: texts.error }),
  };
}

function teamStatus(stateStatus: string, phase: string, word: string): TeamSpawnStatus["status"] {
  if (stateStatus === "error" || word === "failed" || word === "error") return "failed";
  if (phase === "terminated" || ["terminated", "interrupted", "killed"].includes(word)) return "interrupted";
  return phase === "done" || phase === "merged" || word === "completed" ? "completed" : "running";
}

// Is it still working?

/** A task that "runs" in a session that was stopped or went idle has been cut off. */
export function settleRunningTaskStatus<T extends { readonly status: string }>(
  task: T,
  childStatusType: string | undefined,
  stopped: boolean,
): T {
  const isOver = task.status === "running" && (stopped || childStatusType === "idle");
  return isOver ? { ...task, status: "interrupted" } : task;
}

/** Whether the turn that made the call is the one under way. */
export function isParentTurnActive(
  parentStatusType: string | undefined,
  owningTurnID: string | undefined,
  latestUserMessageID: string | undefined,
): boolean {
  const isWorking = parentStatusType === "busy" || parentStatusType === "retry";
  return isWorking && owningTurnID !== undefined && owningTurnID === latestUserMessageID;
}

export function isSubagentWorkActive(parentTurnActive: boolean, childBusy: boolean): boolean {
  return parentTurnActive || childBusy;
}

/** The task record to show; without one the tool call speaks for itself. */
export function resolveSubagentTaskRecord(
  registered: BackgroundTaskRecord | undefined,
  launch: BackgroundTaskRecord | undefined,
  parentTurnActive: boolean,
  childBusy: boolean,
): BackgroundTaskRecord | undefined {
  const isActive = isSubagentWorkActive(parentTurnActive, childBusy);
  if (registered && registered.source !== "launch") {
    return registered.status === "running" && !isActive ? undefined : registered;
  }
  return isActive ? (registered ?? launch) : undefined;
}

// Opening one

/** What a request names; `SubagentTarget` of the page's requests is one. */
export interface SubagentTargetRequest {
  readonly requestID: number;
  readonly partID: string;
  readonly messageID?: string;
}

interface ResolvedSubagentTarget extends Omit<SubagentTaskDescriptor, "part" | "launch"> {
  readonly kind: "subagent";
  readonly requestID: number;
  readonly partID: string;
  readonly messageID: string;
}

export type SubagentTargetResolution =
  /** The conversation isn't loaded yet. */
  | { readonly kind: "pending" }
  | { readonly kind: "invalid" }
  | { readonly kind: "resolved"; readonly target: ResolvedSubagentTarget };

export interface SubagentTargetInput<T extends SubagentTargetRequest> {
  readonly directory: string;
  readonly hydrated: boolean;
  readonly messages: readonly MessageInfo[] | undefined;
  readonly partsByMessageID: PartsByMessage | undefined;
  readonly target: T;
}

/** The session that holds the call: the one on show, or that of a subagent which has started another. */
export function sessionOfTarget<Shown extends string | undefined>(
  parts: PartsByMessage | undefined,
  { messageID, partID }: Pick<SubagentTargetRequest, "messageID" | "partID">,
  shownSessionID: Shown,
): string | Shown {
  return partsOf(parts, messageID ?? "").find(({ id }) => id === partID)?.sessionID ?? shownSessionID;
}

/** Looks the tool call up in the conversation, so that the panel shows what really stands there. */
export function resolveSubagentTarget<T extends SubagentTargetRequest>(
  input: SubagentTargetInput<T>,
): SubagentTargetResolution {
  const { directory, hydrated, messages, partsByMessageID, target } = input;
  if (!hydrated) return { kind: "pending" };
  if (!messages || !partsByMessageID) return { kind: "invalid" };
  const candidates = target.messageID ? messages.filter(({ id }) => id === target.messageID) : messages;
  for (const { id: messageID } of candidates) {
    const part = partsOf(partsByMessageID, messageID).find(({ id }) => id === target.partID);
    if (!part) continue;
    const description = part.type === "tool" ? describeSubagentTask(part, directory) : undefined;
    if (!description) return { kind: "invalid" };
    const { part: _part, launch: _launch, ...shown } = description;
    const { requestID, partID } = target;
    return { kind: "resolved", target: { kind: "subagent", requestID, partID, messageID, ...shown } };
  }
  return { kind: "invalid" };
}

/** Like `resolveSubagentTarget`, but a pending answer keeps the request. */
export function resolveSubagentTargetRequest<T extends SubagentTargetRequest>(
  input: SubagentTargetInput<T>,
): Exclude<SubagentTargetResolution, { kind: "pending" }> | { readonly kind: "pending"; readonly target: T } {
  const resolution = resolveSubagentTarget(input);
  return resolution.kind === "pending" ? { kind: "pending", target: input.target } : resolution;
}

/** Changes when one of the targets might resolve to something else. */
export function subagentTargetsFingerprint(input: {
  readonly targets: readonly Pick<SubagentTargetRequest, "partID">[];
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
  readonly hydrated: boolean;
}): string {
  const wanted = new Set(input.targets.map(({ partID }) => partID));
  const tuples = input.messages.flatMap(({ id }) =>
    partsOf(input.partsByMessageID, id)
      .filter((part) => wanted.has(part.id))
      .map((part) => targetTuple(id, part)),
  );
  const text = JSON.stringify([input.hydrated, input.messages.map(({ id }) => id), tuples]);
  return `${text.length}:${fnv1a32(text)}`;
}

function targetTuple(messageID: string, part: MessagePart): unknown[] {
  if (part.type !== "tool") return [part.id, messageID, part.type];
  const { status, input, metadata, title, output } = toolFields(part);
  const { providerID, modelID } = taskModelRef(metadata) ?? {};
  const agents = ["subagent_type", "agent", "role"].map((key) => redactedTextFingerprint(input[key], AGENT_MAX_CHARS));
  const labels = [input["description"], title].map((text) => redactedTextFingerprint(text, LABEL_MAX_CHARS));
  const sessions = [metadata["sessionId"], metadata["sessionID"], providerID, modelID].map((text) =>
    redactedTextFingerprint(text, MODEL_MAX_CHARS),
  );
  const outputText = typeof output === "string" ? output : JSON.stringify(output ?? null);
  const outputSignature = `${outputText.length}:${fnv1a32(outputText)}`;
  return [part.id, messageID, part.tool, status, ...agents, ...labels, ...sessions, outputSignature];
}

/** Length and hash: the text itself never enters a key. */
function redactedTextFingerprint(value: unknown, limit: number): unknown {
  if (value === undefined || value === null) return null;
  if (typeof value !== "string") return typeof value;
  const text = redactedHead(value, limit, redactKeyValueSecrets);
  return [text.length, fnv1a32(text)];
}
