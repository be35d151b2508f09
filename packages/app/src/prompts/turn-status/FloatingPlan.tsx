import type { TodoItem } from "@ostrel/protocol/engine";
import { Check, Circle, X } from "lucide-react";
import { useEffect, useId, useRef, useState } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { joinLabel, joinPhrases } from "../../i18n/format";
import { translate, translateDynamic } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useDismissibleLayer } from "../../ui/layers";
import { Spinner } from "../../ui/StateMark";
import {
  isTodoPlanComplete,
  planRingFraction,
  shouldShowFloatingPlan,
  summarizeTodoProgress,
  type TodoProgress,
} from "./floatingPlanModel";
import "./FloatingPlan.css";

const FLOATING_PLAN_HIDE_DELAY_MS = 1200;

export interface FloatingPlanProps {
  readonly todos: readonly TodoItem[];
  readonly running: boolean;
}

/** The step that the agent is at; the whole plan on hover, focus or click. */
export function FloatingPlan({ todos, running }: FloatingPlanProps) {
  useLocale();
  const progress = summarizeTodoProgress(todos);
  const { activeIndex, activeTodo, completed, total, items } = progress;
  const isComplete = isTodoPlanComplete(progress);
  const isVisible = shouldShowFloatingPlan(progress, running, useHiddenFlag(progress));
  const [isHovered, setIsHovered] = useState(false);
  const [isPinned, setIsPinned] = useState(false);
  const plan = useRef<HTMLDivElement>(null);
  const panelID = useId();
  useDismissibleLayer({ open: isVisible && isPinned, layerRef: plan, onDismiss: () => setIsPinned(false) });
  if (!isVisible && (isHovered || isPinned)) {
    setIsHovered(false);
    setIsPinned(false);
  }
  if (!isVisible) return null;

  const isOpen = isHovered || isPinned;
  const current = activeIndex + 1;
  const text = activeTodo
    ? translate("todos.currentStep", { current, total, title: activeTodo.content })
    : translate("todos.progress", { completed, total });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pointer only keeps open what the button opens
    <div
      ref={plan}
      className="floating-plan"
      data-testid="floating-plan"
      data-state={isComplete ? "complete" : "active"}
      data-pinned={isPinned}
      onMouseLeave={() => setIsHovered(false)}
    >
      <section
        id={panelID}
        className="floating-plan-panel floating"
        data-testid="floating-plan-panel"
        aria-label={translate("todos.title")}
        hidden={!isOpen}
        inert={!isOpen}
      >
        <ol aria-live="polite">
          {items.map((item, index) => (
            <PlanRow key={item.id} item={item} active={running && index === activeIndex} />
          ))}
        </ol>
      </section>
      <div className="floating-status-capsule" data-testid="floating-status-capsule">
        <button
          type="button"
          data-testid="floating-plan-toggle"
          data-current-step={activeTodo ? current : total}
          data-total-steps={total}
          title={text}
          aria-label={joinPhrases([text, translate(isPinned ? "todos.collapse" : "todos.expand")])}
          aria-expanded={isOpen}
          aria-controls={panelID}
          onMouseEnter={() => setIsHovered(true)}
          onFocus={() => setIsHovered(true)}
          onBlur={() => setIsHovered(false)}
          onClick={() => {
            setIsPinned(!isPinned);
            if (isPinned) setIsHovered(false);
          }}
        >
          {activeTodo ? (
            <>
              <FloatingPlanProgressRing current={current} total={total} />
              <span className="num">
                {translate("conversation.stepPrefix")}
                {current} / {total}
                {translate("conversation.stepSuffix")}
              </span>
              <span className="floating-plan-current cut">· {activeTodo.content}</span>
            </>
          ) : (
            <>
              <Check className="i i-s" />
              {translate("todos.progress", { completed, total })}
            </>
          )}
        </button>
      </div>
    </div>
  );
}

/** True once the plan is over and has been seen as complete for a moment. */
function useHiddenFlag(progress: TodoProgress): boolean {
  const isOver = progress.total > 0 && progress.activeTodo === undefined;
  const isComplete = isTodoPlanComplete(progress);
  const [isHidden, setIsHidden] = useState(isOver);
  const wasComplete = useRef(isComplete);
  useEffect(() => {
    const isNews = isComplete && !wasComplete.current;
    wasComplete.current = isComplete;
    if (!isOver) setIsHidden(false);
    else if (!isComplete) setIsHidden(true);
    else if (isNews) {
      setIsHidden(false);
      const timer = setTimeout(() => setIsHidden(true), FLOATING_PLAN_HIDE_DELAY_MS);
      return () => clearTimeout(timer);
    }
    return undefined;
  }, [isOver, isComplete]);
  return isHidden;
}

const STATUS_KEYS: Readonly<Record<TodoItem["status"], MessageKey>> = {
  completed: "todos.status.completed",
  in_progress: "todos.status.inProgress",
  cancelled: "todos.status.cancelled",
  pending: "todos.status.pending",
};

function PlanRow({ item, active }: { readonly item: TodoItem; readonly active: boolean }) {
  const { content, status } = item;
  const isActive = active && status !== "completed" && status !== "cancelled";
  const label = translateDynamic(STATUS_KEYS[status] ?? "todos.status.pending");
  return (
    <li
      className="floating-plan-row"
      data-testid="floating-plan-row"
      data-status={status}
      data-active={isActive || undefined}
      aria-label={joinLabel(label, content)}
    >
      {status === "completed" ? (
        <Check className="i i-s" />
      ) : status === "cancelled" ? (
        <X className="i i-s" />
      ) : isActive || status === "in_progress" ? (
        <Spinner />
      ) : (
        <Circle className="i i-s" />
      )}
      <span>{content}</span>
    </li>
  );
}

function FloatingPlanProgressRing({ current, total }: { readonly current: number; readonly total: number }) {
  const circle = { cx: 9, cy: 9, r: 6.5, pathLength: 1 };
  return (
    <svg className="floating-plan-ring" viewBox="0 0 18 18" width="16" height="16" aria-hidden="true">
      <circle {...circle} className="is-track" />
      <circle {...circle} strokeDasharray={1} strokeDashoffset={1 - planRingFraction(current, total)} />
    </svg>
  );
}
