import type { TodoItem } from "@ostrel/protocol/engine";
import { Check, Circle, ListChecks } from "lucide-react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { EMPTY_LIST, useBatchedRuntimeState } from "../../runtime/provider/hooks";
import { BrandMark } from "../../ui/brand/BrandMark";
import type { PaneProps } from "./paneProps";
import "./panes.css";

export interface PlanModel {
  readonly todos: readonly TodoItem[];
  readonly completed: number;
  readonly current: TodoItem | undefined;
}

/** The plan's steps that say something, and the one that comes next. */
export function planModel(all: readonly TodoItem[]): PlanModel {
  const todos = all.filter(({ content }) => content.trim() !== "");
  return {
    todos,
    completed: todos.filter(({ status }) => status === "completed").length,
    current: todos.find(({ status }) => status === "in_progress") ?? todos.find(({ status }) => status !== "completed"),
  };
}

export function PlanPane({ directory, sessionID }: PaneProps) {
  useLocale();
  const all = useBatchedRuntimeState(
    (state) => (sessionID && state.instances[directory]?.todos[sessionID]) || EMPTY_LIST,
  );
  const { todos, completed, current } = planModel(all);
  if (todos.length === 0) return <p className="pane-empty">{translate("todos.empty")}</p>;
  return (
    <section className="pane-card" data-testid="plan-pane">
      <header>
        <ListChecks className="i" aria-hidden="true" />
        <h3 className="grow">{translate("todos.title")}</h3>
        <span className="muted num">{`${completed}/${todos.length} ${translate("todos.done")}`}</span>
      </header>
      {current && (
        <p className="plan-current">
          <span className="muted">{translate("todos.current")}</span> {current.content}
        </p>
      )}
      <ul>
        {todos.map(({ id, content, status }) => (
          <li key={id} data-status={status}>
            <PlanMarker status={status} />
            <span className={status === "completed" ? "plan-done" : undefined}>{content}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

function PlanMarker({ status }: Pick<TodoItem, "status">) {
  if (status === "in_progress") return <BrandMark size={14} busy />;
  if (status === "completed") return <Check className="i i-s state-completed" aria-hidden="true" />;
  return <Circle className="i i-s muted" aria-hidden="true" />;
}
