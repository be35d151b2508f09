import type { SessionInfo } from "@ostrel/protocol/engine";
import { memo } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { splitForkTitle } from "../../session/actions/capabilityClient";
import {
  displayedLifecycle,
  type SessionLifecycleState,
  type SessionWorkPhase,
  taskLifecycleLabelKey,
} from "../../session/lifecycle/state";
import { useRowTitle } from "../../session/titles/useListedTitle";
import { queuedEntryLabelKey } from "../../state/sendQueue";
import type { SendQueueEntry } from "../../state/sendQueueDocument";
import { Row } from "../../ui/List";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { leadToComposer } from "../leadToComposer";
import { LastUsed } from "./LastUsed";
import { SessionActionsMenu } from "./SessionActionsMenu";
import "./SessionItem.css";

/** "idle": nothing goes on, and how the last turn ended isn't known here. "unknown": not even that is known. */
export type ListedLifecycle = SessionLifecycleState | "idle" | "unknown";

/** What can be done with a row. Keep the object the same: then a row is drawn only when it shows something new. */
export interface SessionItemActions {
  readonly select: (session: SessionInfo) => void;
  readonly rename: (session: SessionInfo, returnFocus: HTMLElement) => void;
  readonly openWindow?: ((session: SessionInfo) => void) | undefined;
  readonly fork?: ((session: SessionInfo) => void) | undefined;
  readonly remove?: ((session: SessionInfo) => void) | undefined;
  /** Told when the menu of a row opens or closes. */
  readonly menuChange?: (isOpen: boolean) => void;
}

export interface SessionItemProps {
  readonly session: SessionInfo;
  readonly actions: SessionItemActions;
  readonly lifecycle: ListedLifecycle;
  readonly unreadCompletion?: boolean;
  /** Shown in place of an outcome that has been read. */
  readonly readFallback?: SessionWorkPhase;
  readonly active?: boolean;
  readonly deleting?: boolean;
  /** The first prompt that waits for the conversation. */
  readonly queueItem?: SendQueueEntry | undefined;
  /** Told where rows of several projects stand together. */
  readonly projectName?: string;
  /** The row stands below its project's name already. */
  readonly isInProject?: boolean;
  readonly usedAt?: number;
  /** That time in a few letters. */
  readonly age?: string | undefined;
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
};

/** The state as a list shows it: once an outcome has been read, work in the background is shown instead. */
export function listedState(lifecycle: ListedLifecycle, unread: boolean, fallback?: SessionWorkPhase): DisplayedState {
  return lifecycle === "idle" || lifecycle === "unknown" ? lifecycle : displayedLifecycle(lifecycle, unread, fallback);
}

export function sessionMark(state: DisplayedState, unread = false): MarkState {
  return state === "new" && unread ? "done" : (MARKS[state] ?? "idle");
}

function statusText(state: DisplayedState, queueItem: SendQueueEntry | undefined): string {
  if (state === "unknown") return translate("overview.unknown");
  return translate(queuedEntryLabelKey(state, queueItem) ?? taskLifecycleLabelKey(state));
}

/** A conversation in a list. */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, actions, projectName, usedAt, age, deleting = false, unreadCompletion = false } = props;
  const { rename, openWindow, fork, remove, menuChange } = actions;
  useLocale();
  const title = useRowTitle(session);
  const { name, number } = splitForkTitle(title);
  const directory = projectName === undefined ? undefined : session.directory;
  const state = listedState(props.lifecycle, unreadCompletion, props.readFallback);
  const status = deleting ? translate("session.deleting") : statusText(state, props.queueItem);
  const news = unreadCompletion ? translate("session.unreadCompletion") : undefined;
  const describe = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(" · ");
  return (
    <div className="session-row" data-deleting={deleting || undefined}>
      <Row
        kind="sitem"
        className={unreadCompletion ? "unread" : undefined}
        data-testid="session-item"
        data-session-id={session.id}
        data-state={state}
        current={props.active}
        disabled={deleting}
        aria-busy={deleting || undefined}
        title={describe(title, directory, status)}
        aria-label={describe(title, projectName, directory, status, news)}
        onClick={({ detail }) => {
          // After Enter (`detail` is 0) the focus stays in the list, unless this conversation is already on show.
          if (detail > 0 || props.active) leadToComposer(props.active === true);
          actions.select(session);
        }}
      >
        <StateMark state={sessionMark(state, unreadCompletion)} title={status} />
        <span className="sitem-name" dir="auto">
          <span className="sitem-t cut" title={title}>
            <span className="sitem-title-text">{name}</span>
          </span>
          {number}
        </span>
        {projectName !== undefined && !props.isInProject && (
          <span className="origin cut" title={directory}>
            {projectName}
          </span>
        )}
        {usedAt !== undefined && age && <LastUsed time={usedAt} age={age} />}
      </Row>
      <SessionActionsMenu
        label={title}
        disabled={deleting}
        onRename={(returnFocus) => rename(session, returnFocus)}
        onOpenInNewWindow={openWindow && (() => openWindow(session))}
        onFork={fork && (() => fork(session))}
        onDelete={remove && (() => remove(session))}
        onOpenChange={menuChange}
      />
    </div>
  );
});
