import type { CloudSchedule, CloudTaskRecord } from "./records";
import { firstLineExcerpt } from "./story";

/** Times, costs and counts of the cloud views. */

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

const rounded = (value: number) => String(Math.round(value * 10) / 10);

export function formatSpan(ms: number): string {
  const minutes = Math.max(0, Math.round(ms / MINUTE_MS));
  if (minutes < 1) return "不到 1 分钟";
  if (minutes < 60) return `${minutes} 分钟`;
  const hours = ms / HOUR_MS;
  if (hours >= 24) return `${Math.round(hours / 24)} 天`;
  return `${hours < 10 ? rounded(hours) : Math.round(hours)} 小时`;
}

export function formatClock(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor(seconds / 60) % 60;
  const rest = String(seconds % 60).padStart(2, "0");
  return hours > 0 ? `${hours}:${String(minutes).padStart(2, "0")}:${rest}` : `${minutes}:${rest}`;
}

export function cloudElapsedMs({ time }: Pick<CloudTaskRecord, "time">, now = Date.now()): number {
  const end = time?.finished ?? now;
  return Math.max(0, end - (time?.started ?? time?.created ?? end));
}

export function formatCloudCost(yuan: number | undefined): string {
  if (yuan === undefined || !Number.isFinite(yuan)) return "";
  if (yuan === 0) return "¥0";
  if (yuan < 0.01) return "<¥0.01";
  if (yuan < 100) return `¥${yuan.toFixed(2)}`;
  return `¥${String(Math.round(yuan)).replace(/\B(?=(?:\d{3})+$)/g, ",")}`;
}

export function formatTokenCount(count: number | undefined): string {
  const value = typeof count === "number" && !Number.isNaN(count) ? count : 0;
  if (value >= 100_000_000) return `${rounded(value / 100_000_000)} 亿`;
  if (value >= 10_000) return `${rounded(value / 10_000)} 万`;
  return String(Math.round(value));
}

/** The tokens that count for the user: read, written and taken from the cache. */
export function usageTokens({ input, output, cacheRead }: NonNullable<CloudTaskRecord["usage"]>): number {
  return input + output + cacheRead;
}

export function cloudScheduleText(schedule: CloudSchedule | undefined, now = Date.now()): string {
  if (!schedule?.enabled) return "";
  const { intervalMinutes = 0, nextRunAt = 0 } = schedule;
  const interval = `每 ${formatSpan(intervalMinutes * MINUTE_MS)}`;
  return nextRunAt > now ? `${interval} · 下次 ${formatSpan(nextRunAt - now)}后` : interval;
}

const rest = "rest";
/** Reasons that the service writes in English, the narrower before the wider. */
const CLOUD_REASON_TEXTS: readonly (readonly [pattern: RegExp, text: string, keeps?: typeof rest])[] = [
  [/wall-clock limit/i, "超过了运行时长上限"],
  [/repeated sandbox restarts/i, "沙箱多次重启都没成功"],
  [/stopped before the goal was met/i, "Agent 在目标完成前停下了"],
  [/went quiet and did not answer two nudges/i, "Agent 停下且两次提醒都没有回应"],
  [
    /supervisor judged the work done \d+ times in a row but could not see all of the evidence/i,
    "监督者判断已完成，但执行记录太长、没能看全证据，请核对成果",
  ],
  [/^supervisor paused the goal: Goal paused - \d+\/\d+ turns used/i, "监督轮次用完了，请核对成果或继续对话"],
  [/^supervisor paused the goal: /i, "监督者暂停了目标：", rest],
  [/cancelled by user/i, "已由你停止"],
  [/budget exhausted/i, "模型请求次数用完了"],
  [/task is not running/i, "任务现在没有在运行（可能还在启动，或已经结束）"],
  [/no such open question/i, "这个问题已经回答过或已失效"],
  [/MessageAbortedError/i, "会话被中止"],
  [/^goal paused$/i, "目标暂停"],
];

export function translateCloudReason(reason: string): string {
  for (const [pattern, text, keeps] of CLOUD_REASON_TEXTS) {
    const match = pattern.exec(reason);
    if (match) return keeps ? text + reason.slice(match.index + match[0].length) : text;
  }
  return reason;
}

/** A reason in a few words. */
export const shortReason = (reason: string, max: number) => translateCloudReason(firstLineExcerpt(reason, max));
