import { systemTimers, type Timers } from "@ostrel/protocol/async";
import type { CloudStreamFrame } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import { failureText, openCloudTraceStream, performCloudOperation } from "./client";
import { CLOUD_TERMINAL_STATUSES, type CloudTaskRecord } from "./records";
import { readTask } from "./replies";
import type { CloudSignals } from "./signals";
import { isTerminal } from "./status";
import type { CloudTraceEntry } from "./story";

const PUBLISH_INTERVAL_MS = 150;
const RECONNECT_MS = 3_000;
const MAX_RECONNECT_MS = 60_000;
const PAGE_ENTRIES = 1000;
/** Entries after which the task itself has changed. */
const TASK_KINDS: ReadonlySet<string> = new Set(["status", "question", "todo", "goal"]);

/** "stopped": nothing connects again by itself, since the host refuses or the record before the stream is missing. */
export type CloudSync = "connecting" | "connected" | "lost" | "stopped";

export interface CloudTraceState {
  /** By time, then by their place in the service's record. */
  readonly entries: readonly CloudTraceEntry[];
  readonly loading: boolean;
  readonly sync: CloudSync;
  readonly task?: CloudTaskRecord | undefined;
  readonly signals?: CloudSignals | undefined;
  readonly error?: string | undefined;
}

export const EMPTY_TRACE: CloudTraceState = { entries: [], loading: true, sync: "connecting" };

export interface CloudTraceParts {
  readonly read?: typeof performCloudOperation;
  readonly stream?: typeof openCloudTraceStream;
  readonly timers?: Timers;
}

export interface CloudTraceSubscriber {
  /** Resolves when task and record have been read. */
  start(): Promise<void>;
  refreshTask(): Promise<void>;
  /** Reads the texts of a tool call whole that the service had cut. */
  full(entryID: string): Promise<void>;
  dispose(): void;
}

/** Keeps one task and its record current: reads both, then follows the service's stream while the task runs. */
export function createCloudTraceSubscriber(
  directory: string,
  taskID: string,
  onChange: (state: CloudTraceState) => void,
  parts: CloudTraceParts = {},
): CloudTraceSubscriber {
  const { read = performCloudOperation, stream = openCloudTraceStream, timers = systemTimers } = parts;
  const entries = new Map<string, CloudTraceEntry>();
  let state = EMPTY_TRACE;
  let isDisposed = false;
  let lastCursor = 0;
  let isRecordRead = false;
  let publishedAt = Number.NEGATIVE_INFINITY;
  let cancelPublication: (() => void) | undefined;
  let closeStream: (() => void) | undefined;
  let cancelReconnect: (() => void) | undefined;
  /** Grows with each opened or closed stream: frames of an older one count no more. */
  let generation = 0;
  let losses = 0;
  let taskRead: Promise<void> | undefined;
  let readsAgain = false;
  let hasFinalSignals = false;
  /** What the shown error speaks of. A task that can be read says nothing about its record, nor the other way round. */
  let broken: "task" | "record" | undefined;

  function publish(change: Partial<CloudTraceState>): void {
    if (isDisposed) return;
    state = { ...state, ...change };
    onChange(state);
  }

  function publishEntries(): void {
    cancelPublication = undefined;
    publishedAt = timers.now();
    publish({ entries: [...entries.values()].sort((a, b) => a.time - b.time || a.cursor - b.cursor) });
  }

  /** However fast entries come, the views get them a few times a second. */
  function merge(incoming: readonly CloudTraceEntry[]): void {
    for (const entry of incoming) {
      const held = entries.get(entry.id);
      if (!held || held.cursor <= entry.cursor) entries.set(entry.id, entry);
      lastCursor = Math.max(lastCursor, entry.cursor);
    }
    const wait = Math.max(0, publishedAt + PUBLISH_INTERVAL_MS - timers.now());
    if (incoming.length > 0 && !isDisposed) cancelPublication ??= timers.after(wait, publishEntries);
  }

  // The task

  function refreshTask(): Promise<void> {
    if (taskRead) {
      readsAgain = true;
      return taskRead;
    }
    taskRead = readTaskRecord().finally(() => {
      taskRead = undefined;
    });
    return taskRead;
  }

  async function readTaskRecord(): Promise<void> {
    do {
      readsAgain = false;
      try {
        const task = readTask(await read(directory, taskID, "task"));
        if (isDisposed) return;
        if (!task) throw new Error();
        publish({ task, ...(broken === "task" && { error: undefined }) });
        if (broken === "task") broken = undefined;
        goLive();
      } catch (error) {
        if (broken === "record") continue;
        broken = "task";
        publish({ error: failureText(error, "暂时无法读取任务") });
      }
    } while (readsAgain && !isDisposed);
  }

  function applySignals(signals: CloudSignals): void {
    const { task } = state;
    if (!task) {
      publish({ signals });
      return;
    }
    const { queue: _, ...rest } = task;
    const { status, turns, maxTurns } = signals.goal ?? {};
    publish({
      signals,
      task: {
        ...rest,
        ...(task.status === "queued" && signals.queue && { queue: signals.queue }),
        ...(signals.goal && {
          goal: {
            ...(status !== undefined && { status }),
            ...(turns !== undefined && { turns }),
            ...(maxTurns !== undefined && { maxTurns }),
          },
        }),
      },
    });
  }

  // The record

  async function readRecord(): Promise<void> {
    for (let after = 0; ; ) {
      const page = await read(directory, taskID, "trace", { after });
      if (isDisposed) return;
      const { entries: found, next } = isPlainRecord(page) ? page : {};
      if (!Array.isArray(found)) throw new Error("云端记录格式无效");
      merge(found.filter(isEntry));
      const last: unknown = found.at(-1);
      const cursor = next ?? (found.length === PAGE_ENTRIES && isPlainRecord(last) ? last["cursor"] : undefined);
      if (cursor === undefined) return;
      if (typeof cursor !== "number" || !Number.isSafeInteger(cursor) || cursor <= after) {
        throw new Error("云端记录分页游标无效");
      }
      after = cursor;
    }
  }

  // The stream

  function close(): void {
    generation += 1;
    cancelReconnect?.();
    cancelReconnect = undefined;
    closeStream?.();
    closeStream = undefined;
    if (state.sync === "connected") state = { ...state, sync: "connecting" };
  }

  function goLive(): void {
    const { task, sync } = state;
    if (isDisposed || !isRecordRead || !task) return;
    if (isTerminal(task)) {
      close();
      if (!hasFinalSignals) void readFinalSignals();
      return;
    }
    hasFinalSignals = false;
    if (closeStream || cancelReconnect || sync === "stopped") return;
    generation += 1;
    const mine = generation;
    try {
      const stop = stream({ directory, taskID, after: lastCursor }, (frame) => {
        if (generation === mine && !isDisposed) receive(frame);
      });
      // The stream may have been closed while it was being opened.
      if (generation === mine) closeStream = stop;
      else stop();
    } catch (error) {
      if (generation === mine) lose({ message: failureText(error, "无法订阅云端实时记录") });
    }
  }

  async function readFinalSignals(): Promise<void> {
    hasFinalSignals = true;
    const signals = await read(directory, taskID, "signals").catch(() => undefined); // the task itself is known
    if (isPlainRecord(signals) && !isDisposed) applySignals(signals);
  }

  function receive(frame: CloudStreamFrame): void {
    if (frame.event === "connection") {
      if (frame.connected) {
        broken = undefined;
        publish({ sync: "connected", error: undefined });
      } else lose(frame);
      return;
    }
    losses = 0;
    const { data } = frame;
    if (frame.event === "signals") {
      if (!isPlainRecord(data)) return;
      const signals: CloudSignals = data;
      applySignals(signals);
      if (signals.clock?.finished && state.task && !isTerminal(state.task)) void refreshTask();
      return;
    }
    if (!isEntry(data)) return;
    merge([data]);
    if (!TASK_KINDS.has(data.kind)) return;
    const isEnd = data.kind === "status" && [...CLOUD_TERMINAL_STATUSES].some((status) => status === data.text);
    if (isEnd) {
      close();
      publish({});
    }
    void refreshTask();
  }

  function lose({ message, retry }: { readonly message?: string; readonly retry?: "stop" | "backoff" }): void {
    close();
    const { task } = state;
    broken = "record";
    publish({ error: message, sync: retry === "stop" ? "stopped" : "lost" });
    if (isDisposed || retry === "stop" || !task || isTerminal(task)) return;
    const delay =
      retry === "backoff" ? Math.min(MAX_RECONNECT_MS, RECONNECT_MS * 2 ** Math.min(losses, 5)) : RECONNECT_MS;
    if (retry === "backoff") losses += 1;
    cancelReconnect = timers.after(delay, () => {
      cancelReconnect = undefined;
      goLive();
    });
  }

  return {
    async start() {
      publish({});
      await refreshTask();
      if (isDisposed) return;
      if (!state.task) return publish({ loading: false });
      try {
        await readRecord();
        isRecordRead = true;
        // Published together with the end of the loading: else the page would say for a moment that there is no record.
        cancelPublication?.();
        publishEntries();
        publish({ loading: false });
        goLive();
      } catch (error) {
        broken = "record";
        publish({ loading: false, sync: "stopped", error: failureText(error, "执行记录暂不可用") });
      }
    },

    refreshTask,

    async full(entryID) {
      const reply = await read(directory, taskID, "trace-full", { entry: entryID });
      const held = entries.get(entryID);
      if (isDisposed || !held?.tool || !isPlainRecord(reply) || reply["id"] !== entryID) return;
      if (!isPlainRecord(reply["tool"])) return;
      const whole = { inputTruncated: false, outputTruncated: false, errorTruncated: false };
      merge([{ ...held, tool: { ...held.tool, ...reply["tool"], ...whole } }]);
    },

    dispose() {
      isDisposed = true;
      cancelPublication?.();
      close();
    },
  };
}

const KINDS: ReadonlySet<unknown> = new Set([
  "user",
  "assistant",
  "reasoning",
  "tool",
  "goal",
  "question",
  "error",
  "todo",
  "status",
]);

function isEntry(value: unknown): value is CloudTraceEntry {
  if (!isPlainRecord(value)) return false;
  const { id, cursor, time, kind, text, tool, goal, data } = value;
  return (
    typeof id === "string" &&
    typeof cursor === "number" &&
    typeof time === "number" &&
    KINDS.has(kind) &&
    (text === undefined || typeof text === "string") &&
    (tool === undefined || (isPlainRecord(tool) && typeof tool["name"] === "string")) &&
    (goal === undefined || isPlainRecord(goal)) &&
    (data === undefined || isPlainRecord(data))
  );
}
