import type { MessageKey } from "../../i18n/catalogue";
import {
  CLOUD_TERMINAL_STATUSES,
  type CloudTaskRecord,
  type CloudTaskStatus,
  cloudQueueText,
  cloudTaskHasChanges,
  isCloudResultPulledCurrent,
} from "./records";
import { type CloudTraceEntry, isRunningCall } from "./story";
import { type CloudToolFamily, stepFamily, toolCallFamily } from "./toolCalls";

/** The state of a task in a few words. */

export const CLOUD_STATUS_LABELS: Readonly<Record<CloudTaskStatus, string>> = {
  queued: "排队中",
  starting: "启动中",
  running: "运行中",
  "waiting-question": "等你回答",
  finishing: "整理成果",
  ready: "成果就绪",
  failed: "未完成",
  cancelled: "已停止",
};

export const isTerminal = ({ status }: Pick<CloudTaskRecord, "status">) => CLOUD_TERMINAL_STATUSES.has(status);
/** Paused by the user, and still to go on. */
export const isPaused = (task: CloudTaskRecord) => task.paused === true && !isTerminal(task);

/** The agent stopped at the supervisor's limits: the user looks at what it has made. */
export function needsCloudReview({ status, reason = "" }: CloudTaskRecord): boolean {
  return status === "failed" && /turns used|could not see all of the evidence/i.test(reason);
}

/** Stopped early, but with changes that can be retrieved. */
export function hasPartialCloudResult(task: CloudTaskRecord): boolean {
  return (task.status === "failed" || task.status === "cancelled") && cloudTaskHasChanges(task);
}

export type CloudStatusClass = CloudTaskStatus | "paused" | "partial";

export function cloudStatusClass(task: CloudTaskRecord): CloudStatusClass {
  if (isPaused(task)) return "paused";
  return !isCloudResultPulledCurrent(task) && hasPartialCloudResult(task) ? "partial" : task.status;
}

export function cloudStatusKey(task: CloudTaskRecord): MessageKey {
  if (isCloudResultPulledCurrent(task)) return "cloud.status.pulled";
  if (!hasPartialCloudResult(task)) return `cloud.status.${task.status}`;
  return task.status === "failed" ? "cloud.status.partial" : "cloud.status.cancelledPartial";
}

export function cloudPhaseLabel(task: CloudTaskRecord): string {
  const queue = cloudQueueText(task);
  if (queue !== undefined) return queue;
  if (isPaused(task)) return "已暂停";
  if (needsCloudReview(task)) return "待核对";
  if (hasPartialCloudResult(task)) return task.status === "cancelled" ? "已停·可取回" : "部分完成";
  return CLOUD_STATUS_LABELS[task.status];
}

export interface CloudActivityGlyph {
  readonly glyph: string;
  readonly label: string;
}

const CLOUD_ACTIVITY_STYLES: Readonly<Record<CloudToolFamily | "think" | "say", CloudActivityGlyph>> = {
  read: { glyph: "◎", label: "在读代码" },
  edit: { glyph: "✎", label: "在写代码" },
  test: { glyph: "⚡", label: "在跑测试" },
  run: { glyph: "›", label: "在运行命令" },
  plan: { glyph: "✦", label: "在规划" },
  think: { glyph: "✦", label: "在思考" },
  say: { glyph: "✦", label: "在汇报进展" },
};

/** What the agent is doing now, by the last thing it did. */
export function cloudActivityGlyph(task: CloudTaskRecord, last: CloudTraceEntry | undefined): CloudActivityGlyph {
  const { status } = task;
  if (status === "waiting-question") return { glyph: "?", label: "等你回答" };
  if (status === "ready") return { glyph: "✓", label: "成果已就绪" };
  if (needsCloudReview(task)) return { glyph: "?", label: "待你核对" };
  if (hasPartialCloudResult(task)) return { glyph: "!", label: status === "cancelled" ? "已停·可取回" : "部分完成" };
  if (status === "failed") return { glyph: "!", label: "未完成" };
  if (status === "cancelled") return { glyph: "■", label: "已停止" };
  if (status === "queued") return { glyph: "…", label: "排队中" };
  if (task.paused) return { glyph: "❚❚", label: "已暂停" };
  if (status === "starting") return { glyph: "✦", label: "启动沙箱" };
  if (status === "finishing") return { glyph: "◆", label: "整理成果" };
  return CLOUD_ACTIVITY_STYLES[activityFamily(task, last)];
}

function activityFamily({ step }: CloudTaskRecord, last: CloudTraceEntry | undefined) {
  if (!last) return stepFamily(step) ?? "think";
  if (last.kind === "assistant") return "say";
  return last.tool && isRunningCall(last.tool) ? toolCallFamily(last.tool) : "think";
}

/** How much of its plan the agent has done; nothing without a plan. */
export function cloudPlanProgress({
  status,
  todos = [],
}: CloudTaskRecord): { readonly value: number; readonly label: string } | undefined {
  if (status === "ready") return { value: 1, label: "完成" };
  if (todos.length === 0) return undefined;
  const done = todos.filter((todo) => todo.status === "completed" || todo.status === "cancelled").length;
  return { value: done / todos.length, label: `${done}/${todos.length}` };
}
