/** A runtime for tests, with a scripted engine and a clock that moves only when told. */
import type { EngineEventProperties, EngineEventType, MessageEntry, SessionInfo } from "@ostrel/protocol/engine";
import { onTestFinished, vi } from "vitest";
import { createOstrelRuntime, type RuntimeParts } from "../src/connection/createOstrelRuntime";
import { resetAuthStatus } from "../src/runtime/account/authStatus";
import { getModelInventoryCoordinator } from "../src/runtime/account/modelInventory";
import type { EngineRuntime } from "../src/runtime/core/engineRuntime";
import { type EngineAnswer, testStream } from "./engine";
import { type TestPage, testPage } from "./page";
import { TEST_RUNTIME_PARTS } from "./runtimeParts";

export const DIRECTORY = "/work";

export const testSession = (id: string, fields: Partial<SessionInfo> = {}): SessionInfo => ({
  id,
  slug: id,
  projectID: "prj",
  directory: DIRECTORY,
  title: id,
  version: "1",
  time: { created: 1, updated: 1 },
  ...fields,
});

/** A message whose one text part has the id of the message with "prt" in place of "msg". */
export const testMessage = (
  sessionID: string,
  id: string,
  created: number,
  text = id,
  role: "user" | "assistant" = "assistant",
): MessageEntry => ({
  info: { id, sessionID, role, time: { created }, ...(role === "assistant" && { parentID: "msg_0" }) },
  parts: [{ id: id.replace("msg", "prt"), sessionID, messageID: id, type: "text", text }],
});

const LISTS = [
  "/session",
  "/permission",
  "/question",
  "/agent",
  "/command",
  "/skill",
  "/shell",
  "/pty",
  "/file/status",
];

/** An engine without sessions, in which somebody is signed in. */
export const EMPTY_ENGINE: readonly EngineAnswer[] = [
  ...LISTS.map((get) => ({ get, reply: [] })),
  { get: "/session/status", reply: {} },
  { get: "/session/*/todo", reply: [] },
  { get: "/config", reply: {} },
  { get: "/vcs", reply: {} },
  { get: "/project/current", reply: { id: "global", worktree: "/", sandboxes: [] } },
  { get: "/auth/status", reply: { status: "ready" } },
  {
    get: "/provider",
    reply: { connected: ["p"], default: { p: "m" }, all: [{ id: "p", models: { m: { id: "m" } } }] },
  },
];

/** Has sign-in and models read, as a window does before work is sent. */
export const makeReady = (runtime: EngineRuntime, directory: string = DIRECTORY): Promise<unknown> =>
  getModelInventoryCoordinator(runtime).refreshProviders(directory, { auth: true });

export interface TestRuntime {
  readonly page: TestPage;
  readonly runtime: EngineRuntime;
  readonly stream: ReturnType<typeof testStream>;
  send<T extends EngineEventType>(type: T, properties: EngineEventProperties[T], directory?: string): void;
}

export function testRuntime(answers: readonly EngineAnswer[] = [], parts: Partial<RuntimeParts> = {}): TestRuntime {
  const stream = testStream();
  const page = testPage({ engine: [...answers, { get: "/global/event", stream }, ...EMPTY_ENGINE] });
  vi.stubGlobal("fetch", page.engine.fetch);
  const runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: page.engine.baseUrl,
    storage: page.storage,
    timers: page.clock,
    ...parts,
  });
  onTestFinished(() => {
    runtime.dispose();
    resetAuthStatus();
  });
  return {
    page,
    runtime,
    stream,
    send: (type, properties, directory = DIRECTORY) => stream.send({ directory, payload: { type, properties } }),
  };
}
