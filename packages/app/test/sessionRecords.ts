/** For tests: records of the engine with the fields that a case is about. */
import type {
  EngineEvent,
  EngineEventProperties,
  EngineEventType,
  MessageError,
  MessageInfo,
  MessagePart,
  PublicErrorMetadata,
  QuestionRecord,
  SessionInfo,
  TextPart,
  ToolPart,
  ToolState,
} from "@ostrel/protocol/engine";
import { createEngineInstance, type EngineInstance, type EngineState } from "../src/runtime/store/engineStore";
import { DIRECTORY, testSession } from "./runtime";

export { DIRECTORY, testSession };
export const SESSION = "ses_1";

export const user = (id: string, created: number, fields: Partial<MessageInfo> = {}): MessageInfo => ({
  id,
  sessionID: SESSION,
  role: "user",
  time: { created },
  ...fields,
});

/** A finished answer, unless the fields say otherwise. */
export const reply = (
  id: string,
  parentID: string,
  created: number,
  fields: Partial<MessageInfo> = {},
): MessageInfo => ({
  id,
  sessionID: SESSION,
  role: "assistant",
  parentID,
  time: { created, completed: created + 5 },
  finish: "stop",
  ...fields,
});

export const failure = (message: string, metadata?: PublicErrorMetadata): MessageError => ({
  name: "APIError",
  data: { message, ...(metadata && { metadata }) },
});
export const aborted = { name: "MessageAbortedError", data: { message: "Aborted" } };

export const text = (messageID: string, value: string, fields: Partial<TextPart> = {}): TextPart => ({
  id: `prt_${messageID}`,
  sessionID: SESSION,
  messageID,
  type: "text",
  text: value,
  ...fields,
});

const DONE: ToolState = {
  status: "completed",
  input: {},
  output: "",
  title: "",
  metadata: {},
  time: { start: 1, end: 2 },
};

export const tool = (messageID: string, name: string, state: ToolState = DONE): ToolPart => ({
  id: `prt_${name}_${messageID}`,
  sessionID: SESSION,
  messageID,
  type: "tool",
  tool: name,
  callID: `call_${messageID}`,
  state,
});

/** A background task that is launched, as the completed call shows it. */
export const launch = (messageID: string, taskId: string, sessionId = "ses_child"): ToolPart =>
  tool(messageID, "task", { ...DONE, input: { background: true }, metadata: { background: true, taskId, sessionId } });

export const question = (id: string, fields: Partial<QuestionRecord> = {}): QuestionRecord => ({
  id,
  sessionID: SESSION,
  kind: "ordinary",
  revision: 1,
  questions: [{ header: "", question: "Which one?", options: [{ label: "A" }] }],
  ...fields,
});

/** Parts by their message. */
export function partsByMessage(...parts: readonly MessagePart[]): Record<string, MessagePart[]> {
  const byMessage: Record<string, MessagePart[]> = {};
  for (const part of parts) byMessage[part.messageID] = [...(byMessage[part.messageID] ?? []), part];
  return byMessage;
}

/** A loaded workspace with one loaded session. */
export function testInstance(
  fields: Partial<EngineInstance> & { readonly session?: Partial<SessionInfo> } = {},
): EngineInstance {
  const { session, ...rest } = fields;
  return Object.assign(createEngineInstance(), {
    hydration: "ready",
    sessions: [testSession(SESSION, session)],
    hydrated: { [SESSION]: true },
    statuses: { [SESSION]: { type: "idle" } },
    ...rest,
  });
}

export const stateOf = (instance: EngineInstance, directory = DIRECTORY): EngineState => ({
  instances: { [directory]: instance },
});

export const event = <T extends EngineEventType>(
  type: T,
  properties: EngineEventProperties[T],
  directory = DIRECTORY,
): EngineEvent => ({ directory, payload: { type, properties: { ...properties } } });
