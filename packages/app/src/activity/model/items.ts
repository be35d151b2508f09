import type { MessageInfo, ToolPart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { activityItemVisibility, isFailedActivityItem } from "../../thread/models/activityVisibility";
import type { ThreadPartItem } from "../../thread/models/displayItems";
import { toolFields } from "../../thread/models/records";
import {
  EDIT_TOOL_NAMES,
  isTaskStatusTool,
  isWorkflowOrQuestionTool,
  normalizeToolName,
  ROUTINE_TOOL_NAMES,
  SUBAGENT_TOOL_NAMES,
  TODO_WRITE_TOOL_NAMES,
} from "../../thread/models/toolFamilies";
import { resolveToolStatus } from "../../thread/models/toolStatus";
import { sessionToolCallKey, uniqueItemId } from "../../util/ids";

/** Sorts what an agent did in one turn into its public words, the folded steps, and groups of routine calls. */

// Turns

/** When a turn began, and when the latest of its replies was complete. */
export interface TurnClock {
  readonly start?: number | undefined;
  readonly end?: number | undefined;
}

export function hasSettledClock(turn: {
  readonly active: boolean;
  readonly hasActivity: boolean;
  readonly clock: TurnClock | undefined;
}): boolean {
  const { start, end } = turn.clock ?? {};
  return !turn.active && !turn.hasActivity && isFiniteTime(start) && isFiniteTime(end) && end >= start;
}

function isFiniteTime(time: unknown): time is number {
  return Number.isFinite(time);
}

export function turnClocksByUserMessage(messages: readonly MessageInfo[]): ReadonlyMap<string, TurnClock> {
  const clocks = new Map<string, TurnClock>();
  for (const { id, role, parentID, time } of messages) {
    if (role === "user") {
      if (isFiniteTime(time?.created)) clocks.set(id, { start: time.created });
    } else if (role === "assistant" && parentID && isFiniteTime(time?.completed)) {
      const clock = clocks.get(parentID);
      clocks.set(parentID, { ...clock, end: Math.max(clock?.end ?? time.completed, time.completed) });
    }
  }
  return clocks;
}

// Words and work

function isFilledText(view: ThreadPartItem): boolean {
  return view.type === "text" && view.part.text.trim() !== "";
}

function isWork(view: ThreadPartItem): boolean {
  return view.type === "tool" || view.type === "explored" || view.type === "terminal-activity";
}

/** What an agent says before its first call stands in the open; all later words belong to the work. */
export function splitPublicNarration(
  views: readonly ThreadPartItem[],
  { workAlreadyStarted = false }: { readonly workAlreadyStarted?: boolean } = {},
): { readonly publicNarration: readonly ThreadPartItem[]; readonly process: readonly ThreadPartItem[] } {
  const publicNarration: ThreadPartItem[] = [];
  const process: ThreadPartItem[] = [];
  let hasStarted = workAlreadyStarted;
  for (const view of views) {
    if (!hasStarted && isFilledText(view)) publicNarration.push(view);
    else process.push(view);
    hasStarted ||= isWork(view);
  }
  return { publicNarration, process };
}

/** By reply, a key that consecutive steps of one answer share: only their routine calls may fold together. */
export function routineScopeByMessage(messages: readonly MessageInfo[]): ReadonlyMap<string, string> {
  const scopes = new Map<string, string>();
  let counter = 0;
  for (const { id, role, sessionID, parentID, error, finish } of messages) {
    if (role !== "assistant") {
      counter += 1;
      continue;
    }
    if (error) counter += 1;
    scopes.set(id, JSON.stringify([sessionID, parentID, counter]));
    if (error || finish !== "tool-calls") counter += 1;
  }
  return scopes;
}

// Tool calls of a view

const NO_PARTS: readonly ToolPart[] = Object.freeze([]);

export function viewToolParts(view: ThreadPartItem): readonly ToolPart[] {
  if (view.type === "explored") return view.parts;
  if (view.type === "terminal-activity") return view.items.map((item) => item.part);
  return view.type === "tool" ? [view.part] : NO_PARTS;
}

export function flattenViewParts(views: readonly ThreadPartItem[]): readonly ToolPart[] {
  return views.flatMap(viewToolParts);
}

/** All messages that a view, or anything built of parts, comes from. */
export function collectMessageIDs(source: unknown): ReadonlySet<string> {
  const ids = new Set<string>();
  const seen = new Set<unknown>();
  const visit = (value: unknown) => {
    if (typeof value !== "object" || value === null || seen.has(value)) return;
    seen.add(value);
    if (Array.isArray(value)) {
      for (const each of value) visit(each);
      return;
    }
    const record = asPlainRecord(value);
    const messageID = record?.["messageID"];
    if (typeof messageID === "string" && messageID !== "") ids.add(messageID);
    for (const key of ["part", "parts", "items"]) visit(record?.[key]);
  };
  visit(source);
  return ids;
}

function viewToolName(view: ThreadPartItem): string {
  if (view.type !== "tool") return "";
  return normalizeToolName(view.part.tool) || (view.view.kind === "tool" ? normalizeToolName(view.view.tool) : "");
}

export function isBashOutputView(view: ThreadPartItem): boolean {
  return viewToolName(view) === "bash_output";
}

export function isWaitingToolPart(part: ToolPart, waiting: ReadonlySet<string> | undefined): boolean {
  return waiting !== undefined && waiting.size > 0 && waiting.has(sessionToolCallKey(part));
}

// Steps of a turn

interface SingleItem {
  readonly kind: "narration" | "question" | "subagent" | "plan" | "mutation" | "material";
  readonly id: string;
  readonly view: ThreadPartItem;
}

interface GroupItem {
  readonly kind: "reasoning-group" | "routine" | "internal-process" | "task-observation" | "background-output";
  readonly id: string;
  /** Never empty, in the order of the conversation. */
  readonly views: readonly ThreadPartItem[];
}

/** One entry of a turn's folded work. Its id is that of its first view, so it stays while the calls go on. */
export type ActivityItem = SingleItem | GroupItem;

export interface ActivityItemOptions {
  /** Skills fold with the routine calls, and a group ends with the answer that it belongs to. */
  readonly compactRoutineTools?: boolean | undefined;
  readonly routineScopeByMessageID?: ReadonlyMap<string, string> | undefined;
  /** `sessionToolCallKey` of the calls that wait for a permission. */
  readonly waitingToolReferences?: ReadonlySet<string> | undefined;
  /** A call keeps its place from its start to its end. Without it, calls that failed or wait for the user stand alone. */
  readonly stableToolLayout?: boolean | undefined;
}

interface OpenGroup extends GroupItem {
  readonly views: ThreadPartItem[];
}

export function buildActivityItems(
  views: readonly ThreadPartItem[],
  options: ActivityItemOptions = {},
): { readonly items: readonly ActivityItem[] } {
  const { compactRoutineTools = false, stableToolLayout = false, waitingToolReferences } = options;
  const duplicates = duplicateReasoningIDs(views);
  const usedIds = new Map<string, number>();
  const items: (SingleItem | OpenGroup)[] = [];
  /** The groups that the next view may join. */
  const open: { routine?: OpenGroup | undefined; tasks?: OpenGroup | undefined; output?: OpenGroup | undefined } = {};
  let isAfterStep = false;
  let scope: string | undefined;

  const startGroup = (kind: GroupItem["kind"], view: ThreadPartItem): OpenGroup => {
    const group: OpenGroup = { kind, id: uniqueItemId(view.id, usedIds), views: [view] };
    items.push(group);
    return group;
  };
  const join = (group: OpenGroup | undefined, kind: GroupItem["kind"], view: ThreadPartItem): OpenGroup => {
    if (!group) return startGroup(kind, view);
    group.views.push(view);
    return group;
  };
  const lastGroup = (kind: GroupItem["kind"]) => {
    const last = items.at(-1);
    return last?.kind === kind && "views" in last ? last : undefined;
  };
  const addSingle = (kind: SingleItem["kind"], view: ThreadPartItem) => {
    open.routine = undefined;
    items.push({ kind, id: uniqueItemId(view.id, usedIds), view });
  };

  for (const view of views) {
    if (compactRoutineTools && view.type !== "step-finish") {
      const keys = routineScopesOfView(view, options.routineScopeByMessageID);
      const own = keys.size === 1 ? [...keys][0] : undefined;
      if (keys.size > 1 || own !== scope) open.routine = undefined;
      scope = own;
    }
    if (view.type === "reasoning" && duplicates.has(view.id)) continue;
    const isWaiting = viewToolParts(view).some((part) => isWaitingToolPart(part, waitingToolReferences));
    if (isBashOutputView(view) && !isWaiting) {
      open.routine = undefined;
      open.tasks = undefined;
      open.output = join(open.output, "background-output", view);
      continue;
    }
    if (view.type !== "step-finish") open.output = undefined;
    const tool = viewToolName(view);
    if (isTaskStatusTool(tool)) {
      open.routine = undefined;
      open.tasks = join(open.tasks, "task-observation", view);
      continue;
    }
    const visibility = activityItemVisibility(view);
    if (visibility === "hidden") {
      if (view.type === "step-finish") {
        isAfterStep = true;
      } else {
        open.routine = undefined;
        open.tasks = undefined;
      }
      continue;
    }
    open.tasks = undefined;
    if (tool === "question") {
      addSingle("question", view);
      continue;
    }
    if (!stableToolLayout && (isWaiting || isFailedActivityItem(view))) {
      addSingle("material", view);
      continue;
    }
    if (visibility === "technical" && isWorkflowOrQuestionTool(tool)) {
      open.routine = undefined;
      join(lastGroup("internal-process"), "internal-process", view);
      continue;
    }
    if (view.type === "text") {
      addSingle("narration", view);
      continue;
    }
    if (view.type === "reasoning") {
      open.routine = undefined;
      join(isAfterStep ? undefined : lastGroup("reasoning-group"), "reasoning-group", view);
      isAfterStep = false;
      continue;
    }
    isAfterStep = false;
    const kind = singleKindOfView(view, tool, compactRoutineTools, stableToolLayout);
    if (kind) {
      addSingle(kind, view);
      continue;
    }
    const isRoutine =
      visibility === "technical" ||
      (compactRoutineTools && tool === "skill") ||
      isCompletedTerminalGroup(view) ||
      (stableToolLayout &&
        (ROUTINE_TOOL_NAMES.has(tool) || view.type === "terminal-activity" || view.type === "explored"));
    if (isRoutine) open.routine = join(open.routine, "routine", view);
    else addSingle("material", view);
  }
  return { items };
}

/** Nothing for a view that may be routine. */
function singleKindOfView(
  view: ThreadPartItem,
  tool: string,
  compactRoutineTools: boolean,
  stableToolLayout: boolean,
): SingleItem["kind"] | undefined {
  const viewKind = view.type === "tool" ? view.view.kind : undefined;
  if (tool === "skill" && !compactRoutineTools) return "material";
  if (SUBAGENT_TOOL_NAMES.has(tool) || viewKind === "task") return "subagent";
  if (TODO_WRITE_TOOL_NAMES.has(tool) || viewKind === "todo") return "plan";
  if (isMutationView(view) && (stableToolLayout || !isCompletedValidPatch(view))) return "mutation";
  const isUnfinishedTerminal = view.type === "terminal-activity" && !isCompletedTerminalGroup(view);
  return !stableToolLayout && isUnfinishedTerminal ? "material" : undefined;
}

function routineScopesOfView(
  view: ThreadPartItem,
  scopeByMessageID: ReadonlyMap<string, string> | undefined,
): ReadonlySet<string> {
  return new Set(
    viewToolParts(view).map(({ messageID, sessionID }) =>
      scopeByMessageID && typeof messageID === "string"
        ? (scopeByMessageID.get(messageID) ?? `unknown:${messageID}`)
        : String(sessionID ?? ""),
    ),
  );
}

/** A shorter text may begin a longer one by chance. */
const MIN_PREFIX_CHARS = 24;

/** Engines repeat reasoning while it grows: only the latest copy counts. */
function duplicateReasoningIDs(views: readonly ThreadPartItem[]): ReadonlySet<string> {
  const duplicates = new Set<string>();
  let previous: { readonly id: string; readonly text: string; readonly hasEnded: boolean } | undefined;
  for (const view of views) {
    if (view.type === "step-finish") continue;
    if (view.type !== "reasoning") {
      previous = undefined;
      continue;
    }
    const text = view.part.text.trim();
    if (previous && previous.id !== view.id) {
      const hasGrown = previous.text.length >= MIN_PREFIX_CHARS && text.startsWith(previous.text) && !previous.hasEnded;
      if (text === previous.text || hasGrown) duplicates.add(previous.id);
    }
    previous = { id: view.id, text, hasEnded: isFiniteTime(view.part.time?.end) };
  }
  return duplicates;
}

function isMutationView(view: ThreadPartItem): boolean {
  if (view.type === "patch") return true;
  if (view.type !== "tool") return false;
  return (view.view.kind === "tool" && view.view.isDiff) || EDIT_TOOL_NAMES.has(viewToolName(view));
}

function isCompletedValidPatch(view: ThreadPartItem): boolean {
  if (view.type !== "tool" || viewToolName(view) !== "apply_patch") return false;
  const hasError = "error" in view.view && Boolean(view.view.error);
  return !hasError && resolveToolStatus(view.part, toolFields(view.part).status) === "completed";
}

function isCompletedTerminalGroup(view: ThreadPartItem): boolean {
  return (
    view.type === "terminal-activity" &&
    view.status === "completed" &&
    view.items.length > 0 &&
    view.items.every(({ part }) => toolFields(part).status === "completed" && normalizeToolName(part.tool) !== "")
  );
}

// Batches

export type ProcessBatchEntry =
  | { readonly kind: "entry"; readonly id: string; readonly item: ActivityItem }
  | {
      readonly kind: "batch";
      readonly id: string;
      readonly items: readonly ActivityItem[];
      readonly views: readonly ThreadPartItem[];
    };

const BATCHED_VIEW_TYPES: ReadonlySet<string> = new Set(["tool", "explored", "terminal-activity", "reasoning"]);
/** Letters to other conversations are never hidden in a batch. */
const PEER_TOOL_NAMES: ReadonlySet<string> = new Set(["send_message", "list_agents"]);

export function viewsOfItem(item: ActivityItem): readonly ThreadPartItem[] {
  return "view" in item ? [item.view] : item.views;
}

/** Folds steps in a row into one batch; the agent's words, questions and plans part them. */
export function batchProcessItems(items: readonly ActivityItem[]): readonly ProcessBatchEntry[] {
  const entries: (
    | Extract<ProcessBatchEntry, { kind: "entry" }>
    | { readonly kind: "batch"; readonly id: string; readonly items: ActivityItem[]; readonly views: ThreadPartItem[] }
  )[] = [];
  for (const item of items) {
    const views = viewsOfItem(item);
    const isBatched =
      item.kind !== "narration" &&
      item.kind !== "question" &&
      item.kind !== "plan" &&
      views.every((view) => BATCHED_VIEW_TYPES.has(view.type) && !PEER_TOOL_NAMES.has(viewToolName(view)));
    const last = entries.at(-1);
    if (!isBatched) {
      entries.push({ kind: "entry", id: item.id, item });
    } else if (last?.kind === "batch") {
      last.items.push(item);
      last.views.push(...views);
    } else {
      entries.push({ kind: "batch", id: `batch:${item.id}`, items: [item], views: [...views] });
    }
  }
  return entries;
}
