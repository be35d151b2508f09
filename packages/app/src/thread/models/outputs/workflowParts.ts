import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../../i18n/catalogue";
import { translate } from "../../../i18n/translate";
import { fnv1a32 } from "../../../util/hash";
import {
  isCompactionSummaryMessage,
  isOwnPart,
  type PartsByMessage,
  partsOf,
  toolFields,
  toolOutputRecord,
} from "../records";
import { redactKeyValueSecrets } from "../redaction";
import { WORKFLOW_TOOL_NAMES } from "../toolFamilies";
import { latestSessionWorkflowRuns } from "./workflowRuns";

/**
 * The agent drives workflow runs by many small calls. Here they are gathered: each run's activity stands in the row that
 * started it, repeated calls fold together, and the calls themselves are left out.
 */

// Small readers

export function messagePartKey(part: Pick<MessagePart, "messageID" | "id">): string {
  return `${part.messageID}\0${part.id}`;
}

/** Length and hash of a text, or of a value's JSON text. */
function valueFingerprint(value: unknown): string {
  const text = typeof value === "string" ? value : (JSON.stringify(value) ?? "");
  return `${text.length}:${fnv1a32(text)}`;
}

const INVISIBLE = /[\p{Cc}\p{Cf}]/u;

function boundedIdentifier(value: unknown): string | undefined {
  return isNonBlankText(value) && value.length <= 256 && !INVISIBLE.test(value) ? value : undefined;
}

/** A name from the engine that may stand in a line. */
function displayLabel(value: unknown): string | undefined {
  if (!isNonBlankText(value) || value.length > 2000 || INVISIBLE.test(value)) return undefined;
  return redactKeyValueSecrets(value).trim().slice(0, 160);
}

// Whose call is it?

export interface WorkflowRunReference {
  readonly runID: string;
  readonly tool: string;
  readonly source: "metadata" | "input" | "output";
}

function isWorkflowPart(part: MessagePart): part is ToolPart {
  return part.type === "tool" && WORKFLOW_TOOL_NAMES.has(part.tool);
}

export function workflowRunOfToolPart(part: MessagePart): WorkflowRunReference | undefined {
  if (!isWorkflowPart(part)) return undefined;
  const { tool } = part;
  const { metadata, input, output } = toolFields(part);
  if (isNonBlankText(metadata["workflowID"])) return { runID: metadata["workflowID"], tool, source: "metadata" };
  if (tool !== "workflow_start" && isNonBlankText(input["runID"]))
    return { runID: input["runID"], tool, source: "input" };
  const { runID } = toolOutputRecord(output);
  return isNonBlankText(runID) ? { runID, tool, source: "output" } : undefined;
}

/** A run as far as the conversation reads it. */
interface ConversationRun {
  readonly id: string;
  readonly directory: string;
  readonly sessionID: string;
  readonly revision: number;
  readonly createdAt: number;
  readonly title?: string;
}

interface WorkflowRunOwner {
  readonly runID: string;
  /** The answer that started the run. */
  readonly messageID: string;
  readonly partID: string;
  /** The message that it answers. */
  readonly userMessageID?: string;
  readonly source: "metadata" | "output";
}

export interface WorkflowRunAssociation {
  readonly byRunID: ReadonlyMap<string, WorkflowRunOwner>;
  readonly byMessageID: ReadonlyMap<string, readonly string[]>;
  /** Runs of the session that no message has started. */
  readonly unattachedRunIDs: readonly string[];
}

interface WorkflowConversation {
  readonly directory: string;
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly runs: readonly ConversationRun[];
}

/** Which message has started which run. */
export function associateWorkflowRuns(conversation: WorkflowConversation): WorkflowRunAssociation {
  const { directory, sessionID, messages } = conversation;
  const runs = latestSessionWorkflowRuns(conversation.runs, directory, sessionID);
  if (runs.length === 0) return { byRunID: new Map(), byMessageID: new Map(), unattachedRunIDs: [] };
  const runIDs = new Set(runs.map(({ id }) => id));
  const owners = new Map<string, WorkflowRunOwner>();
  const userIDs = new Set(
    messages.filter((each) => each.role === "user" && each.sessionID === sessionID).map(({ id }) => id),
  );
  for (const { message, part } of answerParts(conversation)) {
    const reference = workflowRunOfToolPart(part);
    if (reference?.tool !== "workflow_start" || reference.source === "input" || !runIDs.has(reference.runID)) continue;
    const { runID, source } = reference;
    const known = owners.get(runID);
    if (known && !(known.source === "output" && source === "metadata")) continue;
    const { parentID } = message;
    const isAnswer = parentID !== undefined && userIDs.has(parentID);
    const owner = { runID, messageID: message.id, partID: part.id, source };
    owners.set(runID, { ...owner, ...(isAnswer && { userMessageID: parentID }) });
  }
  const byRunID = new Map<string, WorkflowRunOwner>();
  const byMessageID = new Map<string, string[]>();
  for (const { id } of runs) {
    const owner = owners.get(id);
    if (!owner) continue;
    byRunID.set(id, owner);
    byMessageID.set(owner.messageID, [...(byMessageID.get(owner.messageID) ?? []), id]);
  }
  return { byRunID, byMessageID, unattachedRunIDs: runs.map(({ id }) => id).filter((id) => !byRunID.has(id)) };
}

function* answerParts({ sessionID, messages, parts }: WorkflowConversation) {
  for (const message of messages) {
    if (message.role !== "assistant" || message.sessionID !== sessionID || isCompactionSummaryMessage(message))
      continue;
    for (const part of partsOf(parts, message.id)) if (isOwnPart(part, message)) yield { message, part };
  }
}

// What a call does, in words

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

function describeWorkflowToolCall(part: ToolPart, output: PlainRecord): WorkflowActivityPresentation {
  const { input } = toolFields(part);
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

// Entries and rows

type WorkflowActivityOutcome = "attention" | "done" | "running" | "pending";

export interface WorkflowActivityEntry {
  readonly key: string;
  readonly part: ToolPart;
  readonly outcome: WorkflowActivityOutcome;
  /** In the language of the moment it is read; so is the presentation. */
  readonly label: string;
  readonly presentation: WorkflowActivityPresentation;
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

export function workflowActivityEntry(part: MessagePart): WorkflowActivityEntry | undefined {
  return isWorkflowPart(part) ? createEntry(part) : undefined;
}

function createEntry(part: ToolPart, encounterOrder?: number): WorkflowActivityEntry {
  const state: PlainRecord = asPlainRecord(part.state) ?? {};
  const output = toolOutputRecord(toolFields(part).output);
  const outcome = readOutcome(state, output);
  const values = [state["input"], state["output"], state["error"], state["metadata"]].map(valueFingerprint);
  return {
    key: messagePartKey(part),
    part,
    outcome,
    get label() {
      return translate(SHORT_KEYS.get(part.tool) ?? "wb.activity.shortStatus");
    },
    get presentation() {
      return describeWorkflowToolCall(part, output);
    },
    fingerprint: [part.tool, outcome, ...values].join(":"),
    ...(encounterOrder !== undefined && { encounterOrder }),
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
    const { presentation, outcome } = entry;
    const { kind, identity, confirmed, title, detail } = presentation;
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
  const started = start ? `${start.presentation.title} · ${translate(OUTCOME_KEYS[start.outcome])}` : "";
  const all = [...rows.values()];
  return {
    summary: counts.length > 0 ? counts.join(" · ") : started,
    rows: [
      ...all.filter(({ outcome }) => outcome === "attention"),
      ...all.filter(({ outcome }) => outcome !== "attention").reverse(),
    ],
  };
}

// In the rows of the conversation

export interface WorkflowActivityRunGroup {
  readonly key: string;
  /** Missing for calls that name no run. */
  readonly runID?: string;
  readonly title?: string;
  readonly entries: readonly WorkflowActivityEntry[];
  readonly fingerprint: string;
}

export interface RowWorkflowActivity {
  readonly groups: readonly WorkflowActivityRunGroup[];
  /** Parts that the row leaves out, since they are shown in a group. */
  readonly hiddenPartKeys: ReadonlySet<string>;
  readonly fingerprint: string;
}

interface WorkflowActivityInput extends WorkflowConversation {
  readonly owners: WorkflowRunAssociation;
  /** The row that shows each message. */
  readonly rowByMessageID: ReadonlyMap<string, string>;
  readonly entryForPart?: (part: MessagePart) => WorkflowActivityEntry | undefined;
}

interface OpenGroup {
  readonly key: string;
  readonly runID: string | undefined;
  readonly title: string | undefined;
  readonly entries: Map<string, WorkflowActivityEntry>;
}

interface OpenRow {
  readonly groups: OpenGroup[];
  readonly hiddenPartKeys: Set<string>;
}

/** A run that goes on in later turns stays in the row where it began. */
function groupWorkflowActivityByRow(input: WorkflowActivityInput): ReadonlyMap<string, RowWorkflowActivity> {
  const { directory, sessionID, messages, parts, owners, rowByMessageID, entryForPart = workflowActivityEntry } = input;
  const ownRuns = input.runs.filter((run) => run.directory === directory && run.sessionID === sessionID);
  const runs = new Map(ownRuns.map((run) => [run.id, run]));
  const syntheticUserIDs = new Set(
    messages.filter((message) => message.sessionID === sessionID && isSynthetic(message, parts)).map(({ id }) => id),
  );
  const rows = new Map<string, OpenRow>();
  const groups = new Map<string, OpenGroup>();
  const openRow = (id: string) => {
    const row = rows.get(id) ?? { groups: [], hiddenPartKeys: new Set() };
    rows.set(id, row);
    return row;
  };
  let encounterOrder = 0;
  for (const { message, part } of answerParts(input)) {
    const ownRow = rowByMessageID.get(message.id);
    const entry = ownRow === undefined ? undefined : entryForPart(part);
    if (ownRow === undefined || !entry) continue;
    const order = encounterOrder;
    encounterOrder += 1;
    const runID = workflowRunOfToolPart(part)?.runID;
    const run = runID === undefined ? undefined : runs.get(runID);
    if (runID !== undefined && !run) continue;
    const owner = runID === undefined ? undefined : owners.byRunID.get(runID);
    const { parentID = "" } = message;
    const userID = owner?.userMessageID && syntheticUserIDs.has(parentID) ? owner.userMessageID : parentID;
    const key = `${runID ?? "session"}\0${userID}`;
    let group = groups.get(key);
    if (!group) {
      const ownerRow = owner?.userMessageID === userID ? rowByMessageID.get(owner.messageID) : undefined;
      group = { key, runID, title: displayLabel(run?.title), entries: new Map() };
      groups.set(key, group);
      openRow(ownerRow ?? ownRow).groups.push(group);
    }
    if (!group.entries.has(entry.key)) group.entries.set(entry.key, withEncounterOrder(entry, order));
    openRow(ownRow).hiddenPartKeys.add(messagePartKey(part));
  }
  return new Map([...rows].map(([id, row]) => [id, closeRow(row)]));
}

/** Inherits from the entry: a plain copy would keep label and presentation in the current language. */
function withEncounterOrder(entry: WorkflowActivityEntry, encounterOrder: number): WorkflowActivityEntry {
  return Object.create(entry, { encounterOrder: { value: encounterOrder, enumerable: true } });
}

function isSynthetic(message: MessageInfo, parts: PartsByMessage): boolean {
  const ownParts = partsOf(parts, message.id);
  return (
    message.role === "user" && ownParts.length > 0 && ownParts.every((part) => part.type === "text" && part.synthetic)
  );
}

function closeRow({ groups, hiddenPartKeys }: OpenRow): RowWorkflowActivity {
  const closed = groups.map(({ key, runID, title, entries }): WorkflowActivityRunGroup => {
    const list = [...entries.values()];
    const tokens = list.map((entry) => [entry.encounterOrder, entry.key, entry.fingerprint].join(":"));
    const fingerprint = JSON.stringify([title, tokens]);
    return { key, entries: list, fingerprint, ...(runID !== undefined && { runID }), ...(title && { title }) };
  });
  const fingerprint = JSON.stringify([[...hiddenPartKeys], closed.map((group) => [group.key, group.fingerprint])]);
  return { groups: closed, hiddenPartKeys, fingerprint };
}

export interface CachedWorkflowActivityInput extends Omit<WorkflowActivityInput, "entryForPart"> {
  readonly contentEpoch: string;
  messageRevision(messageID: string): string | number;
}

/** The same, but reads again only the parts of messages that have changed. */
export function createWorkflowActivityGrouper(): (
  input: CachedWorkflowActivityInput,
) => ReadonlyMap<string, RowWorkflowActivity> {
  const cached = new WeakMap<MessagePart, { readonly revision: string; readonly entry: WorkflowActivityEntry }>();
  return (input) =>
    groupWorkflowActivityByRow({
      ...input,
      entryForPart(part) {
        if (!isWorkflowPart(part)) return undefined;
        const revision = `${input.contentEpoch}:${input.messageRevision(part.messageID)}`;
        const known = cached.get(part);
        if (known?.revision === revision) return known.entry;
        const entry = createEntry(part);
        cached.set(part, { revision, entry });
        return entry;
      },
    });
}

/** The entries of several groups in the order in which the agent made the calls. */
export function orderWorkflowActivityEntries(
  groups: readonly WorkflowActivityRunGroup[],
): { readonly entry: WorkflowActivityEntry; readonly runID: string | undefined }[] {
  return groups
    .flatMap(({ entries, runID }) => entries.map((entry) => ({ entry, runID })))
    .map((item, index) => ({ item, order: item.entry.encounterOrder ?? index }))
    .sort((a, b) => a.order - b.order)
    .map(({ item }) => item);
}
