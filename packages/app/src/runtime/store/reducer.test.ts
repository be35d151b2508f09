import type {
  EngineEvent,
  EngineEventProperties,
  EngineEventType,
  MessageInfo,
  MessagePart,
  QuestionRecord,
} from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { DIRECTORY, testMessage, testSession } from "../../../test/runtime";
import { createEngineClient } from "../wire/engineClient";
import { createEngineTransport } from "../wire/transport";
import { createEngineStore } from "./createEngineStore";
import type { EngineInstance } from "./engineStore";

const sessionID = "ses_1";

const event = <T extends EngineEventType>(type: T, properties: EngineEventProperties[T]): EngineEvent => ({
  directory: DIRECTORY,
  payload: { type, properties: Object.fromEntries(Object.entries(properties)) },
});
type Events = readonly EngineEvent[];

function apply(events: Events, isSelected = false): EngineInstance {
  const store = createEngineStore(createEngineClient(createEngineTransport("http://127.0.0.1:1")), {
    loadSession: async () => {},
    isSelected: () => isSelected,
    messageCap: 2,
  });
  const instance = store.ensureInstance(DIRECTORY);
  instance.hydrated[sessionID] = true;
  store.applyEvents(structuredClone(events));
  return instance;
}

const message = (id: string, created: number) => {
  const { info, parts } = testMessage(sessionID, id, created);
  return [event("message.updated", { info }), ...parts.map((part) => event("message.part.updated", { part }))];
};

test.each([
  ["loses its oldest message with its parts", false, ["msg_a", "msg_b"]],
  ["keeps all while the user looks at it", true, ["msg_c", "msg_a", "msg_b"]],
])("a session above its cap %s", (_name, isSelected, ids) => {
  const instance = apply([...message("msg_b", 2), ...message("msg_c", 1), ...message("msg_a", 2)], isSelected);
  expect(instance.messages[sessionID]?.map(({ id }) => id)).toEqual(ids);
  expect(Object.keys(instance.parts).sort()).toEqual(ids.toSorted());
});

test("a reply of the same moment stands below its prompt, however the engine makes its ids", () => {
  const [prompt, reply] = [testMessage(sessionID, "msg_b", 1).info, testMessage(sessionID, "msg_a", 1).info];
  const { messages } = apply([
    event("message.updated", { info: { ...prompt, role: "user" } }),
    event("message.updated", { info: { ...reply, role: "assistant", parentID: "msg_b" } }),
  ]);
  expect(messages[sessionID]?.map(({ id }) => id)).toEqual(["msg_b", "msg_a"]);
});

test.each([
  ["end_turn", "stop"],
  ["length", "stop"],
  ["tool_use", "tool-calls"],
  ["FUNCTION_CALL", "tool-calls"],
  [{ reason: "stop" }, "stop"],
])("a reply that ended with %s", (finish, expected) => {
  const info = { ...testMessage(sessionID, "msg_a", 1).info, finish } as MessageInfo;
  expect(apply([event("message.updated", { info })]).messages[sessionID]).toMatchObject([{ finish: expected }]);
});

test.each([
  ["c", { text: "abc", synthetic: true }],
  ["", { text: "abc" }],
])("a text with the delta %j", (delta, expected) => {
  const key = { id: "prt_1", sessionID, messageID: "msg_1", type: "text" } as const;
  const first: MessagePart = { ...key, text: "ab", synthetic: true };
  const { parts } = apply([
    event("message.part.updated", { part: first }),
    event("message.part.updated", { part: { ...key, text: "abc" }, delta }),
  ]);
  expect(parts["msg_1"]).toEqual([{ ...key, ...expected }]);
});

const question = (fields: Partial<QuestionRecord> = {}) =>
  event("question.updated", { id: "que_1", sessionID, kind: "ordinary", questions: [], ...fields });
const settled = { sessionID, requestID: "que_1" };

test.each<[string, Events, readonly Partial<QuestionRecord>[]]>([
  ["an older revision", [question({ revision: 2 }), question({ revision: 1 }), question()], [{ revision: 2 }]],
  ["a late copy of an answered one", [event("question.replied", settled), question()], []],
  [
    "a new revision of an answered one",
    [question({ revision: 1, status: "answered" }), question({ revision: 2 })],
    [{}],
  ],
  ["the close of one that timed out", [question({ status: "timed-out" }), event("question.rejected", settled)], [{}]],
])("the open questions after %s", (_name, events, open) => {
  expect(apply(events).questions[sessionID]).toMatchObject(open);
});

test.each<[string, Events]>([
  [
    "is deleted, whatever comes late",
    [event("session.deleted", { info: { id: sessionID } }), event("session.updated", { info: testSession(sessionID) })],
  ],
  ["moves to another workspace", [event("session.updated", { info: testSession(sessionID, { directory: "/work/" }) })]],
])("nothing stays of a session that %s", (_name, events) => {
  const instance = apply([
    event("session.created", { info: testSession(sessionID, { autoMode: { active: true, optIn: true } }) }),
    event("session.status", { sessionID, status: { type: "busy" } }),
    ...message("msg_1", 1),
    question(),
    ...events,
  ]);
  expect(JSON.stringify(instance)).not.toMatch(/ses_1|msg_1/);
});

test("only the last eight changes of sessions that aren't held are kept, whatever their ids", () => {
  const ids = [sessionID, "ses_old", "__proto__", ..."abcdefg"];
  const { sessionDiff } = apply(ids.map((id) => event("session.diff", { sessionID: id, diff: [] })));
  expect(Object.keys(sessionDiff)).toEqual(ids.filter((id) => id !== "ses_old"));
});
