import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { BackgroundTask, SessionInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import type { Step } from "../src/steps";
import { shareEngine } from "./session";
import { makeFolder } from "./workspace";

const shared = shareEngine();
const { open } = shared;

test("a subagent's result comes back at once, or later as a message that is answered", async () => {
  const directory = makeFolder({ "a.txt": "" });
  const session = await open(directory);
  await session.prompt("delegate later list");
  const { id, sessionID } = await session.next("background_task.completed");
  const child = await shared.engine.request<SessionInfo>("GET", `/session/${sessionID}`);
  expect(child).toMatchObject({ parentID: session.id, directory });
  const { info } = await session.next("message.updated", ({ info }) => info.turn === "continuation");
  await session.next("message.updated", (reply) => reply.info.parentID === info.id && reply.info.finish === "end_turn");
  const messages = await session.messages();
  const reminder = messages.find((message) => message.info.id === info.id);
  const answer = messages.at(-1);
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
  await session.prompt(slow);
  const task = await session.next("background_task.started");
  const promote = () =>
    shared.engine.request("POST", `/background-task/${task.id}/promote`, { body: { parentSessionID: session.id } });
  expect(await promote()).toMatchObject({ id: task.id, mode: "background", status: "running" });
  await session.ended();
  await expect(promote()).rejects.toThrow(/^409.*already running in background mode/);

  await session.prompt(slow);
  const second = await session.next("background_task.started");
  await session.call("POST", "/abort");
  await session.next("background_task.killed", ({ id }) => id === second.id);
  expect(await shared.engine.request<BackgroundTask>("GET", `/background-task/${task.id}`)).toMatchObject({
    status: "running",
  });
  await session.call("DELETE", "");
  await expect(shared.engine.request("GET", `/session/${task.sessionID}`)).rejects.toThrow("Session not found");
});

test("spec mode writes the change down first, and only what worked is ticked off", async () => {
  const directory = makeFolder({ "a.txt": "one\n" });
  const session = await open(directory);
  await session.trust();
  await session.prompt("write b.txt: new\nedit a.txt: missing -> x", { agent: "spec" });
  await session.ended();
  expect(existsSync(join(directory, "b.txt"))).toBe(false);
  const [slug = ""] = readdirSync(join(directory, "specs/changes"));

  const metadata = { kind: "ostrel.spec-action", action: "implement", slug };
  await session.prompt("Go", { parts: [{ type: "text", text: "Go", synthetic: true, metadata }] });
  await session.ended();
  expect(readFileSync(join(directory, "b.txt"), "utf8")).toBe("new\n");
  expect(readFileSync(join(directory, "specs/changes", slug, "tasks.md"), "utf8")).toBe(
    "# Tasks\n\n- [x] write b.txt: new\n- [ ] edit a.txt: missing -> x\n",
  );
});

test("a letter reaches another conversation, and its sender hears when that one is idle", async () => {
  const from = await open(makeFolder());
  const to = await open(makeFolder());
  const sent = await from.call("POST", "/peers/send", { to: to.id, message: "All green", notifyWhenIdle: true });
  expect(sent).toMatchObject({ success: true, status: "delivered", targetSessionID: to.id });
  await from.ended();
  const origin = { kind: "peer", from: from.id, fromRef: expect.stringMatching(/^[0-9a-f]{6}$/) };
  expect((await to.messages())[0]?.parts).toMatchObject([
    { synthetic: true, metadata: { kind: "peer-message", origin, body: "All green" } },
  ]);
  expect((await from.messages())[0]?.parts).toMatchObject([{ synthetic: true, metadata: { kind: "peer-notice" } }]);
});
