import type { MessageInfo } from "@ostrel/protocol/engine";
import type { WorkflowRun } from "@ostrel/protocol/workflow";
import { useEffect, useMemo, useRef } from "react";
import { useChildBackgroundTasks, useRuntimeSelector } from "../../runtime/provider/hooks";
import { useWorkspaceWorkflowActivity } from "../../session/lifecycle/hooks";
import { usePresentedBackgroundTasks } from "../../session/lifecycle/withdrawnTasks";
import { findSession } from "../../session/lists/metadataIndex";
import { type TurnOwnership, turnOwnerIdForUserMessage } from "../../session/turns/messageTurns";
import type { BackgroundState } from "../../thread/models/errorPresentation";
import { associateWorkflowRuns } from "../../thread/models/outputs/workflowOwners";
import { settleConfirmedWorkflowRuns } from "../../thread/models/outputs/workflowRuns";
import type { PartsByMessage } from "../../thread/models/records";
import type { BackgroundTaskRecord } from "../../thread/models/tasks/taskRecord";
import { useKeyed, useSameWhileEqual } from "../../ui/useKeyed";
import { compareText } from "../../util/text";
import { type SessionWorkflows, useSessionWorkflows } from "../../workflow/session-workflows/useSessionWorkflows";
import {
  buildWorkflowCardLifecycle,
  type WorkflowCardEntry,
  type WorkflowCardLifecycle,
} from "../workflow-cards/lifecycle";
import {
  type BackgroundActivity,
  type BackgroundActivityInput,
  backgroundActivityIndicator,
  buildBackgroundActivity,
  type TurnBackgroundOutcome,
} from "./activity";
import { mergeWorkflowRunEvidence, type WorkflowRunEvidence } from "./evidence";
import {
  type BackgroundTaskLaunch,
  type BackgroundTurnContext,
  indexBackgroundTaskLaunches,
  resolveBackgroundTurnContext,
} from "./turnContext";

/** What goes on outside the visible turn, for the whole conversation view. */
export interface BackgroundWork {
  readonly workflowData: SessionWorkflows;
  readonly workflowCardLifecycle: WorkflowCardLifecycle;
  readonly backgroundTaskTargets: ReadonlyMap<string, BackgroundTaskLaunch>;
  readonly backgroundTurnContext: BackgroundTurnContext;
  /** Answers that are known to cover the results of a workflow. */
  readonly verifiedFinalMessageIDs: ReadonlySet<string>;
  readonly backgroundActivity: BackgroundActivity;
  /** Without the runs that have a card. */
  readonly backgroundStripActivity: BackgroundActivity;
  readonly taskOutcomes: ReadonlyMap<string, TurnBackgroundOutcome>;
  /** Turns that still wait for something. */
  readonly pendingResultTurns: ReadonlySet<string>;
  /** The turn for which the running message acts. */
  readonly logicalActiveTurnID: string | undefined;
  readonly errorBackgroundState: BackgroundState;
  readonly errorBackground: { readonly state?: BackgroundState; readonly turnIDs: ReadonlySet<string> };
}

export interface BackgroundWorkInput {
  readonly directory: string;
  readonly sessionID: string;
  /** The workspace's main conversation, not a workflow's own. */
  readonly isMain: boolean;
  /** Changed in place: the revision stands for them. */
  readonly messages: readonly MessageInfo[];
  /** Messages that have started a task in the background. */
  readonly launchingMessages: readonly MessageInfo[];
  readonly parts: PartsByMessage;
  readonly structureRevision: string;
  readonly resultOwnership: TurnOwnership;
  readonly hydrated: boolean;
  readonly status: "idle" | "busy" | "retry";
  /** The latest turn while it runs. */
  readonly activeTurnID: string | undefined;
  readonly latestTurnID: string | undefined;
  /** A permission or a question waits. */
  readonly needsUserAction: boolean;
  readonly onWorkflowHistory?:
    | ((directory: string, sessionID: string, history: readonly WorkflowCardEntry[]) => void)
    | undefined;
}

export function useThreadBackgroundWork(input: BackgroundWorkInput): BackgroundWork {
  const { directory, sessionID, isMain, messages, parts, structureRevision, resultOwnership: ownership } = input;
  const { hydrated, status, activeTurnID, latestTurnID, needsUserAction } = input;
  const workflows = useSessionWorkflows(directory, isMain ? sessionID : undefined);
  const workspace = useWorkspaceWorkflowActivity(directory);
  const tasks = useChildBackgroundTasks(isMain ? sessionID : undefined, directory);
  const withdrawnTaskMarkers = usePresentedBackgroundTasks(directory, isMain ? sessionID : undefined);

  const createdAt = useRuntimeSelector(
    ({ instances }) => findSession(instances[directory], sessionID)?.time.created ?? 0,
    [directory, sessionID],
  );

  const tasksKey = JSON.stringify(tasks.map(taskIdentity));
  const backgroundTaskTargets = useKeyed([directory, sessionID, structureRevision], () =>
    indexBackgroundTaskLaunches({ directory, sessionID, messages: input.launchingMessages, parts }),
  );
  const context = useKeyed([directory, sessionID, createdAt, structureRevision, ownership, tasksKey], () =>
    resolveBackgroundTurnContext({ directory, sessionID, createdAt, messages, parts, ownership, tasks }),
  );

  const retained = useRetainedDock(directory, sessionID);
  const evidence = useMemo(
    () => mergeWorkflowRunEvidence({ directory, sessionID, workflows, workspace }),
    [directory, sessionID, workflows, workspace],
  );
  // The steps are left out: they change all the time, but move no card.
  const runsKey = JSON.stringify([workflows.runs.map(runIdentity), evidence.map(evidenceIdentity)]);
  const { connection } = workflows;
  const placed = useKeyed(
    [directory, sessionID, structureRevision, runsKey, connection, ownership, hydrated, status, activeTurnID],
    () =>
      buildWorkflowCardLifecycle({
        directory,
        sessionID,
        runs: workflows.runs,
        evidence,
        transcript: associateWorkflowRuns({ directory, sessionID, messages, parts, runs: workflows.runs }),
        ownership,
        messages,
        parts,
        connection,
        transcriptReady: hydrated,
        parentStatus: status,
        activeTurnID,
        retainedDockRunIDs: retained.read(),
      }),
  );
  const lifecycle = useMemo(() => withCurrentRuns(placed, workflows.runs), [placed, workflows.runs]);
  useEffect(() => retained.keep(lifecycle.dock), [retained, lifecycle]);
  useWorkflowHistory(input, lifecycle.history);

  const activities = useMemo(() => {
    const whole = {
      directory,
      sessionID,
      transcriptReady: hydrated,
      workflows,
      workspace: settleConfirmedWorkflowRuns(workspace, lifecycle.history),
      tasks,
      context,
      ownership,
      parentBusy: status !== "idle",
      needsUserAction,
      withdrawnTaskMarkers,
    };
    const backgroundActivity = buildBackgroundActivity(whole);
    const carded = new Set([...lifecycle.dock, ...lifecycle.history].map(({ run }) => run.id));
    return {
      backgroundActivity,
      backgroundStripActivity:
        carded.size === 0 ? backgroundActivity : buildBackgroundActivity(withoutRuns(whole, carded)),
    };
  }, [
    directory,
    sessionID,
    hydrated,
    workflows,
    workspace,
    lifecycle,
    tasks,
    context,
    ownership,
    status,
    needsUserAction,
    withdrawnTaskMarkers,
  ]);

  const { turnOutcomes } = activities.backgroundActivity;
  const taskOutcomes = useSameWhileEqual(turnOutcomes, [...turnOutcomes]);
  const pendingResultTurns = useMemo(
    () => new Set([...taskOutcomes].flatMap(([turnID, { pending }]) => (pending ? turnID : []))),
    [taskOutcomes],
  );

  const logicalActiveTurnID = turnOwnerIdForUserMessage(ownership, activeTurnID);
  const errorBackgroundState = backgroundActivityIndicator(activities.backgroundActivity, workflows.connection);
  const errorTurns = [latestTurnID, turnOwnerIdForUserMessage(ownership, latestTurnID), context.intentID];
  const errorTurnsKey = JSON.stringify(errorTurns.filter((id) => id !== undefined));
  const errorBackground = useMemo(
    () => ({ state: errorBackgroundState, turnIDs: new Set<string>(JSON.parse(errorTurnsKey)) }),
    [errorBackgroundState, errorTurnsKey],
  );
  const verifiedFinalMessageIDs = useMemo(() => {
    const verified = lifecycle.history.filter(({ stale, phase }) => !stale && phase !== "unknown");
    return new Set(verified.flatMap(({ messageID }) => messageID ?? []));
  }, [lifecycle]);

  return {
    workflowData: workflows,
    workflowCardLifecycle: lifecycle,
    backgroundTaskTargets,
    backgroundTurnContext: context,
    verifiedFinalMessageIDs,
    ...activities,
    taskOutcomes,
    pendingResultTurns,
    logicalActiveTurnID,
    errorBackgroundState,
    errorBackground,
  };
}

/** The fields that decide to which turn a task belongs. */
function taskIdentity({ taskId, directory, parentSessionId, mode, delivery, workflow }: BackgroundTaskRecord) {
  return [taskId, directory, parentSessionId, mode, delivery === "workflow", workflow];
}

function runIdentity({ id, status, revision, updatedAt, planVersion }: WorkflowRun) {
  return [id, status, revision, updatedAt, planVersion];
}

function evidenceIdentity({ id, status, revision, pendingDelivery, nodesSyncing }: WorkflowRunEvidence) {
  return [id, status, revision, pendingDelivery, nodesSyncing];
}

function withCurrentRuns({ dock, history }: WorkflowCardLifecycle, runs: readonly WorkflowRun[]) {
  const current = new Map(runs.map((run) => [run.id, run]));
  const update = (entry: WorkflowCardEntry) => ({ ...entry, run: current.get(entry.run.id) ?? entry.run });
  return { dock: dock.map(update), history: history.map(update) };
}

function withoutRuns(input: BackgroundActivityInput, left: ReadonlySet<string>): BackgroundActivityInput {
  const { workflows, workspace, ownership, context } = input;
  const isKept = ({ id }: { readonly id: string }) => !left.has(id);
  const workflowContinuations = new Set([...context.workflowContinuations].filter((id) => !left.has(id)));
  return {
    ...input,
    workflows: { ...workflows, runs: workflows.runs.filter(isKept) },
    workspace: workspace && { ...workspace, runs: workspace.runs.filter(isKept) },
    ownership: {
      ...ownership,
      workflowOwnerByRunID: new Map([...ownership.workflowOwnerByRunID].filter(([id]) => !left.has(id))),
    },
    context: {
      ...context,
      workflowContinuations,
      workflowContinuation:
        context.workflowContinuation && (workflowContinuations.size > 0 || context.workflowContinuations.size === 0),
    },
  };
}

const MAX_RETAINED = 256;

/** The runs whose cards stood above the composer: a card doesn't vanish because the connection is lost. */
function useRetainedDock(directory: string, sessionID: string) {
  const kept = useRef<{ readonly scope: string; readonly runIDs: ReadonlySet<string> }>(undefined);
  return useMemo(() => {
    const scope = JSON.stringify([directory, sessionID]);
    return {
      read: (): ReadonlySet<string> => (kept.current?.scope === scope ? kept.current.runIDs : new Set()),
      keep(dock: readonly WorkflowCardEntry[]) {
        const runIDs = dock.map(({ run }) => run.id).sort(compareText);
        kept.current = { scope, runIDs: new Set(runIDs.slice(0, MAX_RETAINED)) };
      },
    };
  }, [directory, sessionID]);
}

/** Reports the runs whose cards stand in the conversation. The window's list of runs takes their state from here. */
function useWorkflowHistory(
  { directory, sessionID, onWorkflowHistory }: BackgroundWorkInput,
  history: readonly WorkflowCardEntry[],
): void {
  const runs = useSameWhileEqual(
    history,
    history.map(({ run, messageID, phase, stale }) => [run.id, run.revision, run.status, messageID, phase, stale]),
  );
  useEffect(() => onWorkflowHistory?.(directory, sessionID, runs), [directory, sessionID, runs, onWorkflowHistory]);
}
