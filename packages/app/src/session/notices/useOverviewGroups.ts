import { useMemo } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useSseState, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { storedSessionKey } from "../../util/ids";
import { getSessionWorkSnapshot, useSessionWorkVersion } from "../lifecycle/work";
import type { CatalogRow, SessionCatalogSnapshot } from "../lists/catalogue";
import { childSessionsOf, findSession } from "../lists/metadataIndex";
import type { OverviewSnapshots } from "../lists/overviewPoller";
import { sessionSubtreeIndex } from "../lists/sessionTree";
import { classifyOverviewSession, OVERVIEW_CATEGORIES, type OverviewCategory } from "./overviewCategory";

export interface OverviewGroup {
  readonly category: OverviewCategory;
  readonly rows: readonly CatalogRow[];
}

/**
 * All conversations that aren't archived, newest first, by what they need: for the palette that only the gallery opens. Renders
 * only when one changes its group.
 */
export function useOverviewGroups(
  runtime: EngineRuntime,
  catalog: SessionCatalogSnapshot,
  snapshots: OverviewSnapshots,
): readonly OverviewGroup[] {
  const isConnected = useSseState() === "connected";
  const workVersion = useSessionWorkVersion(runtime);
  const rows = useMemo(
    () =>
      catalog.rows
        .filter(({ session }) => !session.parentID && session.time.archived === undefined)
        .sort((a, b) => b.activity - a.activity),
    [catalog.rows],
  );
  const trees = useMemo(() => sessionSubtreeIndex(catalog.sources), [catalog.sources]);
  const categories = useStableRuntimeSelector(
    () => rows.map((row) => classifyRow(runtime, row, { trees, snapshots, isConnected })),
    // Tasks, runs and the queue change without the store: a new `workVersion` classifies the rows anew.
    [runtime, rows, trees, snapshots, isConnected, workVersion],
  );
  return useMemo(
    () =>
      OVERVIEW_CATEGORIES.map((category) => ({
        category,
        rows: rows.filter((_, index) => categories?.[index] === category),
      })),
    [categories, rows],
  );
}

interface ClassifyContext {
  readonly trees: ReadonlyMap<string, readonly string[]>;
  readonly snapshots: OverviewSnapshots;
  readonly isConnected: boolean;
}

function classifyRow(
  runtime: EngineRuntime,
  { directory, session }: CatalogRow,
  { trees, snapshots, isConnected }: ClassifyContext,
): OverviewCategory {
  const instance = runtime.store.get().instances[directory];
  const tree = trees.get(storedSessionKey(directory, session.id)) ?? [
    session.id,
    ...childSessionsOf(instance, session.id).map(({ id }) => id),
  ];
  const work = getSessionWorkSnapshot(runtime, directory, session.id);
  const context = { instance, session: findSession(instance, session.id) ?? session, directory, ...work };
  return classifyOverviewSession(context, snapshots.get(directory), tree, isConnected);
}
