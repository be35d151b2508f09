import type { MessageInfo } from "@ostrel/protocol/engine";
import {
  isCompactionRequestMessage,
  isCompactionSummaryMessage,
  isCompactionSummaryWithoutError,
  type PartsByMessage,
  partsOf,
} from "../../thread/models/records";
import { hasTimelineContent } from "./rows";

/** Which messages of a session become rows. */

export interface ConversationMessages {
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
  /** The prompt that was put in because the session has none. */
  readonly syntheticMessageID?: string | undefined;
}

/** A subagent's session may begin with the answer: its task then stands in as the prompt. */
export function compactConversationMessages(input: {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
  readonly fallbackUserPrompt?: string | undefined;
}): ConversationMessages {
  const { sessionID, messages, partsByMessageID } = input;
  const prompt = input.fallbackUserPrompt?.trim() ?? "";
  if (prompt === "" || messages.some((message) => message.role === "user")) return { messages, partsByMessageID };
  const first = messages.find((message) => message.role === "assistant");
  const parentID = first?.parentID;
  const isFree = parentID !== undefined && !messages.some((message) => message.id === parentID);
  const id = isFree ? parentID : `ostrel-subagent-fallback:${encodeURIComponent(sessionID)}`;
  const times = messages.map((message) => message.time.created).filter(Number.isFinite);
  const message: MessageInfo = {
    id,
    sessionID,
    role: "user",
    time: { created: times.length > 0 ? Math.max(0, Math.min(...times) - 1) : 0 },
    agent: first?.agent ?? "subagent",
    model: { providerID: first?.providerID ?? "", modelID: first?.modelID ?? "" },
  };
  const part = { id: `${id}:text`, sessionID, messageID: id, type: "text" as const, text: prompt };
  return {
    messages: [message, ...messages],
    partsByMessageID: { ...partsByMessageID, [id]: [part] },
    syntheticMessageID: id,
  };
}

export function dropFailedCompactionSummaries(messages: readonly MessageInfo[]): readonly MessageInfo[] {
  return messages.filter((message) => !isCompactionSummaryMessage(message) || !message.error);
}

/** Leaves out empty replies, and each compaction that another row already tells of. */
export function filterTimelineMessages(
  allMessages: readonly MessageInfo[],
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
): readonly MessageInfo[] {
  const requests = new Set(
    allMessages.filter((message) => isCompactionRequestMessage(message, parts)).map((message) => message.id),
  );
  const seenSummaries = new Set<string>();
  return messages.filter((message) => {
    if (isCompactionSummaryWithoutError(message)) {
      const key = message.parentID ?? message.id;
      if (requests.has(key) || seenSummaries.has(key)) return false;
      seenSummaries.add(key);
      return true;
    }
    return message.role === "user" || message.error !== undefined || hasTimelineContent(partsOf(parts, message.id));
  });
}
