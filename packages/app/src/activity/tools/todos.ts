import { asPlainRecord, isNonBlankText, isPlainRecord } from "@ostrel/protocol/records";
import type { MessageKey } from "../../i18n/catalogue";
import { translateDynamic } from "../../i18n/translate";
import type { ToolItem } from "../../thread/models/displayItems";
import type { ActivityStatus } from "../model/status";

export interface TodoEntry {
  readonly id: string;
  readonly content: string;
  /** The status as the engine gives it. */
  readonly status: string;
}

export function todoActivityStatus(status: string): ActivityStatus {
  if (status === "in_progress") return "running";
  if (status === "cancelled") return "interrupted";
  return status === "completed" ? status : "pending";
}

const STATUS_KEYS: Readonly<Record<string, MessageKey>> = {
  completed: "todos.status.completed",
  in_progress: "todos.status.inProgress",
  cancelled: "todos.status.cancelled",
};

export function todoStatusLabel(status: string): string {
  const key = Object.hasOwn(STATUS_KEYS, status) ? STATUS_KEYS[status] : undefined;
  return translateDynamic(key ?? "todos.status.pending");
}

/** Of a call that writes the to-do list. Ids that are missing or not unique are replaced, so that rows keep apart. */
export function todoItemsOfToolPart(item: ToolItem): readonly TodoEntry[] {
  const { part, view } = item;
  const written = asPlainRecord(asPlainRecord(part.state)?.["input"])?.["todos"];
  const found = Array.isArray(written)
    ? written.flatMap((todo: unknown, index) => {
        if (!isPlainRecord(todo)) return [];
        const { id, content, status } = todo;
        const isTodo = typeof content === "string" && content !== "" && typeof status === "string" && status !== "";
        return isTodo ? [{ id: isNonBlankText(id) ? id : undefined, content, status, index }] : [];
      })
    : view.kind === "todo"
      ? view.todos.map((todo, index) => ({ ...todo, id: undefined, index }))
      : [];
  const uses = new Map<string, number>();
  for (const { id } of found) if (id !== undefined) uses.set(id, (uses.get(id) ?? 0) + 1);
  const taken = new Set([...uses].filter(([, count]) => count === 1).map(([id]) => id));
  return found.map(({ id, content, status, index }) => {
    if (id !== undefined && uses.get(id) === 1) return { id, content, status };
    const base = `${part.id}:todo:${index}`;
    let unique = base;
    for (let number = 1; taken.has(unique); number += 1) unique = `${base}:${number}`;
    taken.add(unique);
    return { id: unique, content, status };
  });
}
