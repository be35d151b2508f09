import type { MessageInfo, MessagePart, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import {
  isCompactionSummaryMessage,
  type PartsByMessage,
  partsOf,
  toolFields,
  toolOutputRecord,
} from "../../thread/models/records";
import { messagesThroughRevertPoint } from "../../thread/models/revertPoint";
import { isSpecSlug } from "../../thread/models/specAction";
import type { SpecEntryRecord } from "./specEntry";
import { isSpecChangePath } from "./specRequests";

/** Spec mode ends by itself once the agent has archived the last change. Anything doubtful leaves it on. */

const MAX_ACTIVE_CHANGES = 100;
const ARCHIVE = "specs/changes/archive/";

/** The path below the workspace, if it is that of a change archived on a day that has been. */
export function archivedChangePath(archivedTo: unknown, directory: string, now: number): string | undefined {
  if (typeof archivedTo !== "string") return undefined;
  const root = `${directory.replaceAll("\\", "/").replace(/\/+$/, "")}/`;
  const path = archivedTo.replaceAll("\\", "/");
  const relative = path.startsWith(root) ? path.slice(root.length) : path;
  if (!relative.startsWith(ARCHIVE) || !isSpecChangePath(relative)) return undefined;
  const day = relative.slice(ARCHIVE.length, ARCHIVE.length + 10);
  const time = Date.parse(`${day}T00:00:00Z`);
  // 30 February parses as a day in March.
  const isDay = Number.isFinite(time) && new Date(time).toISOString().slice(0, 10) === day;
  return isDay && day <= new Date(now).toISOString().slice(0, 10) ? relative : undefined;
}

export interface ArchiveExitState {
  readonly directory: string;
  readonly sessionID: string;
  readonly entry: SpecEntryRecord | undefined;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly revertMessageID?: string | undefined;
  readonly status: string;
  readonly hydrated: boolean;
  readonly queued: boolean;
  readonly approvalPending: boolean;
  readonly goalActive: boolean;
  readonly now?: number;
}

export interface ArchiveExit {
  readonly epoch: string;
  /** Names the call that archived the last change. */
  readonly receiptID: string;
}

interface Receipt {
  readonly receiptID: string;
  readonly parentID: string | undefined;
  readonly endedAt: number;
}

/** What is known of the session's changes after each `spec` call. */
interface Progress {
  readonly archived: Map<string, boolean>;
  receipt: Receipt | undefined;
}

/** All replies to the last prompt are complete and went well. */
function hasSettledReply(replies: readonly MessageInfo[], parts: PartsByMessage): boolean {
  const last = replies.at(-1);
  if (!last?.finish || last.finish === "tool-calls" || last.finish === "unknown") return false;
  return replies.every(
    ({ id, time, error }) =>
      time.completed !== undefined &&
      !error &&
      partsOf(parts, id).every((part) => part.type !== "tool" || !["pending", "running"].includes(part.state.status)),
  );
}

function isSpecCall(part: MessagePart, { id, sessionID }: MessageInfo): part is ToolPart {
  return part.type === "tool" && part.tool === "spec" && part.messageID === id && part.sessionID === sessionID;
}

/** False for an answer that can't be understood. */
function applyStatus(progress: Progress, changes: readonly unknown[], change: string | undefined): boolean {
  if (changes.length > MAX_ACTIVE_CHANGES) return false;
  if (change === undefined) progress.archived.clear();
  for (const active of changes) {
    const slug = asPlainRecord(active)?.["slug"];
    if (!isSpecSlug(slug)) return false;
    progress.archived.set(slug, false);
  }
  if (changes.length > 0) progress.receipt = undefined;
  return true;
}

function archivesChange(input: PlainRecord, output: PlainRecord, metadata: PlainRecord): boolean {
  const isMerged = metadata["merged"] === true || (output["abandoned"] === false && Array.isArray(output["merged"]));
  return input["merge"] !== false && output["abandoned"] !== true && isMerged;
}

/** Remembers the parsed output of each call: outputs may be long, and this runs on every change of the store. */
export function createSpecArchiveExitDetector(): (state: ArchiveExitState) => ArchiveExit | undefined {
  const outputs = new WeakMap<ToolPart, { readonly raw: unknown; readonly record: PlainRecord }>();
  const readOutput = (part: ToolPart, raw: unknown): PlainRecord => {
    const known = outputs.get(part);
    if (known && known.raw === raw) return known.record;
    const record = toolOutputRecord(raw);
    outputs.set(part, { raw, record });
    return record;
  };

  /** False ends the search. */
  const applyCall = (part: ToolPart, message: MessageInfo, progress: Progress, state: ArchiveExitState): boolean => {
    const {
      status,
      input: rawInput,
      metadata,
      output: rawOutput,
      start = Number.NaN,
      end = Number.NaN,
    } = toolFields(part);
    const input = typeof part.state.input === "string" ? toolOutputRecord(part.state.input) : rawInput;
    const change = isSpecSlug(input["change"]) ? input["change"] : undefined;
    const output = status === "completed" ? readOutput(part, rawOutput) : undefined;
    const active = output?.["activeChanges"];
    if (input["command"] === "status" && Array.isArray(active)) return applyStatus(progress, active, change);
    const { directory, entry, now = Date.now() } = state;
    const isArchived =
      output !== undefined &&
      change !== undefined &&
      input["command"] === "archive" &&
      archivesChange(input, output, metadata) &&
      archivedChangePath(output["archivedTo"], directory, now) !== undefined;
    if (change !== undefined) progress.archived.set(change, isArchived);
    const isInTime = isArchived && start >= (entry?.enteredAt ?? Number.POSITIVE_INFINITY) && end >= start;
    progress.receipt = isInTime
      ? { receiptID: `${message.id}:${part.id}`, parentID: message.parentID, endedAt: end }
      : undefined;
    return true;
  };

  return (state) => {
    const { directory, sessionID, entry, parts, now = Date.now() } = state;
    const isOwn = entry?.directory === directory && entry.sessionID === sessionID && entry.consumed === undefined;
    const isAtRest = state.hydrated && state.status === "idle" && !state.queued;
    if (!isOwn || !isAtRest || state.approvalPending || state.goalActive || !Number.isFinite(now)) return undefined;
    const messages = messagesThroughRevertPoint(state.messages, state.revertMessageID).filter(
      (message) => message.sessionID === sessionID && !isCompactionSummaryMessage(message),
    );
    const prompt = messages.findLast(({ role }) => role === "user");
    const replies = messages.filter(({ role, parentID }) => role === "assistant" && parentID === prompt?.id);
    if (!prompt || !hasSettledReply(replies, parts)) return undefined;

    const progress: Progress = { archived: new Map(), receipt: undefined };
    for (const message of messages) {
      if (message.role !== "assistant") continue;
      for (const part of partsOf(parts, message.id)) {
        if (isSpecCall(part, message) && !applyCall(part, message, progress, state)) return undefined;
      }
    }
    const { receipt, archived } = progress;
    const isLast = receipt?.parentID === prompt.id && receipt.endedAt <= (replies.at(-1)?.time.completed ?? 0);
    if (!receipt || !isLast || [...archived.values()].includes(false)) return undefined;
    return { epoch: entry.epoch, receiptID: receipt.receiptID };
  };
}
