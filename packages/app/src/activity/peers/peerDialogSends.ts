import { LimitedMap } from "@ostrel/protocol/collections";
import { asPlainRecord } from "@ostrel/protocol/records";
import { requestFailureText } from "../../i18n/requestFailures";
import { inLanguage } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { type PeerSendReceipt, sendPeerMessage } from "../../session/actions/peers";
import { onPageEvent, sendPageEvent } from "../../util/pageEvents";
import { perOwner } from "../../util/store";

/** A letter outlives the dialog that it was written in: the unsent text is kept, and a sending that has begun goes on. */

export interface PeerDialogDraft {
  readonly targetID: string;
  readonly message: string;
  readonly notify: boolean;
}

export const EMPTY_PEER_DRAFT: PeerDialogDraft = Object.freeze({ targetID: "", message: "", notify: false });
const MAX_DRAFTS = 40;

const stateOf = perOwner((_runtime: EngineRuntime) => ({
  drafts: new LimitedMap<string, PeerDialogDraft>(MAX_DRAFTS),
  inFlight: new Set<string>(),
}));

export function peerDialogKey(directory: string, sessionID: string): string {
  return `${directory}\0${sessionID}`;
}

export function readPeerDraft(runtime: EngineRuntime, key: string): PeerDialogDraft {
  return stateOf(runtime).drafts.get(key) ?? EMPTY_PEER_DRAFT;
}

export function savePeerDraft(runtime: EngineRuntime, key: string, draft: PeerDialogDraft): void {
  const { drafts } = stateOf(runtime);
  drafts.delete(key);
  if (draft.message !== "" || draft.notify) drafts.set(key, draft);
}

export function isPeerSendInFlight(runtime: EngineRuntime, key: string): boolean {
  return stateOf(runtime).inFlight.has(key);
}

const ACCEPTED_STATUSES: ReadonlySet<string> = new Set(["delivered", "queued", "held", "subscribed"]);

export function isAcceptedReceipt({ success, status }: PeerSendReceipt): boolean {
  return success && ACCEPTED_STATUSES.has(status);
}

export interface PeerSendOutcome {
  readonly result?: PeerSendReceipt;
  readonly error?: string;
}

/** Sends once. The result is shown in the dialog that is open for the conversation by then. */
export async function sendPeerDialogMessage(
  runtime: EngineRuntime,
  directory: string,
  sessionID: string,
  { targetID, message, notify }: PeerDialogDraft,
): Promise<void> {
  const key = peerDialogKey(directory, sessionID);
  const { drafts, inFlight } = stateOf(runtime);
  if (inFlight.has(key)) return;
  inFlight.add(key);
  let outcome: PeerSendOutcome;
  try {
    const result = await sendPeerMessage(runtime, directory, sessionID, targetID, message, notify);
    if (isAcceptedReceipt(result)) drafts.delete(key);
    outcome = { result };
  } catch (error) {
    const reason = requestFailureText(error, inLanguage("请求未完成", "The request did not finish"));
    outcome = {
      error: `${reason.replace(/[。.]$/, "")}${inLanguage("。内容已保留，未自动重发。", ". Your text is kept; nothing is sent again by itself.")}`,
    };
  }
  inFlight.delete(key);
  sendPageEvent("ostrel:peer-send-settled", { runtime, key, ...outcome });
}

export function onPeerSendSettled(
  runtime: EngineRuntime,
  key: string,
  handle: (outcome: PeerSendOutcome) => void,
): () => void {
  return onPageEvent("ostrel:peer-send-settled", (detail) => {
    const event = asPlainRecord(detail);
    if (event?.["runtime"] !== runtime || event["key"] !== key) return;
    const { result, error } = event;
    if (isReceipt(result)) handle({ result });
    else if (typeof error === "string") handle({ error });
  });
}

function isReceipt(value: unknown): value is PeerSendReceipt {
  return typeof asPlainRecord(value)?.["status"] === "string";
}
