import { translate } from "../../i18n/translate";
import type { SessionCatalogSnapshot } from "../lists/catalogue";
import { compareSummaries, type SessionCatalog, type SessionSummary, type WorkspaceSummary } from "./summaries";

/**
 * Projects that are open show their sessions as they are now; of the others the lists are known, so that a project shows
 * its conversations without being opened.
 */
export function mergeCatalogWithSummaries(
  summaries: SessionCatalog,
  loader: Pick<SessionCatalogSnapshot, "rows" | "loading" | "errors">,
  isLoaded: (directory: string) => boolean,
): SessionCatalog {
  const listed = new Map<string, SessionSummary[]>();
  for (const { directory, session, activity } of loader.rows) {
    if (session.parentID) continue;
    const rows = listed.get(directory) ?? [];
    listed.set(directory, rows);
    rows.push({
      id: session.id,
      title: session.title,
      directory,
      parentID: undefined,
      created: session.time.created,
      archived: session.time.archived,
      activity,
      status: "idle",
      permissionCount: 0,
      questionCount: 0,
      error: false,
    });
  }

  const directories = summaries.directories.map((summary): WorkspaceSummary => {
    const { directory } = summary;
    if (summary.hydration === "ready") return summary;
    const live = new Map(summary.sessions.map((row) => [row.id, row]));
    const rows = listed.get(directory) ?? (isLoaded(directory) ? [] : summary.sessions);
    const sessions = rows.map((row) => {
      const { status, permissionCount, questionCount, error } = live.get(row.id) ?? row;
      return { ...row, status, permissionCount, questionCount, error };
    });
    return {
      ...summary,
      sessions,
      count: sessions.length,
      latestActivity: sessions.reduce((latest, { activity }) => Math.max(latest, activity), 0),
      hydration: isLoaded(directory) ? "ready" : loader.loading ? "loading" : summary.hydration,
      hydrationError: loader.errors.includes(directory) ? translate("session.loadFailed") : summary.hydrationError,
    };
  });
  const recent = directories.flatMap(({ sessions }) => sessions).sort(compareSummaries);
  return { directories, recent, resume: recent[0] ?? null };
}
