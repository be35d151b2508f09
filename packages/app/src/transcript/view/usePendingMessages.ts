import { useState } from "react";
import {
  hasDisplayableUserContent,
  type PendingItem,
  partitionQueuedMessages,
  type QueuedMessagesCache,
} from "../../prompts/queued/queuedMessages";
import { EMPTY_LIST } from "../../runtime/provider/hooks";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { partsOf } from "../../thread/models/records";
import { hasCompactionPart } from "../timeline/rows";
import type { ThreadModel } from "./useThreadModel";

export interface PendingMessages {
  /** Stand above the composer. */
  readonly tray: readonly SendQueueEntry[];
  /** Stand in the conversation, by the message that will take their place. */
  readonly inRows: ReadonlyMap<string, PendingItem>;
  readonly trailing: readonly PendingItem[];
  readonly fingerprint: string;
  readonly dismiss: (item: SendQueueEntry) => void;
}

const NO_ITEMS: readonly PendingItem[] = [];

/** Prompts that were sent and that the engine doesn't show yet: the user sees them at once. */
export function usePendingMessages(
  model: ThreadModel,
  directory: string,
  sessionID: string,
  isMain: boolean,
): PendingMessages {
  const [memory] = useState<{ cache?: QueuedMessagesCache | undefined }>(() => ({}));
  const { queuedItems: items, rows, visibleMessages, viewParts: parts, instance } = model;
  const dismiss = (item: SendQueueEntry) => {
    if (memory.cache?.item?.id === item.id) memory.cache = undefined;
  };
  const remembered = memory.cache?.item;
  if (!isMain || (items.length === 0 && !remembered)) {
    return { tray: isMain ? items : EMPTY_LIST, inRows: new Map(), trailing: NO_ITEMS, fingerprint: "", dismiss };
  }

  const wanted = new Set([...items, ...(remembered ? [remembered] : [])].flatMap(({ messageID }) => messageID ?? []));
  const canonicalRows = new Set<string>();
  const renderedCanonical = new Set<string>();
  const answered = new Set<string>();
  for (const row of rows) {
    const turnID = row.kind === "activity-turn" ? row.turnID : (row.message.parentID ?? "");
    if (wanted.has(turnID)) answered.add(turnID);
    if (row.kind !== "message" || row.message.role !== "user" || !wanted.has(row.message.id)) continue;
    canonicalRows.add(row.message.id);
    const own = partsOf(parts, row.message.id);
    if (!hasCompactionPart(own) && hasDisplayableUserContent(own)) renderedCanonical.add(row.message.id);
  }
  const visible = new Set(visibleMessages.map(({ id }) => id));
  const hidden = (instance?.messages[sessionID] ?? []).filter(({ id, role }) => role === "user" && !visible.has(id));
  const { rail, pending, cache } = partitionQueuedMessages({
    directory,
    sessionID,
    items,
    visibleMessages,
    parts,
    canonicalRows,
    renderedCanonical,
    answered,
    hidden: new Set(hidden.map(({ id }) => id)),
    cache: memory.cache,
  });
  memory.cache = cache;
  const hasRow = ({ item }: PendingItem) => item.messageID !== undefined && canonicalRows.has(item.messageID);
  return {
    tray: rail,
    inRows: new Map(pending.filter(hasRow).map((each) => [each.item.messageID ?? "", each])),
    trailing: pending.filter((each) => !hasRow(each)),
    fingerprint: pending
      .map(({ item, syncing }) => [item.id, item.messageID, item.state, syncing ? 1 : 0].join(":"))
      .join("|"),
    dismiss,
  };
}
