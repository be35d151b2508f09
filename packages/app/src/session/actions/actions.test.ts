import type { MessageEntry, MessageInfo, SessionGoal } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import type { EngineAnswer } from "../../../test/engine";
import { testPage } from "../../../test/page";
import { makeReady, testRuntime } from "../../../test/runtime";
import { DIRECTORY, reply, SESSION, testSession, text, tool, user } from "../../../test/sessionRecords";
import { requestFailureText } from "../../i18n/requestFailures";
import {
  capabilityErrorMessage,
  forkErrorKey,
  forkSession,
  listSessionTimeline,
  nextNumberedSessionTitle,
  renameSession,
  splitForkTitle,
  summarizeSession,
} from "./capabilityClient";
import { chooseForkTarget, copySessionPrefsToFork } from "./fork";
import { bumpGoalMutation, submitGoalCommand } from "./goal";
import { listPeerSessions, sendPeerMessage } from "./peers";
import { canonicalForkCopy, managedAttachmentLocation } from "./verifiedFork";

const failureOf = (call: Promise<unknown>) =>
  call.then(
    () => undefined,
    (error: unknown) => error,
  );
const engine = (...answers: readonly EngineAnswer[]) => testPage({ engine: answers }).engine;

test.each<[shown: string, status: number, body: string]>([
  ["HTTP 404", 404, ""],
  ["HTTP 500: no route, token=[redacted] is bad", 500, JSON.stringify({ error: "no route, token=abc123 is bad" })],
  ["HTTP 401: Authorization: [redacted]", 401, "Authorization: Basic abc"],
  ["HTTP 502: postgres://[redacted]@db down", 502, "postgres://me:pw@db down"],
])("a refusal is shown as %j", async (shown, status, body) => {
  const error = await failureOf(
    summarizeSession(engine({ post: "/session/*/summarize", status, text: body }), DIRECTORY, SESSION, {
      providerID: "p",
      modelID: "m",
    }),
  );
  expect(capabilityErrorMessage(error, "fallback")).toBe(shown);
  expect(requestFailureText(error)).not.toMatch(/abc|pw/);
  expect(capabilityErrorMessage(new Error("secret"), "fallback")).toBe("fallback");
});

test("the engine says why it doesn't fork, and a fork must be what was asked for", async () => {
  const refusal = (code: string) => ({ name: "SessionForkError", data: { message: "No", code } });
  const forkWith = (answer: EngineAnswer) =>
    failureOf(forkSession(engine({ post: "/session/*/fork", ...answer }), DIRECTORY, SESSION, "u2"));
  expect(forkErrorKey(await forkWith({ status: 409, reply: refusal("fork_busy") }))).toBe("fork.busy");
  expect(forkErrorKey(await forkWith({ status: 409, reply: refusal("toString") }))).toBeUndefined();
  expect(await forkWith({ reply: testSession("ses_2", {}) })).toBeUndefined();
  expect(await forkWith({ reply: testSession(SESSION) })).toMatchObject({ message: "Invalid response" });
  const source = { sessionID: SESSION, boundaryMessageID: "u1" };
  expect(await forkWith({ reply: { ...testSession("ses_2"), source } })).toMatchObject({ message: "Invalid response" });
});

test("answers are checked field by field", async () => {
  const item = { id: "m", time: { created: 1 }, preview: "Hi", attachments: 0 };
  const read = (page: object) =>
    listSessionTimeline(engine({ get: "/session/*/timeline", reply: page }), DIRECTORY, SESSION, { query: "a b" });
  expect(await read({ items: [{ ...item, extra: 1 }], hasMore: false, nextCursor: null })).toEqual({
    items: [item],
    hasMore: false,
    nextCursor: null,
  });
  for (const nextCursor of ["", null]) {
    await expect(read({ items: [], hasMore: true, nextCursor })).rejects.toThrow("Invalid response");
  }
  await expect(
    read({ items: [{ ...item, time: { created: 1.5 } }], hasMore: false, nextCursor: null }),
  ).rejects.toThrow("Invalid response");
  const renamed = engine({ patch: "/session/*", reply: testSession(SESSION, { title: "Fix" }) });
  await expect(renameSession(renamed, DIRECTORY, SESSION, "Fix ")).rejects.toThrow("Invalid response");
});

test.each([
  ["Fix login", [], "Fix login(1)"],
  ["Fix login(2)", ["Fix login(3)"], "Fix login(4)"],
  ["Fix login(1)(2)", [], "Fix login(3)"],
  [" ", [], "New session(1)"],
  ["(5)", [], "(5)(1)"],
  ["v(0)", [], "v(0)(1)"],
  ["A(01)", [], "A(01)(1)"],
])("the fork of %j beside %j is %j", (title, others, next) => {
  expect(nextNumberedSessionTitle(title, others)).toBe(next);
});

test.each([
  ["Fix login(12)", "(12)"],
  ["getUser(12345678)", undefined],
  ["(5)", undefined],
])("the number of the fork %j is %j", (title, number) => {
  expect(splitForkTitle(title)).toEqual({ name: title.replace(number ?? "", ""), number });
});

// Forks

const entry = (info: MessageInfo, ...parts: MessageEntry["parts"]): MessageEntry => ({ info, parts });
const history = [
  entry(user("u1", 1), text("u1", "One")),
  entry(reply("a1", "u1", 2), text("a1", "1", { time: { start: 1, end: 2 } })),
  entry(user("u2", 10), text("u2", "Two")),
  entry(reply("a2", "u2", 11, { finish: "tool-calls" }), tool("a2", "read")),
];
const boundary = { kind: "boundary", messageID: "u2" };

test.each<[name: string, target: object | undefined, args: Parameters<typeof chooseForkTarget>]>([
  ["after the first turn", boundary, [history, "a1", undefined, false]],
  ["after the last turn, which has ended", { kind: "full" }, [history, "a2", undefined, true]],
  ["not after a turn that runs", undefined, [history, "a2", undefined, false]],
  ["as late as possible", boundary, [history, undefined, undefined, false]],
  ["before the point of return", boundary, [history, undefined, "u2", true]],
  ["not behind it", undefined, [history, "u2", "u2", true]],
  ["not without knowing it", undefined, [history, "a1", "gone", true]],
  ["not with a message twice", undefined, [[...history, ...history], "a1", undefined, true]],
])("forks %s", (_name, target, args) => {
  expect(chooseForkTarget(...args)).toEqual(target);
});

test("a fork takes over the model, the agent and the variant", () => {
  const { storage } = testPage({
    storage: { "ostrel.prefs.a": { model: "m", agent: "plan", variant: 3, planAutoApproval: true } },
  });
  expect(copySessionPrefsToFork(storage, "a", "b")).toBe(true);
  expect(JSON.parse(storage.getItem("ostrel.prefs.b") ?? "")).toEqual({ model: "m", agent: "plan" });
  expect([copySessionPrefsToFork(storage, "a", "a"), copySessionPrefsToFork(storage, "x", "b")]).toEqual([
    false,
    false,
  ]);
});

test("a copy is the same history under other ids", () => {
  const copyOf = (change = (value: string) => value) =>
    JSON.parse(
      change(
        JSON.stringify(history)
          .replaceAll(SESSION, "ses_2")
          .replaceAll(/"(prt_)?([ua]\d)"/g, '"$1new_$2"')
          .replaceAll("prt_", "q_"),
      ),
    );
  const expected = canonicalForkCopy(history);
  expect(canonicalForkCopy(copyOf())).toBe(expected);
  expect(canonicalForkCopy(copyOf((value) => value.replace("One", "Won")))).not.toBe(expected);
  expect(canonicalForkCopy(copyOf().slice(1))).not.toBe(expected);
});

test("files that the engine keeps for a part are compared by their place", () => {
  const encode = (id: string) => Buffer.from(id).toString("base64url");
  const file = { id: "p1", sessionID: SESSION, messageID: "u1", type: "file", mime: "image/png", url: "" } as const;
  const folder = `/data/attachment/session-${encode(SESSION)}/message-${encode("u1")}`;
  const locate = (path: string) => managedAttachmentLocation({ ...file, source: { type: "file", path } });
  expect(locate(`${folder}/part-${encode("p1")}.png`)).toEqual({
    managedAttachmentRoot: ["", "data"],
    platform: "posix",
    extension: ".png",
  });
  expect(locate(`C:${folder.replaceAll("/", "\\")}\\part-${encode("p1")}.png`)).toMatchObject({ platform: "windows" });
  for (const path of [`${folder}/part-${encode("p2")}.png`, "/home/me/shot.png"]) expect(locate(path)).toBe(path);
});

// Goals

const goal = (objective: string, updated = 1, fields: Partial<SessionGoal> = {}): SessionGoal => ({
  sessionID: SESSION,
  objective,
  status: "active",
  turns: 0,
  maxTurns: 9,
  time: { created: 1, updated },
  ...fields,
});

async function withGoals() {
  const { runtime, page } = testRuntime([
    {
      post: "/goal",
      delayMs: 5,
      reply: ({ body }: { body: { objective?: string } }) => ({
        goal: goal(body.objective ?? "Paused", 5, body.objective ? {} : { status: "paused" }),
      }),
    },
  ]);
  const instance = runtime.actions.ensureInstance(DIRECTORY);
  await makeReady(runtime);
  const submit = async (...commands: Parameters<typeof submitGoalCommand>[3][]) => {
    const results = Promise.allSettled(
      commands.map((command) => submitGoalCommand(runtime, DIRECTORY, SESSION, command)),
    );
    await page.clock.advance(5);
    return (await results).map((result) => (result.status === "fulfilled" ? "ok" : String(result.reason.message)));
  };
  return { instance, submit, page };
}

test("the newest goal command and the newest event win", async () => {
  const { instance, submit, page } = await withGoals();
  expect(await submit({ objective: " First " }, { objective: "Second" })).toEqual([
    "goal changed before submission completed",
    "ok",
  ]);
  expect(instance.goals[SESSION]?.objective).toBe("Second");

  const pausing = submit({ action: "pause" });
  bumpGoalMutation(DIRECTORY, SESSION);
  instance.goals[SESSION] = goal("By event", 6);
  expect(await pausing).toEqual(["ok"]);
  expect(instance.goals[SESSION]?.objective).toBe("By event");

  const asked = page.engine.requests.length;
  expect(await submit({ objective: "x".repeat(20_001) })).toEqual([
    "goal objective must contain 1 to 20000 characters",
  ]);
  expect(page.engine.requests).toHaveLength(asked);
  instance.goals[SESSION] = null;
  await submit({ action: "resume" });
  expect(instance.goals[SESSION]).toBeNull();
});

// Other conversations

test("letters to other conversations", async () => {
  const peer = { id: "ses_2", kind: "peer", status: "idle", directory: "/b", slug: "two" };
  const { runtime, page } = testRuntime([
    {
      get: "/session/*/peers",
      reply: {
        subagents: [
          { ...peer, kind: "subagent" },
          { ...peer, id: SESSION },
        ],
        peers: [peer],
      },
      times: 1,
    },
    { get: "/session/*/peers", reply: { subagents: [], peers: [{ ...peer, status: "archived" }] } },
    { post: "/session/*/peers/send", reply: { success: false, status: "delivered" }, times: 1 },
    { post: "/session/*/peers/send", status: 409 },
  ]);
  expect(await listPeerSessions(runtime, DIRECTORY, SESSION)).toEqual([
    { id: "ses_2", name: "two", ref: "", kind: "subagent", status: "idle", directory: "/b" },
  ]);
  await expect(listPeerSessions(runtime, DIRECTORY, SESSION)).rejects.toThrow("对话列表格式无法识别");

  const send = (message: string, notify = false) =>
    sendPeerMessage(runtime, DIRECTORY, SESSION, "ses_2", message, notify);
  expect(await send(" ", true)).toMatchObject({ success: false, status: "error" });
  expect(page.engine.requests.at(-1)?.body).toEqual({ to: "ses_2", notifyWhenIdle: true });
  const asked = page.engine.requests.length;
  for (const message of [" ", "x".repeat(32_001)]) await expect(send(message)).rejects.toThrow("请选择其他对话");
  expect(page.engine.requests).toHaveLength(asked);
  await expect(send("Hi")).rejects.toThrow("当前对话正由其他终端控制");
  expect(page.events.at(-1)?.name).toBe("ostrel:session-ownership-changed");
});
