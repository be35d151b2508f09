import { isPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";

/** The calls of a cloud agent's tools in words. */

export interface CloudToolCall {
  readonly name: string;
  readonly status: "pending" | "running" | "completed" | "error";
  /** The arguments as JSON, maybe cut short by the service. */
  readonly input?: string;
  readonly title?: string;
  readonly output?: string;
  readonly error?: string;
  readonly durationMs?: number;
  readonly inputTruncated?: boolean;
  readonly outputTruncated?: boolean;
  readonly errorTruncated?: boolean;
}

export type CloudToolFamily = "read" | "edit" | "test" | "run" | "plan";

const CLOUD_READ_TOOLS: ReadonlySet<string> = new Set([
  "read",
  "grep",
  "glob",
  "list",
  "codesearch",
  "webfetch",
  "websearch",
  "lsp",
  "skill",
]);
const CLOUD_EDIT_TOOLS: ReadonlySet<string> = new Set(["edit", "write", "apply_patch", "multiedit", "patch"]);

const CLOUD_TOOL_VERBS: ReadonlyMap<string, string> = new Map([
  ["read", "读取"],
  ["grep", "搜索"],
  ["glob", "查找文件"],
  ["list", "浏览目录"],
  ["codesearch", "检索代码"],
  ["webfetch", "查阅网页"],
  ["websearch", "搜索网络"],
  ["lsp", "分析代码"],
  ["skill", "使用技能"],
  ["edit", "修改"],
  ["apply_patch", "修改"],
  ["multiedit", "修改"],
  ["patch", "修改"],
  ["write", "写入"],
  ["bash", "运行"],
  ["todowrite", "更新计划"],
  ["todo_write", "更新计划"],
  ["todoread", "查看计划"],
  ["todo_read", "查看计划"],
  ["task", "派出子任务"],
  ["question", "提问"],
  ["batch", "批量执行"],
  ["handoff_package", "整理交接"],
]);

const CLOUD_STEP_TEXTS: ReadonlyMap<string, string> = new Map([
  ["started", "已启动，正在理解任务"],
  ["resumed", "已恢复，继续工作"],
  ["starting sandbox", "正在启动隔离沙箱"],
  ["collecting results", "正在整理成果"],
  ["reattaching", "正在重新连接沙箱"],
  ["recovering", "正在恢复任务"],
  ["continuing", "接着上一轮继续"],
  ["queued to continue", "排队继续新一轮"],
]);

/** Commands that test, check or build. */
const TEST_COMMAND_PATTERN = new RegExp(
  [
    String.raw`(?:^|[\s;&|(])(?:bun|npm|pnpm|yarn|npx|deno)\s+(?:run\s+)?(?:test|typecheck|lint|check|build)\b`,
    String.raw`\b(?:pytest|vitest|jest|mocha|tsc|eslint|ruff|mypy|unittest)\b`,
    String.raw`\bcargo\s+(?:test|check|build|clippy)\b`,
    String.raw`\bgo\s+(?:test|vet|build)\b`,
    String.raw`(?:^|[\s;&|(])make\b`,
    String.raw`\bpython3?\s+(?:-m\s+)?\S*test\S*`,
  ].join("|"),
  "i",
);

function cloudToolFamily(name: string, command: string): CloudToolFamily {
  if (CLOUD_READ_TOOLS.has(name)) return "read";
  if (CLOUD_EDIT_TOOLS.has(name)) return "edit";
  if (name !== "bash") return "plan";
  return TEST_COMMAND_PATTERN.test(command) ? "test" : "run";
}

/** The arguments of a call. Of a text that was cut, at least a command that stands whole in it. */
export function parseToolInput(input: string | undefined): PlainRecord {
  if (!input) return {};
  try {
    const value: unknown = JSON.parse(input);
    return isPlainRecord(value) ? value : {};
  } catch {
    const command = /"command":("(?:[^"\\]|\\.)*")/s.exec(input)?.[1];
    return command === undefined ? {} : parseCommand(command);
  }
}

function parseCommand(text: string): PlainRecord {
  try {
    return { command: JSON.parse(text) };
  } catch {
    return {};
  }
}

const firstText = (...values: readonly unknown[]) => values.map(stringOrEmpty).find((text) => text !== "") ?? "";

export function toolCallFamily({ name, input, title }: CloudToolCall): CloudToolFamily {
  return cloudToolFamily(name, name === "bash" ? firstText(parseToolInput(input)["command"], title) : "");
}

/** The text on one line; paths lose their "../" and the task's folder. */
function shortenToolText(text: string, root?: string): string {
  const plain = text.replace(/(^|[\s,(])(?:\.\.\/)+/g, "$1");
  const folder = root?.replace(/\/$/, "");
  return (folder ? plain.replaceAll(`${folder}/`, "") : plain).replace(/\s+/g, " ").trim();
}

export function editedFilePaths({ title, input }: CloudToolCall): string[] {
  const marked = (title ?? "").split("\n").flatMap((line) => /^[AMDR] (.+)$/.exec(line.trim())?.[1] ?? []);
  if (marked.length > 0) return marked;
  const { filePath, path } = parseToolInput(input);
  const only = firstText(filePath, path, title);
  return only === "" ? [] : [only];
}

function toolCallTarget(call: CloudToolCall, root?: string): string {
  const { name, title } = call;
  const input = parseToolInput(call.input);
  const target = () => {
    if (CLOUD_EDIT_TOOLS.has(name)) return editedFilePaths(call).join(", ");
    if (name === "bash") return firstText(input["command"], title);
    if (name === "glob" || name === "grep") return firstText(input["pattern"], title);
    const { filePath, path, pattern, url, query, description } = input;
    return firstText(title, filePath, path, pattern, url, query, description);
  };
  return shortenToolText(target().split("\n", 1)[0] ?? "", root);
}

const withTarget = (verb: string, target: string) => (target === "" ? verb : `${verb} ${target}`);

export function cloudToolLine(call: CloudToolCall, root?: string): string {
  return withTarget(CLOUD_TOOL_VERBS.get(call.name) ?? call.name, toolCallTarget(call, root));
}

/** A step is a phase, or a tool with what it acts on. */
function splitStep(step = ""): { readonly tool: string; readonly rest: string } {
  const colon = step.indexOf(":");
  return colon > 0 ? { tool: step.slice(0, colon), rest: step.slice(colon + 1).trim() } : { tool: step, rest: "" };
}

export function cloudStepText(step = ""): string {
  const phase = CLOUD_STEP_TEXTS.get(step);
  if (phase !== undefined) return phase;
  const { tool, rest } = splitStep(step);
  const verb = CLOUD_TOOL_VERBS.get(tool);
  return verb === undefined ? step : withTarget(verb, shortenToolText(rest));
}

/** The family of the tool that a step names; nothing for a phase. */
export function stepFamily(step: string | undefined): CloudToolFamily | undefined {
  if (!step || CLOUD_STEP_TEXTS.has(step)) return undefined;
  const { tool, rest } = splitStep(step);
  return CLOUD_TOOL_VERBS.has(tool) ? cloudToolFamily(tool, rest) : undefined;
}
