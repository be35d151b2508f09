import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MessageEntry, MessagePart, SessionInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import type { Step } from "../src/steps";
import { alwaysPattern } from "../src/tools";
import { shareEngine } from "./session";
import type { StandInEvent } from "./standin";
import { makeFolder, makeRepository } from "./workspace";

const shared = shareEngine();
const { open } = shared;

/** Each event in a word or two, without repetitions. */
function outlineOf(events: StandInEvent[]): string[] {
  return events.map(outline).filter((step, index, all) => step !== all[index - 1]);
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

function hasPrinted(part: MessagePart, output: string): boolean {
  return part.type === "tool" && part.state.status === "running" && part.state.metadata?.["output"] === output;
}

test("a turn shows in one order, from the prompt to idle", async () => {
  const session = await open(makeFolder({ "a.txt": "one\n" }));
  const messageID = "msg_0123456789abABCDEFGHIJKLMN";
  await session.prompt("edit a.txt: one -> two", { messageID });
  const { id } = await session.permission();
  await session.reply("permission", id, { reply: "once" });
  await session.ended();

  expect(outlineOf(session.heard())).toEqual([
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
    "reply end_turn",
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
  await session.prompt([{ say: "Grüße 👋 from here", cps: 2000 }]);
  await session.ended();
  let text = "";
  for (const { payload } of session.heard()) {
    if (payload.type !== "message.part.updated" || payload.properties.delta === undefined) continue;
    text += payload.properties.delta;
    expect(payload.properties.part).toMatchObject({ text });
  }
  expect(text).toBe("Grüße 👋 from here");
});

test("the same message sent again, as after a lost answer, is played once", async () => {
  const session = await open(makeFolder());
  const messageID = "msg_0123456789acABCDEFGHIJKLMN";
  await shared.engine.rules([{ route: "POST /session/*/prompt_async", drop: "after", times: 1 }]);
  await expect(session.prompt("think", { messageID })).rejects.toThrow();
  await session.ended();
  await session.prompt("think", { messageID });
  expect((await session.messages()).filter(({ info }) => info.role === "user")).toHaveLength(1);
});

test("'always' allows what the request names, for the rest of the session only", async () => {
  const directory = makeRepository();
  const session = await open(directory);
  await session.prompt("run git log --oneline -2");
  await session.reply("permission", (await session.permission()).id, { reply: "always" });
  await session.ended();
  await session.prompt("run git log");
  await session.ended();
  expect(session.heard().some(({ payload }) => payload.type === "permission.asked")).toBe(false);
  await session.prompt("run git reset --hard HEAD~1");
  expect((await session.permission()).always).toEqual(["git reset *"]);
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
  const parts = await session.tools();
  expect(parts).toHaveLength(calls);
  expect(parts[0]).toMatchObject({ state: { status: "error", error: expect.stringContaining(message ?? "rejected") } });
  expect(existsSync(join(directory, "a.txt"))).toBe(false);
  await expect(session.reply("permission", request.id, { reply: "once" })).rejects.toThrow(/^404/);
});

test("a request offers to allow no more than its own kind of command", () => {
  const offers = {
    "git log --oneline -2": "git log *",
    "npm run bench -- --all": "npm run bench *",
    "npm install left": "npm install *",
    "npm exec -- rm -rf build": "npm exec -- rm -rf build",
    "rm -rf build": "rm -rf build",
    "git log; rm -rf build": "git log; rm -rf build",
    "git log $(rm -rf build)": "git log $(rm -rf build)",
    "git -C .. log": "git -C .. log",
  };
  expect(Object.fromEntries(Object.keys(offers).map((command) => [command, alwaysPattern(command)]))).toEqual(offers);
});

test("auto mode asks for commands only, trust mode for nothing", async () => {
  const session = await open(makeFolder());
  await session.call("POST", "/auto-mode", { active: true });
  await session.prompt("write a.txt: 1\nrun cat a.txt");
  expect((await session.permission()).permission).toBe("bash");
  await session.call("POST", "/abort");
  await session.ended();

  expect(await session.call("POST", "/trust-mode", { active: true })).toMatchObject({ active: true, trust: true });
  await session.prompt("run cat a.txt");
  await session.ended();
  expect((await session.tools()).at(-1)).toMatchObject({ state: { output: "1\n" } });
});

test("a stop ends the running command and everything still asked", async () => {
  const directory = makeFolder();
  const session = await open(directory);
  await session.trust();
  await session.prompt("run echo started; sleep 30; touch late");
  await session.next("message.part.updated", ({ part }) => hasPrinted(part, "started\n"));
  await session.call("POST", "/abort");
  await session.ended();
  const seen = outlineOf(session.heard());
  expect(seen.slice(seen.indexOf("tool error"))).toEqual([
    "tool error",
    "reply MessageAbortedError",
    "session.error",
    "user summary",
    "session.updated",
    "status idle",
    "session.idle",
  ]);
  expect((await session.tools())[0]).toMatchObject({ state: { error: "Tool execution aborted" } });
});

// A call prepares, saves and looks at git before it waits for anything: a stop may come between any two of these.
test.each<[string, Step]>([
  ["a permission", { tool: "write", input: { filePath: "a.txt", content: "1" }, ask: true }],
  ["an answer", { ask: [{ header: "Name", question: "Which one?", options: [] }] }],
  ["a command", { tool: "bash", input: { command: "sleep 600" }, ask: false }],
])("a stop at the very start ends a call that would wait for %s", async (_, step) => {
  const session = await open(makeFolder());
  for (let round = 0; round < 10; round += 1) {
    await session.prompt([step]);
    await session.call("POST", "/abort");
    await session.ended();
  }
  const states = (await session.tools()).map(({ state }) => state.status === "error" && state.error);
  expect(new Set(states)).toEqual(new Set(["Tool execution aborted"]));
});

test("a running command shows its last output although nothing more comes", async () => {
  const session = await open(makeFolder());
  await session.trust();
  await session.prompt("run echo one; sleep 0.02; echo two; sleep 600");
  await session.next("message.part.updated", ({ part }) => hasPrinted(part, "one\ntwo\n"));
  await session.call("POST", "/abort");
});

test("answers to questions reach the agent, at once or after the time", async () => {
  const session = await open(makeFolder());
  const ask = [
    { header: "Colour", question: "Which one?", options: [{ id: "b", label: "Blue" }], defaultOptionIds: ["b"] },
  ];
  const key = { header: "Key", question: "Which key?", options: [], secret: true };
  await session.prompt([{ ask: [...ask, key] }]);
  await session.reply("question", (await session.asked()).id, { answers: [["Green"], ["hunter2"]] });
  await session.ended();
  expect((await session.tools())[0]).toMatchObject({ state: { output: "Which one? Green\nWhich key? [hidden]" } });

  await session.prompt([{ ask, timeoutMs: 50 }]);
  const late = await session.next("question.updated");
  expect(late).toMatchObject({ status: "timed-out", answers: [["Blue"]] });
  expect(await session.reply("question", late.id, { answers: [["Red"]] })).toEqual({ accepted: false });
  expect(await session.reply("question", late.id, { answers: [["Red"]], resume: true })).toEqual({
    accepted: true,
  });
  await expect
    .poll(async () => (await session.messages()).flatMap(({ parts }) => parts).map((part) => JSON.stringify(part)))
    .toContainEqual(expect.stringContaining('System timeout default: [\\"Blue\\"]\\nMy answer: [\\"Red\\"]'));
  await session.call("POST", "/abort");
});

test("a waiting prompt can be taken back until its answer begins", async () => {
  const session = await open(makeFolder());
  const first = "msg_0123456789adABCDEFGHIJKLMN";
  const second = "msg_0123456789aeABCDEFGHIJKLMN";
  await session.prompt("wait 30", { messageID: first });
  await session.prompt("think", { messageID: second });
  await expect(session.call("POST", "/queue/retract", { messageID: first })).rejects.toThrow(/^409.*"conflict"/);
  expect(await session.call("POST", "/queue/retract", { messageID: second })).toMatchObject({ info: { id: second } });
  await expect(session.call("POST", "/queue/retract", { messageID: second })).rejects.toThrow(/^404.*"not_found"/);
  await session.call("POST", "/abort");
  expect((await session.messages()).map(({ info }) => info.id)).not.toContain(second);
});

test("a revert restores the files, can be taken back, and ends with the next prompt", async () => {
  const directory = makeFolder({ "a.txt": "one\n" });
  const session = await open(directory);
  await session.trust();
  const messageID = "msg_0123456789afABCDEFGHIJKLMN";
  await session.prompt("edit a.txt: one -> two\nwrite new.txt: x", { messageID });
  await session.ended();
  const read = () => readFileSync(join(directory, "a.txt"), "utf8");
  writeFileSync(join(directory, "a.txt"), "two\nand my own work\n");

  expect(await session.call("POST", "/revert", { messageID })).toMatchObject({ revert: { messageID } });
  expect(read()).toBe("one\n");
  expect(existsSync(join(directory, "new.txt"))).toBe(false);
  expect(await session.call("POST", "/unrevert", {})).not.toHaveProperty("revert");
  expect(read()).toBe("two\nand my own work\n");

  await session.call("POST", "/revert", { messageID });
  writeFileSync(join(directory, "a.txt"), "written after it\n");
  await expect(session.call("POST", "/unrevert", {})).rejects.toThrow("a.txt has changed since");
  expect(read()).toBe("written after it\n");
  await session.prompt("think");
  await session.ended();
  const ids = (await session.messages()).map(({ info }) => info.id);
  expect(ids).toHaveLength(2);
  expect(ids).not.toContain(messageID);
});

test("a fork holds what comes before its message, under ids of its own", async () => {
  const session = await open(makeFolder());
  const messageID = "msg_0123456789b0ABCDEFGHIJKLMN";
  await session.prompt("think");
  await session.prompt("think", { messageID });
  await session.next("message.updated", ({ info }) => info.parentID === messageID && info.finish === "end_turn");
  const fork = await session.call<SessionInfo>("POST", "/fork", { messageID });
  const copied = await shared.engine.request<MessageEntry[]>("GET", `/session/${fork.id}/message`);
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
  await session.trust();
  for (const [answer, isWritten] of [
    ["Continue planning", false],
    ["Manual", true],
  ] as const) {
    await session.prompt("write a.txt: 1", { agent: "plan" });
    const { id, questions } = await session.asked();
    expect(questions[0]?.detail).toContain("- [ ] write a.txt: 1");
    await session.reply("question", id, { answers: [[answer]] });
    await session.ended();
    expect(existsSync(join(directory, "a.txt"))).toBe(isWritten);
  }
});

test("the timeline lists what the user wrote, newest first, page by page and by its words", async () => {
  const { id } = await shared.engine.seed(makeFolder(), 24);
  const read = (query: string) =>
    shared.engine.request<{ items: { preview: string }[]; nextCursor: string | null }>(
      "GET",
      `/session/${id}/timeline?limit=2&${query}`,
    );
  const first = await read("query=QUESTION 2");
  expect(first).toMatchObject({ items: [{ preview: "Question 22" }, { preview: "Question 20" }], hasMore: true });
  const rest = await read(`query=QUESTION 2&cursor=${first.nextCursor}`);
  expect(rest).toMatchObject({ items: [{ preview: "Question 2" }], hasMore: false, nextCursor: null });
});

test("a goal is done after the next turn that ends well", async () => {
  const session = await open(makeFolder());
  await shared.engine.request("POST", "/goal", { body: { sessionID: session.id, objective: "Ship it" } });
  const goal = () => shared.engine.request("GET", `/goal?sessionID=${session.id}`);
  await session.prompt("fail");
  await session.ended();
  expect(await goal()).toMatchObject({ objective: "Ship it", status: "active" });
  await session.prompt([{ say: "Shipped", cps: 0 }]);
  await session.ended();
  expect(await goal()).toMatchObject({ status: "done", turns: 1 });
});
