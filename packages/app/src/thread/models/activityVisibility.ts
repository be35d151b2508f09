import type { ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import { toErrorMessage } from "../../util/engineErrors";
import type { ExploredGroup, ThreadPartItem, ToolItem } from "./displayItems";
import { toolFields } from "./records";
import { redactedHead, redactSecretText } from "./redaction";
import {
  activityFamilyOfTool,
  isTaskStatusTool,
  isWorkflowOrQuestionTool,
  normalizeToolName,
  ROUTINE_TOOL_NAMES,
  SUBAGENT_TOOL_NAMES,
  TODO_WRITE_TOOL_NAMES,
  toolEntryStatus,
} from "./toolFamilies";
import { bashExitCode, describeToolInterruption, resolveToolStatus } from "./toolStatus";

/** How the conversation shows an item of the agent's work. */
export type ActivityVisibility =
  | "hidden"
  /** The turn's own words. */
  | "public"
  /** Folds into the groups of routine work. */
  | "technical"
  /** An item of its own. */
  | "persistent";

const KNOWN_STATUSES: ReadonlySet<unknown> = new Set(["pending", "running", "completed", "error", "interrupted"]);
const ORDINARY_STATUSES: ReadonlySet<unknown> = new Set(["pending", "running", "completed"]);
const FAILURE_STATUSES: ReadonlySet<unknown> = new Set(["error", "failed", "interrupted"]);

export function activityItemVisibility(item: ThreadPartItem): ActivityVisibility {
  switch (item.type) {
    case "step-finish":
      return "hidden";
    case "text":
      return item.part.text.trim() === "" ? "hidden" : "public";
    case "terminal-activity":
      return item.status === "completed" ? "persistent" : "technical";
    case "explored":
      return isRoutineExploredGroup(item) ? "technical" : "persistent";
    case "tool":
      return isTechnicalTool(item) ? "technical" : "persistent";
    default:
      return "persistent";
  }
}

function isTechnicalTool(item: ToolItem): boolean {
  const tool = normalizeToolName(item.part.tool);
  const status = toolEntryStatus(item);
  if (isWorkflowOrQuestionTool(tool)) return !isFailedActivityItem(item) && ORDINARY_STATUSES.has(status);
  if (isTaskStatusTool(tool)) return true;
  if (tool === "skill" || SUBAGENT_TOOL_NAMES.has(tool) || TODO_WRITE_TOOL_NAMES.has(tool)) return false;
  if (item.view.kind !== "tool") return false;
  if (item.view.isDiff && activityFamilyOfTool(tool) === "edits") return true;
  return KNOWN_STATUSES.has(status) && ROUTINE_TOOL_NAMES.has(tool);
}

function isRoutineExploredGroup(group: ExploredGroup): boolean {
  return (
    !group.failed &&
    group.parts.length > 0 &&
    group.parts.every(
      (part) => KNOWN_STATUSES.has(part.state.status) && ROUTINE_TOOL_NAMES.has(normalizeToolName(part.tool)),
    )
  );
}

export function isFailedActivityItem(item: ThreadPartItem): boolean {
  switch (item.type) {
    case "explored":
      return item.failed || item.parts.some((part) => hasFailed(part, part.state.status));
    case "terminal-activity":
      return (
        FAILURE_STATUSES.has(item.status) ||
        item.items.some((each) => FAILURE_STATUSES.has(each.part.state.status) || isFailedActivityItem(each))
      );
    case "tool":
      return hasFailed(item.part, toolEntryStatus(item)) || Boolean("error" in item.view && item.view.error);
    default:
      return false;
  }
}

function hasFailed(part: ToolPart, status: string | undefined): boolean {
  return FAILURE_STATUSES.has(resolveToolStatus(part, status)) || Boolean(asPlainRecord(part.state)?.["error"]);
}

// Why a call failed

/** Little enough to redact at once. The reason mostly stands at the end. */
const FAILURE_HEAD_CHARS = 8192;
const FAILURE_TAIL_CHARS = 24_576;

/** Nothing when it didn't fail. Never shows a secret. */
export function describeToolFailure(part: ToolPart): string | undefined {
  const interruption = describeToolInterruption(part);
  const errorText = failureMessageText(asPlainRecord(part.state)?.["error"]);
  if (interruption && interruption.status !== "error") return joinLines(interruption.label, errorText);
  if (resolveToolStatus(part) !== "error") return undefined;
  return joinLines(interruption?.label, errorText ?? describeReportedFailure(part));
}

function joinLines(...lines: readonly (string | undefined)[]): string {
  const text = lines.filter((line) => line !== undefined).join("\n");
  if (text.length <= FAILURE_HEAD_CHARS + FAILURE_TAIL_CHARS) return redactSecretText(text);
  const end = text.slice(-FAILURE_TAIL_CHARS);
  // The beginning of a line may say that it holds a secret: so a line that is cut is left out.
  const tail = end.includes("\n") ? redactSecretText(end.slice(end.indexOf("\n") + 1)) : "";
  return `${redactedHead(text, FAILURE_HEAD_CHARS)}\n… ${translate("toolOutput.truncated")}\n${tail}`;
}

function describeReportedFailure(part: ToolPart): string {
  const { metadata } = toolFields(part);
  const reported =
    describeIssues(metadata["issues"]) ??
    failureMessageText(metadata["error"]) ??
    failureMessageText(metadata["reason"]);
  if (reported !== undefined) return reported;
  // A failed call may have an output, too.
  const outputText = failureMessageText(asPlainRecord(part.state)?.["output"]);
  const code = bashExitCode(part);
  if (!code && outputText === undefined) return translate("conversation.docFailureUnknown");
  const headline = code
    ? translate("conversation.docCommandFailed", { code })
    : translate("conversation.docToolFailed");
  return outputText === undefined ? headline : `${headline}\n${outputText}`;
}

function describeIssues(issues: unknown): string | undefined {
  if (!Array.isArray(issues)) return undefined;
  const lines = issues.filter(isPlainRecord).flatMap((issue) => {
    const message = failureMessageText(issue["message"]);
    if (message === undefined || (issue["level"] !== "error" && issue["blocksExport"] !== true)) return [];
    return isNonBlankText(issue["path"]) ? `${issue["path"]}: ${message}` : message;
  });
  return lines.length > 0 ? lines.join("\n") : undefined;
}

/** The text of an error value, if it has one. */
function failureMessageText(value: unknown): string | undefined {
  const record = asPlainRecord(value);
  const hasMessage =
    typeof value === "string" ||
    typeof record?.["message"] === "string" ||
    typeof asPlainRecord(record?.["data"])?.["message"] === "string";
  return hasMessage && value ? toErrorMessage(value).trim() || undefined : undefined;
}
