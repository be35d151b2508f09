import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { parseRecords, spellFolder } from "../../util/engineRecords";
import { base64ByteCount, decodeRawText, type HistoryReads } from "../wire/historyReads";
import type { WindowDeferredRecord } from "./historyWindows";

export const HISTORY_RECORD_MAX_BYTES = 8 * 1024 * 1024;

export type HistoryRecordValue = MessageInfo | MessagePart;

/** `temporary`: other records fill the memory now. Otherwise this record can't be loaded at all. */
export class HistoryBudgetError extends Error {
  override readonly name = "HistoryBudgetError";
  readonly temporary: boolean;

  constructor(message: string, temporary: boolean) {
    super(message);
    this.temporary = temporary;
  }
}

/** Reads a held-back message header or part, slice by slice. */
export async function loadHistoryRecord(
  client: Pick<HistoryReads, "getHistoryContent">,
  directory: string,
  sessionID: string,
  record: WindowDeferredRecord,
  signal: AbortSignal,
): Promise<{ value: HistoryRecordValue; bytes: number; revision: string }> {
  const tooLarge = () => new HistoryBudgetError("History record is too large", false);
  if (record.bytes > HISTORY_RECORD_MAX_BYTES) throw tooLarge();
  let text = "";
  let offset = 0;
  let revision = record.revision;
  let refresh = record.stale === true;
  while (true) {
    const asked = { ...record, revision };
    const slice = await client.getHistoryContent(directory, sessionID, asked, { mode: "raw", offset, refresh }, signal);
    if (slice.mode !== "raw" || slice.offset !== offset || slice.bytes > HISTORY_RECORD_MAX_BYTES) throw tooLarge();
    const data = slice.data ?? "";
    const end = offset + base64ByteCount(data);
    const { nextOffset } = slice;
    if (end > HISTORY_RECORD_MAX_BYTES || (nextOffset !== undefined && nextOffset !== end)) {
      throw new HistoryBudgetError("Invalid history cursor", false);
    }
    text += decodeRawText(data);
    revision = slice.revision;
    refresh = false;
    offset = end;
    if (nextOffset === undefined) break;
  }
  const value = parseRecords(text);
  spellFolder(value, directory);
  const id = record.kind === "part" ? record.partID : record.messageID;
  if (!isPlainRecord(value) || value["sessionID"] !== sessionID || value["id"] !== id) {
    throw new Error("History record scope mismatch");
  }
  if (record.kind === "part") {
    checkPart(value, record.messageID);
    if (isPart(value)) return { value, bytes: offset, revision };
  }
  checkMessage(value);
  if (isMessage(value)) return { value, bytes: offset, revision };
  throw new Error("Invalid history message");
}

const isMessage = (value: object): value is MessageInfo => "role" in value;
const isPart = (value: object): value is MessagePart => "messageID" in value;

function checkMessage(value: PlainRecord): void {
  const { role } = value;
  const created = asPlainRecord(value["time"])?.["created"];
  if ((role !== "user" && role !== "assistant") || !Number.isFinite(created)) {
    throw new Error("Invalid history message");
  }
  if (role === "assistant" && typeof value["parentID"] !== "string") throw new Error("Invalid assistant history");
}

const TOOL_STATUSES: readonly unknown[] = ["pending", "running", "completed", "error"];

function checkPart(value: PlainRecord, messageID: string): void {
  const { type } = value;
  const isText = (key: string) => typeof value[key] === "string";
  if (value["messageID"] !== messageID || !isText("type")) throw new Error("Invalid history part");
  if ((type === "text" || type === "reasoning") && !isText("text")) throw new Error("Invalid history text");
  if (type === "tool" && !TOOL_STATUSES.includes(asPlainRecord(value["state"])?.["status"])) {
    throw new Error("Invalid history tool");
  }
  if (type === "file" && !(isText("url") && isText("mime"))) throw new Error("Invalid history file");
}
