/** A cloud task service in memory, for tests and pictures. */
import type { Timers } from "@ostrel/protocol/async";
import type { CloudStreamFrame } from "@ostrel/protocol/bridge";
import type { CloudExtra, CloudStreamInput, EngineCloudApi } from "../src/cloud/model/client";
import type { CloudStatus, CloudTaskRecord } from "../src/cloud/model/records";
import type { CloudServices } from "../src/cloud/model/services";
import type { CloudTraceEntry } from "../src/cloud/model/story";
import { createCloudTaskStore } from "../src/cloud/model/taskStore";
import type { CloudToolCall } from "../src/cloud/model/toolCalls";

export const PAIRED: CloudStatus = { url: "https://cloud.example", paired: true, reachable: true, user: { id: "u1" } };

export interface TestCloudOptions {
  readonly status?: CloudStatus;
  readonly tasks?: readonly CloudTaskRecord[];
  readonly trace?: readonly CloudTraceEntry[];
  readonly timers?: Timers;
}

export function testCloud(options: TestCloudOptions = {}) {
  const state = { status: options.status ?? PAIRED, tasks: options.tasks ?? [], trace: options.trace ?? [] };
  /** What was asked, through the host or the engine, in order. */
  const calls: { readonly action: string; readonly taskID: string; readonly input: unknown }[] = [];
  const streams = new Map<(frame: CloudStreamFrame) => void, CloudStreamInput>();

  const find = (id: string): CloudTaskRecord => {
    const task = state.tasks.find((each) => each.id === id);
    if (!task) throw new Error("此云端记录暂不可用");
    return task;
  };
  const change = (id: string, fields: Partial<CloudTaskRecord>) => {
    state.tasks = state.tasks.map((task) => (task.id === id ? { ...task, ...fields } : task));
    return find(id);
  };
  const add = () => {
    const task: CloudTaskRecord = { id: `new${state.tasks.length}`, status: "queued" };
    state.tasks = [task, ...state.tasks];
    return task;
  };

  /** By action; a test puts its own in. Those of the engine begin with "engine-". */
  const replies: Record<string, (taskID: string, extra: CloudExtra) => unknown> = {
    list: () => ({ tasks: state.tasks }),
    task: find,
    create: add,
    trace: () => ({ entries: state.trace }),
  };
  const operate: CloudServices["operate"] = async (_, taskID, action, extra = {}) => {
    calls.push({ action, taskID, input: extra });
    return (await replies[action]?.(taskID, extra)) ?? {};
  };
  const engine = async <T>(name: string, taskID: string, input: unknown, act: () => T): Promise<T> => {
    const action = `engine-${name}`;
    calls.push({ action, taskID, input });
    await replies[action]?.(taskID, {});
    return act();
  };
  const api: EngineCloudApi = {
    status: () => engine("status", "", {}, () => ({ ...state.status })),
    pair: () => engine("pair", "", {}, () => void Object.assign(state, { status: PAIRED })),
    list: () => engine("list", "", {}, () => state.tasks),
    submit: (_, directory, task) => engine("submit", "", { directory, ...task }, add),
    answer: (_, __, id, reply) => engine("answer", id, reply, () => void change(id, { status: "running" })),
    steer: (_, __, id, text) => engine("steer", id, text, () => ({ task: change(id, { status: "running" }) })),
    cancel: (_, __, id) => engine("cancel", id, {}, () => change(id, { status: "cancelled" })),
  };
  const services: CloudServices = {
    api,
    operate,
    store: createCloudTaskStore({ api, operate, ...(options.timers && { timers: options.timers }) }),
    stream(input, onFrame) {
      streams.set(onFrame, input);
      onFrame({ event: "connection", connected: true });
      return () => void streams.delete(onFrame);
    },
  };
  return {
    services,
    state,
    replies,
    change,
    /** What each call of an action was given. */
    asked: (action: string) => calls.filter((call) => call.action === action).map(({ input }) => input),
    openStreams: () => [...streams.values()],
    send(frame: CloudStreamFrame) {
      for (const onFrame of [...streams.keys()]) onFrame(frame);
    },
  };
}

export function traceEntry(
  cursor: number,
  kind: CloudTraceEntry["kind"],
  fields: Partial<CloudTraceEntry> = {},
): CloudTraceEntry {
  return { id: `e${cursor}`, cursor, time: cursor, kind, ...fields };
}

export function toolEntry(cursor: number, name: string, input: object, call: Partial<CloudToolCall> = {}) {
  return traceEntry(cursor, "tool", { tool: { name, status: "completed", input: JSON.stringify(input), ...call } });
}

export const START_REMINDER =
  "<system-reminder>Persistent /goal mode. Standing goal:\nWeigh readings by time\nCompletion criteria: tests pass";

export const turnReminder = (turn?: number) =>
  "<system-reminder>Continue working toward the active goal\nSupervisor result:\nGaps aren't covered\n\n" +
  `Next instruction:\nAdd a test for gaps\n\nContinuation turn: ${turn === undefined ? "" : `${turn}/8`}`;
