import type { MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../../i18n/catalogue";
import { translate } from "../../../i18n/translate";
import { fnv1a32 } from "../../../util/hash";
import { toolFields, toolOutputRecord } from "../records";
import { redactKeyValueSecrets } from "../redaction";
import { isWorkflowPart, workflowRunOfToolPart } from "./workflowOwners";

/** The agent's calls to its workflows in words, and as lines in which repeated ones fold together. */

export function messagePartKey(part: Pick<MessagePart, "messageID" | "id">): string {
  return `${part.messageID}\0${part.id}`;
}

const INVISIBLE = /[\p{Cc}\p{Cf}]/u;

function boundedIdentifier(value: unknown): string | undefined {
  return isNonBlankText(value) && value.length <= 256 && !INVISIBLE.test(value) ? value : undefined;
}

/** A name from the engine that may stand in a line. */
export function displayLabel(value: unknown): string | undefined {
  if (!isNonBlankText(value) || value.length > 2000 || INVISIBLE.test(value)) return undefined;
  return redactKeyValueSecrets(value).trim().slice(0, 160);
}

interface WorkflowActivityPresentation {
  readonly kind: "operation" | "artifact" | "inbox" | "node" | "requirement" | "status";
  readonly title: string;
  readonly detail?: string;
  /** Which run, result or list the call looked at: equal ones fold together. */
  readonly identity?: string;
  /** The output really is the result that was asked for. */
  readonly confirmed?: boolean;
}

const CONTROL_KEYS: ReadonlyMap<unknown, MessageKey> = new Map([
  ["plan.revise", "wb.activity.revise"],
  ["requirements.append", "wb.activity.append"],
  ["pause", "wb.activity.pause"],
  ["resume", "wb.activity.resume"],
  ["cancel", "wb.activity.cancel"],
  ["retry", "wb.activity.retry"],
  ["continue", "wb.activity.continue"],
]);

/** What a call does or asks for, in the language of the page. */
export function describeWorkflowCall(part: ToolPart): WorkflowActivityPresentation {
  const { input, output: rawOutput } = toolFields(part);
  const output = toolOutputRecord(rawOutput);
  const operation = (key: MessageKey): WorkflowActivityPresentation => ({ kind: "operation", title: translate(key) });
  switch (part.tool) {
    case "workflow_start":
      return operation("wb.activity.start");
    case "workflow_control":
      return operation(CONTROL_KEYS.get(input["type"]) ?? "wb.activity.change");
    case "workflow_message":
      return operation("wb.activity.message");
    case "workflow_report":
      return operation("wb.activity.report");
    default:
      return describeQuery(input, output, workflowRunOfToolPart(part)?.runID) ?? operation("wb.activity.details");
  }
}

const QUERY_FIELDS: ReadonlySet<string> = new Set([
  "runID",
  "nodeOffset",
  "artifactID",
  "nodeID",
  "requirementVersion",
  "messages",
  "messageID",
  "after",
]);

/** Nothing when the call asks for several things, or for something new. */
function describeQuery(
  input: PlainRecord,
  output: PlainRecord,
  runID: string | undefined,
): WorkflowActivityPresentation | undefined {
  const artifactID = boundedIdentifier(input["artifactID"]);
  const nodeID = boundedIdentifier(input["nodeID"]);
  const version = readWholeNumber(input["requirementVersion"], 1);
  if ([artifactID, nodeID, version].filter((each) => each !== undefined).length > 1) return undefined;
  if (artifactID) return describeArtifactRead(artifactID, output, runID);
  const messageID = boundedIdentifier(input["messageID"]);
  if (input["messages"] === true || messageID) {
    return { kind: "inbox", title: translate("wb.activity.messages"), ...detailOf(displayLabel(messageID)) };
  }
  if (nodeID) {
    const spec = asPlainRecord(asPlainRecord(output["node"])?.["spec"]);
    const detail = displayLabel(spec?.["title"]) ?? displayLabel(nodeID);
    return { kind: "node", title: translate("wb.activity.node"), ...detailOf(detail) };
  }
  if (version !== undefined) {
    const detail = translate("wb.activity.version", { count: version });
    return { kind: "requirement", title: translate("wb.activity.requirement"), detail };
  }
  if (Object.keys(input).some((key) => !QUERY_FIELDS.has(key))) return undefined;
  const count = readWholeNumber(input["nodeOffset"], 0) ?? 0;
  return {
    kind: "status",
    title: translate(runID ? "wb.activity.status" : "wb.activity.list"),
    detail: translate(runID ? "wb.activity.nodeOffset" : "wb.activity.listOffset", { count }),
    identity: JSON.stringify([runID ?? "session-list"]),
  };
}

function detailOf(detail: string | undefined) {
  return detail === undefined ? {} : { detail };
}

function readWholeNumber(value: unknown, min: number): number | undefined {
  return Number.isSafeInteger(value) && Number(value) >= min ? Number(value) : undefined;
}

function describeArtifactRead(
  artifactID: string,
  output: PlainRecord,
  runID: string | undefined,
): WorkflowActivityPresentation {
  const artifact = asPlainRecord(output["artifact"]) ?? output;
  const isAskedFor = artifact["id"] === artifactID && artifact["runID"] === runID;
  const confirmed = runID !== undefined && isAskedFor && typeof artifact["content"] === "string";
  const name = confirmed ? findNodeName(output, artifact["nodeID"]) : undefined;
  return {
    kind: "artifact",
    title: name ? translate("wb.activity.readNamed", { name }) : translate("wb.activity.read"),
    ...detailOf(displayLabel(artifactID)),
    identity: JSON.stringify([runID, artifactID]),
    confirmed,
  };
}

function findNodeName(output: PlainRecord, nodeID: unknown): string | undefined {
  const nodes = asPlainRecord(output["workflow"])?.["nodes"];
  const node = Array.isArray(nodes) ? nodes.filter(isPlainRecord).find(({ id }) => id === nodeID) : undefined;
  return displayLabel(node?.["title"]) ?? displayLabel(asPlainRecord(node?.["spec"])?.["title"]);
}

type WorkflowActivityOutcome = "attention" | "done" | "running" | "pending";

export interface WorkflowActivityEntry {
  readonly key: string;
  readonly part: ToolPart;
  readonly outcome: WorkflowActivityOutcome;
  readonly fingerprint: string;
  /** Its place among all calls of the conversation. */
  readonly encounterOrder?: number;
}

const SHORT_KEYS: ReadonlyMap<string, MessageKey> = new Map([
  ["workflow_start", "wb.activity.shortStart"],
  ["workflow_status", "wb.activity.shortStatus"],
  ["workflow_control", "wb.activity.shortChange"],
  ["workflow_message", "wb.activity.shortMessage"],
  ["workflow_report", "wb.activity.shortReport"],
]);

/** What kind of call it is, in a word or two. */
export function workflowCallName({ tool }: ToolPart): string {
  return translate(SHORT_KEYS.get(tool) ?? "wb.activity.shortStatus");
}

export function workflowActivityEntry(part: MessagePart): WorkflowActivityEntry | undefined {
  if (!isWorkflowPart(part)) return undefined;
  const state: PlainRecord = asPlainRecord(part.state) ?? {};
  const output = toolOutputRecord(toolFields(part).output);
  const outcome = readOutcome(state, output);
  const values = [state["input"], state["output"], state["error"], state["metadata"]].map(valueFingerprint);
  return {
    key: messagePartKey(part),
    part,
    outcome,
    fingerprint: [part.tool, outcome, ...values].join(":"),
  };
}

function readOutcome(state: PlainRecord, output: PlainRecord): WorkflowActivityOutcome {
  const isRefused = output["applied"] === false || output["ok"] === false;
  const isMissing = asPlainRecord(output["query"])?.["found"] === false;
  if (state["status"] === "error" || state["error"] || isRefused || isMissing) return "attention";
  if (state["status"] === "completed") return "done";
  return state["status"] === "running" ? "running" : "pending";
}

export interface WorkflowActivityRow {
  readonly key: string;
  readonly title: string;
  readonly detail?: string;
  readonly kind: WorkflowActivityPresentation["kind"];
  readonly outcome: WorkflowActivityOutcome;
  readonly entries: readonly WorkflowActivityEntry[];
}

const OUTCOME_KEYS = {
  attention: "wb.incomplete",
  done: "wb.activity.done",
  running: "wb.activity.running",
  pending: "wb.activity.pending",
} as const satisfies Record<WorkflowActivityOutcome, MessageKey>;

/** Repeated looks at the same thing as one row; what needs attention first, then the newest. */
export function summarizeWorkflowActivityRows(entries: readonly WorkflowActivityEntry[]): {
  readonly summary: string;
  readonly rows: readonly WorkflowActivityRow[];
} {
  const rows = new Map<string, WorkflowActivityRow & { readonly entries: WorkflowActivityEntry[] }>();
  const readResults = new Set<string>();
  let statusCount = 0;
  for (const entry of entries) {
    const { part, outcome } = entry;
    const { kind, identity, confirmed, title, detail } = describeWorkflowCall(part);
    const isRead = kind === "artifact" && confirmed === true;
    const folds = outcome === "done" && identity !== undefined && (kind === "status" || isRead);
    if (folds && isRead) readResults.add(identity);
    if (outcome === "done" && kind === "status") statusCount += 1;
    const key = folds ? JSON.stringify([kind, identity]) : entry.key;
    const row = rows.get(key);
    if (row) row.entries.push(entry);
    else rows.set(key, { key, title, kind, outcome, entries: [entry], ...detailOf(detail) });
  }
  const counts = [
    ...(readResults.size > 0 ? [translate("wb.activity.readCount", { count: readResults.size })] : []),
    ...(statusCount > 0 ? [translate("wb.activity.statusCount", { count: statusCount })] : []),
  ];
  const start = entries.find(({ part }) => part.tool === "workflow_start");
  const started = start ? `${describeWorkflowCall(start.part).title} · ${translate(OUTCOME_KEYS[start.outcome])}` : "";
  const all = [...rows.values()];
  return {
    summary: counts.length > 0 ? counts.join(" · ") : started,
    rows: [
      ...all.filter(({ outcome }) => outcome === "attention"),
      ...all.filter(({ outcome }) => outcome !== "attention").reverse(),
    ],
  };
}

/** Length and hash of a text, or of a value's JSON text. */
function valueFingerprint(value: unknown): string {
  const text = typeof value === "string" ? value : (JSON.stringify(value) ?? "");
  return `${text.length}:${fnv1a32(text)}`;
}
