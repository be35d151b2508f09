import type { MessagePart, ModelRef, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { stripDirectoryPrefix } from "../../util/paths";
import { stripAnsi } from "../../util/text";
import { redactCommandSecrets } from "./commandSecrets";
import { cachedToolPartFileDiffs } from "./diffCache";
import type { ToolFileDiff } from "./diffs";
import { numberField, type ToolFields, textField, toolFields } from "./records";
import { isSensitiveKeyName, REDACTED, redactKeyValueSecrets } from "./redaction";
import { FILE_MUTATION_TOOL_NAMES } from "./toolDiffs";

/** What a card shows of a tool call. `status` is the engine's word; `toolStatus.ts` says which one to show. */
export type ToolView = TaskToolView | TodoToolView | PlainToolView;

export interface TaskToolView {
  readonly kind: "task";
  readonly agent: string;
  readonly label: string;
  readonly status: string;
  readonly durationMs?: number;
  readonly error?: string;
  /** The session that does the work. */
  readonly sessionId?: string;
  readonly model?: ModelRef;
}

interface TodoToolView {
  readonly kind: "todo";
  readonly todos: readonly { readonly content: string; readonly status: string }[];
}

export interface PlainToolView {
  readonly kind: "tool";
  readonly tool: string;
  readonly status: string;
  readonly title?: string;
  /** The last line of a running command. */
  readonly preview?: string;
  readonly durationMs?: number;
  readonly error?: string;
  readonly output?: string;
  readonly files: readonly ToolFileDiff[];
  /** A call that changed files and says how. */
  readonly isDiff: boolean;
}

/** Exact names of the tools whose title is a path, shown relative to the workspace. */
const PATH_TITLE_TOOL_NAMES: ReadonlySet<string> = new Set(["edit", "write", "read", "apply_patch"]);
/** Exact names of the tools that only look around; several in a row fold into one line. */
const EXPLORE_TOOL_NAMES: ReadonlySet<string> = new Set(["read", "glob", "grep"]);

export function isExploreToolPart(part: MessagePart): part is ToolPart {
  return part.type === "tool" && EXPLORE_TOOL_NAMES.has(part.tool);
}

interface CachedView {
  readonly directory: string | undefined;
  readonly view: ToolView;
}

/** The store replaces a tool part when it changes, so a part that is the same object has the same view. */
const views = new WeakMap<ToolPart, CachedView>();

/** Gives the same object as long as the part is the same. */
export function buildToolView(part: ToolPart, directory?: string): ToolView {
  const cached = views.get(part);
  if (cached && cached.directory === directory) return cached.view;
  const view = makeToolView(part, directory);
  views.set(part, { directory, view });
  return view;
}

function makeToolView(part: ToolPart, directory: string | undefined): ToolView {
  const fields = toolFields(part);
  if (part.tool === "task") return taskView(fields);
  if (part.tool === "todowrite" || part.tool === "todo_write") {
    return { kind: "todo", todos: readTodos(fields.input["todos"]) };
  }
  const files = cachedToolPartFileDiffs(part);
  const isDiff = FILE_MUTATION_TOOL_NAMES.has(part.tool) && files.length > 0;
  const title = toolTitle(part.tool, fields, isDiff ? files : [], directory);
  const preview = runningOutputPreview(part);
  return {
    kind: "tool",
    tool: part.tool,
    status: fields.status,
    files,
    isDiff,
    ...(title && { title }),
    ...(preview && { preview }),
    ...outcomeFields(fields),
    ...(typeof fields.output === "string" && { output: fields.output }),
  };
}

function outcomeFields({ durationMs, error }: ToolFields) {
  return { ...(durationMs !== undefined && { durationMs }), ...(error !== undefined && { error }) };
}

function taskView(fields: ToolFields): TaskToolView {
  const { input, metadata, title, status } = fields;
  const sessionId = textField(metadata, "sessionId");
  const model = readModelRef(metadata["model"]);
  return {
    kind: "task",
    agent: textField(input, "subagent_type") ?? "agent",
    label: textField(input, "description") ?? title ?? "Delegated task",
    status,
    ...outcomeFields(fields),
    ...(sessionId !== undefined && { sessionId }),
    ...(model && { model }),
  };
}

function readModelRef(value: unknown): ModelRef | undefined {
  const model = asPlainRecord(value);
  const providerID = textField(model, "providerID");
  const modelID = textField(model, "modelID");
  return providerID && modelID ? { providerID, modelID } : undefined;
}

function readTodos(value: unknown): TodoToolView["todos"] {
  if (!Array.isArray(value)) return [];
  return value.filter(isPlainRecord).flatMap((todo) => {
    const content = textField(todo, "content");
    const status = textField(todo, "status");
    return content && status ? [{ content, status }] : [];
  });
}

// Titles

function toolTitle(
  tool: string,
  fields: ToolFields,
  changed: readonly ToolFileDiff[],
  directory: string | undefined,
): string | undefined {
  const { input, title } = fields;
  const trimmedTitle = title?.trim();
  switch (tool) {
    case "bash":
      return promptLine(textField(input, "command") ?? title);
    case "ssh_connect":
      return trimmedTitle || connectionTarget(fields);
    case "ssh_exec":
      return trimmedTitle || textField(input, "description")?.trim() || promptLine(textField(input, "command")?.trim());
    case "ssh_disconnect":
      return trimmedTitle || textField(input, "sshSessionId")?.trim();
  }
  const shorten = (path: string) => (directory ? stripDirectoryPrefix(directory, path) : path);
  const [first, ...others] = changed;
  if (first) return shorten(first.file) + (others.length > 0 ? ` +${counted(others.length, "file", "files")}` : "");
  const path = title ?? textField(input, "filePath") ?? textField(input, "path");
  return path && PATH_TITLE_TOOL_NAMES.has(tool) ? shorten(path) : path;
}

function promptLine(command: string | undefined): string | undefined {
  return command ? `$ ${command}` : undefined;
}

/** "user@host:22" */
function connectionTarget({ input, metadata }: ToolFields): string | undefined {
  const read = (key: string) => (textField(input, key) ?? textField(metadata, key))?.trim();
  const host = read("host");
  if (!host) return undefined;
  const user = read("username");
  const port = numberField(input, "port") ?? numberField(metadata, "port");
  return (user ? `${user}@` : "") + host + (port === undefined ? "" : `:${port}`);
}

// Output

const PREVIEW_MAX_CHARS = 120;
/** A command may have written megabytes. */
const PREVIEW_SOURCE_CHARS = 30_000;

/** The last line that a running command has written; of a progress bar, its latest state. */
export function runningOutputPreview(part: ToolPart): string | undefined {
  if (part.tool !== "bash" && part.tool !== "ssh_exec") return undefined;
  const { status, metadata } = toolFields(part);
  const output = status === "running" ? textField(metadata, "output") : undefined;
  const text = stripAnsi(output?.slice(-PREVIEW_SOURCE_CHARS) ?? "").trimEnd();
  const line = text.slice(text.lastIndexOf("\n") + 1);
  return line.trim().slice(0, PREVIEW_MAX_CHARS) || undefined;
}

/** How much a look-around found; in English everywhere, like the tools' own output. */
export function exploreToolResultLabel(part: ToolPart): string | undefined {
  const { status, metadata, output } = toolFields(part);
  if (status !== "completed") return undefined;
  if (part.tool === "read") return readLinesLabel(typeof output === "string" ? output : "");
  const isGlob = part.tool === "glob";
  const count = numberField(metadata, isGlob ? "count" : "matches");
  if (count === undefined) return undefined;
  return isGlob ? counted(count, "file", "files") : counted(count, "match", "matches");
}

function counted(count: number, one: string, several: string): string {
  return `${count} ${count === 1 ? one : several}`;
}

function readLinesLabel(output: string): string | undefined {
  const total = /End of file - total (\d+) lines/.exec(output)?.[1];
  const count = total ?? output.match(/^\d{5}\| /gm)?.length;
  return count === undefined ? undefined : counted(Number(count), "line", "lines");
}

// Input

/** A call's input without its secrets. An object met a second time, as parsed JSON never holds one, reads "[Circular]". */
export function redactToolInput(value: unknown): unknown {
  const seen = new Set<object>();
  const redact = (each: unknown): unknown => {
    if (typeof each === "string") return redactKeyValueSecrets(each);
    if (typeof each !== "object" || each === null) return each;
    if (seen.has(each)) return "[Circular]";
    seen.add(each);
    if (Array.isArray(each)) return each.map(redact);
    return Object.fromEntries(Object.entries(each).map(([key, field]) => [key, redactField(key, field)]));
  };
  const redactField = (key: string, field: unknown): unknown => {
    const isEmpty = field === undefined || field === null || field === "";
    if (isSensitiveKeyName(key) && !isEmpty) return REDACTED;
    return key === "command" && typeof field === "string" ? redactCommandSecrets(field) : redact(field);
  };
  return redact(value);
}
