import type { MessageKey } from "../../i18n/catalogue";
import { getLocale, translate } from "../../i18n/translate";
import {
  APPROVAL_SUMMARY,
  type NotificationRecord,
  QUESTION_SUMMARY,
  QUESTION_TIMEOUT_SUMMARY,
} from "./notificationCentre";
import { sanitizeNotificationText } from "./notificationText";
import type { NotificationKind } from "./preferences";

/** Entries are stored in one language; here they are put into the page's own. */

const SUMMARIES: Readonly<Record<NotificationKind, ReadonlyMap<string, MessageKey>>> = {
  approval: new Map([[APPROVAL_SUMMARY, "shell.notice.permission"]]),
  question: new Map<string, MessageKey>([
    [QUESTION_SUMMARY, "shell.questionNeeded"],
    [QUESTION_TIMEOUT_SUMMARY, "shell.notice.questionTimeout"],
  ]),
  error: new Map([["会话运行出错", "shell.notice.error"]]),
  task: new Map<string, MessageKey>([
    ["后台任务已完成", "shell.notice.done"],
    ["后台任务失败", "shell.notice.failed"],
    ["后台任务执行超时", "shell.notice.timeout"],
    ["运行环境中断，后台任务已终止", "shell.notice.interrupted"],
    ["后台任务已终止", "shell.notice.stopped"],
    ["后台任务已终止（用户类请求，发起者未确认）", "shell.notice.stoppedUser"],
    ["后台任务已终止（会话联动）", "shell.notice.stoppedSession"],
    ["后台任务已终止（任务联动）", "shell.notice.stoppedTask"],
    ["后台任务已终止（来源未确认）", "shell.notice.stoppedUnknown"],
    ["后台任务", "shell.notice.task"],
  ]),
};

const AGENT_TEXTS = {
  已完成: "shell.notice.agentDone",
  失败: "shell.notice.agentFailed",
  已中断: "shell.notice.agentInterrupted",
  已终止: "shell.notice.agentStopped",
} as const;
const isAgentVerb = (verb: string | undefined): verb is keyof typeof AGENT_TEXTS =>
  verb !== undefined && Object.hasOwn(AGENT_TEXTS, verb);

export function notificationSummaryText(record: NotificationRecord): string {
  const { summary, kind, sessionTitle } = record;
  if (summary === "user-outcome:done" || summary === "user-outcome:error") {
    const outcome = translate(summary.endsWith(":done") ? "notifications.outcomeDone" : "notifications.outcomeError");
    return sessionTitle ? `${sanitizeNotificationText(sessionTitle)} · ${outcome}` : outcome;
  }
  const key = SUMMARIES[kind].get(summary);
  if (key) return translate(key);
  return (kind === "task" ? taskSummaryText(record) : undefined) ?? summary;
}

function taskSummaryText({ summary, taskID, generatedTaskDescription }: NotificationRecord): string | undefined {
  const code = /^后台任务失败（退出码 (-?\d+)）$/.exec(summary)?.[1];
  if (code !== undefined) return translate("shell.notice.failedCode", { code });
  const [, agent = "", verb, text = ""] = /^(.+?) 任务(已完成|失败|已中断|已终止)：(.*)$/s.exec(summary) ?? [];
  if (!taskID || !isAgentVerb(verb)) return undefined;
  const description = generatedTaskDescription ? translate("shell.untitledTask") : text;
  return translate(AGENT_TEXTS[verb], { agent, description });
}

export function notificationKindLabel(kind: NotificationKind): string {
  return translate(`notifications.kind.${kind}`);
}

/** Hour and minute; empty for no time. */
export function formatNotificationTime(time: number): string {
  const date = new Date(time);
  if (!(time > 0) || Number.isNaN(date.getTime())) return "";
  return date.toLocaleTimeString(getLocale(), { hour: "2-digit", minute: "2-digit" });
}
