/** A conversation with made-up messages and a scripted engine, for tests, pictures and benchmarks in a real page. */

import { systemTimers } from "@ostrel/protocol/async";
import type {
  EngineEventProperties,
  EngineEventType,
  MessageEntry,
  MessageInfo,
  MessagePart,
  TodoItem,
} from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import type { ReactNode } from "react";
import { createOstrelRuntime } from "../src/connection/createOstrelRuntime";
import type { EngineRuntime } from "../src/runtime/core/engineRuntime";
import { type EngineAnswer, testEngine, testStream } from "./engine";
import { TEST_RUNTIME_PARTS } from "./runtimeParts";
import { TestWindow } from "./TestWindow";

export const DIRECTORY = "/work";
export const SESSION = "ses_test";

export interface ThreadWorld {
  readonly runtime: EngineRuntime;
  readonly engine: ReturnType<typeof testEngine>;
  /** An event of the engine; it takes the way that all events take. */
  send<T extends EngineEventType>(type: T, properties: EngineEventProperties[T]): void;
  /** More of a text: the page gets all of it and what is new. */
  stream(part: Extract<MessagePart, { type: "text" | "reasoning" }>, delta: string): void;
  wrap(children: ReactNode): ReactNode;
  dispose(): void;
}

export interface ThreadWorldOptions {
  readonly entries: readonly MessageEntry[];
  /** Messages of one page; by default all come at once. */
  readonly pageSize?: number;
  readonly busy?: boolean;
  readonly todos?: readonly TodoItem[];
  readonly answers?: readonly EngineAnswer[];
  readonly sessions?: Readonly<Record<string, readonly MessageEntry[]>>;
}

const realFetch = globalThis.fetch;

export function createThreadWorld(options: ThreadWorldOptions): ThreadWorld {
  const stream = testStream();
  const sessions: Readonly<Record<string, readonly MessageEntry[]>> = {
    [SESSION]: options.entries,
    ...options.sessions,
  };
  const statuses: Record<string, unknown> = options.busy ? { [SESSION]: { type: "busy" } } : {};
  const engine = testEngine(
    [
      ...(options.answers ?? []),
      { get: "/global/event", stream },
      { get: "/session/*/message/page", reply: (request: { path: string }) => historyPage(request.path) },
      { get: "/session/*/todo", reply: options.todos ?? [] },
      { get: "/session/status", reply: () => ({ ...statuses }) },
      { get: "/session", reply: Object.keys(sessions).map(sessionRecord) },
      { get: "/auth/status", reply: { status: "ready" } },
      { get: "/project/current", reply: { id: "global", worktree: "/", sandboxes: [] } },
      { get: "/provider", reply: { connected: [], default: {}, all: [] } },
      { get: "/config", reply: {} },
      { get: "/vcs", reply: {} },
      { get: "/workflow/activity", reply: { protocolVersion: 1, runs: [] } },
      ...["/permission", "/question", "/agent", "/command", "/skill", "/shell", "/pty", "/file/status"].map((get) => ({
        get,
        reply: [],
      })),
    ],
    systemTimers,
  );

  function historyPage(path: string) {
    const url = new URL(path, engine.baseUrl);
    const entries = sessions[url.pathname.split("/")[2] ?? ""] ?? [];
    const end = Number(url.searchParams.get("cursor") ?? entries.length);
    const start = Math.max(0, end - (options.pageSize ?? entries.length));
    const messages = structuredClone(entries.slice(start, end));
    return { messages, hasMore: start > 0, nextCursor: start > 0 ? String(start) : null };
  }

  globalThis.fetch = (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    return url.startsWith(engine.baseUrl) ? engine.fetch(url, init) : realFetch(input, init);
  };
  const runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: engine.baseUrl,
  });
  runtime.actions.hydrateInstance(DIRECTORY).catch(() => {}); // the test may end before it has
  // Until the window knows that there are no workflows, no session counts as finished.
  runtime.workflows.acquireWorkspace(DIRECTORY);

  /** Keeps what an event says, so that later requests are answered alike. */
  const keep = ({ sessionID, status, info }: Readonly<Record<string, unknown>>) => {
    if (typeof sessionID === "string" && status) statuses[sessionID] = status;
    const known = Object.values(sessions).flatMap((entries) => entries.map((entry) => entry.info));
    if (isPlainRecord(info)) Object.assign(known.find(({ id }) => id === info["id"]) ?? {}, info);
  };
  const send: ThreadWorld["send"] = (type, properties) => {
    keep({ ...properties });
    stream.send({ directory: DIRECTORY, payload: { type, properties } });
  };
  return {
    runtime,
    engine,
    send,
    stream(part, delta) {
      part.text += delta;
      send("message.part.updated", { part, delta });
    },
    wrap: (children) => (
      <TestWindow runtime={runtime} directory={DIRECTORY}>
        {children}
      </TestWindow>
    ),
    dispose() {
      runtime.dispose();
      globalThis.fetch = realFetch;
    },
  };
}

export function sessionRecord(id: string) {
  const time = { created: 1, updated: 1 };
  return { id, slug: id, projectID: "prj", directory: DIRECTORY, title: "Gauge readings", version: "1", time };
}

// Messages

const START = Date.now() - 10 * 60_000;
let counter = 0;

function nextID(kind: string): string {
  counter += 1;
  return `${kind}_${String(counter).padStart(8, "0")}`;
}

/** Messages in the order in which they are made, a second apart. */
export function prompt(text: string, fields: Partial<MessageInfo> = {}, sessionID = SESSION): MessageEntry {
  const id = nextID("msg");
  return {
    info: { id, sessionID, role: "user", time: { created: START + counter * 1000 }, ...fields },
    parts: [{ id: nextID("prt"), sessionID, messageID: id, type: "text", text }],
  };
}

export type PartInput = string | ((key: { id: string; sessionID: string; messageID: string }) => MessagePart);

/** A reply. It is finished unless `finish` says otherwise: "" is still being written. */
export function reply(
  to: MessageEntry,
  parts: readonly PartInput[],
  { finish = "stop", ...fields }: Omit<Partial<MessageInfo>, "finish"> & { finish?: MessageInfo["finish"] | "" } = {},
): MessageEntry {
  const { id: parentID, sessionID } = to.info;
  const id = nextID("msg");
  const created = START + counter * 1000;
  const time = finish === "" ? { created } : { created, completed: created + 900 };
  return {
    info: { id, sessionID, role: "assistant", parentID, time, ...(finish !== "" && { finish }), ...fields },
    parts: parts.map((part) => {
      const key = { id: nextID("prt"), sessionID, messageID: id };
      if (typeof part === "function") return part(key);
      const end = finish === "" ? {} : { end: created + 800 };
      return { ...key, type: "text", text: part, time: { start: created, ...end } };
    }),
  };
}

export function tool(name: string, input: Record<string, unknown>, output = "done", title = ""): PartInput {
  return (key) => ({
    ...key,
    type: "tool",
    tool: name,
    callID: `call_${key.id}`,
    state: { status: "completed", input, output, title, metadata: {}, time: { start: START, end: START + 40 } },
  });
}

const WORDS = "the gauge reads a level every ten minutes and the filter weighs each sample by its age".split(" ");

export function words(count: number, seed = 0): string {
  return Array.from({ length: count }, (_, index) => WORDS[(index * 7 + seed) % WORDS.length]).join(" ");
}

/** Turns of a prompt, a step with a tool call, and an answer: three messages each. */
export function longConversation(messages: number, sessionID = SESSION): MessageEntry[] {
  return Array.from({ length: Math.ceil(messages / 3) }, (_, turn) => {
    const question = prompt(`${turn + 1}. ${words(8 + (turn % 5), turn)}?`, {}, sessionID);
    return [
      question,
      reply(question, [tool("read", { filePath: `src/part${turn}.ts` }, "text", `src/part${turn}.ts`)], {
        finish: "tool-calls",
      }),
      reply(question, [`${words(30 + ((turn * 13) % 90), turn)}.`]),
    ];
  })
    .flat()
    .slice(0, messages);
}
