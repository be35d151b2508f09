import type { MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { ApiResponseError, callEngine, type RequestTransport } from "../../util/engineHttp";
import type { HistoricalDraft } from "./draftStore";
import { buildHistoricalDraft, isRestorableUserParts } from "./historicalDraft";
import { PromptRetractError, type PromptRetractReason } from "./historicalDraftError";

const RETRACT_TIMEOUT_MS = 20_000;

const REASON_STATUSES: ReadonlyMap<unknown, number> = new Map([
  ["conflict", 409],
  ["not_found", 404],
  ["remove_failed", 500],
]);

export interface RetractTarget {
  readonly directory: string;
  readonly sessionID: string;
  readonly messageID: string;
}

function isReason(value: unknown, status: number): value is PromptRetractReason {
  return REASON_STATUSES.get(value) === status;
}

/** Why it failed; "unknown" unless the answer speaks of this very message. */
function failureReason(error: unknown, { sessionID, messageID }: RetractTarget): PromptRetractReason {
  if (!(error instanceof ApiResponseError)) return "unknown";
  const { status, body } = error;
  const data =
    isPlainRecord(body) && body["name"] === "SessionPromptRetractError" ? asPlainRecord(body["data"]) : undefined;
  const isOwn = data?.["sessionID"] === sessionID && data["messageID"] === messageID;
  const reason = data?.["reason"];
  return isOwn && isReason(reason, status) ? reason : "unknown";
}

function isOwnPart(value: unknown, { sessionID, messageID }: RetractTarget): value is MessagePart {
  if (!isPlainRecord(value) || typeof value["id"] !== "string") return false;
  if (value["messageID"] !== messageID || value["sessionID"] !== sessionID) return false;
  if (value["type"] === "text") return typeof value["text"] === "string";
  return value["type"] === "file" && typeof value["url"] === "string" && typeof value["mime"] === "string";
}

function readDraft(body: unknown, target: RetractTarget): HistoricalDraft {
  const { info, parts } = asPlainRecord(body) ?? {};
  const message = asPlainRecord(info);
  const isOwn =
    message?.["id"] === target.messageID && message["sessionID"] === target.sessionID && message["role"] === "user";
  const own = Array.isArray(parts) ? parts.filter((part) => isOwnPart(part, target)) : [];
  const isWhole = Array.isArray(parts) && own.length === parts.length && isRestorableUserParts(own);
  if (!isOwn || !isWhole) throw new PromptRetractError("unknown");
  return buildHistoricalDraft(target.directory, target.sessionID, target.messageID, own);
}

/** Asks the engine for a prompt that it hasn't begun to answer. */
export async function retractPrompt(transport: RequestTransport, target: RetractTarget): Promise<HistoricalDraft> {
  const { directory, sessionID, messageID } = target;
  const path = `/session/${encodeURIComponent(sessionID)}/queue/retract`;
  const options = { directory, method: "POST", body: { messageID }, timeoutMs: RETRACT_TIMEOUT_MS } as const;
  const retracted = await callEngine(transport, path, options).catch((error: unknown) => {
    throw new PromptRetractError(failureReason(error, target));
  });
  return readDraft(retracted, target);
}
