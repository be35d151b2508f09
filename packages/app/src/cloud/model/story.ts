import { type CloudToolCall, editedFilePaths, toolCallFamily } from "./toolCalls";

/** The record of a cloud task as a story: chapters of what its agent did. */

type CloudEntryKind = "user" | "assistant" | "reasoning" | "tool" | "goal" | "question" | "error" | "todo" | "status";

export interface CloudTraceEntry {
  readonly id: string;
  /** Its place in the service's record; a later version of an entry has at least the same. */
  readonly cursor: number;
  readonly time: number;
  readonly kind: CloudEntryKind;
  readonly text?: string;
  readonly tool?: CloudToolCall;
  readonly goal?: { readonly decision: string; readonly turn?: number; readonly reason?: string };
  readonly data?: { readonly todos?: unknown; readonly action?: unknown };
}

export interface CloudChapter {
  readonly id: string;
  /** Local work before the hand-off, the brief, a supervised turn, or a remark of the user. */
  readonly kind: "local" | "brief" | "turn" | "steer";
  title: string;
  readonly entries: CloudTraceEntry[];
  readonly start: number;
  end: number;
  readonly stats: { read: number; edit: number; test: number; run: number };
  readonly files: Set<string>;
  /** The agent's last words. */
  narrative: string;
  goal: CloudTraceEntry["goal"];
  /** A tool call still runs. */
  live: boolean;
  /** The brief has been given. */
  asked: boolean;
  readonly verdict?: string;
  readonly next?: string;
}

export type GoalReminder =
  | { readonly kind: "start"; readonly goal: string; readonly criteria: string }
  | { readonly kind: "continue"; readonly verdict: string; readonly next: string; readonly turn: number | undefined }
  | { readonly kind: "other" };

const CONVERSATION: ReadonlySet<CloudEntryKind> = new Set<CloudEntryKind>(["user", "assistant", "reasoning", "tool"]);

/** The goal mode speaks to the agent in messages of the user; nothing for a real one. */
export function parseGoalReminder(text = ""): GoalReminder | undefined {
  if (!text.startsWith("<system-reminder>")) return undefined;
  const part = (pattern: RegExp) => pattern.exec(text)?.[1]?.trim() ?? "";
  if (text.includes("Persistent /goal mode")) {
    return {
      kind: "start",
      goal: part(/Standing goal:\r?\n([^\r\n]*)/),
      criteria: part(/Completion criteria: ([^\r\n]*)/),
    };
  }
  if (!text.includes("Continue working toward the active goal")) return { kind: "other" };
  const turn = part(/Continuation turn: (\d+)\/\d+/);
  return {
    kind: "continue",
    verdict: part(/Supervisor result:\r?\n(.*?)\r?\n\r?\nNext instruction:/s),
    next: part(/Next instruction:\r?\n(.*?)\r?\n\r?\nContinuation turn:/s),
    turn: turn === "" ? undefined : Number(turn),
  };
}

/** The user's answer to a question of the agent. */
export const isAnswer = ({ kind, id }: CloudTraceEntry) => kind === "user" && id.startsWith("answer:");

/** Cuts a record, in its order, into chapters. `since`: when the task was created; what is older happened locally. */
export function buildCloudChapters(entries: readonly CloudTraceEntry[], since?: number): readonly CloudChapter[] {
  const chapters: CloudChapter[] = [];
  const isOld = ({ time }: CloudTraceEntry) => since !== undefined && time < since;
  const reminderOf = (entry: CloudTraceEntry) =>
    entry.kind === "user" && !isAnswer(entry) ? parseGoalReminder(entry.text) : undefined;
  const isStart = (entry: CloudTraceEntry) => reminderOf(entry)?.kind === "start" && !isOld(entry);
  let awaitsStart = entries.some(isStart);

  for (const entry of entries) {
    const current = chapters.at(-1);
    const open = (kind: CloudChapter["kind"], title: string, words?: Pick<CloudChapter, "verdict" | "next">) => {
      const chapter = newChapter(entry, kind, title, words);
      chapters.push(chapter);
      return chapter;
    };
    const reminder = reminderOf(entry);
    const starts = isStart(entry);
    if (starts) awaitsStart = false;
    const isConversation = CONVERSATION.has(entry.kind) && !isAnswer(entry) && !starts;
    if (isConversation && (isOld(entry) || awaitsStart)) {
      if (current?.kind !== "local") open("local", "移交前的本地进展");
    } else if (starts) {
      const brief = current?.kind === "brief" && !current.asked ? current : open("brief", "接手任务");
      brief.title = "接手任务";
      brief.asked = true;
    } else if (reminder?.kind === "continue") {
      open("turn", `第 ${reminder.turn || chapters.length + 1} 轮`, reminder);
    } else if (entry.kind === "user" && !isAnswer(entry) && !reminder && entry.text) {
      open("steer", `你补充：${firstLineExcerpt(entry.text, 40)}`);
    } else if (!current || current.kind === "local") {
      open("brief", "准备沙箱");
    }
    const chapter = chapters.at(-1);
    if (chapter) addEntry(chapter, entry);
  }
  return chapters;
}

function newChapter(
  { id, time }: CloudTraceEntry,
  kind: CloudChapter["kind"],
  title: string,
  words?: Pick<CloudChapter, "verdict" | "next">,
): CloudChapter {
  return {
    id: `ch-${id}`,
    kind,
    title,
    entries: [],
    start: time,
    end: time,
    stats: { read: 0, edit: 0, test: 0, run: 0 },
    files: new Set(),
    narrative: "",
    goal: undefined,
    live: false,
    asked: false,
    ...(words?.verdict !== undefined && { verdict: words.verdict }),
    ...(words?.next !== undefined && { next: words.next }),
  };
}

function addEntry(chapter: CloudChapter, entry: CloudTraceEntry): void {
  const { kind, text = "", time, tool, goal } = entry;
  chapter.entries.push(entry);
  chapter.end = Math.max(chapter.end, time);
  if (kind === "tool" && tool) {
    const family = toolCallFamily(tool);
    if (family !== "plan") chapter.stats[family] += 1;
    if (family === "edit") for (const path of editedFilePaths(tool)) chapter.files.add(path);
    if (isRunningCall(tool)) chapter.live = true;
  }
  if (kind === "assistant" && text.trim() !== "") chapter.narrative = text;
  if (kind === "goal" && goal) chapter.goal = goal;
}

export const isRunningCall = ({ status }: CloudToolCall) => status === "pending" || status === "running";

/** What the agent did last. */
export function lastActivityEntry(entries: readonly CloudTraceEntry[]): CloudTraceEntry | undefined {
  return entries.findLast(({ kind }) => kind === "tool" || kind === "assistant" || kind === "reasoning");
}

/** The first line with words, without marks of Markdown. */
export function firstLineExcerpt(text: string, max = 80): string {
  const line = text
    .split("\n")
    .map((each) => each.replace(/^[#>*\-\s]+/, "").trimEnd())
    .find((each) => each !== "");
  if (line === undefined) return "";
  return line.length > max ? `${line.slice(0, max - 1)}…` : line;
}

/** The end of the last line with words. */
export function lastLineTail(text: string, max = 80): string {
  const line = text.split("\n").findLast((each) => each.trim() !== "") ?? "";
  const trimmed = line.trim();
  return trimmed.length > max ? `…${trimmed.slice(1 - max)}` : trimmed;
}
