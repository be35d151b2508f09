import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { type PartsByMessage, partsOf } from "../../thread/models/records";
import { uniqueItemId } from "../../util/ids";
import { finiteTime, hasCompactionPart, hasToolPart } from "./rows";

/**
 * The first look at a stretch of the conversation: which replies are work and which may be answers, and where each turn
 * stands. What the work consists of is decided afterwards, for the whole turn.
 */
export type FirstPassRow = FirstPassMessage | FirstPassActivity;

export interface FirstPassMessage {
  readonly kind: "message";
  readonly id: string;
  readonly message: MessageInfo;
  readonly parts: readonly MessagePart[];
}

interface FirstPassActivity {
  readonly kind: "activity";
  readonly id: string;
  readonly turnID: string;
  readonly messages: MessageInfo[];
}

const NARRATION_TYPES: ReadonlySet<string> = new Set(["text", "reasoning", "step-start", "step-finish"]);

export function groupTurnActivity(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
  activeTurnID: string | undefined,
): FirstPassRow[] {
  const rows: FirstPassRow[] = [];
  const usedIDs = new Map<string, number>();
  const activityByTurn = new Map<string, FirstPassActivity>();
  const lastActivityIndex = new Map<string, number>();
  for (const [index, message] of messages.entries()) {
    if (message.parentID && isActivityMessage(message, partsOf(parts, message.id), activeTurnID)) {
      lastActivityIndex.set(message.parentID, index);
    }
  }
  let currentTurn: string | undefined;
  let open: FirstPassActivity | undefined;
  let hasTools = false;

  function openActivity(turnID: string): FirstPassActivity {
    const row: FirstPassActivity = {
      kind: "activity",
      id: uniqueItemId(`activity-turn-${turnID}`, usedIDs),
      turnID,
      messages: [],
    };
    rows.push(row);
    activityByTurn.set(turnID, row);
    hasTools = false;
    return row;
  }

  function addMessageRow(message: MessageInfo, shown: readonly MessagePart[]): void {
    open = undefined;
    rows.push({ kind: "message", id: uniqueItemId(message.id, usedIDs), message, parts: shown });
  }

  for (const [index, message] of messages.entries()) {
    const own = partsOf(parts, message.id);
    if (message.role === "user") {
      addMessageRow(message, own);
      currentTurn = message.id;
      continue;
    }
    const { parentID = "" } = message;
    const isCurrent = currentTurn !== undefined && parentID === currentTurn;
    const isActive = isCurrent && parentID === activeTurnID;
    const isBeingWritten = isActive && !message.finish;
    // A reply that has only just begun has nothing to show.
    if (isBeingWritten && own.length === 0) continue;

    const mayGoOn = !message.finish || message.finish === "tool-calls";
    const isFollowed = (lastActivityIndex.get(parentID) ?? -1) > index;
    const isNarration = mayGoOn && !hasCompactionPart(own) && own.every((part) => NARRATION_TYPES.has(part.type));
    const hasReasoning = own.some((part) => part.type === "reasoning");
    if (isCurrent && !open && isNarration && (hasReasoning || own.some((part) => part.type === "text"))) {
      if (isFollowed || (isBeingWritten && hasReasoning)) {
        open = openActivity(parentID);
        open.messages.push(message);
        continue;
      }
    }
    const isActivity = isActivityMessage(message, own, activeTurnID);
    const earlier = activityByTurn.get(parentID);
    if (isActivity && earlier && (!isCurrent || !open)) {
      earlier.messages.push(message);
      continue;
    }
    if (isActivity && isCurrent) {
      open ??= openActivity(parentID);
      open.messages.push(message);
      hasTools ||= hasToolPart(own);
      continue;
    }
    if (isCurrent && open && !hasCompactionPart(own)) {
      const hasText = own.some((part) => part.type === "text" && part.text.trim() !== "");
      const isThought = hasTools ? hasReasoning && hasText : hasReasoning || hasText;
      if (isNarration && isThought && (isFollowed || (isBeingWritten && hasReasoning))) {
        open.messages.push(message);
        continue;
      }
      if (hasReasoning) open.messages.push(message);
      addMessageRow(
        message,
        own.filter((part) => part.type !== "reasoning"),
      );
      continue;
    }
    addMessageRow(message, own);
  }
  return rows;
}

/** A reply that called tools, or that the agent wrote on the way to the next step. */
function isActivityMessage(
  message: MessageInfo,
  parts: readonly MessagePart[],
  activeTurnID: string | undefined,
): boolean {
  // A reply to nothing belongs to no turn, and so to no turn's work.
  if (message.role !== "assistant" || !message.parentID || hasCompactionPart(parts)) return false;
  if (message.finish === "tool-calls" && parts.some(isProcessPart)) return true;
  if (!hasToolPart(parts)) return false;
  const isOver = Boolean(message.finish ?? message.error) || finiteTime(message.time.completed) !== undefined;
  return isOver || (activeTurnID !== undefined && message.parentID === activeTurnID);
}

function isProcessPart(part: MessagePart): boolean {
  return part.type === "text" ? part.text.trim() !== "" : part.type === "reasoning" || part.type === "tool";
}
