import { useEffect, useMemo } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime, useRuntimeSelector, useSseState } from "../../runtime/provider/hooks";
import { lastUserInputTime } from "../../session/lifecycle/latestTurn";
import { deriveSessionState } from "../../session/lifecycle/state";
import { getSessionWorkSnapshot, useSessionWorkVersion } from "../../session/lifecycle/work";
import type { CatalogRow, SessionCatalogSnapshot } from "../../session/lists/catalogue";
import { findSession, getSessionIndex } from "../../session/lists/metadataIndex";
import { type OverviewSnapshots, useSessionOverviewSnapshots } from "../../session/lists/overviewPoller";
import { createRecentSessionUsageWriter, readRecentSessionUsage } from "../../session/lists/recentUsage";
import { sessionSubtreeIndex } from "../../session/lists/sessionTree";
import { classifyOverviewSession } from "../../session/notices/overviewCategory";
import { useSameWhileEqual } from "../../ui/useKeyed";
import { storedSessionKey } from "../../util/ids";
import type { ListedLifecycle } from "../row/SessionItem";
import {
  buildRecentSessionRows,
  listableRows,
  type RecentRowFacts,
  type RecentSessionRow,
  recentRowKey,
  storedTimes,
} from "./recentRows";

interface FactsContext {
  readonly trees: ReadonlyMap<string, readonly string[]>;
  readonly snapshots: OverviewSnapshots;
  readonly isConnected: boolean;
}

function readStatus(
  runtime: EngineRuntime,
  { directory, session }: CatalogRow,
  tree: readonly string[],
  { snapshots, isConnected }: FactsContext,
): { readonly status: ListedLifecycle; readonly running: boolean } {
  const instance = runtime.store.get().instances[directory];
  const overview = snapshots.get(directory);
  const work = getSessionWorkSnapshot(runtime, directory, session.id);
  const context = { instance, session: findSession(instance, session.id) ?? session, directory, ...work };
  const category = classifyOverviewSession(context, overview, tree, isConnected);
  const running = category === "running";
  if (running) return { running, status: "working" };
  // The overview tells that nothing goes on there; the messages of old conversations aren't loaded for more.
  if (category === "unknown") {
    return { running, status: work.unreadOutcome ?? (isConnected && overview ? "idle" : "unknown") };
  }
  if (category !== "needed") return { running, status: deriveSessionState(context).lifecycle };
  const isPermission = overview?.permissions.some(({ sessionID }) => tree.includes(sessionID));
  return { running, status: isPermission ? "waiting-permission" : "waiting-question" };
}

function readFacts(runtime: EngineRuntime, row: CatalogRow, context: FactsContext): RecentRowFacts {
  const { directory, session } = row;
  const { id } = session;
  const instance = runtime.store.get().instances[directory];
  const index = getSessionIndex(instance);
  // The index of a project that isn't open knows only what events have told of.
  const times = index?.hasUserEvidence(id) ? index : undefined;
  const usage = readRecentSessionUsage().get(storedSessionKey(directory, id));
  const stored = storedTimes(usage);
  const tree = context.trees.get(storedSessionKey(directory, id)) ?? [id];
  const settled = tree.map((each) => context.snapshots.get(directory)?.settledAt[each] ?? 0);
  return {
    ...readStatus(runtime, row, tree, context),
    userTime: times ? times.userTime(id) : (lastUserInputTime(instance, session) ?? stored.userTime),
    responseTime: times ? times.responseTime(id) : stored.responseTime,
    settledAt: Math.max(usage?.settledAt ?? 0, ...settled) || undefined,
  };
}

type RowFacts = readonly [key: string, facts: RecentRowFacts];

/** Reads the facts of a project's rows again only when something may have changed a conversation's state there. */
function createFactsReader(runtime: EngineRuntime, rows: readonly CatalogRow[], context: FactsContext): () => string {
  const byDirectory = new Map<string, CatalogRow[]>();
  for (const row of rows) byDirectory.set(row.directory, [...(byDirectory.get(row.directory) ?? []), row]);
  const known = new Map<string, { readonly lifecycle: number | undefined; readonly facts: readonly RowFacts[] }>();
  let text: string | undefined;
  return () => {
    for (const [directory, own] of byDirectory) {
      const lifecycle = getSessionIndex(runtime.store.get().instances[directory])?.lifecycle;
      const last = known.get(directory);
      if (last && last.lifecycle === lifecycle) continue;
      known.set(directory, {
        lifecycle,
        facts: own.map((row) => [recentRowKey(row), readFacts(runtime, row, context)]),
      });
      text = undefined;
    }
    text ??= JSON.stringify([...known.values()].flatMap(({ facts }) => facts));
    return text;
  };
}

export interface RecentRows {
  readonly rows: readonly RecentSessionRow[];
  /** Everything is known that decides the order of the recent section. */
  readonly isSettled: boolean;
}

/** The conversations of all projects with what each is doing now. */
export function useRecentRows(catalog: SessionCatalogSnapshot): RecentRows {
  const runtime = useRuntime();
  const isConnected = useSseState() === "connected";
  const workVersion = useSessionWorkVersion(runtime);
  const snapshots = useSessionOverviewSnapshots(runtime, catalog.directories, isConnected);
  const listed = useMemo(() => listableRows(catalog.rows), [catalog.rows]);
  const trees = useMemo(() => sessionSubtreeIndex(catalog.sources), [catalog.sources]);
  const readAll = useMemo(
    () => createFactsReader(runtime, listed, { trees, snapshots, isConnected }),
    // Work outside the messages moves without the store: a new version reads everything again.
    [runtime, listed, trees, snapshots, isConnected, workVersion],
  );
  const text = useRuntimeSelector(readAll);

  const rows = useMemo(() => {
    const facts = new Map<string, RecentRowFacts>(JSON.parse(text));
    return buildRecentSessionRows(
      listed,
      (row) => facts.get(recentRowKey(row)) ?? { status: "unknown", running: false },
    );
  }, [text, listed]);

  const settled = useSameWhileEqual(
    rows.flatMap(({ directory, session, settledAt }) => (settledAt ? [{ directory, id: session.id, settledAt }] : [])),
  );
  useEffect(() => {
    const writer = createRecentSessionUsageWriter();
    for (const { directory, id, settledAt } of settled) writer.update(directory, id, { settledAt });
    writer.flush();
  }, [settled]);

  const { loading, errors, directories } = catalog;
  const isSettled = !loading && errors.length === 0 && directories.every((directory) => snapshots.has(directory));
  return { rows, isSettled };
}
