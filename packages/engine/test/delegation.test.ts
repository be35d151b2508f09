import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { BackgroundTask, MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Step } from "../src/steps";
import { type EventLog, type StandIn, startEngine } from "./standin";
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
  return {
    id,
    from: events.all.length,
    prompt: (text: string, extra: object = {}) =>
      engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text }], ...extra } }),
    messages: () => engine.request<MessageEntry[]>("GET", `/session/${id}/message`),
    ended: (from: number) => events.next("session.idle", ({ sessionID }) => sessionID === id, from),
  };
}

test("a subagent's result comes back at once, or later as a message that is answered", async () => {
  const directory = makeFolder({ "a.txt": "" });
  const session = await open(directory);
  await session.prompt("delegate later list");
  const { id, sessionID } = await events.next("background_task.completed", undefined, session.from);
  const child = await engine.request<SessionInfo>("GET", `/session/${sessionID}`);
  expect(child).toMatchObject({ parentID: session.id, directory });
  await expect.poll(async () => (await session.messages()).at(-1)?.info.finish, PATIENCE).toBe("stop");
  const [reminder, answer] = (await session.messages()).slice(-2);
  expect(reminder).toMatchObject({
    info: { role: "user", turn: "continuation" },
    parts: [
      { synthetic: true, text: expect.stringMatching(/^orvane-background-task-reminder:.*\nbackground task \S+ \(/) },
    ],
  });
  expect(reminder?.parts[0]).toMatchObject({ text: expect.stringContaining(id) });
  expect(answer).toMatchObject({
    info: { parentID: reminder?.info.id },
    parts: [{ text: expect.stringContaining("a.txt") }],
  });
});

test("a running subagent can be sent to the background once, and a stop ends the one in front", async () => {
  const session = await open(makeFolder());
  const slow: Step[] = [{ task: [{ wait: 60_000 }], description: "slow" }];
  await engine.steps(slow, session.id);
  await session.prompt("x");
  const task = await events.next("background_task.started", undefined, session.from);
  const promote = () =>
    engine.request("POST", `/background-task/${task.id}/promote`, { body: { parentSessionID: session.id } });
  expect(await promote()).toMatchObject({ id: task.id, mode: "background", status: "running" });
  await session.ended(session.from);
  await expect(promote()).rejects.toThrow(/^409.*already running in background mode/);

  const from = events.all.length;
  await engine.steps(slow, session.id);
  await session.prompt("x");
  const second = await events.next("background_task.started", undefined, from);
  await engine.request("POST", `/session/${session.id}/abort`);
  await events.next("background_task.killed", ({ id }) => id === second.id, from);
  expect(await engine.request<BackgroundTask>("GET", `/background-task/${task.id}`)).toMatchObject({
    status: "running",
  });
  await engine.request("DELETE", `/session/${session.id}`);
  await expect(engine.request("GET", `/session/${task.sessionID}`)).rejects.toThrow("Session not found");
});

test("spec mode writes the change down first, and only what worked is ticked off", async () => {
  const directory = makeFolder({ "a.txt": "one\n" });
  const session = await open(directory);
  await engine.request("POST", `/session/${session.id}/trust-mode`, { body: { active: true } });
  await session.prompt("write b.txt: new\nedit a.txt: missing -> x", { agent: "spec" });
  await session.ended(session.from);
  expect(existsSync(join(directory, "b.txt"))).toBe(false);
  const [slug = ""] = readdirSync(join(directory, "specs/changes"));

  const from = events.all.length;
  const metadata = { kind: "ostrel.spec-action", action: "implement", slug };
  await session.prompt("Go", { parts: [{ type: "text", text: "Go", synthetic: true, metadata }] });
  await session.ended(from);
  expect(readFileSync(join(directory, "b.txt"), "utf8")).toBe("new\n");
  expect(readFileSync(join(directory, "specs/changes", slug, "tasks.md"), "utf8")).toBe(
    "# Tasks\n\n- [x] write b.txt: new\n- [ ] edit a.txt: missing -> x\n",
  );
});
