import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { runningWorkflowEntry } from "../../session/attempts/sessionWorkflowActivity";
import { isSameRightPanelOwner } from "../../state/paneRequests";
import { storedSessionKey } from "../../util/ids";
import { findListedSession, type ShellContext } from "../navigation/shellContext";
import type { Workbench } from "./workbench";

export interface WorkflowAutoOpenParts {
  /** Something else has the user's attention. */
  readonly isBlocked: () => boolean;
  readonly preload: () => Promise<unknown>;
}

/** Shows a workflow that starts, once for each session, unless the user is busy with the workbench. */
export function startWorkflowAutoOpen(
  context: ShellContext,
  workbench: Workbench,
  { isBlocked, preload }: WorkflowAutoOpenParts,
): () => void {
  const { directory, state, page, runtime } = context;
  const { workflows } = runtime;
  const ledger = page.workflowAutoOpenLedger;
  let isStopped = false;

  /** Returns nothing while the list of runs may be incomplete. */
  const runningRunID = () => {
    const { sessionID } = workbench.owner();
    const { reliable, runID } = runningWorkflowEntry(workflows.getWorkspaceSnapshot(directory), {
      directory,
      sessionID,
    });
    return reliable ? runID : undefined;
  };

  const isEnabled = () => {
    const { view, workspaceAvailable, selectedSessionID } = state.getSnapshot();
    return workspaceAvailable && view === "work" && findListedSession(context, selectedSessionID) !== undefined;
  };

  const isWorkbenchFree = () => {
    const { rightOpen, occupancy } = workbench.state.getSnapshot();
    if (isBlocked()) return false;
    if (!rightOpen) return true;
    const isOwn = occupancy !== undefined && isSameRightPanelOwner(occupancy, workbench.owner());
    return isOwn && !occupancy.occupied && occupancy.tab === null;
  };

  const decide = async () => {
    const owner = workbench.owner();
    const key = storedSessionKey(directory, owner.sessionID);
    if (!owner.sessionID || ledger.has(key) || !isEnabled() || !runningRunID()) return;
    if (!isWorkbenchFree()) {
      ledger.set(key, "consumed");
      return;
    }
    ledger.set(key, "pending");
    const isLoaded = await preload().then(
      () => true,
      () => false, // the user can still open it by hand
    );
    if (ledger.get(key) !== "pending") return;
    ledger.set(key, "consumed");
    const runID = runningRunID();
    const isCurrent = !isStopped && isWindowAt(directory) && isSameRightPanelOwner(owner, workbench.owner());
    if (!isLoaded || !runID || !isCurrent || !isEnabled() || !isWorkbenchFree()) return;
    workbench.openWorkflow({ directory, sessionID: owner.sessionID, runID });
  };

  const look = () => void decide();
  const stops = [
    workflows.acquireWorkspace(directory),
    workflows.subscribeActivity(look),
    context.onceSettled(look),
    workbench.state.subscribe(look),
  ];
  look();
  return () => {
    isStopped = true;
    for (const stop of stops) stop();
  };
}
