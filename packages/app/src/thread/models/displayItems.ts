import type { FilePart, MessagePart, PatchPart, ReasoningPart, TextPart, ToolPart } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import { uniqueItemId } from "../../util/ids";
import { splitReasoningText } from "./reasoningText";
import { type OrderedMessage, sortMessages, toolFields } from "./records";
import { describeToolInterruption, effectiveToolStatus, type ShownToolStatus } from "./toolStatus";
import { buildToolView, isExploreToolPart, type ToolView } from "./toolView";

/** What the conversation draws in place of a message's parts. */
export type ThreadPartItem =
  | TextItem
  | ReasoningItem
  | ToolItem
  | StepFinishItem
  | PatchItem
  | FileItem
  | GenericItem
  | ExploredGroup
  | TerminalActivityGroup;

interface PartItem<Type extends string, Part> {
  readonly type: Type;
  readonly id: string;
  readonly part: Part;
}

/** Reasoning that was taken out of an answer may lack its time. */
type ShownReasoningPart = Omit<ReasoningPart, "time"> & { readonly time?: ReasoningPart["time"] };

export type TextItem = PartItem<"text", TextPart>;
type ReasoningItem = PartItem<"reasoning", ShownReasoningPart>;
type StepFinishItem = PartItem<"step-finish", MessagePart>;
export type PatchItem = PartItem<"patch", PatchPart>;
export type FileItem = PartItem<"file", FilePart>;
/** A part of a kind that has no view of its own. */
type GenericItem = PartItem<"generic", MessagePart>;

export interface ToolItem extends PartItem<"tool", ToolPart> {
  readonly view: ToolView;
}

/** Several calls in a row that only looked around. */
export interface ExploredGroup {
  readonly type: "explored";
  readonly id: string;
  readonly parts: readonly ToolPart[];
  readonly failed: boolean;
}

/** Shell commands in a row. */
export interface TerminalActivityGroup {
  readonly type: "terminal-activity";
  readonly id: string;
  readonly items: readonly ToolItem[];
  readonly status: ShownToolStatus;
  readonly failedCount: number;
  readonly durationMs?: number;
}

const DROPPED_PART_TYPES: ReadonlySet<string> = new Set(["step-start", "snapshot", "compaction"]);
/** One or two of them say more by themselves than as a group. */
const MIN_EXPLORED_PARTS = 3;

/** Groups form only among the parts that are given together. */
export function groupPartsForDisplay(parts: readonly MessagePart[], directory?: string): ThreadPartItem[] {
  const items: ThreadPartItem[] = [];
  let explored: ToolPart[] = [];
  const endRun = () => {
    const [first] = explored;
    if (first && explored.length >= MIN_EXPLORED_PARTS) {
      const failed = explored.some((part) => part.state.status === "error");
      items.push({ type: "explored", id: first.id, parts: explored, failed });
    } else {
      for (const part of explored) items.push(itemOfPart(part, directory));
    }
    explored = [];
  };
  for (const part of parts) {
    if (DROPPED_PART_TYPES.has(part.type)) continue;
    if (isExploreToolPart(part)) {
      explored.push(part);
      continue;
    }
    endRun();
    items.push(itemOfPart(part, directory));
  }
  endRun();
  return items;
}

function itemOfPart(part: MessagePart, directory: string | undefined): ThreadPartItem {
  const { id } = part;
  switch (part.type) {
    case "text":
      return { type: "text", id, part };
    case "reasoning":
      return { type: "reasoning", id, part };
    case "tool":
      return { type: "tool", id, part, view: buildToolView(part, directory) };
    case "patch":
      return { type: "patch", id, part };
    case "file":
      return { type: "file", id, part };
    case "step-finish":
      return { type: "step-finish", id, part };
    default:
      return { type: "generic", id, part };
  }
}

// Shell commands

function isBashToolItem(item: ThreadPartItem): item is ToolItem {
  return item.type === "tool" && item.view.kind === "tool" && item.part.tool === "bash";
}

/** @public */
export function isTerminalActivityItem(item: ThreadPartItem): item is TerminalActivityGroup {
  return item.type === "terminal-activity";
}

/** Folds commands in a row, one alone too. Step marks between them move behind the group. */
export function groupTerminalActivity(items: readonly ThreadPartItem[]): ThreadPartItem[] {
  const usedIds = new Map(items.filter((item) => !isBashToolItem(item)).map((item) => [item.id, 1]));
  const result: ThreadPartItem[] = [];
  let commands: ToolItem[] = [];
  let stepMarks: ThreadPartItem[] = [];
  const endRun = () => {
    const [first] = commands;
    if (first) result.push(terminalGroup(uniqueItemId(`terminal-activity-${first.id}`, usedIds), commands));
    result.push(...stepMarks);
    commands = [];
    stepMarks = [];
  };
  for (const item of items) {
    if (isBashToolItem(item)) commands.push(item);
    else if (item.type === "step-finish" && commands.length > 0) stepMarks.push(item);
    else {
      endRun();
      result.push(item);
    }
  }
  endRun();
  return result;
}

function terminalGroup(id: string, items: readonly ToolItem[]): TerminalActivityGroup {
  const durationMs = terminalGroupDurationMs(items);
  return {
    type: "terminal-activity",
    id,
    items,
    status: combinedTerminalStatus(items),
    failedCount: countFailedToolItems(items),
    ...(durationMs !== undefined && { durationMs }),
  };
}

const STATUS_RANK = ["running", "pending", "error", "interrupted"] as const satisfies readonly ShownToolStatus[];

function combinedTerminalStatus(items: readonly ToolItem[]): ShownToolStatus {
  const statuses = new Set(items.map(effectiveToolStatus));
  return STATUS_RANK.find((status) => statuses.has(status)) ?? "completed";
}

function countFailedToolItems(items: readonly ToolItem[]): number {
  return items.filter((item) => effectiveToolStatus(item) === "error").length;
}

/** From the first start to the last end, once all have ended. */
function terminalGroupDurationMs(items: readonly ToolItem[]): number | undefined {
  let start = Number.POSITIVE_INFINITY;
  let end = Number.NEGATIVE_INFINITY;
  for (const { part } of items) {
    const fields = toolFields(part);
    const hasEnded = fields.status === "completed" || fields.status === "error";
    // Also refuses times that aren't finite.
    if (!hasEnded || !((fields.durationMs ?? -1) >= 0)) return undefined;
    start = Math.min(start, fields.start ?? 0);
    end = Math.max(end, fields.end ?? 0);
  }
  return Number.isFinite(end - start) ? end - start : undefined;
}

/** Tells of commands that were cut off, once the group has ended. */
export function terminalGroupInterruptionSummary(group: TerminalActivityGroup): string | undefined {
  if (group.status === "running" || group.status === "pending") return undefined;
  const interruptions = group.items.flatMap((item) => describeToolInterruption(item.part) ?? []);
  const total = group.items.length;
  if (total === 1) return interruptions[0]?.label;
  const n = interruptions.filter(({ status }) => status === "interrupted").length;
  if (n === 0) return undefined;
  const failures = group.failedCount > 0 ? translate("shell.toolFailures", { n: group.failedCount }) : "";
  return translate("shell.toolInterruptions", { total, n, failures });
}

// Texts

/** The text of a message, without what the system wrote. */
export function joinTextParts(parts: readonly MessagePart[]): string {
  return parts.flatMap((part) => (part.type === "text" && !part.synthetic ? part.text : [])).join("\n");
}

export function isStreamingTextPart(part: MessagePart, sessionStatus: string | undefined): boolean {
  if (sessionStatus !== "busy" || (part.type !== "text" && part.type !== "reasoning")) return false;
  return part.time?.start !== undefined && part.time.end === undefined;
}

/** Gives reasoning that stands in an answer's text an item of its own, before the answer. Drops what is blank. */
export function separateInBandReasoning(items: readonly ThreadPartItem[]): ThreadPartItem[] {
  return items.flatMap((item) => {
    if (item.type === "step-finish") return [];
    if (item.type !== "text" && item.type !== "reasoning") return item;
    // An engine may leave out text or id.
    if (typeof item.part.text !== "string" || typeof item.part.id !== "string") return [];
    if (item.type === "reasoning") return item.part.text.trim() === "" ? [] : item;
    return splitTextItem(item);
  });
}

function splitTextItem(item: TextItem): ThreadPartItem[] {
  const { id, part } = item;
  if (part.synthetic || part.ignored) return [];
  const split = splitReasoningText(part.text);
  if (!split) return part.text.trim() === "" ? [] : [item];
  const hasAnswer = split.text.trim() !== "";
  const result: ThreadPartItem[] = [];
  if (split.reasoning !== "") {
    const suffix = hasAnswer ? ":reasoning" : "";
    const { time, id: partID, sessionID, messageID } = part;
    const reasoning: ShownReasoningPart = {
      id: partID + suffix,
      sessionID,
      messageID,
      type: "reasoning",
      text: split.reasoning,
      // A closed block is finished, even while the answer after it still streams.
      ...(time && { time: split.unclosed ? time : { ...time, end: time.end ?? time.start ?? 0 } }),
    };
    result.push({ type: "reasoning", id: id + suffix, part: reasoning });
  }
  if (hasAnswer) result.push({ ...item, part: { ...part, text: split.text } });
  return result;
}

// Messages

/** What each list held when it was last found in order. Lists are changed in place, their messages are replaced. */
const lastInOrder = new WeakMap<readonly OrderedMessage[], readonly OrderedMessage[]>();

/** In the order of their times, as the store keeps them. Gives the same list when it is so, or when a time is missing. */
export function orderMessagesByCreated<T extends OrderedMessage>(messages: readonly T[]): readonly T[] {
  // This is called many times for each event and each loaded conversation: only messages that changed since are compared.
  const known = lastInOrder.get(messages) ?? [];
  let same = 0;
  while (same < messages.length && messages[same] === known[same]) same += 1;
  if (same === messages.length) return messages;
  const times = messages.slice(Math.max(0, same - 1)).map(({ time }) => time?.created ?? Number.NaN);
  if (!times.every(Number.isFinite)) return messages;
  if (times.some((time, index) => time < (times[index - 1] ?? time))) return sortMessages([...messages]);
  lastInOrder.set(messages, [...messages]);
  return messages;
}
