/** Runs in the page of the runtime's benchmark: `runtime.bench.ts` bundles it and calls what it puts on the window. */

import type { EngineEvent } from "@ostrel/protocol/engine";
import { createSseFrameSplitter, readFrameData } from "@ostrel/protocol/wire";
import { createOstrelRuntime } from "../packages/app/src/connection/createOstrelRuntime";
import type { EngineRuntime } from "../packages/app/src/runtime/core/engineRuntime";
import { coalescePartDeltas } from "../packages/app/src/runtime/core/eventPath";
import { getHistoryWindowState } from "../packages/app/src/runtime/history/historyWindows";
import { createEngineStore } from "../packages/app/src/runtime/store/createEngineStore";
import { createEngineClient } from "../packages/app/src/runtime/wire/engineClient";
import { createEngineTransport } from "../packages/app/src/runtime/wire/transport";
import { type BusyUser, createBusyUser } from "../packages/app/test/busyUser";
import { TEST_RUNTIME_PARTS } from "../packages/app/test/runtimeParts";

const ROUNDS = 7;
const CHUNK_CHARS = 64 * 1024;

interface Target {
  readonly url: string;
  readonly password: string;
  readonly directory: string;
}

interface Replay {
  readonly sessionID: string;
  readonly count: number;
  /** Measures the store without the lists, counters and notices that follow it. */
  readonly alone: boolean;
}

declare global {
  var busyUser: BusyUser;
}

function connect(baseUrl: string, password: string): EngineRuntime {
  return createOstrelRuntime({ ...TEST_RUNTIME_PARTS, baseUrl, password });
}

/** A store without the lists, counters and notices that follow it in the application. */
function createStoreAlone(baseUrl: string, password: string): Pick<EngineRuntime["actions"], "applyEvents"> {
  const client = createEngineClient(createEngineTransport(baseUrl, password));
  return createEngineStore(client, { loadSession: async () => {}, isSelected: () => true });
}

/** The best time of each, taking turns, so that a busy moment of the machine hits neither alone. */
function race(runs: readonly (() => void)[]): number[] {
  const best = runs.map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const [index, run] of runs.entries()) {
      const startedAt = performance.now();
      run();
      best[index] = Math.min(best[index] ?? 0, performance.now() - startedAt);
    }
  }
  return best;
}

export const measures = {
  /** Splitting, coalescing and reducing a recorded stream, beside parsing the same text. */
  async replay({ url, password, directory, sessionID, count, alone }: Target & Replay) {
    const runtime = alone ? undefined : connect(url, password);
    await runtime?.actions.hydrate(directory, sessionID);
    const { applyEvents } = runtime?.actions ?? createStoreAlone(url, password);
    const frames = recordStream(directory, sessionID, count);
    const stream = frames.map((frame) => `data: ${frame}\n\n`).join("");
    const parse = () => {
      for (const frame of frames) JSON.parse(frame);
    };
    const apply = () => {
      const splitter = createSseFrameSplitter();
      for (let at = 0; at < stream.length; at += CHUNK_CHARS) {
        const batch: EngineEvent[] = [];
        splitter.push(stream.slice(at, at + CHUNK_CHARS), (frame) => batch.push(JSON.parse(readFrameData(frame, ""))));
        const events = coalescePartDeltas(
          batch,
          () => true,
          () => sessionID,
        );
        applyEvents(events);
      }
    };
    const [parseMs = 0, pathMs = 0] = race([parse, apply]);
    return { parseMs, pathMs };
  },

  /** Pages back to the beginning; gives the milliseconds of each page. */
  async pageBack({ url, password, directory, sessionID }: Target & { readonly sessionID: string }) {
    const { actions } = connect(url, password);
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

  startUser({ url, password, directory }: Target) {
    globalThis.busyUser = createBusyUser(connect(url, password), directory);
  },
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
