import { createHash } from "node:crypto";
import type {
  BoundedHistoryPage,
  DeferredHistoryRecord,
  HistoryContentSlice,
  HistoryPage,
  MessageEntry,
} from "@ostrel/protocol/engine";
import { type Call, HttpError, queryNumber } from "./http";

/** A page may have 8 MiB. What it can't hold, like large pictures, is read piece by piece. */
const PAGE_BYTES = 7 * 1024 * 1024;
const SLICE_BYTES = 64 * 1024;

const contentOf = (value: unknown) => Buffer.from(JSON.stringify(value));
const revisionOf = (content: Buffer) => createHash("sha256").update(content).digest("hex");

/** Leaves out the largest parts until the rest fits. */
export function boundPage(page: HistoryPage): HistoryPage | BoundedHistoryPage {
  let bytes = contentOf(page).length;
  if (bytes <= PAGE_BYTES) return page;
  const { messages } = page;
  const parts = messages
    .flatMap(({ info, parts }) => parts.map((part) => ({ part, created: info.time.created, content: contentOf(part) })))
    .sort((a, b) => b.content.length - a.content.length);
  const deferred: DeferredHistoryRecord[] = [];
  for (const { part, created, content } of parts) {
    if (bytes <= PAGE_BYTES) break;
    bytes -= content.length;
    const { id: partID, messageID } = part;
    deferred.push({ kind: "part", messageID, partID, revision: revisionOf(content), bytes: content.length, created });
  }
  const leftOut = new Set(deferred.map(({ partID }) => partID));
  return {
    ...page,
    version: 1,
    view: "bounded-v1",
    incomplete: false,
    messages: messages.map(({ info, parts }) => ({ info, parts: parts.filter(({ id }) => !leftOut.has(id)) })),
    deferred,
    window: messages.map(({ info }) => ({ id: info.id, created: info.time.created })),
  };
}

/** A piece of a part that a page has left out, as it is written in a page. */
export function readHistoryContent(messages: MessageEntry[], call: Call): HistoryContentSlice {
  const { query } = call;
  const [messageID, partID] = [query.get("messageID") ?? "", query.get("partID") ?? ""];
  const message = messages.find(({ info }) => info.id === messageID);
  const part = message?.parts.find(({ id }) => id === partID);
  if (!part) throw new HttpError(404, "Part not found");
  if (query.get("mode") !== "raw") throw new HttpError(400, "Only raw content can be read");
  const content = contentOf(part);
  const revision = revisionOf(content);
  if ((query.get("revision") ?? revision) !== revision) throw new HttpError(409, "The part has changed");
  const offset = queryNumber(call, "offset", 0, 0, content.length);
  let end = Math.min(content.length, offset + SLICE_BYTES);
  // The end moves on until no character is cut.
  while (end < content.length && ((content[end] ?? 0) & 0xc0) === 0x80) end -= 1;
  const data = content.toString("base64", offset, end);
  const more = end < content.length && { nextOffset: end };
  return { version: 1, mode: "raw", messageID, partID, revision, bytes: content.length, offset, data, ...more };
}
