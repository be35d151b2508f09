import { translateCloudReason } from "../model/formats";
import { type CloudTaskRecord, cloudQueueText } from "../model/records";
import { type CloudSignals, cloudQueueDetail, cloudSignalRows } from "../model/signals";
import { CLOUD_STATUS_LABELS, cloudActivityGlyph, hasPartialCloudResult, isPaused, isTerminal } from "../model/status";
import { type CloudTraceEntry, firstLineExcerpt, isRunningCall, lastLineTail } from "../model/story";
import { cloudStepText, cloudToolLine } from "../model/toolCalls";
import type { CloudSync } from "../model/traceSubscriber";

export interface Ticker {
  readonly headline: string;
  readonly detail: string;
}

/** Where a task stands, in one line. `last`: what its agent did last. */
export function describeTicker(
  task: CloudTaskRecord,
  last: CloudTraceEntry | undefined,
  signals: CloudSignals | undefined,
): Ticker {
  const { status, summary, reason = "" } = task;
  const queue = cloudQueueText({ status, queue: signals ? signals.queue : task.queue });
  if (queue !== undefined) return { headline: queue, detail: cloudQueueDetail(task, signals) };
  if (status === "waiting-question") return { headline: "Agent 在等你回答", detail: "回答后它会接着做" };
  if (isPaused(task)) return { headline: "已暂停", detail: "补充一句话或点「继续目标」让它接着做" };
  if (status === "ready") return { headline: "✓ 完成", detail: firstLineExcerpt(summary || "成果已就绪", 120) };
  const isPartial = hasPartialCloudResult(task);
  if (status === "failed") {
    return { headline: isPartial ? "部分完成 · 已有改动可取回" : "没有完成", detail: translateCloudReason(reason) };
  }
  if (status === "cancelled") {
    return { headline: "已停止", detail: isPartial ? "已产生的代码改动仍可取回" : "尚未产生可取回的代码改动" };
  }
  return { headline: cloudActivityGlyph(task, last).label, detail: activityDetail(task, last) };
}

function activityDetail({ step, status, worktree }: CloudTaskRecord, last: CloudTraceEntry | undefined): string {
  if (last?.kind === "tool" && last.tool) {
    return (isRunningCall(last.tool) ? "" : "刚完成：") + cloudToolLine(last.tool, worktree);
  }
  if (last?.kind === "assistant") return lastLineTail(last.text ?? "", 140);
  return cloudStepText(step) || CLOUD_STATUS_LABELS[status];
}

export interface TickerConnection {
  readonly signals?: CloudSignals | undefined;
  readonly sync: CloudSync;
}

/** Says that the page no longer follows the task; nothing while it does, or needn't. */
export function syncNotice(task: CloudTaskRecord, sync: CloudSync): string | undefined {
  if (isTerminal(task) || (sync !== "lost" && sync !== "stopped")) return undefined;
  return `同步中断，${sync === "stopped" ? "已停止自动重连" : "正在重连…"}`;
}

const TROUBLES: ReadonlySet<string> = new Set(["沙箱失联", "模型重试中"]);

/** The signals that explain why nothing moves. */
export function troubleRows(task: CloudTaskRecord, { signals, sync }: TickerConnection, now: number) {
  return cloudSignalRows(task, signals, now, sync === "connected").filter(({ label }) => TROUBLES.has(label));
}
