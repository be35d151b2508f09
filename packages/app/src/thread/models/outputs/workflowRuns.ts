import { isTerminalWorkflowStatus, type WorkflowRunStatus } from "@ostrel/protocol/workflow";
import { compareText } from "../../../util/text";

interface RunIdentity {
  readonly id: string;
  readonly directory: string;
  readonly sessionID: string;
  readonly revision: number;
}

/** The runs of a session, each in its newest form, the newest run first. */
export function latestSessionWorkflowRuns<T extends RunIdentity & { readonly createdAt: number }>(
  runs: readonly T[],
  directory: string,
  sessionID: string | undefined,
): T[] {
  if (!sessionID) return [];
  const latest = new Map<string, T>();
  for (const run of runs) {
    if (run.directory !== directory || run.sessionID !== sessionID) continue;
    const known = latest.get(run.id);
    if (!known || run.revision > known.revision) latest.set(run.id, run);
  }
  return [...latest.values()].sort((a, b) => b.createdAt - a.createdAt || compareText(b.id, a.id));
}

interface ListedRun extends RunIdentity {
  readonly status: WorkflowRunStatus;
  readonly pendingDelivery: boolean;
}

/** A run as the controller follows it. */
export interface ConfirmedRun {
  readonly stale: boolean;
  readonly phase: string;
  readonly run: RunIdentity & { readonly status: WorkflowRunStatus };
}

/** A run that the controller knows to have ended doesn't wait for its delivery any more. */
export function settleConfirmedWorkflowRuns<T extends { readonly runs: readonly ListedRun[] } | undefined>(
  list: T,
  confirmed: readonly ConfirmedRun[],
): T {
  if (!list) return list;
  const ended = confirmed.filter(
    ({ stale, phase, run }) => !stale && phase !== "unknown" && isTerminalWorkflowStatus(run.status),
  );
  const isConfirmed = (listed: ListedRun) =>
    ended.some(
      ({ run }) =>
        run.id === listed.id &&
        run.directory === listed.directory &&
        run.sessionID === listed.sessionID &&
        run.revision === listed.revision &&
        run.status === listed.status,
    );
  if (!list.runs.some((run) => run.pendingDelivery && isConfirmed(run))) return list;
  return { ...list, runs: list.runs.map((run) => (isConfirmed(run) ? { ...run, pendingDelivery: false } : run)) };
}
