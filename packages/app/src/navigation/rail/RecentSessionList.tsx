import type { SessionInfo } from "@ostrel/protocol/engine";
import { ChevronRight } from "lucide-react";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRuntime } from "../../runtime/provider/hooks";
import { useUnreadSessionKeys } from "../../session/lifecycle/attention";
import { taskLifecycleLabelKey } from "../../session/lifecycle/state";
import {
  getSessionCatalogLoader,
  type SessionCatalogSnapshot,
  type SessionFilter,
} from "../../session/lists/catalogue";
import { projectName } from "../../state/workspaces";
import { Button } from "../../ui/Button";
import { useLocalCalendarDay } from "../../ui/hooks";
import { Skeleton } from "../../ui/Progress";
import { type MarkState, StateMark } from "../../ui/StateMark";
import { useKeyed, useSameWhileEqual } from "../../ui/useKeyed";
import { useMinuteClock } from "../row/clocks";
import { LastUsed } from "../row/LastUsed";
import { formatRailRelativeTime } from "../row/relativeTime";
import { listedState, SessionItem, type SessionItemActions } from "../row/SessionItem";
import { listMemoryOf } from "./listPlace";
import {
  groupRecentSessions,
  orderRecentSection,
  type RecentProjectGroup,
  type RecentSessionRow,
  recentRowKey,
} from "./recentRows";
import {
  type RecentGroupView,
  readRecentSessionGroups,
  readRecentSessionOrder,
  withGroupView,
  writeRecentSessionGroups,
  writeRecentSessionOrder,
} from "./records";
import { FailureLine, SessionLine } from "./SessionLine";
import { useDeletingKeys } from "./useDeletingKeys";
import { useListFailure } from "./useListFailure";
import { useRecentRows } from "./useRecentRows";

const PREVIEW_ROWS = 3;
const PROJECTS_PAGE = 5;

export interface RecentSessionActions {
  readonly rename: (directory: string, session: SessionInfo, returnFocus: HTMLElement | null) => void;
  readonly remove: (directory: string, session: SessionInfo) => Promise<void>;
  readonly openWindow?: ((directory: string, session: SessionInfo) => void) | undefined;
  readonly fork?: ((directory: string, session: SessionInfo) => void) | undefined;
}

export interface RecentSessionListProps {
  readonly catalog: SessionCatalogSnapshot;
  readonly directory: string;
  readonly activeSessionId: string | undefined;
  readonly filters: SessionFilter;
  readonly actions: RecentSessionActions | undefined;
  /** True when the conversation has opened. */
  readonly onSelect: ((directory: string, sessionID: string) => Promise<boolean>) | undefined;
}

/**
 * From the first menu of a row until the user goes elsewhere, projects keep their places, and the section above them its
 * height: who deletes several conversations at the same place of the screen would meet those of another project.
 */
function useHeldPlaces(isMenuOpen: boolean) {
  const sectionRef = useRef<HTMLElement>(null);
  const [heldHeight, setHeldHeight] = useState<number>();
  const isWaiting = heldHeight !== undefined && !isMenuOpen;
  useEffect(() => {
    if (!isWaiting) return;
    const listeners = new AbortController();
    const release = ({ target }: Event) => {
      if (!(target instanceof Element && target.closest(".project-rail"))) setHeldHeight(undefined);
    };
    for (const type of ["pointermove", "keydown"]) window.addEventListener(type, release, listeners);
    return () => listeners.abort();
  }, [isWaiting]);
  const hold = useCallback(() => setHeldHeight(sectionRef.current?.getBoundingClientRect().height ?? 0), []);
  return { sectionRef, heldHeight, hold };
}

/** What goes on in all projects: first what runs or was used last, then each project by itself. */
export function RecentSessionList(props: RecentSessionListProps) {
  const { catalog, filters, actions, onSelect } = props;
  const runtime = useRuntime();
  const { rows: latestRows, isSettled } = useRecentRows(catalog);
  const [isMenuOpen, setMenuOpen] = useState(false);
  // A row that leaves the list would take its open menu along: until that closes, all rows stay.
  const rows = useKeyed([isMenuOpen || latestRows], () => latestRows);
  const unread = useUnreadSessionKeys();
  const clock = useMinuteClock();
  const today = useLocalCalendarDay(filters.date !== "all");
  const [order, setOrder] = useState(() => readRecentSessionOrder());
  const [views, setViews] = useState(() => readRecentSessionGroups());
  const memory = listMemoryOf(runtime);
  const [pages, setPages] = useState(memory.projectPages);
  const failure = useListFailure();
  const deleting = useDeletingKeys();

  const latestSection = useMemo(
    // The clock may be a minute old, and what was used since would lie in the future.
    () => orderRecentSection(rows, order, Math.max(clock, Date.now())),
    [rows, order, clock],
  );
  const latestGroups = useMemo(
    () => groupRecentSessions(rows, catalog.directories, filters, today),
    [rows, catalog.directories, filters, today],
  );
  const { sectionRef, heldHeight, hold } = useHeldPlaces(isMenuOpen);
  const isHeld = heldHeight !== undefined;
  // A row that came in would move the projects down.
  const shownKeys = useKeyed([isHeld || latestSection], () => latestSection.map(recentRowKey));
  const section = latestSection.filter((row) => shownKeys.includes(recentRowKey(row)));
  const places = useKeyed([isHeld || latestGroups], () => latestGroups.map((each) => each.directory));
  const groups = latestGroups.toSorted((a, b) => places.indexOf(a.directory) - places.indexOf(b.directory));
  const sectionKeys = useSameWhileEqual(section.map(recentRowKey));
  useEffect(() => {
    if (!isSettled) return;
    writeRecentSessionOrder(sectionKeys);
    setOrder(sectionKeys);
  }, [isSettled, sectionKeys]);

  const { open, remove } = failure;
  const rowActions = useMemo((): SessionItemActions => {
    const { openWindow, fork } = actions ?? {};
    return {
      select: ({ directory, id }) => void open(() => onSelect?.(directory, id)),
      rename: (session, returnFocus) => actions?.rename(session.directory, session, returnFocus),
      openWindow: openWindow && ((session) => openWindow(session.directory, session)),
      fork: fork && ((session) => fork(session.directory, session)),
      remove: actions && ((session) => void remove(session, () => actions.remove(session.directory, session))),
      menuChange(isOpen) {
        setMenuOpen(isOpen);
        hold();
      },
    };
  }, [actions, onSelect, open, remove, hold]);
  const toggle = (directory: string, flag: keyof RecentGroupView) => {
    const change = { [flag]: !views.get(directory)?.[flag] };
    setViews(withGroupView(views, directory, change));
    // Another window may have closed other groups since.
    writeRecentSessionGroups(withGroupView(readRecentSessionGroups(), directory, change));
  };

  const showMoreProjects = () => {
    memory.projectPages = pages + 1;
    setPages(pages + 1);
  };

  const isCurrent = ({ directory, session }: RecentSessionRow) =>
    directory === props.directory && session.id === props.activeSessionId;
  /** However old it is, the conversation on show stands in one of the lists. */
  const isPinned = (row: RecentSessionRow) => isCurrent(row) && !section.includes(row);

  const renderRow = (row: RecentSessionRow, isInGroup: boolean) => {
    const { session, projectName, interactionTime } = row;
    const usedAt = interactionTime ?? session.time.created;
    return (
      <SessionItem
        key={recentRowKey(row)}
        session={session}
        actions={rowActions}
        lifecycle={row.status}
        readFallback="idle"
        unreadCompletion={unread.has(recentRowKey(row))}
        active={isCurrent(row)}
        deleting={deleting.has(recentRowKey(row))}
        projectName={projectName}
        isInProject={isInGroup}
        usedAt={usedAt}
        age={formatRailRelativeTime(usedAt, clock)}
      />
    );
  };

  const { loading, loaded, directories, awaited, errors } = catalog;
  const retry = () => void getSessionCatalogLoader(runtime).ensureLoaded(errors, true);
  const shownGroups = groups.filter((group, index) => index < pages * PROJECTS_PAGE || group.rows.some(isPinned));
  const hidden = groups.length - shownGroups.length;
  // Without a filter each project says for itself that it has no conversations.
  const isEmpty =
    section.length === 0 &&
    groups.every((group) => group.rows.length === 0) &&
    (groups.length === 0 || filters.date !== "all");
  return (
    <>
      {loading && rows.length === 0 && (
        <SessionLine>{translate("session.searchLoading", { loaded, total: directories.length })}</SessionLine>
      )}
      {errors.length > 0 && (
        <SessionLine>
          {translate("session.searchErrors", { n: errors.length })}{" "}
          <Button size="s" tone="quiet" onClick={retry}>
            {translate("session.retry")}
          </Button>
        </SessionLine>
      )}
      {(section.length > 0 || Boolean(heldHeight)) && (
        <section
          ref={sectionRef}
          className="recent-section"
          style={{ minHeight: heldHeight }}
          aria-label={translate("sessions.recentHeading")}
          data-testid="recent-section"
        >
          <h3 className="group-head">{translate("sessions.recentHeading")}</h3>
          {section.map((row) => renderRow(row, false))}
        </section>
      )}
      {shownGroups.map((group) => (
        <ProjectGroup
          key={group.directory}
          group={group}
          view={views.get(group.directory)}
          unread={unread}
          clock={clock}
          awaited={awaited.includes(group.directory)}
          failed={errors.includes(group.directory)}
          shownAbove={section.some((row) => row.directory === group.directory)}
          holdsCurrent={group.allRows.some(isCurrent)}
          isPinned={isPinned}
          onToggle={(flag) => toggle(group.directory, flag)}
          renderRow={(row) => renderRow(row, true)}
        />
      ))}
      {hidden > 0 && (
        <button type="button" className="group-head more" onClick={showMoreProjects}>
          {translate("sessions.remainingProjects", { n: hidden })}
        </button>
      )}
      {!loading && isEmpty && <SessionLine>{translate("session.searchLoadedEmpty")}</SessionLine>}
      <FailureLine>{failure.text}</FailureLine>
    </>
  );
}

interface GroupMarker {
  readonly rank: number;
  readonly mark: MarkState;
  readonly label: string;
}

/** What is most urgent in a closed group; the first row wins a tie. */
function groupMarker(rows: readonly RecentSessionRow[], unread: ReadonlySet<string>): GroupMarker | undefined {
  const markers = rows.flatMap((row): GroupMarker[] => {
    const isUnread = unread.has(recentRowKey(row));
    const state = listedState(row.status, isUnread, "idle");
    if (state === "error") return [{ rank: 3, mark: "error", label: translate(taskLifecycleLabelKey(state)) }];
    if (state === "waiting-permission" || state === "waiting-question") {
      const mark = state === "waiting-permission" ? "waiting" : "asking";
      return [{ rank: 2, mark, label: translate(taskLifecycleLabelKey(state)) }];
    }
    const isDone = isUnread && (state === "done" || state === "new");
    return isDone ? [{ rank: 1, mark: "done", label: translate("session.unreadCompletion") }] : [];
  });
  return markers.toSorted((a, b) => b.rank - a.rank)[0];
}

interface ProjectGroupProps {
  readonly group: RecentProjectGroup;
  readonly view: RecentGroupView | undefined;
  readonly unread: ReadonlySet<string>;
  readonly clock: number;
  /** The list of the project's conversations is being read. */
  readonly awaited: boolean;
  readonly failed: boolean;
  readonly shownAbove: boolean;
  readonly holdsCurrent: boolean;
  /** Whether a row is shown beside the newest ones. */
  readonly isPinned: (row: RecentSessionRow) => boolean;
  readonly onToggle: (flag: keyof RecentGroupView) => void;
  readonly renderRow: (row: RecentSessionRow) => React.ReactNode;
}

function ProjectGroup(props: ProjectGroupProps) {
  const { group, view, clock, onToggle, renderRow } = props;
  const { directory, rows, allRows } = group;
  const isCollapsed = view?.collapsed ?? false;
  const showsAll = view?.showMore ?? false;
  const preview = rows.filter((row, index) => index < PREVIEW_ROWS || props.isPinned(row));
  const marker = isCollapsed ? groupMarker(allRows, props.unread) : undefined;
  const lastUsed = Math.max(0, ...allRows.map(({ interactionTime = 0 }) => interactionTime));
  const age = isCollapsed ? formatRailRelativeTime(lastUsed, clock) : undefined;
  return (
    <section className="project-group" data-testid="recent-project" data-dir={directory}>
      <button
        type="button"
        className="group-head"
        title={directory}
        aria-expanded={!isCollapsed}
        onClick={() => onToggle("collapsed")}
      >
        <ChevronRight className="i i-s chev" />
        <span className="name cut grow">{projectName(directory)}</span>
        {marker && <StateMark state={marker.mark} label={marker.label} title={marker.label} />}
        {age && <LastUsed time={lastUsed} age={age} />}
        {isCollapsed && props.holdsCurrent && <span className="sr">{translate("sessions.containsCurrent")}</span>}
      </button>
      <div className="group-rows" data-collapsed={isCollapsed} inert={isCollapsed} aria-hidden={isCollapsed}>
        <div>
          {(showsAll ? rows : preview).map(renderRow)}
          {rows.length > preview.length && (
            <button type="button" className="group-head more" onClick={() => onToggle("showMore")}>
              {showsAll
                ? translate("sessions.fewerRows")
                : translate("sessions.remainingRows", { n: rows.length - preview.length })}
            </button>
          )}
          {rows.length === 0 && props.awaited && (
            <div className="group-skeleton" aria-busy="true">
              <Skeleton />
            </div>
          )}
          {rows.length === 0 && !props.awaited && !props.failed && (
            <p className="group-empty">{translate(props.shownAbove ? "sessions.shownAbove" : "sessions.noOther")}</p>
          )}
        </div>
      </div>
    </section>
  );
}
