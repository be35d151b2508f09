import type { TodoItem } from "@ostrel/protocol/engine";

export interface TodoProgress {
  readonly items: readonly TodoItem[];
  /** -1 when nothing is left to do. */
  readonly activeIndex: number;
  readonly activeTodo: TodoItem | undefined;
  readonly completed: number;
  readonly total: number;
}

export function summarizeTodoProgress(todos: readonly TodoItem[]): TodoProgress {
  const items = todos.filter(({ content }) => content.trim() !== "");
  const started = items.findIndex(({ status }) => status === "in_progress");
  const activeIndex = started === -1 ? items.findIndex(({ status }) => status === "pending") : started;
  return {
    items,
    activeIndex,
    activeTodo: items[activeIndex],
    completed: items.filter(({ status }) => status === "completed").length,
    total: items.length,
  };
}

export function isTodoPlanComplete({ completed, total }: Pick<TodoProgress, "completed" | "total">): boolean {
  return total > 0 && completed === total;
}

export function shouldShowFloatingPlan(progress: TodoProgress, running: boolean, isHidden: boolean): boolean {
  if (progress.total === 0) return false;
  if (isTodoPlanComplete(progress)) return !isHidden;
  return running && progress.activeTodo !== undefined;
}

/** The ring always shows at least this much of a plan. */
const MIN_FRACTION = 0.08;

export function planRingFraction(current: number, total: number): number {
  return total > 0 ? Math.min(1, Math.max(MIN_FRACTION, current / total)) : 0;
}
