import type { EngineEvent, MessageEntry } from "@ostrel/protocol/engine";
import { describe, expect, test } from "vitest";
import { containsFields, createLoadEventBuffer, reconcileLoadedHistory } from "./loadBuffer";

const ids = { id: "prt_1", sessionID: "ses_1", messageID: "msg_1" };
const partEvent = (part: object, delta?: string): EngineEvent => ({
  directory: "/w",
  payload: { type: "message.part.updated", properties: { part: { ...ids, ...part }, ...(delta && { delta }) } },
});

describe("the buffer", () => {
  test("holds 512 events; one more closes it", () => {
    const buffer = createLoadEventBuffer("/w", "ses_1");
    for (let index = 0; index < 512; index += 1) buffer.push(partEvent({ id: `prt_${index}` }));
    expect(() => buffer.push(partEvent({ id: "prt_x" }))).toThrow("Transcript changed too much while loading");
    buffer.push(partEvent({}));
    expect(buffer.drain()).toEqual([]);
  });

  test("a growing part takes one place, until another one comes between", () => {
    const buffer = createLoadEventBuffer("/w", "ses_1");
    for (let index = 0; index < 1000; index += 1) buffer.push(partEvent({ text: `${index}` }, "x"));
    buffer.push(partEvent({ id: "prt_2" }, "x"));
    buffer.push(partEvent({ text: "last" }, "x"));
    buffer.push({ ...partEvent({}), directory: "/other" });
    buffer.push(partEvent({ sessionID: "ses_2" }));
    expect(buffer.drain()).toEqual([
      partEvent({ text: "999" }, "x"),
      partEvent({ id: "prt_2" }, "x"),
      partEvent({ text: "last" }, "x"),
    ]);
  });
});

const tool = (status: string, fields: object = {}) => ({
  type: "tool",
  tool: "bash",
  callID: "c",
  state: { status, time: { start: 1 }, ...fields },
});
const subagent = (...summary: string[]) => tool("running", { metadata: { sessionId: "ses_2", summary } });
const running = (output: string, start = 1) => tool("running", { metadata: { output }, time: { start } });

function expectOutcome(event: EngineEvent, entry: object, outcome: string): void {
  const page: MessageEntry[] = JSON.parse(JSON.stringify([entry]));
  const reconcile = () => reconcileLoadedHistory([event], page);
  if (outcome === "conflict") expect(reconcile).toThrow("Conflicting transcript snapshots");
  else expect(reconcile()).toEqual(outcome === "kept" ? [event] : []);
}

describe("what a page and an event make together", () => {
  test.each([
    ["the beginning of the page's text", { type: "text", text: "Hello" }, { type: "text", text: "Hel" }, "dropped"],
    ["more text than the page's", { type: "text", text: "Hel" }, { type: "text", text: "Hello" }, "kept"],
    ["another text", { type: "text", text: "Hello" }, { type: "text", text: "Bye" }, "conflict"],
    ["a call that has ended meanwhile", tool("running"), tool("completed"), "kept"],
    ["an older state of a call", tool("completed"), tool("running"), "dropped"],
    ["two different ends", tool("completed"), tool("error"), "conflict"],
    ["more output", running("a"), running("ab"), "kept"],
    ["more output of another run", running("a"), running("ab", 2), "conflict"],
    ["other output of the same run", running("a\nb"), running("b\nc"), "kept"],
    ["what a subagent has done since", subagent("read"), subagent("read", "edit"), "kept"],
  ])("%s", (_name, known, update, outcome) => {
    const info = { id: "msg_1", sessionID: "ses_1", role: "assistant", time: { created: 1 } } as const;
    expectOutcome(partEvent(update, "x"), { info, parts: [{ ...ids, ...known }] }, outcome);
  });

  const begun = { time: { created: 1 }, cost: 0, tokens: { input: 0, output: 0 } };
  const counted = { ...begun, cost: 0.1, tokens: { input: 9, output: 4 } };
  const ended = { ...counted, time: { created: 1, completed: 2 }, finish: "stop" };

  test.each([
    ["a reply that has ended meanwhile", begun, ended, "kept"],
    ["the beginning of a reply that has ended", ended, begun, "dropped"],
    ["a reply that was counted anew", begun, counted, "kept"],
    ["two different ends of a reply", ended, { ...ended, finish: "length" }, "conflict"],
  ])("%s", (_name, known, update, outcome) => {
    const info = { id: "msg_1", sessionID: "ses_1", role: "assistant" };
    const event = {
      directory: "/w",
      payload: { type: "message.updated", properties: { info: { ...info, ...update } } },
    };
    expectOutcome(event, { info: { ...info, ...known }, parts: [] }, outcome);
  });

  test("a message that was removed may come back as a new one", () => {
    const info = { id: "msg_1", sessionID: "ses_1", role: "user", time: { created: 1 } } as const;
    const event = (type: string, properties: EngineEvent["payload"]["properties"]): EngineEvent => ({
      directory: "/w",
      payload: { type, properties: properties ?? {} },
    });
    const events = [
      event("message.removed", { sessionID: "ses_1", messageID: "msg_1" }),
      event("message.updated", { info: { ...info, time: { created: 9 } } }),
    ];
    expect(reconcileLoadedHistory(events, [{ info, parts: [] }])).toEqual(events);
  });
});

test.each([
  [{ a: 1, b: 2 }, { a: 1 }, true],
  [{ a: 1 }, { a: 1, b: 2 }, false],
  [[1, 2], [1, 2], true],
  [[1, 2], [1], false],
  [Number.NaN, Number.NaN, true],
  ["", 0, false],
])("%j contains %j: %s", (a, b, expected) => expect(containsFields(a, b)).toBe(expected));
