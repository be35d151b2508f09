import type { SessionInfo } from "@ostrel/protocol/engine";
import { emptyRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { createEngineInstance, type EngineInstance } from "../../runtime/store/engineStore";
import { perOwner } from "../../util/store";
import type { SessionCatalogSnapshot } from "../lists/catalogue";
import type { OverviewMetadata } from "../lists/overviewEvents";
import type { OverviewSnapshots } from "../lists/overviewPoller";
import { compareSummaries, type SessionCatalog, summarizeSessions, type WorkspaceSummary } from "./summaries";

function bySession<T extends { readonly sessionID: string }>(requests: readonly T[] = []): Record<string, T[]> {
  const lists = emptyRecord<T[]>();
  for (const request of requests) lists[request.sessionID] = [...(lists[request.sessionID] ?? []), request];
  return lists;
}

/** A project that isn't open, as far as its list and the overview tell of it. */
function createListedInstance(
  sessions: readonly SessionInfo[],
  overview: OverviewMetadata | undefined,
): EngineInstance {
  return Object.assign(createEngineInstance(), {
    hydration: "ready",
    sessions,
    statuses: overview?.statuses ?? {},
    permissions: bySession(overview?.permissions),
    questions: bySession(overview?.questions),
  });
}

/** Projects whose list has been read, or couldn't be. They stay in here while it is read again. */
const answered = perOwner<EngineRuntime, Set<string>>(() => new Set());

/**
 * Projects that are open show their sessions as they are now; of the others the lists are known, so that a project shows
 * its conversations without being opened, and with the overview also what they are doing.
 */
export function mergeCatalogWithSummaries(
  runtime: EngineRuntime,
  summaries: SessionCatalog,
  loader: Pick<SessionCatalogSnapshot, "sources" | "loading" | "errors">,
  isLoaded: (directory: string) => boolean,
  overview: OverviewSnapshots,
): SessionCatalog {
  const listed = new Map(loader.sources.map(({ directory, sessions }) => [directory, sessions]));
  const answers = answered(runtime);
  const directories = summaries.directories.map((summary): WorkspaceSummary => {
    const { directory } = summary;
    const isAnswered = summary.hydration === "ready" || isLoaded(directory) || loader.errors.includes(directory);
    if (isAnswered) answers.add(directory);
    if (summary.hydration === "ready") return summary;
    const known = listed.get(directory) ?? [];
    const hydration = isLoaded(directory) ? "ready" : loader.loading ? "loading" : summary.hydration;
    const hydrationError = loader.errors.includes(directory) ? translate("session.loadFailed") : summary.hydrationError;
    if (known.length === 0 && !isLoaded(directory)) return { ...summary, hydration, hydrationError };
    const instance = createListedInstance(known, overview.get(directory));
    const { rows, tab } = summarizeSessions(runtime, instance, directory);
    return {
      directory,
      hydration,
      hydrationError,
      tabState: tab.state,
      activityCounts: tab.counts,
      sessions: rows,
      count: rows.length,
      busy: tab.counts.running,
      latestActivity: rows.reduce((latest, { activity }) => Math.max(latest, activity), 0),
    };
  });
  const recent = directories.flatMap(({ sessions }) => sessions).sort(compareSummaries);
  // The last conversation may be one of a project that answers late.
  const isComplete = directories.every(({ directory }) => answers.has(directory));
  return { directories, recent, resume: (isComplete && recent[0]) || null };
}
