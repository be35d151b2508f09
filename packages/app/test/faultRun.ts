import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import type { MessageEntry, SessionInfo, SessionStatus } from "@ostrel/protocol/engine";
import { type StandIn, startEngine } from "../../engine/test/standin";
import { settleFinish } from "../src/runtime/store/records";
import { mix32 } from "../src/util/hash";
import { compareText } from "../src/util/text";
import type { BusyUser, WorkspaceKnowledge } from "./busyUser";
import { type EngineLine, openEngineLine } from "./engineLine";

const SESSIONS = 3;
const SETTLE_LIMIT_MS = 30_000;
const ROUTES = [
  "GET /session",
  "GET /session/status",
  "GET /permission",
  "GET /question",
  "GET /provider",
  "GET /session/*/message/page",
  "POST /session/*/prompt_async",
  "POST /permission/*/reply",
  "POST /question/*/reply",
];
const UNREADABLE = { body: {}, headers: { "content-encoding": "gzip" } };
const FAULTS = [{ drop: "before" }, { drop: "after" }, { delayMs: 150 }, { status: 500 }, UNREADABLE] as const;

export interface FaultRunOptions {
  readonly cuts: number;
  /** A connection lasts up to this long. */
  readonly maxLifeMs: number;
  readonly openWindow: (url: string, password: string, directory: string) => Promise<BusyUser>;
}

export interface FaultRunOutcome {
  readonly seconds: number;
  readonly prompts: number;
  /** Prompts that reached the engine more than once. */
  readonly askedTwice: number;
  /** What the window holds in the end, and what a fresh read gives. */
  readonly held: WorkspaceKnowledge;
  readonly fresh: WorkspaceKnowledge;
}

/** Cuts the event stream again and again, spoils answers and restarts the engine, while a user works on. */
export async function runFaults({ cuts, maxLifeMs, openWindow }: FaultRunOptions): Promise<FaultRunOutcome> {
  const home = await mkdtemp(join(tmpdir(), "ostrel-faults-"));
  const directory = await mkdtemp(join(tmpdir(), "ostrel-workspace-"));
  let engine = await startEngine({ home });
  const line = await openEngineLine(engine.url);
  let draws = 0;
  const random = () => mix32(++draws) / 2 ** 32;
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
  const create = async () => (await engine.request<SessionInfo>("POST", "/session", { directory, body: {} })).id;
  const sent: string[] = [];
  const notePrompts = async () => {
    const prompts = (await engine.log()).filter((entry) => entry.path.endsWith("/prompt_async") && entry.body);
    sent.push(...prompts.map((entry) => JSON.stringify(entry.body)));
  };
  try {
    const sessionIDs = await Promise.all(Array.from({ length: SESSIONS }, create));
    const user = await openWindow(line.url, engine.password, directory);
    await user.open(sessionIDs);
    const startedAt = performance.now();
    for (let cut = 0; cut < cuts; cut += 1) {
      await connected(line);
      await engine.rules([0, 1, 2].map(() => ({ route: pick(ROUTES) ?? "", times: 1, ...pick(FAULTS) })));
      await sleep((random() * maxLifeMs) / 2);
      const working = user.work();
      await sleep((random() * maxLifeMs) / 2);
      await cutWithin(line, random());
      await working;
      if (cut !== Math.floor(cuts / 2)) continue;
      await notePrompts();
      await engine.kill();
      engine = await startEngine({ home, port: Number(new URL(engine.url).port) });
    }
    const seconds = (performance.now() - startedAt) / 1000;

    // During the last gap the agent asks in sessions of which the window has never heard.
    line.refuse(true);
    line.cut();
    await engine.rules([]);
    const events = await engine.events();
    for (const [text, type] of [
      ["run echo two", "permission.asked"],
      ["ask", "question.asked"],
    ] as const) {
      const id = await create();
      const body = { parts: [{ type: "text", text }] };
      await engine.request("POST", `/session/${id}/prompt_async`, { directory, body });
      await events.next(type, (request) => request.sessionID === id);
    }
    events.close();
    await notePrompts();
    line.refuse(false);

    const deadline = performance.now() + SETTLE_LIMIT_MS;
    while (true) {
      const fresh = comparable(await readKnowledge(engine, directory, sessionIDs));
      const held = comparable(await user.knowledge());
      if (isDeepStrictEqual(held, fresh) || performance.now() > deadline) {
        const prompts = new Set(sent).size;
        return { seconds, prompts, askedTwice: sent.length - prompts, held, fresh };
      }
      await sleep(100);
    }
  } finally {
    line.close();
    await engine.stop();
    for (const folder of [home, directory]) await rm(folder, { recursive: true, force: true });
  }
}

async function connected(line: EngineLine): Promise<void> {
  const deadline = performance.now() + SETTLE_LIMIT_MS;
  while (line.streams === 0) {
    if (performance.now() > deadline) throw new Error("The window didn't connect again");
    await sleep(5);
  }
}

/** Cuts the stream in the middle of a frame, if one comes soon. */
async function cutWithin(line: EngineLine, share: number): Promise<void> {
  line.cut(share);
  for (let waits = 0; waits < 10 && line.streams > 0; waits += 1) await sleep(2);
  line.cut();
  await sleep(1);
}

async function readKnowledge(
  engine: StandIn,
  directory: string,
  sessionIDs: readonly string[],
): Promise<WorkspaceKnowledge> {
  const read = <T>(path: string) => engine.request<T>("GET", path, { directory });
  const statuses = await read<Record<string, SessionStatus>>("/session/status");
  return {
    sessions: await read(`/session?${new URLSearchParams({ directory })}`),
    permissions: await read("/permission"),
    questions: await read("/question"),
    busy: Object.keys(statuses).filter((id) => statuses[id]?.type !== "idle"),
    held: await Promise.all(
      sessionIDs.map(async (id) => ({
        messages: await read<MessageEntry[]>(`/session/${id}/message?limit=10000`),
        todos: await read<[]>(`/session/${id}/todo`),
      })),
    ),
    hasModels: true,
  };
}

/** Leaves out what two reads may differ in: the order of these lists, the time of the read, and words for an ending. */
function comparable(knowledge: WorkspaceKnowledge): WorkspaceKnowledge {
  const sorted = <T extends { id: string }>(list: readonly T[]) => list.toSorted((a, b) => compareText(a.id, b.id));
  const copy = structuredClone({
    ...knowledge,
    sessions: sorted(knowledge.sessions),
    permissions: sorted(knowledge.permissions),
    questions: sorted(knowledge.questions).map((question) => ({ ...question, serverTime: 0 })),
    busy: knowledge.busy.toSorted(),
    held: knowledge.held.map(({ messages, todos }) => ({
      messages: messages.map(({ info, parts }) => ({ info, parts: sorted(parts) })),
      todos,
    })),
  });
  for (const { info } of copy.held.flatMap(({ messages }) => messages)) settleFinish(info);
  return copy;
}
