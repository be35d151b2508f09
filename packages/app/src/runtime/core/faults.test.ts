import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { MessageEntry, PermissionRequest, QuestionRecord, SessionInfo } from "@ostrel/protocol/engine";
import { expect, onTestFinished, test, vi } from "vitest";
import { type StandIn, startEngine } from "../../../../engine/test/standin";
import { createMessageID } from "../../util/ids";
import { createOstrelRuntime } from "./createOstrelRuntime";
import { IDLE_SERVICES } from "./idleServices";

const CUTS = 100;
/** All waits of the page are this much shorter. */
const SPEED = 10;

const fastTimers: Timers = {
  now: systemTimers.now,
  after: (delayMs, call) => systemTimers.after(delayMs / SPEED, call),
};

/** The same faults in each run. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** A network that cuts the event stream again and again, and loses, delays and breaks answers. */
function createBadNetwork(random: () => number) {
  const { fetch } = globalThis;
  const network = { isBad: true, cuts: 0 };

  /** The same answer, of which only the beginning arrives. */
  function cut(response: Response, afterMs: number): Response {
    const reader = response.body?.getReader();
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        const timer = setTimeout(() => {
          controller.error(new TypeError("network error"));
          void reader?.cancel().catch(() => {});
          network.cuts += 1;
        }, afterMs);
        const read = async () => {
          for (let next = await reader?.read(); next && !next.done; next = await reader?.read()) {
            controller.enqueue(next.value);
          }
          clearTimeout(timer);
          controller.close();
        };
        // What happens to a connection that is cut already doesn't matter.
        read().catch(() => {});
      },
    });
    return new Response(body, { status: response.status, headers: response.headers });
  }

  vi.stubGlobal("fetch", async (input: string | URL, init?: RequestInit) => {
    // The test's own requests to the engine carry a plain record.
    if (!network.isBad || !(init?.headers instanceof Headers)) return fetch(input, init);
    if (String(input).endsWith("/global/event")) return cut(await fetch(input, init), 5 + random() * 60);
    const chance = random();
    if (chance < 0.08) throw new TypeError("Failed to fetch");
    if (chance < 0.2) await pause(random() * 60);
    const response = await fetch(input, init);
    if (chance > 0.92) throw new TypeError("Failed to fetch");
    return chance > 0.86 && response.status !== 204 ? new Response("{", { status: response.status }) : response;
  });
  return network;
}

test("after a long row of faults the page knows what the engine knows", { timeout: 90_000 }, async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  const home = await mkdtemp(join(tmpdir(), "ostrel-faults-"));
  const directory = await mkdtemp(join(tmpdir(), "ostrel-workspace-"));
  let engine: StandIn = await startEngine({ home });
  const random = createRandom(7);
  const network = createBadNetwork(random);
  const runtime = createOstrelRuntime({
    baseUrl: engine.url,
    password: engine.password,
    localEngine: true,
    workspaceEnabled: () => true,
    isWorkspaceActive: () => true,
    onEvent: () => {},
    onState: () => {},
    storage: undefined,
    timers: fastTimers,
    services: IDLE_SERVICES,
  });
  onTestFinished(async () => {
    runtime.dispose();
    vi.unstubAllGlobals();
    await engine.stop();
    for (const folder of [home, directory]) await rm(folder, { recursive: true, force: true });
  });
  const { actions } = runtime;
  const instance = actions.ensureInstance(directory);
  const ignored = () => {};
  const insist = async <T>(act: () => Promise<T>): Promise<T> => {
    while (true) {
      try {
        return await act();
      } catch {
        await pause(10);
      }
    }
  };
  const send = (sessionID: string, text: string) => {
    const request = { messageID: createMessageID(Date.now()), parts: [{ type: "text", text }] as const };
    return actions.sendPrompt(directory, sessionID, { ...request, parts: [...request.parts] }).catch(ignored);
  };

  await insist(() => actions.hydrateInstance(directory));
  const sessions = await Promise.all([0, 1, 2].map(() => insist(() => actions.createSession(directory))));
  for (const { id } of sessions) await insist(() => actions.hydrateSession(directory, id));

  const lines = ["run echo one", "ask", "sample", "write a.txt: text", "todo A; B"];
  let isRestarted = false;
  while (network.cuts < CUTS) {
    for (const { id } of sessions) {
      const isIdle = (instance.statuses[id]?.type ?? "idle") === "idle";
      if (isIdle && random() < 0.5) await send(id, lines[Math.floor(random() * lines.length)] ?? "help");
      for (const request of instance.permissions[id] ?? []) {
        await actions.replyPermission(directory, id, request, "once").catch(ignored);
      }
      for (const question of instance.questions[id] ?? []) {
        const answers = question.questions.map((each) => [each.options[0]?.label ?? "yes"]);
        await actions.replyQuestion(directory, id, question, answers).catch(ignored);
      }
    }
    if (!isRestarted && network.cuts > CUTS / 2) {
      isRestarted = true;
      const sent = (await engine.log()).filter((entry) => entry.path.endsWith("/prompt_async"));
      expect(new Set(sent.map((entry) => JSON.stringify(entry.body))).size).toBe(sent.length);
      await engine.kill();
      engine = await startEngine({ home, port: Number(new URL(engine.url).port) });
    }
    await pause(5);
  }

  // Two requests come up in sessions that the page has never heard of; then the network is good again.
  const ask = async (text: string) => {
    const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
    const body = { messageID: createMessageID(Date.now()), parts: [{ type: "text", text }] };
    await engine.request("POST", `/session/${id}/prompt_async`, { directory, body });
    return id;
  };
  const asksPermission = await ask("run echo two");
  const asksQuestion = await ask("ask");
  network.isBad = false;

  const read = <T>(path: string) => engine.request<T>("GET", path, { directory });
  const byID = (a?: { id: string }, b?: { id: string }) => ((a?.id ?? "") < (b?.id ?? "") ? -1 : 1);
  await vi.waitFor(
    async () => {
      const permissions = await read<PermissionRequest[]>("/permission");
      const questions = await read<QuestionRecord[]>("/question");
      expect(permissions.map((request) => request.sessionID)).toContain(asksPermission);
      expect(questions.map((question) => question.sessionID)).toContain(asksQuestion);
      expect(Object.values(instance.permissions).flat().sort(byID)).toEqual(permissions.sort(byID));
      // The time at which it was read is another one each time.
      const withoutTime = (question: QuestionRecord | undefined) => ({ ...question, serverTime: 0 });
      expect(Object.values(instance.questions).flat().sort(byID).map(withoutTime)).toEqual(
        questions.sort(byID).map(withoutTime),
      );
      const listed = await read<SessionInfo[]>(`/session?directory=${encodeURIComponent(directory)}`);
      expect(instance.sessions).toEqual(listed.sort(byID));
      const statuses = await read<Record<string, { type: string }>>("/session/status");
      for (const { id } of sessions) {
        expect(instance.statuses[id]?.type ?? "idle").toBe(statuses[id]?.type ?? "idle");
        const messages = await read<MessageEntry[]>(`/session/${id}/message?limit=1000`);
        expect(instance.messages[id]).toEqual(messages.map((entry) => entry.info));
        for (const { info, parts } of messages) expect(instance.parts[info.id] ?? []).toEqual(parts.sort(byID));
      }
    },
    { timeout: 20_000, interval: 100 },
  );
  const sent = (await engine.log()).filter((entry) => entry.path.endsWith("/prompt_async"));
  expect(new Set(sent.map((entry) => JSON.stringify(entry.body))).size).toBe(sent.length);
});
