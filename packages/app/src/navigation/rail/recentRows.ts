import type { SessionInfo } from "@ostrel/protocol/engine";
import type { CatalogRow, SessionCatalogSnapshot, SessionFilter } from "../../session/lists/catalogue";
import type { RecentSessionUsage } from "../../session/lists/recentUsage";
import { sessionFilterStartTime } from "../../session/lists/search";
import { storedSessionKey } from "../../util/ids";
import type { ListedLifecycle } from "../row/SessionItem";

/** The conversations of all projects, as the sidebar lists them. */

const SECTION_LIMIT = 5;
const SECTION_WINDOW_MS = 24 * 60 * 60 * 1000;

/** What the lists can't tell by themselves. */
export interface RecentRowFacts {
  readonly status: ListedLifecycle;
  readonly running: boolean;
  /** The user's last request. */
  readonly userTime?: number | undefined;
  readonly responseTime?: number | undefined;
  /** When the conversation, or one below it, went from busy to idle. */
  readonly settledAt?: number | undefined;
}

export interface RecentSessionRow extends RecentRowFacts {
  readonly directory: string;
  readonly projectName: string;
  readonly session: SessionInfo;
  /** The later of request and answer. */
  readonly interactionTime: number | undefined;
  readonly attention: boolean;
}

const ATTENTION: ReadonlySet<ListedLifecycle> = new Set([
  "waiting-permission",
  "waiting-question",
  "waiting-result",
  "queued",
  "paused",
]);

const latest = (...times: readonly (number | undefined)[]): number | undefined => {
  const known = times.filter((time) => time !== undefined);
  return known.length > 0 ? Math.max(...known) : undefined;
};

/** The catalogue's rows that have a row of their own here. */
export function listableRows(rows: SessionCatalogSnapshot["rows"]): readonly CatalogRow[] {
  return rows.filter(
    ({ session, directory }) =>
      !session.parentID && session.directory === directory && session.time.archived === undefined,
  );
}

export function buildRecentSessionRows(
  rows: readonly CatalogRow[],
  factsOf: (row: CatalogRow) => RecentRowFacts,
): readonly RecentSessionRow[] {
  return rows.map((row) => {
    const facts = factsOf(row);
    const usedAt = latest(facts.userTime, facts.responseTime);
    return {
      ...facts,
      directory: row.directory,
      projectName: row.projectName,
      session: row.session,
      // What a copy has brought along is older than the copy.
      interactionTime: usedAt && Math.max(usedAt, row.session.time.created),
      attention: ATTENTION.has(facts.status),
    };
  });
}

/** Times that earlier starts have written down, for workspaces whose messages aren't here. */
export function storedTimes(usage: RecentSessionUsage | undefined): Pick<RecentRowFacts, "userTime" | "responseTime"> {
  return {
    userTime: latest(...(usage?.requests ?? []).map(([, created]) => created)),
    responseTime: latest(...(usage?.responses ?? []).map(([, , completed]) => completed)),
  };
}

export const recentRowKey = ({ directory, session }: Pick<RecentSessionRow, "directory" | "session">): string =>
  storedSessionKey(directory, session.id);

const createdTime = ({ session }: RecentSessionRow) => session.time.created;
const rowUsageTime = (row: RecentSessionRow) => row.interactionTime ?? createdTime(row);
const rowRecency = ({ interactionTime = 0, settledAt = 0 }: RecentSessionRow) => Math.max(interactionTime, settledAt);

function compareRecentRows(a: RecentSessionRow, b: RecentSessionRow): number {
  return (
    rowUsageTime(b) - rowUsageTime(a) ||
    createdTime(b) - createdTime(a) ||
    recentRowKey(a).localeCompare(recentRowKey(b))
  );
}

/**
 * What runs, what needs the user, and the last few that he used. Rows keep the place that they had; new ones come in at
 * the top. Older ones only fill up what is free: else one of them would come and go with each turn that runs above.
 */
export function orderRecentSection(
  rows: readonly RecentSessionRow[],
  order: readonly string[],
  now: number,
): readonly RecentSessionRow[] {
  const placed = new Set(order);
  // After a start the states aren't known for a while: until then each row stays where it was.
  const isPinned = (row: RecentSessionRow) =>
    row.running || row.attention || (row.status === "unknown" && placed.has(recentRowKey(row)));
  const isRecent = (row: RecentSessionRow) => {
    const recency = rowRecency(row);
    return Number.isFinite(recency) && recency > 0 && recency <= now && now - recency < SECTION_WINDOW_MS;
  };
  const recent = rows
    .filter((row) => !isPinned(row) && isRecent(row))
    .sort((a, b) => rowRecency(b) - rowRecency(a) || compareRecentRows(a, b))
    .slice(0, SECTION_LIMIT);
  const section = new Map([...recent, ...rows.filter(isPinned)].map((row) => [recentRowKey(row), row]));
  const kept = order.flatMap((key) => section.get(key) ?? []);
  const added = [...section.values()].filter((row) => !kept.includes(row)).sort(compareRecentRows);
  const oldest = kept.length > 0 ? Math.min(...kept.filter((row) => !isPinned(row)).map(rowRecency)) : 0;
  const isOlder = (row: RecentSessionRow) => !isPinned(row) && rowRecency(row) < oldest;
  const shown = [...added.filter((row) => !isOlder(row)), ...kept];
  return [...shown, ...added.filter(isOlder).slice(0, Math.max(0, SECTION_LIMIT - shown.length))];
}

export interface RecentProjectGroup {
  readonly directory: string;
  /** Inside the filter's days, in the filter's order. */
  readonly rows: readonly RecentSessionRow[];
  readonly allRows: readonly RecentSessionRow[];
  /** -1 without a row, as is the next one. */
  readonly latestUsage: number;
  readonly latestCreated: number;
}

/** One group for each project, the last used first; projects without a row stand at the end. */
export function groupRecentSessions(
  rows: readonly RecentSessionRow[],
  directories: readonly string[],
  filter: SessionFilter,
  today: number,
): readonly RecentProjectGroup[] {
  const start = sessionFilterStartTime(filter.date, today);
  const byID = (a: RecentSessionRow, b: RecentSessionRow) => a.session.id.localeCompare(b.session.id);
  const sorted = [...rows].sort(
    (a, b) => rowUsageTime(b) - rowUsageTime(a) || createdTime(b) - createdTime(a) || byID(a, b),
  );
  const arrange = (shown: readonly RecentSessionRow[]) => {
    if (filter.sort === "activity") return filter.direction === "asc" ? shown.toReversed() : shown;
    const direction = filter.direction === "asc" ? 1 : -1;
    return shown.toSorted((a, b) => direction * (createdTime(a) - createdTime(b)) || byID(a, b));
  };
  const groups = directories.map((directory) => {
    const allRows = sorted.filter((row) => row.directory === directory);
    return {
      directory,
      allRows,
      rows: arrange(allRows.filter((row) => rowUsageTime(row) >= start)),
      latestUsage: Math.max(-1, ...allRows.map(rowUsageTime)),
      latestCreated: Math.max(-1, ...allRows.map(createdTime)),
    };
  });
  // Sorting is stable: where both times agree, the catalogue's order stays.
  const filled = groups
    .filter((group) => group.rows.length > 0)
    .sort((a, b) => b.latestUsage - a.latestUsage || b.latestCreated - a.latestCreated);
  return [...filled, ...groups.filter((group) => group.rows.length === 0)];
}
