import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MessageEntry, MessagePart, SessionInfo, ToolPart } from "@ostrel/protocol/engine";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Step } from "../src/steps";
import { type EventLog, type StandIn, type StandInEvent, startEngine } from "./standin";
import { makeFolder, PATIENCE } from "./workspace";

let engine: StandIn;
let events: EventLog;

beforeAll(async () => {
  engine = await startEngine();
  events = await engine.events();
});
afterAll(() => engine.stop());

async function open(directory: string) {
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  const from = events.all.length;
  const call = <T>(method: string, path: string, body?: unknown) =>
    engine.request<T>(method, `/session/${id}${path}`, { directory, body });
  const isOurs = ({ sessionID }: { sessionID: string }) => sessionID === id;
  return {
    id,
    from,
    call,
    ended: (after = from) => events.next("session.idle", isOurs, after),
    asked: (after = from) => events.next("question.asked", isOurs, after),
    permission: (after = from) => events.next("permission.asked", isOurs, after),
    /** What happened in the session, each event in a word or two, without repetitions. */
    outline() {
      const seen = events.all
        .slice(from)
        .filter((event) => JSON.stringify(event).includes(id))
        .map(outline);
      return seen.filter((step, index) => step !== seen[index - 1]);
    },
    messages: () => call<MessageEntry[]>("GET", "/message"),
    async prompt(text: string, steps?: Step[], extra = {}) {
      if (steps) await engine.steps(steps, id);
      return call("POST", "/prompt_async", { parts: [{ type: "text", text }], agent: "build", ...extra });
    },
    reply: (kind: "permission" | "question", requestID: string, body: unknown) =>
      engine.request("POST", `/${kind}/${requestID}/reply`, { directory, body }),
  };
}

function outline({ payload: { type, properties } }: StandInEvent): string {
  if (type === "session.status") return `status ${properties.status.type}`;
  if (type === "message.updated") {
    const { role, finish, time, summary, error } = properties.info;
    if (role === "user") return summary ? "user summary" : "user";
    return error ? `reply ${error.name}` : time.completed ? `reply ${finish}` : "reply";
  }
  if (type !== "message.part.updated") return type;
  const { part } = properties;
  if (part.type === "tool") return `tool ${part.state.status}`;
  if (part.type !== "text") return part.type;
  return part.time?.end ? "text end" : "text";
}

function toolParts(messages: MessageEntry[]) {
  return messages.flatMap(({ parts }) => parts.filter((part): part is ToolPart => part.type === "tool"));
}

test("a turn shows in one order, from the prompt to idle", async () => {
  const session = await open(makeFolder({ "a.txt": "one\n" }));
  const messageID = "msg_0123456789abABCDEFGHIJKLMN";
  await session.prompt("edit a.txt: one -> two", undefined, { messageID });
  const { id } = await session.permission();
  await session.reply("permission", id, { reply: "once" });
  await session.ended();

  expect(session.outline()).toEqual([
    "user",
    "text",
    "status busy",
    "reply",
    "tool pending",
    "tool running",
    "permission.asked",
    "permission.replied",
    "session.diff",
    "tool completed",
    "reply tool-calls",
    "reply",
    "text",
    "text end",
    "reply stop",
    "user summary",
    "session.updated",
    "status idle",
    "session.idle",
  ]);
  const [user, ...replies] = (await session.messages()).map((message) => message.info);
  expect(user).toMatchObject({ id: messageID, summary: { diffs: [{ file: "a.txt", additions: 1, deletions: 1 }] } });
  expect(replies.map((reply) => reply.parentID)).toEqual([messageID, messageID]);
});

test("each streamed piece comes with the whole text so far", async () => {
  const session = await open(makeFolder());
  await session.prompt("x", [{ say: "Grüße 👋 from here", cps: 2000 }]);
  await session.ended();
  let text = "";
  for (const { payload } of events.all.slice(session.from)) {
    if (payload.type !== "message.part.updated" || payload.properties.delta === undefined) continue;
    text += payload.properties.delta;
    expect(payload.properties.part).toMatchObject({ text });
  }
  expect(text).toBe("Grüße 👋 from here");
});

test("the same message sent again, as after a lost answer, is played once", async () => {
  const session = await open(makeFolder());
  const messageID = "msg_0123456789acABCDEFGHIJKLMN";
  await engine.rules([{ route: "POST /session/*/prompt_async", drop: "after", times: 1 }]);
  await expect(session.prompt("think", undefined, { messageID })).rejects.toThrow();
  await session.prompt("think", undefined, { messageID });
  await session.ended();
  expect((await session.messages()).filter(({ info }) => info.role === "user")).toHaveLength(1);
});

test("'always' allows the same command for the rest of the session only", async () => {
  const directory = makeFolder();
  const session = await open(directory);
  await session.prompt("run echo 1");
  await session.reply("permission", (await session.permission()).id, { reply: "always" });
  await session.ended();
  const second = events.all.length;
  await session.prompt("run echo 2");
  await session.ended(second);
  expect(events.all.slice(second).some(({ payload }) => payload.type === "permission.asked")).toBe(false);
  await session.prompt("run echo 2; touch file");
  expect((await session.permission(second)).always).toEqual(["echo 2; touch file"]);
  await session.call("POST", "/abort");

  const other = await open(directory);
  await other.prompt("run echo 3");
  await other.reply("permission", (await other.permission()).id, { reply: "reject" });
  await other.ended();
});

test.each([
  [undefined, 1],
  ["use b.txt", 2],
])("a refused call doesn't run; only a note lets the turn go on (%s)", async (message, calls) => {
  const directory = makeFolder();
  const session = await open(directory);
  await session.prompt("write a.txt: hello\nlist");
  const request = await session.permission();
  expect(request.metadata.diff).toContain("+hello");
  await session.reply("permission", request.id, { reply: "reject", message });
  await session.ended();
  const parts = toolParts(await session.messages());
  expect(parts).toHaveLength(calls);
  expect(parts[0]).toMatchObject({ state: { status: "error", error: expect.stringContaining(message ?? "rejected") } });
  expect(existsSync(join(directory, "a.txt"))).toBe(false);
  await expect(session.reply("permission", request.id, { reply: "once" })).rejects.toThrow(/^404/);
});

test("auto mode asks for commands only, trust mode for nothing", async () => {
  const session = await open(makeFolder());
  await session.call("POST", "/auto-mode", { active: true });
  await session.prompt("write a.txt: 1\nrun cat a.txt");
  expect((await session.permission()).permission).toBe("bash");
  await session.call("POST", "/abort");
  await session.ended();

  const trusted = events.all.length;
  expect(await session.call("POST", "/trust-mode", { active: true })).toMatchObject({ active: true, trust: true });
  await session.prompt("run cat a.txt");
  await session.ended(trusted);
  expect(toolParts(await session.messages()).at(-1)).toMatchObject({ state: { output: "1\n" } });
});

test("a stop ends the running command and everything still asked", async () => {
  const directory = makeFolder();
  const session = await open(directory);
  await session.call("POST", "/trust-mode", { active: true });
  await session.prompt("run echo started; sleep 30; touch late");
  const hasBegun = (part: MessagePart) =>
    part.type === "tool" && part.state.status === "running" && part.state.metadata?.["output"] === "started\n";
  await events.next("message.part.updated", ({ part }) => hasBegun(part), session.from);
  await session.call("POST", "/abort");
  await session.ended();
  const seen = session.outline();
  expect(seen.slice(seen.indexOf("tool error"))).toEqual([
    "tool error",
    "reply MessageAbortedError",
    "session.error",
    "user summary",
    "session.updated",
    "status idle",
    "session.idle",
  ]);
  expect(toolParts(await session.messages())[0]).toMatchObject({ state: { error: "Tool execution aborted" } });
});

test("answers to questions reach the agent, at once or after the time", async () => {
  const session = await open(makeFolder());
  const ask = [
    { header: "Colour", question: "Which one?", options: [{ id: "b", label: "Blue" }], defaultOptionIds: ["b"] },
  ];
  await session.prompt("x", [{ ask }]);
  await session.reply("question", (await session.asked()).id, { answers: [["Green"]] });
  await session.ended();
  expect(toolParts(await session.messages())[0]).toMatchObject({ state: { output: "Which one? Green" } });

  const from = events.all.length;
  await session.prompt("x", [{ ask, timeoutMs: 50 }]);
  const late = await events.next("question.updated", undefined, from);
  expect(late).toMatchObject({ status: "timed-out", answers: [["Blue"]] });
  expect(await session.reply("question", late.id, { answers: [["Red"]] })).toEqual({ accepted: false });
  expect(await session.reply("question", late.id, { answers: [["Red"]], resume: true })).toEqual({
    accepted: true,
  });
  await expect
    .poll(
      async () => (await session.messages()).flatMap(({ parts }) => parts).map((part) => JSON.stringify(part)),
      PATIENCE,
    )
    .toContainEqual(expect.stringContaining('System timeout default: [\\"Blue\\"]\\nMy answer: [\\"Red\\"]'));
  await session.call("POST", "/abort");
});

test("a waiting prompt can be taken back until its answer begins", async () => {
  const session = await open(makeFolder());
  const first = "msg_0123456789adABCDEFGHIJKLMN";
  const second = "msg_0123456789aeABCDEFGHIJKLMN";
  await session.prompt("wait 30", undefined, { messageID: first });
  await session.prompt("think", undefined, { messageID: second });
  await expect(session.call("POST", "/queue/retract", { messageID: first })).rejects.toThrow(/^409.*"conflict"/);
  expect(await session.call("POST", "/queue/retract", { messageID: second })).toMatchObject({ info: { id: second } });
  await expect(session.call("POST", "/queue/retract", { messageID: second })).rejects.toThrow(/^404.*"not_found"/);
  await session.call("POST", "/abort");
  expect((await session.messages()).map(({ info }) => info.id)).not.toContain(second);
});

test("a revert restores the files, can be taken back, and ends with the next prompt", async () => {
  const directory = makeFolder({ "a.txt": "one\n" });
  const session = await open(directory);
  await session.call("POST", "/trust-mode", { active: true });
  const messageID = "msg_0123456789afABCDEFGHIJKLMN";
  await session.prompt("edit a.txt: one -> two\nwrite new.txt: x", undefined, { messageID });
  await session.ended();
  const read = () => readFileSync(join(directory, "a.txt"), "utf8");
  writeFileSync(join(directory, "a.txt"), "two\nand my own work\n");

  expect(await session.call("POST", "/revert", { messageID })).toMatchObject({ revert: { messageID } });
  expect(read()).toBe("one\n");
  expect(existsSync(join(directory, "new.txt"))).toBe(false);
  expect(await session.call("POST", "/unrevert", {})).not.toHaveProperty("revert");
  expect(read()).toBe("two\nand my own work\n");

  await session.call("POST", "/revert", { messageID });
  const from = events.all.length;
  await session.prompt("think");
  await session.ended(from);
  const ids = (await session.messages()).map(({ info }) => info.id);
  expect(ids).toHaveLength(2);
  expect(ids).not.toContain(messageID);
});

test("a fork holds what comes before its message, under ids of its own", async () => {
  const session = await open(makeFolder());
  const messageID = "msg_0123456789b0ABCDEFGHIJKLMN";
  await session.prompt("think");
  await session.prompt("think", undefined, { messageID });
  await events.next(
    "message.updated",
    ({ info }) => info.parentID === messageID && info.finish === "stop",
    session.from,
  );
  const fork = await session.call<SessionInfo>("POST", "/fork", { messageID });
  const copied = await engine.request<MessageEntry[]>("GET", `/session/${fork.id}/message`);
  const source = (await session.messages()).slice(0, 2);
  expect(copied.map(({ parts }) => parts.map((part) => part.type === "text" && part.text))).toEqual(
    source.map(({ parts }) => parts.map((part) => part.type === "text" && part.text)),
  );
  expect(copied[1]?.info.parentID).toBe(copied[0]?.info.id);
  expect(copied[0]?.info.id).not.toBe(source[0]?.info.id);
  await expect(session.call("POST", "/fork", { messageID: "msg_missing" })).rejects.toThrow(/fork_no_boundary/);
});

test("plan mode runs nothing before the plan is approved", async () => {
  const directory = makeFolder();
  const session = await open(directory);
  await session.call("POST", "/trust-mode", { active: true });
  for (const [answer, isWritten] of [
    ["Continue planning", false],
    ["Manual", true],
  ] as const) {
    const from = events.all.length;
    await session.prompt("write a.txt: 1", undefined, { agent: "plan" });
    const { id, questions } = await session.asked(from);
    expect(questions[0]?.detail).toContain("- [ ] write a.txt: 1");
    await session.reply("question", id, { answers: [[answer]] });
    await session.ended(from);
    expect(existsSync(join(directory, "a.txt"))).toBe(isWritten);
  }
});
