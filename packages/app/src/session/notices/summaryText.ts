import type { MessageKey } from "../../i18n/catalogue";
import { chineseText, getLocale, translate } from "../../i18n/translate";
import type { NotificationRecord } from "./notificationRecords";
import { sanitizeNotificationText } from "./notificationText";
import type { NotificationKind } from "./preferences";

/** Entries are stored in one language; here they are put into the page's own. */

const byStoredText = (...keys: readonly MessageKey[]): ReadonlyMap<string, MessageKey> =>
  new Map(keys.map((key) => [chineseText(key), key]));

const SUMMARIES: Readonly<Record<NotificationKind, ReadonlyMap<string, MessageKey>>> = {
  approval: byStoredText("shell.notice.permission"),
  question: byStoredText("shell.questionNeeded", "shell.notice.questionTimeout"),
  error: byStoredText("shell.notice.error"),
  task: byStoredText(
    "shell.notice.done",
    "shell.notice.failed",
    "shell.notice.timeout",
    "shell.notice.interrupted",
    "shell.notice.stopped",
    "shell.notice.stoppedUser",
    "shell.notice.stoppedSession",
    "shell.notice.stoppedTask",
    "shell.notice.stoppedUnknown",
    "shell.notice.task",
  ),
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
  return date.toLocaleTimeString(getLocale(), { hour: "2-digit", minute: "2-digit", hourCycle: "h23" });
}
