import type {
  BoundedHistoryPage,
  DeferredHistoryRecord,
  FieldPath,
  HistoryContentSlice,
  HistoryPage,
  HistoryPartsPage,
} from "@ostrel/protocol/engine";
import { isCount, isPlainRecord } from "@ostrel/protocol/records";
import { ApiResponseError, callEngine, EngineError, ResponseTooLargeError } from "../../util/engineHttp";
import type { EngineTransport } from "./transport";

const PAGE_MAX_BYTES = 8 * 1024 * 1024;
const PARTS_MAX_BYTES = 64 * 1024;
const CONTENT_MAX_BYTES = 128 * 1024;
const PAGE_MAX_MESSAGES = 200;
const PAGE_MAX_DEFERRED = 3400;
const PARTS_MAX_RECORDS = 16;
const ID_MAX_LENGTH = 200;
const CURSOR_MAX_LENGTH = 2048;
const RAW_MAX_BASE64_CHARS = 87_384;
const TEXT_MAX_CHARS = 8192;
const TEXT_MAX_FIELDS = 24;
const PATH_MAX_ELEMENTS = 32;
const PATH_MAX_NAME_LENGTH = 512;

interface HistoryContentOptions {
  readonly mode?: "text" | "raw" | undefined;
  readonly offset?: number | undefined;
  readonly fieldsOffset?: number | undefined;
  readonly field?: FieldPath | undefined;
  /** Takes whatever revision the engine has now. */
  readonly refresh?: boolean | undefined;
}

/** The bounded view of a long conversation. Replies are capped, and refused unless they keep the view's promises. */
export interface HistoryReads {
  getHistoryPage(
    directory: string,
    sessionID: string,
    page: { readonly limit: number; readonly cursor?: string | undefined },
    signal?: AbortSignal,
  ): Promise<HistoryPage | BoundedHistoryPage>;
  getHistoryParts(
    directory: string,
    sessionID: string,
    messageID: string,
    cursor?: string,
    signal?: AbortSignal,
  ): Promise<HistoryPartsPage>;
  getHistoryContent(
    directory: string,
    sessionID: string,
    record: DeferredHistoryRecord,
    options?: HistoryContentOptions,
    signal?: AbortSignal,
  ): Promise<HistoryContentSlice>;
}

const unreadable = (message: string) => new EngineError("unreadable", message);

export function createHistoryReads(transport: EngineTransport): HistoryReads {
  async function read(
    directory: string,
    sessionID: string,
    path: string,
    query: Record<string, string>,
    maxBytes: number,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const route = `/session/${encodeURIComponent(sessionID)}/${path}?${new URLSearchParams(query)}`;
    const reply = await callEngine(transport, route, { directory, signal, maxBytes }).catch((error: unknown) => {
      // Only the status is kept: the engine's text may quote the conversation.
      if (error instanceof ApiResponseError) throw new ApiResponseError(error.status, "History content unavailable");
      const cause = error instanceof EngineError ? error.cause : undefined;
      if (!(cause instanceof ResponseTooLargeError)) throw error;
      throw new EngineError("unreadable", "History response exceeds byte limit", { cause });
    });
    if (reply === undefined) throw unreadable("Missing history response");
    return reply;
  }

  return {
    async getHistoryPage(directory, sessionID, { limit, cursor }, signal) {
      const query = { limit: String(limit), view: "bounded-v1", ...(cursor && { cursor }) };
      const reply = await read(directory, sessionID, "message/page", query, PAGE_MAX_BYTES, signal);
      if (isPlainRecord(reply) && !("view" in reply) && !("deferred" in reply)) {
        if (isValidMessagesPage(reply)) return reply;
        throw unreadable("Invalid legacy history response");
      }
      if (!isBoundedPage(reply, sessionID)) throw unreadable("Invalid bounded history response");
      if (!ownsItsRecords(reply)) throw unreadable("Invalid history ownership window");
      return reply;
    },

    async getHistoryParts(directory, sessionID, messageID, cursor, signal) {
      const query = { messageID, ...(cursor && { cursor }) };
      const reply = await read(directory, sessionID, "history/parts", query, PARTS_MAX_BYTES, signal);
      if (!isPartsPage(reply, messageID, cursor)) throw unreadable("Invalid history parts response");
      return reply;
    },

    async getHistoryContent(directory, sessionID, record, options = {}, signal) {
      const { mode = "text", offset = 0, fieldsOffset = 0, field, refresh = false } = options;
      const query = {
        messageID: record.messageID,
        mode,
        offset: String(offset),
        fieldsOffset: String(fieldsOffset),
        ...(record.partID !== undefined && { partID: record.partID }),
        ...(!refresh && { revision: record.revision }),
        ...(field && { field: JSON.stringify(field) }),
      };
      const reply = await read(directory, sessionID, "history/content", query, CONTENT_MAX_BYTES, signal);
      if (
        !isContentSlice(reply) ||
        reply.mode !== mode ||
        reply.messageID !== record.messageID ||
        reply.partID !== record.partID ||
        (!refresh && reply.revision !== record.revision) ||
        reply.offset !== offset
      ) {
        throw unreadable("Invalid history content response");
      }
      if (mode === "raw") checkRawSlice(reply);
      else if (!isTextSlice(reply, fieldsOffset)) throw unreadable("Invalid history text response");
      return reply;
    },
  };
}

function isDeferredHistoryRecord(value: unknown): value is DeferredHistoryRecord {
  return (
    isPlainRecord(value) &&
    (value["kind"] === "message" || value["kind"] === "parts" || (value["kind"] === "part" && isId(value["partID"]))) &&
    isId(value["messageID"]) &&
    isRevision(value["revision"]) &&
    isCount(value["bytes"]) &&
    Number.isFinite(value["created"]) &&
    (value["cursor"] === undefined || isText(value["cursor"], CURSOR_MAX_LENGTH))
  );
}

/** A page of an engine without the bounded view. */
export function isValidMessagesPage(value: unknown): value is HistoryPage {
  if (!isPlainRecord(value)) return false;
  const cursor = value["nextCursor"] ?? null;
  return (
    Array.isArray(value["messages"]) &&
    typeof value["hasMore"] === "boolean" &&
    (cursor === null || typeof cursor === "string") &&
    (!value["hasMore"] || Boolean(cursor))
  );
}

function isBoundedPage(value: unknown, sessionID: string): value is BoundedHistoryPage {
  if (!isPlainRecord(value)) return false;
  const { messages, deferred, window, hasMore, nextCursor = null } = value;
  return (
    value["version"] === 1 &&
    value["view"] === "bounded-v1" &&
    isList(messages, PAGE_MAX_MESSAGES, (entry) => isEntryOf(entry, sessionID)) &&
    isList(deferred, PAGE_MAX_DEFERRED, isDeferredHistoryRecord) &&
    isList(
      window,
      PAGE_MAX_MESSAGES,
      (item) => isPlainRecord(item) && isId(item["id"]) && Number.isFinite(item["created"]),
    ) &&
    typeof value["incomplete"] === "boolean" &&
    typeof hasMore === "boolean" &&
    (hasMore ? typeof nextCursor === "string" && nextCursor !== "" : nextCursor === null)
  );
}

function isEntryOf(value: unknown, sessionID: string): boolean {
  if (!isPlainRecord(value)) return false;
  const { info, parts } = value;
  return (
    isPlainRecord(info) &&
    info["sessionID"] === sessionID &&
    Array.isArray(parts) &&
    parts.every((part) => isPlainRecord(part) && part["sessionID"] === sessionID && part["messageID"] === info["id"])
  );
}

/** Each covered message once, and no record of any other. */
function ownsItsRecords(page: BoundedHistoryPage): boolean {
  const ids = new Set(page.window.map((item) => item.id));
  return (
    ids.size === page.window.length &&
    page.messages.every((entry) => ids.has(entry.info.id)) &&
    page.deferred.every((record) => ids.has(record.messageID))
  );
}

function isPartsPage(value: unknown, messageID: string, cursor: string | undefined): value is HistoryPartsPage {
  if (!isPlainRecord(value)) return false;
  const next = value["nextCursor"] ?? null;
  return (
    value["version"] === 1 &&
    isRevision(value["revision"]) &&
    isList(
      value["records"],
      PARTS_MAX_RECORDS,
      (record) => isDeferredHistoryRecord(record) && record.kind === "part" && record.messageID === messageID,
    ) &&
    (next === null || (isText(next, CURSOR_MAX_LENGTH) && next !== "" && next !== cursor))
  );
}

function isContentSlice(value: unknown): value is HistoryContentSlice {
  return (
    isPlainRecord(value) &&
    value["version"] === 1 &&
    isRevision(value["revision"]) &&
    isCount(value["bytes"]) &&
    (value["nextOffset"] === undefined || typeof value["nextOffset"] === "number")
  );
}

function checkRawSlice({ data, bytes, offset, nextOffset }: HistoryContentSlice): void {
  if (
    typeof data !== "string" ||
    data.length > RAW_MAX_BASE64_CHARS ||
    data.length % 4 !== 0 ||
    !/^[A-Za-z0-9+/]*={0,2}$/.test(data)
  ) {
    throw unreadable("Invalid history content bytes");
  }
  const count = base64ByteCount(data);
  const end = offset + count;
  const isLast = nextOffset === undefined;
  if (end > bytes || (isLast ? end !== bytes : nextOffset !== end || count === 0)) {
    throw unreadable("Invalid history content cursor");
  }
  decodeRawText(data);
}

export function base64ByteCount(base64: string): number {
  const padding = base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0;
  return (base64.length / 4) * 3 - padding;
}

/** The text of a raw slice; fails when it cuts a character. */
export function decodeRawText(base64: string): string {
  const units = atob(base64);
  const bytes = new Uint8Array(units.length);
  // `Uint8Array.from` with a callback takes seconds for a record of some megabytes.
  for (let index = 0; index < units.length; index += 1) bytes[index] = units.charCodeAt(index);
  return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
}

function isTextSlice(slice: HistoryContentSlice, fieldsOffset: number): boolean {
  const { text, totalChars, field, fields, offset, nextOffset, nextFieldsOffset } = slice;
  if (typeof text !== "string" || text.length > TEXT_MAX_CHARS || !isCount(totalChars)) return false;
  const end = offset + text.length;
  return (
    end <= totalChars &&
    (nextOffset === undefined ? end === totalChars : nextOffset === end && text !== "") &&
    (field === undefined || isFieldPath(field)) &&
    isList(
      fields,
      TEXT_MAX_FIELDS,
      (item) => isPlainRecord(item) && isFieldPath(item["path"]) && isCount(item["chars"]),
    ) &&
    slice.fieldsOffset === fieldsOffset &&
    (nextFieldsOffset === undefined || (isCount(nextFieldsOffset) && nextFieldsOffset > fieldsOffset))
  );
}

function isFieldPath(value: unknown): value is FieldPath {
  return isList(value, PATH_MAX_ELEMENTS, (item) => isText(item, PATH_MAX_NAME_LENGTH) || isCount(item));
}

function isList(value: unknown, maxLength: number, isItem: (item: unknown) => boolean): value is unknown[] {
  return Array.isArray(value) && value.length <= maxLength && value.every(isItem);
}

const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === "string" && value.length <= maxLength;
const isId = (value: unknown): value is string => isText(value, ID_MAX_LENGTH);
const isRevision = (value: unknown): boolean => typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
