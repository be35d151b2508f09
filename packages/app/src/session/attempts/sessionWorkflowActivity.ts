import { useCallback, useMemo, useState } from "react";
import type { WorkspaceWorkflowActivity } from "../../runtime/core/workflowStates";
import { compareIds } from "../../runtime/store/sortedArray";
import { type ConfirmedRun, settleConfirmedWorkflowRuns } from "../../thread/models/outputs/workflowRuns";
import { useSessionLifecycle, useWorkspaceWorkflowActivity } from "../lifecycle/hooks";
import type { SessionLifecycleState } from "../lifecycle/state";

export interface SessionWorkflowEntry {
  /** Number of running runs. */
  readonly count: number;
  /** The newest of them. */
  readonly runID?: string;
  /** The engine has listed all runs. */
  readonly reliable: boolean;
}

export function runningWorkflowEntry(
  activity: WorkspaceWorkflowActivity,
  { directory, sessionID }: { readonly directory: string; readonly sessionID: string | null | undefined },
): SessionWorkflowEntry {
  const running = activity.runs.filter(
    (run) => run.directory === directory && run.sessionID === sessionID && run.status === "running",
  );
  const runs = [...new Map(running.map((run) => [run.id, run])).values()];
  const [newest] = runs.sort(
    (a, b) => b.createdAt - a.createdAt || b.updatedAt - a.updatedAt || compareIds(a.id, b.id),
  );
  return {
    count: runs.length,
    ...(newest && { runID: newest.id }),
    reliable: activity.status === "ready" && !activity.truncated,
  };
}

interface ReceivedHistory {
  readonly directory: string;
  readonly sessionID: string;
  readonly entries: readonly ConfirmedRun[];
}

export interface SessionWorkflowActivity {
  readonly workflowActivity: WorkspaceWorkflowActivity;
  readonly workflowEntry: SessionWorkflowEntry;
  /** From the conversation view: the runs that it follows closer than the list does. */
  readonly receiveWorkflowHistory: (directory: string, sessionID: string, entries: readonly ConfirmedRun[]) => void;
  readonly activeTaskLifecycle: SessionLifecycleState;
}

export function useSessionWorkflowActivity(directory: string, sessionID: string | null): SessionWorkflowActivity {
  const listed = useWorkspaceWorkflowActivity(directory);
  const [received, setReceived] = useState<ReceivedHistory>();
  const isCurrent = received?.directory === directory && received.sessionID === sessionID;
  const entries = isCurrent ? received.entries : undefined;
  const workflowActivity = useMemo(
    () => (entries ? settleConfirmedWorkflowRuns(listed, entries) : listed),
    [listed, entries],
  );
  const workflowEntry = useMemo(
    () => runningWorkflowEntry(workflowActivity, { directory, sessionID }),
    [workflowActivity, directory, sessionID],
  );
  const receiveWorkflowHistory = useCallback<SessionWorkflowActivity["receiveWorkflowHistory"]>(
    (of, id, next) =>
      setReceived((current) => {
        const isSame = current?.directory === of && current.sessionID === id && current.entries === next;
        return isSame ? current : { directory: of, sessionID: id, entries: next };
      }),
    [],
  );
  const activeTaskLifecycle = useSessionLifecycle(directory, sessionID, workflowActivity);
  return { workflowActivity, workflowEntry, receiveWorkflowHistory, activeTaskLifecycle };
}
