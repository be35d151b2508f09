import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";
import { translate, translatePhrase } from "../../i18n/translate";
import type { ExploredGroup, ThreadPartItem } from "./displayItems";

/** Which tools belong together, and the line that says what a turn is doing. Names count without letter case. */
export function normalizeToolName(name: unknown): string {
  return typeof name === "string" ? name.trim().toLowerCase() : "";
}

// The built-in browser

export type BrowserAction = "navigate" | "snapshot" | "type" | "click" | "press" | "scroll" | "screenshot";

const BROWSER_ACTION_LABELS: Readonly<Record<BrowserAction, string>> = {
  navigate: "打开网页",
  snapshot: "读取页面",
  type: "输入内容",
  click: "点击页面",
  press: "按键",
  scroll: "滚动页面",
  screenshot: "截取页面",
};
const BROWSER_TOOL_PREFIX = "ostrel_browser_";
const BROWSER_TOOL_NAMES = Object.keys(BROWSER_ACTION_LABELS).map((action) => BROWSER_TOOL_PREFIX + action);

function isBrowserAction(action: string): action is BrowserAction {
  return Object.hasOwn(BROWSER_ACTION_LABELS, action);
}

export function browserToolAction(name: unknown): BrowserAction | undefined {
  const tool = normalizeToolName(name);
  const action = tool.startsWith(BROWSER_TOOL_PREFIX) ? tool.slice(BROWSER_TOOL_PREFIX.length) : "";
  return isBrowserAction(action) ? action : undefined;
}

export function isBrowserTool(name: unknown): boolean {
  return browserToolAction(name) !== undefined;
}

export function browserActionLabel(action: string): string {
  return translatePhrase(BROWSER_ACTION_LABELS[isBrowserAction(action) ? action : "screenshot"]);
}

const KEY_MODIFIER = /^(?:alt|control|controlormeta|ctrl|meta|command|cmd|shift|super)$/i;
const NAMED_KEY =
  /^(?:enter|return|tab|escape|esc|space|backspace|delete|insert|home|end|pageup|pagedown|(?:arrow)?(?:up|down|left|right)|f(?:[1-9]|1\d|2[0-4])|kp_\d)$/i;
const MAX_CHORD_CHARS = 64;
const MAX_ORIGIN_CHARS = 200;

/** Only what can't be private: a site without its path, a key that types nothing. */
export function summarizeBrowserToolArgument(action: string, input: unknown): string | undefined {
  const { key, url } = asPlainRecord(input) ?? {};
  if (action === "press" && typeof key === "string") return isHarmlessChord(key.trim()) ? key.trim() : undefined;
  if (action !== "navigate" || !isNonBlankText(url) || !URL.canParse(url)) return undefined;
  const { protocol, origin } = new URL(url);
  return protocol === "http:" || protocol === "https:" ? origin.slice(0, MAX_ORIGIN_CHARS) : undefined;
}

function isHarmlessChord(chord: string): boolean {
  const modifiers = chord.split("+");
  const key = modifiers.pop() ?? "";
  if (chord.length > MAX_CHORD_CHARS || !modifiers.every((each) => KEY_MODIFIER.test(each))) return false;
  return NAMED_KEY.test(key) || (/^[a-z0-9]$/i.test(key) && modifiers.some((each) => !/^shift$/i.test(each)));
}

// Sets of tools

export const SUBAGENT_TOOL_NAMES: ReadonlySet<string> = new Set(["task", "task_resume", "team_spawn"]);
export const TODO_WRITE_TOOL_NAMES: ReadonlySet<string> = new Set(["todowrite", "todo_write"]);
export const WORKFLOW_TOOL_NAMES: ReadonlySet<string> = new Set([
  "workflow_start",
  "workflow_control",
  "workflow_status",
  "workflow_message",
  "workflow_report",
]);

export function isWorkflowOrQuestionTool(name: unknown): boolean {
  const tool = normalizeToolName(name);
  return tool === "question" || WORKFLOW_TOOL_NAMES.has(tool);
}

export function isTaskStatusTool(name: unknown): boolean {
  return normalizeToolName(name) === "task_status";
}

export const READ_TOOLS: ReadonlySet<string> = new Set(["read"]);
export const SEARCH_TOOLS: ReadonlySet<string> = new Set(["glob", "grep", "search", "codesearch", "code_search"]);
/** The engine may report the patch tool under either of its names. */
export const EDIT_TOOL_NAMES: ReadonlySet<string> = new Set(["edit", "write", "patch", "apply_patch"]);
export const COMMAND_TOOLS: ReadonlySet<string> = new Set(["bash", "shell", "terminal"]);
export const SSH_TOOLS: ReadonlySet<string> = new Set(["ssh_connect", "ssh_exec", "ssh_disconnect"]);
export const WEB_SEARCH_TOOLS: ReadonlySet<string> = new Set(["websearch", "web_search"]);
export const WEB_TOOLS: ReadonlySet<string> = new Set([...WEB_SEARCH_TOOLS, "webfetch", "web_fetch"]);

export type ActivityFamily = "files" | "search" | "edits" | "terminal" | "web" | "other";

const FAMILY_TOOLS: readonly (readonly [ActivityFamily, Iterable<string>])[] = [
  ["files", READ_TOOLS],
  ["search", SEARCH_TOOLS],
  ["edits", EDIT_TOOL_NAMES],
  ["terminal", [...COMMAND_TOOLS, ...SSH_TOOLS]],
  ["web", [...WEB_TOOLS, ...BROWSER_TOOL_NAMES]],
];
const FAMILY_BY_TOOL: ReadonlyMap<string, ActivityFamily> = new Map(
  FAMILY_TOOLS.flatMap(([family, tools]) => [...tools].map((tool) => [tool, family] as const)),
);

/** Calls that fold into groups of technical work. */
export const ROUTINE_TOOL_NAMES: ReadonlySet<string> = new Set([...FAMILY_BY_TOOL.keys(), "bash_output", "spec"]);

export function activityFamilyOfTool(name: unknown): ActivityFamily {
  return FAMILY_BY_TOOL.get(normalizeToolName(name)) ?? "other";
}

function activityFamilyOfEntry(entry: ThreadPartItem): ActivityFamily {
  if (entry.type === "terminal-activity") return "terminal";
  return entry.type === "tool" ? activityFamilyOfTool(entry.part.tool) : "other";
}

// Groups of routine work

export interface RoutineGroup {
  readonly kind: "routine-group";
  readonly id: string;
  readonly family: ActivityFamily;
  readonly views: readonly ThreadPartItem[];
}

interface FamilyView {
  readonly family: ActivityFamily;
  readonly view: ThreadPartItem;
}

/** Splits a group of reads and searches: a new view begins where the kind of call changes. */
export function splitExploredByFamily(entry: ThreadPartItem): FamilyView[] {
  if (entry.type !== "explored" || entry.parts.length === 0)
    return [{ family: activityFamilyOfEntry(entry), view: entry }];
  const runs: { family: ActivityFamily; parts: ExploredGroup["parts"][number][] }[] = [];
  for (const part of entry.parts) {
    const family = activityFamilyOfTool(part.tool);
    const run = runs.at(-1);
    if (run?.family === family) run.parts.push(part);
    else runs.push({ family, parts: [part] });
  }
  const [only, ...others] = runs;
  if (only && others.length === 0) return [{ family: only.family, view: entry }];
  return runs.map(({ family, parts }, index) => ({
    family,
    view: {
      ...entry,
      id: `${entry.id}:${family}:${index + 1}`,
      parts,
      failed: parts.some((part) => part.state.status === "error"),
    },
  }));
}

export function buildRoutineGroups(entries: readonly ThreadPartItem[], idPrefix: string): RoutineGroup[] {
  const groups: (RoutineGroup & { readonly views: ThreadPartItem[] })[] = [];
  const counts = new Map<ActivityFamily, number>();
  for (const { family, view } of entries.flatMap(splitExploredByFamily)) {
    const last = groups.at(-1);
    if (last?.family === family) {
      last.views.push(view);
      continue;
    }
    const count = (counts.get(family) ?? 0) + 1;
    counts.set(family, count);
    const id = count === 1 ? `${idPrefix}:${family}` : `${idPrefix}:${family}:${count}`;
    groups.push({ kind: "routine-group", id, family, views: [view] });
  }
  return groups;
}

/** The engine's word for a tool call. */
export function toolEntryStatus(entry: ThreadPartItem): string | undefined {
  if (entry.type !== "tool") return undefined;
  return ("status" in entry.view ? entry.view.status : undefined) ?? entry.part.state.status;
}

/** "unknown" as soon as one of them failed or was cut off: the views then tell it themselves. */
export function combinedRoutineStatus(
  entries: readonly ThreadPartItem[],
): "pending" | "running" | "completed" | "unknown" {
  const statuses = new Set(entries.map(toolEntryStatus));
  const known = (["running", "pending", "completed"] as const).filter((status) => statuses.has(status));
  return known.length === statuses.size ? (known[0] ?? "unknown") : "unknown";
}

// The line that says what a turn is doing

const LONG_WAIT_MS = 2000;

export function progressStatusText(text: string | undefined, retrying: boolean, waitedMs = 0): string {
  if (retrying) return translate("shell.progressRetry");
  const shown = (text ?? "").replace(/(?<!\s)\s*\(waiting \d+s\)\s*/i, " ").trim();
  if (shown !== "" && !/\b(?:working|waiting)\b/i.test(shown)) return shown;
  return translate(waitedMs >= LONG_WAIT_MS ? "shell.waitingModel" : "shell.progressProcessing");
}

const TOOL_WORD = /^(?:task|subtask|tool|bash|shell|terminal|read|search|grep|glob|skill)(?=\s|$)/;

/** Says nothing that a user would miss. */
export function isGenericProgressText(text: string): boolean {
  const line = text.trim().toLowerCase();
  return /^(?:处理中|processing)(?:…|\.\.\.)$/.test(line) || TOOL_WORD.test(line);
}

export function looksLikeToolActivityText(text: string): boolean {
  const line = text.trim().toLowerCase();
  if (/^(?:处理中|processing|等待模型响应|重试中)(?:…|\.\.\.|\s|$)/.test(line)) return false;
  return (
    (TOOL_WORD.test(line) && /\s/.test(line)) ||
    /^(?:正在|已)?(?:读取|搜索|运行|执行|编辑|写入|调用|打开|检查|查找|委派)\s/.test(line)
  );
}

/** A text that shows a command says only that tools are at work. */
export function maskShellCommandText(text: string): string;
export function maskShellCommandText(text: string | undefined): string | undefined;
export function maskShellCommandText(text: string | undefined): string | undefined {
  return text && /(?:^|\s)\$\s*\S/.test(text) ? translate("conversation.response.tools") : text;
}
