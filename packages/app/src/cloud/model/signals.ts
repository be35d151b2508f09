import { formatClock, formatSpan } from "./formats";
import { type CloudGoal, type CloudQueue, type CloudTaskRecord, waitMinutes } from "./records";
import { isTerminal } from "./status";
import { firstLineExcerpt } from "./story";

/** Signs of life from a task's sandbox and model. Any of them may be missing. */
export interface CloudSignals {
  readonly queue?: CloudQueue;
  readonly sandbox?: {
    readonly state?: string;
    /** Last sign of life. */
    readonly seen?: number;
    /** A finished task's sandbox is kept until then: an answer comes at once. */
    readonly warmUntil?: number;
  };
  readonly model?: {
    readonly requests?: number;
    readonly budget?: number;
    readonly inFlight?: number;
    readonly lastStatus?: number;
  };
  readonly session?: { readonly state?: string; readonly attempt?: number; readonly next?: number };
  readonly clock?: { readonly started?: number; readonly finished?: number; readonly deadline?: number };
  readonly goal?: CloudGoal;
}

export interface CloudSignalRow {
  readonly key: "sandbox" | "model" | "clock" | "goal" | "sync";
  readonly tone: "ok" | "warn" | "bad" | "run" | "dim";
  readonly label: string;
  readonly value: string;
}

const SANDBOX_QUIET_SECONDS = 20;
const DEADLINE_NEAR_MS = 15 * 60_000;
/** The client gave the request up. */
const CLIENT_CLOSED = 499;

const secondsUntil = (time: number, now: number) => Math.max(0, Math.round((time - now) / 1000));

/** If there are signals, the place in the queue comes from them, even when they hold none. */
const queueOf = (task: CloudTaskRecord, signals?: CloudSignals) => (signals ? signals.queue : task.queue);

function cloudQueueHeadline(task: CloudTaskRecord, signals?: CloudSignals): string {
  const queue = queueOf(task, signals);
  if (!queue) return "排队中";
  const wait = queue.etaMs === undefined ? "" : ` · 预计 ${waitMinutes(queue.etaMs)} 分钟`;
  return `排队中 · 前面还有 ${queue.ahead ?? 0} 个${wait}`;
}

export function cloudQueueDetail(task: CloudTaskRecord, signals?: CloudSignals): string {
  const queue = queueOf(task, signals);
  if (queue?.reason === "user-limit") return "你已有 5 个任务在运行，空出后自动开始";
  return queue ? `云端繁忙，前面还有 ${queue.ahead ?? 0} 个任务` : "等待云端空位，空出后自动开始";
}

export function cloudSignalRows(
  task: CloudTaskRecord,
  signals: CloudSignals | undefined,
  now: number,
  connected: boolean,
): CloudSignalRow[] {
  if (!signals) return [];
  const rows = [
    sandboxRow(task, signals, now),
    modelRow(task, signals, now),
    clockRow(signals, now),
    goalRow(signals),
    syncRow(connected),
  ];
  return rows.filter((row) => row !== undefined);
}

function sandboxRow(task: CloudTaskRecord, signals: CloudSignals, now: number): CloudSignalRow {
  const key = "sandbox";
  if (task.status === "queued") {
    return { key, tone: "dim", label: cloudQueueHeadline(task, signals), value: cloudQueueDetail(task, signals) };
  }
  const { state, seen, warmUntil = 0 } = signals.sandbox ?? {};
  const age = seen === undefined ? undefined : secondsUntil(now, seen);
  if (state === "up" && isTerminal(task) && warmUntil > now) {
    return { key, tone: "ok", label: "沙箱热保活中", value: `剩余 ${formatSpan(warmUntil - now)} · 发消息秒回` };
  }
  if (state === "up") {
    const value = age === undefined ? "" : age < 3 ? "刚刚有信号" : `最后信号 ${age} 秒前`;
    return { key, tone: (age ?? 0) > SANDBOX_QUIET_SECONDS ? "warn" : "ok", label: "沙箱在线", value };
  }
  if (state === "lost") {
    return { key, tone: "bad", label: "沙箱失联", value: age === undefined ? "正在重连" : `${age} 秒没有信号` };
  }
  return { key, tone: "dim", label: isTerminal(task) ? "沙箱已回收" : "沙箱未就绪", value: "" };
}

function modelRow(task: CloudTaskRecord, { model = {}, session = {} }: CloudSignals, now: number): CloudSignalRow {
  const key = "model";
  const count = `${model.requests ?? 0} / ${model.budget ?? 0} 次请求`;
  const { lastStatus = 0 } = model;
  if (session.state === "retry") {
    const wait = session.next === undefined ? "" : ` · ${secondsUntil(session.next, now)} 秒后`;
    return { key, tone: "warn", label: "模型重试中", value: `第 ${session.attempt ?? 1} 次${wait} · ${count}` };
  }
  if ((model.inFlight ?? 0) > 0) return { key, tone: "run", label: "模型生成中", value: count };
  if (lastStatus >= 400 && lastStatus !== CLIENT_CLOSED) {
    return { key, tone: "bad", label: "模型请求失败", value: `HTTP ${lastStatus} · ${count}` };
  }
  const label = isTerminal(task) ? "模型请求" : session.state === "busy" ? "执行工具中" : "模型空闲";
  return { key, tone: "dim", label, value: count };
}

function clockRow({ clock }: CloudSignals, now: number): CloudSignalRow | undefined {
  const key = "clock";
  const { started, finished, deadline } = clock ?? {};
  if (started === undefined) return undefined;
  if (finished !== undefined) {
    return { key, tone: "dim", label: `共运行 ${formatSpan(finished - started)}`, value: "已结束" };
  }
  const left = deadline === undefined ? undefined : Math.max(0, deadline - now);
  return {
    key,
    tone: left !== undefined && left < DEADLINE_NEAR_MS ? "warn" : "dim",
    label: `已运行 ${formatClock(now - started)}`,
    value: left === undefined ? "" : `剩余 ${formatClock(left)}`,
  };
}

function goalRow({ goal }: CloudSignals): CloudSignalRow | undefined {
  const key = "goal";
  if (!goal?.turns || goal.turns <= 0) return undefined;
  const label = `监督 · 第 ${goal.turns}/${goal.maxTurns ?? 0} 轮`;
  const reason = firstLineExcerpt(goal.reason ?? "", 60);
  if (goal.status === "done") return { key, tone: "ok", label, value: "判定达成" };
  if (goal.status === "paused") return { key, tone: "warn", label, value: reason ? `已暂停：${reason}` : "已暂停" };
  return { key, tone: "run", label, value: reason || "继续推进" };
}

function syncRow(connected: boolean): CloudSignalRow {
  return connected
    ? { key: "sync", tone: "ok", label: "面板已同步", value: "实时流已连接" }
    : { key: "sync", tone: "warn", label: "同步中断", value: "正在重连…" };
}
