/** Runs in the page of the runtime's benchmark: `runtime.bench.ts` bundles it and calls what it puts on the window. */

import type { EngineEvent } from "@ostrel/protocol/engine";
import { createSseFrameSplitter, readFrameData } from "@ostrel/protocol/wire";
import { createOstrelRuntime } from "../packages/app/src/runtime/core/createOstrelRuntime";
import type { EngineRuntime } from "../packages/app/src/runtime/core/engineRuntime";
import { coalescePartDeltas } from "../packages/app/src/runtime/core/eventPath";
import { IDLE_SERVICES } from "../packages/app/src/runtime/core/idleServices";
import { getHistoryWindowState } from "../packages/app/src/runtime/history/historyWindows";

const CHUNK_CHARS = 64 * 1024;

let runtime: EngineRuntime | undefined;

/** Tasks above 50 ms since the page was loaded, in ms. */
const longTasks: number[] = [];
new PerformanceObserver((list) => {
  for (const entry of list.getEntries()) longTasks.push(Math.round(entry.duration));
}).observe({ type: "longtask", buffered: true });

function connect(baseUrl: string, password: string): EngineRuntime {
  runtime ??= createOstrelRuntime({
    baseUrl,
    password,
    localEngine: true,
    workspaceEnabled: () => true,
    isWorkspaceActive: () => true,
    onEvent: () => {},
    onState: () => {},
    storage: undefined,
    services: IDLE_SERVICES,
  });
  return runtime;
}

/** The middle one of several runs. */
function median(run: () => void, times = 5): number {
  const durations = Array.from({ length: times }, () => {
    const startedAt = performance.now();
    run();
    return performance.now() - startedAt;
  });
  return durations.sort((a, b) => a - b)[Math.floor(times / 2)] ?? 0;
}

export const measures = {
  connect(baseUrl: string, password: string) {
    connect(baseUrl, password);
  },

  /** Splitting, coalescing and reducing a recorded stream, beside parsing the same text. */
  async replay(baseUrl: string, password: string, directory: string, sessionID: string, count: number) {
    const { actions } = connect(baseUrl, password);
    await actions.hydrate(directory, sessionID);
    const frames = recordStream(directory, sessionID, count);
    const stream = frames.map((frame) => `data: ${frame}\n\n`).join("");
    const parseMs = median(() => {
      for (const frame of frames) JSON.parse(frame);
    });
    const pathMs = median(() => {
      const splitter = createSseFrameSplitter();
      for (let at = 0; at < stream.length; at += CHUNK_CHARS) {
        const batch: EngineEvent[] = [];
        splitter.push(stream.slice(at, at + CHUNK_CHARS), (frame) => batch.push(JSON.parse(readFrameData(frame, ""))));
        const events = coalescePartDeltas(
          batch,
          () => true,
          () => sessionID,
        );
        actions.applyEvents(events);
      }
    });
    return { parseMs, pathMs };
  },

  /** Pages back to the beginning; gives the milliseconds of each page. */
  async pageBack(baseUrl: string, password: string, directory: string, sessionID: string) {
    const { actions } = connect(baseUrl, password);
    actions.selectSessionHistory(directory, sessionID);
    await actions.hydrateSession(directory, sessionID);
    const pages: number[] = [];
    while (getHistoryWindowState(directory, sessionID).hasOlder) {
      const startedAt = performance.now();
      await actions.loadOlderSessionMessages(directory, sessionID);
      pages.push(performance.now() - startedAt);
    }
    return { pages, loaded: getHistoryWindowState(directory, sessionID).loadedCount };
  },

  async open(baseUrl: string, password: string, directory: string, sessionID: string) {
    await connect(baseUrl, password).actions.hydrate(directory, sessionID);
    longTasks.length = 0;
  },

  /** Characters of text that the page holds of a session. */
  heldText(directory: string, sessionID: string): number {
    const instance = runtime?.store.get().instances[directory];
    const parts = (instance?.messages[sessionID] ?? []).flatMap((message) => instance?.parts[message.id] ?? []);
    return parts.reduce((sum, part) => sum + ("text" in part ? part.text.length : 0), 0);
  },

  longTasks: () => longTasks,
};

/** Half of the events are growing text; the others are what a turn brings along. */
function recordStream(directory: string, sessionID: string, count: number): string[] {
  let text = "";
  return Array.from({ length: count }, (_each, index) => {
    const turn = Math.floor(index / 200);
    const messageID = `msg_${String(turn).padStart(8, "0")}`;
    if (index % 200 === 0) text = "";
    const info = { id: messageID, sessionID, role: "assistant", parentID: "msg_0", time: { created: turn } };
    const part = { id: `prt_${messageID}`, sessionID, messageID, type: "text" };
    const wrap = (type: string, properties: object) => JSON.stringify({ directory, payload: { type, properties } });
    if (index % 2 === 0) {
      text += " and a few more words of the answer";
      return wrap("message.part.updated", { part: { ...part, text }, delta: " and a few more words of the answer" });
    }
    const state = {
      status: "running",
      input: { command: "npm test" },
      time: { start: turn },
      metadata: { output: "ok" },
    };
    const tool = { ...part, id: `prt_tool_${index % 20}`, type: "tool", tool: "bash", callID: "call", state };
    return (
      [
        () => wrap("message.updated", { info }),
        () => wrap("message.part.updated", { part: tool }),
        () => wrap("session.status", { sessionID, status: { type: "busy" } }),
        () => wrap("session.progress", { sessionID, phase: "working" }),
      ][(index >> 1) % 4]?.() ?? ""
    );
  });
}

Object.assign(globalThis, { measures });
