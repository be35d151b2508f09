import { useEffect, useMemo } from "react";
import { useRuntimeSelector } from "../../runtime/provider/hooks";
import { getSessionCatalogLoader, type SessionCatalogSnapshot } from "../../session/lists/catalogue";
import { useStoreValue } from "../../ui/hooks";
import type { ShellContext } from "../navigation/shellContext";

/** The conversations of all of the user's projects. Loads them only while enabled. */
export function useRecentCatalog(context: ShellContext, enabled: boolean): SessionCatalogSnapshot {
  const { runtime } = context;
  const loader = getSessionCatalogLoader(runtime);
  const { workspaceHistoryRevision } = useStoreValue(context.state);
  // `workspaceHistoryRevision` tells when the stored list has changed.
  const directories = useMemo(() => context.readWorkspaces(), [context, workspaceHistoryRevision]);
  useEffect(() => {
    if (!enabled) return;
    const release = loader.activate();
    loader.setDirectories(directories);
    const { instances } = runtime.store.get();
    for (const directory of directories) {
      const sessions = instances[directory]?.sessions;
      if (sessions) loader.seed(directory, sessions);
    }
    void loader.ensureLoaded(directories);
    return release;
  }, [runtime, loader, directories, enabled]);
  const snapshot = useStoreValue(loader);

  const { directory } = context;
  const isMissing = snapshot.errors.includes(directory);
  const isReady = useRuntimeSelector(({ instances }) => instances[directory]?.hydration === "ready", [directory]);
  useEffect(() => {
    if (isMissing && isReady) loader.seed(directory, runtime.store.get().instances[directory]?.sessions ?? []);
  }, [runtime, loader, directory, isMissing, isReady]);
  return snapshot;
}
