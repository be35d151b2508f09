import type { ToolPart } from "@ostrel/protocol/engine";
import { isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { translate, translateDynamic } from "../../i18n/translate";
import { toolFields } from "./records";
import {
  MEMORIES_READ_TOOL_NAMES,
  MEMORY_ARCHIVE_ID_PATTERN,
  MEMORY_TOOL_NAMES,
  MEMORY_WRITE_TOOL_NAMES,
  parseJsonObjectText,
} from "./toolStatus";

/** What the memory tools did, in words. Only a result of the known form counts as done. */
export type MemoryToolAction = "remember" | "recall";

export function memoryToolAction(tool: string): MemoryToolAction | undefined {
  const name = tool.trim().toLowerCase();
  if (MEMORY_WRITE_TOOL_NAMES.has(name) || name === "memory_prepare" || name === "memories_note") return "remember";
  return MEMORY_TOOL_NAMES.has(name) || MEMORIES_READ_TOOL_NAMES.has(name) ? "recall" : undefined;
}

/** What a memory tool's card says in that status; nothing for other tools. */
export function memoryToolActivityLabel(part: ToolPart, status: string): string | undefined {
  const action = memoryToolAction(part.tool);
  if (!action) return undefined;
  const result = status === "completed" ? memoryToolResultLabel(part) : undefined;
  return (
    result ?? translateDynamic(`helpers.memory.activity.${action}.${status === "killed" ? "interrupted" : status}`)
  );
}

function memoryToolResultLabel(part: ToolPart): string | undefined {
  const { tool } = part;
  if (!MEMORY_TOOL_NAMES.has(tool) && tool !== "memories_note") return undefined;
  const { output, input, metadata } = toolFields(part);
  const result = typeof output === "string" ? parseJsonObjectText(output) : undefined;
  if (!result) return undefined;
  if (tool === "memories_note") return noteLabel(input["kind"], result);
  if (MEMORY_WRITE_TOOL_NAMES.has(tool) && isWriteReceipt(tool, metadata, result)) {
    const label = writeLabel(tool, result);
    if (label) return label;
  }
  if (tool === "memory_prepare" || tool === "archive")
    return isPreparation(result) ? translate("helpers.memory.prepared") : undefined;
  if (tool === "memory_search") return searchLabel(metadata, result);
  return isReadResult(tool, metadata, result) ? translate("helpers.memory.read") : undefined;
}

function noteLabel(kind: unknown, result: PlainRecord): string | undefined {
  if (kind !== "remember" && kind !== "correct" && kind !== "forget") return undefined;
  const { status, id, reason } = result;
  if (status === "queued" && isShortText(id)) return translate(`helpers.memory.noteQueued.${kind}`);
  if (status === "disabled") return translate("helpers.memory.noteDisabled");
  const isRejected = status === "rejected" && reason === "root_user_request_required";
  return isRejected ? translate("helpers.memory.noteRejected") : undefined;
}

function isShortText(value: unknown): boolean {
  return isNonBlankText(value) && value.length <= 200;
}

function isArchiveId(value: unknown): boolean {
  return typeof value === "string" && MEMORY_ARCHIVE_ID_PATTERN.test(value);
}

function isWriteReceipt(tool: string, metadata: PlainRecord, result: PlainRecord): boolean {
  return (
    metadata["version"] === 1 &&
    metadata["action"] === (tool === "memory_delete" ? "delete" : "save") &&
    metadata["status"] === result["status"] &&
    metadata["operationID"] === result["operationID"] &&
    isArchiveId(result["id"]) &&
    isShortText(result["operationID"]) &&
    typeof result["replayed"] === "boolean" &&
    (result["catalog"] === "ready" || result["catalog"] === "pending")
  );
}

function writeLabel(tool: string, { status, replayed }: PlainRecord): string | undefined {
  if (status === "deleted") return translate(replayed ? "helpers.memory.deletedReplay" : "helpers.memory.deleted");
  if (status !== "saved" || tool === "memory_delete") return undefined;
  if (replayed) return translate("helpers.memory.savedReplay");
  return translate(tool === "memory_import" ? "helpers.memory.imported" : "helpers.memory.saved");
}

function isPreparation(result: PlainRecord): boolean {
  return (
    result["version"] === 1 &&
    result["mode"] === "prepare" &&
    result["status"] === "selection_required" &&
    result["coverage"] === "bounded-current-session-candidates" &&
    Array.isArray(result["candidates"])
  );
}

function searchLabel(metadata: PlainRecord, result: PlainRecord): string | undefined {
  const { items, incomplete } = result;
  const isSearch = metadata["version"] === 1 && metadata["action"] === "search" && result["coverage"] === "beta-only";
  if (!isSearch || typeof incomplete !== "boolean" || !Array.isArray(items)) return undefined;
  if (!items.every((item) => isPlainRecord(item) && isHistoricalFact(item))) return undefined;
  const n = items.length;
  if (n === 0) return translate(incomplete ? "helpers.memory.emptyIncomplete" : "helpers.memory.empty");
  return translate(incomplete ? "helpers.memory.foundIncomplete" : "helpers.memory.found", { n });
}

function isHistoricalFact(item: PlainRecord): boolean {
  return isArchiveId(item["id"]) && item["factStatus"] === "historical";
}

const READ_TOOL_NAMES: ReadonlySet<string> = new Set(["memory_get", "memory_source", "memory_read", "memory_messages"]);

function isReadResult(tool: string, metadata: PlainRecord, result: PlainRecord): boolean {
  const { version, action, status } = metadata;
  const isFound = version === 1 && (action === "get" || action === "source") && status === "found";
  return READ_TOOL_NAMES.has(tool) && isFound && isHistoricalFact(result);
}
