import type { SessionInfo } from "@ostrel/protocol/engine";
import { useMemo, useState } from "react";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRecords, useRuntime, useRuntimeSelector, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import type { EngineInstance, EngineState } from "../../runtime/store/engineStore";
import { useUnreadSessionKeys } from "../../session/lifecycle/attention";
import { isHistoryUnknown } from "../../session/lifecycle/latestTurn";
import { deriveSessionState, type SessionWorkPhase, sessionWorkPhase } from "../../session/lifecycle/state";
import { getSessionWorkSnapshot, useSessionWorkVersion } from "../../session/lifecycle/work";
import { rootSessionListSignature } from "../../session/lists/activity";
import type { SessionFilter } from "../../session/lists/catalogue";
import { findSession, getSessionIndex } from "../../session/lists/metadataIndex";
import { createSessionSearchIndex } from "../../session/lists/search";
import { useSendQueueSnapshot } from "../../state/sendQueue";
import { Button } from "../../ui/Button";
import { useLocalCalendarDay } from "../../ui/hooks";
import { storedSessionKey } from "../../util/ids";
import { perOwner } from "../../util/store";
import { type ListedLifecycle, SessionItem, type SessionItemActions } from "../row/SessionItem";
import { FailureLine, SessionLine } from "./SessionLine";
import { useDeletingKeys } from "./useDeletingKeys";
import { useListFailure } from "./useListFailure";

const PAGE_SIZE = 40;

const LIVE_STATES: ReadonlySet<ListedLifecycle> = new Set([
  "creating",
  "working",
  "delegated",
  "summarizing",
  "syncing",
  "waiting-permission",
  "waiting-question",
  "queued",
  "paused",
  "error",
]);

export interface WorkspaceSessionListProps {
  readonly directory: string;
  readonly activeSessionId: string | undefined;
  readonly filters: SessionFilter;
  readonly creatingSession: boolean;
  readonly onSelectSession: ((sessionID: string) => void) | undefined;
  readonly onCreateSession: (() => void) | undefined;
  readonly onRenameSession: ((session: SessionInfo, returnFocus: HTMLElement | null) => void) | undefined;
  readonly onOpenSessionWindow: ((session: SessionInfo) => void) | undefined;
  readonly onForkSession: ((session: SessionInfo) => void) | undefined;
  readonly onDeleteSession: ((session: SessionInfo) => Promise<void>) | undefined;
}

const searchIndexOf = perOwner((_instance: EngineInstance) => createSessionSearchIndex());

interface ListedState {
  readonly lifecycle: ListedLifecycle;
  readonly phase: SessionWorkPhase;
}

function readState(runtime: EngineRuntime, directory: string, sessionID: string): ListedState {
  const instance = runtime.store.get().instances[directory];
  const work = getSessionWorkSnapshot(runtime, directory, sessionID);
  const context = { instance, session: findSession(instance, sessionID), directory, ...work };
  const derived = deriveSessionState(context);
  // Without its messages an old conversation looks like a new one.
  const isOld = derived.lifecycle === "new" && isHistoryUnknown(instance, sessionID);
  return { lifecycle: isOld ? "idle" : derived.lifecycle, phase: sessionWorkPhase(context, derived) };
}

/** The conversations of one workspace that the filter lets through, with their states. */
function useWorkspaceSessions(directory: string, filters: SessionFilter) {
  const runtime = useRuntime();
  const workVersion = useSessionWorkVersion(runtime);
  const today = useLocalCalendarDay(filters.date !== "all");
  const signature = useRuntimeSelector(
    ({ instances }) => {
      const instance = instances[directory];
      const index = getSessionIndex(instance);
      // The times of last use change without the index.
      return instance ? `${index?.revision}:${rootSessionListSignature(instance.sessions, directory)}` : "";
    },
    [directory],
  );
  const sessions = useRecords(
    signature,
    ({ instances }) => {
      const instance = instances[directory];
      if (!instance) return [];
      const index = searchIndexOf(instance);
      index.update([{ directory, sessions: instance.sessions }]);
      const { rows } = index.query("", filters, Number.POSITIVE_INFINITY, today || undefined);
      return rows.map(({ session }) => session);
    },
    [directory, filters, today],
  );
  // Work outside the messages moves without the store: a new version reads the states again.
  const readStates = useMemo(() => {
    let known: { readonly lifecycle: number | undefined; readonly states: readonly ListedState[] } | undefined;
    return ({ instances }: EngineState) => {
      const lifecycle = getSessionIndex(instances[directory])?.lifecycle;
      if (!known || known.lifecycle !== lifecycle) {
        known = { lifecycle, states: sessions.map(({ id }) => readState(runtime, directory, id)) };
      }
      return known.states;
    };
  }, [sessions, runtime, directory, workVersion]);
  const states = useStableRuntimeSelector(readStates);
  return useMemo(
    () =>
      sessions.map((session, index) => ({
        session,
        state: states?.[index] ?? ({ lifecycle: "new", phase: "idle" } satisfies ListedState),
      })),
    [sessions, states],
  );
}

/** The conversations of the workspace that the window shows. */
export function WorkspaceSessionList(props: WorkspaceSessionListProps) {
  const { directory, filters, activeSessionId } = props;
  const { onSelectSession, onRenameSession, onOpenSessionWindow, onForkSession, onDeleteSession } = props;
  const runtime = useRuntime();
  const rows = useWorkspaceSessions(directory, filters);
  const unread = useUnreadSessionKeys();
  const queue = useSendQueueSnapshot();
  const failure = useListFailure();
  const loading = useRuntimeSelector(
    ({ instances }) => {
      const instance = instances[directory];
      if (instance?.hydrationError) return "error";
      return instance?.hydration === "ready" ? "ready" : "loading";
    },
    [directory],
  );
  const deleting = useDeletingKeys();

  const [pages, setPages] = useState(1);
  const shown = JSON.stringify([directory, filters]);
  const [lastShown, setLastShown] = useState(shown);
  if (lastShown !== shown) {
    setLastShown(shown);
    setPages(1);
  }
  const isUnread = (id: string) => unread.has(storedSessionKey(directory, id));
  const visible = rows.filter(
    ({ session: { id }, state }, index) =>
      index < pages * PAGE_SIZE || id === activeSessionId || isUnread(id) || LIVE_STATES.has(state.lifecycle),
  );
  const hidden = rows.length - visible.length;
  const { remove } = failure;
  const actions = useMemo(
    (): SessionItemActions => ({
      select: ({ id }) => onSelectSession?.(id),
      rename: (session, returnFocus) => onRenameSession?.(session, returnFocus),
      openWindow: onOpenSessionWindow,
      fork: onForkSession,
      remove: onDeleteSession && ((session) => void remove(session, () => onDeleteSession(session))),
    }),
    [onSelectSession, onRenameSession, onOpenSessionWindow, onForkSession, onDeleteSession, remove],
  );

  return (
    <>
      {loading === "error" && (
        <SessionLine alert>
          {translate("session.loadFailed")}{" "}
          <Button
            size="s"
            tone="quiet"
            onClick={() => {
              // The store keeps the failure, and this line shows it.
              runtime.actions.hydrateInstance(directory).catch(() => {});
            }}
          >
            {translate("session.loadRetry")}
          </Button>
        </SessionLine>
      )}
      {loading === "loading" && <SessionLine>{translate("session.loading")}</SessionLine>}
      {visible.map(({ session, state }) => (
        <SessionItem
          key={session.id}
          session={session}
          actions={actions}
          lifecycle={state.lifecycle}
          readFallback={state.phase}
          unreadCompletion={isUnread(session.id)}
          active={session.id === activeSessionId}
          deleting={deleting.has(storedSessionKey(directory, session.id))}
          queueItem={queue.find((entry) => entry.directory === directory && entry.sessionID === session.id)}
        />
      ))}
      {hidden > 0 && (
        <button type="button" className="group-head more desktop-no-drag" onClick={() => setPages(pages + 1)}>
          {translate("session.showMore", { n: hidden })}
        </button>
      )}
      {rows.length === 0 && loading === "ready" && (
        <NoSessions directory={directory} disabled={props.creatingSession} onCreate={props.onCreateSession} />
      )}
      <FailureLine>{failure.text}</FailureLine>
    </>
  );
}

interface NoSessionsProps {
  readonly directory: string;
  readonly disabled: boolean;
  readonly onCreate: (() => void) | undefined;
}

function NoSessions({ directory, disabled, onCreate }: NoSessionsProps) {
  const isFiltered = useRuntimeSelector(
    ({ instances }) =>
      (instances[directory]?.sessions ?? []).some((session) => !session.parentID && session.directory === directory),
    [directory],
  );
  if (isFiltered) return <SessionLine>{translate("session.filterEmpty")}</SessionLine>;
  return (
    <button type="button" className="session-empty desktop-no-drag" disabled={disabled} onClick={onCreate}>
      <strong>{translate("session.emptyTitle")}</strong>
      <span>{translate("session.emptyHint")}</span>
    </button>
  );
}
