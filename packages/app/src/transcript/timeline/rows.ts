import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { ACTIVITY_STATUS_PRIORITY, type ActivityStatus } from "../../activity/model/status";
import { stripReasoningMarkers } from "../../thread/models/reasoningText";
import { isVisibleTextPart } from "../../thread/models/records";

/** What a conversation consists of on the screen: messages, and one row for the work of each turn. */
export type TranscriptRow = MessageRowRecord | ActivityTurnRow;

export interface MessageRowRecord {
  readonly kind: "message";
  readonly id: string;
  readonly message: MessageInfo;
  /** The parts of the message that this row shows. */
  readonly parts: readonly MessagePart[];
  readonly sourceMessageIDs: readonly string[];
}

export interface ActivityTurnRow {
  readonly kind: "activity-turn";
  readonly id: string;
  /** The user message that the work answers. */
  readonly turnID: string;
  /** The message that continued the turn: on the later pieces of a turn that was continued after an answer. */
  readonly continuationID?: string | undefined;
  readonly sourceMessageIDs: readonly string[];
  readonly messages: readonly MessageInfo[];
  readonly segments: readonly ActivitySegment[];
  /** Of all segments. */
  readonly nodes: readonly ActivityNode[];
  readonly status: ActivityStatus;
  readonly start?: number | undefined;
  readonly end?: number | undefined;
  readonly durationMs?: number | undefined;
}

export interface ActivitySegment {
  readonly id: string;
  readonly sourceMessageID: string;
  readonly nodes: readonly ActivityNode[];
}

export interface ActivityNode {
  readonly id: string;
  readonly sourceMessageID: string;
  readonly part: MessagePart;
  readonly status?: string | undefined;
  readonly start?: number | undefined;
  readonly end?: number | undefined;
  readonly durationMs?: number | undefined;
}

// Statuses

export function normalizeNodeStatus(status: unknown): ActivityStatus | undefined {
  return status === "failed" ? "error" : ACTIVITY_STATUS_PRIORITY.find((known) => known === status);
}

// Parts

export const STEP_MARKS: ReadonlySet<string> = new Set(["step-start", "step-finish", "snapshot", "compaction"]);

/** Something to see, be it only the agent's thoughts. */
export function hasTimelineContent(parts: readonly MessagePart[]): boolean {
  return parts.some((part) =>
    part.type === "text" || part.type === "reasoning" ? part.text.trim() !== "" : !STEP_MARKS.has(part.type),
  );
}

/** Belongs into a turn's work, unless an answer shows it. */
export function isActivityContentPart(part: MessagePart): boolean {
  if (part.type === "text") return isVisibleTextPart(part) && part.text.trim() !== "";
  return !STEP_MARKS.has(part.type);
}

export function hasAnswerContent(parts: readonly MessagePart[]): boolean {
  return parts.some(
    (part) => part.type === "file" || (isVisibleTextPart(part) && stripReasoningMarkers(part.text).trim() !== ""),
  );
}

export const hasToolPart = (parts: readonly MessagePart[]): boolean => parts.some((part) => part.type === "tool");

export const hasCompactionPart = (parts: readonly MessagePart[]): boolean =>
  parts.some((part) => part.type === "compaction");

/** A part as a piece of a turn's work. */
export function activityNodeOfPart(part: MessagePart, messageID: string): ActivityNode {
  const node = { id: `${messageID}:${part.id}`, sourceMessageID: messageID, part };
  if (part.type !== "tool") return node;
  const state = asPlainRecord(part.state);
  const time = asPlainRecord(state?.["time"]);
  const start = finiteTime(time?.["start"]);
  const end = finiteTime(time?.["end"]);
  const hasEnded = start !== undefined && end !== undefined && end >= start;
  return {
    ...node,
    status: normalizeNodeStatus(state?.["status"]),
    start,
    ...(hasEnded && { end, durationMs: end - start }),
  };
}

export function finiteTime(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}
