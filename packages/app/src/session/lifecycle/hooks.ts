import { useCallback, useEffect, useMemo, useSyncExternalStore } from "react";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { getRuntimeChangeSignal } from "../../runtime/provider/changeSignal";
import { useRuntime, useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { requireRevisionTracker } from "../../runtime/revision/revisionTracker";
import { useStoreValue } from "../../ui/hooks";
import { useSameWhileEqual } from "../../ui/useKeyed";
import { getSessionCatalogLoader } from "../lists/catalogue";
import type { OverviewSnapshots } from "../lists/overviewPoller";
import { sessionContextOf } from "./attention";
import { mergeCatalogWithSummaries } from "./mergedCatalog";
import { deriveListedSessionState, type SessionLifecycleState, type SessionWorkPhase, sessionWorkPhase } from "./state";
import { getWorkspaceSessionSummaries, type SessionCatalog } from "./summaries";
import { sessionWorkVersion, subscribeSessionWork, useSessionWorkVersion } from "./work";
import { sessionWorkflowState } from "./workflowState";
import type { SessionContext } from "./workPartition";

/** Derives at most once for each display frame and change of the work, and renders only when the result differs. */
function useSessionDerivation<T extends string>(
  directory: string,
  sessionID: string | null,
  derive: (context: SessionContext) => T,
): T {
  const runtime = useRuntime();
  const signal = getRuntimeChangeSignal(runtime);
  const subscribe = useCallback(
    (listener: () => void) => {
      const stops = [signal.subscribe(listener), subscribeSessionWork(runtime, listener)];
      return () => {
        for (const stop of stops) stop();
      };
    },
    [runtime, signal],
  );
  const read = useMemo(() => {
    let cached: { readonly at: string; readonly value: T } | undefined;
    return () => {
      const at = `${signal.getSnapshot()}:${sessionWorkVersion(runtime)}`;
      if (cached?.at !== at) cached = { at, value: derive(sessionContextOf(runtime, directory, sessionID ?? "")) };
      return cached.value;
    };
  }, [runtime, signal, directory, sessionID, derive]);
  return useSyncExternalStore(subscribe, read);
}

/** With an activity, the session's workflows are read from it. */
export function useSessionLifecycle(
  directory: string,
  sessionID: string | null,
  activity?: WorkspaceWorkflowActivity,
): SessionLifecycleState {
  return useSessionDerivation(
    directory,
    sessionID,
    useCallback(
      (context: SessionContext) => {
        const workflow =
          activity && sessionID ? sessionWorkflowState(activity, context.instance, sessionID) : context.workflow;
        return deriveListedSessionState({ ...context, workflow }).lifecycle;
      },
      [activity, sessionID],
    ),
  );
}

export function useSessionWorkPhase(directory: string, sessionID: string | null): SessionWorkPhase {
  return useSessionDerivation(directory, sessionID, phaseOf);
}

const phaseOf = (context: SessionContext): SessionWorkPhase => sessionWorkPhase(context);

/** Keeps the workspace's workflow activity loaded while the view is mounted. */
export function useWorkspaceWorkflowActivity(directory: string): WorkspaceWorkflowActivity {
  const { workflows } = useRuntime();
  useEffect(() => workflows.acquireWorkspace(directory), [workflows, directory]);
  return useSyncExternalStore(workflows.subscribeActivity, () => workflows.getWorkspaceSnapshot(directory));
}

export interface SessionRevisions {
  readonly contentEpoch: string;
  readonly workflowActivity: string;
  /** Changes with the content of that message. */
  message(messageID: string): string;
}

export function useSessionRevisions(directory: string, sessionID: string): SessionRevisions {
  const runtime = useRuntime();
  const tracker = requireRevisionTracker(runtime);
  const revisions = useStableRuntimeSelector(
    () => ({
      contentEpoch: tracker.contentCacheEpoch(runtime.store.version),
      workflowActivity: tracker.workflowActivitySnapshot(directory, sessionID),
      thread: tracker.threadSnapshot(directory, sessionID),
    }),
    [runtime, tracker, directory, sessionID],
  );
  return useMemo(() => {
    const { contentEpoch, workflowActivity } = revisions;
    return {
      contentEpoch,
      workflowActivity,
      message: (messageID) => `${contentEpoch}:${tracker.messageContentRevision(directory, sessionID, messageID)}`,
    };
  }, [revisions, tracker, directory, sessionID]);
}

// Lists

const NO_OVERVIEW: OverviewSnapshots = new Map();

/** The sessions of the open projects, as they are now. */
export function useWorkspaceSummaries(directories: readonly string[]): SessionCatalog {
  const summaries = getWorkspaceSessionSummaries(useRuntime());
  const wanted = useSameWhileEqual([...new Set(directories)]);
  return useSyncExternalStore(summaries.subscribe, () => summaries.getSnapshot(wanted));
}

/**
 * Like `useWorkspaceSummaries`, with the lists of projects that aren't open: these load while this is enabled. What
 * their conversations are doing comes from the overview.
 */
export function useWorkspaceSessionCatalog(
  directories: readonly string[],
  enabled = true,
  overview: OverviewSnapshots = NO_OVERVIEW,
): SessionCatalog {
  const runtime = useRuntime();
  const loader = getSessionCatalogLoader(runtime);
  const wanted = useSameWhileEqual([...new Set(directories)]);
  const summaries = useWorkspaceSummaries(wanted);
  const loaded = useStoreValue(loader);
  useEffect(() => {
    if (!enabled) return;
    const release = loader.activate();
    loader.setDirectories(wanted);
    void loader.ensureLoaded(wanted);
    return release;
  }, [loader, wanted, enabled]);
  const workVersion = useSessionWorkVersion(runtime);
  // Tasks, runs and the queue change without the lists: `workVersion` tells when.
  return useMemo(
    () => mergeCatalogWithSummaries(runtime, summaries, loaded, loader.isLoaded, overview),
    [runtime, summaries, loaded, loader, overview, workVersion],
  );
}
