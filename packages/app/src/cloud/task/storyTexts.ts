import { isPlainRecord } from "@ostrel/protocol/records";
import { formatSpan, shortReason, translateCloudReason } from "../model/formats";
import { type CloudChapter, type CloudTraceEntry, firstLineExcerpt, isAnswer, parseGoalReminder } from "../model/story";
import { type CloudToolCall, parseToolInput } from "../model/toolCalls";

const CLOUD_STATUS_EVENT_TEXTS: ReadonlyMap<string, string> = new Map([
  ["queued", "进入队列"],
  ["starting", "启动隔离沙箱"],
  ["running", "开始工作"],
  ["waiting-question", "等你回答"],
  ["finishing", "整理成果"],
  ["ready", "成果就绪"],
  ["failed", "任务未完成"],
  ["cancelled", "任务已停止"],
]);

const GOAL_DECISIONS: ReadonlyMap<string, string> = new Map([
  ["done", "✓ 目标达成"],
  ["pause", "❚❚ 目标暂停"],
]);

export function formatToolDuration(ms: number | undefined): string {
  if (ms === undefined) return "";
  if (ms < 1000) return `${ms}ms`;
  return ms < 60_000 ? `${Math.round(ms / 100) / 10}s` : formatSpan(ms);
}

function prettyJsonText(text: string): string {
  try {
    return JSON.stringify(JSON.parse(text), null, 2);
  } catch {
    return text; // the service has cut it
  }
}

/** The arguments of a call as a reader wants them: of a command the command alone. */
export function toolInputText({ name, input = "" }: CloudToolCall): string {
  const command = name === "bash" ? parseToolInput(input)["command"] : undefined;
  return typeof command === "string" && command !== "" ? command : prettyJsonText(input);
}

/** What a closed chapter tells of itself. */
export function chapterSummary({ narrative, goal, next = "" }: CloudChapter): string {
  if (narrative) return shortReason(narrative, 90);
  if (!goal) return translateCloudReason(next);
  return goal.decision === "done" ? "目标达成" : translateCloudReason(goal.reason ?? "");
}

export function chapterStatistics({ stats, files }: CloudChapter): string[] {
  return [
    stats.read > 0 && `读 ${stats.read}`,
    stats.edit > 0 && `改 ${files.size} 个文件`,
    stats.test > 0 && `验证 ${stats.test}`,
    stats.run > 0 && `命令 ${stats.run}`,
  ].filter((text) => text !== false);
}

/** A line of the story: words in bold, the text after them, and a small note below. */
export interface Prose {
  readonly lead?: string;
  readonly text: string;
  readonly note?: string;
}

const plain = (text: string): Prose | undefined => (text === "" ? undefined : { text });

/** An entry that is neither a tool call nor reasoning; nothing when it has nothing to say. */
export function entryProse(entry: CloudTraceEntry): Prose | undefined {
  const { text = "", data } = entry;
  switch (entry.kind) {
    case "assistant":
      return plain(text.trim());
    case "user":
      return isAnswer(entry) ? { text: `你回答：${text}` } : userProse(text);
    case "goal":
      return goalProse(entry);
    case "question":
      return { lead: "Agent 提问", text: ` · ${text}` };
    case "error":
      return { lead: "出错", text: ` · ${shortReason(text, 240)}` };
    case "todo": {
      const todos: readonly unknown[] = Array.isArray(data?.todos) ? data.todos : [];
      const done = todos.filter((todo) => isPlainRecord(todo) && todo["status"] === "completed").length;
      return { text: `更新计划 · ${done}/${todos.length} 完成` };
    }
    case "status":
      return plain(data?.action ? text : (CLOUD_STATUS_EVENT_TEXTS.get(text) ?? text));
    default:
      return undefined;
  }
}

function userProse(text: string): Prose | undefined {
  const reminder = parseGoalReminder(text);
  if (!reminder) return plain(text);
  if (reminder.kind === "other") return undefined;
  if (reminder.kind === "start") {
    const { goal, criteria } = reminder;
    return { lead: "接手目标", text: ` · ${goal || "继续本地的工作"}`, note: criteria && `完成标准：${criteria}` };
  }
  const { verdict, next } = reminder;
  return {
    lead: "监督判定",
    text: ` · ${firstLineExcerpt(verdict, 160) || "继续"}`,
    note: next && `下一步：${firstLineExcerpt(next, 200)}`,
  };
}

function goalProse({ goal, text }: CloudTraceEntry): Prose | undefined {
  if (!goal) return undefined;
  const reason = goal.reason || text;
  const turn = goal.turn === undefined ? "" : ` · 第 ${goal.turn} 轮`;
  return {
    lead: GOAL_DECISIONS.get(goal.decision) ?? "↻ 继续推进",
    text: reason ? `${turn} — ${shortReason(reason, 200)}` : turn,
  };
}
