import type { BoundedHistoryPage, HistoryPage, MessageEntry } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { EngineInstance } from "../store/engineStore";
import type { LoadedHistoryPage } from "./historyPages";
import { getHistoryWindowState, type HistoryWindowPatch, type WindowDeferredRecord } from "./historyWindows";

/** What events did to a held session while a page of it was under way. */
export interface TouchedRecords {
  readonly messages: Set<string>;
  readonly removedMessages: Set<string>;
  readonly parts: Map<string, Set<string>>;
  /** By message and part: an event has brought the whole part, or removed it. */
  readonly completedParts: Map<string, "full" | "removed">;
}

export const isBounded = (page: HistoryPage): page is BoundedHistoryPage =>
  "view" in page && page.view === "bounded-v1";

const partKey = (messageID: string, partID: string) => `${messageID}\0${partID}`;

export function noteTouched(load: TouchedRecords, type: string, properties: Readonly<Record<string, unknown>>): void {
  if (type === "message.updated" || type === "message.removed") {
    const id = type === "message.updated" ? asPlainRecord(properties["info"])?.["id"] : properties["messageID"];
    if (typeof id !== "string") return;
    load.messages.add(id);
    if (type === "message.removed") load.removedMessages.add(id);
    else load.removedMessages.delete(id);
    return;
  }
  if (type !== "message.part.updated" && type !== "message.part.removed") return;
  const part = asPlainRecord(properties["part"]);
  const messageID = part?.["messageID"] ?? properties["messageID"];
  const partID = part?.["id"] ?? properties["partID"];
  if (typeof messageID !== "string" || typeof partID !== "string") return;
  load.parts.set(messageID, (load.parts.get(messageID) ?? new Set()).add(partID));
  const key = partKey(messageID, partID);
  if (type === "message.part.removed") load.completedParts.set(key, "removed");
  else if (typeof properties["delta"] !== "string") load.completedParts.set(key, "full");
  else if (load.completedParts.get(key) === "removed") load.completedParts.delete(key);
}

/**
 * A page leaves out large parts. Files and finished calls never change: those that are held stay, as if an event had just
 * brought them. Else the steps of a turn would vanish at its end until their output has been read again.
 */
function keepHeldParts(page: HistoryPage, load: TouchedRecords, instance: EngineInstance): void {
  for (const { messageID, partID } of isBounded(page) ? page.deferred : []) {
    const part = instance.parts[messageID]?.find(({ id }) => id === partID);
    const isFinal = part?.type === "file" || (part?.type === "tool" && /^(?:completed|error)$/.test(part.state.status));
    if (isFinal) noteTouched(load, "message.part.updated", { part });
  }
}

/** The page with the store's version of all that events touched while it was under way. */
export function composePage(
  page: HistoryPage,
  load: TouchedRecords,
  instance: EngineInstance,
  sessionID: string,
): MessageEntry[] {
  keepHeldParts(page, load, instance);
  const { messages } = page;
  const touched = new Set([...load.messages, ...load.parts.keys()]);
  if (touched.size === 0) return [...messages];
  const fetched = new Map(messages.map((entry) => [entry.info.id, entry]));
  const stored = new Map(instance.messages[sessionID]?.map((message) => [message.id, message]));
  const entries = messages.filter((entry) => !touched.has(entry.info.id));
  for (const id of touched) {
    const [pageEntry, message] = [fetched.get(id), stored.get(id)];
    const isMessageTouched = load.messages.has(id);
    const info = isMessageTouched ? message : (pageEntry?.info ?? message);
    if (!info) continue;
    const storeParts = instance.parts[id] ?? [];
    const touchedParts = load.parts.get(id) ?? new Set();
    const untouched = (pageEntry?.parts ?? storeParts).filter((part) => !touchedParts.has(part.id));
    entries.push({ info, parts: [...untouched, ...storeParts.filter((part) => touchedParts.has(part.id))] });
  }
  return entries;
}

/** What of the conversation is held back for its size, after this page. */
export function boundedFields(
  directory: string,
  sessionID: string,
  older: boolean,
  load: TouchedRecords,
  page: LoadedHistoryPage,
): HistoryWindowPatch {
  const state = getHistoryWindowState(directory, sessionID);
  if (!isBounded(page)) {
    return state.bounded ? { bounded: undefined, deferred: undefined, incomplete: undefined } : {};
  }
  const covered = new Set(page.window.map((each) => each.id));
  const oldest = page.window[0];
  const stillApplies = (record: WindowDeferredRecord) => {
    if (older) return true;
    return page.hasMore && !(oldest && record.created > oldest.created);
  };
  const kept = (state.deferred ?? []).filter((record) => !covered.has(record.messageID) && stillApplies(record));
  const added = page.deferred.flatMap((record): WindowDeferredRecord[] => {
    const { messageID, partID = "", kind } = record;
    if (load.removedMessages.has(messageID) || (kind === "message" && load.messages.has(messageID))) return [];
    if (load.completedParts.has(partKey(messageID, partID))) return [];
    const touched = load.parts.get(messageID);
    const isStale = kind === "parts" ? Boolean(touched?.size) : (touched?.has(partID) ?? false);
    return [isStale ? { ...record, stale: true, invalidated: 1 } : record];
  });
  return {
    bounded: true,
    deferred: [...kept, ...added],
    incomplete: page.incomplete || (state.incomplete === true && (older || page.hasMore)),
  };
}
