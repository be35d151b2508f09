import type { MessageInfo } from "@ostrel/protocol/engine";
import type { PartsByMessage } from "./records";

/** So many of the latest messages are read each time: it is mostly these that change. */
const LATEST_MESSAGES = 50;

export interface MessageReader<T> {
  /** Something to gather in, on top of what was gathered from older messages. */
  begin(older?: T): T;
  read(found: T, message: MessageInfo, parts: PartsByMessage): void;
}

/**
 * Gathers something from all messages of a conversation, the first one first. What older messages gave is kept for as
 * long as they don't change, so that a step costs the same after fifty messages and after thousands.
 */
export function createMessageGatherer<T>({ begin, read }: MessageReader<T>) {
  let older = begin();
  let count = 0;
  /** `unchanged`: as many messages from the first on are what they were the last time. */
  return (messages: readonly MessageInfo[], parts: PartsByMessage, unchanged: number): T => {
    if (unchanged < count) {
      older = begin();
      count = 0;
    }
    const latest = messages.length - LATEST_MESSAGES;
    if (latest - count >= LATEST_MESSAGES) {
      for (const message of messages.slice(count, latest)) read(older, message, parts);
      count = latest;
    }
    const found = begin(older);
    for (const message of messages.slice(count)) read(found, message, parts);
    return found;
  };
}
