import { systemTimers, type Timers, withTimeout } from "@ostrel/protocol/async";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import type { DeliveryAnswer } from "../knowledge/gate";

const PAGE_MESSAGES = 50;
const READ_TIMEOUT_MS = 8_000;

/**
 * Asks the engine whether it has an entry's message. "missing" is a proof too: its history was read back beyond the
 * time of sending.
 */
export async function confirmQueuedDelivery(
  { api, actions }: Pick<EngineRuntime, "api" | "actions">,
  entry: SendQueueEntry,
  timers: Timers = systemTimers,
): Promise<DeliveryAnswer> {
  const { directory, sessionID, messageID, sentAt = entry.createdAt } = entry;
  if (!messageID) return "unknown";
  try {
    for (let cursor: string | undefined; ; ) {
      const request = { limit: PAGE_MESSAGES, cursor };
      const { messages, hasMore, nextCursor } = await withTimeout(
        (signal) => api.getMessagesPage(directory, sessionID, request, signal),
        { timeoutMs: READ_TIMEOUT_MS, timers },
      );
      const found = messages.find(({ info }) => info.id === messageID);
      if (found) {
        if (found.info.role !== "user" || found.parts.length === 0) return "unknown";
        actions.insertMessage(directory, found);
        return "accepted";
      }
      if (!hasMore || messages.some(({ info }) => info.time.created < sentAt)) return "missing";
      if (!nextCursor || nextCursor === cursor) return "unknown";
      cursor = nextCursor;
    }
  } catch {
    // Without an answer nothing is proved.
    return "unknown";
  }
}
