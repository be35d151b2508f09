import { Activity, Check, CircleX, Flag, ListTodo, ShieldQuestion, SquareTerminal, Wrench } from "lucide-react";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { EMPTY_LIST, useBatchedRuntimeState } from "../../runtime/provider/hooks";
import { BrandMark } from "../../ui/brand/BrandMark";
import { type ActivityTraceItem, activityTraceMeta, activityTraceTitle, buildActivityTrace } from "./activityTrace";
import type { PaneProps } from "./paneProps";
import "./panes.css";

const KIND_ICONS = { todo: ListTodo, tool: Wrench, permission: ShieldQuestion, shell: SquareTerminal, goal: Flag };

/** What the session is doing and has done, newest first. */
export function ActivityTracePane({ directory, sessionID }: PaneProps) {
  useLocale();
  const { items, isBusy } = useBatchedRuntimeState((state) => {
    const instance = state.instances[directory];
    if (!instance || !sessionID) return { items: EMPTY_LIST, isBusy: false };
    return {
      items: buildActivityTrace({
        sessionID,
        messages: instance.messages[sessionID] ?? EMPTY_LIST,
        partsByMessageID: instance.parts,
        permissions: instance.permissions[sessionID] ?? EMPTY_LIST,
        todos: instance.todos[sessionID] ?? EMPTY_LIST,
        shells: instance.shells,
        goal: instance.goals[sessionID],
      }),
      isBusy: instance.statuses[sessionID]?.type === "busy",
    };
  });
  if (items.length === 0) return <p className="pane-empty">{translate("activity.empty")}</p>;
  return (
    <section className="pane-card" data-testid="activity-trace">
      <header>
        <Activity className="i" aria-hidden="true" />
        <h3 className="grow">{translate("activity.title")}</h3>
        <span className="muted num">
          {`${items.length} ${translate("activity.steps")} · ${translate(isBusy ? "activity.running" : "activity.done")}`}
        </span>
      </header>
      <ul>
        {items.map((item) => (
          <TraceRow key={item.id} item={item} />
        ))}
      </ul>
    </section>
  );
}

function TraceRow({ item }: { readonly item: ActivityTraceItem }) {
  const { kind, state, time } = item;
  const KindIcon = KIND_ICONS[kind];
  const title = activityTraceTitle(item);
  return (
    <li data-state={state}>
      <StateMarker state={state} />
      <div className="grow trace-text">
        <span className="trace-title">
          <KindIcon className={`i i-s state-${state}`} aria-hidden="true" />
          <span className="cut" title={title}>
            {title}
          </span>
        </span>
        <small>
          <span className="grow cut">{activityTraceMeta(item)}</span>
          {time !== undefined && <time>{formatTimeOfDay(time)}</time>}
        </small>
      </div>
    </li>
  );
}

function StateMarker({ state }: Pick<ActivityTraceItem, "state">) {
  if (state === "running") return <BrandMark size={14} busy />;
  if (state === "completed") return <Check className="i i-s state-completed" aria-hidden="true" />;
  if (state === "pending") return <span className="trace-dot" aria-hidden="true" />;
  return <CircleX className={`i i-s state-${state}`} aria-hidden="true" />;
}

function formatTimeOfDay(time: number): string {
  // The engine may send a time that is no valid date.
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "";
  return date.toLocaleTimeString(getLocale(), {
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
    hourCycle: "h23",
  });
}
