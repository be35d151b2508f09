import type { MessageInfo, MessagePart, TextPart, ToolPart } from "@ostrel/protocol/engine";
import type { PartsByMessage } from "../src/thread/models/records";

/** Records of the engine for tests. What isn't given is plausible: a completed call in the answer "msg_a". */
const PLACE = { sessionID: "ses_1", messageID: "msg_a" };

export function toolPart(tool: string, state: object = {}, place: object = {}): ToolPart {
  const filled = { status: "completed", input: {}, metadata: {}, output: "", title: undefined, ...state };
  // The engine's JSON isn't checked either when it comes in.
  return JSON.parse(
    JSON.stringify({ ...PLACE, id: "prt_1", callID: "call_1", type: "tool", tool, state: filled, ...place }),
  );
}

export function textPart(text: string, fields: Partial<TextPart> = {}): TextPart {
  return { ...PLACE, id: "prt_t", type: "text", text, ...fields };
}

export function userMessage(id: string, created: number, fields: Partial<MessageInfo> = {}): MessageInfo {
  return { id, sessionID: PLACE.sessionID, role: "user", time: { created }, ...fields };
}

/** Finished, unless `finish` says something else. */
export function answerMessage(id: string, created: number, fields: Partial<MessageInfo> = {}): MessageInfo {
  const time = { created, completed: created + 1 };
  return { id, sessionID: PLACE.sessionID, role: "assistant", parentID: "msg_u", finish: "stop", time, ...fields };
}

/** Puts parts into their message. */
export function partsIn(messageID: string, ...parts: readonly MessagePart[]): PartsByMessage {
  return { [messageID]: parts.map((part) => ({ ...part, messageID })) };
}
