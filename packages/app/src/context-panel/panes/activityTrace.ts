import type {
  MessageInfo,
  PermissionRequest,
  SessionGoal,
  ShellRecord,
  TodoItem,
  ToolPart,
} from "@ostrel/protocol/engine";
import { translate, translateDynamic } from "../../i18n/translate";
import { redactCommandSecrets } from "../../thread/models/commandSecrets";
import { type PartsByMessage, partsOf, toolFields } from "../../thread/models/records";

/** One list of all that a session is doing and has done. */
export interface ActivityTraceItem {
  readonly id: string;
  readonly kind: "todo" | "tool" | "permission" | "shell" | "goal";
  readonly title: string;
  readonly detail: string;
  readonly state: "running" | "completed" | "pending" | "error" | "cancelled";
  readonly time?: number | undefined;
}

export interface ActivityTraceInput {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly partsByMessageID: PartsByMessage;
  readonly permissions: readonly PermissionRequest[];
  readonly todos: readonly TodoItem[];
  readonly shells: readonly ShellRecord[];
  readonly goal: SessionGoal | null | undefined;
}

const MAX_ACTIVITY_TRACE_ITEMS = 60;
/** One item of each kind has its place, however many others there are. */
const ACTIVITY_TRACE_KIND_PRIORITY = ["goal", "tool", "permission", "shell", "todo"] as const;

const TODO_STATES: Readonly<Record<string, ActivityTraceItem["state"]>> = {
  in_progress: "running",
  completed: "completed",
  cancelled: "cancelled",
};
const TOOL_STATES: ReadonlySet<string> = new Set(["running", "completed", "pending", "error"]);

function isToolState(status: unknown): status is "running" | "completed" | "pending" | "error" {
  return typeof status === "string" && TOOL_STATES.has(status);
}

function toolItem(part: ToolPart): ActivityTraceItem {
  const { title } = toolFields(part);
  const { state } = part;
  const time = "time" in state ? state.time : undefined;
  const end = time && "end" in time ? time.end : undefined;
  return {
    id: `tool-${part.id}`,
    kind: "tool",
    title: typeof title === "string" ? title : part.tool,
    detail: part.tool,
    state: isToolState(state.status) ? state.status : "error",
    time: [end, time?.start].find((each) => typeof each === "number"),
  };
}

function shellItem({
  id,
  description,
  command,
  status,
  exitCode,
  exitedAt,
  startedAt,
}: ShellRecord): ActivityTraceItem {
  const isRunning = status === "running";
  return {
    id: `shell-${id}`,
    kind: "shell",
    title: description || command,
    detail: isRunning ? "running" : `exit ${exitCode ?? "?"}`,
    state: isRunning ? "running" : exitCode === 0 ? "completed" : "error",
    time: exitedAt ?? startedAt,
  };
}

function goalItem({ sessionID, objective, status, turns, maxTurns, time }: SessionGoal): ActivityTraceItem {
  return {
    id: `goal-${sessionID}`,
    kind: "goal",
    title: objective,
    detail: `${status} · ${turns}/${maxTurns}`,
    state: status === "done" ? "completed" : status === "active" ? "running" : "pending",
    time: time.updated ?? time.created,
  };
}

/** Newest first; what has no time of its own stands above. */
export function buildActivityTrace(input: ActivityTraceInput): readonly ActivityTraceItem[] {
  const { sessionID, messages, partsByMessageID, permissions, todos, shells, goal } = input;
  const messageIDs = new Set(messages.filter((message) => message.sessionID === sessionID).map(({ id }) => id));
  const items: ActivityTraceItem[] = [
    ...todos
      .filter(({ content }) => content.trim() !== "")
      .map(({ id, content, status }) => ({
        id: `todo-${id}`,
        kind: "todo" as const,
        title: content,
        detail: status,
        state: TODO_STATES[status] ?? "pending",
      })),
    ...[...messageIDs].flatMap((id) =>
      partsOf(partsByMessageID, id).flatMap((part) =>
        part.type === "tool" && part.sessionID === sessionID ? [toolItem(part)] : [],
      ),
    ),
    ...permissions.map(({ id, permission }) => ({
      id: `permission-${id}`,
      kind: "permission" as const,
      title: permission,
      detail: "awaiting",
      state: "pending" as const,
    })),
    ...shells.filter((shell) => shell.sessionID === sessionID).map(shellItem),
    ...(goal?.sessionID === sessionID ? [goalItem(goal)] : []),
  ];
  const timeOf = ({ time = Number.MAX_SAFE_INTEGER }: ActivityTraceItem) => time;
  return trimTrace(items.sort((a, b) => timeOf(b) - timeOf(a)));
}

function trimTrace(items: readonly ActivityTraceItem[]): readonly ActivityTraceItem[] {
  if (items.length <= MAX_ACTIVITY_TRACE_ITEMS) return items;
  const firsts = ACTIVITY_TRACE_KIND_PRIORITY.flatMap((kind) => items.find((item) => item.kind === kind) ?? []);
  const isTimed = ({ time }: ActivityTraceItem) => time !== undefined;
  const byRank = [...firsts, ...items.filter(isTimed), ...items.filter((item) => !isTimed(item))];
  const chosen = new Set([...new Set(byRank)].slice(0, MAX_ACTIVITY_TRACE_ITEMS));
  return items.filter((item) => chosen.has(item));
}

/** A tool call or a command may be titled by the command itself. */
export function activityTraceTitle({ kind, title }: ActivityTraceItem): string {
  const shown = kind === "tool" || kind === "shell" ? redactCommandSecrets(title) : title;
  return shown || translateDynamic(`trace.${kind}`);
}

export function activityTraceMeta({ kind, detail, state }: ActivityTraceItem): string {
  const name = translateDynamic(`trace.${kind}`);
  if (kind === "permission") return `${name} · ${translate("trace.awaiting")}`;
  if (kind !== "shell") return `${name} · ${detail}`;
  if (state === "running") return `${name} · ${translate("trace.running")}`;
  return `${name} · ${translate("trace.exit")} ${detail.replace(/^exit /, "")}`;
}
