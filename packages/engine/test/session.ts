import type { MessageEntry, SessionInfo, ToolPart } from "@ostrel/protocol/engine";
import { afterAll, beforeAll } from "vitest";
import type { Step } from "../src/steps";
import { type EventLog, type StandIn, startEngine } from "./standin";

/** A new session as a client drives it. Waits begin with the events of its last prompt. */
export async function openSession(engine: StandIn, events: EventLog, directory: string) {
  const { id } = await engine.request<SessionInfo>("POST", "/session", { directory, body: {} });
  const call = <T>(method: string, path: string, body?: unknown) =>
    engine.request<T>(method, `/session/${id}${path}`, { directory, body });
  const isOurs = ({ sessionID }: { sessionID: string }) => sessionID === id;
  const messages = () => call<MessageEntry[]>("GET", "/message");
  let from = events.all.length;
  const next: EventLog["next"] = (type, fits) => events.next(type, fits, from);
  return {
    id,
    call,
    next,
    messages,
    /** What the engine has told of this session since its last prompt. */
    heard: () => events.all.slice(from).filter((event) => JSON.stringify(event).includes(id)),
    ended: () => next("session.idle", isOurs),
    asked: () => next("question.asked", isOurs),
    permission: () => next("permission.asked", isOurs),
    trust: () => call("POST", "/trust-mode", { active: true }),
    tools: async () =>
      (await messages()).flatMap(({ parts }) => parts.filter((part): part is ToolPart => part.type === "tool")),
    /** Types a text, or has these steps played. */
    async prompt(wanted: string | Step[], extra: object = {}) {
      if (Array.isArray(wanted)) await engine.steps(wanted, id);
      from = events.all.length;
      const text = Array.isArray(wanted) ? "Go" : wanted;
      await call("POST", "/prompt_async", { parts: [{ type: "text", text }], agent: "build", ...extra });
    },
    reply: (kind: "permission" | "question", requestID: string, body: unknown) =>
      engine.request("POST", `/${kind}/${requestID}/reply`, { directory, body }),
  };
}

/** One engine for all tests of a file. */
export function shareEngine() {
  let engine: StandIn;
  let events: EventLog;
  beforeAll(async () => {
    engine = await startEngine();
    events = await engine.events();
  });
  afterAll(() => engine.stop());
  return {
    get engine() {
      return engine;
    },
    open: (directory: string) => openSession(engine, events, directory),
  };
}
