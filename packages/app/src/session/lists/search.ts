import type { SessionInfo } from "@ostrel/protocol/engine";
import { projectName } from "../../state/workspaces";
import { compareText, searchable } from "../../util/text";
import { listedTitle } from "../titles/autoTitle";
import { rootSessionListSignature, sessionActivityTime, sessionsInDirectory } from "./activity";
import type { CatalogRow, SessionFilter } from "./catalogue";

const MAX_QUERIES = 12;
const DEFAULT_LIMIT = 40;

interface SessionSource {
  readonly directory: string;
  readonly sessions: readonly SessionInfo[];
}

export interface SessionSearchIndex {
  readonly stats: { readonly indexBuilds: number; readonly sorts: number };
  /** False when the lists haven't changed. */
  update(sources: readonly SessionSource[]): boolean;
  query(
    text: string,
    filter: SessionFilter,
    limit?: number,
    now?: number,
  ): { readonly rows: readonly CatalogRow[]; readonly total: number };
}

interface SearchRow extends CatalogRow {
  readonly searchText: string;
}

/** Finds sessions of all projects by title and project name. */
export function createSessionSearchIndex(titleOf: (session: SessionInfo) => string = listedTitle): SessionSearchIndex {
  const results = new Map<string, readonly SearchRow[]>();
  let fingerprint = "";
  let rows: readonly SearchRow[] = [];
  let indexBuilds = 0;
  let sorts = 0;

  return {
    get stats() {
      return { indexBuilds, sorts };
    },
    update(sources) {
      const next = JSON.stringify(
        sources.map(({ directory, sessions }) => [directory, rootSessionListSignature(sessions, directory)]),
      );
      if (next === fingerprint) return false;
      fingerprint = next;
      rows = sources.flatMap(({ directory, sessions }) => {
        const name = projectName(directory);
        const roots = sessionsInDirectory(sessions, directory).filter(({ parentID }) => !parentID);
        return roots.map((session) => ({
          directory,
          projectName: name,
          session: { ...session, time: { ...session.time } },
          activity: sessionActivityTime(directory, session),
          searchText: searchable(`${titleOf(session)}\n${name}`),
        }));
      });
      results.clear();
      indexBuilds += 1;
      return true;
    },
    query(text, filter, limit = DEFAULT_LIMIT, now = Date.now()) {
      const start = sessionFilterStartTime(filter.date, now);
      const needle = searchable(text.trim());
      const key = JSON.stringify([needle, filter.date, filter.sort, filter.direction, start]);
      let found = results.get(key);
      if (!found) {
        found = rows
          .filter((row) => row.activity >= start && row.searchText.includes(needle))
          .sort((a, b) => compareRows(a, b, filter));
        sorts += 1;
        const [oldest] = results.keys();
        if (results.size >= MAX_QUERIES && oldest !== undefined) results.delete(oldest);
        results.set(key, found);
      }
      return { rows: found.slice(0, limit), total: found.length };
    },
  };
}

function compareRows(a: CatalogRow, b: CatalogRow, { sort, direction }: SessionFilter): number {
  const created = (a.session.time.created ?? 0) - (b.session.time.created ?? 0);
  const primary = sort === "activity" ? a.activity - b.activity : created;
  const order = primary || created || compareText(a.session.id, b.session.id) || compareText(a.directory, b.directory);
  return direction === "asc" ? order : -order;
}

/** The beginning of the first day that counts; days are the calendar's. */
export function sessionFilterStartTime(date: SessionFilter["date"], now: number): number {
  if (date === "all") return Number.NEGATIVE_INFINITY;
  const day = new Date(now);
  day.setHours(0, 0, 0, 0);
  if (date !== "today") day.setDate(day.getDate() - Number(date) + 1);
  return day.getTime();
}
