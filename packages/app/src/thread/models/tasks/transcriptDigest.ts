import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { toolCallKey, uniqueItemId } from "../../../util/ids";
import { textField, toolFields } from "../records";
import { createRedactionBudget, formatRedactedInput, type RedactionBudget } from "../redactedInput";
import { redactAndTruncateText, truncateWithMarker } from "../redaction";
import type { BackgroundTaskRecord } from "./taskRecord";

/** A subagent's work, short enough for a card: its last steps and its answer, without secrets. */
export interface TranscriptEntry {
  readonly info: MessageInfo;
  readonly parts: readonly MessagePart[];
}

const ITEM_STATUSES = [
  "pending",
  "running",
  "completed",
  "error",
  "warning",
  "unknown",
  "killed",
  "interrupted",
  "waiting-approval",
] as const;
type ProcessItemStatus = (typeof ITEM_STATUSES)[number];

interface ResultExcerpt {
  readonly resultKind: "output" | "error" | "pending";
  readonly resultText?: string;
  readonly resultTruncated: boolean;
}

type ProcessItem = ProcessTextItem | ProcessToolItem;

export interface ProcessTextItem {
  readonly kind: "text";
  readonly id: string;
  readonly text: string;
  readonly truncated: boolean;
}

export interface ProcessToolItem extends ResultExcerpt {
  readonly kind: "tool";
  readonly id: string;
  readonly messageID: string;
  readonly callID: string;
  readonly tool: string;
  readonly title: string;
  readonly status: ProcessItemStatus;
  readonly durationMs?: number;
  readonly inputText: string;
  readonly inputTruncated: boolean;
}

function normalizeProcessItemStatus(status: unknown): ProcessItemStatus {
  return status === "failed" ? "error" : (ITEM_STATUSES.find((known) => known === status) ?? "pending");
}

/** `live`: the session is still at work. */
function resolveProcessItemStatus(
  status: ProcessItemStatus,
  awaitingApproval: boolean,
  live: boolean,
): ProcessItemStatus {
  if (status !== "pending" && status !== "running") return status;
  if (awaitingApproval) return "waiting-approval";
  return live ? status : "interrupted";
}

// The steps

const MAX_VISITS = 4096;
const MAX_ITEMS = 40;
const NO_APPROVALS: ReadonlySet<string> = new Set();

interface CollectedItem {
  readonly item: ProcessItem;
  readonly messageIndex: number;
  readonly partIndex: number;
  readonly messageID: string;
}

interface Position {
  readonly part: MessagePart;
  readonly messageIndex: number;
  readonly partIndex: number;
  readonly messageID: string;
}

/** The last steps, of one turn if it is given. `approvalKeys` name the calls that wait for the user. */
function collectProcessItems(
  entries: readonly TranscriptEntry[],
  approvalKeys: ReadonlySet<string>,
  live: boolean,
  turnID?: string,
): CollectedItem[] {
  const budget = createRedactionBudget();
  const usedIds = new Map<string, number>();
  return listPositions(entries, turnID)
    .map((position) => {
      const { part, partIndex, messageID } = position;
      return { position, id: uniqueItemId(part.id.trim() || `${messageID}:part_${partIndex}`, usedIds) };
    })
    .slice(-MAX_ITEMS)
    .flatMap(({ position, id }): CollectedItem[] => {
      const { part, ...place } = position;
      if (part.type === "tool") return [{ item: toolItem(part, id, approvalKeys, live, budget), ...place }];
      if (part.type !== "text" || typeof part.text !== "string") return [];
      return [{ item: { kind: "text", id, ...redactAndTruncateText(part.text) }, ...place }];
    });
}

/** From the end, so that a long conversation costs no more than a short one. */
function listPositions(entries: readonly TranscriptEntry[], turnID: string | undefined): Position[] {
  const positions: Position[] = [];
  let visits = 0;
  for (let messageIndex = entries.length - 1; messageIndex >= 0 && visits < MAX_VISITS; messageIndex -= 1) {
    visits += 1;
    const entry = entries[messageIndex];
    if (!entry || (turnID !== undefined && entry.info.parentID !== turnID)) continue;
    const messageID = entry.info.id || `message_${messageIndex}`;
    for (let partIndex = entry.parts.length - 1; partIndex >= 0 && visits < MAX_VISITS; partIndex -= 1) {
      visits += 1;
      const part = entry.parts[partIndex];
      if ((part?.type !== "text" && part?.type !== "tool") || typeof part.id !== "string") continue;
      positions.push({ part, messageIndex, partIndex, messageID });
    }
  }
  return positions.reverse();
}

function toolItem(
  part: ToolPart,
  id: string,
  approvalKeys: ReadonlySet<string>,
  live: boolean,
  budget: RedactionBudget,
): ProcessToolItem {
  const fields = toolFields(part);
  const { messageID, callID } = part;
  const awaitingApproval = approvalKeys.has(toolCallKey(messageID, callID));
  const status = resolveProcessItemStatus(normalizeProcessItemStatus(fields.status), awaitingApproval, live);
  const tool = redactAndTruncateText(part.tool.trim() || "tool").text;
  const title = fields.title?.trim();
  const input = truncateWithMarker(formatRedactedInput(fields.input, budget));
  const durationMs = toolDurationMs(status, part);
  return {
    kind: "tool",
    id,
    messageID,
    callID,
    tool,
    title: title ? redactAndTruncateText(title).text : tool,
    status,
    ...(durationMs !== undefined && { durationMs }),
    inputText: input.text,
    inputTruncated: input.truncated,
    ...toolResultExcerpt(status, part),
  };
}

function toolDurationMs(status: ProcessItemStatus, part: ToolPart): number | undefined {
  const { durationMs } = toolFields(part);
  const hasEnded = status === "completed" || status === "error" || status === "killed";
  return hasEnded && durationMs !== undefined && Number.isFinite(durationMs) && durationMs >= 0
    ? durationMs
    : undefined;
}

function toolResultExcerpt(status: ProcessItemStatus, part: ToolPart): ResultExcerpt {
  const { error, output } = toolFields(part);
  if (status === "error") return resultExcerpt("error", error ?? "");
  if (status === "completed") return resultExcerpt("output", typeof output === "string" ? output : "");
  return { resultKind: "pending", resultTruncated: false };
}

function resultExcerpt(resultKind: ResultExcerpt["resultKind"], text: string, wasTruncated = false): ResultExcerpt {
  const excerpt = redactAndTruncateText(text);
  return { resultKind, resultText: excerpt.text, resultTruncated: wasTruncated || excerpt.truncated };
}

// The answer

export interface TranscriptDigest {
  readonly processItems: readonly ProcessItem[];
  readonly answer?: {
    readonly id: string;
    readonly messageID: string;
    readonly text: string;
    readonly truncated: boolean;
  };
}

/** Steps and answer apart, once the session is done; until then all are steps. */
export function digestSubagentTranscript(
  entries: readonly TranscriptEntry[],
  approvalKeys: ReadonlySet<string> = NO_APPROVALS,
  live = true,
  options: { readonly turnID?: string } = {},
): TranscriptDigest {
  const collected = collectProcessItems(entries, approvalKeys, live, options.turnID ?? findLatestTurn(entries));
  const answerIndex = live ? undefined : findAnswerMessageIndex(entries, collected);
  const isAnswer = ({ item, messageIndex }: CollectedItem) => messageIndex === answerIndex && item.kind === "text";
  const processItems = collected.filter((each) => !isAnswer(each)).map(({ item }) => item);
  const answers = collected.filter(isAnswer);
  const texts = answers.flatMap(({ item }) => (item.kind === "text" ? [item] : []));
  const messageID = answers[0]?.messageID;
  const { text, truncated } = redactAndTruncateText(joinRedactedAnswerTexts(texts));
  if (messageID === undefined || text === "") return { processItems };
  const isCut = truncated || texts.some((each) => each.truncated);
  return { processItems, answer: { id: `${messageID}:answer`, messageID, text, truncated: isCut } };
}

function findLatestTurn(entries: readonly TranscriptEntry[]): string | undefined {
  const userID = entries.findLast(({ info }) => info.role === "user")?.info.id;
  return userID || entries.findLast(({ info }) => info.role === "assistant" && info.summary !== true)?.info.parentID;
}

function findAnswerMessageIndex(
  entries: readonly TranscriptEntry[],
  items: readonly CollectedItem[],
): number | undefined {
  const isAnswer = ({ item, messageIndex }: CollectedItem) => {
    const info = entries[messageIndex]?.info;
    if (item.kind !== "text" || item.text.trim() === "" || info?.role !== "assistant") return false;
    const isFinished = info.finish !== undefined || Number.isFinite(info.time.completed);
    return info.summary !== true && info.finish !== "tool-calls" && isFinished;
  };
  return items.findLast(isAnswer)?.messageIndex;
}

const ENDS_WITH_CREDENTIAL =
  /(?:(?:proxy-)?authorization\s*:\s*(?:(?:bearer|basic|token|digest)\s+)?|(?:set-)?cookie\s*:\s*|\b(?:token|api[_-]?key|password|secret|credential|private[_-]?key)\s*[=:]\s*)\[REDACTED\]$/i;

/** A credential may go on in the next text: that one is hidden as a whole. */
export function joinRedactedAnswerTexts(items: readonly Pick<ProcessTextItem, "text">[]): string {
  const texts: string[] = [];
  for (const item of items) {
    const text = item.text.trim();
    const continuesSecret = text !== "" && ENDS_WITH_CREDENTIAL.test((texts.at(-1) ?? "").slice(-200));
    texts.push(continuesSecret ? "[REDACTED]" : text);
  }
  return texts.join("\n\n").trim();
}

// The row of a subagent's task

export interface SubagentTaskSummary extends ResultExcerpt {
  readonly status: ProcessItemStatus;
  readonly promptText?: string;
  readonly promptTruncated: boolean;
}

export function buildSubagentTaskSummary(
  part: ToolPart,
  awaitingApproval = false,
  live = true,
  record?: BackgroundTaskRecord,
): SubagentTaskSummary {
  const { input, status: stateStatus } = toolFields(part);
  const promptText = textField(input, "prompt");
  const prompt = promptText === undefined ? undefined : redactAndTruncateText(promptText);
  const status = record
    ? normalizeProcessItemStatus(record.status)
    : resolveProcessItemStatus(normalizeProcessItemStatus(stateStatus), awaitingApproval, live);
  return {
    status,
    ...(prompt && { promptText: prompt.text }),
    promptTruncated: prompt?.truncated ?? false,
    ...(record ? recordExcerpt(record) : toolResultExcerpt(status, part)),
  };
}

function recordExcerpt(record: BackgroundTaskRecord): ResultExcerpt {
  const { status, result, resultTruncated, error, reason, partial, partialTruncated, warning, activity } = record;
  switch (status) {
    case "completed":
      return resultExcerpt("output", result ?? "", resultTruncated);
    case "failed":
      return resultExcerpt("error", error ?? "");
    case "killed":
      return resultExcerpt("error", reason ?? partial ?? "", !reason && partialTruncated);
    case "interrupted":
      return resultExcerpt("error", error ?? partial ?? "", !error && partialTruncated);
    default: {
      const text = warning ?? activity;
      return text ? resultExcerpt("pending", text) : { resultKind: "pending", resultTruncated: false };
    }
  }
}
