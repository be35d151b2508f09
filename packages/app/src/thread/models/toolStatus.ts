import type { QuestionRecord, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, type PlainRecord } from "@ostrel/protocol/records";
import { translatePhrase } from "../../i18n/translate";
import { isFailedArtifactCheck } from "./officeChecks";
import { type PartsByMessage, partsOf, type ToolFields, textField, toolFields } from "./records";

/**
 * The status to show for a tool call. The engine's own word doesn't say it all: a command can complete and fail, a call
 * can be cut off, and one that still "runs" in a turn that is over will never end.
 */
export type ShownToolStatus = "running" | "pending" | "completed" | "error" | "interrupted";

function normalizeToolStatus(status: unknown, live = true): ShownToolStatus | undefined {
  switch (status) {
    case "running":
    case "pending":
      return live ? status : "interrupted";
    case "error":
    case "failed":
      return "error";
    case "interrupted":
    case "killed":
      return "interrupted";
    case "completed":
      return "completed";
    default:
      return undefined;
  }
}

const SSH_TOOL_NAMES: ReadonlySet<string> = new Set(["ssh_connect", "ssh_exec", "ssh_disconnect"]);

/** `override` is a status that the caller has settled already; `live` says whether the call's turn can still go on. */
export function resolveToolStatus(part: ToolPart, override?: string, live = true): ShownToolStatus | undefined {
  const interruption = describeToolInterruption(part);
  if (interruption) return interruption.status;
  const fields = toolFields(part);
  const { metadata } = fields;
  const tool = part.tool.trim().toLowerCase();
  if (hasFailed(tool, part, fields)) return "error";
  if (metadata["status"] === "killed" || metadata["status"] === "interrupted") return "interrupted";
  const base = override ?? fields.status;
  const exitCode = tool === "ssh_exec" ? safeInteger(metadata["exit"]) : commandExitCode(tool, fields);
  return normalizeToolStatus(base === "completed" && exitCode ? "error" : base, live);
}

function hasFailed(tool: string, part: ToolPart, { status, metadata }: ToolFields): boolean {
  const outcome = metadata["status"];
  const isUndelivered = metadata["success"] === false || outcome === "refused" || outcome === "dropped";
  return (
    (tool === "send_message" && isUndelivered) ||
    (SSH_TOOL_NAMES.has(tool) && isNonBlankText(metadata["errorCode"])) ||
    status === "error" ||
    status === "failed" ||
    isNonBlankText(asPlainRecord(part.state)?.["error"]) ||
    outcome === "failed" ||
    outcome === "error" ||
    isFailedArtifactCheck(metadata)
  );
}

/** The status to show for a tool item, whose view knows the engine's word. */
export function effectiveToolStatus(item: {
  readonly part: ToolPart;
  readonly view: { readonly kind: string; readonly status?: string };
}): string | undefined {
  return resolveToolStatus(item.part, item.view.status) ?? item.view.status;
}

// Exit codes

/** The exit code of a command that ran in the foreground and has ended. */
export function bashExitCode(part: ToolPart): number | undefined {
  return commandExitCode(part.tool, toolFields(part));
}

function commandExitCode(tool: string, { status, input, metadata }: ToolFields): number | undefined {
  if (tool !== "bash" || (status !== "completed" && status !== "error")) return undefined;
  const inBackground = input["run_in_background"];
  if (metadata["background"] === true || metadata["promoted"] === true || metadata["status"] === "running") {
    return undefined;
  }
  if (inBackground === true || asPlainRecord(inBackground)) return undefined;
  return safeInteger("exit" in metadata ? metadata["exit"] : metadata["exitCode"]);
}

function safeInteger(value: unknown): number | undefined {
  return Number.isSafeInteger(value) ? Number(value) : undefined;
}

// Interruptions

export interface ToolInterruption {
  readonly outcome: "completed" | "failed" | "not_started" | "unknown";
  readonly status: "completed" | "error" | "interrupted";
  /** In the language of the moment it is read. */
  readonly label: string;
}

function interruption(
  outcome: ToolInterruption["outcome"],
  status: ToolInterruption["status"],
  phrase: string,
): ToolInterruption {
  return {
    outcome,
    status,
    get label() {
      return translatePhrase(phrase);
    },
  };
}

const DEFAULT_TOOL_INTERRUPTION = interruption("unknown", "interrupted", "工具调用中断，无法确认执行结果");
const MEMORY_CANCELLED = interruption("unknown", "interrupted", "记忆操作已取消");
const COMMAND_FAILED = interruption("failed", "error", "命令执行失败");
const RESULT_RETURNED = interruption("completed", "completed", "工具已返回结果，后续处理中断");
/** By phase and outcome. */
const FAILED_INTERRUPTIONS: ReadonlyMap<string, ToolInterruption> = new Map([
  ["input not_started", interruption("not_started", "interrupted", "工具参数生成中断，未开始执行")],
  ["executing failed", interruption("failed", "error", "工具执行失败")],
  ["executing unknown", interruption("unknown", "interrupted", "执行结果未确认，请先检查实际结果")],
]);

/** Nothing when the call wasn't cut off. */
export function describeToolInterruption(part: ToolPart): ToolInterruption | undefined {
  const fields = toolFields(part);
  const { status, metadata, error, output } = fields;
  if (status !== "error" && status !== "completed") return undefined;
  if (error === "Memory Beta: cancelled" && MEMORY_TOOL_NAMES.has(part.tool)) return MEMORY_CANCELLED;
  const isAborted = /^tool execution aborted\.?$/i.test(error?.slice(0, 100).trim() ?? "");
  if (!("interruption" in metadata) && !isAborted) return undefined;
  if (metadata["status"] === "failed" || metadata["status"] === "error" || isFailedArtifactCheck(metadata)) {
    return undefined;
  }
  const exitCode = commandExitCode(part.tool, fields);
  if (exitCode) return COMMAND_FAILED;
  const { phase, outcome } = asPlainRecord(metadata["interruption"]) ?? {};
  if (status === "completed") {
    const hasResult = phase === "postprocessing" && outcome === "completed" && typeof output === "string";
    return hasResult ? RESULT_RETURNED : DEFAULT_TOOL_INTERRUPTION;
  }
  if (exitCode !== undefined) return DEFAULT_TOOL_INTERRUPTION;
  return FAILED_INTERRUPTIONS.get(`${phase} ${outcome}`) ?? DEFAULT_TOOL_INTERRUPTION;
}

// Memory tools

export const MEMORY_WRITE_TOOL_NAMES: ReadonlySet<string> = new Set([
  "memory_save",
  "memory_import",
  "archive",
  "memory_delete",
]);
export const MEMORY_TOOL_NAMES: ReadonlySet<string> = new Set([
  ...MEMORY_WRITE_TOOL_NAMES,
  "memory_prepare",
  "memory_search",
  "memory_get",
  "memory_source",
  "memory_history",
  "memory_read",
  "memory_messages",
]);
export const MEMORIES_READ_TOOL_NAMES: ReadonlySet<string> = new Set([
  "memories_list",
  "memories_search",
  "memories_read",
]);
export const MEMORY_ARCHIVE_ID_PATTERN = /^mba_[0-9a-f]{32}$/;
const SHA256_HEX_PATTERN = /^[0-9a-f]{64}$/;
const MAX_JSON_CHARS = 32_768;

export function parseJsonObjectText(text: string): PlainRecord | undefined {
  if (text.length > MAX_JSON_CHARS) return undefined;
  try {
    return asPlainRecord(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** The engine's question before it deletes a memory, which gets a card of its own. */
export interface MemoryDeleteQuestion {
  readonly action: "delete";
  readonly title: string;
  readonly raw: string;
  readonly confirm: string;
  readonly cancel: string;
}

/** Nothing unless question and tool call have exactly the form of such a deletion. */
export function memoryDeleteConfirmation(
  request: QuestionRecord,
  partsByMessageID: PartsByMessage,
): MemoryDeleteQuestion | undefined {
  const { tool, sessionID, questions } = request;
  const [question, ...others] = questions;
  const isControl = request.kind === "control" && request.autoReply === "never";
  if (!isControl || !tool || (request.status ?? "waiting") !== "waiting") return undefined;
  if (!question || others.length > 0 || question.header !== "Memory Beta") return undefined;
  const calls = partsOf(partsByMessageID, tool.messageID).filter(
    (part): part is ToolPart =>
      part.type === "tool" &&
      part.messageID === tool.messageID &&
      part.callID === tool.callID &&
      part.sessionID === sessionID,
  );
  const [call] = calls;
  if (calls.length !== 1 || call?.tool !== "memory_delete" || call.state.status !== "running") return undefined;
  const options = question.options.map(({ id, label }) => `${id} ${label}`).join("\n");
  if (question.custom !== false || question.multiple === true || options !== "confirm Confirm\ncancel Cancel") {
    return undefined;
  }
  const [heading, facts = ""] = question.question.split("\n");
  const archive = parseJsonObjectText(facts);
  if (heading !== "Delete exactly this historical archive?" || !archive || !isArchive(archive)) return undefined;
  const title = textField(archive, "title") ?? "";
  return { action: "delete", title, raw: question.question, confirm: "Confirm", cancel: "Cancel" };
}

function isArchive(archive: PlainRecord): boolean {
  const isFilled = (key: string, limit: number) => {
    const text = textField(archive, key);
    return text !== undefined && text !== "" && text.length <= limit;
  };
  return (
    isFilled("title", 4000) &&
    isFilled("operationID", 200) &&
    SHA256_HEX_PATTERN.test(textField(archive, "hash") ?? "") &&
    SHA256_HEX_PATTERN.test(textField(asPlainRecord(archive["scope"]), "key") ?? "") &&
    MEMORY_ARCHIVE_ID_PATTERN.test(textField(archive, "id") ?? "")
  );
}
