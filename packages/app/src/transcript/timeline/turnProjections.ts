import type { MessageInfo, MessagePart, TodoItem, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";
import { changedFilesOfToolPart } from "../../thread/models/changedFiles";
import {
  groupPartsForDisplay,
  type TextItem,
  type ThreadPartItem,
  type ToolItem,
} from "../../thread/models/displayItems";
import { messagePartKey } from "../../thread/models/outputs/workflowCalls";
import type { RowWorkflowActivity } from "../../thread/models/outputs/workflowRows";
import { latestUserMessageID, type PartsByMessage, partsOf, toolFields } from "../../thread/models/records";
import { FILE_MUTATION_TOOL_NAMES } from "../../thread/models/toolDiffs";
import { isBrowserTool, TODO_WRITE_TOOL_NAMES } from "../../thread/models/toolFamilies";
import { plainMimeType } from "../../util/fileKinds";

// The plan of the latest turn

export interface LiveTodoProjection {
  readonly turnID: string;
  /** All calls that wrote a plan in this turn. */
  readonly sourcePartIDs: readonly string[];
  /** The call whose plan is shown, and its message. */
  readonly partID: string;
  readonly messageID: string;
  readonly todos: readonly TodoItem[];
  readonly fingerprint: string;
}

const TODO_STATUSES = [
  "pending",
  "in_progress",
  "completed",
  "cancelled",
] as const satisfies readonly TodoItem["status"][];

/** All of the list or nothing: a plan with a step missing would mislead. */
function parseTodoList(value: unknown): TodoItem[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const seen = new Set<string>();
  const todos: TodoItem[] = [];
  for (const entry of value) {
    const { id, content, status, priority } = asPlainRecord(entry) ?? {};
    // A step with an unknown status counts as not done.
    const knownStatus = TODO_STATUSES.find((each) => each === status) ?? "pending";
    if (!isNonBlankText(id) || seen.has(id)) return undefined;
    if (typeof content !== "string" || typeof priority !== "string" || typeof status !== "string") return undefined;
    seen.add(id);
    todos.push({ id, content, status: knownStatus, priority });
  }
  return todos;
}

export function projectLiveTodos(input: {
  readonly sessionID: string;
  readonly messages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  /** As the engine reports them while the agent works through its plan. */
  readonly liveTodos: readonly TodoItem[] | undefined;
}): LiveTodoProjection | undefined {
  const { sessionID, messages, parts, liveTodos } = input;
  const turnID = latestUserMessageID(messages);
  const sourcePartIDs: string[] = [];
  let chosen: { readonly message: MessageInfo; readonly part: ToolPart; readonly todos: TodoItem[] } | undefined;
  for (const message of messages) {
    if (turnID !== undefined && message.parentID !== turnID) continue;
    if (message.sessionID !== sessionID) continue;
    for (const part of partsOf(parts, message.id)) {
      if (part.type !== "tool" || !TODO_WRITE_TOOL_NAMES.has(part.tool) || part.id.trim() === "") continue;
      if (part.sessionID !== sessionID || part.messageID !== message.id || part.state.status === "error") continue;
      sourcePartIDs.push(part.id);
      const todos = parseTodoList(toolFields(part).input["todos"]);
      if (todos && !(message.time.created < (chosen?.message.time.created ?? 0))) chosen = { message, part, todos };
    }
  }
  if (!chosen) return undefined;
  const todos = hasSameIDs(liveTodos, chosen.todos) ? liveTodos.map((todo) => ({ ...todo })) : chosen.todos;
  return {
    turnID: turnID ?? chosen.message.id,
    sourcePartIDs,
    partID: chosen.part.id,
    messageID: chosen.message.id,
    todos,
    fingerprint: JSON.stringify(todos.map(({ id, content, status }) => [id, content, status])),
  };
}

function hasSameIDs(live: readonly TodoItem[] | undefined, todos: readonly TodoItem[]): live is readonly TodoItem[] {
  const ids = new Set(live?.map((todo) => todo.id));
  return live?.length === todos.length && ids.size === todos.length && todos.every((todo) => ids.has(todo.id));
}

function isTodoItem(item: ThreadPartItem): item is ToolItem {
  return item.type === "tool" && item.view.kind === "todo" && TODO_WRITE_TOOL_NAMES.has(item.part.tool);
}

/** Leaves out the calls that wrote the plan: it is already shown above the composer. Failed ones stay. */
export function withoutLivePlan(
  items: readonly ThreadPartItem[],
  projection: LiveTodoProjection | undefined,
): readonly ThreadPartItem[] {
  const isShown = items.some((item) => item.type === "tool" && item.part.id === projection?.partID);
  return isShown ? items.filter((item) => !isTodoItem(item) || item.part.state.status === "error") : items;
}

// Pictures and pages that a turn made

type ToolImageSource =
  | { readonly kind: "direct"; readonly url: string; readonly name: string }
  | { readonly kind: "path"; readonly path: string; readonly mime: string };

export interface ImageArtifact {
  readonly kind: "image";
  readonly key: string;
  readonly image: ToolImageSource;
  readonly sourcePartID: string;
}

export interface HtmlArtifact {
  readonly kind: "html";
  readonly key: string;
  readonly path: string;
  readonly name: string;
  readonly title?: string | undefined;
  readonly status: "completed" | "error" | "running";
  readonly sourcePartID: string;
}

export type TurnArtifact = ImageArtifact | HtmlArtifact;

const IMAGE_MIME_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["avif", "image/avif"],
]);
const IMAGE_MIMES = new Set(IMAGE_MIME_BY_EXTENSION.values());
const HTML_EXTENSIONS: ReadonlySet<string> = new Set(["html", "htm", "xhtml"]);
const MAX_TITLE_CHARS = 200;

/** The extension in a path that may carry a query or a fragment. */
function referenceExtension(path: string): string {
  const plain = path.split(/[?#]/, 1)[0] ?? "";
  return plain.includes(".") ? plain.slice(plain.lastIndexOf(".") + 1).toLowerCase() : "";
}

function toolImageArtifacts(part: ToolPart): ToolImageSource[] {
  if (part.state.status !== "completed") return [];
  const direct = (part.state.attachments ?? []).flatMap(({ url, mime, filename }): ToolImageSource[] => {
    const type = plainMimeType(mime ?? "");
    if (!url || !IMAGE_MIMES.has(type) || !/^(?:data|blob):/i.test(url)) return [];
    const declared = /^data:([^;,]*)/i.exec(url)?.[1];
    if (declared !== undefined && plainMimeType(declared) !== type) return [];
    return [{ kind: "direct", url, name: filename ?? "" }];
  });
  if (direct.length > 0 || part.tool !== "read") return direct;
  const { filePath, path } = toolFields(part).input;
  const file = isNonBlankText(filePath) ? filePath : path;
  const mime = typeof file === "string" ? IMAGE_MIME_BY_EXTENSION.get(referenceExtension(file)) : undefined;
  return typeof file === "string" && mime !== undefined ? [{ kind: "path", path: file, mime }] : [];
}

function imageArtifactsOfPart(part: ToolPart): ImageArtifact[] {
  return toolImageArtifacts(part).map((image, index) => ({
    kind: "image",
    key: `${part.id}:img:${index}`,
    image,
    sourcePartID: part.id,
  }));
}

export function collectTurnArtifacts(items: readonly ThreadPartItem[], directory?: string): TurnArtifact[] {
  const artifacts: TurnArtifact[] = [];
  for (const item of items) {
    if (item.type === "explored") artifacts.push(...item.parts.flatMap(imageArtifactsOfPart));
    if (item.type !== "tool") continue;
    artifacts.push(...imageArtifactsOfPart(item.part));
    for (const artifact of htmlArtifactsOf(item, directory)) {
      // A page that is written again stays where it was first shown.
      const at = artifacts.findIndex((other) => other.kind === "html" && other.path === artifact.path);
      if (at < 0) artifacts.push(artifact);
      else artifacts[at] = artifact;
    }
  }
  return artifacts;
}

function htmlArtifactsOf({ part, view }: ToolItem, directory: string | undefined): HtmlArtifact[] {
  if (view.kind !== "tool" || !view.isDiff) return [];
  const reported = (view.files ?? []).map(({ file }) => file);
  const isMutation = FILE_MUTATION_TOOL_NAMES.has(part.tool);
  const files = directory && isMutation ? changedFilesOfToolPart(directory, part).map(({ path }) => path) : reported;
  const paths = new Set(
    files.map((file) => file.trim()).filter((file) => HTML_EXTENSIONS.has(referenceExtension(file))),
  );
  const { status } = part.state;
  const title = part.tool === "write" ? pageTitle(toolFields(part).input["content"]) : undefined;
  return [...paths].map((path) => ({
    kind: "html",
    key: `${part.id}:html:${path}`,
    path,
    name: path.slice(path.lastIndexOf("/") + 1),
    title,
    status: status === "completed" || status === "error" ? status : "running",
    sourcePartID: part.id,
  }));
}

function pageTitle(content: unknown): string | undefined {
  const title = typeof content === "string" ? /<title[^>]*>([^<]+)</i.exec(content)?.[1] : undefined;
  const isUsable = title !== undefined && title.length <= MAX_TITLE_CHARS && title.trim() !== "";
  return isUsable ? title.trim() : undefined;
}

const isPictureReader = (part: ToolPart): boolean => part.tool === "read" || isBrowserTool(part.tool);

/** Pictures that belong to the steps themselves: what the agent looked at, not what it made. */
export function readToolImageArtifacts(items: readonly ThreadPartItem[]): ImageArtifact[] {
  return items
    .flatMap((item) => (item.type === "tool" ? [item.part] : item.type === "explored" ? item.parts : []))
    .filter(isPictureReader)
    .flatMap(imageArtifactsOfPart);
}

// A turn's work as display items

export interface ActivityViews {
  readonly views: readonly ThreadPartItem[];
  readonly sourceMessageIDByPartID: ReadonlyMap<string, string>;
}

export const PUBLIC_PROGRESS_PREFIX = "ostrel-subagent-progress:";

export function partIDsOfItem(item: ThreadPartItem): string[] {
  if (item.type === "explored") return item.parts.map((part) => part.id);
  if (item.type === "terminal-activity") return item.items.map(({ part }) => part.id);
  return [item.part.id];
}

/** The calls to workflows are shown together below the row. */
export function withoutWorkflowCalls(
  views: readonly ThreadPartItem[],
  activity: RowWorkflowActivity | undefined,
): readonly ThreadPartItem[] {
  if (!activity || activity.hiddenPartKeys.size === 0) return views;
  return views.filter((view) => view.type !== "tool" || !activity.hiddenPartKeys.has(messagePartKey(view.part)));
}

export function buildActivityViews(
  messages: readonly MessageInfo[],
  parts: PartsByMessage,
  directory: string,
  options: {
    /** Returns a sentence for a message that has no words of its own. */
    readonly publicNarration?:
      | ((items: readonly ThreadPartItem[], message: MessageInfo) => string | undefined)
      | undefined;
    /** Keeps each call by itself, so that a new one doesn't fold its neighbours. */
    readonly stableToolLayout?: boolean;
  } = {},
): ActivityViews {
  const views: ThreadPartItem[] = [];
  const sourceMessageIDByPartID = new Map<string, string>();
  for (const message of messages) {
    const own = partsOf(parts, message.id);
    const items = options.stableToolLayout
      ? own.flatMap((part) => groupPartsForDisplay([part], directory))
      : sortedByPart(groupPartsForDisplay(own, directory), own);
    for (const id of items.flatMap(partIDsOfItem)) sourceMessageIDByPartID.set(id, message.id);
    const narration = options.publicNarration?.(items, message)?.trim();
    if (narration) {
      const item = narrationItem(message, narration);
      sourceMessageIDByPartID.set(item.id, message.id);
      views.push(item);
    }
    views.push(...items);
  }
  return { views, sourceMessageIDByPartID };
}

function narrationItem({ id: messageID, sessionID }: MessageInfo, text: string): TextItem {
  const id = PUBLIC_PROGRESS_PREFIX + messageID;
  return { id, type: "text", part: { id, sessionID, messageID, type: "text", text } };
}

function sortedByPart(items: readonly ThreadPartItem[], parts: readonly MessagePart[]): ThreadPartItem[] {
  const positions = new Map(parts.map((part, index) => [part.id, index]));
  const positionOf = (item: ThreadPartItem): number =>
    Math.min(...partIDsOfItem(item).map((id) => positions.get(id) ?? Number.POSITIVE_INFINITY));
  return items
    .map((item) => ({ item, position: positionOf(item) }))
    .sort((a, b) => (a.position === b.position ? 0 : a.position - b.position))
    .map(({ item }) => item);
}
