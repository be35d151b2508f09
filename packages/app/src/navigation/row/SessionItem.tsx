import type { SessionInfo } from "@ostrel/protocol/engine";
import { memo } from "react";
import { getLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import {
  displayedLifecycle,
  type SessionLifecycleState,
  type SessionWorkPhase,
  taskLifecycleLabelKey,
} from "../../session/lifecycle/state";
import { queuedEntryLabelKey } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { Row } from "../../ui/List";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { SessionActionsMenu } from "./SessionActionsMenu";
import "./SessionItem.css";

export type ListedLifecycle = SessionLifecycleState | "unknown";

export interface SessionItemProps {
  readonly session: Pick<SessionInfo, "id" | "title">;
  readonly lifecycle: ListedLifecycle;
  readonly unreadCompletion?: boolean;
  /** Shown in place of an outcome that has been read. */
  readonly readFallback?: SessionWorkPhase;
  readonly active?: boolean;
  readonly deleting?: boolean;
  /** The first prompt that waits for the conversation. */
  readonly queueItem?: SendQueueEntry | undefined;
  readonly projectOrigin?: { readonly name: string; readonly directory: string };
  /** The row stands below its project's name already. */
  readonly hideProjectOrigin?: boolean;
  readonly recentPresentation?: { readonly time: string | undefined; readonly timestamp: number };
  readonly onSelect: () => void;
  readonly onRename: (returnFocus: HTMLElement) => void;
  readonly onOpenInNewWindow?: (() => void) | undefined;
  readonly onFork?: (() => void) | undefined;
  readonly onDelete?: (() => void) | undefined;
}

type DisplayedState = SessionLifecycleState | SessionWorkPhase | "unknown";

const MARKS: Readonly<Partial<Record<DisplayedState, MarkState>>> = {
  working: "running",
  delegated: "running",
  summarizing: "running",
  "waiting-permission": "waiting",
  "waiting-question": "asking",
  paused: "paused",
  queued: "queued",
  error: "error",
  done: "done",
  unknown: "unknown",
};

/** The state as a list shows it: an outcome that has been read gives way to what goes on beside it. */
export function listedState(lifecycle: ListedLifecycle, unread: boolean, fallback?: SessionWorkPhase): DisplayedState {
  return lifecycle === "unknown" ? lifecycle : displayedLifecycle(lifecycle, unread, fallback);
}

function sessionMark(state: DisplayedState, unread: boolean): MarkState {
  return state === "new" && unread ? "done" : (MARKS[state] ?? "idle");
}

function statusText(state: DisplayedState, queueItem: SendQueueEntry | undefined): string {
  if (state === "unknown") return translate("overview.unknown");
  return translate(queuedEntryLabelKey(state, queueItem) ?? taskLifecycleLabelKey(state));
}

export function formatFullTime(time: number): string {
  return new Date(time).toLocaleString(getLocale());
}

/** A conversation in a list. */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, projectOrigin: origin, recentPresentation: recent, deleting = false } = props;
  const { unreadCompletion = false, active = false, hideProjectOrigin = false } = props;
  useLocale();
  const title = session.title || session.id;
  const state = listedState(props.lifecycle, unreadCompletion, props.readFallback);
  const status = deleting ? translate("session.deleting") : statusText(state, props.queueItem);
  const describe = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(" · ");
  return (
    <div className="session-row" data-deleting={deleting || undefined}>
      <Row
        kind="sitem"
        className={unreadCompletion ? "unread" : undefined}
        data-testid="session-item"
        data-session-id={session.id}
        data-state={state}
        current={active}
        disabled={deleting}
        aria-busy={deleting || undefined}
        title={describe(title, origin?.directory, status)}
        onClick={props.onSelect}
      >
        <StateMark state={sessionMark(state, unreadCompletion)} title={status} />
        <span className="sitem-t cut" title={title}>
          <span className="sitem-title-text">{title}</span>
        </span>
        {origin && !hideProjectOrigin && (
          <span className="origin cut" title={origin.directory}>
            {origin.name}
          </span>
        )}
        {recent?.time && (
          <time dateTime={new Date(recent.timestamp).toISOString()} title={formatFullTime(recent.timestamp)}>
            {recent.time}
          </time>
        )}
        <span className="sr">{status}</span>
        {unreadCompletion && <span className="sr">{translate("session.unreadCompletion")}</span>}
      </Row>
      <SessionActionsMenu
        label={title}
        disabled={deleting}
        onRename={props.onRename}
        onOpenInNewWindow={props.onOpenInNewWindow}
        onFork={props.onFork}
        onDelete={deleting ? undefined : props.onDelete}
      />
    </div>
  );
});
