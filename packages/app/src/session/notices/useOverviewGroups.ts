import { useMemo } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntimeSelector, useSseState } from "../../runtime/provider/hooks";
import { getSessionWorkSnapshot, useSessionWorkVersion } from "../lifecycle/work";
import type { CatalogRow, SessionCatalogSnapshot } from "../lists/catalogue";
import { childSessionsOf, findSession } from "../lists/metadataIndex";
import type { OverviewSnapshots } from "../lists/overviewPoller";
import { classifyOverviewSession, OVERVIEW_CATEGORIES, type OverviewCategory } from "./overviewCategory";

export interface OverviewGroup {
  readonly category: OverviewCategory;
  readonly rows: readonly CatalogRow[];
}

/** By directory and session at the top: all ids of its tree. */
function collectTrees(sources: SessionCatalogSnapshot["sources"]): ReadonlyMap<string, readonly string[]> {
  const trees = new Map<string, string[]>();
  for (const { directory, sessions } of sources) {
    const parents = new Map(sessions.map(({ id, parentID }) => [id, parentID]));
    for (const { id } of sessions) {
      const seen = new Set<string>();
      let root = id;
      for (
        let parent = parents.get(root);
        parent && parents.has(parent) && !seen.has(parent);
        parent = parents.get(root)
      ) {
        seen.add(parent);
        root = parent;
      }
      const key = `${directory}\0${root}`;
      const tree = trees.get(key) ?? [];
      tree.push(id);
      trees.set(key, tree);
    }
  }
  return trees;
}

/** All conversations that aren't archived, newest first, by what they need. Renders only when one changes its group. */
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
  const trees = useMemo(() => collectTrees(catalog.sources), [catalog.sources]);
  const classify = useMemo(() => {
    // The work outside the messages moves without the store: a new version is a new question.
    const context = { rows, trees, snapshots, isConnected, workVersion };
    return () => JSON.stringify(context.rows.map((row) => classifyRow(runtime, row, context)));
  }, [runtime, rows, trees, snapshots, isConnected, workVersion]);
  const text = useRuntimeSelector(classify);
  return useMemo(() => {
    const categories: OverviewCategory[] = JSON.parse(text);
    return OVERVIEW_CATEGORIES.map((category) => ({
      category,
      rows: rows.filter((_, index) => categories[index] === category),
    }));
  }, [text, rows]);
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
  const tree = trees.get(`${directory}\0${session.id}`) ?? [
    session.id,
    ...childSessionsOf(instance, session.id).map(({ id }) => id),
  ];
  const work = getSessionWorkSnapshot(runtime, directory, session.id);
  const context = { instance, session: findSession(instance, session.id) ?? session, directory, ...work };
  return classifyOverviewSession(context, snapshots.get(directory), tree, isConnected);
}
