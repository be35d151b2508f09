import { normalizeWorkspacePathKey } from "../../util/paths";

/** Cloud tasks as the pages hold them, and what can be read off them. */

export type CloudTaskStatus =
  | "queued"
  | "starting"
  | "running"
  | "waiting-question"
  | "finishing"
  | "ready"
  | "failed"
  | "cancelled";

export interface CloudQuestion {
  readonly header?: string;
  readonly question: string;
  readonly options?: readonly { readonly label: string; readonly description?: string }[];
  readonly multiple?: boolean;
}

export interface CloudQueue {
  /** Tasks in front. */
  readonly ahead?: number;
  readonly etaMs?: number;
  /** "user-limit": the user's own running tasks hold it back. */
  readonly reason?: string;
}

export interface CloudGoal {
  readonly status?: string;
  readonly turns?: number;
  readonly maxTurns?: number;
  readonly reason?: string;
}

interface CloudUsage {
  readonly requests: number;
  readonly input: number;
  readonly output: number;
  readonly reasoning?: number;
  readonly cacheRead: number;
}

export interface CloudSchedule {
  readonly enabled: boolean;
  readonly intervalMinutes?: number;
  readonly prompt?: string | null;
  readonly nextRunAt?: number;
}

interface CloudPull {
  readonly branch: string;
  readonly remote?: string;
  readonly head?: string;
  readonly time: number;
}

export interface CloudTaskRecord {
  readonly id: string;
  readonly status: CloudTaskStatus;
  readonly title?: string;
  readonly objective?: string;
  readonly paused?: boolean;
  /** What the agent does now: a phase, or "tool: detail". */
  readonly step?: string;
  /** A follow-up message starts a new run. */
  readonly runs?: number;
  readonly question?: { readonly requestID: string; readonly questions: readonly CloudQuestion[] };
  readonly queue?: CloudQueue | undefined;
  readonly time?: {
    readonly created?: number;
    readonly updated?: number;
    readonly started?: number;
    readonly finished?: number;
  };
  readonly model?: { readonly providerID: string; readonly modelID: string };
  readonly goal?: CloudGoal;
  readonly todos?: readonly { readonly content: string; readonly status: string }[];
  readonly usage?: CloudUsage;
  /** In yuan. */
  readonly estimatedCost?: number;
  readonly diffstat?: { readonly files: number; readonly additions: number; readonly deletions: number };
  readonly hasDiff?: boolean;
  /** First and last commit of the task's branch. */
  readonly base?: string;
  readonly head?: string;
  readonly branch?: string;
  readonly gitState?: { readonly branch: string; readonly head: string; readonly commits: number };
  readonly summary?: string;
  readonly reason?: string;
  readonly schedule?: CloudSchedule;
  /** Names only: the values never come back. */
  readonly envKeys?: readonly string[];
  /** The local repository that was packed, or a path inside the sandbox. */
  readonly worktree?: string;
  /** The local copy of the result. */
  readonly pulled?: CloudPull | undefined;
  /** The local workspace. */
  readonly directory?: string;
  /** The local conversation that was handed off. */
  readonly sessionID?: string | undefined;
  /** The local conversation that the task was started from. */
  readonly sourceSessionID?: string | undefined;
  /** "remote": started from this installation, but unknown to the engine. */
  readonly source?: "remote" | undefined;
}

export interface CloudSlots {
  readonly running: number;
  readonly limit: number;
  readonly queued?: number;
  readonly queueLimit?: number;
}

/** The connection to the cloud service. */
export interface CloudStatus {
  readonly url?: string;
  readonly paired: boolean;
  readonly reachable: boolean;
  /** "unsupported": the engine knows no cloud. "not_logged_in": nobody is signed in. */
  readonly code?: string;
  readonly user?: { readonly id: string };
  readonly slots?: CloudSlots;
}

export const CLOUD_ACTIVE_STATUSES: ReadonlySet<CloudTaskStatus> = new Set<CloudTaskStatus>([
  "queued",
  "starting",
  "running",
  "waiting-question",
  "finishing",
]);
export const CLOUD_TERMINAL_STATUSES: ReadonlySet<CloudTaskStatus> = new Set<CloudTaskStatus>([
  "ready",
  "failed",
  "cancelled",
]);

const SHOWN_TASKS = 5;
const TITLE_MAX_CHARS = 60;

/** The same folder: drives and network shares without regard to letter case. */
export function isSameCloudPath(a: string | undefined, b: string | undefined): boolean {
  const first = normalizeWorkspacePathKey(a ?? "");
  return first !== "" && first === normalizeWorkspacePathKey(b ?? "");
}

export function cloudTasksForDirectory(tasks: readonly CloudTaskRecord[], directory: string): CloudTaskRecord[] {
  return tasks
    .filter((task) => isSameCloudPath(task.directory, directory) || isSameCloudPath(task.worktree, directory))
    .sort((a, b) => (b.time?.created ?? 0) - (a.time?.created ?? 0));
}

/** A finished task that has left commits to retrieve. */
export function cloudTaskHasChanges({ status, head, base, hasDiff }: CloudTaskRecord): boolean {
  const hasCommits = Boolean(head) && Boolean(base) && head !== base;
  return CLOUD_TERMINAL_STATUSES.has(status) && (hasDiff ?? hasCommits);
}

/** The newest result lies in the local repository. */
export function isCloudResultPulledCurrent({ status, pulled, head, runs = 1, time }: CloudTaskRecord): boolean {
  if (!pulled || CLOUD_ACTIVE_STATUSES.has(status)) return false;
  const commit = pulled.remote ?? pulled.head;
  if (head && commit && head !== commit) return false;
  return !(runs > 1 && (time?.finished ?? 0) > pulled.time);
}

function needsCloudAttention(task: CloudTaskRecord): boolean {
  const { status } = task;
  if (status === "waiting-question") return true;
  const hasResult = status === "ready" || (status === "failed" && cloudTaskHasChanges(task));
  return hasResult && !isCloudResultPulledCurrent(task);
}

function attentionRank(task: CloudTaskRecord): number {
  if (task.status === "waiting-question") return 0;
  if (needsCloudAttention(task)) return 1;
  if (CLOUD_ACTIVE_STATUSES.has(task.status)) return 2;
  return task.status === "cancelled" ? 4 : 3;
}

/** Most urgent first; the rest is folded away. */
export function partitionCloudTasks(tasks: readonly CloudTaskRecord[]): {
  readonly shown: readonly CloudTaskRecord[];
  readonly folded: readonly CloudTaskRecord[];
} {
  const ordered = [...tasks].sort(
    (a, b) =>
      attentionRank(a) - attentionRank(b) ||
      (b.time?.updated ?? 0) - (a.time?.updated ?? 0) ||
      a.id.localeCompare(b.id),
  );
  return { shown: ordered.slice(0, SHOWN_TASKS), folded: ordered.slice(SHOWN_TASKS) };
}

export interface CloudTransition {
  readonly task: CloudTaskRecord;
  readonly kind: "question" | "ready" | "failed";
}

/** What has happened to known tasks that the user should hear of. */
export function detectCloudTransitions(
  previousById: ReadonlyMap<string, CloudTaskRecord>,
  tasks: readonly CloudTaskRecord[],
): CloudTransition[] {
  return tasks.flatMap((task): CloudTransition[] => {
    const previous = previousById.get(task.id);
    const { status } = task;
    if (!previous) return [];
    if (status === "waiting-question") {
      const isNew = previous.status !== status || previous.question?.requestID !== task.question?.requestID;
      return isNew ? [{ task, kind: "question" }] : [];
    }
    if (status !== "ready" && status !== "failed") return [];
    const isRerun = (task.runs ?? 1) > (previous.runs ?? 1);
    return previous.status !== status || isRerun ? [{ task, kind: status }] : [];
  });
}

export const cloudQueueFullText = (queued: number) => `你有 ${queued} 个任务在排队，等前面的开始后再提交`;

/** Whole minutes of a wait, at least one. */
export const waitMinutes = (etaMs: number) => Math.max(1, Math.ceil(etaMs / 60_000));

/** Nothing for a task that isn't queued. */
export function cloudQueueText({ status, queue }: Pick<CloudTaskRecord, "status" | "queue">): string | undefined {
  if (status !== "queued") return undefined;
  if (!queue) return "排队中";
  const { ahead = 0, etaMs, reason } = queue;
  if (etaMs !== undefined) return `排队中 · 前面还有 ${ahead} 个 · 预计 ${waitMinutes(etaMs)} 分钟`;
  return reason === "user-limit" ? "等你的其他任务空出" : `排队中 · 前面 ${ahead} 个`;
}

export function cloudTaskTitleFromText(text: string): string {
  const line = text.trim().split(/\r?\n/, 1)[0] ?? "";
  return line.length > TITLE_MAX_CHARS ? `${line.slice(0, TITLE_MAX_CHARS - 1)}…` : line;
}

/** The task's page on the web; without any credential. */
export function cloudTaskWebUrl(url: string | undefined, taskID: string): string | undefined {
  if (!url || taskID.trim() === "" || !URL.canParse(url)) return undefined;
  const page = new URL(url);
  if (!/^https?:$/.test(page.protocol) || page.username || page.password) return undefined;
  page.pathname = `${page.pathname.replace(/\/+$/, "")}/`;
  page.search = "";
  page.hash = `task=${encodeURIComponent(taskID)}`;
  return page.href;
}

/** The answers to send: what was picked, and what was typed. */
export function mergeCloudQuestionAnswers(
  questions: readonly CloudQuestion[],
  selected: readonly (readonly string[] | undefined)[],
  drafts: readonly (string | undefined)[],
): string[][] {
  return questions.map(({ multiple }, index) => {
    const labels = selected[index] ?? [];
    const draft = drafts[index]?.trim() ?? "";
    if (draft === "") return [...labels];
    return multiple ? [...labels.filter((label) => label !== draft), draft] : [draft];
  });
}
