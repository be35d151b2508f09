import type { MessageInfo, MessagePart, SessionStatus } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { isCompactionRequestMessage, isCompactionSummaryMessage, type PartsByMessage, partsOf } from "./records";

/** How far the engine is with summing up a conversation that grew too long. */
export type CompactionPhase = "pending" | "working" | "ready" | "failed";

export interface CompactionTurnPhases {
  /** By message: the request and its summaries. */
  readonly phases: ReadonlyMap<string, CompactionPhase>;
  /** The one under way. "waiting": the summary is there, and the agent hasn't gone on yet. */
  readonly current?: { readonly id: string; readonly phase: CompactionPhase | "waiting" };
}

interface CompactionGroup {
  readonly id: string;
  readonly messageIDs: string[];
  index: number;
  created: number;
  summary?: MessageInfo;
}

export function compactionTurnPhases(input: {
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  /** The messages about compactions with their places, where they are known already. */
  readonly compactions?: Iterable<readonly [number, MessageInfo]>;
  readonly status: SessionStatus["type"] | undefined;
  readonly stopped?: boolean;
  readonly failed?: boolean;
}): CompactionTurnPhases {
  const { messages, parts, status, stopped = false, failed = false } = input;
  const groups = groupCompactions(input.compactions ?? messages.entries(), parts);
  const latest = groups.reduce<CompactionGroup | undefined>((best, group) => {
    const order = best ? group.created - best.created || group.index - best.index : 1;
    return order > 0 ? group : best;
  }, undefined);
  const phases = new Map<string, CompactionPhase>();
  if (!latest) return { phases };
  const isAtWork = (status === "busy" || status === "retry") && !stopped && !failed;
  const canBeLive = isAtWork && !hasLaterActivity(messages, parts, latest);
  const phaseOf = (group: CompactionGroup) => groupPhase(group, canBeLive && status === "busy" && group === latest);
  for (const group of groups) {
    for (const id of group.messageIDs) phases.set(id, phaseOf(group));
  }
  if (!canBeLive) return { phases };
  const phase = phaseOf(latest);
  return { phases, current: { id: latest.id, phase: phase === "ready" ? "waiting" : phase } };
}

function groupCompactions(
  messages: Iterable<readonly [number, MessageInfo]>,
  parts: PartsByMessage,
): CompactionGroup[] {
  const groups = new Map<string, CompactionGroup>();
  for (const [index, message] of messages) {
    const isRequest = isCompactionRequestMessage(message, parts);
    if (!isRequest && !isCompactionSummaryMessage(message)) continue;
    const id = isRequest ? message.id : (message.parentID ?? message.id);
    const { created } = message.time;
    const group: CompactionGroup = groups.get(id) ?? { id, messageIDs: [], index, created };
    groups.set(id, group);
    group.messageIDs.push(message.id);
    if (isRequest) Object.assign(group, { index, created });
    else if (!group.summary || created >= group.summary.time.created) group.summary = message;
  }
  return [...groups.values()];
}

function groupPhase({ summary }: CompactionGroup, isLive: boolean): CompactionPhase {
  if (!summary) return "pending";
  if (summary.error) return "failed";
  const isCompleted = Number.isFinite(summary.time.completed);
  if (isCompleted && summary.finish === "stop") return "ready";
  return isLive && !isCompleted ? "working" : "pending";
}

/** The user or the agent has gone on since. */
function hasLaterActivity(messages: readonly MessageInfo[], parts: PartsByMessage, group: CompactionGroup): boolean {
  return messages.some((message, index) => {
    const order = message.time.created - group.created || index - group.index;
    if (!(order > 0) || isCompactionSummaryMessage(message)) return false;
    const ownParts = partsOf(parts, message.id);
    if (message.role === "assistant") return ownParts.some(isOutput);
    return message.turn !== "continuation" && !ownParts.every((part) => part.type === "text" && part.synthetic);
  });
}

function isOutput(part: MessagePart): boolean {
  if (part.type === "tool") return part.state.status === "running" || part.state.status === "completed";
  if (part.type !== "text" && part.type !== "reasoning") return false;
  return !("synthetic" in part && part.synthetic) && part.text.trim() !== "";
}

const PHASE_KEYS = {
  ready: "compaction.plain",
  working: "compaction.working",
  failed: "compaction.failed",
  pending: "compaction.pending",
} as const satisfies Record<CompactionPhase, MessageKey>;

export function compactionPhaseLabel(phase: CompactionPhase | "waiting" = "pending"): string {
  return translate(phase === "waiting" ? PHASE_KEYS.pending : PHASE_KEYS[phase]);
}

/** For the line that says what the session is doing. */
export function compactionStatusLabel(phase: CompactionPhase | "waiting"): string {
  if (phase === "waiting") return translate("compaction.awaitingResponse");
  return phase === "pending" ? translate("compaction.awaitingSummary") : compactionPhaseLabel(phase);
}

export interface CompactionNotice {
  /** The engine did it by itself. */
  readonly auto: boolean;
  readonly noticeKey: "compaction.autoNotice" | "compaction.manualNotice";
}

/** The notices that stand in place of summaries, by the summary's message id. */
export function compactionNotices(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
): ReadonlyMap<string, CompactionNotice> {
  const notices = new Map<string, CompactionNotice>();
  for (const { id, role, summary, error, parentID = "" } of messages) {
    if (role !== "assistant" || summary !== true || error) continue;
    const auto = partsOf(parts, parentID).some((part) => part.type === "compaction" && part.auto === true);
    notices.set(id, { auto, noticeKey: auto ? "compaction.autoNotice" : "compaction.manualNotice" });
  }
  return notices;
}

export function compactionNoticeText({ noticeKey }: CompactionNotice): string {
  return translate(noticeKey);
}
